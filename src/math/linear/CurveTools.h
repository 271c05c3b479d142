// Tools for curves sampled at equal steps.
#pragma once

#include "math/linear/Matrix.h"

// `value` held between what its neighbours to the left (a, b) and right (c, d) predict.
double LimitByNeighbours(double a, double b, double value, double c, double d);
// Takes out bumps where the curve changes its direction. Equal values at both ends stay.
BVVector SmoothMonotone(const BVVector& curve);
BVMatrix SmoothMatrixRows(const BVMatrix& curves);

// Moves the highest point to `target` and stretches what lies on both sides. The ends stay, also
// when one of them is the highest point.
BVVector ScalePeakTo(const BVVector& curve, double target);

// `count` of the rising values, the ends among them, as evenly spread as can be had by adding one
// at a time.
BVVector SelectSpreadValues(const BVVector& values, i32 count);

// Narrows the bounds of each channel by the eigenvalues of the symmetric matrix (d, a; a, c) and by
// the limits e and b. Empty bounds begin with the eigenvalues.
void NarrowChannelBounds(BVVector& lower, BVVector& upper, const BVVector& e, const BVVector& d,
                         const BVVector& c, const BVVector& b, const BVVector& a);
