/*
 * Finds device colours by minimizing an error over one or two parameters between 0 and 1. Search
 * runs a coarse grid and refines its best place; each error class turns the parameters into a
 * device colour, sends it through the transform and compares the result. The winning parameters go
 * through the same mixing or path method again to become the answer.
 */
#include "device/ink/InkSearch.h"

#include <cmath>

#include "base/core/Error.h"
#include "math/fit/Minimize.h"

namespace {

// From the best of a few places on.
BVVector Search(BVErrorFunc& error, i32 parameters, i32 steps, double startStep) {
  BVVector lowest(parameters), highest(parameters);
  highest.Fill(1);
  BVVector x = BVMinimize::GridSearch(error, lowest, highest, steps);
  BVMinimizeHookeEx search;
  search.SetErrorLimit(0.01);
  search.SetMaxIterations(100);
  search.SetStartStep(startStep);
  search.Minimize(error, x);
  return x;
}

}  // namespace

BVVector BVMergeErrTrafo::MixCorners(BVVector& p) const {
  p.Clip(0, 1);
  // With four corners, 0.5 and 0.25 weigh them 0.375, 0.125, 0.375 and 0.125. With three, the
  // second edge shrinks to one point. Clipping changes the caller's vector too.
  if (!c2_.GetDim()) return c0_ * (1 - p[0]) + c1_ * p[0];
  const BVVector first = c0_ * (1 - p[1]) + c1_ * p[1];
  return first * (1 - p[0]) + (c3_.GetDim() ? c2_ * (1 - p[1]) + c3_ * p[1] : c2_) * p[0];
}

double BVMergeErrTrafo::CalcError(BVVector& residuals, BVVector& parameters) {
  const BVVector device = MixCorners(parameters);
  if (!trafo_) BVRaise(BVError::PtrInvalid, "BVMergeErrTrafo", __LINE__);
  residuals = difference_.CalcDeltaVector(trafo_->Apply(device), target_);
  return difference_.CalcNorm(residuals);
}

BVVector FindCornerMix(BVTrafo* trafo, const BVVector& target, i32 deltaMethod, const BVVector& c0,
                       const BVVector& c1, const BVVector& c2, const BVVector& c3) {
  if (!trafo) BVRaise(BVError::ArgErr, "BVColorTrafoTools", __LINE__);
  BVMergeErrTrafo error(trafo, target, deltaMethod);
  error.SetCorners(c0, c1, c2, c3);
  const bool isPatch = c2.GetDim();
  BVVector best = Search(error, isPatch ? 2 : 1, isPatch ? 4 : 11, isPatch ? 0.25 : 0.05);
  return error.MixCorners(best);
}

BVVector BVBalanceColorTrafo::ApplyTrafo(const BVVector& device) const {
  if (!trafo_) BVRaise(BVError::PtrInvalid, "BVBalanceColorTrafo", __LINE__);
  return trafo_->Apply(device);
}

double BVBalanceColorTrafo::GetRelativePosition(const BVVector& color) const {
  const double a = difference_.CalcDelta(a_, color), b = difference_.CalcDelta(b_, color);
  // Distances of 3 and 1 give 0.75. A colour that equals both ends counts as halfway.
  return a + b > 0 ? a / (a + b) : 0.5;
}

BVVector BVBalanceColorTrafo::GetPathColor(BVVector& parameters) const {
  parameters.Clip(0, 1);
  return path_->Eval(parameters[0]);
}

double BVBalanceColorTrafo::CalcError(BVVector& residuals, BVVector& parameters) {
  const double error = GetRelativePosition(ApplyTrafo(GetPathColor(parameters))) - part_;
  // The residual keeps its sign, while the returned error is its size.
  residuals = BVVector::Of(error);
  return std::fabs(error);
}

BVVector BVBalanceColorTrafo::Fit(double part) {
  // End colours are kept once found, so later calls with another path still measure against them.
  if (!a_.GetDim()) a_ = ApplyTrafo(path_->Eval(0));
  if (!b_.GetDim()) b_ = ApplyTrafo(path_->Eval(1));
  part_ = part;
  BVVector best = Search(*this, 1, 11, 0.05);
  return GetPathColor(best);
}
