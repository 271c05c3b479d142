// Parts what a page paints, for whoever flattens it: a picture of what is mixed can lie between the
// objects of the page, which stay what they are.
//
// The lower part has all that is mixed with what lies below, and that as well. The upper part has
// all else: nothing of the lower one lies over it, so that it can be painted last. In a brochure
// that is nearly all text.
#pragma once

#include <memory>
#include <vector>

#include "pdf/object/Doc.h"
#include "pdf/object/Geometry.h"

// What was found out about the forms, images and patterns of a document, and what became of them.
// It lasts for all its pages, which often share them.
class PDFMixedObjects;
class PDFEqualObjects;

class PDFPageParts {
 public:
  // `flattensOverprint` says that printing over others is a mixture, too: one and the same for all
  // pages. `notes` are places of annotations that are mixed with the page, which lie over all that
  // it paints.
  PDFPageParts(const PDFObj& page, bool flattensOverprint, const std::vector<PDFRect>& notes,
               const std::shared_ptr<PDFMixedObjects>& known);
  ~PDFPageParts();

  bool HasMixture() const;
  // Whether the page draws forms and masks again and again, so that a picture of it would take
  // hours.
  bool DrawsTooOften() const;
  // Whether it fills anything that is thinner than a pixel may be.
  bool HasThinFills() const;

  // Leaves the lower part alone, as it is. The page belongs to a copy of the document. Answers a
  // text that is the same for all pages that paint the same.
  BVString LeaveLower(const PDFObj& page) const;
  // Leaves both parts without any transparency, of which the page paints the lower one. What was
  // transparent is gone, but for its text, which can be found and not be seen. Answers the content
  // that paints the upper part.
  BVString LeaveOpaque(const PDFObj& page) const;

  struct Objects;

 private:
  std::unique_ptr<Objects> objects_;
  std::shared_ptr<PDFMixedObjects> known_;
};

// With `equal`, which is lent, lower parts answer the same text also where each page has its own
// copies of what they paint. It serves their document.
std::shared_ptr<PDFMixedObjects> NewPDFMixedObjects(PDFEqualObjects* equal = nullptr);
// Once all pages are left opaque: the structure of the document hears of their torn contents.
void FinishPDFTags(PDFMixedObjects& known);
