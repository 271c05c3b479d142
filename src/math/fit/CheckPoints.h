// Repeated measurements: patches that were measured more than once become one value.
#pragma once

#include "math/linear/Matrix.h"

struct BVRepeatStatistics {
  i32 groups = 0, duplicates = 0;                    // of equal points, and the points in them
  double meanDifference = 0, largestDifference = 0;  // between two values of a group
};

// Groups the columns of `points` that are equal within the tolerance, and gives all members of a
// group the same point and value. The method is a CombineMethod; the default one takes the value
// that fits the other points better where two disagree. The columns stay: RemoveDuplicateColumns
// drops those that are no longer needed.
void CheckPointsByInterpolation(BVMatrix& points, BVMatrix& values, double tolerance,
                                i32 method = 0, BVRepeatStatistics* statistics = nullptr);
