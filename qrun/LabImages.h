// Help for Ghostscript with Lab: it takes the samples of Lab images for those of the widest range,
// whatever their colour space or their "Decode" entry says.
#pragma once

#include "pdf/object/Obj.h"

// Gives those of the images that are in Lab, or have a palette of it, samples of that range.
// Answers whether any had others.
bool WidenLabRange(PDFDoc& document, const BVArray<PDFObj>& images);
