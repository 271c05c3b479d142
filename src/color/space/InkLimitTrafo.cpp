/*
 * Limits ink in percent, by total and by channel. Apply turns RGB into CMY, fits the working
 * limits to the ink type when it differs from the last one, and hands the colour to LimitColor, or
 * returns it as it is if no limit can bite. The plain transform cuts black, then the total, then
 * each channel; the scaled one limits the corners of the colour space once and interpolates
 * between them. Settings are kept apart from the working limits, since fitting resizes and shrinks
 * the latter. The free functions clamp a single colour or pixel without any fitting.
 */
#include "color/space/InkLimitTrafo.h"

#include <algorithm>

#include "base/core/Error.h"
#include "color/space/Colors.h"
#include "math/grid/CornerWeights.h"

namespace {

constexpr char kSource[] = "BVInkLimitTrafo";

BVVector ToInks(const BVVector& color) {
  return color.GetType() == kColorRGB ? ConvertColor(kColorCMY, color) : color;
}

BVVector FromInks(const BVVector& inks, u32 type) {
  BVVector result = type == kColorRGB ? ConvertColor(kColorRGB, inks) : inks;
  result.SetType(type);
  return result;
}

double GetLeastOfThree(const BVVector& v) {
  return std::min(std::min(v[0], v[1]), v[2]);
}

// Takes inks away as ClampInkTotal says. False when there are no more than the total.
bool ShrinkInks(BVVector& inks, double total, bool balance, const BVVector& limits) {
  double sum = inks.GetSum();
  if (total >= sum) return false;
  const i32 channels = inks.GetDim();
  balance = balance && channels >= 3;
  // Equal amounts shrink evenly, so the gray is taken back to them first and restored at the end.
  // The shift adds to cyan what it takes from magenta and yellow, so `sum` remains valid.
  if (balance) ShiftGrayBalance(inks, -1);
  if (channels > 3) {
    if (limits.GetDim() == channels && limits[3] > 0) {
      // First towards the limits, in which inks with a small share give way more.
      const BVVector limited = MultiplyElements(inks, limits) * 0.01;
      const double least = limited.GetSum();
      if (sum > least) {
        // Goes just as far towards the limits as the total asks. Four inks of 100 with limits 50,
        // 50, 50, 100 and a total of 300 move by (400 - 300) / (400 - 250) = 2/3 and become 66.7,
        // 66.7, 66.7, 100. If even the limited inks exceed the total, the factor stops at 1 and
        // the scaling below does the rest.
        inks += (limited - inks) * std::min((sum - total) / (sum - least), 1.0);
        sum = inks.GetSum();
      }
    }
    const double black = inks[3];
    // The other inks share what black leaves of the total. If black alone reaches it they become
    // 0, and black keeps its value; the comparison with `sum` also prevents a division by zero.
    inks *= black < total && black < sum ? (total - black) / (sum - black) : 0;
    inks[3] = black;
  } else {
    inks *= total / sum;
  }
  if (balance) ShiftGrayBalance(inks, 1);
  return true;
}

template <class Sample>
void ClampPixel(Sample* pixel, i32 channels, u32 limit) {
  if (!pixel) return;
  u64 sum = 0;
  for (i32 i = 0; i < channels; ++i) sum += pixel[i];
  if (sum <= limit) return;
  const u64 black = channels >= 4 ? pixel[3] : 0, others = sum - black;
  // Unsigned, so the difference must not go below zero.
  const u64 room = limit > black ? limit - black : 0;
  for (i32 i = 0; i < channels && others > 0; ++i) {
    // Rounds down, so the sum cannot end above the limit through rounding. For 200, 100, 100, 200
    // and a limit of 400, black leaves 200 for the other 400, which gives 100, 50, 50, 200.
    if (i != 3) pixel[i] = static_cast<Sample>(room * pixel[i] / others);
  }
}

}  // namespace

BVInkLimitTrafo::BVInkLimitTrafo(double inkTotal, const BVVector& channelLimits)
    : wantedClip_(4, 0, 100, 100, 100, 100), wantedLimits_(4, kColorCMYK, 100, 100, 100, 100) {
  if (channelLimits.GetDim() > 0) wantedLimits_ = ToInks(channelLimits);
  SetInkTotal(inkTotal);
}

void BVInkLimitTrafo::Reset() {
  channelClip_ = wantedClip_;
  // Type 0 differs from that of any ink, so the next Apply fits the limits again.
  channelClip_.SetType(0);
  channelLimits_ = wantedLimits_;
}

