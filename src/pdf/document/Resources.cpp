/*
 * Finds resources that pages may inherit, creates missing categories, picks unused names and keeps
 * private values under one key of an object. Searches climb from a node through its parents. A
 * category that is created goes into the dictionary that was found, so all pages that inherit this
 * one see it.
 */
#include "pdf/document/Resources.h"

#include "pdf/object/Doc.h"

namespace {

PDFObj NewDictLike(const PDFObj& sibling) {
  PDFDoc* const doc = sibling.GetOwner();
  return doc ? doc->NewDict(false) : PDFObj::NewDict();
}

bool HasDict(const PDFObj& object) {
  return object.GetType() == PDFObj::kDict || object.GetType() == PDFObj::kStream;
}

}  // namespace

PDFObj FindInheritingPDFNode(const PDFObj& node, PDFAtom key) {
  const PDFObj* current = &node;
  // The limit also ends the search when parents form a circle.
  for (i32 step = 0; step < kPDFMaxPageTreeDepth; ++step) {
    const PDFObj& entries = current->Resolve();
    if (!HasDict(entries)) break;
    const PDFObj::Type type = entries.DictGet(key).GetType();
    // Resources that are no dictionary are passed over and the search climbs on; for other keys
    // anything but null ends it.
    if (key == "Resources"_pdf ? type == PDFObj::kDict : type != PDFObj::kNull) return *current;
    current = &entries.DictGet("Parent"_pdf);
  }
  return PDFObj();
}

PDFObj GetInheritedResources(const PDFObj& holder) {
  return FindInheritingPDFNode(holder, "Resources"_pdf).DictGet("Resources"_pdf);
}

PDFObj GetPDFResourceCategory(const PDFObj& holder, PDFAtom category, bool create) {
  PDFObj resources = GetInheritedResources(holder);
  if (resources.IsNull()) {
    if (!create) return PDFObj();
    resources = NewDictLike(holder);
    holder.DictSet("Resources"_pdf, resources);
  }
  if (create && resources.DictGet(category).IsNull()) {
    resources.DictSet(category, NewDictLike(holder));
  }
  return resources.DictGet(category);
}

PDFAtom FindFreePDFResourceName(const PDFObj& category, const char* prefix) {
  // Starting at the size keeps the search short: with F0 and F2 taken it tries F2, then returns
  // F3.
  for (i32 number = category.DictSize();; ++number) {
    const PDFAtom name = category.GetOwner()->InternName(BVString::Format("%s%d", prefix, number));
    if (!category.DictHas(name)) return name;
  }
}

PDFObj GetPrivateValues(const PDFObj& object, PDFAtom key) {
  if (!HasDict(object)) return PDFObj();
  const PDFObj& notes = object.DictGet("_BV_VALUES"_pdf);
  return notes.GetType() == PDFObj::kDict ? notes.DictGet(key) : PDFObj();
}

void SetPrivateValue(const PDFObj& object, PDFAtom key, const PDFObj& value) {
  if (!HasDict(object)) return;
  if (object.DictGet("_BV_VALUES"_pdf).GetType() != PDFObj::kDict) {
    object.DictSet("_BV_VALUES"_pdf, PDFObj::NewDict());
  }
  object.DictGet("_BV_VALUES"_pdf).DictSet(key, value);
}
