// The parametric curves of ICC profiles.
#pragma once

#include "math/linear/Vector.h"

// Function types 0 to 4 with the parameters g, a, b, c, d, e, f in this order; x and the result lie
// in 0..1. Another x, or parameters that want the power of a negative number, are error 51, another
// type is error 3.
double CalcICCParametricCurve(i32 functionType, const BVVector& parameters, double x);
