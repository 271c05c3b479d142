// Small transforms that work on channels rather than on colours: tone operations and blends for
// images, masks, other types for the same values, steps for test charts. Applying them changes
// nothing, any number of threads may do it. An operation or mode that there is not is error 3 when
// it is applied.
#pragma once

#include "color/space/ColorTrafo.h"
#include "color/space/InkColorSpace.h"
#include "math/trafo/ChannelOrderTrafo.h"

// One channel of 0 to 1, as far towards the result as `strength` says. Nothing is clipped.
class BVApplyChannelTrafo : public BVTrafo {
 public:
  enum Operation : u32 { kKeep = 0, kMultiply = 1, kAdd = 2, kPower = 3 };
  BVApplyChannelTrafo(double strength, u32 operation, double value)
      : strength_(strength), value_(value), operation_(operation) {}

  i32 GetSrcDim() const override { return 1; }
  i32 GetDstDim(i32 srcDim) const override { return 1; }
  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override { return GetSrcType(); }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  double strength_, value_;
  u32 operation_;
};

// Lays a second layer over a first one; both are channels of 0 to 1.
class BVMergeChannelTrafo : public BVTrafo {
 public:
  enum Mode : u32 {
    kNormal = 0,
    kDarken = 1,
    kLighten = 2,
    kMultiply = 3,
    kDivide = 4,
    kScreen = 5,
    kColorDodge = 6,
    kColorBurn = 7,
    kAdd = 8,
    kSubtract = 9,
    kLinearBurn = 10,
    kGrainExtract = 11,
    kGrainMerge = 12,
    kOverlay = 13,
    kHardLight = 14,
    kSoftLight = 15,
    kVividLight = 16,
    kPinLight = 17,
    kHardMix = 18,
    kLinearLight = 19,
    kDifference = 20,
    kExclusion = 21,
    kSharpen = 22,  // the second layer is the first one blurred; `value` is the threshold
  };
  BVMergeChannelTrafo(double strength, u32 mode, double value)
      : strength_(strength), value_(value), mode_(mode) {}

  i32 GetSrcDim() const override { return 2; }
  i32 GetDstDim(i32 srcDim) const override { return 1; }
  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  double strength_, value_;
  u32 mode_;
};

// Empties the channels whose bit is not set. A mask with the highest bit set leaves everything.
class BVChannelTrafo : public BVTrafo {
 public:
  explicit BVChannelTrafo(u32 mask) : mask_(mask) {}
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  u32 mask_;
};

class BVColorOrderTrafo : public BVChannelOrderTrafo {};

// The same values under another type, from the first channel on; what is missing is 0.
class BVSetColorTypeTrafo : public BVTrafo {
 public:
  BVSetColorTypeTrafo(u32 srcType, u32 dstType) : srcType_(srcType), dstType_(dstType) {}

  i32 GetSrcDim() const override;
  i32 GetDstDim(i32 srcDim) const override;
  u32 GetSrcType() const override { return srcType_; }
  u32 GetDstType(u32 srcType) const override { return dstType_; }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  bool HasFast8() const override { return srcType_ && dstType_; }
  void ConvertFast8(i32 count, const u8* const* srcChannels, u8* const* dstChannels,
                    const i32* srcSteps, const i32* dstSteps,
                    BVProgress* progress = nullptr) override;
  bool HasFast16() const override { return srcType_ && dstType_; }
  void ConvertFast16(i32 count, const u16* const* srcChannels, u16* const* dstChannels,
                     const i32* srcSteps, const i32* dstSteps,
                     BVProgress* progress = nullptr) override;

 private:
  u32 srcType_, dstType_;
};

// Lays the colours of a transparent picture on paper. Its transparency and what stands behind that,
// such as spot inks, stay as they are. The first channels may be those of Lab.
class BVOnPaperTrafo : public BVTrafo {
 public:
  BVOnPaperTrafo(const BVInkColorSpace& channels, i32 transparency, bool isLab = false);

  i32 GetSrcDim() const override { return papers_.GetCount(); }
  i32 GetDstDim(i32 srcDim) const override { return papers_.GetCount(); }
  u32 GetSrcType() const override { return type_; }
  u32 GetDstType(u32 srcType) const override { return type_; }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  bool HasFast8() const override { return true; }
  void ConvertFast8(i32 count, const u8* const* srcChannels, u8* const* dstChannels,
                    const i32* srcSteps, const i32* dstSteps,
                    BVProgress* progress = nullptr) override;
  bool HasFast16() const override { return true; }
  void ConvertFast16(i32 count, const u16* const* srcChannels, u16* const* dstChannels,
                     const i32* srcSteps, const i32* dstSteps,
                     BVProgress* progress = nullptr) override;

 private:
  template <class Sample>
  void ConvertPixels(i32 count, const Sample* const* srcChannels, Sample* const* dstChannels,
                     const i32* srcSteps, const i32* dstSteps) const;

  // Where a channel has its paper.
  struct Paper {
    double value;
    u16 sample;  // for 8 bits its higher byte
  };
  BVArray<Paper> papers_;
  i32 transparency_;
  u32 type_;
};

// Gray as any type; where there is a black ink, as that ink alone.
class BVGray2AnyTrafo : public BVColorTrafo {
 public:
  // `black` is the channel of that ink; by default the fourth, and all of fewer.
  explicit BVGray2AnyTrafo(u32 dstType, i32 black = -1);
  BVVector Apply(const BVVector& in) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override { return BVTrafo::ApplyColumns(in); }
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  i32 black_;
};

// Brings each channel to one of `levels` values, evenly spread over what 8 bits of its type hold.
class BVLevelsTrafo : public BVTrafo {
 public:
  enum Mode : u32 { kNearest = 0, kEqualBins = 1, kLower = 2 };
  BVLevelsTrafo(u32 levels, u32 mode) : mode_(mode), levels_(levels) {}
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  u32 mode_, levels_;
};

// Puts CMY, CMYK or CMYK with one more ink into the channels of a device with many. `extraInk` is
// the channel of that ink; below 3 there is not even a black.
class FilterMultiColor : public BVTrafo {
 public:
  FilterMultiColor(i32 channels, i32 extraInk) : channels_(channels), extraInk_(extraInk) {}
  i32 GetSrcDim() const override { return extraInk_ < 3 ? 3 : extraInk_ == 3 ? 4 : 5; }
  i32 GetDstDim(i32 srcDim) const override { return channels_; }
  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  i32 channels_, extraInk_;
};
