/*
 * Turns the place of an input among given points into one weight per point. The inverse-distance
 * and exponential weights start from distances the caller passes in and end in
 * NormalizeWeightVector. Barycentric ones come from a linear solve instead and can be negative,
 * which ClipNegativeWeights cuts off.
 */
#include "math/fit/PointWeights.h"

#include <cmath>

#include "math/linear/Algebra.h"

BVVector CalcSquaredDistances(const BVMatrix& points, const BVVector& in) {
  const i32 count = points.GetCols();
  if (in.GetDim() != points.GetRows()) BVRaise(BVError::DimMismatch, "BVInterpolation", __LINE__);
  BVVector result(count);
  double* const sums = result.GetBuffer();
  const double* from = points.GetData();
  for (const double value : in) {
    for (i32 i = 0; i < count; ++i) sums[i] += (value - from[i]) * (value - from[i]);
    // The matrix lies row after row, so this steps to the next channel of all points.
    from += count;
  }
  return result;
}

BVVector CalcShepardWeightsOfDistances(const BVVector& distances, double p, u32 mode) {
  if (mode > 2) BVRaise(BVError::ArgErr, "BVInterpolation", __LINE__);
  const i32 count = distances.GetDim();
  if (count < 1) return BVVector();
  BVVector weights = distances;
  double* const w = weights.GetBuffer();
  if (mode == 0) {
    // Relative to the nearest point, so that no weight is too large for a number.
    const double nearest = std::fabs(distances.GetMinAbs());
    for (i32 i = 0; i < count; ++i) {
      const double distance = std::fabs(w[i]);
      // Distances 2 and 4 give 1 and 0.5; 0, 3 and 0 give 1, 0 and 1, without dividing by 0.
      w[i] = nearest > 0 ? nearest / distance : distance <= 0;
      if (p != 1) w[i] = std::pow(w[i], p);
    }
  } else {
    for (i32 i = 0; i < count; ++i) {
      // Weights fall with distance only for a negative p.
      w[i] = std::exp(p * (mode == 1 ? std::fabs(w[i]) : w[i] * w[i]));
    }
  }
  NormalizeWeightVector(weights);
  return weights;
}

BVVector CalcBarycentricWeights(const BVMatrix& points, const BVVector& in) {
  const i32 count = points.GetCols(), rows = points.GetRows(), last = count - 1;
  if (count < 1) return BVVector();
  if (count == 1) return BVVector::Of(1);
  if (in.GetDim() != rows) BVRaise(BVError::DimMismatch, "BVInterpolation", __LINE__);
  BVMatrix edges(rows, last);
  BVVector target = in;
  for (i32 row = 0; row < rows; ++row) {
    const double origin = points.Get(row, last);
    // Measured from the last point, the others' weights are free of the condition on the sum.
    for (i32 i = 0; i < last; ++i) edges.At(row, i) = points.Get(row, i) - origin;
    target[row] -= origin;
  }
  BVVector weights = SolveLeastSquares(edges, target);
  // Points 0 and 10 with input 3: -10 w = -7 gives 0.7, which leaves 0.3 for the last.
  weights.InsertAt(last, 1 - weights.GetSum());
  return weights;
}

void NormalizeWeightVector(BVVector& weights) {
  const double sum = weights.GetSum();
  if (sum == 0) {
    weights.Fill(1.0 / weights.GetDim());
  } else {
    weights /= sum;
  }
}

// The sum is not restored: 1.25 and -0.25 become 1.25 and 0.
void ClipNegativeWeights(BVVector& weights) {
  double* const w = weights.GetBuffer();
  for (i32 i = 0; i < weights.GetDim(); ++i) {
    if (w[i] < 0) w[i] = 0;
  }
}
