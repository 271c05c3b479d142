// Which profiles a configuration starts with: what a device link says about its two sides, and the
// output intent. Those that stand for a colour space on this machine are in UsualProfiles.h.
#pragma once

#include "base/io/FileSpec.h"

class BVConfiguration;
class BVICCProfileBasic;
class BVOutputConditionList;

// Takes the document's profile, the destination and the output intent from a device link. What the
// user should know of it is added to the messages.
void SetupFromDeviceLink(const BVICCProfileBasic& link, BVConfiguration& configuration,
                         const BVOutputConditionList& conditions, BVArray<BVString>& messages);
