/*
 * Measures how far two colours are apart by the method chosen in BVColorDifference. The method's
 * row in kMethods names the type its formula needs; CalcDeltaVector converts both colours to it
 * and CalcFormula writes one to four parts, which CalcNorm turns into a single number. Methods
 * without such a type are handled in CalcDeltaVector itself. Most parts carry the sign of a minus
 * b, with hue negative when b is ahead. The matrix forms convert everything first and then go
 * column by column, and FindBestMatchFactor uses the result to search for a mixture.
 */
#include "color/cie/ColorDifference.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "color/cie/CIEFormulas.h"
#include "color/cie/Spectra.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

constexpr char kSource[] = "BVColorDifference";

// The method number is the index, so it has to be checked before a row is read. A workingType of 0
// leaves the choice to the caller, and a formulaType of 0 means that the colours are not converted
// for CalcFormula.
constexpr struct {
  const char *name, *shortName;
  u32 workingType, formulaType;
} kMethods[] = {
#define BV_DELTA_METHOD(constant, name, shortName, workingType, formulaType) \
  {name, shortName, workingType, formulaType},
    BV_DELTA_METHODS(BV_DELTA_METHOD)
#undef BV_DELTA_METHOD
};

double Square(double x) {
  return x * x;
}
double CalcChroma(const double* color) {
  return std::sqrt(color[1] * color[1] + color[2] * color[2]);
}
// Whether the hue of b is ahead of that of a.
bool IsHueAhead(const double* a, const double* b) {
  // This is the sign of the cross product, so no angle has to be wrapped at 360 degrees. From (10,
  // 0) to (0, 10) it compares 100 > 0 and answers true. If either colour is gray, both sides are 0
  // and the answer is false.
  return b[2] * a[1] > a[2] * b[1];
}
// What is left of the distance in the plane of chroma and hue without the part that is chroma.
double CalcHuePart(const double* a, const double* b, double chromaPart) {
  // For equal hues the difference is zero and rounding can push it slightly below; without the
  // absolute value the root would then be NaN.
  return std::sqrt(std::abs(Square(a[1] - b[1]) + Square(a[2] - b[2]) - chromaPart * chromaPart));
}

// The three parts together are as long as the plain distance of the colours. `delta` must not
// share memory with a or b, which are still read after the first parts are written.
void CalcLCh(const double* a, const double* b, double* delta) {
  const double chroma = CalcChroma(a) - CalcChroma(b);
  const double hue = CalcHuePart(a, b, chroma);
  delta[0] = a[0] - b[0];
  delta[1] = chroma;
  delta[2] = IsHueAhead(a, b) ? -hue : hue;
}

// With the geometric mean of both chromas, so that the order of the colours does not matter.
void CalcE94(const double* a, const double* b, double* delta) {
  // Chromas of 20 and 80 have the mean 40, which divides chroma by 2.8 and hue by 1.6. If one
  // colour is gray the mean is 0 and nothing is weighted.
  const double chroma = std::sqrt(CalcChroma(a) * CalcChroma(b));
  CalcLCh(a, b, delta);
  delta[1] /= 1 + 0.045 * chroma;
  delta[2] /= 1 + 0.015 * chroma;
}

// The dyes of Kuehni's correction see a part of Z as less X.
void CalcE94Kuehni(const double* a, const double* b, double* delta) {
  // Works on XYZ, not on Lab. The white goes through the same correction as the colours, otherwise
  // neutral colours would no longer have a and b of zero.
  const auto correct = [](const double* xyz, double* result) {
    result[0] = 1.06 * xyz[0] - 0.1 * xyz[2];
    result[1] = xyz[1];
    result[2] = xyz[2];
  };
  static const BVVector d50 = BVColors::GetD50White();
  double white[3], first[3], second[3];
  correct(d50.GetData(), white);
  correct(a, first);
  correct(b, second);
  XYZ2Lab(first, white, first);
  XYZ2Lab(second, white, second);
  CalcE94(first, second, delta);
}

