// Keeps each channel within limits, as far as these reach. Applying only reads; any number of
// threads may do it.
#pragma once

#include "math/trafo/Trafo.h"

class BVLimitTrafo : public BVTrafo {
 public:
  void SetLimits(const BVVector& lowest, const BVVector& highest) {
    lowest_ = lowest;
    highest_ = highest;
  }

  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  BVVector lowest_, highest_;
};
