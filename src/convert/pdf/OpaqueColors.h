// What a page paints in some colours, such as RGB, that hides all below it. Where the page looks as
// if there were nothing else, it can have the colours that it was painted with, and not those which
// its picture holds.
#pragma once

#include <map>
#include <utility>

#include "pdf/object/Geometry.h"
#include "pdf/object/Obj.h"

enum class OpaqueColors {
  kRGB,
  kLab,
  kGray,
  kGrayAndNeutral,  // with RGB text and graphics whose red, green and blue are equal
  kRGBAndMeasured,  // with gray and Lab, whose profiles tell the colour as well
  kAny,             // and inks, which stay printed over each other
};

// Takes out all else; other things that hide what is below become white. The document is a copy for
// nothing but this: pages may share what changes. Groups go as well, as nothing is left to mix in
// them, unless the page is to have the colours that they make of it.
void LeaveOpaqueColors(PDFDoc& document, const PDFObj& page, OpaqueColors colors,
                       bool keepsGroups = false);
// What is left on such a page lies in there, white aside. Not set where nobody knows.
PDFRect GetPDFOpaqueBox(PDFDoc& document, const PDFObj& page);

// Red, green and blue of text and graphics that are equal: a press can print it with black alone.
bool IsPDFNeutralRGB(const PDFObj& space, const BVArray<PDFObj>& values);
// The same of all colours of a gradient. A page may paint with one a million times.
class PDFNeutralShadings {
 public:
  bool Contains(const PDFObj& shading);

 private:
  std::map<u64, std::pair<PDFObj, bool>> known_;
};
