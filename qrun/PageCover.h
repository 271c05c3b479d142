// An image in other colours that lies over the image of a page. It shows what the page paints in
// them and nothing is mixed with: RGB that the inks of the page may not print, or gray that is to
// be printed with black alone.
#pragma once

#include "base/core/Templates.h"
#include "base/io/FileSpec.h"
#include "base/io/Stream.h"
#include "pdf/object/Geometry.h"
#include "pdf/object/Obj.h"

// Where a part of a page begins, in pixels.
struct PagePlace {
  i32 left = 0, bottom = 0;
};

// Most pages have few opaque colours of one kind. Makes one where nothing else is left so small
// that it just holds them, and answers where that part lies in the page.
PagePlace CropToOpaqueColors(PDFDoc& document, const PDFObj& page, double resolution);

// What a page paints in opaque colours of one kind alone (OpaqueColors.h): two TIFF images of one
// size, drawn like the page, and in RGB or gray. They may show a part of the page.
struct OpaquePart {
  BVFileSpec likePage, cover;
  PagePlace place;
};

// An image that lies over the page.
struct PageCover {
  BVPtr<BVBuffer> stencil;  // a bit for each pixel that is not seen; null when none is
  PDFRect place;            // in a page whose width and height are 1
};

// The page is a TIFF image, too, in inks or in RGB. Where the part that is drawn like it looks the
// same, the cover is to be seen: it becomes white elsewhere, and the page may lose what lies well
// below it. The cover becomes as large as the page, or just holds all that is seen.
//
// A page whose colours have become others has a model: the same page before, which is compared
// then.
enum class Below { kStays, kGoes };
enum class CoverSize { kPage, kSeen };
PageCover CoverPage(const BVFileSpec& page, const OpaquePart& part, Below below, CoverSize size,
                    const BVFileSpec& model = BVFileSpec());

// The same where all have the same colours: the cover is painted into the page.
void PaintCoverInto(const BVFileSpec& page, const OpaquePart& part);

// The same for gray on a page in inks, which needs no image over it: what the cover shows becomes
// black ink alone, below other plates as well. An RGB image that lies over the page lets it be
// seen; it may be unnamed.
void PrintBlackAlone(const BVFileSpec& page, const OpaquePart& part, const BVFileSpec& rgb);

// A cover that was drawn in wide RGB (LabImages.h) gets samples of Lab.
void TurnIntoLab(const BVFileSpec& cover);
