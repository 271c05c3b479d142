/*
 * Samples transforms to get tone curves, and reshapes the curves of a linearisation in place. For
 * a transform, a ramp of device colours goes through it in one matrix, and the results are scaled
 * to 0..1, by colour differences or by the range of the channel. The shaping functions reach their
 * curves through ForCurves or a channel loop and write back tables by SetValues or one of the
 * point fits. Smoothing and slope limits pass over curves that are no tables, while averaging
 * turns them into tables first.
 */
#include "color/curve/LinearizationTools.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "color/cie/ColorDifference.h"
#include "color/separation/PressInks.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/linear/CompressionCurve.h"

namespace {

constexpr i32 kTableSize = 256;

constexpr double kFixedRamp[] = {0,    0.02, 0.03, 0.05, 0.07, 0.10, 0.15, 0.20, 0.25, 0.30, 0.40,
                                 0.50, 0.60, 0.70, 0.75, 0.80, 0.85, 0.90, 0.95, 0.98, 1};

BVVector MakeRamp(i32 steps) {
  if (steps < 2) return BVVector(static_cast<i32>(std::size(kFixedRamp)), 0, kFixedRamp);
  BVVector ramp(steps);
  for (i32 i = 0; i < steps; ++i) ramp[i] = i / (steps - 1.0);
  return ramp;
}

// Calls a function for one curve or for all.
template <class Function>
void ForCurves(BVVectorLinearization* curves, i32 channel, Function function) {
  // A null set of curves ends here for the functions that call this; a negative channel stands for
  // all curves.
  if (!curves) return;
  if (channel >= 0) return function(curves->GetCurve(channel));
  for (i32 c = 0; c < curves->GetChannelCount(); ++c) function(curves->GetCurve(c));
}

}  // namespace

BVMatrix NewLinearizationRamps(u32 type, i32 steps) {
  const i32 channels = BVColors::GetChannelCount(type);
  const BVVector white = BVColors::GetWhite(type), ramp = MakeRamp(steps);
  // Signed, so that one formula serves inks and light: in RGB it is 0 - 255 = -255 per channel,
  // and the ramp runs down from white.
  const BVVector ink = BVColors::GetBlack(type, BVColors::kAllInks) - white;
  const i32 count = ramp.GetDim();
  // Four channels at 5 steps make (4 + 1) * 5 = 25 columns. The product is formed in 64 bits so
  // that the cast can notice an overflow.
  BVMatrix result(channels, CheckedIntCast((i64{channels} + 1) * count), type);
  for (i32 c = 0; c < channels; ++c) {
    for (i32 i = 0; i < result.GetCols(); ++i) {
      const i32 group = i / count;  // the channel that it shows, or the gray ramp
      // The last group prints only the first three channels, so a fourth one, such as black, stays
      // at paper there.
      const bool printed = group == channels ? c < 3 : group == c;
      result.At(c, i) = white[c] + (printed ? ramp[i % count] * ink[c] : 0);
    }
  }
  return result;
}

BVCurveLinearization NewToneCurveFromTrafo(BVTrafo* trafo, const BVVector& from, const BVVector& to,
                                           i32 deltaMethod) {
  constexpr i32 kSteps = 21;
  BVCurveLinearization curve;
  if (!trafo || from == to) return curve;
  const BVVector x = MakeRamp(kSteps);
  BVMatrix colors(from.GetDim(), kSteps, from.GetType());
  for (i32 i = 0; i < kSteps; ++i) colors.SetColumn(i, from + x[i] * (to - from));
  colors = trafo->ApplyMatrix(colors);
  const BVColorDifference difference(deltaMethod);
  const BVVector first = colors.GetColumn(0), last = colors.GetColumn(kSteps - 1);
  // Starts as the even ramp, so a step with no difference from either end keeps its even place.
  BVVector y = x;
  for (i32 i = 0; i < kSteps; ++i) {
    const double a = difference.CalcDelta(first, colors.GetColumn(i));
    const double b = difference.CalcDelta(last, colors.GetColumn(i));
    // A colour 20 from the first and 60 from the last has travelled 0.25 of the way.
    if (a + b != 0) y[i] = a / (a + b);
  }
  curve.SetFromPoints(x, y, BVCurveLinearization::kSmooth, kTableSize);
  return curve;
}