// The share of the highest chromas, where the formula of 2000 turns blue.
double CalcHighChroma(double chroma) {
  // Rises from 0 for gray through 0.707 at chroma 25 to 0.996 at chroma 50. The constant in the
  // divisor also keeps gray from dividing by zero.
  const double power = std::pow(chroma, 7);
  return std::sqrt(power / (power + 6103515625.0));  // 25 to the power 7
}

// The published formula gives a number. Its direction is that of the three weighted parts, and the
// rotation term makes the vector longer or shorter.
void CalcE2000(const double* a, const double* b, double* delta) {
  constexpr double kPi = std::numbers::pi;
  // Widens the a axis alone, by half for grays and hardly at all for strong colours, so chroma and
  // hue have to be computed anew from a1 and a2.
  const double stretch = 1 + 0.5 * (1 - CalcHighChroma((CalcChroma(a) + CalcChroma(b)) / 2));
  const double a1 = a[1] * stretch, a2 = b[1] * stretch;
  const double c1 = std::sqrt(a1 * a1 + a[2] * a[2]), c2 = std::sqrt(a2 * a2 + b[2] * b[2]);
  double h1 = std::atan2(a[2], a1), h2 = std::atan2(b[2], a2);
  if (h1 < 0) h1 += 2 * kPi;
  if (h2 < 0) h2 += 2 * kPi;
  double hue = (h1 + h2) / 2, turn = h2 - h1;
  // The mean and the turn must follow the shorter way round. Hues of 350 and 30 degrees first give
  // a mean of 190 and a turn of -320, which become 10 and 40.
  if (std::abs(turn) > kPi) {
    hue += h1 + h2 < 2 * kPi ? kPi : -kPi;
    turn += turn > 0 ? -2 * kPi : 2 * kPi;
  }
  const double lightness = Square((a[0] + b[0]) / 2 - 50), chroma = (c1 + c2) / 2;
  const double t = 1 - 0.17 * std::cos(hue - 30 * kDegree) + 0.24 * std::cos(2 * hue) +
                   0.32 * std::cos(3 * hue + 6 * kDegree) - 0.20 * std::cos(4 * hue - 63 * kDegree);
  delta[0] = (a[0] - b[0]) / (1 + 0.015 * lightness / std::sqrt(20 + lightness));
  delta[1] = (c1 - c2) / (1 + 0.045 * chroma);
  // The minus makes hue negative when b is ahead, as in CalcLCh. If one colour is gray the root is
  // 0, so the arbitrary hue that atan2 gives it has no effect here or in the rotation term.
  delta[2] = -2 * std::sqrt(c1 * c2) * std::sin(turn / 2) / (1 + 0.015 * chroma * t);
  // Never positive, and strongest for high chromas with a mean hue near 275 degrees.
  const double rotation = -2 * CalcHighChroma(chroma) *
                          std::sin(60 * kDegree * std::exp(-Square((hue / kDegree - 275) / 25)));
  const double square = Square(delta[0]) + Square(delta[1]) + Square(delta[2]);
  // Equal colours have three zero parts already, and the division below would make them NaN.
  if (square <= 0) return;
  const double factor = std::sqrt(std::abs((square + rotation * delta[1] * delta[2]) / square));
  for (i32 i = 0; i < 3; ++i) delta[i] *= factor;
}

// The weights come from a alone, so a is the standard and swapping the colours changes the result.
// The hue limits and offsets are in degrees.
void CalcCMC(const double* a, const double* b, double lightnessWeight, double* delta) {
  const double chroma = CalcChroma(a), power = Square(chroma * chroma);
  const double f = std::sqrt(power / (power + 1900)), hue = CalcHue(a[1], a[2]);
  const double t = hue >= 164 && hue <= 345 ? 0.56 + std::abs(0.2 * std::cos((hue + 168) * kDegree))
                                            : 0.36 + std::abs(0.4 * std::cos((hue + 35) * kDegree));
  // The curve reaches 0.511 at lightness 16, so the change to the fixed value makes no jump.
  const double sl = a[0] < 16 ? 0.511 : 0.040975 * a[0] / (1 + 0.01765 * a[0]);
  const double sc = 0.0638 * chroma / (1 + 0.0131 * chroma) + 0.638;
  CalcLCh(a, b, delta);
  delta[0] /= lightnessWeight * sl;
  delta[1] /= sc;
  delta[2] /= sc * (f * t + 1 - f);
}

