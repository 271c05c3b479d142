/*
 * Compares the splines with reference values, then tries what breaks formulas easily: repeated x,
 * too few points, reversed ramps, an infinite coordinate. The curves through space are asked at
 * the t of each column, where they have to meet the point.
 */
#include "math/fit/Spline.h"

#include <cmath>
#include <gtest/gtest.h>
#include <limits>

#include "base/core/Error_test.h"

namespace {

// The values are those of scipy's CubicSpline with natural ends, and of its PchipInterpolator
// between points that are not the last ones.
TEST(Spline, CubicSplinesAgreeWithScipy) {
  // Given out of order, so sorting is tested too. The cases -0.1 and 1.1 lie beyond the ends,
  // where the outer cubics go on, and 0.35 hits a point.
  const BVCubicSpline natural(BVVector::Of(1, 0.1, 0, 0.35, 0.6),
                              BVVector::Of(1, 0.3, 0, 0.42, 0.8));
  const BVMonotoneCubicSpline monotone(BVVector::Of(0, 1, 2, 3.5, 4, 5),
                                       BVVector::Of(0, 1, 3, 3.5, 6, 8));
  const struct {
    const BVCubicSpline* spline;
    double x, y;
  } kCases[] = {
      {&natural, -0.1, -0.29999999999999977},
      {&natural, 0.05, 0.16681648089171974},
      {&natural, 0.2, 0.4036230573248407},
      {&natural, 0.5, 0.6262574522292994},
      {&natural, 0.9, 0.9972810509554139},
      {&natural, 1.1, 1.002718949044586},
      {&natural, 0.35, 0.42},
      {&monotone, 1.2, 1.3594666666666666},
      {&monotone, 1.5, 2.0916666666666663},
      {&monotone, 2.5, 3.1816621499548328},
      {&monotone, 3.7, 4.28868292682927},
  };
  for (const auto& [spline, x, y] : kCases) EXPECT_NEAR(spline->Eval(x), y, 1e-12) << x;
}

// The first and last intervals have width 0, and those are the ones used for -0.5 and 1.5. Only
// finite results are asked for, not particular ones.
TEST(Spline, RepeatedPointsGiveNumbers) {
  const BVVector x = BVVector::Of(0, 0, 0.5, 1, 1), y = BVVector::Of(0, 0.1, 0.5, 0.9, 1);
  const BVCubicSpline natural(x, y);
  const BVMonotoneCubicSpline monotone(x, y);
  for (const double at : {-0.5, 0.0, 0.2, 0.7, 1.0, 1.5}) {
    EXPECT_TRUE(std::isfinite(natural.Eval(at))) << at;
    EXPECT_TRUE(std::isfinite(monotone.Eval(at))) << at;
  }
  EXPECT_EQ(BVCubicSpline().Eval(3), 0);
  // With one point Eval still knows the value at 1; anywhere else it reaches for a second point,
  // and the index check raises the error.
  EXPECT_ERROR(BVError::IndexError, BVCubicSpline(BVVector::Of(1), BVVector::Of(2)).Eval(3));
}

TEST(Spline, RampsTurnRound) {
  const BVLinearRampFunc ramp(1, 0, 10, 20);
  EXPECT_EQ(ramp.Eval(-1), 20);
  EXPECT_EQ(ramp.Eval(0.5), 15);
  EXPECT_EQ(ramp.Eval(2), 10);
}

TEST(Spline, CurvesThroughSpacePassTheirPoints) {
  BVMatrix points(2, 5);
  // Row by row: the points are (0, 0), (1, 3), (2, 1), (4, 1) and (5, 6). Five columns stand at t
  // = 0, 0.25, 0.5, 0.75 and 1.
  points.SetValues(2, 5, 0, 1, 2, 4, 5, 0, 3, 1, 1, 6);
  const BVLinearSpline lines(points);
  const BVSmoothSpline smooth(points);
  BVBezierSpline through, near;
  through.FitThroughPoints(points, 1e-5);
  near.SetControlPoints(points);
  for (i32 i = 0; i < 5; ++i) {
    const BVVector point = points.GetColumn(i);
    EXPECT_LT(Distance(lines.Eval(i / 4.0), point), 1e-12) << i;
    EXPECT_LT(Distance(smooth.Eval(i / 4.0), point), 1e-12) << i;
    EXPECT_LT(Distance(through.Eval(i / 4.0), point), 1e-5) << i;
  }
  // The junction for (1, 3) lies at (1, (0 + 12 + 1) / 6), about 0.83 below it.
  EXPECT_GT(Distance(near.Eval(0.25), points.GetColumn(1)), 0.1);
  EXPECT_ERROR(BVError::ArgErr, near.Eval(1.1));
  EXPECT_ERROR(BVError::ArgErr, near.FitThroughPoints(points, 1e-7));
  points.At(0, 2) = std::numeric_limits<double>::infinity();
  // The infinite point never comes within the tolerance, so only the limit on passes ends this
  // call.
  through.FitThroughPoints(points, 1e-5);  // ends
}

TEST(Spline, PositionOnALine) {
  const BVVector a = BVVector::Of(1, 1), b = BVVector::Of(3, 1);
  // The foot of (4, 9) is (4, 1), three units from a on a line two units long.
  EXPECT_EQ(ProjectOntoLine(a, b, BVVector::Of(4, 9)), 1.5);
  EXPECT_EQ(ProjectOntoLine(a, a, b), 0.5);
}

}  // namespace
