/*
 * Turns the measured patches of a chart into curves for the first three channels, so that equal
 * amounts of them print gray. Each Calc picks the patches without further inks, models the print
 * from them, sets an aim for every inner tone and finds the device values that reach it.
 * PrepareCurves then makes the result fit the device; it has to run before SetCurves, which hands
 * one monotone series per channel to the virtual SetChannelCurve. That last call decides between a
 * fresh curve and a correction of the present one.
 */
#include "device/gray/GrayBalance.h"

#include <algorithm>

#include "chart/model/ColorSet.h"
#include "color/cie/CompressionTrafo.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/inverse/InversionStrategies.h"
#include "device/model/ColorInterpolation.h"
#include "math/linear/PointSet.h"

namespace {

constexpr i32 kSteps = 20;
constexpr i32 kTableSize = 256;

// What a usual press makes of its solids: CMY in percent, Lab.
constexpr double kSolids[][2][3] = {
    {{100, 0, 0}, {57.72, -41.66, -49.55}}, {{0, 100, 0}, {49.51, 78.3, -1.92}},
    {{0, 0, 100}, {93.48, -5.1, 99.61}},    {{0, 100, 100}, {49.61, 71.13, 47.86}},
    {{100, 0, 100}, {50.87, -70.13, 30.5}}, {{100, 100, 0}, {25.88, 16.55, -46.76}}};

// The first three inks together, and no others.
BVVector GetThreeInkBlack(u32 type) {
  BVVector black = BVColors::GetBlack(type);
  const BVVector white = BVColors::GetWhite(type);
  // Channels from the fourth on go back to their value in white, so 100, 100, 100, 100 in CMYK
  // becomes 100, 100, 100, 0.
  for (i32 i = 3; i < black.GetDim(); ++i) black[i] = white[i];
  return black;
}

void CheckTones(double lightest, double darkest) {
  // Both Calc methods later divide by the difference of paper and black, so flat or reversed
  // charts stop here: 95 and 16 pass, 50 and 49.5 do not.
  if (lightest - darkest < 1) {
    BVRaise(BVError::ArgErr, "BVGrayBalance", __LINE__, "The patches have no tones");
  }
}

}  // namespace

BVCalcColorLinearization::Patches BVGrayBalance::SelectCMYPatches() const {
  BVArray<i32> columns;
  const i32 channels = device_.GetRows();
  for (i32 i = 0; i < device_.GetCols(); ++i) {
    bool isCMY = true;
    // With three channels this loop does not run and each patch counts.
    for (i32 k = 3; k < channels; ++k) isCMY = isCMY && device_.Get(k, i) == 0;
    if (isCMY) columns.Add(i);
  }
  const u32 type = device_.GetType() == kColorRGB ? kColorRGB : kColorCMY;
  BVMatrix device = SelectColumns(device_, columns);
  device = device.SubMatrix(0, 0, 3, device.GetCols());
  device.SetType(type);
  BVMatrix measured = ConvertColors(kColorLab, SelectColumns(measured_, columns));
  for (const auto& [inks, lab] : kSolids) {
    const BVVector solid = ConvertColor(type, BVVector(3, kColorCMY, inks));
    double distance = 0;
    // A solid within 0.1 of a patch of the chart is taken as measured; otherwise the typical one
    // gives the model a corner to reach.
    if (FindNearestColumn(device, solid, &distance) >= 0 && distance <= 0.1) continue;
    device.InsertColumn(-1, solid);
    measured.InsertColumn(-1, BVVector(3, kColorLab, lab));
  }
  return {device, measured};
}

void BVGrayBalance::PrepareCurves(BVColorLinearization& result) const {
  const i32 channels = device_.GetRows();
  // A fitting type is not set again and channels are only added, so that BVOptimizeGrayBalance
  // still finds the curves it corrects.
  if (result.GetColorType() != device_.GetType()) result.SetColorType(device_.GetType());
  if (result.GetChannelCount() < channels) result.SetChannelCount(channels);
}

void BVGrayBalance::SetCurves(const BVVector& tones, BVVector inks[3],
                              BVColorLinearization& result) {
  for (i32 k = 0; k < 3; ++k) {
    SetChannelCurve(k, tones, MakeMonotone(inks[k], lowestSlope_), result);
  }
}

void BVGrayBalance::SetChannelCurve(i32 channel, const BVVector& x, const BVVector& y,
                                    BVColorLinearization& result) {
  FitChannelCurve(channel, x, y, result);
}

