/*
 * Turns measured ramps into one curve per channel. Calc resets the result, picks the patches on
 * the ramp of each channel, reduces them to points of device place against seen tone, and passes
 * these to the virtual SetChannelCurve, where the subclasses decide which axis is the input and
 * how the curve ends. The reference calculator replaces Calc itself and compares two ramps by
 * their summed colour differences. Chart data and delta method must be set before Calc, which
 * reads them anew at each call.
 */
#include "color/curve/CalcColorLinearization.h"

#include <algorithm>

#include "color/cie/ToneValue.h"
#include "color/curve/LinearizationTools.h"
#include "color/space/Colors.h"
#include "math/linear/CompressionCurve.h"
#include "math/linear/PointSet.h"

namespace {

constexpr i32 kTableSize = 256;
constexpr i32 kLeastPatches = 3;

struct Line {
  BVVector start, end;
};

Line GetRamp(u32 type, i32 channel, bool isGray) {
  if (isGray) {
    BVVector darkest = BVColors::GetMaximumColor(type);
    // Channels from the fourth on stay empty, so the gray ramp of CMYK is built from the three
    // colours without black.
    for (i32 i = 3; i < darkest.GetDim(); ++i) darkest[i] = 0;
    return {BVColors::GetMinimumColor(type), darkest};
  }
  if (type == kColorRGB) {
    // An RGB ramp runs from the full colour to white: for channel 0 it starts with that channel at
    // 0 and the others at white. The channel value still rises along the ramp, but paper lies at
    // its end.
    BVVector solid = BVColors::GetRGBWhite();
    solid[channel] = 0;
    return {solid, BVColors::GetRGBWhite()};
  }
  return {BVColors::GetWhite(type), BVColors::GetChannelDisplayColor(type, channel)};
}

// Also what lies on the line before its start or behind its end.
BVArray<i32> FindPatchesOnLine(const Line& line, const BVMatrix& device) {
  constexpr double kTolerance = 0.01;
  struct Place {
    double distance;
    i32 patch;
  };
  BVArray<Place> places;
  const BVVector direction = line.end - line.start;
  // This is the squared length, so that Dot / length is the share of the way along the ramp. With
  // direction (100, 0, 0, 0), a patch at (40, 5, 0, 0) has share 0.4 and its nearest point at (40,
  // 0, 0, 0); it lies 5 away and is left out.
  const double length = direction.SquaredLength();
  for (i32 i = 0; i < device.GetCols(); ++i) {
    const BVVector way = device.GetColumn(i) - line.start;
    const BVVector nearest = Dot(direction, way) / length * direction;
    if (Distance(nearest, way) < kTolerance) places.Add({way.SquaredLength(), i});
  }
  Place* const first = places.GetBuffer();
  // Stable, so that patches with equal device values keep the order of the chart and the choice
  // among them is repeatable.
  std::stable_sort(first, first + places.GetCount(),
                   [](const Place& a, const Place& b) { return a.distance < b.distance; });
  BVArray<i32> patches;
  for (const Place& place : places) patches.Add(place.patch);
  return patches;
}

// Distances of 30 from the start and 10 to the end give 0.75. If both are zero, start and end look
// alike and the share is 0 in place of a division by zero.
double GetShare(double fromStart, double toEnd) {
  const double sum = fromStart + toEnd;
  return sum > 0 ? fromStart / sum : 0;
}

// Element by element: a / b would multiply by 1 / b, which is another number at times.
BVVector Divide(BVVector values, double divisor) {
  values /= divisor;
  return values;
}

// The callers divide by the maximum, so it has to be above zero.
bool HasTones(const BVVector& values) {
  return values.GetDim() >= kLeastPatches && values.GetMax() > 0;
}

}  // namespace

BVCalcColorLinearization::BVCalcColorLinearization(BVTrafo* trafo, u32 flags) : flags_(flags) {
  if (!trafo) return;
  device_ = NewLinearizationRamps(trafo->GetSrcType());
  measured_ = trafo->ApplyMatrix(device_);
}

void BVCalcColorLinearization::SetDeltaMethod(i32 method) {
  if (method >= 0) difference_.SetMethod(method);
}

void BVCalcColorLinearization::SetData(const BVMatrix& device, const BVMatrix& measured) {
  device_ = device;
  measured_ = measured;
}

void BVCalcColorLinearization::Reset(BVColorLinearization& result) const {
  result.SetColorType(device_.GetType());
  result.SetChannelCount(device_.GetRows());
  result.SetIdentity();
}

void BVCalcColorLinearization::Calc(BVColorLinearization* result) {
  if (!result) return;
  // The identity comes first, so a channel that is skipped below keeps a valid curve and nothing
  // stays from an earlier call.
  Reset(*result);
  for (i32 c = 0; c < device_.GetRows(); ++c) {
    const Patches patches = SelectChannelPatches(c, device_, measured_);
    if (patches.device.GetCols() < kLeastPatches) continue;
    BVVector x, y;
    CalcChannelPoints(c, patches, x, y);
    SetChannelCurve(c, x, y, *result);
  }
}

