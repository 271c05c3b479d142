// Which measured colours belong to which device values, when a file has one half of a chart only.
// The colours themselves prove it: they are the darker the more ink there is. No state.
#pragma once

#include "base/core/Array.h"
#include "math/linear/Matrix.h"

class BVColorChart;

// The device values of the built-in chart that was measured; an empty matrix when these colours are
// those of no such chart, or in another order.
BVMatrix FindMeasuredChart(const BVMatrix& colors);

// Where patches stand in two halves of a chart, in the order of the first one.
struct BVPatchPairs {
  BVArray<i32> first, second;
};

// Which colours belong to which device values: by the names of the patches where both halves have
// the same ones in another order, else as they stand. Halves of different size have those pairs
// whose names are in both; none, if the colours do not prove them.
BVPatchPairs FindPatchPairs(const BVColorChart& chart, const BVColorChart& other);
