// The last step of making a table with three inputs: values for its grid points with which all that
// lies between them comes as near as it can to given points, by least squares.
#pragma once

#include <limits>

#include "math/linear/Matrix.h"

// Values at its ends may pass them, as somebody cuts off the rest behind the grid.
struct GridRange {
  double low = -std::numeric_limits<double>::infinity();
  double high = std::numeric_limits<double>::infinity();

  bool IsOpen() const { return low < -std::numeric_limits<double>::max(); }
};

// Corrects the values of a grid, a column for each grid point, the last input running fastest. The
// grid shall lead from `places`, which run from 0 to 1, to `wanted`. Where there are no places
// values stay nearly as they are, and those of the grid points in `fixed` exactly.
BVMatrix FitGridValues(i32 gridSize, const BVMatrix& values, const BVMatrix& places,
                       const BVMatrix& wanted, const BVArray<i32>& fixed, GridRange range = {});