void BVGrayBalance::Calc(BVColorLinearization* result) {
  if (!result) return;
  const Patches patches = SelectCMYPatches();
  const BVPtr<BVTrafo> model =
      NewColorInterpolationTrafo(patches.device, patches.measured, kCoarseModel);
  const u32 type = patches.device.GetType();
  const BVVector white = model->Apply(BVColors::GetWhite(type)),
                 black = model->Apply(GetThreeInkBlack(type));
  CheckTones(white[0], black[0]);
  // From ideal grays to those between this paper and this black.
  BVRelCompressionTrafo compression(BVXYZTrafoBase::kChromaticBlacks);
  compression.SetBlackAndWhite(BVColors::GetLabBlack(), BVColors::GetLabWhite(), black, white);

  BVInvColorTrafoBalanceColorants inverse(false);
  inverse.SetRefTrafo(model.Get(), false);
  inverse.SetDeltaMethod(kDeltaAB);
  inverse.SetStartStep(0.025 * BVColors::GetValueRange(type));
  const BVVector lowest = BVColors::GetMinimumColor(type),
                 highest = BVColors::GetMaximumColor(type);
  // Index 0 is not written below: the curves begin at 0 because the vectors start out with zeros.
  BVVector tones(kSteps + 1), inks[3] = {tones, tones, tones};
  for (i32 step = 1; step < kSteps; ++step) {
    const double tone = step / double(kSteps);
    const BVVector gray = lowest + (highest - lowest) * tone;
    // Where equal inks already print between black and white. With white 95, black 15 and a
    // modelled 55 this is 40 / 80 = 0.5, so the aim is a neutral L of 50 before compression.
    const double lightness = (model->Apply(gray)[0] - black[0]) / (white[0] - black[0]);
    const BVVector aim =
        ConvertColor(kColorLab, compression.Apply(BVVector(3, kColorLab, 100 * lightness)));
    inverse.SetRefVector(gray);
    const BVVector device = inverse.Apply(aim);
    tones[step] = tone;
    for (i32 k = 0; k < 3; ++k) inks[k][step] = device[k] / highest[k];
  }
  // Full tone stays full and needs no search.
  for (BVVector* values : {&tones, &inks[0], &inks[1], &inks[2]}) (*values)[kSteps] = 1;
  PrepareCurves(*result);
  SetCurves(tones, inks, *result);
}

void BVOptimizeGrayBalance::SetChannelCurve(i32 channel, const BVVector& x, const BVVector& y,
                                            BVColorLinearization& result) {
  BVCurveLinearization& curve = result.GetCurve(channel);
  BVCurveLinearization correction;
  correction.SetFromPoints(x, y, BVCurveLinearization::kSmooth, kTableSize);
  // A curve without a table, such as the identity, is corrected as well.
  const i32 size = curve.GetValues().GetDim();
  // At least two entries are needed, as the loop divides by their number less one.
  BVVector table(size > 1 ? size : kTableSize);
  for (i32 i = 0; i < table.GetDim(); ++i) {
    // The correction comes first and its result goes through the present curve: if it turns 0.5
    // into 0.45 and the curve turns 0.45 into 0.4, the entry for 0.5 is 0.4.
    table[i] = curve.Apply(correction.Apply(i / (table.GetDim() - 1.0)));
  }
  // The loop still reads the old curve, so the table replaces it only when complete.
  curve.SetValues(table);
}

void BVCIEGrayBalance::Calc(BVColorLinearization* result) {
  if (!result) return;
  const Patches patches = SelectCMYPatches();
  // Paper and black are looked up with all channels of the device, unlike the three-channel
  // patches used for the grays.
  const BVPtr<BVTrafo> measurements =
      NewColorInterpolationTrafo(device_, measured_, kInterpolatePoints);
  // Measurements and device values are swapped here, which gives an interpolation from Lab back to
  // inks.
  const BVPtr<BVTrafo> toDevice =
      NewColorInterpolationTrafo(patches.measured, patches.device, kInterpolatePoints);
  const u32 type = device_.GetType();
  const auto measure = [&](const BVVector& device) {
    return ConvertColor(kColorXYZ, measurements->Apply(device));
  };
  const BVVector paper = measure(BVColors::GetWhite(type)), black = measure(GetThreeInkBlack(type));
  const double lightest = ConvertColor(kColorLab, paper)[0],
               darkest = ConvertColor(kColorLab, black)[0];
  CheckTones(lightest, darkest);
  BVPercCompressionTrafo compression(BVXYZTrafoBase::kChromaticBlacks);
  compression.SetBlackAndWhite(BVColors::GetXYZBlack(), paper, black, paper);
  BVInvColorTrafoKeepSeparation inverse(1);
  if (!(flags_ & kWithoutInverse)) {
    inverse.SetRefTrafo(
        NewColorInterpolationTrafo(patches.device, patches.measured, kCoarseModel).Get(), false);
  }

  const BVVector highest = BVColors::GetMaximumColor(patches.device.GetType());
  BVVector tones(kSteps + 1), inks[3] = {tones, tones, tones};
  for (i32 step = 1; step < kSteps; ++step) {
    // Tones of RGB run from dark to light, so a tone of 0.25 is a darkness of 0.75 there.
    const double tone = step / double(kSteps), darkness = type == kColorRGB ? 1 - tone : tone;
    // With paper at 95 and black at 15, a darkness of 0.25 aims at 95 - 80 * 0.25 = 75.
    const BVVector lab(3, kColorLab, lightest + (darkest - lightest) * darkness);
    const double luminance = ConvertColor(kColorXYZ, lab)[1];
    const double share = (luminance - black[1]) / (paper[1] - black[1]);
    // Scaling the XYZ of the paper keeps its tint; the share is 1 at paper and 0 at black.
    const BVVector aim = ConvertColor(kColorLab, compression.Apply(paper * share));
    BVVector device = toDevice->Apply(aim);
    if (!(flags_ & kWithoutInverse)) {
      inverse.SetRefVector(device);
      device = inverse.Apply(aim);
    }
    tones[step] = tone;
    for (i32 k = 0; k < 3; ++k) inks[k][step] = device[k] / highest[k];
  }
  for (BVVector* values : {&tones, &inks[0], &inks[1], &inks[2]}) (*values)[kSteps] = 1;
  PrepareCurves(*result);
  SetCurves(tones, inks, *result);
}
