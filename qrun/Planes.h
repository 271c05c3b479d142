// Gradients with a color for each place, as browsers write them, for Ghostscript.
#pragma once

#include "pdf/object/Obj.h"

// `patterns` are the lists of patterns in resources, and the area is that of all pages together.
// True where anything changed.
bool HelpWithPlanes(PDFDoc& document, const BVArray<PDFObj>& planes,
                    const BVArray<PDFObj>& patterns, double pageArea);
