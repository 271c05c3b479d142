/*
 * Checks both corrections and the merging of two transforms. Expected values come from the
 * formulas, or from going there and back where conversions allow only approximate results;
 * tolerances are wider where a conversion or a search is involved.
 */
#include "color/space/ColorCorrection.h"

#include <cmath>
#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "color/cie/LcsConversion.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/MergeColorTrafo.h"

namespace {

BVVector Lab(double l, double a = 0, double b = 0) {
  return BVVector(3, kColorLab, l, a, b);
}

TEST(ColorCorrection, ScalesChromaAndShiftsLightness) {
  // What is still lacking from full strength at the chroma range in modes 1 and 2. Chroma 150 is
  // capped at the range of 100, so it lacks the same share. The last three rows hold the lightness
  // rules: no chroma, no shift; at 50 the shift is largest; at 100 there is none.
  const double full = std::exp(-2.0);
  const struct {
    u32 mode;
    double factor, shift;
    BVVector color, result;
  } kCases[] = {
      {0, 1, 0, Lab(40, 20, -30), Lab(40, 20, -30)},
      {0, 1.2, 0, Lab(40, 20, -30), Lab(40, 24, -36)},
      {1, 1.2, 0, Lab(40, 0, 100), Lab(40, 0, 100 + 20 * (1 - full))},
      {2, 1.2, 0, Lab(40, 0, 150), Lab(40, 0, 150 + 30 * (1 - full))},
      {3, 1.2, 0, Lab(40, -100, 0), Lab(40, -110, 0)},
      {3, 1.2, 0.2, Lab(70), Lab(70)},
      {0, 1, 0.2, Lab(50, 30, 40), Lab(55, 30, 40)},
      {0, 1, 0.2, Lab(100, 30, 40), Lab(100, 30, 40)},
  };
  for (const auto& [mode, factor, shift, color, result] : kCases) {
    BVColorCorrection correction;
    correction.SetMode(mode, false);
    correction.SetChromaFactor(factor);
    correction.SetLightnessShift(shift);
    EXPECT_LT(MaxDistance(correction.Apply(color), result), 1e-9) << mode << " " << factor;
  }
}

TEST(ColorCorrection, WorksInEveryColorSpaceWithHues) {
  const BVVector color = Lab(50, 20, 30);
  for (const u32 space : {kColorLab, kColorLCh, kColorLuv, kColorLChuv, kColorJab, kColorJCh,
                          kColorLcs, kColorRGB, kColorHSV, kColorHLS}) {
    BVColorCorrection correction;
    correction.SetColorSpace(space);
    const BVVector same = correction.Apply(color);
    EXPECT_EQ(same.GetType(), space);
    EXPECT_LT(MaxDistance(ConvertColor(kColorLab, same), color), 0.01) << space;
    // By hue: nothing for reds at 0 and 360, all for the others.
    correction.SetChromaFactors(BVVector::Of(1, 0, 1));
    const BVVector gray =
        correction.Apply(ConvertColor(kColorLab, BVVector(3, kColorRGB, 0, 255, 255)));
    const BVVector lab = ConvertColor(kColorLab, gray);
    EXPECT_LT(std::hypot(lab[1], lab[2]), 20) << space;
  }
  BVColorCorrection correction;
  EXPECT_ERROR(BVError::WrongDataType, correction.SetColorSpace(kColorXYZ));
  // Setting a mode is unchecked; the error comes when the factor is computed.
  correction.SetMode(4, false);
  EXPECT_ERROR(BVError::ArgErr, correction.Apply(color));
}

// The model without its bent hues: strong colours would change theirs as they fade.
TEST(ColorCorrection, ScalesThePlainPerceptualModel) {
  const BVVector white = BVColors::GetD50White();
  const auto getPlain = [&](const BVVector& color) {
    return XYZ2LcsBase(ConvertColor(kColorXYZ, color), white);
  };
  BVColorCorrection correction;
  correction.SetColorSpace(kColorLcs);
  correction.SetChromaFactor(0.7);
  const BVVector blue = Lab(30, 70, -110);
  // Compared in the base model, where scaling both channels by 0.7 is exact; the tolerance covers
  // the conversions there and back.
  BVVector expected = getPlain(blue);
  expected[1] *= 0.7;
  expected[2] *= 0.7;
  EXPECT_LT(MaxDistance(getPlain(correction.Apply(blue)), expected), 1e-3);
}

TEST(CurveCorrection, MovesTheGraysAndBack) {
  BVCurveCorrectionTrafo there, back;
  const BVVector offset = Lab(0, 2, -3);
  there.SetCorrection(Lab(0), Lab(100), offset, BVCurveCorrectionTrafo::kForward);
  back.SetCorrection(Lab(0), Lab(100), offset, BVCurveCorrectionTrafo::kInverse);
  EXPECT_LT(MaxDistance(there.Apply(Lab(50)), Lab(50, 2, -3)), 1e-9);
  // The ends have part 0, -5 and 120 lie beyond them, and chroma 40 is outside the radius of about
  // 24.4, which is 4 * 3.6 + 10. Adding 0 times the shift allows an exact comparison.
  for (const BVVector& fixed : {Lab(0), Lab(100), Lab(50, 40, 0), Lab(-5), Lab(120)}) {
    EXPECT_EQ(there.Apply(fixed), fixed);
  }
  for (const double l : {10.0, 35.0, 50.0, 80.0}) {
    const BVVector color = Lab(l, 1, 2);
    // Wider than the error limit of 0.01 at which the inverse search may stop.
    EXPECT_LT(MaxDistance(back.Apply(there.Apply(color)), color), 0.02) << l;
  }
  // A line without length and a zero offset make the radius 0, which must not lead to a division.
  there.SetCorrection(Lab(50), Lab(50), Lab(0), 0);
  EXPECT_EQ(there.Apply(Lab(50)), Lab(50));
}

TEST(MergeColorTrafo, BlendsInItsType) {
  const BVPtr<BVTrafo> xyz = BVNew<BVDefaultColorTrafo>(kColorLab, kColorXYZ);
  const BVPtr<BVColorCorrection> gray = BVNew<BVColorCorrection>();
  gray->SetChromaFactor(0);
  // The first result is XYZ and has to become Lab before mixing. The second is neutral, so 0.3 *
  // 50 leaves 15 and 0.3 * -10 leaves -3, while lightness stays 60.
  BVMergeColorTrafo merge(xyz.Get(), gray.Get(), false, 0.3, 0.7, kColorLab);
  EXPECT_EQ(merge.GetDstType(0), kColorLab);
  EXPECT_LT(MaxDistance(merge.Apply(Lab(60, 50, -10)), Lab(60, 15, -3)), 1e-6);
  merge.SetFirstTrafo(nullptr, false);
  // Without a first transform its share is missing: 0.7 * 60 = 42.
  EXPECT_LT(MaxDistance(merge.Apply(Lab(60, 50, -10)), Lab(42)), 1e-6);
}

}  // namespace
