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
  // What a press prints with black alone, where somebody wants it; white does not count.
  bool hasGray = false, hasNeutralRGB = false;
  // Gray with a profile, and Lab: who draws the page as a picture would mix them of all inks.
  bool hasMeasuredColors = false, hasLab = false;
  // By its own group; pages without one are mixed in the colours of the device.
  bool isMixedInRGB = false;
  // Inks or gray, in groups of RGB: the page itself, or forms in it.
  bool hasInksInRGB = false;
  // Mixed as inks never do, as in a glow. Shadows and what is half transparent look much the same.
  bool hasGlows = false;
  // Inks are printed over what lies below, and would hide it without overprint. Black does not
  // count: it hides what is below anyway.
  bool printsOverOthers = false;
  // The spot colours among these. Lines do not count: those for cutting overprint nearly always.
  BVInkColorSpace spotsOverOthers;
  // The spaces of RGB that it paints with, as far as they are ICC-based or calibrated.
  BVArray<PDFObj> profileSpaces;
};

PDFPagePaint LookAtPDFPagePaint(const PDFObj& page);
// Reads the content of all pages: whoever asks twice keeps the answer.
BVArray<PDFPagePaint> LookAtPDFPages(const BVArray<PDFObj>& pages);
// The numbers of the pages, from 1 on, of which that is true.
BVArray<i32> FindPDFPages(const BVArray<PDFPagePaint>& pages, bool PDFPagePaint::*what);
