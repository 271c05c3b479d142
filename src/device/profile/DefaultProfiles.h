// Profiles that are always there, and tools that make new profiles of old ones.
#pragma once

#include "icc/profile/ICCProfile.h"

class BVProgress;

// "Default Lab Profile" (abstract, changes nothing), "Adobe RGB", "sRGB", and "InkAmountCMYK.icc",
// a device link that shows the sum of four inks as gray, 400 % as 100. Null for any other name.
BVPtr<BVICCProfile> GetDefaultProfile(const BVString& name);
BVString
GetProfileCopyright();  // of the profiles that the library makes; the settings can change it

// A printer profile whose device is driven with gray and prints it with black ink.
BVPtr<BVICCProfile> MakeGrayProfile(const BVICCProfile& profile);

// A printer profile that shows what `profile` makes of colours: for a device link driven with the
// colours of its source, whose profiles must be installed (else error 3), for others with RGB.
BVPtr<BVICCProfile> MakeSimulationProfile(const BVICCProfile& profile,
                                          BVProgress* progress = nullptr);

// Samples a table anew with another number of grid points; a profile without it stays as it is, and
// one that is not of 16 bits ('mft2') is error 1. Curves move into the grid.
void ResampleLutTag(BVICCProfile* profile, u32 signature, i32 gridSize,
                    BVProgress* progress = nullptr);
