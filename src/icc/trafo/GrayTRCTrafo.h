// Gray devices with a single tone curve: from GRAY to the lightness or luminance of the PCS, or
// back. Threads may share one.
#pragma once

#include "color/curve/VectorLinearization.h"

class BVGrayTRCTrafo : public BVTrafo {
 public:
  BVGrayTRCTrafo(u32 srcType, u32 dstType, const BVColorLinearization& curve)
      : srcType_(srcType), dstType_(dstType), curve_(curve) {}

  i32 GetSrcDim() const override;
  i32 GetDstDim(i32 srcDim) const override;
  u32 GetSrcType() const override { return srcType_; }
  u32 GetDstType(u32) const override { return dstType_; }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  const BVColorLinearization& GetCurve() const { return curve_; }

 private:
  u32 srcType_, dstType_;
  BVColorLinearization curve_;
};
