/*
 * Derives tone values, their increases and densities from a chart whose device values and
 * measurements match column by column. Calculate looks for a ramp in each channel, compares its
 * tints with its own paper and solid, and turns the result into a curve that GetToneValue reads.
 * SetChannel enters a curve by hand instead. EstimateGamma works apart from the class and probes a
 * display transform with grays.
 */
#include "chart/model/ToneValueCurves.h"

#include <algorithm>
#include <cmath>

#include "chart/model/ColorSet.h"
#include "color/cie/ToneValue.h"
#include "color/separation/ColorSeparation.h"
#include "color/space/Colors.h"

namespace {

constexpr i32 kSamples = 101;

// Points come in percent, while the curve runs from 0 to 1; GetToneValue scales both ways to
// match.
BVCurveLinearization MakeCurve(const BVVector& nominal, const BVVector& values) {
  BVCurveLinearization curve;
  curve.SetFromPoints(nominal / 100, values / 100, BVCurveLinearization::kSmooth, kSamples);
  return curve;
}

}  // namespace

void BVToneValueCurves::Calculate(const BVMatrix& deviceData, const BVMatrix& measured) {
  Clear();
  if (deviceData.IsEmpty() || measured.IsEmpty()) return;
  const u32 given = deviceData.GetType();
  // Gray counts as black ink where there is none.
  const BVMatrix device = given == kColorRGB || given == kColorCMY
                              ? BVFullUCRSeparation().ApplyMatrix(deviceData)
                              : deviceData;
  const u32 type = device.GetType();
  const i32 channels = device.GetRows();
  nominal_.SetSize(channels);
  increases_.SetSize(channels);
  densities_.SetSize(channels);
  toneCurves_.SetSize(channels);
  bool isFound = false;
  for (i32 channel = 0; channel < channels; ++channel) {
    const BVArray<i32> ramp = FindChannelRamp(device, channel, true);
    const i32 count = ramp.GetCount();
    // The count is tested first, since an empty ramp has no ends to look at. The ends must lie
    // within 0.01 of the channel's limits: a ramp that stops at 90 percent is passed over.
    if (count < 2 ||
        device.Get(channel, ramp.GetAt(0)) >= BVColors::GetChannelMin(type, channel) + 0.01 ||
        device.Get(channel, ramp.Last()) <= BVColors::GetChannelMax(type, channel) - 0.01) {
      continue;
    }
    const BVVector paper = measured.GetColumn(ramp.GetAt(0));
    const BVVector solid = measured.GetColumn(ramp.Last());
    BVVector nominal(count), increases(count), densities(count);
    for (i32 i = 0; i < count; ++i) {
      const BVVector tint = measured.GetColumn(ramp.GetAt(i));
      nominal[i] = device.Get(channel, ramp.GetAt(i));
      // A tint of 40 that covers like 54.4 percent gets an increase of 14.4. The ink is named only
      // for CMYK, which includes RGB charts after their separation.
      increases[i] =
          100 * CalcToneValue(paper, solid, tint, type == kColorCMYK ? channel : -1) - nominal[i];
      // There are four densities, so channels after the fourth use the last one.
      densities[i] = ConvertColor(kColorCMYKDensity, tint)[std::min(channel, 3)];
    }
    nominal_[channel] = nominal;
    increases_[channel] = increases;
    densities_[channel] = densities;
    toneCurves_[channel] = MakeCurve(nominal, nominal + increases);
    isFound = true;
  }
  // The arrays already have their size here, and HasData would take that for data.
  if (!isFound) Clear();
}

void BVToneValueCurves::SetChannel(i32 channel, const BVVector& nominal,
                                   const BVVector& increases) {
  // The arrays only grow, so that channels set earlier survive.
  const i32 count = std::max(nominal_.GetCount(), channel + 1);
  nominal_.SetSize(count);
  increases_.SetSize(count);
  toneCurves_.SetSize(count);
  nominal_[channel] = nominal;
  increases_[channel] = increases;
  toneCurves_[channel] = MakeCurve(nominal, nominal + increases);
}

double BVToneValueCurves::GetToneValue(i32 channel, double nominal) const {
  return 100 * toneCurves_.GetAt(channel).Apply(nominal / 100);
}

BVVector EstimateGamma(BVTrafo* display) {
  const auto getXYZ = [display](const BVVector& rgb) {
    return ConvertColor(kColorXYZ, display->Apply(rgb));
  };
  const BVVector none = BVVector::Of(2, 2, 2);
  const BVVector black = getXYZ(BVColors::GetRGBBlack()), white = getXYZ(BVColors::GetRGBWhite());
  for (i32 i = 0; i < 3; ++i) {
    // Written as a negation so that NaN fails too.
    if (!(black[i] < white[i])) return none;
  }
  BVVector sum(3);
  i32 count = 0;
  // Black and white themselves are left out, as their logarithms give no ratio. At half level, a
  // quarter of the light means log 0.25 / log 0.5 = 2.
  for (i32 k = 1; k < 10; ++k) {
    const double level = 25.5 * k;
    const BVVector light = getXYZ(BVVector(3, kColorRGB, level, level, level)) - black;
    if (light.GetMin() <= 0) continue;  // darker than black: no gamma leads there
    for (i32 i = 0; i < 3; ++i) {
      sum[i] += std::log(light[i] / (white[i] - black[i])) / std::log(level / 255);
    }
    ++count;
  }
  return count ? sum / count : none;
}
