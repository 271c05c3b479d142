/*
 * Moves the corner values of a cell so that interpolation meets measured points. SetPoints gives
 * each pair of columns to CorrectPoint, which gets the weights, asks CalcDelta what is missing and
 * hands the corners their shares through AddToGridPoint. Derived classes supply the corner values
 * and may change any of these steps.
 */
#include "math/grid/HyperSquareTrafo.h"

#include <bit>

namespace {
[[noreturn]] void RaiseUndefined(i32 line) {
  BVRaise(BVError::UndefProc, "BVInterpolation", line);
}
}  // namespace

BVHyperSquareTrafo::BVHyperSquareTrafo(u32 scheme)
    : weights_(BVNew<BVHyperSquareWeights>(scheme)) {}

BVVector BVHyperSquareTrafo::GetSrcPoint(i32, i32) {
  RaiseUndefined(__LINE__);
}

BVVector BVHyperSquareTrafo::GetDstPoint(i32, i32) {
  RaiseUndefined(__LINE__);
}

void BVHyperSquareTrafo::SetDstPoint(i32, const BVVector&, i32) {
  RaiseUndefined(__LINE__);
}

BVVector BVHyperSquareTrafo::CalcWeights(const BVVector& in, i32&) {
  return weights_->Apply(in);
}

void BVHyperSquareTrafo::SetPoints(const BVMatrix& src, const BVMatrix& dst, u32 flags) {
  // Without points even the flags of the last call stay.
  if (src.GetCols() < 1) return;
  flags_ = flags;
  for (i32 i = 0; i < src.GetCols(); ++i) CorrectPoint(src.GetColumn(i), dst.GetColumn(i));
}

BVVector BVHyperSquareTrafo::CalcDelta(const BVVector& current, const BVVector& wanted) {
  return wanted - current;
}

void BVHyperSquareTrafo::CorrectPoint(const BVVector& in, const BVVector& wanted) {
  i32 base = 0;
  const BVVector weights = CalcWeights(in, base);
  const double sum = weights.GetSum();
  // Written as a negation so that a NaN sum ends here too.
  if (!(sum > 0)) return;
  const BVVector delta = CalcDelta(Interpolate(in), wanted);
  // By the sum of squares the colour moves by exactly what is missing.
  BVVector factors = weights;
  // For weights 0.75 and 0.25 the squares add up to 0.625 and the factors are 1.2 and 0.4; 0.75 *
  // 1.2 + 0.25 * 0.4 is 1, the whole delta.
  const double norm = flags_ & kNormalizeByLargest ? factors.GetMax() : factors.SquaredLength();
  if (norm > 0) factors = factors * sum / norm;
  if (flags_ & kClipFactors) factors.Clip(0, 1);
  for (i32 i = 0; i < factors.GetDim(); ++i) {
    const double factor = factors.UncheckedGet(i);
    if (factor != 0) AddToGridPoint(i, weights.UncheckedGet(i), factor * delta, base);
  }
}

void BVHyperSquareTrafo::AddToGridPoint(i32 corner, double, const BVVector& delta, i32 base) {
  SetDstPoint(corner, GetDstPoint(corner, base) + delta, base);
}

i32 BVHyperSquareDataTrafo::GetSrcDim() const {
  const i32 corners = corners_.GetCols();
  // 8 corners have a bit width of 4 and so 3 channels. Other counts are rounded down to a power of
  // two: 6 corners give 2 channels.
  return corners < 2 ? 0 : std::bit_width(static_cast<u32>(corners)) - 1;
}

BVVector BVHyperSquareDataTrafo::GetSrcPoint(i32 corner, i32) {
  const i32 dim = GetSrcDim();
  BVVector result(dim);
  for (i32 i = 0; i < dim; ++i) result[i] = corner >> (dim - 1 - i) & 1;
  return result;
}

BVVector BVHyperSquareDataTrafo::GetDstPoint(i32 corner, i32) {
  return corners_.GetColumn(corner);
}

BVPtr<BVTrafo> BVHyperSquareDataTrafo::CloneForThread() {
  return BVPtr<BVTrafo>(this, false);
}