// Magnitudes of the difference in chroma and in hue. Together they are as long as the distance in
// the plane, with the hue measured at the smaller chroma.
void SplitChromaAndHue(const double* a, const double* b, double& chromaPart, double& huePart) {
  const double c1 = CalcChroma(a), c2 = CalcChroma(b);
  chromaPart = std::abs(c1 - c2);
  // Without two different chromas above zero there is nothing to shrink to a common one. For a
  // gray colour the whole distance is chroma and the hue part comes out as zero.
  if (c1 == 0 || c2 == 0 || c1 == c2) {
    huePart = CalcHuePart(a, b, chromaPart);
    return;
  }
  // Shrinks the stronger colour to the chroma of the weaker. For (20, 0) and (0, 10) the chroma
  // part is 10 and the squared arc 200; scaling by the root of 500/300 gives 12.9 and 18.3, whose
  // squares add up to the squared distance of 500.
  const double r1 = c1 > c2 ? c2 / c1 : 1, r2 = c2 > c1 ? c1 / c2 : 1;
  const double arc = Square(r1 * a[1] - r2 * b[1]) + Square(r1 * a[2] - r2 * b[2]);
  const double sum = arc + chromaPart * chromaPart;
  const double scale = sum == 0 ? 0 : std::sqrt((Square(a[1] - b[1]) + Square(a[2] - b[2])) / sum);
  chromaPart *= scale;
  huePart = scale * std::sqrt(arc);
}

// Magnitudes become differences from a to b.
void SetSigns(const double* a, const double* b, double* delta) {
  // The parts must come in as magnitudes, since one that is already negative would be turned back.
  // Afterwards they are negative where a has the smaller value or the hue behind, like those of
  // CalcLCh.
  if (a[0] < b[0]) delta[0] = -delta[0];
  if (CalcChroma(a) < CalcChroma(b)) delta[1] = -delta[1];
  if (IsHueAhead(a, b)) delta[2] = -delta[2];
}

// Both gamut formulas measure chroma, hue and signs on these weighted axes, so both colours must
// pass through here first.
void WeightChromaAxes(const double* lcs, double* result) {
  result[0] = lcs[0];
  result[1] = 1.3 * lcs[1];
  result[2] = 0.95 * lcs[2];
}

// Colours that must be moved into a gamut may lose chroma more easily than lightness or hue.
void CalcOutOfGamut(const double* first, const double* second, double* delta) {
  double a[3], b[3];
  WeightChromaAxes(first, a);
  WeightChromaAxes(second, b);
  const double c1 = CalcChroma(a), c2 = CalcChroma(b), chroma = std::abs(c1 - c2);
  double middle = (a[0] + b[0]) / 2;
  delta[0] = std::abs(a[0] - b[0]);
  if (c1 != c2) {
    const double* const more = c1 > c2 ? a : b;
    const double* const less = c1 > c2 ? b : a;
    const double high = std::max(c1, c2), low = std::min(c1, c2);
    // Moves from the lightness of the stronger colour towards 50, by half the way at most. With
    // chromas 80 and 20 and lightness 90 the step is 0.75 * 0.5 * 40 = 15, which leads to 75.
    middle = more[0] - (1 - low / high) * std::min(0.5, high / 100) * (more[0] - 50);
    // A weaker colour that lies at `middle` costs least: for 90 against 75 this gives 0.4 * (0 -
    // 15) + 0.6 * 15 = 3. The result stays between 0.2 and 1 times the plain difference, so it is
    // still a magnitude for SetSigns.
    delta[0] = 0.4 * (std::abs(middle - less[0]) - std::abs(middle - more[0])) + 0.6 * delta[0];
  }
  const double mean = std::sqrt(c1 * c2), dark = std::max(0.2, middle / 100);
  double factor = 1 / (1 + mean / 100);
  if (mean > 30) {
    factor *= dark;
  } else if (mean > 10) {
    // Blends the darkness weight in smoothly between mean chromas of 10 and 30, so that neither
    // limit causes a jump. At 20 half of it counts: with `dark` at 0.4 the factor is multiplied by
    // 0.7.
    const double t = (mean - 10) / 20, part = t * t * (3 - 2 * t);
    factor *= dark * part + 1 - part;
  }
  // Small differences count almost fully, large ones approach `factor` times their size. With a
  // factor of 0.5 a difference of 8 becomes 8 * 6 / 10 = 4.8.
  delta[1] = chroma * (factor * chroma + 2) / (chroma + 2);
  delta[2] = CalcHuePart(a, b, chroma);
  SetSigns(a, b, delta);
}

