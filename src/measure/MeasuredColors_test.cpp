/*
 * Checks the corrections of measured charts on small ramps whose answers can be worked out by
 * hand, and on grids that a simulated press prints. The press tests spoil single patches of a
 * consistent chart, or hand it over as it is, and ask that errors shrink while good values hardly
 * change. Most limits are bounds rather than exact results, so a correction may be tuned within
 * them. Device values and measurements share their column numbers throughout, and each test builds
 * its own data.
 */
#include "measure/MeasuredColors.h"

#include "base/core/Error_test.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "device/model/Press_test.h"
#include "math/linear/PointSet.h"

namespace {

// Fills the first ink only; the tests rely on the other three rows being zero, so that tint 0 is
// bare paper.
BVMatrix MakeRamp(std::initializer_list<double> tints) {
  BVMatrix device(4, static_cast<i32>(tints.size()), kColorCMYK);
  i32 i = 0;
  for (const double tint : tints) device.At(0, i++) = tint;
  return device;
}

TEST(MeasuredColors, RepeatedTintsAndTheirOrder) {
  const BVMatrix device = MakeRamp({0, 40, 50, 50, 50, 60, 100});
  BVMatrix measured(3, 7, kColorLab);
  const double lightness[] = {95, 76, 70, 71, 80, 66, 50};
  for (i32 i = 0; i < 7; ++i) measured.At(0, i) = lightness[i];
  BVMatrix corrected = CorrectRampMeasurements(device, measured);
  // Sorted from light to dark the readings are 95, 80, 76, 71, 70, 66, 50. The 80 goes to tint 40,
  // and the three places of tint 50 share 76, 71 and 70, which makes 72.33 for each.
  for (i32 i = 2; i < 5; ++i) EXPECT_NEAR(corrected.Get(0, i), (70 + 71 + 76) / 3.0, 1e-9);

  const BVMatrix steps = MakeRamp({0, 25, 50, 75, 100});
  BVMatrix swapped(3, 5, kColorLab);
  const double wrong[] = {95, 70, 83, 60, 50};
  for (i32 i = 0; i < 5; ++i) swapped.At(0, i) = wrong[i];
  corrected = CorrectRampMeasurements(steps, swapped);
  EXPECT_EQ(corrected.GetRow(0), (BVVector(5, 0, (const double[]){95, 83, 70, 60, 50})));
  // This ramp has no patch of bare paper, and its measurements are expected back as they were.
  EXPECT_EQ(CorrectRampMeasurements(MakeRamp({50, 100}), BVMatrix(3, 2, kColorLab)),
            BVMatrix(3, 2, kColorLab));
}

TEST(MeasuredColors, NothingIsLighterThanThePaper) {
  TestPress press;
  const BVMatrix device = MakeGridPatches(kColorCMYK, 3);
  BVMatrix measured = press.ApplyMatrix(device);
  const i32 yellow = FindNearestColumn(device, BVVector::Of(0, 0, 100, 0));
  // Column 0 of the grid is taken as the paper. Its lightness is read once, before the loop
  // overwrites the yellow patch, so both rounds start from the same paper.
  const double paper = measured.Get(0, 0);
  for (const double excess : {0.4, 6.0}) {
    measured.At(0, yellow) = paper + excess;
    const BVMatrix clamped = ClampToPaperWhite(device, measured, nullptr);
    // An excess of 0.4 has to pass untouched, one of 6 has to be cut. The 0.5 merely tells the two
    // rounds apart and does not pin down where the tolerance ends.
    if (excess < 0.5) {
      EXPECT_TRUE(clamped == measured);
    } else {
      EXPECT_LT(clamped.GetRow(0).GetMax(), paper + excess);
      EXPECT_EQ(clamped.GetType(), kColorLab);
    }
  }
}

TEST(MeasuredColors, MoreInkIsDarker) {
  TestPress press;
  const BVMatrix device = MakeGridPatches(kColorCMYK, 3);
  const BVMatrix right = press.ApplyMatrix(device);
  BVMatrix measured = right;
  const i32 patch = FindNearestColumn(device, BVVector::Of(100, 50, 100, 50));
  const i32 last = device.GetCols() - 1;
  // Both patches carry much ink, so these additions make them lighter than patches with less of
  // it. The correction must take back more than 5 of the 25 and of the 15.
  measured.At(0, patch) += 25;
  measured.At(0, last) += 15;
  const BVMatrix corrected = EnforceInkMonotony(device, measured, nullptr);
  EXPECT_LT(corrected.Get(0, patch), measured.Get(0, patch) - 5);
  EXPECT_LT(corrected.Get(0, last), measured.Get(0, last) - 5);
  // The counterpart: a chart without such errors may move by less than 0.01 at its worst patch.
  const BVVector changes =
      BVColorDifference(kDeltaE76).CalcDeltas(right, EnforceInkMonotony(device, right, nullptr));
  EXPECT_LT(changes.GetMax(), 0.01);
}

TEST(MeasuredColors, BlendNearThePaper) {
  const BVMatrix device = MakeRamp({0, 9, 12, 20});
  // The source is copied before the target is filled with 1, so it stays at 0 and a blended value
  // reads directly as the share of the target. The limit 0.1 means a tint of 10: 9 is all source,
  // 12 lies between, 20 is all target.
  BVMatrix target(1, 4, kColorGray), source = target;
  target.Fill(1);
  const BVMatrix blended = BlendByWhiteDistance(device, target, source, 0.1);
  EXPECT_EQ(blended.Get(0, 1), 0);
  EXPECT_GT(blended.Get(0, 2), 0);
  EXPECT_LT(blended.Get(0, 2), 1);
  EXPECT_EQ(blended.Get(0, 3), 1);
}

TEST(MeasuredColors, SpectraForColors) {
  BVMatrix reference(36, 2, kColorReflectance), lab(3, 2, kColorLab);
  // A flat spectrum is far from both colours, so the spectra have to be bent to reach them within
  // 0.5.
  reference.Fill(0.5);
  lab.SetColumn(0, BVVector::Of(60, 20, 10));
  lab.SetColumn(1, BVVector::Of(70, -5, 20));
  const BVMatrix spectra = AdaptColorValues(reference, lab, nullptr);
  ASSERT_EQ(spectra.GetType(), kColorReflectance);
  EXPECT_LT(BVColorDifference(kDeltaE76).CalcDeltas(lab, spectra).GetMax(), 0.5);
  EXPECT_TRUE(AdaptColorValues(lab, lab, nullptr) == lab);
}

TEST(MeasuredColors, BlackMixing) {
  TestPress press;
  const BVMatrix device = MakeGridPatches(kColorCMYK, 3), measured = press.ApplyMatrix(device);
  const BVColorDifference difference(kDeltaE76);
  // Mode 6 is none of the enumerated ones; for it the measured colours must come back nearly
  // unchanged, hence the much tighter bound.
  for (u32 mode = 1; mode <= 6; ++mode) {
    const BVMatrix rebuilt = RebuildBlackMixing(device, measured, mode, nullptr);
    // The press mixes as the model does: little changes.
    EXPECT_LT(difference.CalcDeltas(measured, rebuilt).GetMean(), mode == 6 ? 0.01 : 6) << mode;
  }
  // Black may be any of the inks.
  TestPressOfInks blackLast("CMYK"), blackFirst("KCMY");
  const BVMatrix last = MakeGridPatches(kColor4CLR, 3);
  BVMatrix first = last;
  // Moves each ink one row down and the last to the top: rows C, M, Y, K become K, C, M, Y.
  for (i32 ink = 0; ink < 4; ++ink) first.SetRow((ink + 1) % 4, last.GetRow(ink));
  const BVMatrix colors = blackLast.ApplyMatrix(last);
  // Both presses must agree first, because the same colours then serve as measurements for both
  // orders of inks.
  EXPECT_LT(difference.CalcDeltas(colors, blackFirst.ApplyMatrix(first)).GetMax(), 1e-6);
  EXPECT_LT(difference
                .CalcDeltas(RebuildBlackMixing(last, colors, 1, nullptr),
                            RebuildBlackMixing(first, colors, 1, nullptr))
                .GetMax(),
            1e-6);
  EXPECT_ERROR(BVError::WrongDataType, RebuildBlackMixing(BVMatrix(3, 1, kColorCMY),
                                                          BVMatrix(3, 1, kColorLab), 1, nullptr));
}

}  // namespace
