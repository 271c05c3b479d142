/*
 * Checks the Bezier curve, the gain curve and the slope limits against values that can be worked
 * out by hand. The curves are also sampled closely to find jumps.
 */
#include "math/linear/CompressionCurve.h"

#include <cmath>
#include <gtest/gtest.h>

namespace {

BVVector Point(double x, double y) {
  return BVVector::Of(x, y);
}

TEST(CompressionCurve, PassesItsCornersAndGoesOnStraight) {
  BVCompressionCurve curve;
  curve.SetControlPoints(Point(0.4, 0.2), Point(0.7, 0.9));
  EXPECT_EQ(curve.EvaluateUnit(0), 0);
  EXPECT_EQ(curve.EvaluateUnit(1), 1);
  // The start direction (0.4, 0.2) has slope 0.5, the end direction (0.3, 0.1) slope 1/3, so 0.3
  // beyond the corner adds 0.1.
  EXPECT_NEAR(curve.EvaluateUnit(-0.1), -0.05, 1e-15);
  EXPECT_NEAR(curve.EvaluateUnit(1.3), 1.1, 1e-15);
  // Where the parameter is one half, by the formula of Bezier curves.
  EXPECT_NEAR(curve.EvaluateUnit(0.5375), 0.5375, 1e-12);
  // These are the same control points on a rectangle of 20 by 40: 0.5375 becomes 10 + 10.75 in x
  // and 20 + 21.5 in y.
  curve.SetFromPoints(Point(10, 20), Point(30, 60), Point(18, 28), Point(24, 56));
  EXPECT_NEAR(curve.Evaluate(20.75), 41.5, 1e-11);
}

TEST(CompressionCurve, SlopesAtBothEnds) {
  for (const double start : {0.3, 1.0, 2.5}) {
    for (const double end : {0.5, 1.0, 3.0}) {
      BVCompressionCurve curve;
      curve.SetFromSlopes(start, end, 0.4);
      // The slope is taken over a step of a millionth, hence the wider tolerance.
      EXPECT_NEAR(curve.EvaluateUnit(1e-6) * 1e6, start, 1e-4);
      EXPECT_NEAR((1 - curve.EvaluateUnit(1 - 1e-6)) * 1e6, end, 1e-4);
    }
  }
}

TEST(CompressionCurve, RunsWithoutJumps) {
  for (i32 i = 0; i < 30 * 30; ++i) {
    const double start = 0.2 + 0.1 * (i / 30), end = 0.3 + 0.1 * (i % 30);
    BVCompressionCurve curve;
    curve.SetFromSlopes(start, end, 0.6);
    double before = 0;
    for (i32 x = 1; x <= 200; ++x) {
      const double value = curve.EvaluateUnit(x / 200.0);
      // Samples lie 0.005 apart, so only a slope above 20 or a jump to another root could reach
      // 0.1.
      ASSERT_LT(std::fabs(value - before), 0.1) << start << " " << end << " at " << x;
      before = value;
    }
  }
}

TEST(GainCurve, PassesItsPoint) {
  BVGainCurve curve;
  curve.SetThroughPoint(0.5, 0.75);
  EXPECT_DOUBLE_EQ(curve.GetFactor(0.5), 1.5);
  EXPECT_DOUBLE_EQ(curve.GetFactor(0), 3);
  EXPECT_DOUBLE_EQ(curve.GetFactor(1), 1);
  for (const auto& [x, y] : {std::pair{2.0, 3.0}, {-1.0, -2.0}}) {
    curve.SetThroughPoint(x, y);
    EXPECT_DOUBLE_EQ(curve.GetFactor(x) * x, y);
  }
  // No gain leads from x = 0.5 to a y above 1, so the curve falls back to a straight line.
  curve.SetThroughPoint(0.5, 1.5);
  EXPECT_EQ(curve.GetFactor(0.3), 1);
}

TEST(LimitSlope, BoundsTheSteps) {
  const double steps[] = {0, 0, 0, 0.9, 0.95, 1}, even[] = {0, 0.25, 0.5, 0.75, 1};
  const BVVector limited = LimitSlope(BVVector(6, 0, steps), 0.1, 0.5);
  EXPECT_EQ(limited.Get(0), 0);
  EXPECT_EQ(limited.Get(5), 1);
  for (i32 i = 1; i < 6; ++i) {
    EXPECT_GE(limited.Get(i) - limited.Get(i - 1), 0.1 - 1e-12) << i;
    EXPECT_LE(limited.Get(i) - limited.Get(i - 1), 0.5 + 1e-12) << i;
  }
  // Steps of 0.25 miss the lower limit of 0.3, yet equal steps come back unchanged.
  EXPECT_EQ(LimitSlope(BVVector(5, 0, even), 0.3, 0.4), BVVector(5, 0, even));
  EXPECT_EQ(LimitSlope(BVVector::Of(3), 0, 1), BVVector::Of(3));
}

}  // namespace
