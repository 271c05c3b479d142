/*
 * Shares one ink amount between a dark and a light version of that ink, and works out which device
 * channels form such pairs. Calc rates channel pairs by their printed colours, enters the good
 * ones in the matrix through SetSplitPair and has OptimizeSplitCurve fit two curves for each.
 * Apply then runs a colour through the input curves, the matrix and the split curves, and in the
 * blending modes moves the result towards darkOnly_, which must keep the same columns as the
 * matrix. CalcLinearization comes last, since it measures through the matrix and the split curves
 * as they are then.
 */
#include "device/ink/InkSplitTrafo.h"

#include <algorithm>
#include <cmath>

#include "base/core/Error.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/curve/CalcColorLinearization.h"
#include "color/curve/LinearizationTools.h"
#include "color/separation/PressInks.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/ink/InkSearch.h"
#include "math/linear/CompressionCurve.h"
#include "math/linear/CurveTools.h"
#include "math/linear/Geometry.h"
#include "math/trafo/SetDimTypeTrafo.h"

namespace {

constexpr char kSource[] = "BVMCColorSeparation";
constexpr i32 kCurveSamples = 256;

double GetPart(double value, double from, double to) {
  return std::clamp((value - from) / (to - from), 0.0, 1.0);
}

double SmoothStep(double x) {
  return (3 - 2 * x) * x * x;
}

// What is worked out stays below the limit that a negative request names, but not below 10 %.
double KeepBelow(double value, double request) {
  // The min and max put the bounds in order, as std::clamp needs. A request of -60 gives the range
  // 10 to 60, one of -5 the range 5 to 10.
  return std::clamp(value, std::min(10.0, std::fabs(request)), std::max(10.0, std::fabs(request)));
}

// Device colours with a share of the dark and of the light ink, in percent.
class SplitPath : public BVDoubleToVectorFunc {
 public:
  SplitPath(u32 type, i32 dark, i32 light, double darkScale, double lightValue)
      : type_(type), dark_(dark), light_(light), darkScale_(darkScale), lightValue_(lightValue) {}
  // With a dark scale the light ink stands still and t moves the dark one; without it t moves the
  // light ink alone. Either way one ink varies along the path, so a search along t has one
  // unknown.
  BVVector Eval(double t) const override {
    BVVector color = BVColors::GetWhite(type_);
    color[dark_] = darkScale_ > 0 ? darkScale_ * t : 0;
    color[light_] = darkScale_ > 0 ? lightValue_ : lightValue_ * t;
    return color;
  }

 private:
  u32 type_;
  i32 dark_, light_;
  double darkScale_, lightValue_;
};

// How much a pair prints, in percent, with nothing left open.
struct SplitAmounts {
  double solidDark, peakLight, endLight;
  double blend;          // how gently the light ink gives way,
  double fade;           // and for how long
  double darkStart = 1;  // below 1 the dark ink sets in before the light one has its peak
};

// The steps of OptimizeSplitCurve share a device, a pair and the colours at both ends.
class SplitFitter {
 public:
  SplitFitter(BVTrafo* device, i32 dark, i32 light)
      : device_(device),
        type_(device->GetSrcType()),
        dark_(dark),
        light_(light),
        balance_(device, nullptr, kDeltaAuto) {}

  BVVector Mix(double dark, double light) const {
    BVVector color = BVColors::GetWhite(type_);
    color[dark_] = dark;
    color[light_] = light;
    return color;
  }
  void SetEnd(const BVVector& device) {
    balance_.SetEndColors(device_->Apply(BVColors::GetWhite(type_)), device_->Apply(device));
  }
  double GetPosition(const BVVector& device) const {
    return balance_.GetRelativePosition(device_->Apply(device));
  }
  // Answers the device colour on the path that lies at `part` of the way from paper to the end
  // colour. The path is a local object, so each call sets its own before it asks balance_.
  BVVector Fit(double darkScale, double lightValue, double part) {
    const SplitPath path(type_, dark_, light_, darkScale, lightValue);
    balance_.SetPath(&path);
    return balance_.Fit(part);
  }
  SplitAmounts FindAmounts(BVInkSplitLimits limits);

