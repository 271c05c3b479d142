/*
 * Turns the distances or the position of an input among points into one weight per point, which
 * the base class uses to sum the values. The methods keep no results, so they can run on any
 * matrix of points.
 */
#include "math/fit/PointInterpolation.h"

#include <algorithm>
#include <cmath>

#include "math/fit/PointWeights.h"
#include "math/linear/Algebra.h"

BVVector BVShepardInterpolation::WeighPoints(const BVMatrix& points, const BVVector& in) const {
  BVVector distances = CalcSquaredDistances(points, in);
  // The distances are squared already, so half the power gives 1 / distance^power: distances 1 and
  // 2 with power 2 become 0.8 and 0.2.
  if (mode_ == kInverseDistance) return CalcShepardWeightsOfDistances(distances, power_ / 2, 0);
  // Exponential weights of squared distances are the Gaussian ones.
  if (mode_ == kGaussian) return CalcShepardWeightsOfDistances(distances, power_, 1);
  return CalcShepardWeightsOfDistances(Pow(distances, 0.5), power_, mode_);
}

BVVector BVSmoothInterpolation::WeighPoints(const BVMatrix& points, const BVVector& in) const {
  if (width_ == 0) BVRaise(BVError::ArgErr, "BVInterpolation", __LINE__);
  BVVector weights = CalcSquaredDistances(points, in);
  if (weights.GetDim() < 1) return weights;
  // Relative to the nearest point: far from all of them the weights would become 0 together.
  const double nearest = weights.GetMin(), factor = -std::log(2.0) / (width_ * width_);
  double* const w = weights.GetBuffer();
  for (i32 i = 0; i < weights.GetDim(); ++i) w[i] = std::exp((w[i] - nearest) * factor);
  // The nearest point has weight 1 before this, so the sum cannot be 0.
  weights /= weights.GetSum();
  return weights;
}

BVVector BVLinearPointExtrapolation::WeighPoints(const BVMatrix& points, const BVVector& in) const {
  return CalcBarycentricWeights(points, in);
}

BVVector BVLinearPointInterpolation::WeighPoints(const BVMatrix& points, const BVVector& in) const {
  BVVector weights = CalcBarycentricWeights(points, in);
  // Points 0 and 4 with input -2 give 1.5 and -0.5, then 1.5 and 0, and 1 and 0 once normalized.
  ClipNegativeWeights(weights);
  if (weights.GetDim() > 0) NormalizeWeightVector(weights);
  return weights;
}
