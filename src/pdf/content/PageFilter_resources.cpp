// The resources of page content: finding, adding and naming them.
#include <algorithm>
#include <iterator>

#include "pdf/content/PageFilter.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/Resources.h"
#include "pdf/object/Doc.h"
#include "pdf/object/PDFError.h"

namespace {

bool IsDict(const PDFObj& value) {
  return value.GetType() == PDFObj::kDict;
}

// These count for contents that have the same dictionary only.
bool IsDefaultSpace(PDFAtom name) {
  return std::any_of(std::begin(kPDFDefaultColorSpaces), std::end(kPDFDefaultColorSpaces),
                     [name](const PDFDefaultColorSpace& row) { return row.replacement == name; });
}

// An object notes by which name each page knows it: [page name page name ...].
PDFAtom FindNameOnPage(const PDFObj& pages, const PDFObj& page) {
  // With [page1 im0 page2 im1], page2 gives im1. The bound i + 1 leaves out a last page without a
  // name, and a pair whose second half is no name is passed over. An empty atom means that the
  // page does not know the object yet.
  if (pages.GetType() != PDFObj::kArray) return PDFAtom();
  for (i32 i = 0; i + 1 < pages.ArraySize(); i += 2) {
    const PDFObj& name = pages.ArrayAt(i + 1);
    if (name.GetType() == PDFObj::kName && PDFObj::Equals(pages.ArrayAt(i), page)) {
      return name.GetName();
    }
  }
  return PDFAtom();
}

// As in viewers, others than those of as many colours count for nothing.
bool CanStandFor(const PDFObj& device, const PDFObj& space) {
  const PDFAtom family = GetPDFColorSpaceFamily(space);
  if (!family || family == "Indexed"_pdf || family == "Pattern"_pdf) return false;
  bool isEqual = false;
  // The result is false beforehand and is only set once both counts are known, so a space whose
  // colours cannot be counted does not stand in for anything.
  TryPDFEntry([&] {
    isEqual = GetPDFColorSpaceComponentCount(space) == GetPDFColorSpaceComponentCount(device);
  });
  return isEqual;
}

// Spaces that are based on another one: patterns on any, palettes on inks, and inks on the space
// that shows them.
enum Level : i32 { kNoBase, kInks, kPalette, kPattern };

// The order of the levels matters: GetDefaultColorSpace accepts a base only if its level is lower
// than that of the space around it. An array too short to hold a base counts as having none, which
// keeps the later ArrayAt calls within the array.
Level GetLevel(const PDFObj& space) {
  if (space.GetType() != PDFObj::kArray || space.ArraySize() < 2) return kNoBase;
  const PDFAtom family = GetPDFColorSpaceFamily(space);
  if (family == "Pattern"_pdf) return kPattern;
  if (family == "Indexed"_pdf) return kPalette;
  return HasPDFNamedInks(space) && space.ArraySize() > 2 ? kInks : kNoBase;
}

}  // namespace

// The dictionary of the content itself, or one it inherits, goes before that of the parent filter.
// Since the parent is asked before anything is created, a new dictionary is only made for the
// outermost content, never for a form inside it. Without create the result may be null.
PDFObj PDFPageFilter::GetResources(bool create) {
  PDFObj resources = GetInheritedResources(content_);
  if (IsDict(resources)) return resources;
  if (parent_) return parent_->GetResources(create);
  if (!create) return PDFObj();
  resources = doc_->NewDict(false);
  content_.DictSet("Resources"_pdf, resources);
  return resources;
}

PDFObj PDFPageFilter::GetResourceCategory(PDFAtom category, bool create) {
  // A form without resources uses the default spaces of its parent although its operators only
  // name device spaces. So the replacement names are noted here, as no lookup by name would show
  // that they are needed.
  if (parent_ && category == "ColorSpace"_pdf && !IsDict(GetInheritedResources(content_))) {
    // These count for all device colours.
    for (const PDFDefaultColorSpace& row : kPDFDefaultColorSpaces) {
      NoteName(category, row.replacement);
    }
  }
  const PDFObj resources = GetResources(create);
  if (!IsDict(resources)) return PDFObj();
  PDFObj entries = resources.DictGet(category);
  // With create, an entry that is missing or no dictionary is replaced by an empty one. Without
  // it, the entry is returned as found, so callers have to test it with IsDict.
  if (!IsDict(entries) && create) {
    entries = doc_->NewDict(false);
    resources.DictSet(category, entries);
  }
  return entries;
}

