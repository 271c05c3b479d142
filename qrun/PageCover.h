// An image in other colours that lies over the image of a page. It shows what the page paints in
// them and nothing is mixed with: RGB that the inks of the page may not print, or gray that is to
// be printed with black alone.
#pragma once

#include "base/core/Templates.h"
#include "base/io/FileSpec.h"
#include "base/io/Stream.h"

// Takes three TIFF images of one size: the page, in inks or in RGB, and what it paints in opaque
// colours of one kind alone (OpaqueColors.h), drawn like the page and in RGB or gray. Where the
// first two look the same, the third is to be seen: it becomes white elsewhere, and the first one
// may lose what lies well below it.
//
// Answers the stencil of the third, a bit for each pixel that is not seen, or null when none is. A
// page whose colours have become others has a model: the same page before, which is compared then.
enum class Below { kStays, kGoes };
BVPtr<BVBuffer> CoverPage(const BVFileSpec& page, const BVFileSpec& part, const BVFileSpec& cover,
                          Below below, const BVFileSpec& model = BVFileSpec());

// The same where all three have the same colours: the third one is painted into the page.
void PaintCoverInto(const BVFileSpec& page, const BVFileSpec& part, const BVFileSpec& cover);

// The same for gray on a page in inks, which needs no image over it: what the third one shows
// becomes black ink alone, below other plates as well. An RGB image that lies over the page lets it
// be seen; it may be unnamed.
void PrintBlackAlone(const BVFileSpec& page, const BVFileSpec& part, const BVFileSpec& gray,
                     const BVFileSpec& rgb);

// A cover that was drawn in wide RGB (LabImages.h) gets samples of Lab.
void TurnIntoLab(const BVFileSpec& cover);
