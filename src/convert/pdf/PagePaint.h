// What a page prints over other things. A device that cannot overprint would hide these. Looks at
// the content, and at the forms in it.
#pragma once

#include "color/space/InkColorSpace.h"
#include "pdf/object/Doc.h"

struct PDFPagePaint {
  // Inks are printed over what lies below. Black does not count: it hides that anyway.
  bool printsOverOthers = false;
  // The spot colours among these. Lines do not count: those for cutting overprint nearly always.
  BVInkColorSpace spotsOverOthers;
};

PDFPagePaint LookAtPDFPagePaint(const PDFObj& page);
