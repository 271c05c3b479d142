// The profiles that stand for a colour space on this machine, by names that everybody knows.
#pragma once

#include "base/io/FileSpec.h"

// The installed profile that colours without a profile are taken to be in. A translation of
// "DefaultProfileCMYK" and its like names another one. Without such a profile the answer has no
// name.
BVFileSpec FindDefaultProfile(u32 colorType);
// The same as configurations name it. RGB and Lab have built-in profiles that serve where none is
// installed. A press is named all the same, so that it counts once it is there. Other colours raise
// error 72.
BVString GetDefaultProfileReference(u32 colorType);
// Whether a reference is that to the press, where none is installed: such colours are of no known
// kind then.
bool IsMissingDefaultProfile(const BVString& reference);
// Under which name a profile is installed that another file brings along: its own, unless it would
// then take the place of a default one that there is, or is built in.
BVString GetNameBesideDefaults(const BVString& name);
