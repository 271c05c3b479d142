// Blends what two transforms answer in a colour type of its own choice; 0 takes the answers as they
// come. Weights that add up to 1 make a blend.
#pragma once

#include "math/trafo/MergeTrafo.h"

class BVMergeColorTrafo : public BVMergeTrafo {
 public:
  BVMergeColorTrafo(BVTrafo* first, BVTrafo* second, bool takeOver, double firstWeight,
                    double secondWeight, u32 type)
      : BVMergeTrafo(first, second, takeOver, firstWeight, secondWeight), type_(type) {}

  virtual void SetColorType(u32 type) { type_ = type; }
  i32 GetDstDim(i32 srcDim) const override;
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override;

 private:
  u32 type_;
};
