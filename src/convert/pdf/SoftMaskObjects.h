// What the soft masks of a document draw. Their values are no colours, and must stay when pages
// draw the same objects: a page then gets a copy, and that is converted.
#pragma once

#include <unordered_map>
#include <unordered_set>

#include "pdf/object/Doc.h"

class PDFSoftMaskObjects {
 public:
  void Collect(const BVArray<PDFObj>& pages);
  // The object itself, or its copy where a soft mask has it as well.
  PDFObj GetOwn(const PDFObj& object);

 private:
  void Visit(const PDFObj& resources, bool isInMask);
  void VisitHolder(const PDFObj& holder, bool isInMask);
  void Add(const PDFObj& resources, bool isInMask);

  struct Waiting {
    PDFObj resources;
    bool isInMask;
  };
  BVArray<Waiting> waiting_;
  std::unordered_set<const PDFDict*> seen_[2];  // outside masks and inside
  std::unordered_set<u32> numbers_;
  std::unordered_map<u32, PDFObj> copies_;  // by the numbers of the originals
};
