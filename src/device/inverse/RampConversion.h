// Ramps through an inverse transform. Where several device values give nearly the same colour, a
// search for each colour by itself may jump between them; here each result is sought near its
// neighbours. The inverse within the transform is set up for the ramp and back again: nobody else
// may use it meanwhile.
#pragma once

#include "color/curve/VectorLinearization.h"

// The columns of `ramp` are its colours in order, which should have few equal neighbours. A
// tolerance above 0 also pulls results towards the line between their neighbours, the more the
// larger it is. A null transform is error 3.
BVMatrix ApplyRamp(BVTrafo* trafo, const BVMatrix& ramp, double tolerance);
// The same for 2, 3, 5, 9, 17, ... colours.
BVMatrix ApplyRampByHalving(BVTrafo* trafo, const BVMatrix& ramp, double tolerance);

// What a transform makes of each channel while all others are 0; values run from 0 to 1.
void SampleChannelCurves(BVTrafo& trafo, BVVectorLinearization& curves);
