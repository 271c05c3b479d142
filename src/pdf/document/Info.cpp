/*
 * Finds out what a document uses by walking from its pages through resources, forms, tiles, drawn
 * fonts and graphics states. Analyze runs the walk first, with annotations if asked, and then
 * derives colour spaces, inks, layers and the output intent. Object lists remember what has been
 * visited, which ends cycles and repeats. WalkNested limits the depth and leaves deeper contents
 * to WalkDeferredForms.
 */
#include "pdf/document/Info.h"

#include <algorithm>

#include "base/core/AskHost.h"
#include "icc/profile/ProfileInks.h"
#include "pdf/content/GraphicState.h"
#include "pdf/document/AnnotationLists.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/OutputIntents.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/Resources.h"

namespace {

// Forms that lie deeper within others are looked at later, so that no document exhausts the stack.
constexpr i32 kMaxDepth = 100;

// A named object and not a literal, because images_ keeps references to such counts long after the
// call.
const i64 kOnce = 1;

// Calls handle(value) for the entries of a dictionary that lead to something; anything else has
// none.
template <class Handle>
void ForEachEntry(const PDFObj& dictionary, const Handle& handle) {
  if (dictionary.GetType() != PDFObj::kDict) return;
  for (i32 i = 0; i < dictionary.DictSize(); ++i) {
    const PDFObj& value = dictionary.DictValueAt(i);
    if (!value.IsNull()) TryPDFEntry([&] { handle(value); });
  }
}

}  // namespace

void PDFInfo::Analyze(const BVPtr<PDFDoc>& doc, bool withNotes) {
  if (!doc) BVRaise(BVError::ArgErr, "PDFInfo", __LINE__);
  doc->CheckReadable();
  doc_ = doc;
  pages_ = GetPDFPages(doc.Get());
  // A pass of its own, so that groups of pages are added before those of forms.
  ForEachGoodEntry(pages_, [&](const PDFObj& page) { AddGroup(page.DictGet("Group"_pdf)); });
  ForEachGoodEntry(pages_, [&](const PDFObj& page) { WalkResources(page); });
  WalkDeferredForms();
  PDFAnnotationLists lists;
  if (withNotes) {
    ForEachGoodEntry(pages_, [&](const PDFObj& page) { WalkNotes(lists.GetNew(page)); });
  }
  // Not before this point: deferred forms and notes can add images, shadings and graphics states
  // until the walk is over.
  CollectColorSpaces();
  CollectSpotColors();
  CollectDeviceNColorants();
  CollectSpacesOfInks();
  TryPDFEntry([&] { CollectPrintingOrder(); });
  TryPDFEntry([&] { CollectSpectralData(); });
  TryPDFEntry([&] { CollectLayers(); });
  TryPDFEntry([&] { CollectOutputIntent(); });
}

// An appearance is a form, or has one for each state.
void PDFInfo::WalkNotes(const BVArray<PDFObj>& notes) {
  ForEachGoodEntry(notes, [&](const PDFObj& note) {
    ForEachEntry(note.DictGet("AP"_pdf), [&](const PDFObj& appearance) {
      // ForEachEntry passes over a stream, so a single form is added here and a dictionary of
      // states below.
      if (appearance.GetType() == PDFObj::kStream) AddForm(appearance);
      ForEachEntry(appearance, [&](const PDFObj& state) { AddXObject(state, kOnce); });
    });
  });
  WalkDeferredForms();
}

void PDFInfo::CollectOutputIntent() {
  BVProfileSpec profile = GetPDFXOutputProfile(doc_.Get(), true, nullptr);
  if (profile.IsDefined())
    outputIntentColorants_ = GetProfileInkNames(*profile.GetProfile(), false);
}

