/*
 * Describes where a text stands by the last matrix and the chain of texts shown since, without
 * working out how far they reach. SetMatrix starts a chain with a place that has no element, and
 * Advance puts a place with the shown text in front of it. Places are counted by reference, so
 * positions can share the older part of a chain.
 */
#include "pdf/content/TextPosition.h"

#include "pdf/content/Element.h"

PDFTextPosition::Place::Place(BVPtr<Place> before, BVPtr<PDFElement> shown)
    : previous(static_cast<BVPtr<Place>&&>(before)),
      element(static_cast<BVPtr<PDFElement>&&>(shown)) {
  if (!previous) return;
  matrix = previous->matrix;
  texts = previous->texts;
  ++texts;
  // Nobody looks back so far, and a line may be as long as a page.
  constexpr i32 kMaxTexts = 1000;
  constexpr u64 kMaxSize = 16 << 20;
  size = previous->size + element->GetSize();
  // The 1000th text lets go of all before it, but texts counts on, so the next cut comes at 2000.
  // The size starts anew.
  if (texts % kMaxTexts == 0 || size > kMaxSize) {
    previous = nullptr;
    size = 0;
  }
}

// There may be more texts than calls can be nested: they are let go one by one.
PDFTextPosition::Place::~Place() {
  BVPtr<Place> place = static_cast<BVPtr<Place>&&>(previous);
  // Takes the next place out before its owner goes, so that the inner destructor finds nothing to
  // follow. It stops at a place that others still hold.
  while (place && place->GetRefCount() == 1) {
    place = BVPtr<Place>(static_cast<BVPtr<Place>&&>(place->previous));
  }
}

void PDFTextPosition::Translate(double x, double y) {
  // The move stands on the left, so it is measured in the units of the line's matrix.
  SetMatrix(PDFMatrix{1, 0, 0, 1, x, y} * GetMatrix());
}

void PDFTextPosition::SetMatrix(const PDFMatrix& matrix) {
  place_ = BVNew<Place>(matrix);
}

void PDFTextPosition::Advance(BVPtr<PDFElement> element) {
  place_ = BVNew<Place>(place_, element);
}

bool PDFTextPosition::IsExact() const {
  return place_ && !place_->element;
}

PDFMatrix PDFTextPosition::GetMatrix() const {
  return place_ ? place_->matrix : PDFMatrix();
}

PDFElement* PDFTextPosition::GetElement() const {
  return place_ ? place_->element.GetOrNull() : nullptr;
}

PDFTextPosition PDFTextPosition::GetPrevious() const {
  return PDFTextPosition(place_ ? place_->previous : nullptr);
}

bool PDFTextPosition::IsEqual(const PDFTextPosition& a, const PDFTextPosition& b) {
  const Place *x = a.place_.GetOrNull(), *y = b.place_.GetOrNull();
  if (!x || !y || x->texts != y->texts) return false;
  // Walks back from the latest text, and can stop as soon as both chains reach the same place.
  for (; x != y && x && y; x = x->previous.GetOrNull(), y = y->previous.GetOrNull()) {
    if (!x->element != !y->element) return false;
    if (!x->element) return x->matrix == y->matrix;
    if (x->element->GetOperator() != y->element->GetOperator() ||
        !AreSamePDFValues(x->element->GetOperands(), y->element->GetOperands())) {
      return false;
    }
  }
  // Chains that run out without a matrix, as behind a cut, count as different, because what stood
  // there is no longer known.
  return x && x == y;
}
