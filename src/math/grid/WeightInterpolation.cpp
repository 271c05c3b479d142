/*
 * Adds up support points times their weights: CalcWeights gives the weights and the base, then Sum
 * fetches the points through GetSrcPoint or GetDstPoint. GetWeights stops before the sum and hands
 * out the weights.
 */
#include "math/grid/WeightInterpolation.h"

namespace {

// The first point always counts, the others when their weight is not 0.
template <class GetPoint>
BVVector Sum(const BVVector& weights, GetPoint getPoint) {
  BVVector result = weights.Get(0) * getPoint(0);
  for (i32 i = 1; i < weights.GetDim(); ++i) {
    if (weights.UncheckedGet(i) != 0) result += weights.UncheckedGet(i) * getPoint(i);
  }
  return result;
}

}  // namespace

BVVector BVWeightInterpolation::GetWeights(const BVVector& in, BVArray<i32>& indices) {
  i32 base = 0;
  BVVector weights = CalcWeights(in, base);
  double* kept = weights.GetBuffer();
  indices.RemoveAll();
  for (i32 i = 0; i < weights.GetDim(); ++i) {
    if (kept[i] == 0) continue;
    // Moves the weight forward in place. The count never passes i, so no unread weight is lost: 0,
    // 0.3, 0, 0.7 becomes 0.3, 0.7 with indices 1, 3.
    kept[indices.GetCount()] = kept[i];
    indices.Add(i);
  }
  weights.SetDim(indices.GetCount());
  return weights;
}

BVVector BVWeightInterpolation::InterpolateSrc(const BVVector& in) {
  i32 base = 0;
  const BVVector weights = CalcWeights(in, base);
  // Sum reads the first weight unasked, so an empty vector must not reach it.
  if (weights.GetDim() < 1) return BVVector(GetSrcDim(), GetSrcType());
  return Sum(weights, [&](i32 i) { return GetSrcPoint(i, base); });
}

BVVector BVWeightInterpolation::Interpolate(const BVVector& in) {
  i32 base = 0;
  const BVVector weights = CalcWeights(in, base);
  if (weights.GetDim() < 1) return BVVector(GetDstDim(0), GetDstType(0));
  return Sum(weights, [&](i32 i) { return GetDstPoint(i, base); });
}
