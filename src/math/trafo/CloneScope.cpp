/*
 * The first scope alive on a thread collects the pairs, and scopes opened while it clones pass
 * their requests up to it. Null answers are remembered too.
 */
#include "math/trafo/CloneScope.h"

thread_local BVCloneScope* BVCloneScope::outermost_ = nullptr;

BVCloneScope::BVCloneScope() {
  if (!outermost_) outermost_ = this;
}

BVCloneScope::~BVCloneScope() {
  if (outermost_ == this) outermost_ = nullptr;
}

BVPtr<BVTrafo> BVCloneScope::Clone(BVTrafo* held) {
  if (outermost_ != this) return outermost_->Clone(held);
  const BVArray<Pair>& pairs = pairs_;
  for (const Pair& pair : pairs) {
    if (pair.held == held) return pair.clone;
  }
  BVPtr<BVTrafo> clone = held->CloneForThread();
  pairs_.Add({held, clone});
  return clone;
}
