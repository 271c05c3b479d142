/*
 * Extends the pattern search of BVMinimizeHookeEx with a costlier fallback. Where the inherited
 * exploration does not beat bestError_, Explore tries the corners of a cube around the place, and
 * InterpolateMove estimates from these samples where the residuals would vanish. mayShrink_
 * carries over from one AdaptStep to the next, so Search sets it anew before each run.
 */
#include "math/fit/InterpolationPointSet.h"
#include "math/fit/Minimize.h"

BVMinimizeHookePlus::BVMinimizeHookePlus() = default;
BVMinimizeHookePlus::~BVMinimizeHookePlus() = default;

double BVMinimizeHookePlus::Search(BVVector& x) {
  mayShrink_ = true;
  return BVMinimizeHookeEx::Search(x);
}

// Failures shrink the step by rho^2 and let it grow by 1 / rho in turn.
void BVMinimizeHookePlus::AdaptStep(bool explored, bool moved) {
  // With rho_ at 0.5 and a step of 1, failures in a row give 0.25, 0.5, 0.125. A step that was
  // just shrunk stays as it is if exploring helped but the move did not.
  if (moved) {
    mayShrink_ = true;
  } else if (mayShrink_) {
    step_ *= rho_ * rho_;
    mayShrink_ = false;
  } else if (!explored) {
    step_ /= rho_;
    mayShrink_ = true;
  }
}

double BVMinimizeHookePlus::Explore(BVVector& residuals, BVVector& x) {
  double error = BVMinimizeHookeEx::Explore(residuals, x);
  if (error < bestError_) return error;

  const i32 dim = x.GetDim();
  // The number of tries doubles with each parameter: 24 already mean 16777216 corners.
  if (dim > 24) BVRaise(BVError::BufferTooSmall, "BVMinimize", __LINE__);
  const u32 type = x.GetType();
  const i32 corners = 1 << dim;
  BVMatrix points(dim, corners + 1, type), pointResiduals(residuals.GetDim(), corners + 1);
  points.SetColumn(0, x);
  pointResiduals.SetColumn(0, residuals);
  for (i32 corner = 0; corner < corners; ++corner) {
    BVVector trial = x, trialResiduals;  // around the best so far
    // Bit i of the corner picks the sign for parameter i: with two parameters, corner 1 is
    // (+step_, -step_).
    for (i32 i = 0; i < dim; ++i) trial[i] += corner >> i & 1 ? step_ : -step_;
    const double trialError = CalcError(trialResiduals, trial);
    // CalcError may clip the trial, so the column is taken after the call and matches its
    // residuals.
    points.SetColumn(corner + 1, trial);
    pointResiduals.SetColumn(corner + 1, trialResiduals);
    if (trialError < error) {
      error = trialError;
      residuals = trialResiduals;
      x = trial;
    }
  }
  BVVector target, targetResiduals;
  const double targetError = InterpolateMove(targetResiduals, target, points, pointResiduals);
  if (targetError < error) {
    error = targetError;
    residuals = targetResiduals;
    x = target;
  }
  x.SetType(type);
  return error;
}

double BVMinimizeHookePlus::InterpolateMove(BVVector& residuals, BVVector& x,
                                            const BVMatrix& cornerPoints,
                                            const BVMatrix& cornerResiduals) {
  if (!corners_) {
    corners_ = BVNew<BVInterpolationPointSet>(BVNew<BVGeneralExtrapolation>(0.001, 100U),
                                              BVNew<BVAutoFindPoints>(0.1, 0.0, 0.0));
  }
  // Residuals are the source and places the result, so asking for zero residuals yields a place.
  corners_->SetPoints(cornerResiduals, cornerPoints);
  x = corners_->Apply(BVVector(cornerResiduals.GetRows()));
  return CalcError(residuals, x);
}
