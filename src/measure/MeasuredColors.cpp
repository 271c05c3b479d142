/*
 * Corrects measured colours by what is known of the ink amounts they were printed with. Device
 * values and colours come as two matrices in which column i of both is the same patch, and the
 * results keep that order. Ramps are put right from the measurements themselves, while the
 * functions for overprints and black ask an interpolation model built from the chart what a colour
 * ought to be. Lightness is mostly judged by the sum X + Y + Z, since scaling XYZ changes it
 * without changing the hue. Spectra cannot be kept through such steps, so several functions give
 * Lab for them.
 */
#include "measure/MeasuredColors.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/core/Error.h"
#include "base/core/Progress.h"
#include "chart/generate/PatchSetGenerator.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/XYZ2Emission.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/ink/MixInkTrafo.h"
#include "device/model/ColorInterpolation.h"
#include "math/fit/CheckPoints.h"
#include "math/fit/CombinedInterpolation.h"
#include "math/fit/PointInterpolation.h"
#include "math/grid/CornerWeights.h"
#include "math/grid/HyperSquareWeights.h"
#include "math/linear/Statistics.h"

namespace {

// In device units. Patches nearer than this to bare paper are taken for paper.
constexpr double kSamePatch = 0.1;

// Measured spectra come back as Lab.
u32 GetResultType(const BVMatrix& measured) {
  return BVColors::IsMeasurementType(measured.GetType()) ? kColorLab : measured.GetType();
}

// Runs from 0 to 1 over the loop. The lower bound of 1 avoids a division by zero when there is one
// patch only, and callers without a progress may pass null.
void Report(BVProgress* progress, i32 done, i32 count) {
  if (progress) progress->SetProgress(done / std::max(count - 1.0, 1.0));
}

// Between the colours at the corners of the device's range.
class BVHyperSquareTrafoPointInterpolation : public BVPointInterpolation {
 public:
  // Looks only at the number of points, not at their values. They must therefore be the corners of
  // the range, in the order in which CalcCornerWeights numbers them.
  BVVector WeighPoints(const BVMatrix& points, const BVVector& in) const override {
    const BVVector place = NormalizeColor(in);
    BVVector weights(points.GetCols());
    CalcCornerWeights(BVHyperSquareWeights::kMultilinear, place.GetDim(), place.GetData(),
                      weights.GetBuffer());
    return weights;
  }
};

// How far a colour is from one end to the other.
double GetPlace(const BVColorDifference& difference, const BVVector& start, const BVVector& end,
                const BVVector& color) {
  // 0 at the start and 1 at the end: with differences of 20 and 60 the place is 20 / 80 = 0.25.
  // Where both ends and the colour are the same it is 0.
  const double a = difference.CalcDelta(start, color), b = difference.CalcDelta(end, color);
  return a + b > 0 ? a / (a + b) : 0;
}

// Repeated tints of a ramp get one value, which their neighbours help to find.
void MergeRepeatedTints(const BVMatrix& device, const BVArray<i32>& ramp, BVMatrix& measured) {
  // Neighbours are read from this copy, so a group that has just been merged does not influence
  // the next one.
  const BVMatrix original = measured;
  const i32 count = ramp.GetCount();
  const auto isSame = [&](i32 a, i32 b) {
    return Distance(device.GetColumn(ramp.GetAt(a)), device.GetColumn(ramp.GetAt(b))) == 0;
  };
  // Finds runs of equal device values, which works only because equal tints follow each other in
  // the ramp. "end" is one past the run.
  for (i32 first = 0, end; first < count; first = end) {
    for (end = first + 1; end < count && isSame(first, end);) ++end;
    if (end - first < 2) continue;
    BVArray<BVVector> values;
    // One tint on either side is taken in, where the ramp has one: for repeats at places 3 and 4
    // these are places 2 to 5.
    for (i32 i = std::max(first - 1, 0); i < std::min(end + 1, count); ++i) {
      values.Add(original.GetColumn(ramp.GetAt(i)));
    }
    const BVVector value = CombineVectors(kCombineTrimmedMean, values);
    for (i32 i = first; i < end; ++i) measured.SetColumn(ramp.GetAt(i), value);
  }
}

// Exchanges measurements until they follow the ink. Long ramps are beyond doubt.
void SortTints(const BVMatrix& device, const BVArray<i32>& ramp, const BVVector& white,
               const BVVector& paper, BVMatrix& measured) {
  constexpr i32 kLongRamp = 256;
  const i32 count = ramp.GetCount();
  if (count > kLongRamp) return;
  const BVColorDifference difference;
  // The last patch of the ramp counts as its solid, the end of both scales below.
  const i32 solid = ramp.GetAt(count - 1);
  const BVVector fullInk = device.GetColumn(solid), solidColor = measured.GetColumn(solid);
  BVVector inkPlace(count), colorPlace(count);
  for (i32 i = 0; i < count; ++i) {
    const i32 patch = ramp.GetAt(i);
    // Ink and colour both become places between paper and solid, which makes their order
    // comparable.
    inkPlace[i] = GetPlace(difference, white, fullInk, device.GetColumn(patch));
    colorPlace[i] = GetPlace(difference, paper, solidColor, measured.GetColumn(patch));
  }
  // Compares each pair and exchanges the colours if they run against the ink. With ink places 0.25
  // and 0.5 but colour places 0.6 and 0.3, the two measurements change places. Equal tints are
  // left alone.
  for (i32 a = 0; a < count; ++a) {
    for (i32 b = a + 1; b < count; ++b) {
      if (inkPlace[a] == inkPlace[b] ||
          (inkPlace[b] > inkPlace[a]) == (colorPlace[b] > colorPlace[a])) {
        continue;
      }
      // Only colours move, never ink, so inkPlace stays as it is while colorPlace has to follow
      // the exchanged columns.
      std::swap(colorPlace[a], colorPlace[b]);
      const BVVector color = measured.GetColumn(ramp.GetAt(a));
      measured.SetColumn(ramp.GetAt(a), measured.GetColumn(ramp.GetAt(b)));
      measured.SetColumn(ramp.GetAt(b), color);
    }
  }
}

BVVector GetColumnSums(const BVMatrix& colors) {
  BVVector sums(colors.GetCols());
  for (i32 i = 0; i < sums.GetDim(); ++i) sums[i] = colors.GetColumn(i).GetSum();
  return sums;
}

}  // namespace

