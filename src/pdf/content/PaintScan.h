// Looks at what a content paints, one object after the other, and keeps none of them.
#pragma once

#include <array>
#include <map>
#include <set>

#include "pdf/content/PageFilter.h"

class PDFPaintScan : public PDFPageFilter {
 public:
  using PDFPageFilter::PDFPageFilter;

 protected:
  virtual void OnPaint(const PDFPaintElement& element) = 0;

  void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) override {
    HandleOperator(op, operands, true);
  }
  void AddElement(BVPtr<PDFElement> element) final {
    if (const PDFPaintElement* const paint = element->AsPaintElement()) OnPaint(*paint);
  }
};

// Which forms a scan has looked at. They take colours and more from whoever draws them, so that
// each is looked at anew where these are others; but not often, as a page may draw one a million
// times.
class PDFSeenForms {
 public:
  // All that the scan wants to know of the place, as numbers.
  using Place = std::array<u64, 5>;

  // Whether the form is to be looked at.
  bool Add(const PDFObj& form, const Place& place) {
    constexpr size_t kMostPlaces = 16;
    std::set<Place>& places = forms_[form.GetObjNum()];
    return places.size() < kMostPlaces && places.insert(place).second;
  }

 private:
  std::map<u32, std::set<Place>> forms_;
};
