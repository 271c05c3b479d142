// How profiles are named in file names and assignments.
#pragma once

#include "base/io/Stream.h"
#include "icc/profile/ICCProfile.h"

BVString GetTrimmedName(const BVICCProfile& profile);  // the description without blanks around it
// Whether two descriptions mean one profile: letter case, blanks and the extension of a file at the
// end make no difference.
bool IsSameDescription(const BVString& a, const BVString& b);
// The ID of a profile in a buffer, as hexadecimal digits, whenever it was made: the buffer loses
// the date.
BVString GetProfileIDText(BVBuffer& profile);
BVString GetProfileIDText(const BVICCProfile& profile);