// Gives the reference spectra the look of new colours, one patch at a time. If the colours are
// spectra already, or the reference has none, the colours are returned as they came. There must be
// a colour for each column of the reference.
BVMatrix AdaptColorValues(const BVMatrix& reference, const BVMatrix& colors, BVProgress* progress) {
  if (colors.GetCols() < 1 || BVColors::IsMeasurementType(colors.GetType()) ||
      !BVColors::IsMeasurementType(reference.GetType())) {
    return colors;
  }
  BVMatrix result = reference;
  for (i32 i = 0; i < result.GetCols(); ++i) {
    result.SetColumn(i, AdaptColorValue(reference.GetColumn(i), colors.GetColumn(i)));
    Report(progress, i, result.GetCols());
  }
  return result;
}

// Keeps the type of the measurements, spectra included, since values are only averaged or
// exchanged. RGB is turned into CMY so that a ramp starts at the paper with no ink.
BVMatrix CorrectRampMeasurements(const BVMatrix& deviceData, const BVMatrix& measured) {
  const BVMatrix device =
      deviceData.GetType() == kColorRGB ? ConvertColors(kColorCMY, deviceData) : deviceData;
  const BVVector white = BVColors::GetWhite(device.GetType());
  BVMatrix paperDevice = device, papers = measured;
  // Both matrices are reduced together so that they still match. Without a paper patch the ramps
  // have no starting point, and the measurements are returned unchanged.
  KeepPatchesByColorFlags({paperDevice, papers}, BVColorFlags::Paper, 0, 0.01);
  if (papers.GetCols() < 1) return measured;
  BVMatrix result = measured;
  if (papers.GetCols() > 1) {
    CheckPointsByInterpolation(paperDevice, papers, kSamePatch);
    for (i32 i = 0; i < device.GetCols(); ++i) {
      if (Distance(device.GetColumn(i), white) < kSamePatch) {
        // After the check the first paper stands for them all, so that each ramp starts from the
        // same colour.
        result.SetColumn(i, papers.GetColumn(0));
      }
    }
  }
  for (i32 channel = 0; channel < device.GetRows(); ++channel) {
    const BVArray<i32> ramp = FindChannelRamp(device, channel, false);
    if (ramp.IsEmpty()) continue;
    // Merging comes first, so that the order is judged by the common values and not by single
    // readings.
    MergeRepeatedTints(device, ramp, result);
    SortTints(device, ramp, white, papers.GetColumn(0), result);
  }
  return result;
}