// How CalcWeightedLcs reduces differences in chroma. Those well below `offset` keep nearly their
// full size. The weight falls from `highest` for grays to `lowest` for strong colours, `part` is
// the share of it that darkness cannot reduce, and `exponent` is negative so that darkness lowers
// the rest.
struct GamutWeights {
  double offset, lowest, highest, part, exponent;
};
constexpr GamutWeights kPerceptualWeights = {2, 0.25, 0.65, 0, -0.0003};
constexpr GamutWeights kSaturationWeights = {6, 0.5, 1.0, 0.25, -0.0004};

void CalcWeightedLcs(const double* first, const double* second, const GamutWeights& weights,
                     double* delta) {
  double a[3], b[3];
  WeightChromaAxes(first, a);
  WeightChromaAxes(second, b);
  const double c1 = CalcChroma(a), c2 = CalcChroma(b), low = std::min(c1, c2);
  // The stronger colour dominates the mean lightness: chromas of 3 and 0 weigh 10 to 1. The added
  // ones keep two grays from dividing by zero and give them the plain mean.
  const double middle = ((c2 * c2 + 1) * b[0] + (c1 * c1 + 1) * a[0]) / (c1 * c1 + c2 * c2 + 2);
  const double gray =
      std::exp(-0.0005 * low * low) * (weights.highest - weights.lowest) + weights.lowest;
  const double dark =
      std::exp(std::min(1.0, (low + middle) / 100) * Square(100 - middle) * weights.exponent);
  double chroma;
  // The hue part goes straight into the result without a weight; only chroma is reduced below.
  SplitChromaAndHue(a, b, chroma, delta[2]);
  delta[0] = std::abs(a[0] - b[0]);
  delta[1] = chroma *
             ((dark * (1 - weights.part) + weights.part) * gray * chroma + weights.offset) /
             (chroma + weights.offset);
  SetSigns(a, b, delta);
}

void CalcSpot(const double* a, const double* b, double* delta) {
  double plain[3];
  CalcE2000(a, b, delta);
  CalcLCh(a, b, plain);
  for (i32 i = 0; i < 2; ++i) {
    // Large differences shrink a lot in the formula of 2000. Here lightness and chroma keep at
    // least 40 percent of their plain size, so a chroma difference of 10 counts as 4 or more. Hue
    // is left alone.
    const double size = std::max(std::abs(delta[i]), 0.4 * std::abs(plain[i]));
    delta[i] = delta[i] < 0 ? -size : size;
  }
}

