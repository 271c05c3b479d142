// Values for tables with many inputs and few points for each. What was sampled at the points is far
// off between them, but their values can be chosen for what lies there.
#pragma once

#include "math/linear/Matrix.h"

// Corrects the values of a grid, a column for each grid point, the last input running fastest. The
// grid shall lead from `places`, which run from 0 to 1, to `wanted`, by least squares; the points
// in `fixed` keep their values. Places with few inputs between grid points, four or so, take
// little time.
BVMatrix FitWideGridValues(i32 gridSize, const BVMatrix& values, const BVMatrix& places,
                           const BVMatrix& wanted, const BVArray<i32>& fixed);
