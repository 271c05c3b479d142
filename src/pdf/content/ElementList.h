// The elements of page content in their order. The list holds a reference on each; a place may be
// empty. It remembers where each "q" stands, so that the last one is found at once. One thread at a
// time.
#pragma once

#include "pdf/content/Element.h"

class PDFElementList : public BVObject {
 public:
  PDFElementList() = default;
  PDFElementList(const PDFElementList&) = delete;
  PDFElementList& operator=(const PDFElementList&) = delete;
  ~PDFElementList() override;

  i32 GetCount() const { return elements_.GetCount(); }
  u64 GetSize() const { return size_; }  // the sum of its elements'
  bool HasElement(i32 index) const { return static_cast<bool>(elements_.GetAt(index)); }
  // Lent. An index outside the list is error 7, an empty place error 20.
  const PDFElement* GetElement(i32 index) const;
  PDFElement* GetElement(i32 index);
  bool IsPaintingAt(i32 index, bool strict) const;

  void Append(BVPtr<PDFElement> element);
  void AppendOperator(PDFAtom op) { Append(BVNew<PDFElement>(op)); }
  void AppendOperator(PDFAtom op, const BVArray<PDFObj>& operands) {
    Append(BVNew<PDFElement>(op, operands));
  }
  void AppendPathPaint(PDFAtom op, BVPtr<PDFPath> path, const PDFGraphicState& state);
  void AppendText(PDFAtom op, const BVArray<PDFObj>& operands, const PDFGraphicState& state,
                  const PDFTextPosition& position);
  void AppendShading(PDFAtom name, const PDFObj& shading, const PDFGraphicState& state);
  void AppendXObject(PDFAtom name, const PDFObj& object, const PDFGraphicState& state);

  void InsertElement(i32 index, BVPtr<PDFElement> element);
  void SetElement(i32 index, BVPtr<PDFElement> element);
  // These want every place to hold an element: error 20.
  void RemoveElement(i32 index) { RemoveElements(index, 1); }
  void RemoveElements(i32 first, i32 count);
  // Takes out the marked elements, which have the flag kRemove, and all empty places. Answers how
  // many.
  void MarkElement(i32 index);
  i32 PurgeMarkedElements();
  void Clear();

  // The nearest one before that place, or from the end for -1; -1 when there is none.
  i32 FindLast(PDFAtom op, i32 before = -1) const;
  // `strict` passes over what neither fills nor strokes, such as "n" and invisible text.
  i32 FindPreviousPainting(i32 before, bool strict) const;
  i32 FindNextPainting(i32 after, bool strict) const;
  // Call it after changing the operators of many elements.
  void RebuildSaveIndex();

  // The same operators with the same operands; null counts as an empty list.
  static bool IsEqual(const PDFElementList* a, const PDFElementList* b);
  void Dump(BVStream* stream) const;  // for people

 private:
  void NoteSave(const PDFElement* element, i32 index);
  void Count(const BVPtr<PDFElement>& element) { size_ += element ? element->GetSize() : 0; }
  void Discount(const BVPtr<PDFElement>& element) { size_ -= element ? element->GetSize() : 0; }

  BVArray<BVPtr<PDFElement>> elements_;
  u64 size_ = 0;
  BVArray<i32> saves_;  // the places of "q", as long as they are known
  bool savesKnown_ = true;
};