// The difference of two colours of the type that the formula works on, in up to four numbers;
// answers their count.
i32 CalcFormula(i32 method, const double* a, const double* b, double* delta) {
  // `delta` needs room for four numbers, which the density method fills. Entries beyond the
  // returned count may hold leftovers and are not part of the result.
  const auto subtract = [&] {
    for (i32 i = 0; i < 3; ++i) delta[i] = a[i] - b[i];
  };
  switch (method) {
    case kDeltaE76:
    case kDeltaLuv:
    case kDeltaJab:
    case kDeltaXYZ:
    case kDeltaLcs:
    case kDeltaRGB:
      subtract();
      return 3;
    case kDeltaLCh:
    case kDeltaJCh:
      CalcLCh(a, b, delta);
      return 3;
    case kDeltaE94:
      CalcE94(a, b, delta);
      return 3;
    case kDeltaE2000:
      CalcE2000(a, b, delta);
      return 3;
    case kDeltaDIN99:
      // The temporary vectors live until the whole call has ended, so their data pointers stay
      // valid inside CalcLCh.
      CalcLCh(Lab2DIN99(BVVector(3, kColorLab, a)).GetData(),
              Lab2DIN99(BVVector(3, kColorLab, b)).GetData(), delta);
      return 3;
    case kDeltaDIN99d: {
      const BVVector white = BVColors::GetD50White();
      CalcLCh(XYZ2DIN99d(BVVector(3, kColorXYZ, a), white).GetData(),
              XYZ2DIN99d(BVVector(3, kColorXYZ, b), white).GetData(), delta);
      return 3;
    }
    case kDeltaE94Kuehni:
      CalcE94Kuehni(a, b, delta);
      return 3;
    case kDeltaAB:
      delta[0] = a[1] - b[1];
      delta[1] = a[2] - b[2];
      return 2;
    case kDeltaLC:
      CalcLCh(a, b, delta);
      return 2;
    case kDeltaLH:
      CalcLCh(a, b, delta);
      delta[1] = delta[2];
      return 2;
    case kDeltaL:
      delta[0] = a[0] - b[0];
      return 1;
    case kDeltaC:
      delta[0] = CalcChroma(a) - CalcChroma(b);
      return 1;
    case kDeltaH:
      CalcLCh(a, b, delta);
      delta[0] = delta[2];
      return 1;
    case kDeltaLcsh:
      SplitChromaAndHue(a, b, delta[1], delta[2]);
      delta[0] = std::abs(a[0] - b[0]);
      SetSigns(a, b, delta);
      return 3;
    case kDeltaOutOfGamut:
      CalcOutOfGamut(a, b, delta);
      return 3;
    case kDeltaPerceptual:
    case kDeltaColorimetric:
      CalcWeightedLcs(a, b, kPerceptualWeights, delta);
      return 3;
    case kDeltaSaturation:
      CalcWeightedLcs(a, b, kSaturationWeights, delta);
      return 3;
    case kDeltaDensity:
      // Compares the light that gets through, not the densities. A step from 0 to 0.3 weighs about
      // 0.5, the same step from 2 to 2.3 only 0.005.
      for (i32 i = 0; i < 4; ++i) delta[i] = std::pow(10, -a[i]) - std::pow(10, -b[i]);
      return 4;
    case kDeltaCMC11:
      CalcCMC(a, b, 1, delta);
      return 3;
    case kDeltaCMC21:
      CalcCMC(a, b, 2, delta);
      return 3;
    case kDeltaSort:
      subtract();
      // Length plus spread, as a single number that is never negative: differences of 1, 2 and 2
      // give 3 + 1 = 4. The right side is complete before delta[0] is overwritten.
      delta[0] = std::sqrt(Square(delta[0]) + Square(delta[1]) + Square(delta[2])) +
                 std::max({delta[0], delta[1], delta[2]}) -
                 std::min({delta[0], delta[1], delta[2]});
      return 1;
    case kDeltaTest:
      subtract();
      // Must come before the next line, which replaces the delta[0] used in this sum.
      delta[1] += delta[0] + delta[2];
      delta[0] = std::sqrt(Square(a[0] - b[0]) + Square(a[1] - b[1]) + Square(a[2] - b[2]));
      return 2;
    case kDeltaLabWeighted:
      subtract();
      // A difference of 1 keeps its size, larger ones grow and smaller ones shrink: 3 becomes 6
      // and 0.5 becomes 0.375.
      for (i32 i = 1; i < 3; ++i) delta[i] *= 0.5 * (1 + std::abs(delta[i]));
      return 3;
    case kDeltaISO20654: {
      static const BVVector white = BVColors::GetD50White();
      for (i32 i = 0; i < 3; ++i) {
        // For Y this is the difference in L*, where the -16 cancels; X and Z are put on the same
        // scale.
        delta[i] = 116 * (LabCurve(a[i] / white.Get(i)) - LabCurve(b[i] / white.Get(i)));
      }
      return 3;
    }
    // Takes whatever has no case above, so a new method with a formula type is treated as a spot
    // colour until it gets its own case.
    default:  // kDeltaSpot
      CalcSpot(a, b, delta);
      return 3;
  }
}

