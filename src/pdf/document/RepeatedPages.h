// Pages that say the same, down to the streams that they share: the backs of a thousand letters, or
// a small file that names one long content again and again. Two of them are processed, as what is
// done for the first time may be told once; the others become what the second one did.
#pragma once

#include <functional>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "pdf/object/Obj.h"

class PDFRepeatedPages {
 public:
  PDFRepeatedPages() = default;
  // Null for those that stand alone. Where boxes make no difference to what pages become, they may
  // have others, and so they may have other tags, unless these move into what the pages draw.
  // Nobody is asked about that as long as no pages share a stream.
  PDFRepeatedPages(const BVArray<PDFObj>& pages, const std::function<bool()>& dependsOnBoxes,
                   const std::function<bool()>& movesTags);

  // The earlier page that this one repeats, or -1. Both count from 0.
  i32 FindModel(i32 page) const;
  bool IsModel(i32 page) const { return repeated_.contains(page); }

  // Gives a page all that its model has become.
  void Repeat(const PDFObj& model, const PDFObj& page) const;

 private:
  bool IsOwn(PDFAtom key) const;
  std::string Describe(const PDFObj& page);
  bool HasBorrowingNotes(const PDFObj& page);

  bool areBoxesOwn_ = false, areTagsOwn_ = false;
  std::unordered_map<i32, i32> models_;              // of the pages that repeat them
  std::unordered_set<i32> repeated_;                 // the models
  std::unordered_map<const PDFArray*, bool> notes_;  // whether any of a list borrows
};
