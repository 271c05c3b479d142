// Pages that say the same, down to the streams that they share: the backs of a thousand letters, or
// a small file that names one long content again and again. Two of them are processed, as what is
// done for the first time may be told once; the others become what the second one did.
#pragma once

#include <unordered_map>
#include <unordered_set>

#include "pdf/object/Obj.h"

class PDFRepeatedPages {
 public:
  PDFRepeatedPages() = default;
  explicit PDFRepeatedPages(const BVArray<PDFObj>& pages);  // null for those that stand alone

  // The earlier page that this one repeats, or -1. Both count from 0.
  i32 FindModel(i32 page) const;
  bool IsModel(i32 page) const { return repeated_.contains(page); }

  // Gives a page all that its model has become.
  static void Repeat(const PDFObj& model, const PDFObj& page);

 private:
  std::unordered_map<i32, i32> models_;  // of the pages that repeat them
  std::unordered_set<i32> repeated_;     // the models
};
