// From one device to another by a polynomial for each channel, fitted to pairs of device values.
// Fitting and applying exclude each other; a fitted transform may be shared by threads.
#pragma once

#include "color/space/ColorTypeTrafo.h"
#include "math/fit/MinSqrTrafo.h"

class BVDeviceFuncTrafo : public BVColorTypeTrafo {
 public:
  explicit BVDeviceFuncTrafo(i32 order = 4) : order_(order) {}

  u32 GetSrcType() const override { return srcType_; }
  u32 GetDstType(u32 srcType) const override { return dstType_; }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  // Weights as in BVMinSqrTrafo::Calc.
  virtual void Fit(const BVMatrix& src, const BVMatrix& dst, const BVMatrix& weights = BVMatrix(),
                   BVProgress* progress = nullptr);

 private:
  u32 srcType_ = 0, dstType_ = 0;
  BVArray<BVPtr<BVMinSqrTrafo>> functions_;
  i32 order_;
};