 private:
  BVTrafo* device_;
  u32 type_;
  i32 dark_, light_;
  BVBalanceColorTrafo balance_;
};

// Negative limits are replaced by amounts from the device, the others are taken over, though the
// peak may still be lowered. `limits` is a copy because limitDark is rewritten on the way. The
// last SetEnd may be the one for the light solid, so the caller has to set its own end afterwards.
SplitAmounts SplitFitter::FindAmounts(BVInkSplitLimits limits) {
  SplitAmounts found;
  double quality = 1, amount = 0;
  // The rating prints several colours on the device, so it is done just when a negative limit
  // needs it. `amount` is read below under a negative endLight or peakLight, and both lead in
  // here.
  if (limits.peakLight < 0 || limits.endLight < 0 || limits.blend < 0) {
    quality = std::clamp(RateInkSplitPair(device_, dark_, light_, &amount), 0.0, 1.0);
  }
  const BVVector darkSolid = Mix(100, 0), lightSolid = Mix(0, 100);
  found.solidDark = limits.solidDark;
  if (limits.solidDark < 0) {
    SetEnd(darkSolid);
    // The dark amount that gets 95 % of the way to the solid, with 10 added. If 82 is found and
    // the request is -100, the result is 92; with a request of -85 it is 85.
    found.solidDark = KeepBelow(Fit(100, 0, 0.95)[dark_] + 10, limits.solidDark);
  }
  if (limits.limitDark < 0) {
    // A limit of -30 gives a dark start of 0.7. The limit itself then goes to 100, so that it no
    // longer holds down the peak below.
    found.darkStart = 1 + limits.limitDark / 100;
    limits.limitDark = 100;
  }
  // A worse pair gets a gentler change: a quality of 0.9 or more gives 0, 0.75 gives 50, and 0.6
  // or less gives 100, each held to the size of the request.
  found.blend = limits.blend < 0
                    ? std::min(100 * GetPart(0.9 - quality, 0, 0.3), std::fabs(limits.blend))
                    : limits.blend;
  found.fade = found.blend;
  found.peakLight = limits.peakLight;
  found.endLight = limits.endLight;
  // Holds the peak to what the light ink needs to reach `part`. The sign survives, so a request of
  // -100 with 70 reached becomes -70, which KeepBelow later reads as a limit of 70.
  const auto limitPeak = [&](double part) {
    const double reached = std::fabs(Fit(0, 100, part)[light_]);
    found.peakLight = std::clamp(found.peakLight, -reached, reached);
  };
  // At -100 or below the end amount follows from how close the light ink is to the dark one: up to
  // 0.8 gives 0, 0.875 gives 25, and from 0.95 on 50. Between -100 and 0 the light ink ends at
  // nothing, and the request lowers its peak instead: -40 takes half the position of a 60 % dark
  // tint.
  if (limits.endLight <= -100) {
    found.endLight = 50 * GetPart(amount, 0.8, 0.95);
  } else if (limits.endLight < 0) {
    SetEnd(darkSolid);
    limitPeak(GetPosition(darkSolid * (1 + limits.endLight / 100)) / 2);
    found.fade = found.endLight = 0;
  }
  // Both end amounts must be settled here, as positions now count towards the full colour of the
  // pair. The cap has to come before the next step, which uses the capped peak as its limit.
  SetEnd(Mix(found.solidDark, found.endLight));
  limitPeak(GetPosition(darkSolid * (limits.limitDark / 100)));
  if (found.peakLight < 0) {
    // The closer the light ink is to the solid, the less of it is used. An amount of 0.8 gives a
    // margin of 25 and a target of 0.675. Dividing by 0.9 makes up for the target of 0.9 at no
    // margin: an ink with even tones is found at 90 there and so gets 100.
    const double margin = 50 * GetPart(amount, 0.7, 0.9);
    SetEnd(lightSolid);
    const double peak = Fit(0, 100, (100 - margin) * 0.009)[light_] / 0.9;
    found.peakLight = KeepBelow(std::clamp(peak, 0.0, 100.0), found.peakLight);
  }
  return found;
}

// How much of the light ink is printed by how far the colour is: up to its peak at `place`, then
// down.
BVCurveLinearization MakeLightCurve(const SplitAmounts& amounts, double place) {
  const double peak = amounts.peakLight / 100, end = amounts.endLight / 100;
  const double blend = amounts.blend;
  // Height of the middle of the fall: halfway between peak and end at a blend of 0, still at the
  // peak at 100. With a peak of 0.8, an end of 0 and a blend of 50 it is 0.6.
  const double bent = (1 - blend / 100) * 0.5 * (end + peak) + peak * blend / 100;
  BVCurveLinearization curve;
  if (place < 0.5) {
    // The fall ends at b, between twice the place and 1 depending on the fade. A place of 0.3 and
    // a fade of 50 give 0.8. From a place of 0.5 on, twice the place would reach 1 or more, so the
    // other branch lets the fall take up the rest.
    const double a = 2 * place, b = (1 - a) * amounts.fade / 100 + a;
    const double x[] = {0, place, place, place, (b + place) / 2, b, b, 1};
    const double y[] = {0, peak, peak, peak, bent, end, end, end};
    curve.SetFromPoints(BVVector(8, 0, x), BVVector(8, 0, y), BVCurveLinearization::kBezierNear,
                        kCurveSamples);
  } else {
    const double x[] = {0, place, place, place, (place + 1) / 2, 1};
    const double y[] = {0, peak, peak, peak, bent, end};
    curve.SetFromPoints(BVVector(6, 0, x), BVVector(6, 0, y), BVCurveLinearization::kBezierNear,
                        kCurveSamples);
  }
  return curve;
}

}  // namespace

