/*
 * Finds pages that say the same, so that the result of one can be copied to others. The
 * constructor counts how often streams are used, describes each candidate as text and groups equal
 * texts; FindModel and IsModel only look up what it found. Repeat copies the model as it is at
 * that moment, so it has to be called after the model was processed. What counts as a page's own
 * is settled in the constructor, and describing and copying both go by it.
 */
#include "pdf/document/RepeatedPages.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <unordered_set>

#include "base/core/AskHost.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/Resources.h"
#include "pdf/object/Doc.h"

namespace {

constexpr PDFAtom kBoxes[] = {"MediaBox"_pdf, "CropBox"_pdf, "BleedBox"_pdf,
                              "TrimBox"_pdf,  "ArtBox"_pdf,  "Rotate"_pdf};

// Whether a look, in a dictionary for each use and maybe one for each state, borrows from its page.
bool Borrows(const PDFObj& looks, i32 levels) {
  if (looks.GetType() != PDFObj::kDict || levels == 0) return false;
  for (i32 i = 0; i < looks.DictSize(); ++i) {
    const PDFObj& entry = looks.DictValueAt(i);
    // A form without resources of its own uses those of the page, so its look may change with
    // them. Two levels are enough: an appearance entry is a stream or a dictionary of states.
    const bool borrows = entry.GetType() == PDFObj::kStream
                             ? entry.DictGet("Resources"_pdf).IsNull()
                             : Borrows(entry, levels - 1);
    if (borrows) return true;
  }
  return false;
}

}  // namespace

// What each page has for itself: nothing is drawn by it, and nobody changes it.
bool PDFRepeatedPages::IsOwn(PDFAtom key) const {
  if (std::find(std::begin(kBoxes), std::end(kBoxes), key) != std::end(kBoxes)) return areBoxesOwn_;
  if (std::string_view(key.CStr()) == "StructParents") return areTagsOwn_;
  return key == "Parent"_pdf || key == "Annots"_pdf;
}

// Also where they cannot be read. Many pages may share their list.
bool PDFRepeatedPages::HasBorrowingNotes(const PDFObj& page) {
  const PDFObj list = page.DictGet("Annots"_pdf);
  if (list.GetType() != PDFObj::kArray) return false;
  // Starts as true and keeps that if the attempt below breaks off, so notes that cannot be read
  // count as borrowing. Later pages with the same list get the stored answer.
  const auto [known, isNew] = notes_.try_emplace(list.AsArray(), true);
  if (!isNew) return known->second;
  const BVArray<PDFObj> notes = GetPDFAnnotations(page);
  TryPDFEntry([&, &borrows = known->second] {
    borrows = std::any_of(notes.begin(), notes.end(), [](const PDFObj& note) {
      AskHost();
      return Borrows(note.DictGet("AP"_pdf), 2);
    });
  });
  return known->second;
}

// All that the page says, and where it says no more itself. Empty for one whose notes change with
// it.
std::string PDFRepeatedPages::Describe(const PDFObj& page) {
  AskHost();
  if (HasBorrowingNotes(page)) return "";
  const PDFObj entries = page.Resolve().Clone();
  // Works on a copy, as the page must keep its entries, and from the end, as removing shifts those
  // that follow.
  for (i32 i = entries.DictSize(); i-- > 0;) {
    if (IsOwn(entries.DictKeyAt(i))) entries.DictRemove(entries.DictKeyAt(i));
  }
  std::string text = page.GetOwner()->ObjectToString(entries).CStr();
  // Pages can inherit these, so equal entries are not enough. The node that provides one is added
  // to the text, or 0 if the page has it itself or nobody does.
  for (const PDFAtom key : {"Resources"_pdf, "MediaBox"_pdf, "CropBox"_pdf, "Rotate"_pdf}) {
    if (IsOwn(key)) continue;
    const PDFObj node = FindInheritingPDFNode(page, key);
    const bool isInherited = node.GetType() == PDFObj::kDict && node.AsDict() != page.AsDict();
    text += " " + std::to_string(isInherited ? node.Resolve().GetSameHash() : 0);
  }
  return text;
}

PDFRepeatedPages::PDFRepeatedPages(const BVArray<PDFObj>& pages,
                                   const std::function<bool()>& dependsOnBoxes,
                                   const std::function<bool()>& movesTags) {
  const auto getStreams = [](const PDFObj& page) {
    return page.GetType() == PDFObj::kDict ? GetPDFPageStreams(page.DictGet("Contents"_pdf))
                                           : BVArray<PDFObj>();
  };
  // Most documents share none, and are spared the rest.
  std::unordered_map<u32, i32> uses;
  for (const PDFObj& page : pages) {
    for (const PDFObj& stream : getStreams(page)) ++uses[stream.GetObjNum()];
  }
  // The first two pages of a group are processed themselves, so with fewer than three uses nothing
  // can be repeated.
  const bool areShared =
      std::any_of(uses.begin(), uses.end(), [](const auto& use) { return use.second > 2; });
  if (!areShared) return;
  areBoxesOwn_ = !dependsOnBoxes();
  areTagsOwn_ = !movesTags();
  struct Known {
    i32 count = 0, model = -1;
  };
  std::unordered_map<std::string, Known> known;
  std::unordered_set<const PDFDict*> seen;  // a page may stand in several places
  for (i32 i = 0; i < pages.GetCount(); ++i) {
    const PDFObj& page = pages.GetAt(i);
    const BVArray<PDFObj> streams = getStreams(page);
    // One stream used elsewhere is not enough; all have to be shared. Streams without an object
    // number are counted together under 0 and so prove nothing.
    const bool isShared = !streams.IsEmpty() &&
                          std::all_of(streams.begin(), streams.end(), [&](const PDFObj& stream) {
                            return stream.GetObjNum() && uses[stream.GetObjNum()] > 2;
                          });
    if (!isShared || !seen.insert(page.AsDict()).second) continue;
    const std::string text = Describe(page);
    if (text.empty()) continue;
    Known& equal = known[text];
    // If pages 0, 4, 7 and 9 are equal, 4 becomes the model of 7 and 9, while 0 finds none and
    // gets -1.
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

void PDFRepeatedPages::Repeat(const PDFObj& model, const PDFObj& page) const {
  for (i32 i = page.DictSize(); i-- > 0;) {
    const PDFAtom key = page.DictKeyAt(i);
    // What processing took away from the model has to go here too, but never what is the page's
    // own, such as its parent and annotations.
    if (!IsOwn(key) && !model.DictHas(key)) page.DictRemove(key);
  }
  for (i32 i = 0; i < model.DictSize(); ++i) {
    const PDFAtom key = model.DictKeyAt(i);
    const PDFObj& value = model.DictValueAt(i);
    // References are shared, while direct values are copied, so that a later change to one page
    // does not reach the other.
    if (!IsOwn(key)) page.DictSet(key, value.IsRef() ? value : value.Clone());
  }
}
