/*
 * Keeps samples of another transform in values_, whose buffer is handed to table_. SetTrafo lays
 * out the table through MakeTable; then Sample fills it at once, or GetGridValue asks the
 * transform later, storing the answer in the lazy mode only. BuildFromPoints sets the source
 * range, makes a coarse table and lets GrowToPoints alternate between Resample and FitToPoints.
 * FitToPoints copies the whole object before each correction, so that a useless one can be taken
 * back.
 */
#include "math/grid/TrafoLutTrafo.h"

#include <algorithm>

#include "base/core/Progress.h"
#include "base/platform/Parallel.h"
#include "math/fit/InterpolationPointSet.h"
#include "math/grid/GridPoints.h"
#include "math/linear/Statistics.h"

namespace {

double CalcError(BVTrafo& trafo, const BVMatrix& src, const BVMatrix& dst) {
  RunningStatistics distances;
  CalcDistanceStatistics(distances, dst, trafo.ApplyMatrix(src));
  return distances.GetRMS();
}

}  // namespace

BVTrafoLutTrafo::BVTrafoLutTrafo(const BVTrafoLutTrafo& other) : BVLutTrafo(other) {
  *this = other;
}

BVTrafoLutTrafo& BVTrafoLutTrafo::operator=(const BVTrafoLutTrafo& other) {
  if (this == &other) return *this;
  BVArray<double> values = other.values_;
  // The new samples get their own storage before any member changes, so running out of memory here
  // leaves this object as it was.
  values.MakeUnique();
  BVLutTrafo::operator=(other);
  srcType_ = other.srcType_;
  dstType_ = other.dstType_;
  srcDim_ = other.srcDim_;
  dstDim_ = other.dstDim_;
  mode_ = other.mode_;
  trafo_ = other.trafo_;
  values_.Swap(values);
  isKnown_ = other.isKnown_;
  // The base assignment brought the other object's table_ along. It must be pointed at our
  // samples, and only after the swap.
  table_.SetData(values_.GetBuffer(), table_.GetDataSize());
  return *this;
}

// All that can fail comes first.
void BVTrafoLutTrafo::MakeTable(const BVCLUT& layout, u32 mode) {
  if (mode > kDirect) BVRaise(BVError::ArgErr, "BVInterpolation", __LINE__);
  const i64 points = layout.GetGridPointCount();
  i64 count = 0;
  // Both counts must fit 32 bits, since array sizes and loops use them. Five axes of 65 give
  // 1160290625 points, which fit, but three channels make 3480871875 samples, which do not. The
  // direct mode stores nothing and skips this.
  if (mode != kDirect && (__builtin_mul_overflow(points, layout.GetChannelCount(), &count) ||
                          std::max(points, count) > INT32_MAX)) {
    BVRaise(BVError::MemFullErr, "BVInterpolation", __LINE__, "The table is too large");
  }
  BVArray<double> values(static_cast<i32>(count));
  BVArray<u8> isKnown(mode == kLazy ? static_cast<i32>(points) : 0);
  mode_ = mode;
  trafo_ = nullptr;
  values_.Swap(values);
  isKnown_.Swap(isKnown);
  table_ = layout;
  table_.SetBytesPerSample(sizeof(double));
  // Multiplied in 64 bits, because the bytes may exceed the 32-bit range even when the sample
  // count does not.
  table_.SetData(values_.GetBuffer(), count * i64{sizeof(double)});
}

void BVTrafoLutTrafo::SetupTable(i32 srcDim, i32 dstDim, u32 srcType, u32 dstType,
                                 const BVArray<i32>& gridSizes, u32 mode) {
  BVCLUT layout;
  layout.SetGridSizes(gridSizes);
  layout.SetInputChannelCount(srcDim);
  layout.SetChannelCount(dstDim);
  // Comes before the assignments, so that an error leaves the dimensions and types unchanged too.
  MakeTable(layout, mode);
  srcDim_ = srcDim;
  dstDim_ = dstDim;
  srcType_ = srcType;
  dstType_ = dstType;
}

