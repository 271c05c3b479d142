/*
 * Keeps a matrix of doubles row after row in one array and does arithmetic, reshaping, tests and
 * text on it. Most changes of single elements go through ChangeAll, which walks the array from
 * front to back. Whatever changes the shape must keep the array's length in step with rows_ and
 * cols_, since places are reckoned from the number of columns. Wrong sizes, indices and divisors
 * end in Raise, which does not return.
 */
#include "math/linear/Matrix.h"

#include <algorithm>
#include <cmath>

#include "base/core/Numbers.h"
#include "base/core/String.h"

namespace {

[[noreturn]] void Raise(i32 code, i32 line) {
  BVRaise(code, "BVMatrix", line);
}

// How many elements a matrix of that size has; more than an array holds is as good as memory that
// is not there.
i32 CountElements(i32 rows, i32 cols, i32 line) {
  // A matrix without rows or columns holds no elements, but keeps the sizes it was given.
  if (rows < 1 || cols < 1) return 0;
  // The product is taken in 64 bits: 50000 by 50000 is 2500000000, which 32 bits would not hold.
  const i64 count = i64{rows} * cols;
  if (count > INT32_MAX) Raise(BVError::MemFullErr, line);
  return static_cast<i32>(count);
}

// Calls `change` once for each element in storage order. Combined and ReadText rely on that order,
// because their functions move on in a second source at every call.
template <class Change>
BVMatrix& ChangeAll(BVMatrix& a, Change change) {
  if (a.IsEmpty()) return a;
  double* x = a.GetBuffer();
  const i64 count = i64{a.GetRows()} * a.GetCols();
  for (i64 i = 0; i < count; ++i) x[i] = change(x[i]);
  return a;
}

// Takes the line of the calling operator, so that the error names the operator and not this
// helper.
template <class Combine>
BVMatrix Combined(const BVMatrix& a, const BVMatrix& b, i32 line, Combine combine) {
  if (a.GetRows() != b.GetRows() || a.GetCols() != b.GetCols()) Raise(BVError::DimMismatch, line);
  BVMatrix result(a);
  const double* y = b.GetData();
  ChangeAll(result, [&](double x) { return combine(x, *y++); });
  return result;
}

}  // namespace

template class BVArray<BVMatrix>;

BVMatrix::BVMatrix(i32 rows, i32 cols, u32 type)
    : values_(CountElements(rows, cols, __LINE__)), type_(type), rows_(rows), cols_(cols) {}

BVMatrix::BVMatrix(const BVMatrixData& other) : BVMatrix() {
  Assign(other);
}

BVMatrix::BVMatrix(const BVVector& column)
    : values_(column.GetData(), column.GetDim()),
      type_(column.GetType()),
      rows_(column.GetDim()),
      cols_(1) {}

// The source gives up its sizes along with its elements, so it is left as an empty matrix. Without
// the first check a matrix assigned to itself would lose its sizes.
BVMatrix& BVMatrix::operator=(BVMatrix&& other) noexcept {
  if (&other == this) return *this;
  values_ = static_cast<BVArray<double>&&>(other.values_);
  type_ = other.type_;
  rows_ = other.rows_;
  cols_ = other.cols_;
  other.rows_ = other.cols_ = 0;
  return *this;
}

// Takes over type, size and elements, reading the source one element at a time through its own
// Get.
void BVMatrix::Assign(const BVMatrixData& other) {
  if (&other == this) return;
  type_ = other.GetType();
  Resize(other.GetRows(), other.GetCols());
  double* x = GetBuffer();
  for (i32 row = 0; row < rows_; ++row) {
    for (i32 col = 0; col < cols_; ++col) *x++ = other.Get(row, col);
  }
}

void BVMatrix::AssignVector(const BVVectorData& column) {
  type_ = column.GetType();
  Resize(column.GetDim(), 1);
  double* x = GetBuffer();
  for (i32 row = 0; row < rows_; ++row) x[row] = column.Get(row);
}

