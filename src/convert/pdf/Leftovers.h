// What a conversion leaves in colours that the output does not have, and what else may look
// different then: annotations, coloured glyphs, objects that the options keep, transfer functions,
// groups that are mixed in other colours. The report names the pages in its list "PagesToCheck".
// One document, one thread.
#pragma once

#include <map>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "convert/pdf/ColorProcessor.h"

class PDFLeftovers {
 public:
  static constexpr char kHiddenWhite[] = "white that overprints, and hides what lies below it now";

  explicit PDFLeftovers(PDFColorProcessor& processor) : processor_(processor) {}

  // An object of the current page that keeps its colours.
  void AddKept(const PDFPaintElement& element, const char* reason);
  // A group of the current page that is mixed in another space than before.
  void AddGroup(const PDFObj& oldSpace, const PDFObj& newSpace);
  // White on the current page that overprints: no press prints it, and now it hides what is below.
  void AddHiddenWhite();
  // Looks at what no conversion touches, and writes the list and its warnings.
  void Report(const BVArray<PDFObj>& pages);

 private:
  class Scan;
  using Counts = std::map<u32, i32>;  // of objects, by their colour types

  u32 GetForeignType(const PDFObj& space);
  void Count(const PDFPaintElement& element, Counts& counts);
  const Counts& CountContent(const PDFObj& stream);
  void AddCounts(i32 page, const Counts& counts, const char* reason);

  void LookAtAnnotations(const PDFObj& page, i32 number);
  void LookAtResources(const PDFObj& resources, i32 number, i32 depth);
  void LookAtGlyphs(const PDFObj& font, i32 number);
  void AddLine(i32 page, const std::string& text, const char* warning);

  PDFColorProcessor& processor_;
  u32 dstType_ = 0;
  i32 depth_ = 0;                                    // of the forms that are being counted
  std::map<std::pair<i32, std::string>, i32> kept_;  // objects, by their pages and what they are
  std::map<std::pair<i32, std::string>, const char*> lines_;  // with their warnings
  std::unordered_map<u32, Counts> contents_;                  // by the numbers of streams
  std::unordered_set<u64> seen_;                              // resources
};
