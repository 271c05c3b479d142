/*
 * Implements small transforms that change, merge, relabel, drop or reorder the channels of a
 * colour. Apply takes one colour as doubles; changing the type and blending toward paper also run
 * directly on 8 and 16 bit pixels, through templates shared by both sample sizes. For merging,
 * Merge gives the full effect of a mode and Blend then mixes it with the first channel by
 * strength. The settings are members that the conversions read but do not change.
 */
#include "color/space/ChannelTrafos.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "base/core/Error.h"
#include "color/space/Colors.h"

namespace {

const u32 kOneChannel = BVColors::GetNormColorType(1);

// Strength 1 returns the result itself, so that no rounding from the mix gets in.
double Blend(double base, double result, double strength) {
  return strength == 1 ? result : (1 - strength) * base + strength * result;
}

double Clip(double value) {
  return std::clamp(value, 0.0, 1.0);
}

// Differences below the threshold are noise and stay; from twice the threshold on they count fully.
double Sharpen(double a, double blurred, double threshold) {
  const double difference = std::fabs(blurred - a);
  if (difference < threshold) return a;
  if (difference >= 2 * threshold) return a + (a - blurred);
  // The change grows from 0 at the threshold to the full difference at twice of it, so there is no
  // jump at either end. With threshold 0.1, a = 0.5 and blurred = 0.35 the difference is 0.15, the
  // change 0.1 and the result 0.6.
  const double change = 2 * (difference - threshold);
  return a > blurred ? a + change : a - change;
}

// Here a is the base and b the channel laid over it; value is used for sharpening only, as the
// threshold. The formulas take 0 to 1 as the full range, and the order of tests within a case
// keeps divisors from being 0.
double Merge(u32 mode, double a, double b, double value) {
  switch (mode) {
    case BVMergeChannelTrafo::kNormal:
      return b;
    case BVMergeChannelTrafo::kDarken:
      return std::min(a, b);
    case BVMergeChannelTrafo::kLighten:
      return std::max(a, b);
    case BVMergeChannelTrafo::kMultiply:
      return a * b;
    case BVMergeChannelTrafo::kDivide:
      // A base of 0 stays 0 even where b is 0, too.
      return a == 0 ? 0 : b == 0 ? 1 : a / b;
    case BVMergeChannelTrafo::kScreen:
      return 1 - (1 - a) * (1 - b);
    case BVMergeChannelTrafo::kColorDodge:
      // Once 1 - b is known to be below a, no: the quotient is only reached where 1 - b is greater
      // than a, so it stays below 1 and its divisor is not 0.
      return a == 0 ? 0 : 1 - b <= a ? 1 : a / (1 - b);
    case BVMergeChannelTrafo::kColorBurn:
      return b <= 0 ? 0 : Clip(1 - (1 - a) / b);
    case BVMergeChannelTrafo::kAdd:
      return std::min(a + b, 1.0);
    case BVMergeChannelTrafo::kSubtract:
      return Clip(a - b);
    case BVMergeChannelTrafo::kLinearBurn:
      return Clip(a + b - 1);
    case BVMergeChannelTrafo::kGrainExtract:
      return a - b + 0.5;
    case BVMergeChannelTrafo::kGrainMerge:
      return a + b + 0.5;
    case BVMergeChannelTrafo::kOverlay:
      // Overlay and hard light share their formulas, but here the base decides between them, there
      // the upper channel.
      return a <= 0.5 ? 2 * a * b : 1 - 2 * (1 - a) * (1 - b);
    case BVMergeChannelTrafo::kHardLight:
      return b <= 0.5 ? 2 * a * b : 1 - 2 * (1 - a) * (1 - b);
    case BVMergeChannelTrafo::kSoftLight:
      // At b = 0.5 the factor is 0 and the base stays as it is; below that it gets darker, above
      // it lighter.
      return a + (2 * b - 1) * (b <= 0.5 ? a * (1 - a) : std::sqrt(a) - a);
    case BVMergeChannelTrafo::kVividLight:
      return b <= 0 ? 0 : b <= 0.5 ? 1 - (1 - a) / (2 * b) : b >= 1 ? 1 : a / (2 * (1 - b));
    case BVMergeChannelTrafo::kPinLight:
      // With a = 0.5, b = 0.9 lifts the result to 0.8 and b = 0.1 lowers it to 0.2, while b = 0.5
      // leaves it.
      return 2 * b - 1 > a ? 2 * b - 1 : std::min(2 * b, a);
    case BVMergeChannelTrafo::kHardMix:
      return 1 - a <= b ? 1 : 0;
    case BVMergeChannelTrafo::kLinearLight:
      return a + 2 * b - 1;
    case BVMergeChannelTrafo::kDifference:
      return std::fabs(b - a);
    case BVMergeChannelTrafo::kExclusion:
      return a + b - 2 * a * b;
    case BVMergeChannelTrafo::kSharpen:
      return Sharpen(a, b, value);
  }
  BVRaise(BVError::ArgErr, "BVMergeChannelTrafo", __LINE__);
}

// Whether the samples of a pixel lie side by side, and those of the next one behind them.
template <class Sample>
bool AreInterleaved(i32 count, Sample* const* channels, const i32* steps) {
  // For three channels the pointers must follow each other by one sample and each step must be 3.
  // Padding or another channel order fails the test.
  for (i32 i = 0; i < count; ++i) {
    if (channels[i] != channels[0] + i || steps[i] != count) return false;
  }
  return count > 0;
}

template <class Sample>
void CopyPlanes(i32 srcCount, i32 dstCount, i32 pixels, const Sample* const* src,
                Sample* const* dst, const i32* srcSteps, const i32* dstSteps) {
  if (srcCount == dstCount && pixels > 0 && AreInterleaved(srcCount, src, srcSteps) &&
      AreInterleaved(dstCount, dst, dstSteps)) {
    // The same number of interleaved channels on both sides makes the pixels one block. It is
    // moved rather than copied, as the buffers may overlap, and its size is calculated in 64 bit.
    std::memmove(dst[0], src[0],
                 sizeof(Sample) * static_cast<u64>(pixels) * static_cast<u32>(dstCount));
    return;
  }
  // Pixel by pixel, as both may lie in one buffer.
  for (i64 pixel = 0; pixel < pixels; ++pixel) {
    for (i32 i = 0; i < dstCount; ++i) {
      // Channels that the source lacks become 0, and their source pointers and steps are not read.
      dst[i][pixel * dstSteps[i]] = i < srcCount ? src[i][pixel * srcSteps[i]] : Sample{0};
    }
  }
}

}  // namespace

