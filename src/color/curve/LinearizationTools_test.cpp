/*
 * Checks the tools through the curves they leave behind, mostly by applying a curve at a few tones
 * and comparing with values worked out by hand. Where a function should touch only some channels,
 * the others are compared with what they held before. Tolerances allow for the steps of the tables
 * and for splines that pass beside their points.
 */
#include "color/curve/LinearizationTools.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "color/cie/ColorDifference.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

// Every channel gets the same table, so a change to one shows against the rest.
BVColorLinearization Curves(u32 type, const BVVector& table) {
  BVColorLinearization curves(type);
  for (i32 c = 0; c < curves.GetChannelCount(); ++c) curves.GetCurve(c).SetValues(table);
  return curves;
}

TEST(LinearizationTools, RampsFromPaperToSolid) {
  const BVMatrix inks = NewLinearizationRamps(kColorCMYK, 5);
  ASSERT_EQ(inks.GetCols(), 25);
  // Column 19 ends the fourth group, the solid of black alone.
  EXPECT_EQ(inks.GetColumn(3 * 5 + 4), BVVector::Of(0, 0, 0, 100));
  // Column 22 is step 2 of 0 to 4 in the group of the first three channels, half of each ink, with
  // black left at paper.
  EXPECT_EQ(inks.GetColumn(22), BVVector::Of(50, 50, 50, 0));
  const BVMatrix light = NewLinearizationRamps(kColorRGB, 1);
  ASSERT_EQ(light.GetCols(), 4 * 21);
  EXPECT_EQ(light.GetColumn(0), BVVector::Of(255, 255, 255));
  // The first group takes away red only, so its solid is full green and blue.
  EXPECT_EQ(light.GetColumn(20), BVVector::Of(0, 255, 255));
  EXPECT_EQ(light.GetColumn(83), BVVector::Of(0, 0, 0));
  EXPECT_EQ(NewLinearizationRamps(0).GetRows(), 0);
}

TEST(LinearizationTools, TonesAlongARamp) {
  // Lightness along a gray that counts in ink.
  BVDefaultColorTrafo gray(kColorGray, kColorLab);
  const BVCurveLinearization curve = NewBlackToneCurveFromTrafo(&gray, kDeltaE76);
  const double middle = gray.Apply(BVVector(1, kColorGray, 50.0))[0];
  // On a gray axis from L* 100 to 0 the distance from paper is 100 - L* and that to the solid L*,
  // so the share travelled is 1 - L* / 100.
  EXPECT_NEAR(curve.Apply(0.5), 1 - middle / 100, 2e-3);
  const BVVector paper(1, kColorGray, 0.0), solid(1, kColorGray, 100.0);
  EXPECT_TRUE(NewToneCurveFromTrafo(&gray, paper, paper, 0).IsIdentity());
  EXPECT_TRUE(NewToneCurveFromTrafo(nullptr, paper, solid, 0).IsIdentity());
  // What shows no difference is taken as even.
  class Blank : public BVTrafo {
    // Each colour comes out the same, so both differences are 0 and the ramp keeps its even
    // places.
    BVVector Apply(const BVVector&) override { return BVColors::GetLabGray(); }
  } blank;
  EXPECT_NEAR(NewToneCurveFromTrafo(&blank, paper, solid, 0).Apply(0.3), 0.3, 1e-4);
}

TEST(LinearizationTools, Smoothing) {
  BVVector bumpy(101);
  // The remainder of i * i by 7 is 0, 1, 2 or 4, so the samples lie between 0.03 below and 0.01
  // above the straight line and do not rise steadily.
  for (i32 i = 1; i < 100; ++i) bumpy[i] = 0.01 * (i + i * i % 7 - 3);
  bumpy[100] = 1;
  BVColorLinearization curves = Curves(kColorCMYK, bumpy);
  curves.GetCurve(1).SetGamma(2);
  curves.GetCurve(2).SetIdentity();
  SmoothLinearization(&curves, 0);
  EXPECT_EQ(curves.GetCurve(0).GetValues(), bumpy);
  // Amount 1 leaves only the two end points, and between 0 and 1 these give the straight line.
  SmoothLinearization(&curves, 1, 0);
  EXPECT_NEAR(curves.GetCurve(0).Apply(0.3), 0.3, 1e-9);
  EXPECT_EQ(curves.GetCurve(3).GetValues(), bumpy);
  SmoothLinearization(&curves, 0.5);
  const BVVector smooth = curves.GetCurve(3).GetValues();
  ASSERT_EQ(smooth.GetDim(), 256);
  // With eleven points the bumps must be gone: the curve may not fall anywhere and stays near the
  // line.
  for (i32 i = 1; i < 256; ++i) {
    ASSERT_GE(smooth[i], smooth[i - 1]) << i;
    ASSERT_NEAR(smooth[i], i / 255.0, 0.03) << i;
  }
  EXPECT_NEAR(smooth[255], 1, 1e-6);
  // A gamma and the identity have fewer than two values, so smoothing must leave them as they are.
  EXPECT_TRUE(curves.GetCurve(1).IsGamma());
  EXPECT_TRUE(curves.GetCurve(2).IsIdentity());
  // Four channels end at index 3.
  EXPECT_ERROR(BVError::IndexError, SmoothLinearization(&curves, 0.5, 4));
  SmoothLinearization(nullptr, 0.5);
}

