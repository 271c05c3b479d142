/*
 * Adds to the answer of a base transform the weighted errors it makes at support points, or lets
 * whichever of the two parts exists work alone. Dimensions and types come from the points if there
 * are any, else from the base, else from the defaults of BVTrafo.
 */
#include "math/fit/CombinedInterpolation.h"

#include "math/trafo/CloneScope.h"

const BVTrafo* BVCombinedInterpolation::GetSome() const {
  return points_ ? points_.Get() : base_.GetOrNull();
}

i32 BVCombinedInterpolation::GetSrcDim() const {
  const BVTrafo* trafo = GetSome();
  return trafo ? trafo->GetSrcDim() : BVTrafo::GetSrcDim();
}

i32 BVCombinedInterpolation::GetDstDim(i32 srcDim) const {
  const BVTrafo* trafo = GetSome();
  return trafo ? trafo->GetDstDim(srcDim) : BVTrafo::GetDstDim(srcDim);
}

u32 BVCombinedInterpolation::GetSrcType() const {
  const BVTrafo* trafo = GetSome();
  return trafo ? trafo->GetSrcType() : BVTrafo::GetSrcType();
}

u32 BVCombinedInterpolation::GetDstType(u32 srcType) const {
  const BVTrafo* trafo = GetSome();
  return trafo ? trafo->GetDstType(srcType) : BVTrafo::GetDstType(srcType);
}

BVVector BVCombinedInterpolation::Apply(const BVVector& in) {
  if (!points_ && !base_) BVRaise(BVError::UnexpectedErr, "BVInterpolation", __LINE__);
  if (!base_) return points_->Apply(in);
  BVVector result = base_->Apply(in);
  if (!points_) return result;
  i32 cell = 0;
  // This also sets the cell that the point lookups below depend on, so it has to run before them.
  const BVVector weights = points_->CalcWeights(in, cell);
  for (i32 i = 0; i < weights.GetDim(); ++i) {
    // A zero weight adds nothing, and skipping it saves a run of the base.
    if (weights[i] == 0) continue;
    // If the base gives 40 for the input and 50 at a point whose value is 54, a weight of 0.5 adds
    // 2 and the result is 42.
    const BVVector miss =
        points_->GetDstPoint(i, cell) - base_->Apply(points_->GetSrcPoint(i, cell));
    result += weights[i] * miss;
  }
  result.SetType(GetDstType(0));
  return result;
}

BVPtr<BVTrafo> BVCombinedInterpolation::CloneForThread() {
  BVCloneScope scope;
  BVPtr<BVTrafo> points, base;
  if (points_ && !(points = scope.Clone(points_.Get()))) return nullptr;
  if (base_ && !(base = scope.Clone(base_.Get()))) return nullptr;
  // When cloning handed back the same parts, this object itself serves the other thread.
  if (points == points_.GetOrNull() && base == base_) return BVPtr<BVTrafo>(this, false);
  // A copy is of the same class as what it was made of.
  BVPtr<BVWeightInterpolation> support(static_cast<BVWeightInterpolation*>(points.GetOrNull()),
                                       false);
  return BVNew<BVCombinedInterpolation>(support, base);
}