BVMatrix ClampToPaperWhite(const BVMatrix& device, const BVMatrix& measured, BVProgress* progress) {
  const BVMatrix lab = ConvertColors(kColorLab, measured);
  BVVector black, white;
  CalcBlackAndWhitePoint(device, lab, black, white, 0);
  // Half a unit of lightness above the paper is let pass as scatter: for a paper of 95 the limit
  // is 95.5.
  const double lightest = white[0] + 0.5;
  const BVVector lightness = lab.GetRow(0);
  // Charts within the limits come back untouched and in their own type. Otherwise the result is
  // Lab, so callers must go by its type.
  if (lightness.GetMin() >= 0 && lightness.GetMax() <= lightest) return measured;

  // The corners of the device's range are clipped, and what lies between them follows.
  const BVPtr<BVTrafo> model = NewColorInterpolationTrafo(device, lab, kInterpolatePoints);
  const BVMatrix corners = MakeGridPatches(device.GetType(), 2);
  BVMatrix cornerLab = model->ApplyMatrix(corners);
  BVVector clipped = cornerLab.GetRow(0);
  // Only the lightness is clipped; a and b of the corners stay as the model gives them.
  clipped.Clip(0, lightest);
  cornerLab.SetRow(0, clipped);
  BVPtr<BVPointInterpolation> between = BVNew<BVHyperSquareTrafoPointInterpolation>();
  between->SetPoints(corners, cornerLab);
  // All patches go through the interpolation, not only those that were out of range.
  BVMatrix result = BVCombinedInterpolation(between, model).ApplyMatrix(device, progress);
  result.SetType(kColorLab);
  return result;
}

// A patch with at least as much of each ink as another must not be lighter than it. Where it is,
// its XYZ is scaled down to the other's sum.
BVMatrix EnforceInkMonotony(const BVMatrix& deviceData, const BVMatrix& measured,
                            BVProgress* progress) {
  const BVMatrix device =
      deviceData.GetType() == kColorRGB ? ConvertColors(kColorCMY, deviceData) : deviceData;
  BVMatrix result = ConvertColors(kColorXYZ, measured);
  // The model serves as a second opinion: a patch is darkened only if the model, too, expects the
  // one with less ink to be at least as light.
  const BVPtr<BVTrafo> model = NewColorInterpolationTrafo(
      deviceData, measured, kInterpolateInkModel | kCorrectByTable | kKeepMeasurementType, 2);
  const BVVector expected = GetColumnSums(ConvertColors(kColorXYZ, model->ApplyMatrix(deviceData)));
  BVVector sums = GetColumnSums(result);
  const i32 count = device.GetCols(), inks = device.GetRows();
  // Amounts are read straight from memory, where each ink is a row of "count" values, because the
  // comparison runs for each pair of patches.
  const double* const amounts = device.GetData();
  const auto hasAsMuchInk = [&](i32 a, i32 b) {
    for (i32 ink = 0; ink < inks; ++ink) {
      const double* row = amounts + i64{ink} * count;
      if (row[a] < row[b]) return false;
    }
    return true;
  };
  for (i32 i = 0; i < count; ++i) {
    double sum = sums[i];
    for (i32 k = 0; k < count; ++k) {
      // Sums of 0 or less are passed over, as they would turn the patch black. So a lowered patch
      // had a sum above 0, and the division below is defined.
      const double other = sums.UncheckedGet(k);
      if (other > 0 && sum > other && k != i &&
          expected.UncheckedGet(k) >= expected.UncheckedGet(i) && hasAsMuchInk(i, k)) {
        sum = other;
      }
    }
    if (sum != sums[i]) {
      // One factor for X, Y and Z keeps the hue: from a sum of 126 down to 120 it is 0.952. The
      // new sum is stored so that later patches are held against the corrected value.
      result.SetColumn(i, result.GetColumn(i) * (sum / sums[i]));
      sums[i] = sum;
    }
    Report(progress, i, count);
  }
  return ConvertColors(GetResultType(measured), result);
}

// Near the paper the result is the source, farther off the target, with a soft passage between.
// "limit" is a share of the device range; at 0 or less there is no protected zone.
BVMatrix BlendByWhiteDistance(const BVMatrix& device, const BVMatrix& target,
                              const BVMatrix& source, double limit) {
  if (limit <= 0) return target;
  const BVVector white = BVColors::GetWhite(device.GetType());
  const double range = BVColors::GetValueRange(device.GetType());
  // Makes the passage half as wide as the limit, but at least 0.05 of the range. A limit of 0.2
  // blends from 0.2 to 0.3, one of 0.02 from 0.02 to 0.07.
  const double band = std::max(0.5, 0.05 / limit);
  BVMatrix result = target;
  for (i32 i = 0; i < device.GetCols(); ++i) {
    const double distance = Distance(device.GetColumn(i), white) / range;
    const double t = std::clamp((distance - limit) / (band * limit), 0.0, 1.0);
    if (t < 1) {
      result.SetColumn(i, BlendColors(source.GetColumn(i), target.GetColumn(i), t, kBlendSmooth));
    }
  }
  return result;
}

