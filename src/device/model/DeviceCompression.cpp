/*
 * Scales colours towards the middle of their range or towards gray, and continues another
 * transform beyond its source range. The compression converts to the destination type first and
 * then picks a linear formula by type and mode. The extrapolation clips its input, asks the inner
 * transform for the colour there, and adds a change derived from further points within the range.
 * It needs SetTrafo before Apply.
 */
#include "device/model/DeviceCompression.h"

#include <algorithm>

#include "base/core/Error.h"
#include "color/space/Colors.h"

namespace {

constexpr char kSource[] = "BVDeviceCompression";

// The first three channels come closer to their mean.
void PullToMean(BVVector& color, double amount) {
  // The mean covers channels 0 to 2, so a black channel stays as it is and the sum of the three is
  // kept: 20, 40, 60 with 0.5 become 30, 40, 50.
  const double mean = color.GetMean(0, 2);
  for (i32 i = 0; i < 3; ++i) color[i] -= (color[i] - mean) * amount;
}

double GetMiddle(u32 type) {
  return type == kColorRGB ? 128 : 50;
}

}  // namespace

void BVColorCompressionTrafo::SetCompression(double amount, u32 mode) {
  amount_ = amount;
  mode_ = mode;
  SetParam(kAllParams, kNotSet);
}

u32 BVColorCompressionTrafo::GetParam(u32 index) {
  // A curve could not hold what a negative amount makes of the ends of its range.
  if (index == kChannelwise) {
    // Other modes may look at several channels at once, and so does a conversion between different
    // types.
    return amount_ >= 0 && mode_ == kToMiddle && GetSrcType() == GetDstType(0);
  }
  return BVColorTrafo::GetParam(index);
}

BVVector BVColorCompressionTrafo::Apply(const BVVector& in) {
  BVVector color = BVColorTrafo::Apply(in);
  const u32 type = color.GetType();
  const double a = amount_;
  if (type == kColorRGB || BVColors::IsInkType(type)) {
    const bool isRGB = type == kColorRGB;
    if (mode_ == kToGray) {
      if (color.GetDim() >= 3) PullToMean(color, a);
      return color;
    }
    double shift = (isRGB ? 255 : 100) * a;
    // This must read the colour before it is scaled. For RGB 10, 100, 205 and 0.1 the shift is
    // 25.5 - 5 = 20.5, which takes 205 to 184.5 and 10 to 28.5.
    if (mode_ == kKeepLightest) shift += (isRGB ? color.GetMax() - 255 : color.GetMin()) * a;
    color *= 1 - 2 * a;
    color += shift;
    return color;
  }
  if (type == kColorLab || type == kColorLcs || type == kColorJab || type == kColorLuv) {
    // Lightness shrinks towards 0 here together with the chroma; kToGray leaves it alone, and
    // otherwise it goes towards 50.
    if (mode_ == kKeepLightest) return color * (1 - a);
    if (mode_ != kToGray) color[0] = color[0] * (1 - 2 * a) + 100 * a;
    color[1] *= 1 - a;
    color[2] *= 1 - a;
    return color;
  }
  // The remaining types move towards 0.5 of their normalized form, whatever the mode.
  color = NormalizeColor(color) * (1 - 2 * a);
  color += a;
  return DenormalizeColor(color, type);
}

BVPtr<BVTrafo> BVExtrapolationTrafo::CloneForThread() {
  const BVPtr<BVTrafo> trafo = trafo_ ? trafo_->CloneForThread() : nullptr;
  if (trafo_ && !trafo) return nullptr;
  // An inner transform that hands out itself can be shared, and then so can this one. The same
  // holds when there is none.
  if (trafo.GetOrNull() == trafo_.GetOrNull()) return BVPtr<BVTrafo>(this, false);
  const BVPtr<BVExtrapolationTrafo> clone = BVNew<BVExtrapolationTrafo>();
  clone->SetTrafo(trafo.GetOrNull(), false);
  clone->SetMode(mode_);
  return clone;
}

BVVector BVExtrapolationTrafo::Apply(const BVVector& in) {
  if (!trafo_) BVRaise(BVError::ArgErr, kSource, __LINE__, "no transform to extrapolate");
  BVVector inside = in;
  BVColors::ClipColor(inside);
  const double middle = GetMiddle(trafo_->GetSrcType());
  if (mode_ == kRadial) {
    inside = in;
    // This range is symmetric about the middle, so it ends at 256 for RGB, and the excess can be
    // measured in units of `middle`.
    inside.Clip(0, 2 * middle);
  }
  BVVector result = trafo_->Apply(inside), outside = in - inside;
  const double excess = outside.GetDim() ? std::abs(outside.GetMaxAbs()) : 0;
  switch (mode_) {
    case kClip:
      return result;
    case kReflect:
      // Red 300 is clipped to 255 and mirrored to 210, which gives 2 * f(255) - f(210).
      if (excess > 0) result += result - trafo_->Apply(inside - outside);
      return result;
    case kReflectChannels:
    case kStraight: {
      const BVVector edge = result;
      for (i32 i = 0; i < outside.GetDim(); ++i) {
        // A channel with an excess sits at a limit after clipping, so the divisor below is not 0.
        // For red 300 the factor is 45 / 127.
        if (outside[i] == 0) continue;
        BVVector point = inside;
        point[i] = mode_ == kStraight ? middle : inside[i] - outside[i];
        const double factor = mode_ == kStraight ? outside[i] / (inside[i] - middle) : 1;
        result += (edge - trafo_->Apply(point)) * factor;
      }
      return result;
    }
    case kInksToBlack: {
      if (in.GetType() != kColorCMY || result.GetDim() < 4) {
        BVRaise(BVError::WrongDataType, kSource, __LINE__, "only from CMY to inks with black");
      }
      if (result[3] > 0) {
        // What all three inks have too much or too little.
        const double common = std::max(outside.GetMin(), 0.0) + std::min(outside.GetMax(), 0.0);
        const double toBlack = common * result[3] / (result.GetMin(0, 2) + result[3]);
        result[3] += toBlack;
        outside -= toBlack;
      }
      for (i32 i = 0; i < 3; ++i) result[i] += outside[i];
      return result;
    }
    case kRadial: {
      if (excess <= 0) return result;
      BVVector center = in;
      center.Fill(middle);
      // One factor, from the channel farthest out, serves for all channels.
      return result + (result - trafo_->Apply(center)) * (excess / middle);
    }
    default:
      BVRaise(BVError::UndefProc, kSource, __LINE__, "no such way to extrapolate");
  }
}
