// Which measured colours belong to which device values, when a file has one half of a chart only.
// The colours themselves prove it: they are the darker the more ink there is. No state.
#pragma once

#include "math/linear/Matrix.h"

class BVColorChart;

// The device values of the built-in chart that was measured; an empty matrix when these colours are
// those of no such chart, or in another order.
BVMatrix FindMeasuredChart(const BVMatrix& colors);

// The half that `other` has, colours or device values, in the order of the half that `chart` has:
// by the names of the patches where both have the same ones in another order, else as they stand.
BVMatrix PairPatches(const BVColorChart& chart, const BVColorChart& other);
