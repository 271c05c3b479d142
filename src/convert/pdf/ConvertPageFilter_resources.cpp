// Colour spaces among the resources of a content, and the inline images that use them.
#include <utility>

#include "base/core/Error.h"
#include "convert/pdf/ColorSpaces.h"
#include "convert/pdf/ConvertPageFilter.h"
#include "convert/pdf/Images.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/object/PDFError.h"
#include "pdf/object/StreamFilters.h"

namespace {

// Under which the resources remember what a colour space became for such a use.
PDFAtom GetMapKey(PDFDoc& doc, PDFAtom name, const PDFColorUse& use) {
  BVString key = BVString::Format("%s.%u", name.CStr(), use.use);
  if (use.intent != "RelativeColorimetric"_pdf) {
    key += BVString::Format(".%d", GetPDFRenderingIntent(use.intent));
  }
  if (use.blackPoint != "Default"_pdf) key += BVString::Format(".%s", use.blackPoint.CStr());
  return doc.InternName(key);
}

}  // namespace

PDFAtom PDFConvertPageFilter::ConvertResourceColorSpace(PDFAtom name, const PDFColorUse& use,
                                                        BVPtr<BVTrafo>& trafo, bool searchParent) {
  const PDFAtom key = GetMapKey(*doc_, name, use);
  const PDFObj spaces = GetResourceCategory("ColorSpace"_pdf, false);
  PDFObj map = spaces.GetType() == PDFObj::kDict ? spaces.DictGet("_BV_MAP"_pdf) : PDFObj();
  const PDFAtom known = map.IsNull() ? PDFAtom() : map.DictGetName(key, PDFAtom());
  const bool isKnown = known && !LookupColorSpace(known, false).IsNull();

  const PDFObj source = LookupColorSpace(name, isKnown || !searchParent || !parent_);
  if (source.IsNull()) {
    PDFConvertPageFilter* const parent = BVCast<PDFConvertPageFilter>(parent_);
    if (!parent) BVRaise(BVError::UnexpectedErr, "PDFColorProcessor", 1982);
    return parent->ConvertResourceColorSpace(name, use, trafo, true);
  }
  const PDFConvertedSpace converted = processor_.GetColorSpaces().Convert(source, use);
  trafo = converted.trafo;
  if (isKnown) return known;
  if (converted.space.IsNull()) {
    trafo = nullptr;
    return name;
  }
  const PDFAtom newName = AddColorSpaceResource(converted.space);
  if (map.IsNull()) {
    map = doc_->NewDict(false);
    GetResourceCategory("ColorSpace"_pdf, true).DictSet("_BV_MAP"_pdf, map);
  }
  map.DictSet(key, newName);
  return newName;
}

void PDFConvertPageFilter::ConvertInlineImages(i32 first, i32 count) {
  for (i32 i = first; i < first + count; ++i) {
    if (std::as_const(elements_).GetElement(i)->GetOperator() != "BI"_pdf) continue;
    ConvertInlineImage(*elements_.GetElement(i)->AsPaintElement(true));
  }
}

void PDFConvertPageFilter::ConvertInlineImage(PDFPaintElement& element) {
  if (element.TestFlags(PDFElement::kKeepColors)) return;
  const PDFObj image = element.GetObject();
  const PDFObj entry = GetImageDictEntry(image, "ColorSpace"_pdf, true);
  PDFObj space = ExpandPDFInlineColorSpace(entry);
  if (space.GetType() == PDFObj::kName) {
    space = LookupColorSpace(space.GetName(), true);
    SetImageDictEntry(image, "ColorSpace"_pdf, space, true);
  }
  const PDFObj converted = processor_.GetImages().ConvertInline(
      image, element.GetGraphicState(), GetResourceCategory("ColorSpace"_pdf, false),
      !element.TestFlags(PDFElement::kRawInlineImage));
  element.SetObject(converted);
  const PDFObj newSpace = GetImageDictEntry(converted, "ColorSpace"_pdf, true);
  SetImageDictEntry(converted, "ColorSpace"_pdf,
                    PDFObj::Equals(newSpace, space) ? entry : AddColorSpaceResource(newSpace),
                    true);
}