void PDFPageFilter::NoteLostResource(PDFAtom category, PDFAtom name) {
  if (category == "ColorSpace"_pdf) return;  // which is an error of the operator
  // The second member of the result of insert is false for a pair that is already there, so a
  // resource used a thousand times is reported once.
  if (!lostNames_.insert({category, name}).second) return;
  const BVString what = PDFNameToString(category) + " " + PDFNameToString(name);
  NoteDamage(PDFAtom(), (what + " is missing").CStr());
}

// Looks in the resources of this content first and then goes up through the parent filters. Each
// filter that passes the question on remembers the name as borrowed, even if no parent turns out
// to have it.
PDFObj PDFPageFilter::GetResource(PDFAtom category, PDFAtom name) {
  const PDFObj resources = GetInheritedResources(content_);
  const PDFObj entries = IsDict(resources) ? PDFObj(resources.DictGet(category)) : PDFObj();
  const PDFObj own = IsDict(entries) ? PDFObj(entries.DictGet(name)) : PDFObj();
  // A name for nothing is odd in a sound document, and a loss in one that was repaired.
  const bool isLost = own.IsNull() && IsDict(entries) && entries.DictHas(name);
  if (isLost && doc_->IsRepaired()) NoteLostResource(category, name);
  if (!own.IsNull() || !parent_) return own;
  // Default spaces stop at the first content that has resources: a form with an empty dictionary
  // does not get DefaultRGB from its page.
  if (IsDict(resources) && IsDefaultSpace(name)) return own;
  borrowedNames_.insert({category, name});
  return parent_->GetResource(category, name);
}

// The entry goes where GetResourceCategory leads, which can be a dictionary that the content
// inherits or that belongs to the parent filter. An entry of the same name is replaced.
void PDFPageFilter::SetResource(PDFAtom category, PDFAtom name, const PDFObj& value) {
  const PDFObj entries = GetResourceCategory(category, true);
  if (IsDict(entries)) entries.DictSet(name, value);
}

PDFObj PDFPageFilter::GetInheritedEntry(PDFAtom key) const {
  const PDFObj node = FindInheritingPDFNode(content_, key);
  return node.IsNull() ? PDFObj() : node.DictGet(key);
}

PDFObj PDFPageFilter::GetResourcePrivateValue(PDFAtom category, PDFAtom key) {
  return GetPrivateValues(GetResourceCategory(category, false), key);
}

// Unlike the getter, this creates the category if need be, so that the value has a dictionary to
// stand in.
void PDFPageFilter::SetResourcePrivateValue(PDFAtom category, PDFAtom key, const PDFObj& value) {
  SetPrivateValue(GetResourceCategory(category, true), key, value);
}

bool PDFPageFilter::IsResourceFlagSet(PDFAtom category, PDFAtom key) {
  return GetResourcePrivateValue(category, key).IsBoolValue(true);
}

void PDFPageFilter::SetResourceFlag(PDFAtom category, PDFAtom key) {
  SetResourcePrivateValue(category, key, true);
}

// The category remembers the next number, so that no name is tried twice.
PDFAtom PDFPageFilter::NewResourceName(const PDFObj& category, const BVString& prefix) {
  // The number belongs to the category and not to the prefix: after cs0, a name with another
  // prefix goes on with 1. Without a stored number it begins at 0.
  const PDFObj next = GetPrivateValues(category, "_nr"_pdf);
  u32 number = next.GetType() == PDFObj::kInt ? static_cast<u32>(next.GetInt()) : 0;
  for (;; ++number) {
    const PDFAtom name = doc_->InternName(prefix + BVString::Format("%u", number));
    if (category.DictHas(name)) continue;
    // Stored here although the caller has yet to add the entry, so two calls in a row give
    // different names. With 1 stored and cs1 and cs2 taken, the name is cs3 and 4 is stored.
    SetPrivateValue(category, "_nr"_pdf, number + 1);
    return name;
  }
}