u32 BVApplyChannelTrafo::GetSrcType() const {
  return kOneChannel;
}

BVVector BVApplyChannelTrafo::Apply(const BVVector& in) {
  const double x = in[0];
  double y = x;
  // At strength 0 the value passes unchanged and the operation is not even looked at, so an
  // unknown one raises an error only at other strengths. Doubling 0.4 at strength 0.5 gives 0.6.
  if (strength_ != 0) {
    switch (operation_) {
      case kKeep:
        break;
      case kMultiply:
        y = x * value_;
        break;
      case kAdd:
        y = x + value_;
        break;
      case kPower:
        y = std::pow(x, value_);
        break;
      default:
        BVRaise(BVError::ArgErr, "BVApplyChannelTrafo", __LINE__);
    }
    y = Blend(x, y, strength_);
  }
  return BVVector::Of(y);
}

u32 BVMergeChannelTrafo::GetSrcType() const {
  return BVColors::GetNormColorType(2);
}

u32 BVMergeChannelTrafo::GetDstType(u32 srcType) const {
  return kOneChannel;
}

BVVector BVMergeChannelTrafo::Apply(const BVVector& in) {
  const double a = in[0], b = in[1];
  // The first channel is the base: strength 0 returns it without evaluating the mode.
  return BVVector::Of(strength_ == 0 ? a : Blend(a, Merge(mode_, a, b, value_), strength_));
}

BVVector BVChannelTrafo::Apply(const BVVector& in) {
  // The top bit stands for all channels, also those beyond the 32 bits of the mask.
  if (mask_ >> 31) return in;
  BVVector result = in;
  for (i32 i = 0; i < result.GetDim(); ++i) {
    // A mask of 5 keeps channels 0 and 2. Channels above 31 are sorted out first, as a shift by 32
    // or more is undefined.
    if (i > 31 || !(mask_ >> i & 1)) result[i] = 0;
  }
  return result;
}

