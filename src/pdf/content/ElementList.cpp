/*
 * Keeps the elements of page content in order and finds operators and painting elements in it. The
 * places of all q operators are also held in a sorted index, so that the search for the last one
 * before a position need not walk the list. Changes that may make the index wrong mark it as
 * unknown; searches then walk until RebuildSaveIndex has run, which removals do themselves. Adding
 * and removing also keep the memory total up to date.
 */
#include "pdf/content/ElementList.h"

#include <algorithm>
#include <utility>

namespace {

constexpr char kSource[] = "PDFGraphics";

// An empty place is error 20.
PDFElement* Need(const BVPtr<PDFElement>& element) {
  if (!element) BVRaise(BVError::PtrInvalid, kSource, __LINE__, "no element in this place");
  return element.GetOrNull();
}

// When strict, an element must put down colour on some side: n and invisible text are paint
// elements but do not pass.
bool IsPainting(const PDFElement* element, bool strict) {
  const PDFPaintElement* const paint = element->AsPaintElement();
  return paint && (!strict || paint->Fills() || paint->Strokes());
}

}  // namespace

PDFElementList::~PDFElementList() = default;

const PDFElement* PDFElementList::GetElement(i32 index) const {
  return Need(elements_.GetAt(index));
}

PDFElement* PDFElementList::GetElement(i32 index) {
  PDFElement* const element = Need(std::as_const(elements_).GetAt(index));
  // The caller may give it another operator.
  if (!saves_.IsEmpty() && std::as_const(saves_).Last() >= index) savesKnown_ = false;
  return element;
}

bool PDFElementList::IsPaintingAt(i32 index, bool strict) const {
  return IsPainting(GetElement(index), strict);
}

// The indices must arrive in ascending order, because FindLast searches them by halves.
void PDFElementList::NoteSave(const PDFElement* element, i32 index) {
  if (element && element->GetOperator() == "q"_pdf) saves_.Add(index);
}

void PDFElementList::Append(BVPtr<PDFElement> element) {
  // The count before adding is the index that the element will get. Noting and counting come first
  // because the pointer is empty once it has been moved into the list.
  NoteSave(element.GetOrNull(), GetCount());
  Count(element);
  elements_.Add(static_cast<BVPtr<PDFElement>&&>(element));
}

void PDFElementList::AppendPathPaint(PDFAtom op, BVPtr<PDFPath> path,
                                     const PDFGraphicState& state) {
  Append(BVNew<PDFPaintElement>(op, static_cast<BVPtr<PDFPath>&&>(path), state));
}

void PDFElementList::AppendText(PDFAtom op, const BVArray<PDFObj>& operands,
                                const PDFGraphicState& state, const PDFTextPosition& position) {
  Append(BVNew<PDFPaintElement>(op, operands, state, position));
}

void PDFElementList::AppendShading(PDFAtom name, const PDFObj& shading,
                                   const PDFGraphicState& state) {
  Append(BVNew<PDFPaintElement>("sh"_pdf, PDFObj(name), shading, state));
}

void PDFElementList::AppendXObject(PDFAtom name, const PDFObj& object,
                                   const PDFGraphicState& state) {
  Append(BVNew<PDFPaintElement>("Do"_pdf, PDFObj(name), object, state));
}

void PDFElementList::InsertElement(i32 index, BVPtr<PDFElement> element) {
  // Has to be read before the move. The index goes stale if a q comes in or if one stands at the
  // insertion point or behind it, as that one moves up by one place.
  const bool isSave = element && element->GetOperator() == "q"_pdf;
  if (isSave || (!saves_.IsEmpty() && std::as_const(saves_).Last() >= index)) savesKnown_ = false;
  elements_.InsertAt(index, static_cast<BVPtr<PDFElement>&&>(element));
  Count(elements_.GetData()[index]);
}

void PDFElementList::SetElement(i32 index, BVPtr<PDFElement> element) {
  const auto isSave = [](const BVPtr<PDFElement>& e) { return e && e->GetOperator() == "q"_pdf; };
  BVPtr<PDFElement>& place = elements_.ElementAt(index);
  // Nothing shifts here, so the index suffers only when a q leaves or arrives.
  if (isSave(place) || isSave(element)) savesKnown_ = false;
  Discount(place);
  Count(element);
  place = static_cast<BVPtr<PDFElement>&&>(element);
}

