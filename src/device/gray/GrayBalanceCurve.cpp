/*
 * Computes how light and how tinted a gray or a black should be at a tone, for two families of
 * formulas. CalcGrayAim and CalcBlackAim hold the common path: they convert solid and paper to
 * XYZ, ask the virtual luminance methods for Y and build a colour from it. For grays CalcAimColor
 * adds the tint, and the shadows then blend towards the solid. The helpers at the top work in
 * percent and in Y, and the classes differ mainly in the constants they pass to them.
 */
#include "device/gray/GrayBalanceCurve.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "color/cie/CIETrafo.h"
#include "color/curve/CurveLinearization.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

double CalcG7Luminance(double tone, double solid, double paper, double light, double dark,
                       double scale) {
  // The tone serves as an angle in radians, from 0 to 1. Both bends vanish at either end, so tone
  // 0 gives paper and tone 100 the solid. In between, the gray constants bend tone 50 to about
  // 74.3, which makes a Y of about 24.8 between paper 88 and solid 3.
  const double x = 0.01 * tone;
  const double lightBend = (1 - std::pow(0.1, std::sin(x))) / 0.8559448 - x;
  const double darkBend = (0.1 - std::pow(0.1, std::cos(x))) / -0.1882025 - x;
  const double bent = tone + scale * (light * lightBend - dark * darkBend);
  return paper - 0.01 * bent * (paper - solid);
}

// The tint of the paper fades with the tones.
BVVector FadePaper(double luminance, double tone, const BVVector& paper) {
  // Only the lightness comes from the luminance. At tone 25 three quarters of the paper's a and b
  // are left, at 100 none.
  BVVector aim = ConvertColor(kColorLab, paper);
  aim[0] = Y2LStar(luminance);
  aim[1] *= 1 - 0.01 * tone;
  aim[2] *= 1 - 0.01 * tone;
  return aim;
}

// Ink that covers `covered` percent leaves that much of the paper's light, but shadows end at the
// solid.
double CalcTR015Luminance(double covered, double solid, double paper, double density) {
  // Below the shadow limit a growing part is subtracted, which is 0 at the limit, so the branches
  // meet without a jump. At 100 percent covered the depth is 1 and the result is the solid. With
  // solid 3 and paper 100 the limit is about 0.499.
  const double darkest = solid / paper;
  const double light = 1 - 0.01 * density * covered;
  const double shadow = std::pow(0.3 * std::cbrt(darkest) + 0.7, 3);
  if (light > shadow) return light * paper;
  const double depth = (shadow - light) / (shadow - 1 + density);
  return paper * (light - std::pow(depth, 1 + 0.5 * (1 - darkest)) * (1 - darkest - density));
}

double CalcPolynomial(double x, double a, double b, double c, double d) {
  return x * (a + x * (b + x * (c + x * d)));
}

// Cyan, and the magenta and yellow that go with it.
constexpr double kG7Grays[][2] = {
    {0, 0},        {1.96, 1.38},  {3.92, 2.77},  {5.88, 4.15},   {7.84, 5.61},
    {10.2, 7.41},  {14.9, 11},    {20, 14.9},    {25.1, 18.8},   {30.2, 22.91},
    {34.9, 26.78}, {40, 30.98},   {45.1, 35.48}, {49.8, 39.89},  {54.9, 44.71},
    {60, 49.8},    {65.1, 54.9},  {69.8, 60.16}, {74.9, 66.07},  {80, 71.77},
    {85.1, 78.06}, {89.8, 84.61}, {94.9, 92.2},  {98.04, 96.86}, {100, 100}};

// The curve works on 0 to 1, hence the factor 0.01 here and its reverse in CalcGrayRatio.
BVCurveLinearization MakeG7Ratio() {
  constexpr i32 kCount = std::size(kG7Grays);
  BVVector cyan(kCount), others(kCount);
  for (i32 i = 0; i < kCount; ++i) {
    cyan[i] = 0.01 * kG7Grays[i][0];
    others[i] = 0.01 * kG7Grays[i][1];
  }
  BVCurveLinearization curve;
  curve.SetFromPoints(cyan, others, BVCurveLinearization::kSmooth, 256);
  return curve;
}

}  // namespace

BVVector BVGrayBalanceCurve::CalcGrayDeviceColor(double cyan) const {
  const double others = CalcGrayRatio(cyan);
  return BVVector(3, kColorCMY, cyan, others, others);
}

double BVGrayBalanceCurve::CalcDensity(double luminance, double reference) const {
  constexpr double kHighestDensity = 4;
  // The limit is where the logarithm itself reaches 4, so the density is continuous there, and
  // zero or negative luminance cannot reach the logarithm.
  return luminance > 0.0001 * reference ? std::log10(reference / luminance) : kHighestDensity;
}