void BVInkSplitBaseTrafo::SetFactor(i32 source, i32 destination, double factor) {
  BVMatrix matrix = GetMatrix();
  matrix.At(destination, source) = factor;
  SetMatrix(matrix);
}

// Rows are destinations and columns are sources. Pairs entered before are lost, while the curves
// stay. The constructor calls this with zeros, which works because flags_ has its default before
// the constructor body runs.
void BVInkSplitTrafo::ResetMatrix(i32 sources, i32 destinations) {
  BVMatrix matrix(destinations, sources, BVColors::GetDeviceColorType(destinations));
  for (i32 i = 0; (flags_ & kWithDiagonal) && i < std::min(sources, destinations); ++i) {
    matrix.At(i, i) = 1;
  }
  SetMatrix(matrix);
  SetSrcType(BVColors::GetDeviceColorType(sources));
  darkOnly_ = matrix;
}

// The source column feeds both inks in the matrix, but just the dark one in darkOnly_, and there
// with 1 whatever the factor is. For dark 0 and light 4 a source of -1 means column 0. The source
// must be an existing column, since the last loop addresses it directly.
void BVInkSplitTrafo::SetSplitPair(i32 source, i32 dark, i32 light, double factor) {
  if (source < 0) source = std::min(dark, light);
  BVMatrix matrix = GetMatrix();
  for (i32 i = 0; i < matrix.GetCols(); ++i) {
    if (i == source) {
      matrix.At(dark, i) = matrix.At(light, i) = factor;
    } else if (flags_ & kPairsAlone) {
      matrix.At(dark, i) = matrix.At(light, i) = 0;
    }
    // Here the other sources lose both inks even without kPairsAlone, so darkOnly_ can differ from
    // the matrix in more than the pair's own column.
    darkOnly_.At(dark, i) = i == source;
    darkOnly_.At(light, i) = 0;
  }
  for (i32 row = 0; row < darkOnly_.GetRows(); ++row) darkOnly_.At(row, source) = row == dark;
  SetMatrix(matrix);
}

// Made on first use. Until then Apply and NewPlainList leave the step out, and the calls for equal
// channels raise an error.
BVColorLinearization& BVInkSplitTrafo::GetCurves() {
  if (!splitCurves_) splitCurves_ = BVNew<BVColorLinearization>(GetDstType(0));
  return *splitCurves_;
}

