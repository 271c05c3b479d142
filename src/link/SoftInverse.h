// The gamut of inks has ridges, where one ink ends and another begins. Colours that can be printed
// follow them exactly; others come to lie on them, and smooth tones would show edges there. So an
// unprintable colour takes some of the inks that its neighbours in hue get.
#pragma once

#include "math/trafo/Trafo.h"

class BVSoftInverse : public BVTrafo {
 public:
  // `inverse` leads from colours to device values, and `device` back.
  BVSoftInverse(const BVPtr<BVTrafo>& inverse, const BVPtr<BVTrafo>& device)
      : inverse_(inverse), device_(device) {}

  i32 GetSrcDim() const override { return inverse_->GetSrcDim(); }
  i32 GetDstDim(i32 srcDim) const override { return inverse_->GetDstDim(srcDim); }
  u32 GetSrcType() const override { return inverse_->GetSrcType(); }
  u32 GetDstType(u32 srcType) const override { return inverse_->GetDstType(srcType); }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override;

 private:
  BVPtr<BVTrafo> inverse_, device_;
};
