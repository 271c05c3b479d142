// What a conversion leaves in colours that the output does not have, and what else may look
// different then: annotations, coloured glyphs, objects that the options keep, transfer functions,
// groups that are mixed in other colours. The report names the pages in its list "PagesToCheck".
// One document, one thread.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "convert/pdf/ColorProcessor.h"

class PDFLeftovers {
 public:
  static constexpr char kHiddenWhite[] = "white that overprints, and hides what lies below it now";
  // The list in the report of what a picture of its page is to replace. Whoever draws the pages
  // takes it out, or has it told with all others.
  static constexpr char kUnlessDrawn[] = "PagesToCheckUnlessDrawn";

  explicit PDFLeftovers(PDFColorProcessor& processor) : processor_(processor) {}

  // An object of the current page that keeps its colours.
  void AddKept(const PDFPaintElement& element, const char* reason);
  // A group of the current page that is mixed in another space than before.
  void AddGroup(const PDFObj& oldSpace, const PDFObj& newSpace);
  // White on the current page that overprints: no press prints it, and now it hides what is below.
  void AddHiddenWhite();
  // A step on something that pages share, such as a form, and what it answers. What is found
  // meanwhile is told of each page for which the step answers the same, also where there was
  // nothing left to do.
  PDFObj Collect(const std::function<PDFObj()>& step);
  // The conversion of the one page has made the other one, too.
  void Repeat(i32 model, i32 page) { pages_[page] = pages_[model]; }
  // Looks at what no conversion touches, and writes the list and its warnings.
  void Report(const BVArray<PDFObj>& pages);

 private:
  class Scan;
  using Counts = std::map<u32, i32>;  // of objects, by their colour types
  struct Found {                      // on one page, or in something that pages share
    void Add(const Found& other);

    std::map<std::string, i32> kept;           // objects, by what they are
    std::map<std::string, i32> drawn;          // those that a picture of the page may replace
    std::map<std::string, const char*> lines;  // with their warnings
    std::unordered_set<u64> shared;            // whose finds are among these
    PDFObj object;  // what pages share: held, as another one could get its address
  };

  u32 GetForeignType(const PDFObj& space);
  void Count(const PDFPaintElement& element, Counts& counts);
  const Counts& CountContent(const PDFObj& stream);
  Found& GetFound();
  void AddCounts(const Counts& counts, const char* reason, bool isBesidePicture = false);

  void LookAtAnnotations(const PDFObj& page);
  void LookAtResources(const PDFObj& resources, i32 depth);
  void LookAtGlyphs(const PDFObj& font);

  PDFColorProcessor& processor_;
  u32 dstType_ = 0;
  i32 depth_ = 0;                             // of the forms that are being counted
  std::unordered_map<u32, Counts> contents_;  // by the numbers of streams
  i32 page_ = 0;                              // that is being looked at; 0 during the conversion
  std::map<i32, Found> pages_;                // by their numbers
  std::unordered_map<u64, Found> shared_;     // by PDFObj::GetSameHash
  std::vector<Found> open_;                   // of the steps in progress, the innermost last
  std::unordered_set<u64> seen_;              // resources
};
