// The last step of a table from colours to inks: values for the points of its grid that print what
// they should, at the points and between them, while the inks run evenly from point to point.
#pragma once

#include "math/linear/Matrix.h"

class BVTrafo;

// Colours as Lab, and where they lie in the grid, which runs from 0 to 1.
struct GridAims {
  BVMatrix places, colors;
};

// Moves the inks of a grid, a column in percent for each grid point, the last input running
// fastest. `print` leads from them to Lab. All of the `printed` colours can be reached. Nobody
// knows of the `wanted` ones: those that the grid misses by `farthest` or more don't count. What is
// `fixed` stays as it is.
BVMatrix FitGridInks(i32 gridSize, const BVMatrix& inks, const GridAims& printed,
                     const GridAims& wanted, double farthest, const BVArray<i32>& fixed,
                     BVTrafo& print);
