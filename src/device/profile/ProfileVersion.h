// Profiles say the same in another way from version 4 on: texts have languages, curves may be
// formulas, the white of displays is D50, and the black of perceptual and saturation tables is no
// longer 0.
#pragma once

#include "base/core/Types.h"

class BVICCProfile;

// Changes what a profile holds until it is one of that version (BVICCProfile::kVersion2 or
// kVersion4) with the same colours. One that is of that version already stays, and so it does with
// any other number.
void ChangeProfileVersion(BVICCProfile& profile, u32 version);
