// Help for Ghostscript with Lab. It draws no pages in it, and takes the samples of Lab images for
// those of the widest range, whatever their colour space or their "Decode" entry says.
#pragma once

#include "pdf/object/Obj.h"

// Gives those of the images that are in Lab, or have a palette of it, samples of that range.
// Answers whether any had others.
bool WidenLabRange(PDFDoc& document, const BVArray<PDFObj>& images);

// Of an RGB that holds nearly all there is to see, and what pixels in it are in Lab.
void WriteWideRGBProfile(const BVFileSpec& file);
void ConvertWideRGBToLab(u8* pixels, i32 count);
