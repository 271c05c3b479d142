// Profiles one after the other, as one chain of transforms. Each is passed from its device to the
// PCS or back, whichever the colours so far fit; a device between two others is passed both ways,
// which shows the colours that it can reproduce.
#pragma once

#include "base/core/Templates.h"

class BVFileSpec;
class BVICCProfile;
class BVTrafo;
class BVTrafoList;

enum class BVProfileSide { kDevice, kPCS };

// Appends one profile, tried first from the side where the last one ended, and answers the side for
// the next one. Colours that fit neither side are error 10.
BVProfileSide AppendProfileTrafo(BVTrafoList& list, const BVICCProfile& profile, i32 intent,
                                 BVProfileSide side);

// Null profiles are left out. `intents` has an entry for each profile, or is null for 0 throughout;
// a profile that gets its colours from another one takes the entry of that one. With `endInPCS` a
// device at the end is passed both ways as well.
void ConcatProfiles(BVTrafoList& list, i32 count, const BVICCProfile* const* profiles,
                    const u32* intents, bool endInPCS = false);
void ConcatProfileFiles(BVTrafoList& list, i32 count, const BVFileSpec* const* files,
                        const u32* intents, bool endInPCS = false);

// For the intent of relative lightness: from the white of one profile to the lightest white of that
// tint that the other device reaches. Null for other intents.
BVPtr<BVTrafo> AdaptWhiteForIntent(const BVICCProfile& source, const BVICCProfile& destination,
                                   i32 intent);
// Stores the tone curve from black to white, of the transform or of the profile's own one.
void SetBlackTRCFromTrafo(BVICCProfile& profile, BVTrafo* trafo);
