// Transforms that the conversion of documents puts together with others. They keep no state, and
// threads may share them as far as they may share those that they hold.
#pragma once

#include "color/space/InkColorSpace.h"
#include "math/trafo/RefTrafo.h"

// What two groups of inks look like when they are printed over each other. Each group goes through
// a transform of its own, or is converted plainly without one; a group may be empty.
class BVMergeTintTrafo : public BVTrafo {
 public:
  struct Group {
    BVInkColorSpace inks;
    BVPtr<BVTrafo> trafo;
  };
  // `dstType` is Lab, CMYK or a type that CMYK converts to. The device transform turns results of
  // its source type into colours first; it may be null.
  BVMergeTintTrafo(const Group& a, const Group& b, u32 dstType, const BVPtr<BVTrafo>& device);

  i32 GetSrcDim() const override { return inks_.GetChannelCount(); }
  i32 GetDstDim(i32 srcDim) const override;
  u32 GetSrcType() const override { return inks_.GetColorType(); }
  u32 GetDstType(u32) const override { return dstType_; }
  BVVector Apply(const BVVector& in) override;

 private:
  BVVector ConvertGroup(const Group& group, const BVVector& in) const;
  BVVector MixLab(const BVVector& a, const BVVector& b) const;

  Group a_, b_;
  u32 dstType_;
  BVPtr<BVTrafo> device_;
  BVInkColorSpace inks_;  // of both groups, those that they share once
};

// Lets pure black and its tints stay pure, however the wrapped transform would print them.
class PreservePureBlackTrafo : public BVUseRefTrafo {
 public:
  using BVUseRefTrafo::BVUseRefTrafo;

  BVVector Apply(const BVVector& in) override;
  bool HasFast8() const override { return false; }
  bool HasFast16() const override { return false; }
  BVPtr<BVTrafo> CloneForThread() override { return nullptr; }
};

// One ink of several: the others are 0. Channels run from 0 to 1.
class ExpandOne2NChannelTrafo : public BVTrafo {
 public:
  ExpandOne2NChannelTrafo(i32 channels, i32 target) : channels_(channels), target_(target) {}

  i32 GetSrcDim() const override { return 1; }
  i32 GetDstDim(i32) const override { return channels_; }
  u32 GetSrcType() const override;
  u32 GetDstType(u32) const override;
  BVVector Apply(const BVVector& in) override;

 private:
  i32 channels_, target_;
};