void BVTrafoLutTrafo::SetTrafo(BVPtr<BVTrafo> trafo, const BVArray<i32>& gridSizes, u32 mode) {
  if (!trafo) BVRaise(BVError::ArgErr, "BVInterpolation", __LINE__);
  const i32 srcDim = trafo->GetSrcDim();
  const u32 srcType = trafo->GetSrcType();
  SetupTable(srcDim, trafo->GetDstDim(srcDim), srcType, trafo->GetDstType(srcType), gridSizes,
             mode);
  if (mode == kPrecomputed) {
    Sample(*trafo);
  } else {
    // Set only now because MakeTable clears trafo_. The parameter holds a reference of its own, so
    // passing the transform already in use works as well.
    trafo_ = trafo;
  }
}

void BVTrafoLutTrafo::Sample(BVTrafo& trafo) {
  constexpr i32 kPiece = 1 << 16;  // so that large tables don't need as much memory again
  const i32 count = static_cast<i32>(table_.GetGridPointCount());
  // 65 x 65 x 65 = 274625 points take five pieces, the last with 12481 points.
  for (i32 first = 0; first < count; first += kPiece) {
    SetGridValues(first, trafo.ApplyMatrix(GetGridPoints(first, std::min(kPiece, count - first))));
  }
}

BVMatrix BVTrafoLutTrafo::GetGridPoints(i32 first, i32 count) {
  BVMatrix points(srcDim_, count, srcType_);
  for (i32 i = 0; i < count; ++i) points.SetColumn(i, GetGridPoint(first + i));
  return points;
}

void BVTrafoLutTrafo::SetGridValues(i32 first, const BVMatrix& values) {
  for (i32 i = 0; i < values.GetCols(); ++i) SetGridValue(first + i, values.GetColumn(i));
}

BVVector BVTrafoLutTrafo::EvaluateGridPoint(i32 point) {
  BVVector place = GetGridPoint(point);
  place.SetType(srcType_);
  return trafo_->Apply(place);
}

BVVector BVTrafoLutTrafo::GetStoredValue(i32 point) const {
  BVVector value = table_.GetNormalized(point);
  value.SetType(dstType_);
  return value;
}

BVVector BVTrafoLutTrafo::GetGridValue(i32 point) {
  if (mode_ == kDirect) return EvaluateGridPoint(point);
  // A new value is stored and then read back, so the first answer and later ones take the same
  // path.
  if (mode_ == kLazy && !isKnown_.GetAt(point)) SetGridValue(point, EvaluateGridPoint(point));
  return GetStoredValue(point);
}

void BVTrafoLutTrafo::SetGridValue(i32 point, const BVVector& value) {
  table_.SetNormalized(point, value);
  // Marked after storing. A value set from outside counts as known as well, so the transform will
  // not replace it.
  if (mode_ == kLazy) isKnown_[point] = 1;
}

BVPtr<BVTrafo> BVTrafoLutTrafo::CloneForThread() {
  if (mode_ == kPrecomputed) return BVPtr<BVTrafo>(this, false);
  BVPtr<BVTrafo> trafo;
  // A null clone means that the sampled transform cannot be used by another thread, and then
  // neither can this table.
  if (trafo_ && !(trafo = trafo_->CloneForThread())) return nullptr;
  // Nothing is written in the direct mode, so if the transform can be shared, this object can too.
  if (mode_ == kDirect && trafo == trafo_) return BVPtr<BVTrafo>(this, false);
  BVPtr<BVTrafoLutTrafo> copy = Copy();
  copy->trafo_ = trafo;
  return copy;
}

