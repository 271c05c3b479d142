#include "pdf/content/ClippingPath.h"

#include <algorithm>

#include "pdf/content/ElementList.h"

namespace {

// Elements of a text clip keep the state that they were painted in, with its clips, whose elements
// keep theirs. That must end somewhere: they are released by calls within calls.
constexpr i32 kMaxNesting = 8;

constexpr u64 kMostHeld = 64 << 20;  // bytes, in all steps of a clip

// How deep the clips of these elements are nested.
i32 MeasureNesting(const PDFElementList& elements) {
  i32 nesting = 0;
  for (i32 i = 0; i < elements.GetCount(); ++i) {
    const PDFPaintElement* const element = elements.GetElement(i)->AsPaintElement();
    if (!element || !element->GetGraphicState()) continue;
    const PDFClipEntry* const clip = element->GetGraphicState().GetClippingPath().GetLast();
    if (clip) nesting = std::max(nesting, clip->GetNesting());
  }
  return nesting;
}

// The same operators without their states.
BVPtr<PDFElementList> WithoutStates(const PDFElementList& elements) {
  const BVPtr<PDFElementList> result = BVNew<PDFElementList>();
  for (i32 i = 0; i < elements.GetCount(); ++i) {
    const PDFElement* const element = elements.GetElement(i);
    result->AppendOperator(element->GetOperator(), element->GetOperands());
  }
  return result;
}

// Whether a path is a rectangle around all of a box.
bool Surrounds(const PDFPath& path, const PDFMatrix& matrix, const PDFRect& box) {
  constexpr double kRounding = 1e-6;
  const BVArray<PDFPathSegment>& segments = path.GetSegments();
  const bool isUpright = (matrix.b == 0 && matrix.c == 0) || (matrix.a == 0 && matrix.d == 0);
  if (!box.IsSet() || !isUpright || segments.GetCount() != 1 || segments[0].kind != 'r') {
    return false;
  }
  const PDFRect own = path.GetBBox(matrix);
  return own.GetLeft() <= box.GetLeft() + kRounding &&
         own.GetBottom() <= box.GetBottom() + kRounding &&
         own.GetRight() >= box.GetRight() - kRounding && own.GetTop() >= box.GetTop() - kRounding;
}

}  // namespace

PDFClipEntry::PDFClipEntry(BVPtr<PDFClipEntry> previous, BVPtr<PDFPath> path, bool evenOdd,
                           const PDFMatrix& matrix)
    : PDFClipEntry(static_cast<BVPtr<PDFClipEntry>&&>(previous)) {
  path_ = static_cast<BVPtr<PDFPath>&&>(path);
  evenOdd_ = evenOdd;
  matrix_ = matrix;
  box_ = path_->GetBBox(matrix);
  if (previous_) {
    // Where a text clips, or a path without any point, there is no box from then on.
    const PDFRect own = box_;
    box_ = previous_->box_;
    box_.Intersect(own);
  }
  Count(static_cast<u64>(path_->GetSegments().GetCount()) * sizeof(PDFPathSegment));
}

PDFClipEntry::PDFClipEntry(BVPtr<PDFClipEntry> previous, BVPtr<PDFElementList> text)
    : PDFClipEntry(static_cast<BVPtr<PDFClipEntry>&&>(previous)) {
  const i32 nesting = MeasureNesting(*text);
  const bool isTooDeep = nesting >= kMaxNesting;
  text_ = isTooDeep ? WithoutStates(*text) : static_cast<BVPtr<PDFElementList>&&>(text);
  if (!isTooDeep) nesting_ = std::max(nesting_, nesting + 1);
  Count(text_->GetSize());
}

PDFClipEntry::PDFClipEntry(BVPtr<PDFClipEntry> previous)
    : previous_(static_cast<BVPtr<PDFClipEntry>&&>(previous)) {
  if (!previous_) return;
  depth_ = previous_->depth_ + 1;
  nesting_ = previous_->nesting_;
  size_ = previous_->size_;
}

void PDFClipEntry::Count(u64 size) {
  size_ += sizeof(*this) + size;
  if (size_ <= kMostHeld) return;
  path_ = nullptr;
  text_ = nullptr;
  previous_ = nullptr;
}

// There may be more steps than calls can be nested: they are let go one by one.
PDFClipEntry::~PDFClipEntry() {
  BVPtr<PDFClipEntry> step = static_cast<BVPtr<PDFClipEntry>&&>(previous_);
  text_ = nullptr;  // its states hold steps, too
  while (step && step->GetRefCount() == 1) {
    step = BVPtr<PDFClipEntry>(static_cast<BVPtr<PDFClipEntry>&&>(step->previous_));
  }
}

void PDFClippingPath::AddPath(BVPtr<PDFPath> path, bool evenOdd, const PDFMatrix& matrix) {
  if (!path || (last_ && Surrounds(*path, matrix, last_->GetBBox()))) return;
  last_ = BVNew<PDFClipEntry>(last_, path, evenOdd, matrix);
}

void PDFClippingPath::AddTextClip(BVPtr<PDFElementList> text) {
  if (text) last_ = BVNew<PDFClipEntry>(last_, text);
}

bool PDFClippingPath::CanHold(const PDFElementList& text) {
  return text.GetSize() <= kMostHeld;
}

bool PDFClippingPath::IsEqual(const PDFClippingPath& a, const PDFClippingPath& b) {
  if (a.GetCount() != b.GetCount()) return false;
  const PDFClipEntry *x = a.GetLast(), *y = b.GetLast();
  if (x != y && !(x->IsHeld() && y->IsHeld())) return false;
  for (; x != y; x = x->GetPrevious(), y = y->GetPrevious()) {
    if (!x->GetPath() != !y->GetPath()) return false;
    if (x->GetPath()) {
      if (x->IsEvenOdd() != y->IsEvenOdd() || !(x->GetMatrix() == y->GetMatrix()) ||
          !PDFPath::IsEqual(*x->GetPath(), *y->GetPath())) {
        return false;
      }
    } else if (!PDFElementList::IsEqual(x->GetText(), y->GetText())) {
      return false;
    }
  }
  return true;
}
