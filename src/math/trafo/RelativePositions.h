// How evenly a transform spreads a line of colours; tone curves are made from it.
#pragma once

#include "math/linear/Vector.h"

class BVTrafo;

// For `count` colours at equal steps from a to b: how far each lies, after the transform, on the
// way from one end to the other, from 0 to 1.
BVVector CalcRelativePositions(BVTrafo* trafo, const BVVector& a, const BVVector& b, i32 count);