i32 BVSetColorTypeTrafo::GetSrcDim() const {
  return BVColors::GetChannelCount(srcType_);
}

i32 BVSetColorTypeTrafo::GetDstDim(i32 srcDim) const {
  return BVColors::GetChannelCount(dstType_);
}

// Only the number of channels and the type change; the values are not converted to the new colour
// space.
BVVector BVSetColorTypeTrafo::Apply(const BVVector& in) {
  BVVector result = in;
  result.SetDim(BVColors::GetChannelCount(dstType_));
  result.SetType(dstType_);
  return result;
}

void BVSetColorTypeTrafo::ConvertFast8(i32 count, const u8* const* srcChannels,
                                       u8* const* dstChannels, const i32* srcSteps,
                                       const i32* dstSteps, BVProgress* progress) {
  CopyPlanes(GetSrcDim(), GetDstDim(0), count, srcChannels, dstChannels, srcSteps, dstSteps);
}

void BVSetColorTypeTrafo::ConvertFast16(i32 count, const u16* const* srcChannels,
                                        u16* const* dstChannels, const i32* srcSteps,
                                        const i32* dstSteps, BVProgress* progress) {
  CopyPlanes(GetSrcDim(), GetDstDim(0), count, srcChannels, dstChannels, srcSteps, dstSteps);
}

// Each channel gets the value of bare paper twice, as a double for Apply and as a 16 bit sample
// for pixels: full light for RGB channels, no ink for others.
BVOnPaperTrafo::BVOnPaperTrafo(const BVInkColorSpace& channels, i32 transparency, bool isLab)
    : transparency_(transparency), type_(channels.GetColorType()) {
  for (const BVString& name : channels.GetChannelNames()) {
    const bool isLight = BVInkColorSpace::IsRGBChannelName(name);
    papers_.Add(isLight ? Paper{255, 0xFFFF} : Paper{0, 0});
  }
  if (!isLab) return;
  // Lab paper is white, with a and b neutral at 0, which is 0x8000 in samples. This needs at least
  // three channels.
  papers_[0] = {100, 0xFFFF};
  papers_[1] = papers_[2] = {0, 0x8000};
}

BVVector BVOnPaperTrafo::Apply(const BVVector& in) {
  // Transparency is in percent: 0 keeps the colour, 100 leaves the paper. A value of 55 on paper
  // of 255 at 25 percent becomes 255 - 200 * 0.75 = 105. The transparency itself and channels
  // behind it stay.
  const double opacity = 1 - in.Get(transparency_) / 100;
  BVVector out = in;
  for (i32 i = 0; i < transparency_; ++i) {
    const double paper = papers_.GetAt(i).value;
    out[i] = paper + (in.Get(i) - paper) * opacity;
  }
  return out;
}

template <class Sample>
void BVOnPaperTrafo::ConvertPixels(i32 count, const Sample* const* srcChannels,
                                   Sample* const* dstChannels, const i32* srcSteps,
                                   const i32* dstSteps) const {
  constexpr u32 kFull = std::numeric_limits<Sample>::max();
  const i32 channels = papers_.GetCount();
  // All samples of a pixel are read before one is written: both sides may be one buffer.
  BVArray<u32> pixel(channels);
  u32* const samples = pixel.GetBuffer();
  for (i64 x = 0; x < count; ++x) {
    for (i32 i = 0; i < channels; ++i) samples[i] = srcChannels[i][x * srcSteps[i]];
    const u32 opacity = kFull - samples[transparency_];
    for (i32 i = 0; i < channels; ++i) {
      // Paper is kept in 16 bit; for 8 bit samples the shift by 8 turns 0x8000 into 128.
      const u32 paper = papers_.GetData()[i].sample >> (16 - 8 * sizeof(Sample));
      const bool isBelow = samples[i] < paper;
      // The distance is taken without its sign, since unsigned numbers would wrap below 0. Colours
      // above and below the paper are thus rounded alike.
      const u32 distance = isBelow ? paper - samples[i] : samples[i] - paper;
      // Half of the divisor is added to round to the nearest. With 8 bit paper 255, sample 55 and
      // transparency 64 this is (200 * 191 + 127) / 255 = 150, so 105 is written. Even 65535 *
      // 65535 + 32767 still fits into 32 bits.
      const u32 rest = i < transparency_ ? (distance * opacity + kFull / 2) / kFull : distance;
      dstChannels[i][x * dstSteps[i]] = static_cast<Sample>(isBelow ? paper - rest : paper + rest);
    }
  }
}

