/*
 * Adds up the weighted results of two held transforms, asking GetWeights anew for each colour.
 * Dimensions and types are those of the first transform, or of the second when there is no first.
 */
#include "math/trafo/MergeTrafo.h"

#include <typeinfo>

#include "math/trafo/CloneScope.h"

void BVMergeTrafo::GetWeights(const BVVector&, double& firstWeight, double& secondWeight) {
  firstWeight = firstWeight_;
  secondWeight = secondWeight_;
}

i32 BVMergeTrafo::GetSrcDim() const {
  const BVTrafo* trafo = GetLeading();
  return trafo ? trafo->GetSrcDim() : 0;
}

i32 BVMergeTrafo::GetDstDim(i32 srcDim) const {
  const BVTrafo* trafo = GetLeading();
  return trafo ? trafo->GetDstDim(srcDim) : srcDim;
}

u32 BVMergeTrafo::GetSrcType() const {
  const BVTrafo* trafo = GetLeading();
  return trafo ? trafo->GetSrcType() : 0;
}

u32 BVMergeTrafo::GetDstType(u32 srcType) const {
  const BVTrafo* trafo = GetLeading();
  return trafo ? trafo->GetDstType(srcType) : srcType;
}

BVVector BVMergeTrafo::Apply(const BVVector& in) {
  double firstWeight = 0, secondWeight = 0;
  GetWeights(in, firstWeight, secondWeight);
  // A missing transform adds nothing, and its weight is not shared out to the other one.
  if (!first_) return second_ ? secondWeight * second_->Apply(in) : BVVector();
  BVVector out = firstWeight * first_->Apply(in);
  if (second_) out += secondWeight * second_->Apply(in);
  return out;
}

BVPtr<BVTrafo> BVMergeTrafo::CloneForThread() {
  // One scope for both, so that a transform held twice is copied once.
  BVCloneScope scope;
  const BVPtr<BVTrafo> first = first_ ? scope.Clone(first_.Get()) : nullptr;
  const BVPtr<BVTrafo> second = second_ ? scope.Clone(second_.Get()) : nullptr;
  // This comes before the check of the class, so a derived object can also answer itself when both
  // held transforms do.
  if (first == first_ && second == second_) return BVPtr<BVTrafo>(this, false);
  // A copy of this class alone would lose what a derived one adds.
  if ((first_ && !first) || (second_ && !second) || typeid(*this) != typeid(BVMergeTrafo)) {
    return nullptr;
  }
  BVPtr<BVMergeTrafo> copy = BVNew<BVMergeTrafo>(*this);
  copy->first_ = first;
  copy->second_ = second;
  return copy;
}
