// Puts the values of one ink colour space into the channels of another by their names. An ink that
// the source does not have stays 0, a missing RGB channel is full light.
#pragma once

#include "color/space/InkColorSpace.h"
#include "math/trafo/Trafo.h"

// Which source channel counts when several bear one name.
enum class BVSameNames { kTakeFirst, kTakeLast };

class BVChangeInkColorSpaceTrafo : public BVTrafo {
 public:
  BVChangeInkColorSpaceTrafo(const BVInkColorSpace& src, const BVInkColorSpace& dst,
                             BVSameNames sameNames = BVSameNames::kTakeFirst);

  i32 GetSrcDim() const override { return src_.GetChannelCount(); }
  i32 GetDstDim(i32 srcDim) const override { return dst_.GetChannelCount(); }
  u32 GetSrcType() const override { return src_.GetColorType(); }
  u32 GetDstType(u32 srcType) const override { return dst_.GetColorType(); }

  BVVector Apply(const BVVector& in) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override;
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

  BVInkColorSpace src_, dst_;
  BVArray<i32> map_;     // for each channel of the destination that of the source, or -1
  BVArray<u8> isLight_;  // whether it is full light where the source lacks it
};