void BVInkSplitTrafo::CalcSplitCurve(i32 dark, i32 light, double darkStart, double darkMaximum,
                                     double lightSlope, double lightEnd) {
  const auto isPercent = [](double value) { return value >= 0 && value <= 100; };
  // A start below the maximum is also below 100, so the divisions by 100 - darkStart and 1 - start
  // have a positive divisor. NaN fails the comparisons in isPercent and is refused too.
  if (!isPercent(darkStart) || !isPercent(darkMaximum) || darkStart >= darkMaximum) {
    BVRaise(BVError::ArgErr, kSource, __LINE__);
  }
  BVVector darkValues(kCurveSamples), lightValues(kCurveSamples);
  if (dark == light) {
    if (!splitCurves_) BVRaise(BVError::PtrInvalid, kSource, __LINE__);
    for (i32 i = 0; i < kCurveSamples; ++i) {
      const double x = 100.0 * i / (kCurveSamples - 1);
      // A straight line from 0 at darkStart to darkMaximum at full tone. With a start of 20 and a
      // maximum of 80, a tone of 60 gives 0.4.
      darkValues[i] = std::clamp((x - darkStart) * darkMaximum / 100 / (100 - darkStart), 0.0, 1.0);
    }
    splitCurves_->GetCurve(dark).SetValues(darkValues);
    return;
  }
  if (!isPercent(lightSlope) || lightEnd > 100) BVRaise(BVError::ArgErr, kSource, __LINE__);
  // The light ink is a parabola, the dark one what is missing. At full tone the light one counts
  // for a part of it at most: with all of it the dark ink would only come with the last step.
  constexpr double kMostOfSolid = 0.9;
  // The root makes lightSlope the height of the peak when the curve has to come down again: 50
  // with an end of 0 gives a slope of 2 and a bend of -2, which peaks at 0.5 halfway. If lightEnd
  // is not lower, no root is needed: 50 and 100 give a straight line.
  double slope = 0.02 * lightSlope;
  if (lightSlope > lightEnd) {
    slope += std::sqrt(0.0004 * lightSlope * (lightSlope - lightEnd));
  }
  const double bend = lightEnd / 100 - slope;
  // With this scale the light ink counts for exactly the tone at darkStart, so the dark ink is at
  // 0 there. For a slope of 2, a bend of -2 and a start of 0.25 the scale is 2/3, and the light
  // amount of 0.375 counts as 0.25.
  const double start = darkStart / 100, scale = slope > 0 ? 1 / (bend * start + slope) : 1;
  const double excess = std::max((bend + slope) * scale - kMostOfSolid, 0.0);
  for (i32 i = 0; i < kCurveSamples; ++i) {
    const double x = i / (kCurveSamples - 1.0);
    lightValues[i] = std::clamp(bend * x * x + slope * x, 0.0, 1.0);
    // Is 0 at the dark start and 1 at full tone, so taking off the excess leaves the start alone
    // and brings q to kMostOfSolid at the end.
    const double beyond = slope > 0 ? x * (x - start) / (1 - start) : x * x;
    const double q = lightValues[i] * scale - excess * beyond;
    // Solves x = 1 - (1 - q)(1 - dark), two inks printed over each other. A tone of 0.7 with q at
    // 0.4 needs 0.5 of dark ink before darkMaximum scales it. The test of q keeps the divisor
    // above 0.
    darkValues[i] = q < 1 ? std::clamp((x - q) * darkMaximum / 100 / (1 - q), 0.0, 1.0) : 0;
  }
  GetCurves().GetCurve(dark).SetValues(darkValues);
  GetCurves().GetCurve(light).SetValues(lightValues);
}

