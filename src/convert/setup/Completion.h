// Completes the keys of a configuration that follow from others: presets of device links, the
// output intent, and the words that stand for profiles. All work on the current configuration.
#pragma once

#include "base/settings/ConfigurationKeys.h"

class BVConfiguration;
class BVOutputConditionList;

// key::TrivoLinkPresetCMYK and its like: the preset for documents in CMYK, RGB, gray or n colours.
inline constexpr i32 kTrivoLinkPresetKeyCount = 4;
BVKeyName GetTrivoLinkPresetKey(i32 index);  // error 7 outside the four

// Takes the presets over from the method of that name. Answers whether there is such a method;
// without one the keys may still change for "SaveInk" and "TACReduction".
bool ApplyTrivoLinkPreset(BVConfiguration& configuration);
// With the method "Custom", chooses the first preset that fits where none is named.
void CompleteCustomTrivoLinkPresets(BVConfiguration& configuration);

// Fills or clears what a PDF says about its output intent, as key::PDFXOutputIntent asks. A profile
// that belongs to no standard condition is described as "Custom", or left alone.
void UpdatePDFXOutputIntent(BVConfiguration& configuration, const BVOutputConditionList& conditions,
                            bool describeCustom);

// Puts profiles in place of "$DEFAULTCMYKPROFILE" and its like, and the value of another key in
// place of "$" and its name. Error 72 when there is no default profile.
void ResolveDefaultProfiles(BVConfiguration& configuration);