void PDFElementList::RemoveElements(i32 first, i32 count) {
  if (count <= 0) return;
  // All places are checked before anything changes, so an empty one raises the error while list
  // and memory total are still whole.
  for (i32 i = first; i < first + count; ++i) Need(std::as_const(elements_).GetAt(i));
  BVPtr<PDFElement>* const elements = elements_.GetBuffer();
  for (i32 i = first; i < first + count; ++i) Discount(elements[i]);
  // Closes the gap by moving the tail down: of five elements, removing two from place 1 brings 3
  // and 4 to places 1 and 2, and the size becomes 3.
  std::move(elements + first + count, elements + GetCount(), elements + first);
  elements_.SetSize(GetCount() - count, elements_.GetCapacity());
  // If the last q stands before the gap, no index has moved and the rebuild is spared.
  if (savesKnown_ && (saves_.IsEmpty() || std::as_const(saves_).Last() < first)) return;
  // Needed even though the rebuild follows at once: RebuildSaveIndex returns without work while
  // the flag is set.
  savesKnown_ = false;
  RebuildSaveIndex();
}

// The element stays and no position changes until the purge, so many can be marked by index in one
// pass.
void PDFElementList::MarkElement(i32 index) {
  Need(std::as_const(elements_).GetAt(index))->SetFlags(PDFElement::kRemove);
}

i32 PDFElementList::PurgeMarkedElements() {
  BVPtr<PDFElement>* const elements = elements_.GetBuffer();
  BVPtr<PDFElement>* const end = elements + GetCount();
  // Empty places go too, and the rest keep their order. The predicate runs once for each element,
  // so none is discounted twice, and it does so before later elements are moved over the place.
  BVPtr<PDFElement>* const kept =
      std::remove_if(elements, end, [this](const BVPtr<PDFElement>& element) {
        const bool goes = !element || element->TestFlags(PDFElement::kRemove);
        if (goes) Discount(element);
        return goes;
      });
  const i32 removed = static_cast<i32>(end - kept);
  if (removed == 0) return 0;
  elements_.SetSize(GetCount() - removed, elements_.GetCapacity());
  savesKnown_ = false;
  RebuildSaveIndex();
  return removed;
}

void PDFElementList::Clear() {
  elements_.RemoveAll();
  size_ = 0;
  saves_.RemoveAll();
  savesKnown_ = true;
}

i32 PDFElementList::FindLast(PDFAtom op, i32 before) const {
  if (before == -1) before = GetCount();
  if (op == "q"_pdf && savesKnown_) {
    // Finds the first q at or after `before`; the one in front of it is the answer. With q at 2, 7
    // and 9, before 9 gives 7, and before 2 gives -1.
    const i32* const save = std::lower_bound(saves_.begin(), saves_.end(), before);
    return save == saves_.begin() ? -1 : save[-1];
  }
  for (i32 i = before - 1; i >= 0; --i) {
    if (GetElement(i)->GetOperator() == op) return i;
  }
  return -1;
}

i32 PDFElementList::FindPreviousPainting(i32 before, bool strict) const {
  // Any negative position means the end of the list, while 0 has nothing before it and gives -1.
  if (before < 0) before = GetCount();
  for (i32 i = before - 1; i >= 0; --i) {
    if (IsPaintingAt(i, strict)) return i;
  }
  return -1;
}

// The search starts behind `after`, so -1 begins with the first element and a result can be passed
// back in to go on.
i32 PDFElementList::FindNextPainting(i32 after, bool strict) const {
  for (i32 i = after + 1; i < GetCount(); ++i) {
    if (IsPaintingAt(i, strict)) return i;
  }
  return -1;
}

void PDFElementList::RebuildSaveIndex() {
  if (savesKnown_) return;
  saves_.SetSize(0, saves_.GetCapacity());
  for (i32 i = 0; i < GetCount(); ++i) NoteSave(elements_.GetData()[i].GetOrNull(), i);
  savesKnown_ = true;
}

// A null list equals an empty one; the loop does not run then, so neither pointer is followed.
// Operators and operands are compared in order, while states, paths and painted objects play no
// part.
bool PDFElementList::IsEqual(const PDFElementList* a, const PDFElementList* b) {
  const i32 count = a ? a->GetCount() : 0;
  if (count != (b ? b->GetCount() : 0)) return false;
  if (a == b) return true;
  for (i32 i = 0; i < count; ++i) {
    const PDFElement *const x = a->GetElement(i), *const y = b->GetElement(i);
    const i32 operands = x->GetOperands().GetCount();
    if (x->GetOperator() != y->GetOperator() || operands != y->GetOperands().GetCount()) {
      return false;
    }
    for (i32 j = 0; j < operands; ++j) {
      const PDFObj &own = x->GetOperands()[j], &other = y->GetOperands()[j];
      // Identity is tried first, which spares the comparison by content for operands that both
      // lists share.
      if (!PDFObj::IsSame(own, other) &&
          !PDFObj::Compare(own, other, 5, PDFObj::kDifferentRefsDiffer)) {
        return false;
      }
    }
  }
  return true;
}
