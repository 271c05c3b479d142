// Ghostscript 10.0 takes the operand of "cs" and "CS" for a device colour space when it is one of
// the short names that these have in inline images: G, RGB, CMYK. A spot colour that the resources
// call so is lost.
#pragma once

#include "pdf/object/Obj.h"

// Whether a dictionary of colour spaces has such a name.
bool HasShortSpaceName(const PDFObj& spaces);
// Gives colour spaces of that kind a second name, which all contents then use. Inline images keep
// the short ones: there they are those of the device.
void RenameSpaces(PDFDoc& document, const BVArray<PDFObj>& pages, const BVArray<PDFObj>& spaces);
