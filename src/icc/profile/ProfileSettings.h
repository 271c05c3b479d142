// What profiles made by this library know of their making: the settings, and the profiles that a
// device link was calculated from. Functions of one profile serve one thread at a time, as it does.
#pragma once

#include "base/core/Templates.h"

class BVDataBase;
class BVFileSpec;
class BVICCProfile;
class BVICCProfileBasic;

// Empty without settings. `wasPacked` tells whether they were stored in the form that nobody reads
// at a glance.
BVPtr<BVDataBase> GetProfileSettings(const BVICCProfileBasic& profile, bool* wasPacked = nullptr);
void SetProfileSettings(BVICCProfile& profile, const BVDataBase& settings, bool pack);
// The same from the text of the tag. Of a damaged text what could be read.
BVPtr<BVDataBase> ParseProfileSettings(const BVString& text, bool* wasPacked = nullptr);

// The source profile of a device link, or its destination: the path of a listed file or, without
// one, what the link calls it. With `extract` a profile that stands in the link is written into the
// user's profile folder, never over another one.
BVString GetDeviceLinkProfile(const BVICCProfileBasic& link, bool destination, bool extract,
                              bool* found = nullptr);

// Where a profile of that name is or would be: in the folder it names (kNamedFolder) or the user's,
// or in another special folder. Error 18 when nobody can write there.
enum BVProfilePlace : u32 { kNamedFolder = 0, kUserFolder = 1 };
BVFileSpec ResolveProfileFile(const BVString& name, u32 place = kNamedFolder,
                              bool* exists = nullptr);
