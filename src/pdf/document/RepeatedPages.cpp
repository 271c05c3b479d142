#include "pdf/document/RepeatedPages.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <unordered_set>

#include "pdf/document/PageContents.h"
#include "pdf/document/Resources.h"
#include "pdf/object/Doc.h"

namespace {

// What each page has for itself: nothing is drawn by them, and nobody changes them.
bool IsOwn(PDFAtom key) {
  return key == "Parent"_pdf || std::string_view(key.CStr()) == "StructParents";
}

// All that the page says, and where it says no more itself.
std::string Describe(const PDFObj& page) {
  const PDFObj entries = page.Resolve().Clone();
  for (i32 i = entries.DictSize(); i-- > 0;) {
    if (IsOwn(entries.DictKeyAt(i))) entries.DictRemove(entries.DictKeyAt(i));
  }
  std::string text = page.GetOwner()->ObjectToString(entries).CStr();
  for (const PDFAtom key : {"Resources"_pdf, "MediaBox"_pdf, "CropBox"_pdf, "Rotate"_pdf}) {
    const PDFObj node = FindInheritingPDFNode(page, key);
    const bool isInherited = node.GetType() == PDFObj::kDict && node.AsDict() != page.AsDict();
    text += " " + std::to_string(isInherited ? node.Resolve().GetSameHash() : 0);
  }
  return text;
}

}  // namespace

PDFRepeatedPages::PDFRepeatedPages(const BVArray<PDFObj>& pages) {
  const auto getStreams = [](const PDFObj& page) {
    return page.GetType() == PDFObj::kDict ? GetPDFPageStreams(page.DictGet("Contents"_pdf))
                                           : BVArray<PDFObj>();
  };
  // Most documents share none, and are spared the rest.
  std::unordered_map<u32, i32> uses;
  for (const PDFObj& page : pages) {
    for (const PDFObj& stream : getStreams(page)) ++uses[stream.GetObjNum()];
  }
  struct Known {
    i32 count = 0, model = -1;
  };
  std::unordered_map<std::string, Known> known;
  std::unordered_set<const PDFDict*> seen;  // a page may stand in several places
  for (i32 i = 0; i < pages.GetCount(); ++i) {
    const PDFObj& page = pages.GetAt(i);
    const BVArray<PDFObj> streams = getStreams(page);
    const bool isShared = !streams.IsEmpty() &&
                          std::all_of(streams.begin(), streams.end(), [&](const PDFObj& stream) {
                            return stream.GetObjNum() && uses[stream.GetObjNum()] > 2;
                          });
    if (!isShared || !seen.insert(page.AsDict()).second) continue;
    Known& equal = known[Describe(page)];
    if (++equal.count == 2) equal.model = i;
    if (equal.count < 3) continue;
    models_[i] = equal.model;
    repeated_.insert(equal.model);
  }
}

i32 PDFRepeatedPages::FindModel(i32 page) const {
  const auto model = models_.find(page);
  return model == models_.end() ? -1 : model->second;
}

void PDFRepeatedPages::Repeat(const PDFObj& model, const PDFObj& page) {
  for (i32 i = page.DictSize(); i-- > 0;) {
    const PDFAtom key = page.DictKeyAt(i);
    if (!IsOwn(key) && !model.DictHas(key)) page.DictRemove(key);
  }
  for (i32 i = 0; i < model.DictSize(); ++i) {
    const PDFAtom key = model.DictKeyAt(i);
    const PDFObj& value = model.DictValueAt(i);
    if (!IsOwn(key)) page.DictSet(key, value.IsRef() ? value : value.Clone());
  }
}
