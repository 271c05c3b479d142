// The resources of the written content, and the inline images that use them.
#include <algorithm>
#include <iterator>
#include <utility>

#include "convert/pdf/ConvertPageFilter.h"
#include "convert/pdf/Images.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/Resources.h"
#include "pdf/object/PDFError.h"
#include "pdf/object/StreamFilters.h"

namespace {

// What a content names in its operators. All else in its resources stays as it is.
constexpr PDFAtom kOwnCategories[] = {"ColorSpace"_pdf, "XObject"_pdf,   "Shading"_pdf,
                                      "Pattern"_pdf,    "ExtGState"_pdf, "Properties"_pdf};

bool IsDict(const PDFObj& value) {
  return value.GetType() == PDFObj::kDict;
}

}  // namespace

// The name under which the written content finds an object: the wanted one, if no other object has
// it already.
PDFAtom PDFConvertPageFilter::UseResource(PDFAtom category, PDFAtom name, const PDFObj& object,
                                          const char* prefix) {
  PDFObj entries = ownResources_.DictGet(category);
  if (entries.IsNull()) {
    entries = doc_->NewDict(false);
    ownResources_.DictSet(category, entries);
  }
  if (name) {
    const PDFObj& known = entries.DictGet(name);
    if (known.GetOwnType() == PDFObj::kNull) entries.DictSet(name, object);
    if (PDFObj::IsSame(entries.DictGet(name), object)) return name;
  }
  PDFAtom& own = ownNames_[{category.Get(), object.GetSameHash()}];
  if (own && PDFObj::IsSame(entries.DictGet(own), object)) return own;
  own = NewResourceName(entries, prefix);
  entries.DictSet(own, object);
  return own;
}

PDFAtom PDFConvertPageFilter::UseColorSpace(const PDFObj& space, PDFAtom name) {
  const PDFAtom device = GetPDFDeviceColorSpaceName(space);
  if (device) return device;
  if (space.IsName("Pattern"_pdf)) return "Pattern"_pdf;
  // Under such a name it would count for all colours of a device.
  for (const PDFDefaultColorSpace& row : kPDFDefaultColorSpaces) {
    if (name == row.replacement) name = PDFAtom();
  }
  return UseResource("ColorSpace"_pdf, name, space, "cs");
}

// For colours that the filter adds to what it reads. Others may have the resources as well, so that
// these go to a copy.
PDFObj PDFConvertPageFilter::EditSourceSpaces() {
  if (!ownsSource_) {
    const PDFObj source = GetInheritedResources(content_), copy = doc_->NewDict(false);
    for (i32 i = 0; IsDict(source) && i < source.DictSize(); ++i) {
      copy.DictSet(source.DictKeyAt(i), source.DictValueAt(i));
    }
    const PDFObj spaces = GetResourceCategory("ColorSpace"_pdf, false);
    for (i32 i = 0; IsDict(spaces) && i < spaces.DictSize(); ++i) {
      GetResource("ColorSpace"_pdf, spaces.DictKeyAt(i));  // notes whose they are
    }
    copy.DictSet("ColorSpace"_pdf,
                 IsDict(spaces) ? spaces.Resolve().Clone() : doc_->NewDict(false));
    content_.DictSet("Resources"_pdf, copy);
    ownsSource_ = true;
  }
  return GetResourceCategory("ColorSpace"_pdf, true);
}

PDFAtom PDFConvertPageFilter::AddSourceSpace(const PDFObj& space) {
  EditSourceSpaces();
  return AddColorSpaceResource(space);
}

// The written content gets resources of its own, with all that it had from others.
void PDFConvertPageFilter::ReplaceResources() {
  for (const PDFResourceName& row : GetBorrowedNames()) {
    if (!(row.category == "Font"_pdf) && !(row.category == "Properties"_pdf)) continue;
    const PDFObj object = GetResource(row.category, row.name);
    if (!object.IsNull()) UseResource(row.category, row.name, object, "");
  }
  const PDFObj source = GetInheritedResources(content_);
  if (IsDict(source)) {
    const bool isShared = source.IsRef() || !content_.DictHas("Resources"_pdf);
    for (i32 i = 0; i < source.DictSize(); ++i) {
      const PDFAtom key = source.DictKeyAt(i);
      const bool isOwn = std::find(std::begin(kOwnCategories), std::end(kOwnCategories), key) !=
                         std::end(kOwnCategories);
      if (isOwn && key != "Properties"_pdf) continue;
      PDFObj value = source.DictValueAt(i);
      const PDFObj added = ownResources_.DictGet(key);
      if (IsDict(added) && IsDict(value)) {
        const auto addAll = [&] {
          for (i32 k = 0; k < value.DictSize(); ++k) {
            if (!added.DictHas(value.DictKeyAt(k))) {
              added.DictSet(value.DictKeyAt(k), value.DictValueAt(k));
            }
          }
          return added;
        };
        // Other contents may have the list, and borrow the same.
        const BVString meaning = "with " + doc_->ObjectToString(added);
        ownResources_.DictSet(
            key, value.IsRef() ? processor_.ConvertOnce(value, meaning,
                                                        [&] { return doc_->AddObject(addAll()); })
                               : addAll());
        continue;
      }
      if (isShared && !value.IsRef() && IsDict(value) && value.DictSize()) {
        value = doc_->AddObject(value);  // once for all that have it
        source.DictSet(key, value);
      }
      ownResources_.DictSet(key, value);
    }
  }
  const PDFObj fonts = ownResources_.DictGet("Font"_pdf);
  if (IsDict(fonts)) ownResources_.DictSet("Font"_pdf, LendToFonts(fonts));
  LendToAnnotations();
  content_.DictSet("Resources"_pdf, ownResources_);
}

void PDFConvertPageFilter::ConvertInlineImages(i32 first, i32 count) {
  for (i32 i = first; i < first + count; ++i) {
    if (std::as_const(elements_).GetElement(i)->GetOperator() != "BI"_pdf) continue;
    ConvertInlineImage(*elements_.GetElement(i)->AsPaintElement(true));
  }
}

void PDFConvertPageFilter::ConvertInlineImage(PDFPaintElement& element) {
  const PDFObj image = element.GetObject();
  const PDFObj entry = GetImageDictEntry(image, "ColorSpace"_pdf, true);
  const PDFObj own = ExpandPDFInlineColorSpace(entry);
  const PDFAtom name = own.GetType() == PDFObj::kName ? own.GetName() : PDFAtom();
  const PDFObj space = name ? LookupColorSpace(name, true) : own;
  PDFObj result = image, newSpace = space;
  if (!element.TestFlags(PDFElement::kKeepColors)) {
    if (name) SetImageDictEntry(image, "ColorSpace"_pdf, space, true);
    result = processor_.GetImages().ConvertInline(image, element.GetGraphicState(),
                                                  GetResourceCategory("ColorSpace"_pdf, false),
                                                  !element.TestFlags(PDFElement::kRawInlineImage));
    element.SetObject(result);
    newSpace = GetImageDictEntry(result, "ColorSpace"_pdf, true);
  }
  if (newSpace.IsNull()) return;  // a mask
  if (BecomesInks(space, newSpace)) element.SetFlags(PDFElement::kBecameInks);
  const bool isSame = PDFObj::Equals(newSpace, space);
  const bool isResource = name && !GetPDFDeviceColorSpaceName(space);
  SetImageDictEntry(
      result, "ColorSpace"_pdf,
      isSame && !isResource ? entry : PDFObj(UseColorSpace(newSpace, isSame ? name : PDFAtom())),
      true);
}
