// What the library asks of the displays of this machine. A server or a test has none to ask, so
// that they are described in files, in the maker's folder of the application data: "Displays.txt"
// is only read, see docs/displays.md; what is loaded into the displays goes into files beside it.
//
// Functions that can fail answer with an errno number, 0 being success; none raises. Whoever
// changes something keeps other threads out: MonitorMgr does.
#pragma once

#include "base/io/FileSpec.h"

namespace displays {

struct Display {
  BVString name;
  BVString monitor;   // the device behind it, empty when there is none
  BVString deviceID;  // what profiles are tied to
  i32 left = 0, top = 0, right = 0, bottom = 0;
  bool isPrimary = false;
  BVArray<u8> edid;  // what the monitor says of itself
};
BVArray<Display> List();

// What the video card applies to the pixels: 256 values for red, then those for green and blue.
constexpr i32 kRampSize = 3 * 256;
bool HasRamp(const BVString& name);
i32 ReadRamp(const BVString& name, u16* ramp);
i32 WriteRamp(const BVString& name, const u16* ramp);

// Ties a file among the user's profiles to a device. The newest tie wins.
i32 AssociateProfile(const BVString& fileName, const BVString& deviceID);
i32 DisassociateProfile(const BVString& fileName, const BVString& deviceID);
BVFileSpec GetProfile(const BVString& name);  // an empty path when the display has none

}  // namespace displays

extern template class BVArray<displays::Display>;
