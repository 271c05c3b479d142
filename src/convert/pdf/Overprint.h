// Converting a colour changes which inks it paints, and so what it takes away from what lies below
// when it overprints. These corrections keep the look of the page.
#pragma once

#include "convert/pdf/ColorProcessor.h"

// What something is painted with.
struct PDFPaintedColor {
  PDFAtom name;  // of the space, if it has one in the resources
  PDFObj space;
  BVArray<PDFObj> values;
  PDFObj pattern;  // which the last value names
  bool overprint = false;
  u32 overprintMode = 0;
  bool isConverted = false;  // has another space or other values than the source
};

// The result covers what the source covers, and leaves below it what that leaves: inks go from its
// space or become zero, all of them are named, or the overprint mode changes.
void PreserveOverprint(PDFConvertPageFilter& filter, const PDFPaintedColor& source,
                       PDFPaintedColor& result);
// Whether an ink of zero leaves what is below in the blend mode that the state has. Overprint could
// only do harm then: what it leaves alone is blended with itself.
bool BlendingSparesInks(const PDFGraphicState& state);
// Whether colours of RGB or its like, or with a profile, are plain inks after a conversion.
bool BecomesInks(const PDFObj& sourceSpace, const PDFObj& resultSpace);
// The colour space of an image or a gradient, and of what a colour paints.
PDFObj GetPaintedSpace(const PDFObj& object);
PDFObj GetPaintedSpace(const PDFPaintedColor& color);
// Whether the colour overprints, and the mode decides about its zeros: it does so for CMYK alone.
bool DependsOnOverprintMode(const PDFPaintedColor& color);
// Gives CMYK by the names of its inks, which are all painted in any mode.
void NameProcessInks(PDFColorProcessor& processor, PDFPaintedColor& color);
// Whether it depends on the colour which inks PreserveOverprint leaves in its space.
bool MayDropInks(PDFColorProcessor& processor, const PDFPaintedColor& source,
                 const PDFPaintedColor& result);
// Whether PreserveOverprint has found that nothing is seen of the colour.
bool IsHidden(PDFColorProcessor& processor, const PDFPaintedColor& result);
// Colours of one kind are treated alike by PreserveOverprint, unless it changes their inks.
i32 GetOverprintKind(PDFColorProcessor& processor, const PDFPaintedColor& source,
                     const PDFPaintedColor& result);
// Whether the result paints, or spares, other inks than the source.
bool HasOverprintProblem(PDFColorProcessor& processor, const PDFPaintedColor& source,
                         const PDFPaintedColor& result);
