/*
 * Finds, at a fixed set of tones, the ink amounts with which a model of the device reaches the
 * gray or black aims of the chosen standard, and turns them into a tone curve per channel. Calc
 * drives this: it completes the channel maxima, inverts the model tone by tone, clamps and
 * normalizes the points and fits the curves. The aims are computed from paper and solid colours
 * read from the same model, so source and standard must be set first. CalcAimDensities and
 * GetAimColor deliver aims without any search.
 */
#include "device/gray/CalcGrayBalanceCurves.h"

#include <algorithm>
#include <iterator>

#include "color/curve/CalcColorLinearization.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/inverse/InversionStrategies.h"
#include "math/trafo/TrafoList.h"

namespace {

// Only the inner tones are searched. The ends are fixed, at paper and at the solid.
constexpr double kTones[] = {0, 5, 10, 20, 30, 40, 50, 62.5, 75, 87.5, 100};
constexpr i32 kToneCount = std::size(kTones);
constexpr i32 kTableSize = 256;
constexpr double kStartStep = 20;

// A curve of an ink as that of a light: both ends change places.
BVVector Mirror(const BVVector& table) {
  // A point that leads from 0.3 to 0.4 for an ink leads from 0.7 to 0.6 for the light.
  BVVector mirrored = table;
  const i32 last = table.GetDim() - 1;
  for (i32 i = 0; i <= last; ++i) mirrored[i] = 1 - table[last - i];
  return mirrored;
}

}  // namespace

void BVCalcGrayBalanceCurves::SetAimParameters(double shadowBlendStart,
                                               const BVVector& channelMaxima) {
  // Maxima may be fewer than the channels; ResetChannelMaxima fills them up, from SetCurveType or
  // Calc.
  shadowBlendStart_ = shadowBlendStart;
  channelMaxima_ = channelMaxima;
}

void BVCalcGrayBalanceCurves::SetCurveType(u32 standard) {
  switch (standard) {
    case kG7:
      aims_ = BVNew<BVG7Curve>();
      break;
    case kTR015Legacy:
      aims_ = BVNew<BVTR015LegacyCurve>();
      break;
    case kTR015:
      aims_ = BVNew<BVTR015Curve>();
      break;
    default:
      BVRaise(BVError::ArgErr, "BVColor/BVColorLinearization", 1937);
  }
  ResetChannelMaxima();
}

BVPtr<BVTrafo> BVCalcGrayBalanceCurves::GetModel() const {
  if (source_->GetSrcType() != kColorRGB) return source_;
  return BVNew<BVTrafoList>(std::initializer_list<BVPtr<BVTrafo>>{
      BVNew<BVDefaultColorTrafo>(kColorCMY, kColorRGB), source_});
}

void BVCalcGrayBalanceCurves::ResetChannelMaxima() {
  if (!source_) return;
  const u32 type = source_->GetSrcType();
  // RGB discards the maxima that were set, while other types keep theirs and get 100 only for the
  // channels behind them: 90, 95, 90 for CMYK become 90, 95, 90, 100.
  if (type == kColorRGB) {
    channelMaxima_ = BVVector(3, kColorCMY, 100.0, 100, 100);
    return;
  }
  const i32 given = channelMaxima_.GetDim(), channels = source_->GetSrcDim();
  if (given >= channels) return;
  channelMaxima_.SetDim(channels);
  channelMaxima_.SetType(type);
  channelMaxima_.Fill(100, given);
}

BVVector BVCalcGrayBalanceCurves::GetPaper() const {
  const BVPtr<BVTrafo> model = GetModel();
  return model->Apply(BVColors::GetWhite(model->GetSrcType()));
}

BVVector BVCalcGrayBalanceCurves::GetGraySolid() const {
  const BVPtr<BVTrafo> model = GetModel();
  BVVector solid = BVColors::GetBlack(model->GetSrcType(), BVColors::kThreeInks);
  // The solid is what the press really prints, so the aims end at the channel maxima and not at
  // full ink.
  for (i32 i = 0; i < std::min(channelMaxima_.GetDim(), 3); ++i) solid[i] = channelMaxima_[i];
  return model->Apply(solid);
}

BVVector BVCalcGrayBalanceCurves::GetBlackSolid() const {
  const BVPtr<BVTrafo> model = GetModel();
  BVVector solid = BVColors::GetWhite(model->GetSrcType());
  // Needs a source with a fourth channel and a maximum for it; Calc makes sure of both before it
  // searches for black.
  solid[3] = channelMaxima_[3];
  return model->Apply(solid);
}

