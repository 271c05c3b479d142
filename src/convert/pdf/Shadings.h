// Converts the shadings of a document, and the patterns that pages and forms paint with: each once,
// however many places paint it, or with the option "DuplicatePatterns" once for each rendering
// intent and black point. One document, one thread.
#pragma once

#include <map>
#include <string>

#include "convert/pdf/ColorSpaces.h"
#include "convert/pdf/SharedFunctions.h"
#include "pdf/object/Limits.h"

class PDFShadings {
 public:
  explicit PDFShadings(PDFColorProcessor& processor) : processor_(processor) {}

  // What takes the place of the shading or pattern, which stays as it is.
  PDFObj Convert(const PDFObj& shading, const PDFColorUse& use);
  PDFObj ConvertPattern(const PDFObj& pattern, const PDFColorUse& use);

 private:
  BVString GetMeaning(const PDFColorUse& use, const PDFObj& shading) const;
  PDFObj ConvertShadedPattern(const PDFObj& pattern, const PDFColorUse& use);
  PDFObj Copy(const PDFObj& original) const;
  PDFObj ConvertCopy(const PDFObj& shading, const PDFColorUse& use);
  void ConvertColors(const PDFObj& shading, const PDFObj& oldSpace,
                     const PDFConvertedSpace& converted);
  void ConvertFunction(const PDFObj& shading, const PDFObj& oldSpace,
                       const PDFConvertedSpace& converted);

  struct KnownFunction {
    BVPtr<BVTrafo> trafo;  // nothing else may take its place in memory
    PDFObj result;
  };

  PDFColorProcessor& processor_;
  i64 effort_ = kPDFFreeFineTables;
  PDFSharedFunctions functions_;
  std::map<std::string, KnownFunction> knownFunctions_;  // by all that they follow from
};
