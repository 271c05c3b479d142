// The last step of a table from colours to inks: values for the points of its grid that print what
// they should, at the points and between them, while the inks run evenly from point to point.
#pragma once

#include "math/linear/Matrix.h"

class BVTrafo;

// Colours as Lab, and where they lie in the grid, which runs from 0 to 1.
struct GridAims {
  BVMatrix places, colors;
  i32 ink = -1;        // one whose amount matters as well, or -1
  BVVector amounts{};  // of it at each place, in percent
};

// Moves the inks of a grid, a column in percent for each grid point, the last input running
// fastest. `print` leads from them to Lab. All of the `printed` colours can be reached. Nobody
// knows of the `wanted` ones: those that the grid misses by `farthest` or more don't count. What is
// `fixed` stays as it is. A thorough fit is nearer to all colours; it suits inks that change
// evenly from the start.
BVMatrix FitGridInks(i32 gridSize, const BVMatrix& inks, const GridAims& printed,
                     const GridAims& wanted, double farthest, const BVArray<i32>& fixed,
                     bool isThorough, BVTrafo& print);

// What a grid prints at places between its points.
BVMatrix PrintGridInks(i32 gridSize, const BVMatrix& inks, const BVMatrix& places, BVTrafo& print);

// Between the points of the grid, colours beyond what can be printed may get lighter again on their
// way to black, and the `black` ink may run back, where there is one (-1 if it may). `ramps` has
// `steps` places for each such way, from light to dark. Answers the places that should change, with
// their colours; none where all ramps get darker.
struct RampAims {
  GridAims aims;
  double faults = 0;  // of all ramps together, the largest of which count most
};
RampAims FindDarkerRamps(i32 gridSize, const BVMatrix& inks, const BVMatrix& ramps, i32 steps,
                         i32 black, BVTrafo& print);
// Moves the inks of a grid towards such colours, while the `held` places keep theirs.
BVMatrix MoveGridInks(i32 gridSize, const BVMatrix& inks, const GridAims& aims,
                      const BVMatrix& held, const BVArray<i32>& fixed, BVTrafo& print);

// Moves the inks of a grid, and evenly those beside them, so that it leads nearer to the `wanted`
// ones at a few places.
BVMatrix PullGridInks(i32 gridSize, const BVMatrix& inks, const BVMatrix& places,
                      const BVMatrix& wanted, const BVArray<i32>& fixed);

// Of a large grid every so many points are searched; those between them follow.
i32 GetSearchedStep(i32 gridSize);
// Adds the searched points around each place. What is printed there stays while these are fixed.
void AddPointsAround(BVArray<i32>& points, i32 gridSize, const BVMatrix& places);