void BVOnPaperTrafo::ConvertFast8(i32 count, const u8* const* srcChannels, u8* const* dstChannels,
                                  const i32* srcSteps, const i32* dstSteps, BVProgress* progress) {
  ConvertPixels(count, srcChannels, dstChannels, srcSteps, dstSteps);
}

void BVOnPaperTrafo::ConvertFast16(i32 count, const u16* const* srcChannels,
                                   u16* const* dstChannels, const i32* srcSteps,
                                   const i32* dstSteps, BVProgress* progress) {
  ConvertPixels(count, srcChannels, dstChannels, srcSteps, dstSteps);
}

// Without a given black, types of four or more channels use channel 3. For fewer the index stays
// negative, which makes Apply convert the gray as a colour.
BVGray2AnyTrafo::BVGray2AnyTrafo(u32 dstType, i32 black)
    : BVColorTrafo(kColorGray, dstType),
      black_(black < 0 && BVColors::GetChannelCount(dstType) >= 4 ? 3 : black) {}

BVVector BVGray2AnyTrafo::Apply(const BVVector& in) {
  const u32 type = GetDstType(kColorGray);
  if (black_ < 0) return Convert(type, in);
  BVVector result = BVColors::GetMinimumColor(type);
  result[black_] = in[0];
  // The gray value goes into the black channel as it is, and the other channels keep the minimum
  // of the type.
  return result;
}

BVVector BVLevelsTrafo::Apply(const BVVector& in) {
  const u32 type = in.GetType();
  if (!BVColors::IsKnownType(type)) return in;
  const BVVector lowest = BVColors::GetMinimumColor(type, BVColors::kICC8);
  const BVVector highest = BVColors::GetMaximumColor(type, BVColors::kICC8);
  const double steps = levels_ - 1.0;
  BVVector result = in;
  for (i32 i = 0; i < result.GetDim(); ++i) {
    // The place within the channel's range, 0 at its lowest and 1 at its highest value, lets one
    // formula serve channels of different ranges.
    const double range = highest[i] - lowest[i], place = (result[i] - lowest[i]) / range;
    double level;
    switch (mode_) {
      case kNearest:
        // Fewer than two levels would divide by 0, so the middle is taken. With 3 levels a place
        // of 0.3 gives trunc(1.1) / 2 = 0.5.
        level = levels_ < 2 ? 0.5 : std::trunc(steps * place + 0.5) / steps;
        break;
      case kEqualBins:
        // Each level gets an equal part of the range: with 3 levels 0.3 goes to 0 and 0.7 to 1. A
        // place of 1 would give 1.5, which Clip brings back to 1.
        level = levels_ < 2 ? 0.5 : std::trunc(levels_ * place) / steps;
        break;
      case kLower:
        // Rounds down, so the highest level is reached only at the very top of the range.
        level = levels_ < 2 ? 0 : std::trunc(steps * place) / steps;
        break;
      default:
        BVRaise(BVError::ArgErr, "BVLevelsTrafo", __LINE__);
    }
    result[i] = lowest[i] + Clip(level) * range;
  }
  return result;
}

// The input has three channels, a fourth for black, or five where the extra ink stands behind
// black.
u32 FilterMultiColor::GetSrcType() const {
  return extraInk_ < 3 ? kColorCMY : extraInk_ == 3 ? kColorCMYK : BVColors::GetNColorType(5);
}

u32 FilterMultiColor::GetDstType(u32 srcType) const {
  return BVColors::GetDeviceColorType(channels_);
}

BVVector FilterMultiColor::Apply(const BVVector& in) {
  BVVector result(channels_, GetDstType(0));
  for (i32 i = 0; i < 3; ++i) result[i] = in[i];
  if (extraInk_ >= 3) result[3] = in[3];
  // The fifth input goes to the place of the extra ink: with extraInk_ = 6 it lands in channel 6,
  // so channels_ must be greater than that.
  if (extraInk_ >= 4) result[extraInk_] = in[4];
  return result;
}