void BVMatrix::RaiseIndex(i32 line) {
  Raise(BVError::IndexError, line);
}

// Keeps the upper left part that both sizes share. The new size is counted before anything
// changes, so one that is too large leaves the matrix as it was.
void BVMatrix::Resize(i32 rows, i32 cols) {
  if (rows == rows_ && cols == cols_) return;
  const i32 count = CountElements(rows, cols, __LINE__);
  if (cols == cols_) {  // whole rows come or go
    values_.SetSize(count);
  } else {
    // With another row length nearly every element moves: from 2 by 3 to 3 by 2, the start of the
    // second row goes from place 3 to place 2. The rows are therefore copied into a new array.
    BVArray<double> values(count);
    const i32 keptRows = std::min(rows, rows_), keptCols = std::min(cols, cols_);
    if (keptRows > 0 && keptCols > 0) {
      double* to = values.GetBuffer();
      const double* from = values_.GetData();
      for (i32 row = 0; row < keptRows; ++row, from += cols_, to += cols) {
        std::copy(from, from + keptCols, to);
      }
    }
    values_.Swap(values);
  }
  rows_ = rows;
  cols_ = cols;
}

BVVector BVMatrix::GetColumn(i32 col) const {
  if (col < 0 || col >= cols_) RaiseIndex(__LINE__);
  BVVector result(rows_, type_);
  double* to = result.GetBuffer();
  for (i32 row = 0; row < rows_; ++row) to[row] = UncheckedGet(row, col);
  return result;
}

BVVector BVMatrix::GetRow(i32 row) const {
  if (row < 0 || row >= rows_) RaiseIndex(__LINE__);
  // Without columns there is no place to point to.
  return BVVector(cols_, type_, cols_ > 0 ? GetData() + GetPlace(row, 0) : nullptr);
}

void BVMatrix::SetColumn(i32 col, const BVVector& column) {
  if (col < 0 || col >= cols_ || column.GetDim() != rows_) RaiseIndex(__LINE__);
  values_.MakeUnique();
  for (i32 row = 0; row < rows_; ++row) UncheckedAt(row, col) = column.UncheckedGet(row);
}

void BVMatrix::SetRow(i32 row, const BVVector& values) {
  if (row < 0 || row >= rows_ || values.GetDim() != cols_) RaiseIndex(__LINE__);
  if (cols_ > 0) std::copy(values.begin(), values.end(), GetBuffer() + GetPlace(row, 0));
}

// An index of -1 appends. An empty matrix becomes the column itself, with its length and type,
// whatever number of rows it had before.
void BVMatrix::InsertColumn(i32 index, const BVVector& column) {
  if (index == -1) index = std::max(cols_, 0);
  if (index < 0 || index > std::max(cols_, 0)) RaiseIndex(__LINE__);
  if (IsEmpty()) {
    AssignVector(column);
    return;
  }
  if (column.GetDim() != rows_) Raise(BVError::ArgErr, __LINE__);
  const i32 newCols = CheckedIntCast(i64{cols_} + 1);
  BVArray<double> values(CountElements(rows_, newCols, __LINE__));
  const double *from = GetData(), *inserted = column.GetData();
  double* to = values.GetBuffer();
  for (i32 row = 0; row < rows_; ++row, from += cols_) {
    // With three columns and index 1, each row gives one element, then the inserted one, then the
    // other two.
    to = std::copy(from, from + index, to);
    *to++ = inserted[row];
    to = std::copy(from + index, from + cols_, to);
  }
  values_.Swap(values);
  cols_ = newCols;
}

void BVMatrix::RemoveColumn(i32 col) {
  if (col < 0 || col >= cols_) RaiseIndex(__LINE__);
  if (rows_ > 0) {
    // Closes the gaps within the same array; the writing place never gets ahead of the reading
    // one. From 2 by 3 without column 1, places 0, 2, 3, 5 move to 0 to 3, and then the array is
    // cut to 4.
    double *from = GetBuffer(), *to = from;
    for (i32 row = 0; row < rows_; ++row, from += cols_) {
      to = std::copy(from, from + col, to);
      to = std::copy(from + col + 1, from + cols_, to);
    }
    values_.SetSize(rows_ * (cols_ - 1));
  }
  // The loop and the new size above still need the old number of columns.
  --cols_;
}

