// What a page paints with, as far as somebody asks who draws it as a picture, or converts it to a
// device that cannot overprint. Looks at the content, and at the forms in it.
#pragma once

#include "color/space/InkColorSpace.h"
#include "pdf/object/Doc.h"

struct PDFPagePaint {
  // Anything but RGB and gray, also as the space in which transparent objects are mixed.
  bool hasOtherColors = false;
  bool hasNamedInks = false;  // some of these have plates of their own
  bool hasRGB = false;
  // Inks are printed over what lies below, and would hide it without overprint. Black does not
  // count: it hides what is below anyway.
  bool printsOverOthers = false;
  // The spot colours among these. Lines do not count: those for cutting overprint nearly always.
  BVInkColorSpace spotsOverOthers;
  // The spaces of RGB that it paints with, as far as they are ICC-based or calibrated.
  BVArray<PDFObj> profileSpaces;
};

PDFPagePaint LookAtPDFPagePaint(const PDFObj& page);