BVVector BVCalcGrayBalanceCurves::GetNominalGray(u32 type, double tone) const {
  BVVector gray = BVColors::GetWhite(type);
  gray[0] = tone;
  gray[1] = gray[2] = aims_->CalcGrayRatio(tone);
  return gray;
}

BVVector BVCalcGrayBalanceCurves::Invert(BVInvColorTrafo& inverse, const BVVector& start,
                                         const BVVector& aim) const {
  inverse.SetRefTrafo(GetModel().Get(), false);
  inverse.SetRefVector(start);
  inverse.SetStartVector(start);
  inverse.SetStartStep(kStartStep);
  return inverse.Apply(aim);
}

BVVector BVCalcGrayBalanceCurves::CalcGrayDeviceByAB(double tone) {
  BVInvColorTrafoChannels inverse;
  // Cyan stays at the nominal tone and the difference counts only a and b, so the lightness of the
  // gray may miss its aim.
  inverse.SetChannels({1, 2});
  inverse.SetErrLimit(0.01);
  inverse.SetDeltaMethod(kDeltaAB);
  return Invert(inverse, GetNominalGray(GetModel()->GetSrcType(), tone),
                aims_->CalcGrayAim(tone, GetGraySolid(), GetPaper(), shadowBlendStart_));
}

BVVector BVCalcGrayBalanceCurves::CalcGrayDevice(double tone, const BVVector& start) {
  const u32 type = GetModel()->GetSrcType();
  BVInvColorTrafoNoBlack inverse;
  inverse.SetErrLimit(0.01);
  // An empty start, as Calc passes for its first tone, has another type and is replaced by the
  // nominal gray.
  return Invert(inverse, start.GetType() == type ? start : GetNominalGray(type, tone),
                aims_->CalcGrayAim(tone, GetGraySolid(), GetPaper(), shadowBlendStart_));
}

BVVector BVCalcGrayBalanceCurves::CalcBlackDevice(double tone) {
  BVVector start = BVColors::GetWhite(source_->GetSrcType());
  start[3] = tone;
  BVInvColorTrafoOptimizeBlack inverse;
  return Invert(inverse, start, aims_->CalcBlackAim(tone, GetBlackSolid(), GetPaper()));
}

BVVector BVCalcGrayBalanceCurves::NormalizeCurvePoints(const BVVector& values,
                                                       double maximum) const {
  const i32 count = values.GetDim();
  if (count < 2) return values;
  BVVector points = values;
  // Sorting keeps the curve from falling where searches scatter. With a maximum of 1, the values
  // 0, 30, 20, 80 become 0, 0.25, 0.375, 1. If all are equal, nothing is left to scale and an even
  // ramp takes their place.
  points.Sort();
  // The cast copies the first value, which the subtraction itself sets to 0.
  points -= double(points[0]);
  const double last = points[count - 1];
  for (i32 i = 0; i < count; ++i) {
    points[i] = last > 0 ? points[i] * maximum / last : i * maximum / (count - 1);
  }
  return points;
}

