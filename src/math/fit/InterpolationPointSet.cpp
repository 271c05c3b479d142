/*
 * Turns measured points into a transform: the finder picks points near the input, the
 * interpolation weighs them, and the result is the weighted sum of their values. The finder holds
 * both sides of the points. The combined set runs the same sum over the differences between the
 * target points and a base transform, and adds it to what the base gives.
 */
#include "math/fit/InterpolationPointSet.h"

#include "math/linear/PointSet.h"
#include "math/trafo/CloneScope.h"

BVInterpolationPointSet::BVInterpolationPointSet(BVPtr<BVPointInterpolation> interpolation,
                                                 BVPtr<BVFindInterpolationPoints> finder)
    : interpolation_(interpolation), finder_(finder) {
  // Both pointers are const members and are used without a further check, so a null has to be
  // stopped here.
  if (!interpolation_ || !finder_) BVRaise(BVError::ArgErr, "BVInterpolationPointSet", __LINE__);
}

void BVInterpolationPointSet::SetPoints(const BVMatrix& src, const BVMatrix& dst) {
  finder_->SetSrcPoints(src);
  finder_->SetDstPoints(dst);
  // Called after both sides are in the finder, so that a derived class sees the new pair together.
  PointsChanged();
}

BVVector BVInterpolationPointSet::Apply(const BVVector& in) {
  BVVector result;
  Interpolate(in, result);
  return result;
}

bool BVInterpolationPointSet::Interpolate(const BVVector& in, BVVector& result) const {
  return Interpolate(in, finder_->GetDstPoints(), result);
}

// The first point always counts, the others when their weight is not 0.
bool BVInterpolationPointSet::Interpolate(const BVVector& in, const BVMatrix& values,
                                          BVVector& result) const {
  const BVArray<i32> points = finder_->Find(in);
  // Sized before the test for points, so the caller gets a vector of the right dimension even when
  // the answer is false.
  result = BVVector(values.GetRows(), values.GetType());
  if (points.IsEmpty()) return false;
  const BVVector weights =
      interpolation_->WeighPoints(SelectColumns(finder_->GetSrcPoints(), points), in);
  // The loop below reads the values through bare pointers. The finder knows only its source
  // points, and there can be more of them than values while just one side has been set.
  for (const i32 point : points) {
    if (point >= values.GetCols()) BVRaise(BVError::IndexError, "BVInterpolation", __LINE__);
  }
  const double* weight = weights.GetData();
  for (i32 row = 0; row < values.GetRows(); ++row) {
    // Values lie row after row, so a point's value in this row is found at the point's index. The
    // product is made in 64 bits to keep large matrices from overflowing.
    const double* value = values.GetData() + i64{row} * values.GetCols();
    double sum = weight[0] * value[points.GetData()[0]];
    for (i32 i = 1; i < points.GetCount(); ++i) {
      // Skipping a weight of 0 also keeps out a value that is infinite or not a number, which
      // would spoil the sum even when multiplied by 0.
      if (weight[i] != 0) sum += weight[i] * value[points.GetData()[i]];
    }
    result.UncheckedAt(row) = sum;
  }
  return true;
}

BVCombinedInterpolationPointSet::BVCombinedInterpolationPointSet(
    BVPtr<BVPointInterpolation> interpolation, BVPtr<BVFindInterpolationPoints> finder,
    BVPtr<BVTrafo> base)
    : BVInterpolationPointSet(interpolation, finder), base_(base) {}

void BVCombinedInterpolationPointSet::PointsChanged() {
  const BVMatrix &src = finder_->GetSrcPoints(), &dst = finder_->GetDstPoints();
  misses_ = dst;
  // One of the two may have been set before the other.
  if (base_ && src.GetCols() == dst.GetCols() && !dst.IsEmpty()) {
    // Where the base gives 60 and 58 was measured, the miss is -2, which is added again for inputs
    // nearby.
    misses_ = dst - base_->ApplyMatrix(src);
  }
}

BVVector BVCombinedInterpolationPointSet::Apply(const BVVector& in) {
  BVVector miss;
  // The answer is not needed: without a point the miss is zero and the base stands alone.
  Interpolate(in, misses_, miss);
  if (!base_) return miss;
  BVVector result = base_->Apply(in) + miss;
  // The sum shall carry the type of the measured points, whatever type the base gives.
  result.SetType(GetDstType(0));
  return result;
}

BVPtr<BVTrafo> BVCombinedInterpolationPointSet::CloneForThread() {
  if (!base_) return BVPtr<BVTrafo>(this, false);
  BVPtr<BVTrafo> base = BVCloneScope().Clone(base_.Get());
  // A base that hands out itself can be shared, and then so can this set. A null means that the
  // base could not be cloned, and is passed on.
  if (base == base_) return BVPtr<BVTrafo>(this, false);
  if (!base) return nullptr;
  BVPtr<BVCombinedInterpolationPointSet> clone =
      BVNew<BVCombinedInterpolationPointSet>(interpolation_, finder_, base);
  // The constructor does not work out the misses, and setting the points again would write to the
  // finder that both sets share.
  clone->misses_ = misses_;
  return clone;
}

BVPtr<BVInterpolationPointSet> NewPointSetInterpolation(const BVMatrix& src, const BVMatrix& dst) {
  // For ink values from 0 to 100 this is 0.1.
  const double closeness = 0.001 * (src.GetMax() - src.GetMin());
  BVPtr<BVInterpolationPointSet> set = BVNew<BVInterpolationPointSet>(
      BVNew<BVGeneralInterpolation>(0.001, 100U), BVNew<BVAutoFindPoints>(closeness, 0.0, 0.0));
  set->SetPoints(src, dst);
  return set;
}
