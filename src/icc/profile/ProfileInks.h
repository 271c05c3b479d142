// Names and colours of a profile's device channels: from its table of colorants or, without one,
// from what its colour space means. The table holds ASCII; letters that this lacks, such as those
// of Greek, stand in the settings of our profiles. `outputSide` asks for the colours that a device
// link ends in; other profiles have none there but those of a table.
#pragma once

#include "color/separation/PressInks.h"
#include "math/linear/Vector.h"

class BVICCProfile;
class BVICCProfileBasic;

// The well-known names of CMY, CMYK, GRAY and RGB, and the table of all others; a table without
// such a well-known space counts only for n colours, or with `useTableAlways`.
BVInkColorSpace GetProfileInkNames(const BVICCProfileBasic& profile, bool outputSide,
                                   bool useTableAlways = false);

// Empty for a channel that there is not. `style` as in BVColors::GetChannelName. The colour is of
// the connection space (Lab in links) or, without a table, one to draw the channel in.
BVString GetProfileInkName(const BVICCProfileBasic& profile, i32 channel, bool outputSide,
                           i32 style = 0);
BVVector GetProfileInkColor(const BVICCProfileBasic& profile, i32 channel, bool outputSide);

// The inks of the press that a profile is for. What its tables never print is off. Those that a
// device link begins with are told by its table alone.
BVPressInks FindPressInks(const BVICCProfile& profile);
// Turns light inks off, unless the profile has them share the tones of the dark ones: a search for
// each colour would take them in spots.
void LeaveOutLightInks(BVPressInks& inks, const BVICCProfile& profile);

// These change an entry of the table, and nothing where there is none. Colours may be of any
// colorimetric type.
void SetProfileInkName(BVICCProfile& profile, i32 channel, const BVString& name, bool outputSide);
void SetProfileInkColor(BVICCProfileBasic& profile, i32 channel, const BVVector& color,
                        bool outputSide);
