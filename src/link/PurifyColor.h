// Takes the foreign inks out of a colour: what a conversion made of a pure source becomes pure
// again.
#pragma once

#include "link/ExceptionFlags.h"
#include "math/linear/Vector.h"

// `color` reduced to the structure of inks that `source` has, as far as the exceptions in `mask`
// ask for it: PurePrimaries, PureSecondaries, their single bits, PreserveZeroBlack, MaxCMY and
// ClipToEdge. With kExtraInksArePrimaries a further ink may be the one that stays.
BVVector PurifyColor(const BVVector& color, const BVVector& source, u32 mask,
                     u32 multiColorOptions = 0);

// The ink with most in a colour, the first of equal ones, but for black and those that are taken.
i32 FindStrongestInk(const BVVector& inks, i32 taken = -1, i32 alsoTaken = -1);