// Two surfaces that match in daylight and not in lamp light.
BVVector CalcMetamerism(const BVVector& a, const BVVector& b) {
  struct Lights {
    BVDefaultColorTrafo day, lamp;
    Lights() {
      day.SetIlluminant(GetDaylight6500Spectrum());
      lamp.SetIlluminant(GetIlluminantASpectrum());
    }
  };
  static Lights lights;
  // A difference that is the same in both lights cancels, so only what the change of light adds
  // remains.
  return (lights.day.Convert(kColorLab, a) - lights.day.Convert(kColorLab, b)) -
         (lights.lamp.Convert(kColorLab, a) - lights.lamp.Convert(kColorLab, b));
}

BVVector CalcAuto(const BVVector& a, const BVVector& b) {
  // Only the type of a is asked, and b follows it into Lab. Otherwise the colour with fewer
  // channels is converted to the type of the other, or b to that of a if they have equally many,
  // so that the subtraction fits.
  if (BVColors::IsCIEType(a.GetType())) {
    return ConvertColor(kColorLab, a) - ConvertColor(kColorLab, b);
  }
  return a.GetDim() < b.GetDim() ? ConvertColor(b.GetType(), a) - b
                                 : a - ConvertColor(a.GetType(), b);
}

void CheckMethod(i32 method) {
  if (method < 0 || method >= kDeltaMethodCount) BVRaise(BVError::ArgErr, kSource, __LINE__);
}

}  // namespace

// Unlike the calculations, this accepts an unknown method and answers `otherwise` for it.
u32 BVColorDifference::GetWorkingType(u32 otherwise) const {
  const bool isKnown = method_ >= 0 && method_ < kDeltaMethodCount;
  const u32 type = isKnown ? kMethods[method_].workingType : 0;
  return type ? type : otherwise;
}

BVVector BVColorDifference::CalcDeltaVector(const BVVector& a, const BVVector& b) const {
  CheckMethod(method_);
  const u32 type = kMethods[method_].formulaType;
  if (type) {
    const BVVector first = ConvertColor(type, a), second = ConvertColor(type, b);
    const i32 channels = BVColors::GetChannelCount(type);
    // CalcFormula reads through bare pointers and cannot notice a missing channel itself.
    if (std::min(first.GetDim(), second.GetDim()) < channels) {
      BVRaise(BVError::IndexError, kSource, __LINE__);
    }
    double delta[4];
    const i32 count = CalcFormula(method_, first.GetData(), second.GetData(), delta);
    return BVVector(count, 0, delta);
  }
  switch (method_) {
    case kDeltaRaw:
      return a - b;
    case kDeltaSum:
      return BVVector::Of(a.GetSum() - b.GetSum());
    case kDeltaMetamerism:
      return CalcMetamerism(a, b);
    default:
      return CalcAuto(a, b);
  }
}

double BVColorDifference::CalcDelta(const BVVector& a, const BVVector& b) const {
  return CalcNorm(CalcDeltaVector(a, b));
}

double BVColorDifference::CalcNorm(const BVVector& delta) const {
  // For densities the worst channel decides. Otherwise it is the length, so methods with a single
  // number lose their sign here: a lightness difference of -3 becomes 3.
  return method_ == kDeltaDensity ? std::abs(delta.GetMaxAbs()) : delta.Length();
}

BVMatrix BVColorDifference::CalcDeltaVectors(const BVMatrix& a, const BVMatrix& b) const {
  const BVMatrix first = ConvertForFormula(a), second = ConvertForFormula(b);
  BVMatrix result;
  for (i32 i = 0; i < first.GetCols(); ++i) {
    const BVVector delta = CalcDeltaVector(first.GetColumn(i), second.GetColumn(i));
    // The number of rows depends on the method and is known only after the first column. Without
    // columns the result stays empty. `b` needs at least as many columns as `a`.
    if (i == 0) result.Resize(delta.GetDim(), first.GetCols());
    result.SetColumn(i, delta);
  }
  return result;
}

