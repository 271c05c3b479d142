// Spaces of light that meet on one page, where pictures of what is mixed have only one of them.
#pragma once

#include "base/core/Types.h"

class BVICCProfile;

// Whether what is half transparent looks alike, whichever of the two it is mixed in.
bool MixLightAlike(const BVICCProfile& a, const BVICCProfile& b);
// The wider of two spaces has more of this. In the narrower one pictures would lose colours.
double CalcLightRange(const BVICCProfile& profile);