void BVCalcGrayBalanceCurves::Calc(BVColorLinearization* result, u32 flags) {
  if (!result || !flags) return;
  ResetChannelMaxima();
  const u32 type = source_->GetSrcType();
  const i32 channels = source_->GetSrcDim(), mode = flags & kGrayModes;
  const BVVector tones(kToneCount, 0, kTones);
  // Channels that are not searched keep these tones as their points.
  BVVector grays = tones, points[4] = {tones, tones, tones, tones};
  if (type != kColorRGB) {
    for (i32 i = 0; i < kToneCount; ++i) grays[i] = aims_->CalcGrayRatio(tones[i]);
  }
  BVVector device;
  for (i32 i = 1; mode != 0 && i < kToneCount - 1; ++i) {
    // The next gray begins where the last one ended, and a little darker.
    for (i32 k = 0; device.GetDim() > 3 && k < 3; ++k) device[k] = 0.5 * (device[k] + tones[i]);
    device = mode == kTintOnly ? CalcGrayDeviceByAB(tones[i]) : CalcGrayDevice(tones[i], device);
    for (i32 k = 0; k < 3; ++k) {
      const double ink = mode == kOneCurve ? device.GetMean(0, 2) : device[k];
      // The maximum is applied per channel, so even a shared curve can differ where one ink is
      // limited more.
      points[k][i] = std::min(ink, channelMaxima_[k]);
    }
  }
  const bool hasBlack = channels >= 4 && flags & kBlack;
  for (i32 i = 1; hasBlack && i < kToneCount - 1; ++i) {
    points[3][i] = std::min(CalcBlackDevice(tones[i])[3], channelMaxima_[3]);
  }
  // What was searched ends at the solid, and is no share of it.
  for (i32 k = 0; k < 4; ++k) {
    // Normalizing divides by the last point. With a maximum of 90, a searched 45 must stay 0.45,
    // which it does as 45 * 0.9 / 90; a last point of 100 would make it 0.405.
    if (k < 3 ? mode != 0 : hasBlack) points[k][kToneCount - 1] = channelMaxima_[k];
  }

  result->SetColorType(type);
  result->SetChannelCount(channels);
  const BVVector nominal = NormalizeCurvePoints(tones, 1);
  const BVVector nominalGray = NormalizeCurvePoints(grays, 1);
  for (i32 k = 0; k < std::min(channels, 4); ++k) {
    BVCurveLinearization& curve = result->GetCurve(k);
    // Magenta and yellow start from their share in a nominal gray, not from the tone of cyan.
    curve.SetFromPoints(k == 1 || k == 2 ? nominalGray : nominal,
                        NormalizeCurvePoints(points[k], 0.01 * channelMaxima_[k]),
                        BVCurveLinearization::kSmooth, kTableSize);
    // The points were found for CMY, but the device takes RGB.
    if (type == kColorRGB) curve.SetValues(Mirror(curve.GetValues()));
  }
  if (channels >= 5 && flags & (kExtraInks | kExtraInksByISO20654)) {
    BVCalcInkLimitColorLinearization calculator(source_.Get(), channelMaxima_, 0);
    if (flags & kExtraInksByISO20654) calculator.SetDeltaMethod(kDeltaISO20654);
    BVColorLinearization even;
    calculator.Calc(&even);
    // The calculator covers all channels; the first four keep their gray balance and black curves.
    for (i32 k = 4; k < channels; ++k) result->GetCurve(k) = even.GetCurve(k);
  }
}

void BVCalcGrayBalanceCurves::CalcAimDensities(BVColorLinearization* result) {
  if (!result) return;
  const u32 type = source_->GetSrcType();
  const auto getLuminance = [&](const BVVector& device) {
    return ConvertColor(kColorXYZ, source_->Apply(device))[1];
  };
  const double paper = getLuminance(BVColors::GetWhite(type)),
               black = getLuminance(BVColors::GetBlack(type, BVColors::kBlackInk)),
               gray = getLuminance(BVColors::GetBlack(type, BVColors::kThreeInks));
  constexpr i32 kCount = 101;
  BVVector grays(kCount), blacks(kCount);
  for (i32 t = 0; t < kCount; ++t) {
    // One entry per percent, scaled so that a density of 1.5 is stored as 0.15.
    grays[t] = 0.1 * aims_->CalcDensity(aims_->CalcGrayLuminance(t, gray, paper), paper);
    blacks[t] = 0.1 * aims_->CalcDensity(aims_->CalcBlackLuminance(t, black, paper), paper);
  }
  result->SetColorType(type);
  result->SetChannelCount(source_->GetSrcDim());
  for (i32 k = 0; k < result->GetChannelCount(); ++k) {
    // Every channel but the fourth gets the gray aims, inks beyond it included.
    result->GetCurve(k).SetValues(k == 3 ? blacks : grays);
  }
}

BVVector BVCalcGrayBalanceCurves::GetAimColor(double tone, u32 type, bool isBlack) {
  // Here the tone is converted as a plain gray, and isBlack makes no difference.
  if (type == kColorRGB) return ConvertColor(type, BVVector(1, kColorGray, tone));
  if (BVColors::IsDeviceType(type)) {
    // Device types get nominal ink amounts, not those that this press needs.
    if (!isBlack) return GetNominalGray(type, tone);
    BVVector black = BVColors::GetWhite(type);
    black[3] = tone;
    return black;
  }
  return ConvertColor(
      type, isBlack ? aims_->CalcBlackAim(tone, GetBlackSolid(), GetPaper())
                    : aims_->CalcGrayAim(tone, GetGraySolid(), GetPaper(), shadowBlendStart_));
}