BVCalcColorLinearization::Patches BVCalcColorLinearization::SelectChannelPatches(
    i32 channel, const BVMatrix& device, const BVMatrix& measured) const {
  // With kGrayRamp the first three channels all select the same patches; a fourth channel keeps
  // its own ramp.
  const bool isGray = flags_ & kGrayRamp && channel < 3;
  // The type comes from device_ even when the patches of a reference are selected, so both charts
  // must have the same channels.
  const BVArray<i32> columns =
      FindPatchesOnLine(GetRamp(device_.GetType(), channel, isGray), device);
  return {SelectColumns(device, columns), SelectColumns(measured, columns)};
}

void BVCalcColorLinearization::CalcChannelPoints(i32 channel, const Patches& patches, BVVector& x,
                                                 BVVector& y) const {
  constexpr double kLeastStep = 0.01;
  const i32 count = patches.device.GetCols(), method = difference_.GetMethod();
  // Places on the device are compared with the default method, whatever SetDeltaMethod has chosen
  // for the measured colours.
  const BVColorDifference deviceDifference;
  const BVVector start = patches.device.GetColumn(0), end = patches.device.GetColumn(count - 1);
  const BVVector paper = patches.measured.GetColumn(0);
  const BVVector solid = patches.measured.GetColumn(count - 1);
  const u32 type = patches.device.GetType();
  const i32 ink = type == kColorCMY || type == kColorCMYK ? channel : -1;
  const auto getTone = [&](const BVVector& tint) {
    switch (method) {
      case kDeltaDensity:
        return CalcToneValue(paper, solid, tint, ink);
      case kDeltaISO20654: {
        const double whole = difference_.CalcDelta(paper, solid);
        return whole > 0 ? difference_.CalcDelta(paper, tint) / whole : 0;
      }
      case kDeltaRaw:
        // Raw measurements are compared with the device values of the ramp's ends, not with
        // measured paper and solid. A patch that measures 25 on a ramp from 0 to 100 thus has the
        // distances 25 and 75, and the tone 0.25.
        return GetShare(deviceDifference.CalcDelta(tint, start),
                        deviceDifference.CalcDelta(tint, end));
      default:
        // Divided by the sum of both distances, not by the distance from paper to solid: colours
        // of a ramp seldom lie on a straight line, and so the share still ends at exactly 1.
        return GetShare(difference_.CalcDelta(tint, paper), difference_.CalcDelta(tint, solid));
    }
  };

  // The first patch is the origin by definition, so the loop begins with the second.
  BVArray<double> places{0}, tones{0};
  for (i32 i = 1; i < count; ++i) {
    const BVVector patch = patches.device.GetColumn(i);
    const double place = 100 * GetShare(deviceDifference.CalcDelta(patch, start),
                                        deviceDifference.CalcDelta(patch, end));
    // Patches that repeat a tone add no point.
    if (!(place > places.Last() + kLeastStep)) continue;
    places.Add(place);
    tones.Add(100 * getTone(patches.measured.GetColumn(i)));
  }
  x = BVVector(places.GetCount(), 0, places.GetData());
  y = BVVector(tones.GetCount(), 0, tones.GetData());
}

void BVCalcColorLinearization::SetChannelCurve(i32 channel, const BVVector& x, const BVVector& y,
                                               BVColorLinearization& result) {
  if (!HasTones(x) || !HasTones(y)) return result.GetCurve(channel).SetIdentity();
  // Tones are the inputs and places the outputs, which makes this the inverse curve. If place 50
  // is seen as tone 64 and both end at 100, then 0.64 leads to 0.5.
  FitChannelCurve(channel, MakeMonotone(Divide(y, y.GetMax()), lowestSlope_),
                  MakeMonotone(Divide(x, x.GetMax()), lowestSlope_), result);
}

void BVCalcColorLinearization::FitChannelCurve(i32 channel, const BVVector& inputs,
                                               const BVVector& outputs,
                                               BVColorLinearization& result) {
  result.GetCurve(channel).SetFromPoints(inputs, outputs, BVCurveLinearization::kSmooth,
                                         kTableSize);
}

BVVector BVCalcColorLinearization::MakeMonotone(const BVVector& values, double lowestSlope) const {
  constexpr double kAnySlope = 1000000;
  if (values.GetDim() < 1) return values;
  BVVector result = values;
  // No value may pass the two ends: 0, 0.5, 1, 0.98 becomes 0, 0.5, 0.98, 0.98. A negative
  // lowestSlope leaves such flat parts as they are.
  result.Clip(values[0], values[values.GetDim() - 1]);
  return lowestSlope >= 0 ? LimitSlope(result, lowestSlope, kAnySlope) : result;
}

