// Questions about transforms that are answered by trying them.
#pragma once

#include "base/core/Types.h"

class BVTrafo;

// Whether each channel depends on the same channel of the source only, so that curves can replace
// the transform. Its own word counts (BVTrafo::kChannelwise), else it is tried on a grid. A
// negative tolerance is a thousandth of the range of the colour type; a null transform answers
// true.
bool IsChannelwise(BVTrafo* trafo, double tolerance = -1, i32 gridSize = 0);
bool TestChannelwise(BVTrafo* trafo, double tolerance = -1, i32 gridSize = 0);

// Whether the grays of the source stay on the straight line from white to black, at any speed. The
// tolerance counts in lengths of that line; a null transform answers false.
bool IsNeutralRampPreserved(BVTrafo* trafo, double tolerance);

// Whether the source's values are called RGB and are something else, such as YCC or XYB: the
// highest of all three are no white there, and the lowest no black.
bool HasOtherCodes(BVTrafo& trafo);