TEST(LinearizationTools, SlopesAndAverages) {
  // A jump of half the range, of which a step may take 2 / 4 of the range.
  BVColorLinearization curves = Curves(kColorRGB, BVVector::Of(0, 0, 0.9, 0.9, 1));
  LimitLinearizationSlope(&curves, 0.1, 2);
  const BVVector limited = curves.GetCurve(2).GetValues();
  for (i32 i = 1; i < 5; ++i) {
    // The range of 1 is spread over four steps, so a slope of 0.1 means at least 0.025 between
    // neighbours.
    EXPECT_GE(limited[i] - limited[i - 1], 0.1 / 4 - 1e-12);
    EXPECT_LE(limited[i] - limited[i - 1], 2.0 / 4 + 1e-12);
  }
  curves.GetCurve(0).SetGamma(2);
  curves.GetCurve(1).SetIdentity();
  AverageLinearizationCurves(&curves, 0, 1);
  // A table of 256 has no sample at 0.5, which lies between samples 127 and 128; the tolerance
  // covers the straight line between them.
  EXPECT_NEAR(curves.GetCurve(0).Apply(0.5), (0.25 + 0.5) / 2, 1e-5);
  EXPECT_EQ(curves.GetCurve(0).GetValues(), curves.GetCurve(1).GetValues());
  EXPECT_EQ(curves.GetCurve(2).GetValues(), limited);
}

TEST(LinearizationTools, LimitsOfTones) {
  const struct {
    double lower, upper;
    u32 flags;
    double x, y;
  } kCases[] = {
      {0.05, 0.95, 0, 0, 0.05},
      {0.05, 0.95, 0, 0.03, 0.05},
      {0.05, 0.95, 0, 0.5, 0.5},
      {0.05, 0.95, 0, 1, 0.95},
      {0.05, 0.95, kKeepLightest | kKeepDarkest, 0, 0},
      {0.05, 0.95, kKeepLightest | kKeepDarkest, 1, 1},
      {0.05, 0.95, kKeepLightest | kKeepDarkest, 0.98, 0.95},
      {-0.1, 1.1, 0, 0.08, 0},
      {-0.1, 1.1, 0, 0.12, 0.12},
      {-0.1, 1.1, 0, 0.92, 1},
      {0.05, 0.95, kSoftToneLimits, 0, 0.05},
      {0.05, 0.95, kSoftToneLimits, 0.5, 0.5},
      {0.05, 0.95, kSoftToneLimits, 1, 0.95},
      {-0.1, 1.1, kSoftToneLimits, 0, 0},
      {-0.1, 1.1, kSoftToneLimits, 1, 1},
  };
  for (const auto& test : kCases) {
    const BVPtr<BVColorLinearization> curves = NewToneLimitLinearization(
        kColorCMYK, BVVector::Of(test.lower), BVVector::Of(test.upper), test.flags);
    // The limits hold one value each, so channel 3 also shows that it is carried on from channel
    // 0. The tolerance is a little more than one step of the table, 1 / 1023.
    EXPECT_NEAR(curves->GetCurve(3).Apply(test.x), test.y, 1.5e-3)
        << test.lower << " " << test.flags << " " << test.x;
  }
  // Limits as colours count in the units of their type.
  const BVPtr<BVColorLinearization> curves =
      NewToneLimitLinearization(kColorCMYK, BVVector(), BVVector(2, kColorCMYK, 70.0, 80.0), 0);
  EXPECT_NEAR(curves->GetCurve(0).Apply(1), 0.7, 1e-12);
  // Only two upper limits are given, so the last channel takes the 80 of the second; the empty
  // lower limit changes nothing.
  EXPECT_NEAR(curves->GetCurve(3).Apply(1), 0.8, 1e-12);
}

TEST(LinearizationTools, ShiftsPoints) {
  BVColorLinearization curves(kColorCMYK);
  ShiftLinearizationPoints(&curves, 1, BVVector::Of(0.5), BVVector::Of(0.14));
  EXPECT_NEAR(curves.GetCurve(1).Apply(0.5), 0.64, 1e-3);
  // The bend is 0.14 / (0.5 - 0.25) = 0.56, which makes 0.1 + 0.09 * 0.56 = 0.1504.
  EXPECT_NEAR(curves.GetCurve(1).Apply(0.1), 0.1504, 1e-3);  // a press gains 4 to 5 % there
  EXPECT_TRUE(curves.GetCurve(0).IsIdentity());
  ShiftLinearizationPoints(&curves, kAllCurves, BVVector::Of(0, 0.25, 0.75, 1),
                           BVVector::Of(0.5, 0.1, 0.05, 0.5));
  for (i32 c = 0; c < 4; ++c) {
    EXPECT_NEAR(curves.GetCurve(c).Apply(0.25), 0.35, 1e-3);
    EXPECT_NEAR(curves.GetCurve(c).Apply(0.75), 0.80, 1e-3);
    // The offsets of 0.5 at both ends must have no effect.
    EXPECT_NEAR(curves.GetCurve(c).Apply(0), 0, 1e-12);
    EXPECT_NEAR(curves.GetCurve(c).Apply(1), 1, 1e-12);
  }
}

}  // namespace