// Compares the light solid with the nearest tint of the dark one in Lab, relative to paper white.
// Each test can just lower the quality, so the worst one decides. The result can fall below 0:
// FindAmounts clamps it, and FindCandidates drops it by its threshold.
double RateInkSplitPair(BVTrafo* device, i32 solid, i32 light, double* amount) {
  if (amount) *amount = 0;
  if (!device || solid == light) return 0;
  for (const i32 channel : {solid, light}) {
    if (channel < 0 || channel >= device->GetSrcDim()) return 0;
  }
  const u32 type = device->GetSrcType();
  const BVVector paper = BVColors::GetWhite(type);
  const BVVector solidInk = BVColors::GetChannelDisplayColor(type, solid);
  BVTrafoList list;
  list.Append(device, false);
  list.Append(BVNew<BVWhiteXYZTrafo>(device->Apply(paper), BVColors::GetD50White(),
                                     u32{BVWhiteXYZTrafo::kScaleXYZ}));
  list.Append(BVNew<BVDefaultColorTrafo>(0u, kColorLab));
  const BVVector w = BVColors::GetLabWhite(), s = list.Apply(solidInk);
  const BVVector l = list.Apply(BVColors::GetChannelDisplayColor(type, light));
  // The tint of the solid ink that is most like the light one.
  const BVVector n = list.Apply(FindCornerMix(&list, l, kDeltaE76, paper, solidInk));

  const double lw = Distance(l, w), ls = Distance(l, s), nl = Distance(n, l);
  const double nw = Distance(n, w), ns = Distance(n, s);
  // Is 0 for a light ink that looks like paper and 1 for one that looks like the solid. The
  // quality has its full 1 from 0.2 to 0.8 and is down to 0 at 0.1 and 0.9.
  const double next = lw + ls > 0 ? lw / (lw + ls) : 0;
  if (amount) *amount = next;
  double quality = std::min(1.0, 4 - 10 * std::fabs(next - 0.5));
  // Measures how far the light ink is off the line of tints. With nw 40, ns 60 and nl 5 the
  // quality is at most 1 - 5 / 50 = 0.9. A tint equal to paper or solid would make the divisor 0,
  // so it counts as 0.
  quality = std::min(
      quality, std::min(nw, ns) <= 0 ? 0 : 1 - nl / std::min({2 * ns, 2 * nw, (ns + nw) / 2}));
  const auto getHue = [](const BVVector& lab) { return BVVector::Of(lab[1], lab[2]); };
  // Directions are compared from both ends, and the better of hue and full Lab direction counts.
  // Seen from white a cosine of 0.8 allows 0.6; seen from the solid the limit begins below 2/3.
  const double toWhite = std::max(CosineOfAngle(getHue(n), getHue(l)), CosineOfAngle(n - w, l - w));
  const double toSolid =
      std::max(CosineOfAngle(getHue(n - s), getHue(l - s)), CosineOfAngle(n - s, l - s));
  quality = std::min({quality, 2 * toWhite - 1, 3 * toSolid - 1});
  if (s[0] != 100) {
    // Being darker than the tint costs ten times as much as being lighter. With the solid at a
    // lightness of 50, 5 lighter leaves 0.95 and 5 darker leaves 0.5.
    const double z = (l[0] - n[0]) / (100 - s[0]);
    quality = std::min(quality, z >= 0 ? 1 - z / 2 : 5 * z + 1);
  }
  return quality;
}

// Tries each free channel as dark and as light, though black is not taken as a light ink. The list
// is ordered by dark and then light channel, which findBest in Calc depends on.
BVArray<BVInkSplitTrafo::Candidate> BVInkSplitTrafo::FindCandidates(
    BVTrafo* device, u32 mask, const BVInkSplitLimits& limits) const {
  const i32 black = FindPressInks(device, mask).black;
  const i32 lastPrimary = black >= 0 && black <= 3 ? 3 : 2;
  const auto isFree = [&](i32 channel) {
    // The mask has 32 bits, so higher channels are let in without a shift, which would be
    // undefined for them. Channels of pairs made earlier are left out.
    return (channel > 31 || mask >> channel & 1) && !IsSplitChannel(channel);
  };
  BVArray<Candidate> candidates;
  for (i32 i = 0; i < GetDstDim(0); ++i) {
    for (i32 k = 0; isFree(i) && k < GetDstDim(0); ++k) {
      if (k == i || k == black || !isFree(k)) continue;
      if ((flags_ & kKeepPrimaries) && i <= lastPrimary && k <= lastPrimary) continue;
      double amount = 0;
      const double quality = RateInkSplitPair(device, i, k, &amount);
      // Black needs a far better partner than other inks. A light ink beyond 0.8 of the solid is
      // taken just when some of it may stay in full colours.
      if (quality >= (i == black ? 0.8 : 0.01) && amount >= 0.2 &&
          (amount <= 0.8 || limits.endLight != 0)) {
        candidates.Add({i, k, quality});
      }
    }
  }
  return candidates;
}