void BVCalcLinearizationCurves::SetChannelCurve(i32 channel, const BVVector& x, const BVVector& y,
                                                BVColorLinearization& result) {
  const bool isRaw = difference_.GetMethod() == kDeltaRaw;
  // Raw tones that are all zero are still a valid curve, since they are not divided by their own
  // maximum.
  if (!HasTones(x) || y.GetDim() < kLeastPatches || (!isRaw && !HasTones(y))) {
    return result.GetCurve(channel).SetIdentity();
  }
  // Raw values keep their size beside the device values.
  FitChannelCurve(channel, Divide(x, x.GetMax()), Divide(y, isRaw ? x.GetMax() : y.GetMax()),
                  result);
}

void BVCalcInkLimitColorLinearization::SetChannelCurve(i32 channel, const BVVector& x,
                                                       const BVVector& y,
                                                       BVColorLinearization& result) {
  BVCalcColorLinearization::SetChannelCurve(channel, x, y, result);
  const u32 type = device_.GetType();
  if (type == kColorRGB || type != inkLimits_.GetType()) return;
  BVCurveLinearization& curve = result.GetCurve(channel);
  double limit = 0;
  if (channel < inkLimits_.GetDim()) {
    limit = inkLimits_[channel] / BVColors::GetChannelMax(type, channel);
  }
  // Zero counts as no limit. A curve that reaches 0.85 at tone 0.95 then ends at 0.95; one that
  // reaches 0.97 is held at 1.
  if (!(limit > 0)) limit = std::clamp(curve.Apply(0.95) + 0.1, 0.5, 1.0);
  // The tone at which the curve arrives at the limit. If that is 1, nothing is cut and the curve
  // keeps its table untouched.
  const double end = curve.ApplyInverse(limit);
  if (end == 1) return;
  const i32 size = std::max(curve.GetValues().GetDim(), kTableSize);
  BVVector table(size);
  // Stretches the part up to end over the whole input range, so input 1 gives the limit. The new
  // table is filled completely before SetValues, as curve.Apply still reads the old one.
  for (i32 i = 0; i < size; ++i) table[i] = curve.Apply(i / (size - 1.0) * end);
  curve.SetValues(table);
}

void BVCalcRefColorLinearization::Calc(BVColorLinearization* result) {
  if (!result) return;
  Reset(*result);
  for (i32 c = 0; c < device_.GetRows(); ++c) {
    const Patches own = SelectChannelPatches(c, device_, measured_);
    const Patches reference = SelectChannelPatches(c, refDevice_, refMeasured_);
    if (std::min(own.device.GetCols(), reference.device.GetCols()) < kLeastPatches) continue;
    const Ramp ramp = MeasureRamp(own), aim = MeasureRamp(reference);
    BVVector y = ramp.positions;
    for (i32 i = 0; i < y.GetDim(); ++i) {
      // Looks up how far from paper the reference is at this place, then where the own ramp is as
      // far. If the reference shows 20 at place 50 and the own ramp shows 10 at 50 and 30 at 100,
      // interpolation leads to 75.
      const double seen = aim.differences.GetAtPosition(aim.positions.FindPosition(y[i]));
      y[i] = ramp.positions.GetAtPosition(ramp.differences.FindPosition(seen));
    }
    SetChannelCurve(c, ramp.positions, y, *result);
  }
}

BVCalcRefColorLinearization::Ramp BVCalcRefColorLinearization::MeasureRamp(
    const Patches& patches) const {
  // RGB counts from white, which is its paper and the end of its ramps.
  const bool isRGB = patches.device.GetType() == kColorRGB;
  const i32 count = patches.device.GetCols();
  Ramp ramp{BVVector(count), BVVector(count)};
  const BVVector start = patches.device.GetColumn(0);
  for (i32 i = 1; i < count; ++i) {
    const BVVector a = patches.measured.GetColumn(i - 1), b = patches.measured.GetColumn(i);
    // The colour nearer to paper is always the first argument, which matters for formulas that are
    // not symmetric.
    const double delta = isRGB ? -difference_.CalcDelta(b, a) : difference_.CalcDelta(a, b);
    ramp.positions[i] = Distance(patches.device.GetColumn(i), start);
    ramp.differences[i] = ramp.differences[i - 1] + delta;
  }
  // Steps of 5 and 7 have added up to 0, -5, -12; taking off the last gives 12, 7, 0, the distance
  // of each patch from white.
  if (isRGB) ramp.differences -= ramp.differences[count - 1];
  return ramp;
}

void BVCalcRefColorLinearization::SetChannelCurve(i32 channel, const BVVector& x, const BVVector& y,
                                                  BVColorLinearization& result) {
  if (!HasTones(x)) return result.GetCurve(channel).SetIdentity();
  const double last = x.GetMax();
  // Both are divided by the end of the own ramp. Dividing y by its own maximum would force the
  // curve to the full solid even where the reference is weaker.
  FitChannelCurve(channel, MakeMonotone(Divide(x, last), lowestSlope_),
                  MakeMonotone(Divide(y, last), lowestSlope_), result);
}
