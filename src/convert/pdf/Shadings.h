// Shadings and patterns.
#pragma once

#include <unordered_set>

#include "convert/pdf/ColorSpaces.h"

class PDFShadings {
 public:
  explicit PDFShadings(PDFColorProcessor& processor) : processor_(processor) {}

  // Changes the shading in place and answers it. A shading that several places paint is converted
  // once, with the intent of the first of them.
  PDFObj Convert(const PDFObj& shading, const PDFColorUse& use);
  // All patterns in the resources of a page or form.
  void ConvertPatterns(const PDFObj& holder, const PDFColorUse& use);
  bool IsConverted(const PDFObj& shading) const;
  void Clear();  // at the end of the document

 private:
  bool IsNew(const PDFObj& object);
  void ConvertColors(const PDFObj& shading, const PDFObj& oldSpace,
                     const PDFConvertedSpace& converted);

  PDFColorProcessor& processor_;
  std::unordered_set<u32> converted_;  // numbers of objects
};
