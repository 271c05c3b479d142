/*
 * Evaluates one ICC parametric curve at a single x: the function type picks the formula, CalcPower
 * guards the base of the power, and the result is clamped to 0..1.
 */
#include "color/curve/ICCParametricCurve.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr char kSource[] = "BVCalcICCParametricCurve";

// Parameters are rounded to 16 bits after the point, so that the base may fall just below 0 where
// the power begins.
constexpr double kRounding = 1e-4;

double CalcPower(double base, double exponent, i32 line) {
  if (base <= -kRounding) BVRaise(BVError::OutOfRange, kSource, line);
  return std::pow(std::max(base, 0.0), exponent);
}

}  // namespace

double CalcICCParametricCurve(i32 functionType, const BVVector& parameters, double x) {
  if (!(x >= 0 && x <= 1)) BVRaise(BVError::OutOfRange, kSource, 25);
  const double g = parameters.Get(0);
  double y = 0;
  switch (functionType) {
    case 0:
      y = std::pow(x, g);
      break;
    case 1:
    case 2: {
      const double a = parameters.Get(1), b = parameters.Get(2);
      // For positive a the base reaches 0 at x = -b / a, and y stays 0 below that. When a is 0 the
      // base is b everywhere, and the division is skipped.
      if (a == 0 || x >= -b / a) y = CalcPower(a * x + b, g, 38);
      if (functionType == 2) y += parameters.Get(3);
      break;
    }
    case 3:
    case 4: {
      const bool isPower = x >= parameters.Get(4);
      y = isPower ? CalcPower(parameters.Get(1) * x + parameters.Get(2), g, 55)
                  : parameters.Get(3) * x;
      // The power takes the offset e, the straight piece f.
      if (functionType == 4) y += parameters.Get(isPower ? 5 : 6);
      break;
    }
    default:
      BVRaise(BVError::ArgErr, kSource, 69);
  }
  return std::clamp(y, 0.0, 1.0);
}
