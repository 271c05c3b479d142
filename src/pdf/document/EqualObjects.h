// Finds objects that say the same under other numbers, such as the logo that each letter of a
// mailing brings along. It serves one document, whose objects do not change meanwhile, and one
// thread.
#pragma once

#include <string>
#include <unordered_map>

#include "pdf/object/Obj.h"

class PDFEqualObjects {
 public:
  // The first of all that are equal to an object, which a reference names. Tags, metadata and
  // private data of streams don't count. Layers are equal to none: their names alone don't tell
  // which are hidden.
  PDFObj FindFirst(const PDFObj& reference) { return FindFirst(reference, 0); }
  // A copy that refers to the first ones, for comparing.
  PDFObj Unite(const PDFObj& value) { return Unite(value, 0); }

 private:
  PDFObj FindFirst(const PDFObj& reference, i32 depth);
  PDFObj Unite(const PDFObj& value, i32 depth);

  std::unordered_map<u32, PDFObj> firsts_;         // by the numbers of all that are known
  std::unordered_map<std::string, PDFObj> known_;  // by digests of what they say
};