void BVTrafoLutTrafo::Resample(const BVArray<i32>& gridSizes, u32 flags) {
  // MakeTable replaces the samples and drops the transform, so the values are read from this copy.
  // A lazy copy can still ask the transform for what it lacks.
  BVTrafoLutTrafo old(*this);
  // The weights are shared with other copies, which must not see this.
  if (flags & kBeyondCells) {
    old.weights_ =
        BVNew<BVHyperSquareWeights>(weights_->GetMode() | BVHyperSquareWeights::kExtendedCorners);
  }
  BVCLUT layout = table_;
  layout.SetGridSizes(gridSizes);
  MakeTable(layout, kPrecomputed);
  // Such a table may write while it is read, so it is sampled by one thread.
  if (!old.HasPlainValues()) return Sample(old);
  // In pieces that stay in the cache: large matrices would take longer than what is calculated.
  constexpr i32 kPiece = 512;
  ParallelFor(table_.GetGridPointCount(), kPiece, [&](i64 first, i64 end, i32) {
    const i32 start = static_cast<i32>(first);
    // Threads only read the old table, and each range writes grid points of its own.
    SetGridValues(start, old.ApplyColumns(GetGridPoints(start, static_cast<i32>(end) - start)));
  });
}

void BVTrafoLutTrafo::InitFromPoints(const BVMatrix& src, const BVMatrix& dst, i32 gridRequest) {
  i32 size = CalcGridPoints(src.GetRows(), gridRequest);
  // Two points are the fewest that make a cell along an axis.
  if (size < 3) size = 2;
  SetTrafo(NewPointSetInterpolation(src, dst), BVArray<i32>(src.GetRows(), size), kPrecomputed);
  FitToPoints(src, dst, 1, 1, kClipFactors);
}

void BVTrafoLutTrafo::FitToPoints(const BVMatrix& src, const BVMatrix& dst, i32 iterations,
                                  double factor, u32 flags, BVProgress* progress) {
  if (src.GetCols() < 1) return;
  double error = CalcError(*this, src, dst);
  for (i32 i = 0; i < iterations; ++i) {
    if (progress) progress->SetProgress((i + 1.0) / (iterations + 1.0));
    const BVPtr<BVTrafoLutTrafo> copy = Copy();
    SetPoints(src, dst, flags);
    const double newError = CalcError(*this, src, dst);
    // With a factor of 1.02 and an error of 1, a new error of 0.97 is kept (0.9894) and 0.99 is
    // undone (1.0098). The negated test also undoes a correction whose error is not a number.
    if (!(newError * factor < error)) {
      Restore(*copy);
      break;
    }
    error = newError;
  }
  if (progress) progress->SetProgress(1);
}

void BVTrafoLutTrafo::GrowToPoints(const BVMatrix& src, const BVMatrix& dst, i32 gridRequest,
                                   u32 flags, BVProgress* progress) {
  const i32 inputs = src.GetRows(), target = CalcGridPoints(inputs, gridRequest);
  // The first axis stands for all, as Resample below gives every axis the same size.
  i32 size = table_.GetGridSize(0);
  BVSubProgress part(progress, 0, 1);
  while (size < target) {
    // Grows by a quarter, but by at least one so that the loop ends: 2, 3, 4, 5, 6, 7, 8, then 9
    // rather than 10 for a target of 9.
    size = std::min(std::max(size * 5 / 4, size + 1), target);
    Resample(BVArray<i32>(inputs, size), 0);
    part.StepTo(static_cast<double>(size) / target);
    // Any gain is enough for the first correction; up to three more must each gain about 2
    // percent.
    FitToPoints(src, dst, 1, 1, flags);
    FitToPoints(src, dst, 3, 1.02, flags, &part);
  }
  if (progress) progress->SetProgress(1);
}

void BVTrafoLutTrafo::BuildFromPoints(const BVMatrix& src, const BVMatrix& dst, i32 gridRequest,
                                      u32 flags, BVProgress* progress) {
  // Must come first, because the range decides where the grid points lie that InitFromPoints
  // samples.
  SetSrcRangeFromPoints(src);
  InitFromPoints(src, dst, 2);
  GrowToPoints(src, dst, gridRequest, flags | kClipFactors | kCollectWeighted, progress);
}