BVVector BVGrayBalanceCurve::CalcGrayAim(double tone, const BVVector& solid, const BVVector& paper,
                                         double blendStart) const {
  const BVVector solidXYZ = ConvertColor(kColorXYZ, solid),
                 paperXYZ = ConvertColor(kColorXYZ, paper);
  const double luminance = CalcGrayLuminance(tone, solidXYZ[1], paperXYZ[1]);
  // CalcAimColor may answer in Lab or XYZ, depending on the class; the conversion evens that out.
  BVVector aim = ConvertColor(kColorLab, CalcAimColor(luminance, tone, solidXYZ, paperXYZ));
  // Capping the start at 95 keeps the divisor below at 5 or more. From the default of 75, tone
  // 87.5 gets half of the way to the solid's tint; lightness is not blended.
  const double start = blendStart > 0 ? std::min(blendStart, 95.0) : 75;
  if (tone > start) {
    const BVVector end = ConvertColor(kColorLab, solid);
    const double share = (tone - start) / (100 - start);
    aim[1] += (end[1] - aim[1]) * share;
    aim[2] += (end[2] - aim[2]) * share;
  }
  return aim;
}

BVVector BVGrayBalanceCurve::CalcBlackAim(double tone, const BVVector& solid,
                                          const BVVector& paper) const {
  const BVVector from = ConvertColor(kColorXYZ, solid), to = ConvertColor(kColorXYZ, paper);
  const double range = to[1] - from[1];
  // Solid and paper of equal Y leave nothing to interpolate and would divide by zero.
  if (range == 0) return from;
  return from + (to - from) * ((CalcBlackLuminance(tone, from[1], to[1]) - from[1]) / range);
}

double BVG7Curve::CalcGrayLuminance(double tone, double solid, double paper) const {
  return CalcG7Luminance(tone, solid, paper, 2.744, 0.594, 25.2);
}

double BVG7Curve::CalcBlackLuminance(double tone, double solid, double paper) const {
  return CalcG7Luminance(tone, solid, paper, 2.2295, 1.0395, 20.1);
}

double BVG7Curve::CalcGrayRatio(double cyan) const {
  // Built at the first call and shared afterwards; C++ makes this initialization safe between
  // threads.
  static const BVCurveLinearization ratio = MakeG7Ratio();
  return 100 * ratio.Apply(0.01 * cyan);
}

BVVector BVG7Curve::CalcAimColor(double luminance, double tone, const BVVector&,
                                 const BVVector& paper) const {
  return FadePaper(luminance, tone, paper);
}

double BVTR015Curve::CalcGrayLuminance(double tone, double solid, double paper) const {
  // The coefficients add up to 100 percent covered at tone 100, so the gray ends at the solid.
  const double covered = CalcPolynomial(tone, 2.31587, -0.0221633, 0.000132926, -4.288e-7);
  return CalcTR015Luminance(covered, solid, paper, 0.956649);
}

double BVTR015Curve::CalcBlackLuminance(double tone, double solid, double paper) const {
  const double covered = CalcPolynomial(tone, 1.967175, -0.0152545, 9.1347e-5, -3.552e-7);
  return CalcTR015Luminance(covered, solid, paper, 0.978223);
}

double BVTR015Curve::CalcGrayRatio(double cyan) const {
  // For cyan 50 this is 50 * (0.747 - 0.0205 + 0.0735) = 40.
  return CalcPolynomial(cyan, 0.747, -0.00041, 2.94e-5, 0);
}

BVVector BVTR015Curve::CalcAimColor(double luminance, double, const BVVector& solid,
                                    const BVVector& paper) const {
  const BVVector white = BVColors::GetD50White(), dark = ConvertColor(kColorXYZ, solid),
                 light = ConvertColor(kColorXYZ, paper);
  BVVector aim = white * (0.01 * luminance);
  // Y stays as asked; X and Z are shifted in proportion to their distance from the solid. At the
  // luminance of the paper the shift is the whole difference between paper and neutral, so the
  // paper's own tint comes out.
  for (const i32 i : {0, 2}) {
    const double neutral = white[i] * 0.01 * light[1];
    const double range = neutral - dark[i];
    if (range != 0) aim[i] += (light[i] - neutral) / range * (aim[i] - dark[i]);
  }
  return aim;
}

BVVector BVTR015LegacyCurve::CalcAimColor(double luminance, double tone, const BVVector&,
                                          const BVVector& paper) const {
  return FadePaper(luminance, tone, paper);
}
