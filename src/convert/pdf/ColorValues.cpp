#include "convert/pdf/ColorValues.h"

#include "color/space/Colors.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/ColorTrafos.h"
#include "pdf/object/PDFError.h"

namespace {

// Pages have a colour for each object: the transforms of the usual types are made once. Named inks
// have scales of their own, whatever their number.
template <class Trafo>
Trafo* FindSharedTrafo(u32 type, const PDFObj& space) {
  static Trafo rgb(kColorRGB), cmyk(kColorCMYK), gray(kColorGray);
  if (HasPDFNamedInks(space)) return nullptr;
  return type == kColorRGB    ? &rgb
         : type == kColorCMYK ? &cmyk
         : type == kColorGray ? &gray
                              : nullptr;
}

}  // namespace

BVVector PDFColorToVector(const BVArray<PDFObj>& values, const PDFObj& space) {
  const u32 type = GetPDFColorSpaceType(space);
  const i32 count = BVColors::GetChannelCount(type), surplus = values.GetCount() - count;
  if (!type || surplus < 0) {
    ThrowPDFError(pdfErrUnknownColorSpace, "color space not supported", "PDFColorProcessor",
                  __LINE__);
  }
  BVVector color(count, type);
  for (i32 i = 0; i < count; ++i) color[i] = values[surplus + i].GetReal();
  PDF2ColorTrafo* const shared = FindSharedTrafo<PDF2ColorTrafo>(type, space);
  return shared ? shared->Apply(color) : PDF2ColorTrafo(space).Apply(color);
}

BVArray<PDFObj> VectorToPDFColor(const BVVector& color, const PDFObj& space) {
  Color2PDFTrafo* const shared = FindSharedTrafo<Color2PDFTrafo>(color.GetType(), space);
  const BVVector result =
      shared ? shared->Apply(color) : Color2PDFTrafo(color.GetType(), space).Apply(color);
  BVArray<PDFObj> values;
  values.Reserve(result.GetDim());
  for (i32 i = 0; i < result.GetDim(); ++i) values.Add(PDFObj(result[i]));
  return values;
}

BVArray<PDFObj> ConvertPDFColor(const BVArray<PDFObj>& values, const PDFObj& srcSpace,
                                const PDFObj& dstSpace, BVTrafo& trafo) {
  return VectorToPDFColor(trafo.Apply(PDFColorToVector(values, srcSpace)), dstSpace);
}

void SetPDFColorArray(const PDFObj& array, const BVVector& color, const PDFObj& space) {
  for (i32 i = array.ArraySize() - 1; i >= 0; --i) array.ArrayRemove(i);
  for (const PDFObj& value : VectorToPDFColor(color, space)) array.ArrayAppend(value);
}
