// Converts the shadings of a document, and the patterns that pages and forms may paint with: each
// once, however many places paint it. One document, one thread.
#pragma once

#include <map>
#include <unordered_set>

#include "convert/pdf/ColorSpaces.h"
#include "convert/pdf/SharedFunctions.h"

class PDFShadings {
 public:
  explicit PDFShadings(PDFColorProcessor& processor) : processor_(processor) {}

  // Changes the shading in place and answers it. A shading that several places paint is converted
  // once, with the intent of the first of them. With the option "DuplicatePatterns" shadings and
  // patterns stay as they are, and each intent gets a copy.
  PDFObj Convert(const PDFObj& shading, const PDFColorUse& use);
  // All patterns in the resources of a page or form.
  void ConvertPatterns(const PDFObj& holder, const PDFColorUse& use);
  bool IsConverted(const PDFObj& shading) const;
  void Clear();  // at the end of the document

 private:
  PDFObj GetOwn(const PDFObj& original, PDFAtom intent);
  bool IsNew(const PDFObj& object);
  void ConvertColors(const PDFObj& shading, const PDFObj& oldSpace,
                     const PDFConvertedSpace& converted);

  PDFColorProcessor& processor_;
  PDFSharedFunctions functions_;
  std::unordered_set<u32> converted_;                     // numbers of objects
  std::map<std::pair<u32, const void*>, PDFObj> copies_;  // by the originals and intents
  std::unordered_set<u32> copyNumbers_;
};