// Gives an object that already has a name that same name again. With perPage the name is read from
// a note in the object itself; otherwise the category is searched for the value. Only when neither
// finds one is a new name made and entered.
PDFAtom PDFPageFilter::AddResource(const PDFObj& object, PDFAtom category, const BVString& prefix,
                                   bool perPage) {
  const PDFObj entries = GetResourceCategory(category, true);
  // The note is kept in the object and refers to the page, so the object must be a dictionary or
  // stream and both must be indirect. Anything else falls back to the search by value.
  perPage = perPage && content_.IsRef() && object.IsRef() &&
            (IsDict(object) || object.GetType() == PDFObj::kStream);
  PDFObj pages = perPage ? GetPrivateValues(object, "ResourcePages"_pdf) : PDFObj();
  PDFAtom name = perPage ? FindNameOnPage(pages, content_) : entries.DictFindValue(object);
  if (name && perPage) return name;
  if (!name) {
    name = NewResourceName(entries, prefix);
    entries.DictSet(name, object);
  }
  // The new pair is added behind those of other pages, which stay valid, as the same object can be
  // im0 on one page and im1 on another.
  if (perPage) {
    if (pages.GetType() != PDFObj::kArray) {
      pages = doc_->NewArray(false, 2);
      SetPrivateValue(object, "ResourcePages"_pdf, pages);
    }
    pages.ArrayAppend(content_);
    pages.ArrayAppend(name);
  }
  return name;
}

// Device spaces are used by their own name and need no entry. Others are found by value, so adding
// the same space twice gives one name.
PDFAtom PDFPageFilter::AddColorSpaceResource(const PDFObj& colorSpace) {
  const PDFAtom device = GetPDFDeviceColorSpaceName(colorSpace);
  return device ? device : AddResource(colorSpace, "ColorSpace"_pdf, "cs", false);
}

PDFObj PDFPageFilter::LookupColorSpace(PDFAtom name, bool mustExist) {
  // These names are never looked up, so an entry of the same name in the resources has no effect.
  if (name == "DeviceCMYK"_pdf || name == "DeviceRGB"_pdf || name == "DeviceGray"_pdf ||
      name == "Pattern"_pdf) {
    return name;
  }
  const PDFObj space = GetResource("ColorSpace"_pdf, name);
  // Without mustExist the caller gets null and has to deal with it. In the message, object number
  // 0 stands for content that is a direct object.
  if (mustExist && space.IsNull()) {
    ThrowPDFError(pdfErrBadData,
                  BVString::Format("Color space %s not found in resources for page object %u",
                                   name.CStr(), content_.IsRef() ? content_.GetObjNum() : 0),
                  "PDFPageFilter", __LINE__);
  }
  return space;
}

// Only tells whether a replacement is present; whether it has as many colours as the device space
// is checked in GetDefaultColorSpace. The name itself comes back if it is no device space or has
// no replacement.
PDFAtom PDFPageFilter::GetDefaultColorSpaceName(PDFAtom name, const PDFObj& colorSpaces) {
  for (const PDFDefaultColorSpace& row : kPDFDefaultColorSpaces) {
    if (row.device != name) continue;
    return IsDict(colorSpaces) && colorSpaces.DictHas(row.replacement) ? row.replacement : name;
  }
  return name;
}

// Null means that the space stays as it is. For spaces built on others the base is replaced,
// however deep it lies, and each array around it is rebuilt on the way back.
PDFObj PDFPageFilter::GetDefaultColorSpace(const PDFObj& colorSpace, const PDFObj& colorSpaces) {
  if (!IsDict(colorSpaces)) return PDFObj();
  if (const i32 level = GetLevel(colorSpace)) {
    // The base follows the family name in Indexed and Pattern arrays, but in Separation and
    // DeviceN arrays the names of the inks come between.
    const i32 place = level == kInks ? 2 : 1;
    const PDFObj base = colorSpace.ArrayAt(place);
    // Levels must fall with every step, as from Pattern to Indexed to Separation to a device
    // space. This ends the recursion after three bases at the most, even if an array contains
    // itself.
    if (GetLevel(base) >= level) return PDFObj();
    const PDFObj replacement = GetDefaultColorSpace(base, colorSpaces);
    if (replacement.IsNull()) return replacement;
    // The replacement is set in a copy, since the array handed in may be in use elsewhere.
    const PDFObj own = colorSpace.Resolve().Clone();
    own.ArraySet(place, replacement);
    return own;
  }
  const PDFAtom device = GetPDFColorSpaceFamily(colorSpace);
  const PDFAtom name = GetDefaultColorSpaceName(device, colorSpaces);
  // An unchanged name means no row or no entry applies, which is also the way out for spaces such
  // as CalRGB.
  if (name == device) return PDFObj();
  const PDFObj replacement = colorSpaces.DictGet(name);
  return CanStandFor(device, replacement) ? replacement : PDFObj();
}
