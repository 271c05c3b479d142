// Converts some inks of a colour and lets others through as they are. Which are which follows from
// their names: the inner transform gets those that it asks for, the colour is then what is kept of
// its results, followed by the inks that pass. Applying changes nothing in it.
#pragma once

#include "color/space/InkColorSpace.h"
#include "math/trafo/Trafo.h"

class Expand2DstTrafo : public BVTrafo {
 public:
  BV_CLASS_NAME(Expand2DstTrafo, BVTrafo)

  // Colours come as `input`, of which the inks in `passing` go through. The inner transform goes
  // from `innerInput` to `innerOutput`, of which those in `kept` are kept. An ink that it asks for
  // and the colour lacks is not printed; of RGB, it is full light. Without an inner transform
  // colours stay as they are.
  Expand2DstTrafo(const BVInkColorSpace& input, const BVInkColorSpace& passing,
                  const BVInkColorSpace& kept, const BVInkColorSpace& innerInput,
                  const BVInkColorSpace& innerOutput, BVPtr<BVTrafo> inner);

  i32 GetSrcDim() const override;
  i32 GetDstDim(i32 srcDim) const override;
  u32 GetSrcType() const override { return srcType_; }
  u32 GetDstType(u32 srcType) const override { return dstType_; }
  BVVector Apply(const BVVector& in) override;
  u32 GetParam(u32 index) override;
  bool HasFast8() const override { return inner_ && inner_->HasFast8(); }
  void ConvertFast8(i32 count, const u8* const* srcChannels, u8* const* dstChannels,
                    const i32* srcSteps, const i32* dstSteps, BVProgress* progress) override;
  bool HasFast16() const override { return inner_ && inner_->HasFast16(); }
  void ConvertFast16(i32 count, const u16* const* srcChannels, u16* const* dstChannels,
                     const i32* srcSteps, const i32* dstSteps, BVProgress* progress) override;
  BVPtr<BVTrafo> CloneForThread() override;

 private:
  struct Input {
    i32 channel;  // of the colour, or -1
    bool isRGB;
  };

  template <class Sample, class Convert>
  void ConvertPixels(i32 count, const Sample* const* srcChannels, Sample* const* dstChannels,
                     const i32* srcSteps, const i32* dstSteps, const Convert& convert);

  BVPtr<BVTrafo> inner_;
  BVArray<Input> inputs_;  // of the inner transform
  BVArray<u8> isKept_;     // for each of its results
  BVArray<i32> passing_;   // channels of the colour
  u32 srcType_ = 0, dstType_ = 0;
};
