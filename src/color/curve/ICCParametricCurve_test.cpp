/*
 * Checks the parametric curves on both sides of the place where their pieces meet, then the
 * tolerance for a slightly negative base, and last the errors for wrong arguments.
 */
#include "color/curve/ICCParametricCurve.h"

#include <cmath>
#include <limits>

#include "base/core/Error_test.h"

namespace {

// Values left out of the braces are 0, so a short list still gives all seven parameters.
BVVector Parameters(const double (&values)[7]) {
  return BVVector(7, 0, values);
}

// sRGB as profiles store it, against the formula of its standard; the others by hand.
TEST(ICCParametricCurve, Values) {
  const BVVector srgb = Parameters({2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045});
  // Type 4 worked by hand: at 0.4 the line gives 0.25 * 0.4 + 0.05 = 0.15, at 1 the power gives
  // 0.5 * 0.5 + 0.1 = 0.35.
  const BVVector shifted = Parameters({2, 1, -0.5, 0.25, 0.5, 0.1, 0.05});
  const struct {
    i32 type;
    BVVector parameters;
    double x, y;
  } cases[] = {
      {0, shifted, 0.5, 0.25},
      {1, shifted, 0.25, 0},
      {1, shifted, 1, 0.25},
      {2, shifted, 0.25, 0.25},
      {2, shifted, 1, 0.5},
      {3, srgb, 0.02, 0.02 / 12.92},
      {3, srgb, 0.5, 0.21404114048223255},
      {4, shifted, 0.4, 0.15},
      {4, shifted, 0.5, 0.1},  // the power begins at d itself
      {4, shifted, 1, 0.35},
      {1, Parameters({1, 0, 0.5}), 0.3, 0.5},
      {1, Parameters({1, 3, 0}), 0.7, 1},
  };
  for (const auto& c : cases) {
    EXPECT_NEAR(CalcICCParametricCurve(c.type, c.parameters, c.x), c.y, 1e-15)
        << c.type << " at " << c.x;
  }
}

TEST(ICCParametricCurve, OnlyRoundingMayMakeTheBaseNegative) {
  // The base is 0.1 - 0.10001 = -0.00001, within the tolerance, and counts as 0.
  EXPECT_EQ(CalcICCParametricCurve(3, Parameters({2.2, 1, -0.10001, 0, 0.1}), 0.1), 0);
  EXPECT_ERROR(BVError::OutOfRange,
               CalcICCParametricCurve(3, Parameters({2.2, 1, -0.2, 0, 0.1}), 0.1));
  // With a = 0 the base is -0.2 at every x.
  EXPECT_ERROR(BVError::OutOfRange, CalcICCParametricCurve(1, Parameters({2.2, 0, -0.2}), 0.1));
}

TEST(ICCParametricCurve, WrongArguments) {
  const BVVector one = Parameters({1, 1});
  for (const double x : {-0.01, 1.01, std::numeric_limits<double>::quiet_NaN()}) {
    EXPECT_ERROR(BVError::OutOfRange, CalcICCParametricCurve(0, one, x));
  }
  EXPECT_ERROR(BVError::ArgErr, CalcICCParametricCurve(5, one, 0.5));
  EXPECT_ERROR(BVError::ArgErr, CalcICCParametricCurve(-1, one, 0.5));
  // Type 3 reads d at index 4, which three parameters do not have.
  EXPECT_ERROR(BVError::IndexError, CalcICCParametricCurve(3, BVVector::Of(1, 1, 0), 0.5));
}

}  // namespace