BVCurveLinearization NewBlackToneCurveFromTrafo(BVTrafo* trafo, i32 deltaMethod) {
  if (!trafo) return {};
  const u32 type = trafo->GetSrcType();
  BVVector black = FindBlackSolid(*trafo);
  // A minimum above 0 means that every channel takes part in the black: 100, 100, 100 becomes 0,
  // 0, 100.
  if (black.GetMin() > 0 && BVColors::IsInkType(type)) {
    // Without a black ink the last one stands for it.
    for (i32 i = 0; i + 1 < black.GetDim(); ++i) black[i] = 0;
  }
  return NewToneCurveFromTrafo(trafo, BVColors::GetWhite(type), black, deltaMethod);
}

BVPtr<BVColorLinearization> NewLinearizationFromTrafo(BVTrafo* trafo) {
  const i32 dim = trafo ? trafo->GetSrcDim() : 0;
  if (dim < 1) return nullptr;
  const u32 type = trafo->GetSrcType();
  if (trafo->GetDstType(type) != type) {
    BVRaise(BVError::ArgErr, "BVColorLinearization", __LINE__);
  }
  const BVPtr<BVColorLinearization> result = BVNew<BVColorLinearization>(type);
  result->SetChannelCount(dim);
  // A type that is not known has no range of its own, so that of the normal type with as many
  // channels is used.
  const u32 scale = BVColors::IsKnownType(type) ? type : BVColors::GetNormColorType(dim);
  const BVVector lowest = BVColors::GetMinimumColor(scale);
  const BVVector span = BVColors::GetMaximumColor(scale) - lowest;

  // Holds one block of 256 columns per channel, so that the transform runs once. With four
  // channels, channel 2 rises in columns 512 to 767.
  BVMatrix colors(dim, dim * kTableSize, type);
  for (i32 c = 0; c < dim; ++c) {
    for (i32 i = 0; i < dim * kTableSize; ++i) {
      // Outside its own block a channel stays at step 0, its lowest value.
      const i32 step = i / kTableSize == c ? i % kTableSize : 0;
      colors.At(c, i) = lowest[c] + span[c] * step / (kTableSize - 1.0);
    }
  }
  colors = trafo->ApplyMatrix(colors);
  for (i32 c = 0; c < dim; ++c) {
    BVVector curve(kTableSize);
    for (i32 i = 0; i < kTableSize; ++i) {
      // Reads only row c of block c; what the ramp does to the other channels is dropped here. The
      // lowest value and the span bring the result to 0..1.
      curve[i] = (colors.Get(c, c * kTableSize + i) - lowest[c]) / span[c];
    }
    result->GetCurve(c).SetValues(curve);
  }
  return result;
}

void SmoothLinearization(BVVectorLinearization* curves, double amount, i32 channel) {
  if (!(amount > 0)) return;
  // The 1.5 is one point more than there are steps, and a half for rounding: 0.5 gives 10 + 1.5,
  // cut to 11. The clamp keeps at least the two ends, and at most 100 points for tiny amounts.
  const i32 points = static_cast<i32>(std::clamp(std::pow(10, 2 - 2 * amount) + 1.5, 2.0, 100.0));
  ForCurves(curves, channel, [points](BVCurveLinearization& curve) {
    if (curve.GetValues().GetDim() < 2) return;
    curve.SetFromPoints(MakeRamp(points), curve.GetValues().Resample(points),
                        BVCurveLinearization::kBezierNear, kTableSize);
  });
}

void LimitLinearizationSlope(BVVectorLinearization* curves, double lowest, double highest) {
  ForCurves(curves, kAllCurves, [&](BVCurveLinearization& curve) {
    const BVVector& values = curve.GetValues();
    if (values.GetDim() < 2) return;
    // The rise per step of a straight line over the same range. Five values from 0 to 1 give 0.25,
    // so a highest slope of 2 allows 0.5 between neighbours.
    const double step = (values.GetMax() - values.GetMin()) / (values.GetDim() - 1);
    curve.SetValues(LimitSlope(values, lowest * step, highest * step));
  });
}

void AverageLinearizationCurves(BVVectorLinearization* curves, i32 first, i32 last) {
  if (!curves || first >= last) return;
  BVVector sum(kTableSize);
  for (i32 c = first; c <= last; ++c) {
    // A copy, since every curve needs the same size before it can be added, whatever kind it is.
    BVCurveLinearization curve = curves->GetCurve(c);
    curve.Resample(kTableSize);
    sum += curve.GetValues();
  }
  // Both `first` and `last` count.
  sum /= last - first + 1;
  for (i32 c = first; c <= last; ++c) curves->GetCurve(c).SetValues(sum);
}