void BVMatrix::RemoveRow(i32 row) {
  if (row < 0 || row >= rows_) RaiseIndex(__LINE__);
  if (cols_ > 0) {
    double* x = GetBuffer();
    // The rows below move up by one; Resize then cuts off the last row, which is left over.
    std::copy(x + GetPlace(row + 1, 0), x + GetPlace(rows_, 0), x + GetPlace(row, 0));
  }
  Resize(rows_ - 1, cols_);
}

BVMatrix BVMatrix::SubMatrix(i32 row, i32 col, i32 rows, i32 cols) const {
  // Comparing with what remains, instead of adding, cannot overflow. A part without rows or
  // columns may begin right behind the last one.
  if (row < 0 || col < 0 || rows < 0 || cols < 0 || row > rows_ || col > cols_ ||
      rows > rows_ - row || cols > cols_ - col) {
    RaiseIndex(__LINE__);
  }
  BVMatrix result(rows, cols, type_);
  if (result.IsEmpty()) return result;
  const double* from = GetData() + GetPlace(row, col);
  double* to = result.GetBuffer();
  for (i32 i = 0; i < rows; ++i, from += cols_) to = std::copy(from, from + cols, to);
  return result;
}

void BVMatrix::SetArray(i32 rows, i32 cols, const double* values, i32 count) {
  // `count` is how many values there are to read. There may be more than needed, but too few raise
  // before the matrix is touched.
  if (CountElements(rows, cols, __LINE__) > count) RaiseIndex(__LINE__);
  Resize(rows, cols);
  if (!IsEmpty()) std::copy(values, values + rows * cols, GetBuffer());
}

void BVMatrix::Fill(double value) {
  ChangeAll(*this, [=](double) { return value; });
}

void BVMatrix::SetIdentity() {
  Fill(0);
  // A matrix that is not square gets ones as far as its shorter side goes.
  for (i32 i = 0; i < rows_ && i < cols_; ++i) UncheckedAt(i, i) = 1;
}

void BVMatrix::Clamp(double lowest, double highest) {
  // NaN fails both comparisons and stays.
  ChangeAll(*this, [=](double x) { return x < lowest ? lowest : x > highest ? highest : x; });
}

BVMatrix& BVMatrix::operator+=(double value) {
  // Adding 0 returns before the elements are touched.
  return value == 0 ? *this : ChangeAll(*this, [=](double x) { return x + value; });
}

BVMatrix& BVMatrix::operator-=(double value) {
  return value == 0 ? *this : ChangeAll(*this, [=](double x) { return x - value; });
}

BVMatrix& BVMatrix::operator*=(double factor) {
  return factor == 1 ? *this : ChangeAll(*this, [=](double x) { return x * factor; });
}

BVMatrix& BVMatrix::operator/=(double divisor) {
  if (divisor == 0) Raise(BVError::DivZero, __LINE__);
  return divisor == 1 ? *this : ChangeAll(*this, [=](double x) { return x / divisor; });
}

// The type does not count. NaN equals nothing, so a matrix that holds one differs even from its
// copy.
bool BVMatrix::IsEqual(const BVMatrix& other) const {
  if (rows_ != other.rows_ || cols_ != other.cols_) return false;
  return std::equal(values_.begin(), values_.end(), other.values_.begin());
}

double BVMatrix::GetSum() const {
  double sum = 0;
  for (const double x : values_) sum += x;
  return sum;
}

double BVMatrix::GetMean() const {
  return IsEmpty() ? 0 : GetSum() / values_.GetCount();
}

