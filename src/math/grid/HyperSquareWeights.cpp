/*
 * Checks scheme and channel count before it makes room for 2^n weights and has CalcCornerWeights
 * fill them.
 */
#include "math/grid/HyperSquareWeights.h"

#include "math/grid/CornerWeights.h"

i32 BVHyperSquareWeights::GetDstDim(i32 srcDim) const {
  return srcDim >= 0 && srcDim <= kMaxCellChannels ? 1 << srcDim : 0;
}

BVVector BVHyperSquareWeights::Apply(const BVVector& fractions) {
  const u32 scheme = mode_ & kSchemeBits;
  const i32 dim = fractions.GetDim();
  CheckCell(scheme, dim);
  // The comparison is the dimension: one element for these two schemes, none for the others.
  if (dim < 1) return BVVector(scheme == kMultilinear || scheme == kPyramid);
  BVVector weights(1 << dim);
  CalcCornerWeights(scheme, dim, fractions.GetData(), weights.GetBuffer());
  return weights;
}

BVPtr<BVTrafo> BVHyperSquareWeights::CloneForThread() {
  return BVPtr<BVTrafo>(this, false);
}