i32 BVInkSplitTrafo::Calc(BVTrafo* device, u32 mask, const BVInkSplitLimits& limits) {
  if (!device) return 0;
  // Read before ResetMatrix, which changes the number of sources. A 0 makes TrimSources look for
  // the last column that is used.
  const i32 wantedSources = flags_ & kTrimSources ? 0 : GetSrcDim();
  if (flags_ & kPrimariesFirst) ResetMatrix(GetDstDim(0), GetDstDim(0));
  const i32 sources = GetSrcDim();
  BVArray<Candidate> candidates = FindCandidates(device, mask, limits);
  // Of the first candidates of all channels the best.
  const auto findBest = [&] {
    i32 best = 0;
    for (i32 channel = 0; channel < GetDstDim(0); ++channel) {
      i32 i = 0;
      // The first candidate of a channel speaks for it, even if a later one is better. With 0-4 at
      // 0.5, 1-3 at 0.6 and 1-4 at 0.9, the pair 1-3 wins, since 1-4 is first for neither of its
      // channels.
      while (i < candidates.GetCount() && candidates.GetAt(i).dark != channel &&
             candidates.GetAt(i).light != channel) {
        ++i;
      }
      if (i < candidates.GetCount() &&
          candidates.GetAt(i).quality > candidates.GetAt(best).quality) {
        best = i;
      }
    }
    return best;
  };
  i32 pairs = 0;
  while (!candidates.IsEmpty()) {
    const i32 best = findBest();
    const Candidate pair = candidates.GetAt(best);
    // SetSplitPair will use the lower channel as the source, so that column must exist. A pair
    // beyond it is dropped alone, as its channels may still fit others.
    if (std::min(pair.dark, pair.light) >= sources) {
      candidates.RemoveAt(best);
      continue;
    }
    SetSplitPair(-1, pair.dark, pair.light, 1);
    OptimizeSplitCurve(device, pair.dark, pair.light, limits);
    ++pairs;
    // An ink belongs to one pair at most. The chosen pair matches itself and goes too, so the
    // outer loop comes to an end. Running backwards keeps the indexes right after a removal.
    for (i32 i = candidates.GetCount() - 1; i >= 0; --i) {
      const Candidate& c = candidates.GetAt(i);
      if (c.dark == pair.dark || c.dark == pair.light || c.light == pair.dark ||
          c.light == pair.light) {
        candidates.RemoveAt(i);
      }
    }
  }
  // The reordering needs the finished pairs and curves, and it must precede the trimming, because
  // it moves the unused columns to the end.
  if (flags_ & kPrimariesFirst) ReorderPrimaries(device);
  TrimSources(wantedSources);
  return pairs;
}

void BVInkSplitTrafo::OptimizeSplitCurve(BVTrafo* device, i32 dark, i32 light,
                                         BVInkSplitLimits limits) {
  constexpr i32 kSteps = 21;
  if (!device) return;
  if (dark == light) {
    if (!splitCurves_) BVRaise(BVError::PtrInvalid, kSource, __LINE__);
    const double solid = limits.solidDark < 0 ? 100 : limits.solidDark;
    BVVector values(kSteps);
    for (i32 i = 0; i < kSteps; ++i) {
      values[i] = std::clamp(i / (kSteps - 1.0) * solid / 100, 0.0, 1.0);
    }
    splitCurves_->GetCurve(dark).SetValues(values);
    return;
  }
  SplitFitter fitter(device, dark, light);
  const SplitAmounts amounts = fitter.FindAmounts(limits);
  const BVVector full = fitter.Mix(amounts.solidDark, amounts.endLight);
  // FindAmounts has left another end colour behind. From here on positions are those between paper
  // and the full colour of the pair.
  fitter.SetEnd(full);
  const double peak = amounts.peakLight / 100;
  // The cap lets the dark ink begin at 0.7 at the latest, and keeps the divisor 1 - darkStart
  // below at 0.3 or more.
  const double place = std::min(fitter.GetPosition(fitter.Mix(0, 100) * peak), 0.7);
  const BVCurveLinearization lightCurve = MakeLightCurve(amounts, place);

  // The dark ink fills up what is missing, so that the tones stay even.
  BVVector tones(kSteps), darkValues(kSteps), lightValues(kSteps);
  const double darkStart = amounts.darkStart * place;
  for (i32 i = 0; i < kSteps; ++i) {
    // The target at each step is the position that an unsplit tint of the full colour would have.
    // Up to the peak's place the light ink alone has to meet it, beyond that the dark ink is
    // fitted on top of a given light amount.
    const double t = i / (kSteps - 1.0), part = fitter.GetPosition(full * t);
    double darkScale = 0, lightValue = amounts.peakLight;
    if (part > place) {
      lightValue = 100 * lightCurve.Apply(part);
      // End of the dark path, somewhat above the straight share. At t 0.5 with 60 of light ink and
      // a solid of 100 it is 65; at t 1 it is just solidDark.
      darkScale = (lightValue / 100 * (1 - t) + 1) * t * amounts.solidDark;
    }
    const BVVector found = fitter.Fit(darkScale, lightValue, part);
    tones[i] = t;
    darkValues[i] = found[dark] / 100;
    lightValues[i] = found[light] / 100;
    const double missing = darkScale / 100 - darkValues[i];
    // An early dark start adds a growing share of what lies between the fitted dark amount and the
    // end of its path. With darkStart at 0.4 a part of 0.7 adds half of it.
    if (amounts.darkStart < 1 && missing > 0 && part > darkStart) {
      darkValues[i] += (part - darkStart) / (1 - darkStart) * missing;
    }
  }
  BVColorLinearization& curves = GetCurves();
  curves.GetCurve(dark).SetFromPoints(tones, LimitSlope(darkValues, 0, 1),
                                      BVCurveLinearization::kBezierNear, kCurveSamples);
  curves.GetCurve(light).SetFromPoints(tones, ScalePeakTo(lightValues, peak),
                                       BVCurveLinearization::kBezierNear, kCurveSamples);
}