double BVMatrix::GetMax() const {
  if (IsEmpty()) Raise(BVError::DimMismatch, __LINE__);
  double best = *GetData();
  // A NaN in first place stays the result, since no comparison with it holds; later ones are
  // skipped.
  for (const double x : values_) best = x > best ? x : best;
  return best;
}

double BVMatrix::GetMin() const {
  if (IsEmpty()) Raise(BVError::DimMismatch, __LINE__);
  double best = *GetData();
  for (const double x : values_) best = x < best ? x : best;
  return best;
}

// Returns the element with its sign: of -5 and 3 it is -5. Of two equal sizes the first wins.
double BVMatrix::GetMaxAbs() const {
  if (IsEmpty()) Raise(BVError::DimMismatch, __LINE__);
  double best = *GetData();
  for (const double x : values_) best = std::fabs(x) > std::fabs(best) ? x : best;
  return best;
}

double BVMatrix::GetNorm() const {
  double sum = 0;
  for (const double x : values_) sum += x * x;
  return std::sqrt(sum);
}

bool BVMatrix::IsDiagonal(double tolerance) const {
  if (rows_ != cols_) return false;
  for (i32 row = 0; row < rows_; ++row) {
    for (i32 col = 0; col < cols_; ++col) {
      // Written as "not within", so that NaN counts as too large.
      if (row != col && !(std::fabs(UncheckedGet(row, col)) <= tolerance)) return false;
    }
  }
  return true;
}

bool BVMatrix::IsScalar(double tolerance) const {
  if (!IsDiagonal(tolerance)) return false;
  for (i32 i = 0; i < rows_; ++i) {
    // All are measured against the first element, so two others may differ by up to twice the
    // tolerance.
    if (!(std::fabs(UncheckedGet(i, i) - UncheckedGet(0, 0)) <= tolerance)) return false;
  }
  return true;
}

bool BVMatrix::IsIdentity(double tolerance) const {
  // The check for a row comes first, as an empty square matrix passes IsScalar but has no first
  // element to read.
  return rows_ >= 1 && IsScalar(tolerance) && std::fabs(UncheckedGet(0, 0) - 1) <= tolerance;
}

// Puts rows, columns and type before the elements unless kNoHeader is set. A 1 by 2 matrix of type
// 0 with 1 and 2.5 becomes "1 2 0 1.000000 2.500000 ". A format of the caller must bring its own
// separator.
BVString BVMatrix::WriteText(const char* format, u32 flags) const {
  BVString text;
  if (!(flags & kNoHeader)) {
    text = BVString::Format("%d %d %d ", rows_, cols_, static_cast<i32>(type_));
    if (flags & kLineFeeds) text += '\n';
  }
  for (i32 row = 0; row < rows_; ++row) {
    for (i32 col = 0; col < cols_; ++col) {
      text += BVString::Format(format ? format : "%f ", UncheckedGet(row, col));
    }
    if (flags & kLineFeeds) text += '\n';
  }
  return text;
}

// Without a header the present size tells how many numbers to read, so it must be set beforehand,
// and the flag must match the one used for writing.
void BVMatrix::ReadText(const BVString& text, u32 flags) {
  const char *place = text.CStr(), *const textEnd = place + text.GetLength();
  if (!(flags & kNoHeader)) {
    i32 rows = 0, cols = 0, type = 0, length = 0;
    if (ScanString(place, "%d%d%d%n", &rows, &cols, &type, &length) < 3) {
      Raise(BVError::FormatErr, __LINE__);
    }
    place += length;
    // Each number takes a digit and, but for the last one, a blank.
    if (rows > 0 && cols > 0 && i64{rows} * cols > (textEnd - place + 1) / 2) {
      Raise(BVError::FormatErr, __LINE__);
    }
    // Only now is memory taken, after the text has proved long enough for the size it claims.
    Resize(rows, cols);
    SetType(static_cast<u32>(type));
  }
  ChangeAll(*this, [&](double) {
    const char* end = place;
    // The numbers pass through float, so about seven digits survive.
    const float value = ScanFloat(place, &end);
    // Nothing was read, so the text ended early or holds something else. Elements before this one
    // already have their new values.
    if (end == place) Raise(BVError::FormatErr, __LINE__);
    place = end;
    return value;
  });
}

