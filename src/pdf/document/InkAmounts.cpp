#include "pdf/document/InkAmounts.h"

namespace {

constexpr double kCentimetersPerInch = 2.54;

void MakeRoom(BVVector& amounts, i32 channels) {
  if (amounts.GetDim() < channels) amounts.SetDim(channels);
}

}  // namespace

void BVInkAmountCalculator::BeginImage(double width, double height, u32 channels) {
  width_ = width;
  height_ = height;
  pixelCount_ = 0;
  sums_.RemoveAll();
  sums_.SetSize(static_cast<i32>(channels));
}

template <class Sample>
void BVInkAmountCalculator::AddChannel(i32 channel, const Sample* samples, i64 step, i32 count) {
  constexpr i32 kShift = 8 * (sizeof(Sample) - 1);
  u64 sum = 0;
  for (i32 i = 0; i < count; ++i) sum += static_cast<u32>(samples[i * step] >> kShift);
  sums_[channel] += sum;
}

void BVInkAmountCalculator::AddPixels8(const u8* samples, i32 count) {
  const i32 channels = sums_.GetCount();
  for (i32 c = 0; c < channels; ++c) AddChannel(c, samples + c, channels, count);
  pixelCount_ += count;
}

void BVInkAmountCalculator::AddPixels16(const u16* samples, i32 count) {
  const i32 channels = sums_.GetCount();
  for (i32 c = 0; c < channels; ++c) AddChannel(c, samples + c, channels, count);
  pixelCount_ += count;
}

void BVInkAmountCalculator::AddPlanes8(const u8* const* planes, const i32* steps, i32 count) {
  for (i32 c = 0; c < sums_.GetCount(); ++c) AddChannel(c, planes[c], steps[c], count);
  pixelCount_ += count;
}

void BVInkAmountCalculator::AddPlanes16(const u16* const* planes, const i32* steps, i32 count) {
  for (i32 c = 0; c < sums_.GetCount(); ++c) AddChannel(c, planes[c], steps[c], count);
  pixelCount_ += count;
}

void BVInkAmountCalculator::EndImage() {
  if (pixelCount_ < 1) return;
  MakeRoom(amounts_, sums_.GetCount());
  const double area = width_ * kCentimetersPerInch * (height_ * kCentimetersPerInch);
  for (i32 c = 0; c < sums_.GetCount(); ++c) {
    amounts_[c] +=
        static_cast<double>(sums_.GetAt(c)) / 2.55 / static_cast<double>(pixelCount_) * area;
  }
}

void BVInkAmountCalculator::AddInkAmounts(const BVVector& amounts) {
  MakeRoom(amounts_, amounts.GetDim());
  for (i32 c = 0; c < amounts.GetDim(); ++c) amounts_[c] += amounts.Get(c);
}

BVVector SelectInkAmounts(const BVVector& amounts, const BVInkColorSpace& inks,
                          const BVInkColorSpace& wanted) {
  BVVector selected(wanted.GetChannelCount());
  for (i32 i = 0; i < wanted.GetChannelCount(); ++i) {
    const i32 place = inks.FindChannel(wanted.GetChannelName(i));
    if (place >= 0 && place < amounts.GetDim()) selected[i] = amounts.Get(place);
  }
  return selected;
}

void BVCalcInkAmountTrafo::ConvertFast8(i32 count, const u8* const* srcChannels,
                                        u8* const* dstChannels, const i32* srcSteps,
                                        const i32* dstSteps, BVProgress* progress) {
  if (source_) source_->AddPlanes8(srcChannels, srcSteps, count);
  BVUseRefTrafo::ConvertFast8(count, srcChannels, dstChannels, srcSteps, dstSteps, progress);
  if (destination_) destination_->AddPlanes8(dstChannels, dstSteps, count);
}

void BVCalcInkAmountTrafo::ConvertFast16(i32 count, const u16* const* srcChannels,
                                         u16* const* dstChannels, const i32* srcSteps,
                                         const i32* dstSteps, BVProgress* progress) {
  if (source_) source_->AddPlanes16(srcChannels, srcSteps, count);
  BVUseRefTrafo::ConvertFast16(count, srcChannels, dstChannels, srcSteps, dstSteps, progress);
  if (destination_) destination_->AddPlanes16(dstChannels, dstSteps, count);
}