void PDFInfo::WalkResources(const PDFObj& holder) {
  AskHost();
  const bool isPage = holder.DictGet("Type"_pdf).IsName("Page"_pdf);
  const PDFObj resources =
      isPage ? GetInheritedResources(holder) : PDFObj(holder.DictGet("Resources"_pdf));
  // Add tells whether the resources are new. Forms that share them, or that lead back to them,
  // stop here.
  if (!resources_.Add(resources)) return;
  // Any number of resources may share a list, which is looked at once.
  const auto walk = [&](PDFAtom category, const auto& handle) {
    const PDFObj& list = resources.DictGet(category);
    const i64* uses = &kOnce;
    if (list.IsRef()) {
      // The category is part of the key, since one object may be listed under two categories and
      // has to be walked for both.
      i64& count = sharedLists_[{category.Get(), list.GetObjNum()}];
      // Images added on the first visit hold a reference to this count, so a third resource with
      // the same list makes them show 3. That works because entries of a std::map stay in place
      // while it grows.
      if (++count > 1) return;
      uses = &count;
    }
    ForEachEntry(list, [&](const PDFObj& entry) { handle(entry, *uses); });
  };
  walk("XObject"_pdf, [&](const PDFObj& object, const i64& uses) { AddXObject(object, uses); });
  walk("Shading"_pdf, [&](const PDFObj& shading, i64) { shadings_.Add(shading); });
  walk("Pattern"_pdf, [&](const PDFObj& pattern, i64) { AddPattern(pattern); });
  walk("ExtGState"_pdf, [&](const PDFObj& state, i64) { AddExtGState(state); });
  walk("Font"_pdf, [&](const PDFObj& font, i64) {
    if (IsFontOfDrawings(font)) WalkNested(font);
  });
}

// Contents within others: forms, tiles, and glyphs that are drawings.
void PDFInfo::WalkNested(const PDFObj& holder) {
  if (!holders_.Add(holder)) return;
  // The holder is already in holders_ at this point, so it will not be deferred twice.
  if (depth_ >= kMaxDepth) {
    deferredForms_.Add(holder);
    return;
  }
  ++depth_;
  TryPDFEntry([&] { WalkResources(holder); });
  // Outside the guarded call, so that an error absorbed there does not leave depth_ too high.
  --depth_;
}

void PDFInfo::AddPattern(const PDFObj& pattern) {
  const PDFObj& type = pattern.DictGet("PatternType"_pdf);
  if (type.IsIntValue(1)) {
    if (pattern.DictGet("Resources"_pdf).GetType() == PDFObj::kDict) WalkNested(pattern);
  } else if (type.IsIntValue(2)) {
    shadings_.Add(pattern.DictGet("Shading"_pdf));
    const PDFObj& state = pattern.DictGet("ExtGState"_pdf);
    if (state.GetType() == PDFObj::kDict) AddExtGState(state);
  }
}

void PDFInfo::AddXObject(const PDFObj& object, const i64& uses) {
  const PDFObj::Type type = object.GetType();
  if (type != PDFObj::kStream && type != PDFObj::kDict) return;
  const PDFObj& kind = object.DictGet("Subtype"_pdf);
  if (kind.IsName("Form"_pdf)) {
    AddForm(object);
  } else if (kind.IsName("Image"_pdf) && object.IsRef()) {
    images_.push_back({object, uses});
  }
}

void PDFInfo::AddForm(const PDFObj& form) {
  if (!forms_.Add(form)) return;
  AddGroup(form.DictGet("Group"_pdf));
  WalkNested(form);
}

void PDFInfo::WalkDeferredForms() {
  while (!deferredForms_.IsEmpty()) {
    // A copy, because the element is removed at once and the walk may add others to the list.
    // Walking starts again at depth 0, and the loop goes on until nothing more is deferred.
    const PDFObj form = deferredForms_.Last();
    deferredForms_.RemoveLast();
    // Not through WalkNested, which would turn the form away as one it already knows.
    TryPDFEntry([&] { WalkResources(form); });
  }
}

void PDFInfo::AddGroup(const PDFObj& group) {
  const bool isNew = group.GetType() == PDFObj::kDict && groups_.Add(group);
  if (isNew) groupColorSpaces_.Add(group.DictGet("CS"_pdf));
}

void PDFInfo::AddExtGState(const PDFObj& state) {
  if (state.GetType() != PDFObj::kDict || !extGStates_.Add(state)) return;
  stateEffects_ |= GetPDFStateEffects(state);
  const PDFObj& mask = state.DictGet("SMask"_pdf);
  // A soft mask counts only as a dictionary; its form is the G entry, and is walked like any
  // other.
  if (mask.GetType() != PDFObj::kDict) return;
  AddXObject(mask, kOnce);
  AddXObject(mask.DictGet("G"_pdf), kOnce);
}

bool PDFInfo::HasTransparency() const {
  return (stateEffects_ & kPDFTransparent) ||
         std::any_of(images_.begin(), images_.end(), [](const Image& image) {
           // Soft masks of images make a document transparent even if no graphics state does.
           return !image.object.DictGet("SMask"_pdf).IsNull();
         });
}
