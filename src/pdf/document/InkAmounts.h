// How much ink images take: the coverage of each channel in percent times the area in square
// centimetres. Samples are counted while they are converted, so that nobody reads the pixels twice.
// One thread at a time.
#pragma once

#include "color/space/InkColorSpace.h"
#include "math/linear/Vector.h"
#include "math/trafo/RefTrafo.h"

class BVInkAmountCalculator : public BVObject {
 public:
  // An image of that size in inches; then its pixels, in any portions; then its end, which adds it
  // to the amounts. Images may follow one another, also with different channels.
  void BeginImage(double width, double height, u32 channels);
  // Interleaved samples; those of 16 bits are in the byte order of this machine.
  void AddPixels8(const u8* samples, i32 count);
  void AddPixels16(const u16* samples, i32 count);
  // A pointer and a step in samples for each channel.
  void AddPlanes8(const u8* const* planes, const i32* steps, i32 count);
  void AddPlanes16(const u16* const* planes, const i32* steps, i32 count);
  void EndImage();

  const BVVector& GetInkAmounts() const { return amounts_; }
  void AddInkAmounts(const BVVector& amounts);

 private:
  template <class Sample>
  void AddChannel(i32 channel, const Sample* samples, i64 step, i32 count);

  BVVector amounts_;
  BVArray<u64> sums_;  // for each channel, on the scale of 8 bits
  double width_ = 0, height_ = 0;
  i64 pixelCount_ = 0;
};

// What the wanted inks take, in their order, of amounts that are those of other inks.
BVVector SelectInkAmounts(const BVVector& amounts, const BVInkColorSpace& inks,
                          const BVInkColorSpace& wanted);

// Counts what goes into the fast conversions of another transform, and what comes out. Either
// calculator may be missing. Colours that are converted one by one are not counted.
class BVCalcInkAmountTrafo : public BVUseRefTrafo {
 public:
  BVCalcInkAmountTrafo(BVPtr<BVTrafo> trafo, BVPtr<BVInkAmountCalculator> source,
                       BVPtr<BVInkAmountCalculator> destination)
      : BVUseRefTrafo(static_cast<BVPtr<BVTrafo>&&>(trafo)),
        source_(static_cast<BVPtr<BVInkAmountCalculator>&&>(source)),
        destination_(static_cast<BVPtr<BVInkAmountCalculator>&&>(destination)) {}

  void ConvertFast8(i32 count, const u8* const* srcChannels, u8* const* dstChannels,
                    const i32* srcSteps, const i32* dstSteps, BVProgress* progress) override;
  void ConvertFast16(i32 count, const u16* const* srcChannels, u16* const* dstChannels,
                     const i32* srcSteps, const i32* dstSteps, BVProgress* progress) override;
  BVPtr<BVTrafo> CloneForThread() override { return nullptr; }  // it counts

 private:
  BVPtr<BVInkAmountCalculator> source_, destination_;
};