BVMatrix Multiply(const BVMatrix& a, const BVMatrix& b) {
  const i32 rows = a.GetRows(), inner = a.GetCols(), cols = b.GetCols();
  if (inner != b.GetRows()) Raise(BVError::DimMismatch, __LINE__);
  const bool sameShape = rows == inner && inner == cols;
  // The type survives only when both factors are square, of one size and of the same type;
  // otherwise it is 0.
  BVMatrix result(rows, cols, sameShape && a.GetType() == b.GetType() ? a.GetType() : 0);
  if (result.IsEmpty() || inner < 1) return result;
  // Row by row of b: each element still sums over k upward, and the inner loop runs along memory.
  const double* x = a.GetData();
  double* sums = result.GetBuffer();
  for (i32 i = 0; i < rows; ++i, sums += cols) {
    const double* y = b.GetData();
    for (i32 k = 0; k < inner; ++k, ++x, y += cols) {
      const double factor = *x;
      // The sums are added to what the new matrix holds, so its elements have to start at zero.
      for (i32 j = 0; j < cols; ++j) sums[j] += y[j] * factor;
    }
  }
  return result;
}

BVMatrix Transposed(const BVMatrix& a) {
  const i32 rows = a.GetRows(), cols = a.GetCols();
  BVMatrix result(cols, rows);
  if (a.IsEmpty()) return result;
  const double* from = a.GetData();
  double* to = result.GetBuffer();
  for (i32 row = 0; row < rows; ++row, from += cols) {
    // A row of the source becomes a column, whose elements lie `rows` places apart: in a 2 by 3
    // matrix, the last element of the first row goes from place 2 to place 4.
    double* place = to + row;
    for (i32 col = 0; col < cols; ++col, place += rows) *place = from[col];
  }
  return result;
}

BVMatrix operator+(const BVMatrix& a, const BVMatrix& b) {
  return Combined(a, b, __LINE__, [](double x, double y) { return x + y; });
}

BVMatrix operator-(const BVMatrix& a, const BVMatrix& b) {
  return Combined(a, b, __LINE__, [](double x, double y) { return x - y; });
}

BVMatrix operator*(const BVMatrix& a, double factor) {
  BVMatrix result(a);
  result *= factor;
  return result;
}

BVMatrix operator*(double factor, const BVMatrix& a) {
  return a * factor;
}

BVMatrix operator/(const BVMatrix& a, double divisor) {
  if (divisor == 0) Raise(BVError::DivZero, __LINE__);
  // Multiplies by the reciprocal, so the last digit may differ from that of operator/=, which
  // divides each element.
  return divisor == 1 ? a : a * (1 / divisor);
}

BVMatrix operator+(const BVMatrix& a, double value) {
  BVMatrix result(a);
  result += value;
  return result;
}

BVMatrix operator-(const BVMatrix& a, double value) {
  return a + -value;
}

// Raises each element by itself; this is not the repeated product of the matrix. An exponent of 0
// makes every element 1.
BVMatrix Pow(const BVMatrix& a, double exponent) {
  BVMatrix result(a);
  if (exponent != 1) ChangeAll(result, [=](double x) { return std::pow(x, exponent); });
  return result;
}

// Every row gets one addend for all its columns: factor 2 and the vector (1, 3) add 2 to the first
// row and 6 to the second.
BVMatrix AddScaledVector(const BVMatrix& a, double factor, const BVVector& v) {
  if (v.GetDim() != a.GetRows()) Raise(BVError::DimMismatch, __LINE__);
  BVMatrix result(a);
  double* x = result.GetBuffer();
  for (i32 row = 0; row < a.GetRows(); ++row) {
    const double addend = factor * v.GetData()[row];
    for (i32 col = 0; col < a.GetCols(); ++col) *x++ += addend;
  }
  return result;
}
