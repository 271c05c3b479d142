// An RGB image that lies over a page drawn in inks. It shows what the page paints in RGB and
// nothing is mixed with, in colours that its inks may not print.
#pragma once

#include "base/core/Templates.h"
#include "base/io/FileSpec.h"
#include "base/io/Stream.h"

// Takes three TIFF images of one size: the page in inks, and what it paints in opaque RGB alone
// (OpaqueRGB.h), in CMYK and in RGB. Where the first two look the same, the third is to be seen: it
// becomes white elsewhere, and the first one may lose what lies well below it.
//
// Answers the stencil of the third, a bit for each pixel that is not seen, or null when none is.
enum class Below { kStays, kGoes };
BVPtr<BVBuffer> CoverPage(const BVFileSpec& page, const BVFileSpec& inks, const BVFileSpec& rgb,
                          Below below);
