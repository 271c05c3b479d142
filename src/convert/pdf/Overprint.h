// Converting a colour changes which inks it paints, and so what it takes away from what lies below
// when it overprints. These corrections keep the look of the page.
#pragma once

#include "convert/pdf/ColorProcessor.h"

// What something is painted with.
struct PDFPaintedColor {
  PDFAtom name;  // of the space, in the resources
  PDFObj space;
  BVArray<PDFObj> values;
  bool overprint = false;
  u32 overprintMode = 0;
};

// Inks that came out as zero leave the space, where they overprinted before; or the overprint mode
// is switched off.
void PreserveOverprint(PDFConvertPageFilter& filter, const PDFPaintedColor& source,
                       PDFPaintedColor& result);
// Whether the result paints, or spares, other inks than the source.
bool HasOverprintProblem(PDFColorProcessor& processor, const PDFPaintedColor& source,
                         const PDFPaintedColor& result);