// Leaves out the input curves and the blending towards the dark ink. AppendTrafos puts the input
// curves in behind the first entry, so that entry has to stay the one before the matrix.
BVPtr<BVTrafoList> BVInkSplitTrafo::NewPlainList() const {
  BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  const u32 type = GetSrcType();
  list->Append(BVNew<BVDefaultColorTrafo>(type, type));
  list->Append(BVNew<BVInkSplitBaseTrafo>(GetMatrix(), type));
  if (splitCurves_) list->Append(splitCurves_);
  list->Append(BVNew<BVSetDimTypeTrafo>(GetDstDim(0), GetDstType(0)));
  return list;
}

void BVInkSplitTrafo::AppendTrafos(BVTrafoList* list) {
  if (!list) BVRaise(BVError::ArgErr, kSource, __LINE__);
  // The blending modes look at several channels at once, which a chain of matrix and curves cannot
  // express, so the transform goes in as a whole.
  if (GetSplitMode() != kPlain) {
    list->Append(this, false);
    return;
  }
  const BVPtr<BVTrafoList> plain = NewPlainList();
  for (i32 i = 0; i < plain->GetCount(); ++i) {
    list->Append(plain->GetTrafo(i), false);
    if (i == 0 && inputCurves_) list->Append(inputCurves_);
  }
}

void BVInkSplitTrafo::CalcLinearization(BVTrafo* data, const BVVector& inkLimits) {
  // Null data thus serves to remove the input curves.
  inputCurves_ = nullptr;
  if (!data) return;
  const BVPtr<BVTrafoList> list = NewPlainList();
  list->Append(data, false);
  BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>();
  BVCalcInkLimitColorLinearization(list.Get(), inkLimits, 0).Calc(curves.Get());
  SmoothLinearization(curves.Get(), 0.5);
  inputCurves_ = curves;
}

// Light inks drop out, because SetSplitPair clears their rows in darkOnly_ and their own columns
// there have nothing left.
BVArray<i32> BVInkSplitTrafo::GetSourceChannels() const {
  BVArray<i32> sources;
  for (i32 i = 0; i < darkOnly_.GetCols(); ++i) {
    if (darkOnly_.GetColumn(i).GetMax() > 0) sources.Add(i);
  }
  return sources;
}

BVArray<i32> BVInkSplitTrafo::GetSplitOutputs(i32 source) const {
  const BVMatrix matrix = GetMatrix();
  BVArray<i32> outputs;
  for (i32 row = 0; source < matrix.GetCols() && row < matrix.GetRows(); ++row) {
    if (matrix.Get(row, source) > 0) outputs.Add(row);
  }
  return outputs;
}

