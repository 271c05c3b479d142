// Device links that image correlation compares colours with. They take long to compute, so each is
// written to a file once: "Profiles" among the resources may hold them, else they stand in the
// folder that all users of the host share. Those of profiles without a file stay in memory.
#pragma once

#include "icc/profile/ProfileSpec.h"

class BVProgress;

// From CMYK to the CMY that looks about the same, whatever the press.
BVPtr<BVICCProfile> GetCMYReferenceProfile();
// From that CMY to CMYK as the candidate separates it. `key` tells the candidate from all others.
BVPtr<BVICCProfile> GetSeparationLink(BVProfileSpec& candidate, const BVString& key,
                                      BVProgress* progress);
// From CMYK to the nearest CMYK that the candidate's tables give.
BVPtr<BVICCProfile> GetIntegrityLink(BVProfileSpec& candidate, const BVString& key,
                                     BVProgress* progress);
