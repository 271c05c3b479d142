// Profiles of strangers may have a good header and damaged tables behind it, which only shows when
// somebody wants a transform.
#pragma once

#include "icc/profile/ICCProfile.h"

// Whether a profile answers a transform to the PCS for every rendering intent; with `alsoBack` also
// the ones from there. This reads no samples, and takes microseconds.
bool HasAllTrafos(const BVICCProfile& profile, bool alsoBack = false);