void ShiftLinearizationPoints(BVVectorLinearization* curves, i32 channel, const BVVector& positions,
                              const BVVector& offsets) {
  const i32 count = offsets.GetDim();
  BVVector x = positions.SubVector(0, count), y = x;
  // One point alone has no ends to hold it: position 0.5 with offset 0.14 becomes (0, 0), (0.5,
  // 0.64), (1, 1).
  if (count == 1) {
    x = BVVector::Of(0, positions[0], 1.0);
    y = BVVector::Of(0, positions[0] + offsets[0], 1.0);
  }
  // Skips the first and last point, whose offsets are ignored, and does not run for a single
  // point.
  for (i32 i = 1; i < count - 1; ++i) y[i] += offsets[i];
  ForCurves(curves, channel,
            [&](BVCurveLinearization& curve) { curve.SetFromPointsQuadratic(x, y, kTableSize); });
}

namespace {

constexpr i32 kLimitTableSize = 1024;  // puts corners where they belong

void SetToneLimits(BVCurveLinearization& curve, double lowest, double highest, u32 flags) {
  BVVector table = MakeRamp(kLimitTableSize);
  for (i32 i = 0; i < kLimitTableSize; ++i) {
    const double x = table[i];
    // Only one of these branches can act for a given limit: the second needs a negative `lowest`.
    // With -0.1, tones below 0.1 drop to 0.
    if (x < lowest) {
      table[i] = lowest;
    } else if (x < -lowest) {
      table[i] = 0;
    }
    // Tests the untouched x, so the upper limit wins where both apply. With 1.1, tones above 0.9
    // become 1.
    if (x > highest) {
      table[i] = highest;
    } else if (x > 2 - highest) {
      table[i] = 1;
    }
  }
  // Done after the loop to override the limits, and only for the outermost sample; its neighbour
  // already holds the limit.
  if (flags & kKeepLightest) table[0] = 0;
  if (flags & kKeepDarkest) table[kLimitTableSize - 1] = 1;
  curve.SetValues(table);
}

// A Bezier curve whose control points follow the plain limits.
void SetSoftToneLimits(BVCurveLinearization& curve, double lowest, double highest, u32 flags) {
  BVArray<double> x, y;
  const auto add = [&](double px, double py) {
    x.Add(px);
    y.Add(py);
  };
  const double low = std::abs(lowest), high = std::abs(1 - highest);
  if (lowest < 0) {
    add(0, 0);
    // The doubled control point draws the curve closer to the corner at (low, 0).
    add(low, 0);
    add(low, 0);
  } else {
    if (flags & kKeepLightest) add(0, 0);
    add(0, lowest);
  }
  // These hold the middle on the straight line. Limits of 0.05 and 0.95 put them at 0.05, 0.075,
  // 0.925 and 0.95.
  for (const double p : {low, 1.5 * low, 1 - 1.5 * high, 1 - high}) add(p, p);
  if (highest > 1) {
    add(2 - highest, 1);
    add(2 - highest, 1);
    add(1, 1);
  } else {
    add(1, highest);
    if (flags & kKeepDarkest) add(1, 1);
  }
  curve.SetFromPoints(BVVector(x.GetCount(), 0, x.GetData()),
                      BVVector(y.GetCount(), 0, y.GetData()), BVCurveLinearization::kBezierNear,
                      kLimitTableSize);
}

}  // namespace

BVPtr<BVColorLinearization> NewToneLimitLinearization(u32 type, const BVVector& lower,
                                                      const BVVector& upper, u32 flags) {
  const BVPtr<BVColorLinearization> result = BVNew<BVColorLinearization>(type);
  const BVVector lowest = NormalizeColor(lower), highest = NormalizeColor(upper);
  const auto set = flags & kSoftToneLimits ? SetSoftToneLimits : SetToneLimits;
  // Declared outside the loop so that a channel without a limit keeps that of the one before.
  // Upper limits 0.7 and 0.8 on four channels give 0.7, 0.8, 0.8, 0.8.
  double low = 0, high = 1;
  for (i32 c = 0; c < result->GetChannelCount(); ++c) {
    if (c < lowest.GetDim()) low = lowest[c];
    if (c < highest.GetDim()) high = highest[c];
    set(result->GetCurve(c), low, high, flags);
  }
  return result;
}
