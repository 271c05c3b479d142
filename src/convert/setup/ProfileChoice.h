// Which profiles a configuration starts with: those that stand for a colour space on this machine,
// and what a device link says about its two sides.
#pragma once

#include "base/io/FileSpec.h"

class BVConfiguration;
class BVDataBase;
class BVICCProfileBasic;
class BVOutputConditionList;
class BVProfileSpec;

// The installed profile that colours without a profile are taken to be in. A translation of
// "DefaultProfileCMYK" and its like names another one. Without such a profile the answer has no
// name.
BVFileSpec FindDefaultProfile(u32 colorType);
// The same as configurations name it. RGB and Lab have built-in profiles that serve where none is
// installed; other colours raise error 72 then.
BVString GetDefaultProfileReference(u32 colorType);
// Whether a new profile of that name could take the place of one that there is, or is built in.
bool CanReplaceDefaultProfile(const BVString& name);

// Takes the document's profile, the destination and the output intent from a device link. What the
// user should know of it is added to the messages.
void SetupFromDeviceLink(const BVICCProfileBasic& link, BVConfiguration& configuration,
                         const BVOutputConditionList& conditions, BVArray<BVString>& messages);

// Makes a profile the output intent. Error 9 for one that is no file.
void SetPDFXOutputIntentFromProfile(BVDataBase& configuration, const BVProfileSpec& profile,
                                    const BVOutputConditionList& conditions);
