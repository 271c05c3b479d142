// Looks at what a content paints, one object after the other, and keeps none of them.
#pragma once

#include "pdf/content/PageFilter.h"

class PDFPaintScan : public PDFPageFilter {
 public:
  using PDFPageFilter::PDFPageFilter;

 protected:
  virtual void OnPaint(const PDFPaintElement& element) = 0;

  void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) override {
    HandleOperator(op, operands, true);
  }
  void ElementAdded() final {
    const PDFElementList& elements = elements_;
    OnPaint(*elements.GetElement(elements.GetCount() - 1)->AsPaintElement(true));
    elements_.RemoveElements(0, elements.GetCount());
  }
};
