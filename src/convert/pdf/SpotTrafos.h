// Transforms that the conversion of documents puts together with others. They keep no state, and
// threads may share them as far as they may share those that they hold.
#pragma once

#include <array>

#include "color/space/InkColorSpace.h"
#include "match/Gradation.h"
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

// Channels of one name become one: what they print together, as dots that lie over each other. All
// others pass. Source and destination have the same names.
class JoinInksTrafo : public BVTrafo {
 public:
  JoinInksTrafo(const BVInkColorSpace& src, const BVInkColorSpace& dst);

  i32 GetSrcDim() const override { return src_.GetChannelCount(); }
  i32 GetDstDim(i32) const override { return dst_.GetChannelCount(); }
  u32 GetSrcType() const override { return src_.GetColorType(); }
  u32 GetDstType(u32) const override { return dst_.GetColorType(); }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  bool HasFast8() const override { return true; }
  void ConvertFast8(i32 count, const u8* const* srcChannels, u8* const* dstChannels,
                    const i32* srcSteps, const i32* dstSteps, BVProgress* progress) override;
  bool HasFast16() const override { return true; }
  void ConvertFast16(i32 count, const u16* const* srcChannels, u16* const* dstChannels,
                     const i32* srcSteps, const i32* dstSteps, BVProgress* progress) override;

 private:
  template <class Sample>
  void ConvertPixels(i32 count, const Sample* const* srcChannels, Sample* const* dstChannels,
                     const i32* srcSteps, const i32* dstSteps) const;

  BVInkColorSpace src_, dst_;
  BVArray<i32> targets_;  // for each channel of the source that of the destination
};

// Lets pure black and its tints stay pure, however the wrapped transform would print them.
class PreservePureBlackTrafo : public BVUseRefTrafo {
 public:
  struct Black {
    // Channels of colours with named inks; without one such colours stay as they are.
    i32 source = -1, result = -1;
    BVPtr<BVGradation> curve;  // of that ink, which the wrapped transform applies as well; or null
  };
  PreservePureBlackTrafo(const BVPtr<BVTrafo>& trafo, const Black& black);

  BVVector Apply(const BVVector& in) override;
  void ConvertFast8(i32 count, const u8* const* srcChannels, u8* const* dstChannels,
                    const i32* srcSteps, const i32* dstSteps, BVProgress* progress) override;
  bool HasFast16() const override { return false; }
  BVPtr<BVTrafo> CloneForThread() override;

 private:
  const Black black_;
  std::array<u8, 256> tones_;  // behind the curve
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
