// Builds tone curves from other things.
#pragma once

#include "color/curve/VectorLinearization.h"

// What a transform does to each channel while the others stay at their lowest value; the rest of it
// is lost. Null for a null transform or one without channels; error 3 when it changes the type.
BVPtr<BVColorLinearization> NewLinearizationFromTrafo(BVTrafo* trafo);
