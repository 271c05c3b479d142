// Transforms between the components of PDF colours, most of them from 0 to 1, and the colour values
// of this library, whose device colours run to 100 or 255. Gray turns round: PDF counts light, the
// library ink. Among named inks, RGB_R, RGB_G and RGB_B run to 255. Once made they are read only,
// so that threads may share them.
#pragma once

#include "color/space/NormTrafo.h"
#include "pdf/document/PageContents.h"
#include "pdf/object/Obj.h"

class BVTrafoList;

// From PDF to the library. Lab, and colours of a space without a type, keep their values.
class PDF2ColorTrafo : public BVNorm2ColorTrafo {
 public:
  explicit PDF2ColorTrafo(const PDFObj& space);
  explicit PDF2ColorTrafo(u32 type) : BVNorm2ColorTrafo(type) {}

  BVVector Apply(const BVVector& in) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override { return BVTrafo::ApplyColumns(in); }
};

// From the library to PDF.
class Color2PDFTrafo : public BVColor2NormTrafo {
 public:
  explicit Color2PDFTrafo(u32 type) : BVColor2NormTrafo(type) {}
  // For a type of 0 that of a CalRGB or CalGray space counts.
  Color2PDFTrafo(u32 type, const PDFObj& space);

  BVVector Apply(const BVVector& in) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override { return BVTrafo::ApplyColumns(in); }

 private:
  BVVector inkScale_;  // the full tone of each ink that the space names, or empty
};

// What a Separation or DeviceN space says its inks look like: from their amounts to colours of the
// alternate space. Null for a space without such a function.
BVPtr<BVTrafoList> NewPDFTintTrafo(const PDFObj& space);
// The function of such a space alone; null when its answers are no colours of the alternate.
BVPtr<BVTrafo> NewPDFTintFunction(const PDFObj& space);

// The colours of an Indexed space, as samples of 8 bits of its base. Fewer than the space counts
// are PDF error 18. When somebody wants to know of them, the samples of the others are 0, as
// viewers have it.
BVArray<u8> GetPDFIndexedLookup(const PDFObj& space, const PDFDamageHandler& onDamage = nullptr);
