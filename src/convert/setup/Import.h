// Brings files from other installations into this one: configurations with the profiles, presets
// and gradations that they need, single presets and profiles, and libraries of spot colours.
#pragma once

#include "spot/SpotColor.h"

class BVColorServer;

// Goes by the kind of the file; files that hold nothing of all that are ignored. The server's event
// log hears of everything that is new. Error 63 for a file of a newer program, before anything is
// changed. A configuration that fails keeps no other from being imported; the first such error is
// raised at the end.
void ImportConfigurations(BVColorServer& server, const BVFileSpec& file);

// The libraries of spot colours that a file holds: one for each condition of measurement.
BVArray<BVPtr<BVSpotColorsLib>> ReadSpotColorLibraries(const BVFileSpec& file);

// Adds the colours of a CxF text that the library lacks. The text tells of the colour with that
// name, whatever it calls it.
void AddSpotColorsFromCxF(BVSpotColorsLib& library, const BVString& name, const BVString& text);