void BVInkLimitTrafo::SetInkTotal(double inkTotal) {
  inkTotal_ = inkTotal <= 0 ? 200 : std::max(inkTotal, 100.0);
  Reset();
}

void BVInkLimitTrafo::SetChannelLimits(const BVVector& limits) {
  wantedLimits_ = ToInks(limits);
  Reset();
}

void BVInkLimitTrafo::SetChannelClip(const BVVector& clip) {
  wantedClip_ = ToInks(clip);
  Reset();
}

void BVInkLimitTrafo::SetChannelClipValue(double value) {
  wantedClip_.Fill(value);
  Reset();
}

BVPtr<BVTrafo> BVInkLimitTrafo::CloneForThread() {
  return BVNew<BVInkLimitTrafo>(*this);
}

BVVector BVInkLimitTrafo::Apply(const BVVector& in) {
  const u32 type = in.GetType(), inkType = type == kColorRGB ? kColorCMY : type;
  if (!BVColors::IsInkType(inkType)) return in;
  if (inkType != channelClip_.GetType()) SetColorType(inkType);
  if (!isActive_) return in;
  return type == inkType ? LimitColor(in) : FromInks(LimitColor(ToInks(in)), type);
}

void BVInkLimitTrafo::SetColorType(u32 type) {
  if (!BVColors::IsDeviceType(type)) BVRaise(BVError::WrongDataType, kSource, __LINE__);
  if (channelClip_.GetType() == type) return;
  Reset();
  SetSrcType(type);
  SetDstType(type);
  const u32 inkType = type == kColorRGB ? kColorCMY : type;
  const i32 channels = BVColors::GetChannelCount(inkType);

  const i32 clips = channelClip_.GetDim();
  const double newClip = clips > 0 ? channelClip_.GetMax() : 100;
  channelClip_.SetDim(channels);
  // Channels beyond those that were set take the largest clip given.
  for (i32 i = clips; i < channels; ++i) channelClip_[i] = newClip;
  channelClip_.SetType(inkType);
  isActive_ = channelClip_.GetMin() < 100;

  const i32 limits = channelLimits_.GetDim();
  channelLimits_.SetDim(channels);
  for (i32 i = limits; i < channels; ++i) {
    // Further channels share the total evenly, up to 100: with a total of 150 and four limits set,
    // the last two of six channels get 75 each.
    channelLimits_[i] = std::min(inkTotal_ / (channels - limits), 100.0);
  }
  channelLimits_.SetType(inkType);
  // All inks give way alike: the limits say nothing yet of which should do so first.
  channelLimits_ = ClampInkTotal(channelLimits_, inkTotal_, options_ & kGrayBalance, BVVector());
  isActive_ = isActive_ || channelLimits_.GetMin() < 100;
}

BVVector BVInkLimitTrafo::LimitColor(const BVVector& inks) {
  if (inks.GetType() != channelClip_.GetType()) BVRaise(BVError::WrongDataType, kSource, __LINE__);
  BVVector result = inks;
  // Black goes first because LimitTotal preserves it and takes from the others. The clip comes
  // last, as restoring the gray balance can raise cyan again.
  LimitBlack(result);
  LimitTotal(result);
  LimitChannels(result);
  return result;
}

void BVInkLimitTrafo::LimitBlack(BVVector& inks) const {
  if (inks.GetDim() < 4 || channelLimits_.GetDim() < 4) return;
  const double limit = channelLimits_[3];
  if (inks[3] <= limit) return;
  const double gray = GetLeastOfThree(inks), fullGray = GetLeastOfThree(channelLimits_);
  const double start = std::min(0.75 * fullGray, 20.0);
  // Black may reach 100 while there is little gray, then falls in a line to its limit at full
  // gray. With a black limit of 80 and a full gray of 60 the fall starts at 20, so a gray of 40
  // allows 100 - 20 * 20 / 40 = 90. The divisor is positive, since `start` is at most three
  // quarters of `fullGray`.
  const double allowed = start > gray ? 100
                         : fullGray > gray
                             ? 100 - (100 - limit) * (gray - start) / (fullGray - start)
                             : limit;
  inks[3] = std::min(inks[3], allowed);
}

