// Scale the channels of a colour type to 0..1, and back: tables and fits are computed in that
// range.
#pragma once

#include "color/space/ColorTypeTrafo.h"

class BVTrafoList;

class BVColor2NormTrafo : public BVColorTypeTrafo {
 public:
  explicit BVColor2NormTrafo(u32 type);

  u32 GetSrcType() const override { return type_; }
  u32 GetDstType(u32 srcType) const override { return normType_; }
  BVVector Apply(const BVVector& in) override;
  u32 GetParam(u32 index) override;
  BVPtr<BVTrafo> CloneForThread() override;
  BVMatrix ApplyColumns(const BVMatrix& in) override;

 protected:
  u32 type_, normType_ = 0;
  BVVector offset_, scale_;  // lowest value and span of each channel
};

class BVNorm2ColorTrafo : public BVColor2NormTrafo {
 public:
  using BVColor2NormTrafo::BVColor2NormTrafo;

  u32 GetSrcType() const override { return normType_; }
  u32 GetDstType(u32 srcType) const override { return type_; }
  BVVector Apply(const BVVector& in) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override;
};

// Puts the two around a list between colour types, so that it reads and writes scaled values.
void WrapInNormTrafos(BVTrafoList* list);
