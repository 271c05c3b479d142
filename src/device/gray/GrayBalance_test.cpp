/*
 * Checks the aim curves by their formulas and the calculators by printing on simulated presses.
 * The press tests follow one path: calculate curves, send nominal grays through them, print the
 * result with the press and compare its Lab with the aim or with neutral. Presses with three to
 * seven inks and one driven with RGB go through it. GetLargestTint gives one number for the gray
 * balance of a press, so that the state before and after the curves can be compared.
 */
#include "device/gray/GrayBalance.h"

#include "base/core/Error_test.h"
#include "chart/generate/PatchSetGenerator.h"
#include "chart/model/ColorSet.h"
#include "color/cie/CIETrafo.h"
#include "device/gray/CalcGrayBalanceCurves.h"
#include "device/model/Press_test.h"
#include "math/linear/PointSet.h"

namespace {

TEST(GrayBalanceCurve, RunsFromPaperToSolid) {
  const BVG7Curve g7;
  const BVTR015Curve tr015;
  const BVTR015LegacyCurve legacy;
  // Both colours are slightly off neutral, so the aims at tone 0 and 100 also show whether the
  // tint of paper and solid is reached.
  const BVVector paper(3, kColorXYZ, 84.0, 88, 75), solid(3, kColorXYZ, 3.1, 3, 2.2);
  for (const BVGrayBalanceCurve* curve :
       std::initializer_list<const BVGrayBalanceCurve*>{&g7, &tr015, &legacy}) {
    EXPECT_NEAR(curve->CalcGrayLuminance(0, 3, 88), 88, 1e-4);
    // The end at the solid has a wider tolerance than the one at the paper, because the rounded
    // constants of the formulas meet it only nearly.
    EXPECT_NEAR(curve->CalcGrayLuminance(100, 3, 88), 3, 1e-2);
    EXPECT_NEAR(curve->CalcBlackLuminance(100, 1.5, 88), 1.5, 1e-2);
    EXPECT_NEAR(curve->CalcGrayRatio(0), 0, 1e-6);
    EXPECT_NEAR(curve->CalcGrayRatio(100), 100, 1e-6);
    for (i32 t = 1; t <= 100; ++t) {
      // Grays must darken and the ratio must rise at each whole percent; a flat step fails too.
      EXPECT_LT(curve->CalcGrayLuminance(t, 3, 88), curve->CalcGrayLuminance(t - 1, 3, 88)) << t;
      EXPECT_GT(curve->CalcGrayRatio(t), curve->CalcGrayRatio(t - 1)) << t;
    }
    const BVVector light = ConvertColor(kColorLab, paper), dark = ConvertColor(kColorLab, solid);
    EXPECT_LT(Distance(curve->CalcGrayAim(0, solid, paper, 0), light), 1e-3);
    EXPECT_LT(Distance(curve->CalcGrayAim(100, solid, paper, 0), dark), 0.05);
    EXPECT_LT(Distance(curve->CalcBlackAim(0, solid, paper), paper), 1e-9);
  }
  // The ratios that go with 50 % cyan in both standards, and worked examples of the luminance.
  EXPECT_NEAR(g7.CalcGrayRatio(49.8), 39.89, 0.1);
  EXPECT_NEAR(tr015.CalcGrayRatio(50), 40, 1e-9);
  // Tone 25 covers about 45.95 percent, which leaves 1 - 0.00956649 * 45.95 = 0.5604 of the paper,
  // still on the straight branch. Tone 50 lies beyond the shadow limit and tests the other one.
  EXPECT_NEAR(tr015.CalcGrayLuminance(25, 3, 100), 56.04, 0.01);
  EXPECT_NEAR(tr015.CalcGrayLuminance(50, 3, 100), 28.48, 0.01);
  // No light at all gives the highest density instead of infinity.
  EXPECT_EQ(g7.CalcDensity(0, 80), 4);
  EXPECT_NEAR(g7.CalcDensity(8, 80), 1, 1e-12);
}

// Applied to nominal grays, the curves make the press print the aim.
TEST(CalcGrayBalanceCurves, BringAPressToItsAim) {
  // Tint is the largest allowed distance in a and b, lightness the one in L. The limit of 100 for
  // kTintOnly in effect switches the lightness check off.
  const struct {
    u32 standard, flags;
    i32 inks;
    double tint, lightness;
  } cases[] = {
      {BVCalcGrayBalanceCurves::kG7, BVCalcGrayBalanceCurves::kEachInk, 4, 1, 0.7},
      {BVCalcGrayBalanceCurves::kTR015, BVCalcGrayBalanceCurves::kEachInk, 3, 1, 0.7},
      {BVCalcGrayBalanceCurves::kG7, BVCalcGrayBalanceCurves::kTintOnly, 4, 1, 100},
      {BVCalcGrayBalanceCurves::kTR015Legacy, BVCalcGrayBalanceCurves::kEachInk, 5, 1, 0.7},
  };
  for (const auto& c : cases) {
    TestPress press(c.inks);
    // The second round limits each ink to 90 percent, so full tone must come out of the first
    // curve as 0.9.
    for (const double most : {100.0, 90.0}) {
      BVCalcGrayBalanceCurves calculator(&press, false);
      calculator.SetCurveType(c.standard);
      BVVector maxima(c.inks, press.GetSrcType());
      maxima.Fill(most);
      calculator.SetAimParameters(0, maxima);
      BVColorLinearization curves;
      calculator.Calc(&curves, c.flags);
      EXPECT_NEAR(curves.GetCurve(0).Apply(1), 0.01 * most, 1e-6);
      for (const double tone : {10.0, 25.0, 50.0, 70.0}) {
        // The nominal gray goes through the curves before printing, while the aim in Lab is asked
        // for with the same tone and compared directly.
        const BVVector device =
            curves.Apply(calculator.GetAimColor(tone, press.GetSrcType(), false));
        const BVVector printed = press.Apply(device),
                       aim = calculator.GetAimColor(tone, kColorLab, false);
        EXPECT_LT(std::hypot(printed[1] - aim[1], printed[2] - aim[2]), c.tint)
            << c.standard << ", " << c.inks << " inks, " << tone << " of " << most;
        EXPECT_NEAR(printed[0], aim[0], c.lightness)
            << c.standard << ", " << c.inks << " inks, " << tone << " of " << most;
      }
    }
  }
}

TEST(CalcGrayBalanceCurves, BlackAndDensities) {
  TestPress press;
  BVCalcGrayBalanceCurves calculator(&press, false);
  BVColorLinearization curves;
  // The errors are tested first, before a valid curve type has been set on this calculator.
  EXPECT_ERROR(BVError::ArgErr, calculator.SetCurveType(3));
  EXPECT_ERROR(BVError::PtrInvalid, calculator.Calc(&curves, 7));
  calculator.SetCurveType(BVCalcGrayBalanceCurves::kTR015);
  calculator.Calc(&curves, BVCalcGrayBalanceCurves::kBlack);
  for (const double tone : {15.0, 50.0, 80.0}) {
    const BVVector device = curves.Apply(calculator.GetAimColor(tone, kColorCMYK, true));
    // Only lightness is compared for black, as a single ink has no way to adjust its tint.
    EXPECT_NEAR(press.Apply(device)[0], calculator.GetAimColor(tone, kColorLab, true)[0], 0.7);
  }
  // Calculating black must leave the cyan curve practically straight.
  EXPECT_NEAR(curves.GetCurve(0).Apply(0.3), 0.3, 1e-3);

  calculator.CalcAimDensities(&curves);
  EXPECT_EQ(curves.GetCurve(3).Apply(0), 0);
  // The curve holds a tenth of the density: log10(1 / 0.02) is about 1.7, so its end is about
  // 0.17.
  EXPECT_NEAR(curves.GetCurve(3).Apply(1), 0.1 * std::log10(1 / 0.02), 1e-3);
  EXPECT_LT(curves.GetCurve(0).Apply(1), curves.GetCurve(3).Apply(1));
}

// A screen printer that is driven with RGB: its curves bring the same grays.
class TestRGBPress : public TestPress {
 public:
  TestRGBPress() : TestPress(3) {}
  u32 GetSrcType() const override { return kColorRGB; }
  // RGB is turned into CMY before the three-ink press prints it, so the calculator sees a device
  // whose high values are light.
  BVVector Apply(const BVVector& in) override {
    return TestPress::Apply(ConvertColor(kColorCMY, in));
  }
};

TEST(CalcGrayBalanceCurves, DevicesOfRGB) {
  TestRGBPress press;
  BVCalcGrayBalanceCurves calculator(&press, false);
  calculator.SetCurveType(BVCalcGrayBalanceCurves::kG7);
  BVColorLinearization curves;
  calculator.Calc(&curves, BVCalcGrayBalanceCurves::kEachInk);
  for (const double tone : {20.0, 50.0, 70.0}) {
    const BVVector gray = calculator.GetAimColor(tone, kColorRGB, false);
    EXPECT_EQ(gray[0], gray[1]);
    const BVVector printed = press.Apply(curves.Apply(gray));
    // The distance covers lightness and tint together, unlike the separate limits of the test for
    // inks.
    EXPECT_LT(Distance(printed, calculator.GetAimColor(tone, kColorLab, false)), 1) << tone;
  }
}

double GetLargestTint(BVTrafo& press, const BVColorLinearization& curves) {
  double largest = 0;
  for (i32 tone = 10; tone <= 70; tone += 10) {
    BVVector gray = BVColors::GetWhite(press.GetSrcType());
    // A channel that is above 0 in white belongs to RGB and counts downwards: tone 50 is 127.5
    // there and 50 for an ink. Channels after the third stay as in white.
    for (i32 k = 0; k < 3; ++k) gray[k] = gray[k] > 0 ? 255 - 2.55 * tone : tone;
    const BVVector printed = press.Apply(curves.ApplyCurves(gray));
    largest = std::max(largest, std::hypot(printed[1], printed[2]));
  }
  return largest;
}

TEST(GrayBalance, MakesMeasuredGraysNeutral) {
  TestPress fourInks, sevenInks(7);
  TestRGBPress light;
  for (TestPress* press : std::initializer_list<TestPress*>{&fourInks, &sevenInks, &light}) {
    const u32 type = press->GetSrcType();
    const BVMatrix device = ConcatColumns(
        MakeChannelRampPatches(type, 6, 0),
        press == &sevenInks ? ConvertColors(type, MakeGridPatches(kColorCMY, 4))
                            : BVPatchSetGenerator().MakeProfilingPatches(type, 600, 600));
    const BVMatrix measured = press->ApplyMatrix(device);
    BVColorLinearization curves(type);
    const double before = GetLargestTint(*press, curves);
    BVGrayBalance(device, measured, 0).Calc(&curves);
    const double after = GetLargestTint(*press, curves);
    // The press must be clearly tinted without curves, or a small tint afterwards would prove
    // nothing.
    EXPECT_GT(before, 8);
    EXPECT_LT(after, 3) << press->GetSrcDim();

    // An unbalanced press with curves that already help a little.
    BVColorLinearization adjusted(type);
    // The curves it corrects are fresh ones here, so composing the tables must give almost the
    // same tint as setting them directly.
    BVOptimizeGrayBalance(device, measured, 0).Calc(&adjusted);
    EXPECT_NEAR(GetLargestTint(*press, adjusted), after, 0.2);

    // Has no type yet, so PrepareCurves has to set it along with the number of channels.
    BVColorLinearization even;
    BVCIEGrayBalance(device, measured, 0).Calc(&even);
    EXPECT_LT(GetLargestTint(*press, even), 3) << press->GetSrcDim();
  }
}

}  // namespace