void BVInkLimitTrafo::LimitTotal(BVVector& inks) const {
  double total = inkTotal_;
  const double sumOfLimits = channelLimits_.GetSum();
  if (inks.GetDim() > 3 && total > sumOfLimits + 0.1) {
    double weight = 0;
    if (options_ & kBlackOrGray) {
      weight = std::max(GetLeastOfThree(inks), inks[3]) * 0.02;
    } else if (inks[3] > 50) {
      const double black = inks[3] * 0.02 - 1;
      weight = (options_ & kSteepBlack ? black * black * black * black : black) *
               GetLeastOfThree(inks) * 0.01;
    }
    // Dark colours are drawn from the total down to the sum of the channel limits. Black 75 over a
    // gray of 50 has weight 0.5 * 0.5 = 0.25, so 400 against limits of 300 becomes 375; with
    // kSteepBlack the weight is just 0.03125.
    total -= (total - sumOfLimits) * std::clamp(weight, 0.0, 1.0);
  }
  ShrinkInks(inks, total, options_ & kGrayBalance, channelLimits_);
}

void BVInkLimitTrafo::LimitChannels(BVVector& inks) const {
  if (inks.GetDim() != channelClip_.GetDim()) BVRaise(BVError::DimMismatch, kSource, __LINE__);
  const double* const clip = channelClip_.GetData();
  double* const values = inks.GetBuffer();
  for (i32 i = 0; i < inks.GetDim(); ++i) values[i] = std::min(clip[i], values[i]);
}

BVPtr<BVTrafo> BVScaledInkLimitTrafo::CloneForThread() {
  return BVNew<BVScaledInkLimitTrafo>(*this);
}

void BVScaledInkLimitTrafo::SetColorType(u32 type) {
  if (type == channelClip_.GetType()) return;
  BVInkLimitTrafo::SetColorType(type);
  const u32 inkType = channelClip_.GetType();
  const i32 channels = channelClip_.GetDim();
  CheckCell(0, channels);
  // The number of columns doubles with each channel, so CheckCell comes before the allocation.
  corners_ = BVMatrix(channels, 1 << channels, inkType);
  for (i32 corner = 0; corner < 1 << channels; ++corner) {
    BVVector color(channels, inkType);
    for (i32 i = 0; i < channels; ++i) {
      // With four channels, corner 8 is binary 1000 and holds the first ink alone.
      if (corner >> (channels - 1 - i) & 1) color[i] = channelClip_[i];
    }
    if (color.GetSum() > inkTotal_) {
      LimitBlack(color);
      LimitTotal(color);
      isActive_ = true;
    }
    corners_.SetColumn(corner, color);
  }
}

BVVector BVScaledInkLimitTrafo::LimitColor(const BVVector& color) {
  if (color.GetType() != channelClip_.GetType()) {
    BVRaise(BVError::WrongDataType, kSource, __LINE__);
  }
  const BVVector place = NormalizeColor(color);
  BVVector weights = BVVector::Uninitialized(corners_.GetCols(), 0);
  CalcCornerWeights(0, place.GetDim(), place.GetData(), weights.GetBuffer());
  // Multiplying by the weights gives the weighted sum of the limited corners.
  BVVector result = corners_ * weights;
  if (corners_.GetRows() == channelLimits_.GetDim()) {
    // Near full ink everywhere the limits of the channels count.
    BVVector missing = color;
    missing -= 100;
    // 1 at full ink, falling to 0 at a distance of 100. At 100, 100, 100, 40 the distance is 60,
    // so nearness is 0.4 and enters squared as 0.16. At full ink the correction replaces the last
    // corner by the channel limits.
    const double nearness = 1 - 0.01 * missing.Length();
    const i32 last = corners_.GetCols() - 1;
    if (nearness > 0) {
      result += (channelLimits_ - corners_.GetColumn(last)) *
                (nearness * nearness * weights.UncheckedGet(last));
    }
  }
  result.SetType(color.GetType());
  LimitChannels(result);
  return result;
}

BVVector ClampInkTotal(const BVVector& color, double total, bool balance, const BVVector& limits) {
  BVVector inks = ToInks(color);
  // An unchanged colour is returned as it came, which spares RGB the way to CMY and back.
  return ShrinkInks(inks, total, balance, limits) ? FromInks(inks, color.GetType()) : color;
}

void ClampInkTotal8(u8* pixel, i32 channels, u32 limit) {
  ClampPixel(pixel, channels, limit);
}

void ClampInkTotal16(u16* pixel, i32 channels, u32 limit) {
  ClampPixel(pixel, channels, limit);
}

void ShiftGrayBalance(BVVector& inks, double sign) {
  // The shift vanishes at 0 and 100 and is largest in the middle: 50, 50, 50 gives 25 and becomes
  // 56.25, 46.875, 46.875, with the same sum.
  const double gray = GetLeastOfThree(inks), shift = sign * (gray - gray * gray * 0.01);
  inks[0] += 0.25 * shift;
  inks[1] -= 0.125 * shift;
  inks[2] -= 0.125 * shift;
}
