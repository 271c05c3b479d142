// Estimates from a colour how much black and how much of each extra ink a press needs for it. Cyan,
// magenta and yellow stay 0: an inverse transform searches those.
#pragma once

#include "color/curve/VectorLinearization.h"

class BVCIESeparation : public BVTrafo {
 public:
  i32 GetSrcDim() const override { return 3; }
  i32 GetDstDim(i32 srcDim) const override { return device_.GetRows(); }
  u32 GetDstType(u32 srcType) const override { return device_.GetType(); }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  virtual void Calc(BVTrafo* device);  // a transform from device values to colours, or null
  virtual void Reset();
  virtual void CalcLinearization(BVTrafo* device, i32 deltaMethod);
  virtual void AddColor(const BVVector& device, const BVVector& color);

 private:
  double CalcInk(const BVVector& color, i32 ink) const;

  BVVector chromaLimits_;     // for each channel
  BVMatrix colors_, device_;  // of the stored inks: Lcsh, and their solids
  BVArray<i32> channels_;     // whose solids these are
  BVVector paper_, black_;    // Lcsh
  BVColorLinearization curves_;
  i32 blackChannel_ = 3;  // -1 for none
};
