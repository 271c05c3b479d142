// Colour spaces of PDF documents out of ICC profiles, and work on the inks that spaces of a
// document have already. New spaces are references to new objects.
#pragma once

#include "color/space/InkColorSpace.h"
#include "math/linear/Vector.h"
#include "pdf/object/Obj.h"

class BVProfileSpec;
class BVReport;

// The inks of a printer, or those that a device link ends in, as a DeviceN space over Lab. Null
// without a profile. A link that does not name its inks gets a warning in the report, if there is
// one.
PDFObj CreatePDFProfileDeviceNColorSpace(BVProfileSpec& profile, PDFDoc& doc,
                                         BVReport* report = nullptr);
// A space that holds the profile itself. Null for anything but a profile of RGB, CMYK or gray, and
// for one that is not of the wanted type.
PDFObj CreatePDFICCBasedColorSpace(PDFDoc& doc, BVProfileSpec& profile, u32 wantedType = 0);
// Only names inks, for a space that gets its alternate and its function later.
PDFObj CreatePDFSpotColorSpaceWithoutTint(const BVInkColorSpace& inks, PDFDoc& doc);

// Tells what each ink of a DeviceN space looks like alone. Too few colours are error 7.
void AddPDFDeviceNColorants(const PDFObj& space, const BVInkColorSpace& inks,
                            const BVArray<BVVector>& values);
// Changes the name in all Separation and DeviceN spaces of the list. False when one has both names:
// it stays, since two inks of a space cannot have one name.
bool RenamePDFColorant(PDFDoc& doc, const BVArray<PDFObj>& spaces, const BVString& oldName,
                       const BVString& newName);
