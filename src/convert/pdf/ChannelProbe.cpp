#include "convert/pdf/ChannelProbe.h"

#include <algorithm>

namespace {

constexpr i64 kMaxColors = 1 << 20;
constexpr i32 kBlock = 4096;
constexpr double kLeastAmount = 0.2;  // percent; less is noise of tables

}  // namespace

void PDFChannelProbe::Try(const BVInkColorSpace& varied, i32 tints) {
  BVArray<i32> channels;
  i64 colors = 1;
  for (i32 i = 0; i < inks_.GetChannelCount(); ++i) {
    if (!varied.HasChannel(inks_.GetChannelName(i))) continue;
    channels.Add(i);
    colors = std::min(colors * tints, kMaxColors + 1);
  }
  if (channels.IsEmpty()) return;
  if (colors > kMaxColors) {
    for (i32 i = 0; i < isUsed_.GetCount(); ++i) isUsed_[i] = 1;
  }
  for (i32 start = 0; start < colors && !AreAllUsed(); start += kBlock) {
    if (progress_) progress_->SetProgress(-1);
    TryBlock(channels, tints, start, std::min(kBlock, static_cast<i32>(colors) - start));
  }
}

void PDFChannelProbe::TryBlock(const BVArray<i32>& varied, i32 tints, i32 start, i32 count) {
  BVMatrix colors(inks_.GetChannelCount(), count, inks_.GetColorType());
  double* const values = colors.GetBuffer();
  i32 step = 1;  // from one tint of the ink to the next
  for (i32 i = 0; i < inks_.GetChannelCount(); ++i) {
    // Channels of RGB count light, so that none of the "ink" is all of it.
    const bool isRGB = BVInkColorSpace::IsRGBChannelName(inks_.GetChannelName(i));
    const double none = isRGB ? 255 : 0, change = isRGB ? -255 : 100;
    const bool isVaried = varied.Find(i) >= 0;
    for (i32 k = 0; k < count; ++k) {
      const i32 tint = isVaried ? (start + k) / step % tints : 0;
      values[i64{i} * count + k] = none + change * tint / (tints - 1);
    }
    if (isVaried) step *= tints;
  }
  const BVMatrix result = trafo_.ApplyMatrix(colors);
  for (i32 channel = 0; channel < std::min(isUsed_.GetCount(), result.GetRows()); ++channel) {
    for (i32 k = 0; k < count && !isUsed_.GetAt(channel); ++k) {
      if (result.UncheckedGet(channel, k) > kLeastAmount) isUsed_[channel] = 1;
    }
  }
}

BVInkColorSpace PDFChannelProbe::GetUsed() const {
  BVInkColorSpace used;
  for (i32 i = 0; i < isUsed_.GetCount(); ++i) {
    if (isUsed_.GetAt(i)) used.AddChannel(output_.GetChannelName(i));
  }
  return used;
}
