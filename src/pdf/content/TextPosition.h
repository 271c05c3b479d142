// Where text is shown: at a text matrix, or behind other text. Glyphs are not measured, so the
// place behind a text is that text's own position and the operator that showed it. A copy costs a
// pointer.
#pragma once

#include "base/core/Templates.h"
#include "pdf/object/Geometry.h"

class PDFElement;

class PDFTextPosition {
 public:
  PDFTextPosition() = default;  // no text object has begun
  // These begin at a place that is known.
  void BeginText() { SetMatrix({}); }
  void Translate(double x, double y);  // from the beginning of the line
  void SetMatrix(const PDFMatrix& matrix);
  // Behind the text that the element shows.
  void Advance(BVPtr<PDFElement> element);

  // False behind a text, and as long as no text object has begun.
  bool IsExact() const;
  PDFMatrix GetMatrix() const;  // where the last known place is
  // The text that this position stands behind, or null, and where that text is.
  PDFElement* GetElement() const;
  PDFTextPosition GetPrevious() const;

  // The same matrix, and the same texts behind it. Two positions outside of text objects differ,
  // and so do two lines of a thousand texts and more.
  static bool IsEqual(const PDFTextPosition& a, const PDFTextPosition& b);

 private:
  struct Place : BVObject {
    explicit Place(const PDFMatrix& matrix) : matrix(matrix) {}
    Place(BVPtr<Place> previous, BVPtr<PDFElement> element);
    ~Place() override;

    PDFMatrix matrix;
    BVPtr<Place> previous;
    BVPtr<PDFElement> element;
    i32 texts = 0;  // since the last matrix
    u64 size = 0;   // bytes of the elements that are held
  };
  explicit PDFTextPosition(BVPtr<Place> place) : place_(place) {}

  BVPtr<Place> place_;
};
