// Profiles as files of any kind that a host may ask for.
#pragma once

#include "base/core/Types.h"

class BVFileSpec;
class BVICCProfile;

// The kind of the file decides: a text gets the measurements that the profile was made from, a file
// of curves its tone curves, any other the profile, described by the file's name. One that was made
// for a display becomes that display's own. `version` is one of BVICCProfile's versions, or 0.
void SaveProfile(BVICCProfile& profile, const BVFileSpec& file, u32 version);
