// Gives colours a dimension and a type, whatever they had: channels at the end are cut off or added
// as 0. Applying only reads; any number of threads may do it.
#pragma once

#include "math/trafo/Trafo.h"

class BVSetDimTypeTrafo : public BVTrafo {
 public:
  BVSetDimTypeTrafo(i32 dim, u32 type) : dim_(dim), type_(type) {}

  i32 GetDstDim(i32 srcDim) const override { return dim_; }
  u32 GetDstType(u32 srcType) const override { return type_; }
  BVVector Apply(const BVVector& in) override;
  u32 GetParam(u32 index) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  i32 dim_;
  u32 type_;
};
