// For the CloneForThread of transforms that hold others. Stages of a chain may know each other, as
// when one hands a colour to a later one; in the copy for another thread they must know each
// other's copies. While one scope lives, all scopes of its thread answer one copy for one
// transform.
#pragma once

#include "math/trafo/Trafo.h"

class BVCloneScope {
 public:
  BVCloneScope();
  BVCloneScope(const BVCloneScope&) = delete;
  BVCloneScope& operator=(const BVCloneScope&) = delete;
  ~BVCloneScope();

  // What CloneForThread of the held transform answered: itself, a copy, or null.
  BVPtr<BVTrafo> Clone(BVTrafo* held);

 private:
  struct Pair {
    BVTrafo* held;
    BVPtr<BVTrafo> clone;
  };

  static thread_local BVCloneScope* outermost_;
  BVArray<Pair> pairs_;  // of the outermost scope
};
