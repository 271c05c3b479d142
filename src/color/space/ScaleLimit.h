// Finds how far colours may go before a transform leaves its range.
#pragma once

#include "math/linear/Vector.h"

class BVTrafo;

// The largest factor by which `direction` may be added to `base` so that no channel of the result
// comes closer to the ends of what the transform gives along that line than `margin`, a part of
// that range (0 is 1/255). The colour at the limit and its result stand in `input` and `output`.
double FindScaleLimit(BVTrafo& trafo, const BVVector& base, const BVVector& direction,
                      BVVector& input, BVVector& output, double margin = 0);
