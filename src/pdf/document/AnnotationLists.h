// The annotations of many pages, for whoever looks at each of them alone: pages may share a list,
// which then comes once. Otherwise a small file of many pages would take the time of a large one.
#pragma once

#include <unordered_set>

#include "pdf/document/Forgiving.h"
#include "pdf/document/PageTree.h"

class PDFAnnotationLists {
 public:
  // What the page shows, or nothing where another page has shown it.
  BVArray<PDFObj> GetNew(const PDFObj& page) {
    bool isNew = true;
    TryPDFEntry([&] {
      const PDFObj list = page.DictGet("Annots"_pdf);
      isNew = list.GetType() != PDFObj::kArray || seen_.insert(list.AsArray()).second;
    });
    return isNew ? GetPDFAnnotations(page) : BVArray<PDFObj>();
  }

 private:
  std::unordered_set<const PDFArray*> seen_;
};