BVMatrix RebuildBlackMixing(const BVMatrix& patches, const BVMatrix& measured, u32 mode,
                            BVProgress* progress) {
  if (patches.GetRows() < 4) BVRaise(BVError::WrongDataType, "BVColorTools", __LINE__);
  // Black is the fourth ink from here on, wherever the press has it.
  const BVPtr<BVChannelOrderTrafo> order = NewInkOrder(FindPressInks(patches, measured));
  const BVMatrix device = order ? order->NewInverse()->ApplyMatrix(patches) : patches;
  const u32 type = device.GetType(), resultType = GetResultType(measured);
  BVVector measuredBlack, paper;
  CalcBlackAndWhitePoint(device, measured, measuredBlack, paper, 0);
  const BVVector d50 = BVColors::GetD50White();
  // The work is done as if the paper were D50 white, and fromD50 puts the real paper back at the
  // end. Both must use the same kind of scaling to cancel out.
  BVWhiteXYZTrafo toD50(paper, d50, BVWhiteXYZTrafo::kScaleXYZ);
  BVWhiteXYZTrafo fromD50(d50, paper, BVWhiteXYZTrafo::kScaleXYZ);
  const BVMatrix lab =
      ConvertColors(kColorLab, toD50.ApplyMatrix(ConvertColors(kColorXYZ, measured)));
  const BVPtr<BVTrafo> model = NewColorInterpolationTrafo(device, lab, kInterpolatePoints);
  const auto getXYZ = [&](const BVVector& color) {
    return ConvertColor(kColorXYZ, model->Apply(color));
  };

  // The corners of the mixture, taken from the model so that they agree with the patch colours
  // computed below.
  const BVVector noInk = BVColors::GetWhite(type), white = getXYZ(noInk);
  const BVVector fourInks = getXYZ(BVColors::GetBlack(type, BVColors::kFourInks));
  const BVVector black = getXYZ(BVColors::GetBlack(type, BVColors::kBlackInk));
  const BVVector threeInks = getXYZ(BVColors::GetBlack(type, BVColors::kThreeInks));
  const double opacity = CalcInkOpacity(black, white, threeInks, fourInks);
  const double whiteSum = white.GetSum(), blackSum = black.GetSum();
  BVMixInkTrafo mixer;

  BVMatrix result(3, device.GetCols(), kColorXYZ);
  for (i32 i = 0; i < device.GetCols(); ++i) {
    const BVVector inks = device.GetColumn(i);
    const auto withBlack = [&](BVVector color, double amount) {
      color[3] = amount;
      return getXYZ(color);
    };
    // "now" is the model's colour for the patch, not the measured one, so even a mode that matches
    // no case below returns modelled values.
    const BVVector now = getXYZ(inks), without = withBlack(inks, 0);
    const double sum = now.GetSum();
    BVVector color = now;
    // The range tests rely on the order of the BVBlackMixing values.
    if (mode >= kMixMeasuredBlack && mode <= kMixGrayBlack) {
      BVVector tone = withBlack(noInk, inks[3]);
      if (mode == kMixNeutralBlack && whiteSum != blackSum) {
        // Places the tone on the straight line from black to white at its own lightness: with sums
        // of 10 and 280, a tone of 145 lies at (145 - 10) / 270 = 0.5. If both ends are equally
        // light the measured tone stays.
        tone = black + (white - black) * ((tone.GetSum() - blackSum) / (whiteSum - blackSum));
      } else if (mode == kMixGrayBlack && whiteSum > 0) {
        tone = white * (tone.GetSum() / whiteSum);
      }
      // The black amount is in percent, so a patch with 50 of black gets half the opacity of the
      // solid.
      color = mixer.CalcMix(without, tone, white, opacity * 0.01 * inks[3], black, BVVector());
    } else if (mode == kMixByLightness) {
      color = without;
    }
    if (mode >= kMixMeasuredBlack && mode <= kMixByLightness) {
      // Restores the lightness the patch had, so that these modes change only its hue and
      // saturation.
      if (color.GetSum() > 0) color *= sum / color.GetSum();
    } else if (mode == kMixScaled) {
      const BVVector full = withBlack(inks, 100);
      const double fromNone = (now - without).GetSumAbs(), fromFull = (now - full).GetSumAbs();
      if (fromNone + fromFull > 0 && sum > 0) {
        // Tells how far the patch is on the way from no black to full black. At distances of 30
        // and 90 the part is 0.25, and between sums of 200 and 80 the new one is 170.
        const double part = fromNone / (fromNone + fromFull);
        color *= (without.GetSum() + (full.GetSum() - without.GetSum()) * part) / sum;
      }
    }
    result.SetColumn(i, color);
    Report(progress, i, device.GetCols());
  }
  return ConvertColors(resultType, fromD50.ApplyMatrix(result));
}