bool BVInkSplitTrafo::IsSplitChannel(i32 channel) const {
  for (i32 source = 0; source < GetSrcDim(); ++source) {
    const BVArray<i32> outputs = GetSplitOutputs(source);
    if (outputs.GetCount() > 1 && outputs.Find(channel) >= 0) return true;
  }
  return false;
}

void BVInkSplitTrafo::ReorderPrimaries(BVTrafo* device) {
  if (!device) return;
  const BVPtr<BVTrafoList> list = NewPlainList();
  // With the device behind the split, FindPressInks sees the sources as inks, so its channel
  // numbers are columns of the matrix.
  list->Append(device, false);
  BVArray<i32> order = GetSourceChannels();
  const BVPressInks process = FindPressInks(list.Get());
  const BVArray<i32> four = process.GetFour();
  for (i32 i = 0; i < four.GetCount(); ++i) {
    const i32 place = four.GetAt(i) < 0 ? -1 : order.Find(four.GetAt(i));
    if (place >= 0 && place != i) std::swap(order[i], order[place]);
  }
  const i32 sources = darkOnly_.GetCols();
  BVMatrix permutation(sources, sources);
  // New source i takes the old column order[i]: an order of 1, 0, 2 swaps the first two. Columns
  // not in the order are lost, and empty ones are left at the end for TrimSources.
  for (i32 i = 0; i < order.GetCount(); ++i) permutation.At(order.GetAt(i), i) = 1;
  const u32 type = darkOnly_.GetType();
  BVMatrix matrix = Multiply(GetMatrix(), permutation);
  darkOnly_ = Multiply(darkOnly_, permutation);
  matrix.SetType(type);
  darkOnly_.SetType(type);
  SetMatrix(matrix);
}

void BVInkSplitTrafo::TrimSources(i32 count) {
  BVMatrix matrix = GetMatrix();
  if (count == matrix.GetCols()) return;
  if (count < 1) {
    count = matrix.GetCols();
    while (count > 0 && matrix.GetColumn(count - 1).GetMaxAbs() == 0) --count;
  }
  matrix.Resize(matrix.GetRows(), count);
  // Both matrices are cut alike, as Apply multiplies the same input with each.
  darkOnly_.Resize(darkOnly_.GetRows(), count);
  SetMatrix(matrix);
  SetSrcType(BVColors::GetDeviceColorType(count));
}

BVVector BVInkSplitTrafo::Apply(const BVVector& in) {
  const BVVector x = inputCurves_ ? inputCurves_->Apply(in) : in;
  BVVector out = GetMatrix() * x;
  if (splitCurves_) out = splitCurves_->Apply(out);
  switch (GetSplitMode()) {
    case kPlain:
      return out;
    case kBlendByTotal: {
      // Nothing changes up to a total of 125, half is blended at 162.5, and from 200 on just the
      // dark inks of the pairs are left. They come straight from darkOnly_, without the split
      // curves.
      const double part = SmoothStep(GetPart(x.GetSum(), 125, 200));
      return part > 0 ? out * (1 - part) + darkOnly_ * x * part : out;
    }
    case kBlendByOthers:
    case kBlendByLargestOther: {
      const BVVector dark = darkOnly_ * x;
      for (i32 source = 0; source < in.GetDim(); ++source) {
        const BVArray<i32> outputs = GetSplitOutputs(source);
        if (!(x[source] > 0) || outputs.GetCount() < 2) continue;
        BVVector others = x;
        others[source] = 0;
        const double ink =
            GetSplitMode() == kBlendByOthers ? others.GetSum() - 100 : others.GetMax() - 50;
        if (ink <= 0) continue;
        // The second ink of a pair changes over more steeply than the first.
        double part = std::min(0.02 * ink, 1.0);
        for (const i32 output : outputs) {
          // Smoothed anew for each output in channel order: 15 beyond the threshold gives 0.3, so
          // the first ink gets 0.216 and the second about 0.12.
          part = SmoothStep(part);
          out[output] = part * dark[output] + (1 - part) * out[output];
        }
      }
      return out;
    }
    default:
      BVRaise(BVError::ArgErr, kSource, __LINE__);
  }
}