BVVector BVColorDifference::CalcDeltas(const BVMatrix& a, const BVMatrix& b) const {
  const BVMatrix first = ConvertForFormula(a), second = ConvertForFormula(b);
  BVVector result(first.GetCols());
  for (i32 i = 0; i < result.GetDim(); ++i) {
    result[i] = CalcDelta(first.GetColumn(i), second.GetColumn(i));
  }
  return result;
}

// Whole matrices convert faster than their columns.
BVMatrix BVColorDifference::ConvertForFormula(const BVMatrix& colors) const {
  CheckMethod(method_);
  const u32 type = kMethods[method_].formulaType;
  return type && !colors.IsEmpty() ? ConvertColors(type, colors) : colors;
}

const char* BVColorDifference::GetMethodName(i32 method) {
  if (method == kDeltaUndefined) return "Undefined";
  return method < 0 || method >= kDeltaMethodCount ? "Unknown" : kMethods[method].name;
}

const char* BVColorDifference::GetMethodShortName(i32 method) {
  // Numbers outside the table get the short name of method 0, not a text of their own as in
  // GetMethodName.
  return kMethods[method < 0 || method >= kDeltaMethodCount ? 0 : method].shortName;
}

// Tries full names, then short names, a leading number and finally the aliases. Upper and lower
// case matter, and the first match wins.
i32 BVColorDifference::GetMethodFromName(const char* name) {
  if (!name) return kDeltaUndefined;
  for (i32 i = 0; i < kDeltaMethodCount; ++i) {
    if (std::strcmp(name, kMethods[i].name) == 0) return i;
  }
  for (i32 i = 0; i < kDeltaMethodCount; ++i) {
    if (std::strcmp(name, kMethods[i].shortName) == 0) return i;
  }
  i32 number = 0;
  // Stops as soon as the number is too large, so long rows of digits cannot overflow. Text after
  // the digits is ignored.
  for (const char* c = name; *c >= '0' && *c <= '9' && number < kDeltaMethodCount; ++c) {
    number = 10 * number + (*c - '0');
  }
  // Zero also means that there were no digits, so method 0 cannot be chosen by number.
  if (number > 0 && number < kDeltaMethodCount) return number;
  constexpr struct {
    const char* name;
    i32 method;
  } kAliases[] = {{"Auto", kDeltaAuto},
                  {"dE2000", kDeltaE2000},
                  {"CIECAM02", kDeltaJCh},
                  {"Perceptual", kDeltaPerceptual}};
  for (const auto& alias : kAliases) {
    if (std::strcmp(name, alias.name) == 0) return alias.method;
  }
  return kDeltaUndefined;
}

// Tries factors in steps of one percent on both sides of the solid, which itself counts as 1.
// `best` is overwritten during the search and must not be one of the input colours.
double FindBestMatchFactor(const BVVector& target, const BVVector& solid, const BVVector& second,
                           BVVector& best, const BVColorDifference& difference) {
  best = solid;
  double lowest = difference.CalcDelta(target, solid), bestFactor = 1;
  for (const i32 direction : {-1, 1}) {
    for (i32 percent = 100 + direction; percent >= 50 && percent <= 150; percent += direction) {
      const double factor = percent / 100.0;
      const BVVector mixture = MixReflectances(solid, second, factor, 2);
      const double delta = difference.CalcDelta(target, mixture);
      // On a tie the earlier candidate stays, so the solid wins over an equally good mixture.
      if (delta < lowest) {
        lowest = delta;
        bestFactor = factor;
        best = mixture;
      } else if (delta > 2 * lowest) {
        // Gives up this direction once a mixture is more than twice as far off as the best one so
        // far. That best carries over into the second direction, which may therefore end sooner.
        break;
      }
    }
  }
  return bestFactor;
}
