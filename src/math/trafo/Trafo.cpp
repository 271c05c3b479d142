/*
 * Gives transforms their common behaviour: the base passes colours through unchanged, and matrices
 * are converted column by column. ApplyMatrix wraps its input in a reader and writer of column
 * pieces, drives the conversion through it and then takes the result out. ApplyColumns goes
 * through the virtual Apply, so a class that overrides only Apply can convert matrices too. The
 * parameters are read and written with relaxed atomics, because several threads may ask for them
 * and store them at once.
 */
#include "math/trafo/Trafo.h"

#include <algorithm>
#include <utility>

#include "base/core/Progress.h"
#include "base/settings/DataBase.h"
#include "math/trafo/ColorPieces.h"

namespace {

// The columns of a matrix, converted into those of another.
class MatrixColumns final : public BVColorPieces {
 public:
  // Keeps only a reference, so the matrix must outlive this object.
  explicit MatrixColumns(const BVMatrix& in) : in_(in) {}
  BVMatrix TakeResult() { return std::move(result_); }

 private:
  BVMatrix Read(i32 first, i32 count) override {
    return in_.SubMatrix(0, first, in_.GetRows(), count);
  }

  // Several threads write different columns: the buffer was made unique with the first piece.
  void Write(i32 first, const BVMatrix& colors) override {
    // Row count and type are known only once a colour has been converted, so the piece at column 0
    // has to be written before the others.
    if (first == 0) result_ = BVMatrix(colors.GetRows(), in_.GetCols(), colors.GetType());
    // A piece with another row count would not fit the buffer that the first one sized.
    if (colors.GetRows() != result_.GetRows()) BVRaise(BVError::IndexError, "BVTrafo", __LINE__);
    for (i32 row = 0; row < colors.GetRows(); ++row) {
      // Rows are contiguous: in a piece of 4 columns, row 2 starts at element 8. The product is
      // formed in 64 bits so that big matrices do not overflow it.
      const double* from = colors.GetData() + i64{row} * colors.GetCols();
      std::copy_n(from, colors.GetCols(), &result_.UncheckedAt(row, first));
    }
  }

  bool RepeatPrevious(i32 col) override {
    for (i32 row = 0; row < in_.GetRows(); ++row) {
      // Points at the element in `col`; its left neighbour is read as well, so `col` must be at
      // least 1.
      const double* x = in_.GetData() + i64{row} * in_.GetCols() + col;
      // Compares bits, not values: 0.0 and -0.0 count as different, while a NaN equals another
      // with the same bits.
      if (std::memcmp(x, x - 1, sizeof *x) != 0) return false;
    }
    // The left column of the result must already be written. Its height may differ from that of
    // the source, hence the second loop.
    for (i32 row = 0; row < result_.GetRows(); ++row) {
      result_.UncheckedAt(row, col) = result_.UncheckedGet(row, col - 1);
    }
    return true;
  }

  const BVMatrix& in_;
  BVMatrix result_;
};

}  // namespace

template class BVArray<BVPtr<BVTrafo>>;

BVTrafo::BVTrafo() {
  for (u32& param : params_) param = kNotSet;
}

BVTrafo::BVTrafo(const BVTrafo& other) : BVObject(other) {
  // Another thread may be storing parameters in `other` meanwhile, so they are loaded one at a
  // time; together they are no snapshot of a single moment.
  for (u32 i = 0; i < kParamCount; ++i) {
    params_[i] = __atomic_load_n(&other.params_[i], __ATOMIC_RELAXED);
  }
}

BVTrafo& BVTrafo::operator=(const BVTrafo& other) {
  BVObject::operator=(other);
  for (u32 i = 0; i < kParamCount; ++i) {
    __atomic_store_n(&params_[i], __atomic_load_n(&other.params_[i], __ATOMIC_RELAXED),
                     __ATOMIC_RELAXED);
  }
  return *this;
}

BVVector BVTrafo::Apply(const BVVector& in) {
  return in;
}

BVMatrix BVTrafo::ApplyMatrix(const BVMatrix& in, BVProgress* progress) {
  MatrixColumns columns(in);
  columns.Convert(this, in.GetCols(), progress);
  BVMatrix result = columns.TakeResult();
  // Without columns there is no converted colour to take the type from, so the transform is asked
  // for it.
  if (in.GetCols() < 1) result.SetType(GetDstType(in.GetType()));
  if (progress) progress->SetProgress(1);
  return result;
}

BVMatrix BVTrafo::ApplyColumns(const BVMatrix& in) {
  const i32 count = in.GetCols();
  if (count < 1) return BVMatrix(0, 0, GetDstType(in.GetType()));
  BVVector lastIn = in.GetColumn(0), lastOut = Apply(lastIn);
  // The first converted colour fixes the dimension and type of the whole result.
  BVMatrix result(lastOut.GetDim(), count, lastOut.GetType());
  result.SetColumn(0, lastOut);
  for (i32 col = 1; col < count; ++col) {
    BVVector next = in.GetColumn(col);
    // Only direct neighbours are compared: the columns a, a, b, b, a cost three calls of Apply.
    if (next != lastIn) {
      lastOut = Apply(next);
      lastIn = std::move(next);
    }
    result.SetColumn(col, lastOut);
  }
  return result;
}

void BVTrafo::ApplyVectorData(const BVVectorData& in, BVVectorData& out) {
  out.Assign(Apply(BVVector(in)));
}

void BVTrafo::ApplyMatrixData(const BVMatrixData& in, BVMatrixData& out) {
  out.Assign(ApplyMatrix(BVMatrix(in), nullptr));
}

void BVTrafo::LoadSettings(const BVDataBase&) {}  // the type is for whoever makes the object

void BVTrafo::SaveSettings(BVDataBase& settings) {
  settings.SetString("Type", ClassName());
}

u32 BVTrafo::GetParam(u32 index) {
  return index < kParamCount ? __atomic_load_n(&params_[index], __ATOMIC_RELAXED) : kNotSet;
}

void BVTrafo::SetParam(u32 index, u32 value) {
  if (index < kParamCount) {
    __atomic_store_n(&params_[index], value, __ATOMIC_RELAXED);
  } else if (index >= kAllParams - 1) {
    for (u32& param : params_) __atomic_store_n(&param, value, __ATOMIC_RELAXED);
  }
}

BVPtr<BVTrafo> BVTrafo::CloneForThread() {
  // Asks the virtual GetParam, so a class that works the answer out is heard. kNotSet counts as
  // no. `false` makes the pointer add a reference of its own.
  return GetParam(kSharedByThreads) == 1 ? BVPtr<BVTrafo>(this, false) : nullptr;
}
