// Shadings and patterns.
#pragma once

#include "convert/pdf/ColorSpaces.h"

class PDFShadings {
 public:
  explicit PDFShadings(PDFColorProcessor& processor) : processor_(processor) {}

  // Changes the shading in place, once, and answers it or one that was converted before.
  PDFObj Convert(const PDFObj& shading, const PDFColorUse& use);
  // All patterns in the resources of a page or form.
  void ConvertPatterns(const PDFObj& holder, const PDFColorUse& use);
  void Clear();  // at the end of the document

 private:
  PDFColorProcessor& processor_;
};
