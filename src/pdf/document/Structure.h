// The tags of a document, which tell readers aloud and converters what its contents are.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <vector>

#include "pdf/object/Doc.h"

// Takes out the tags of pages that have left the document, with the texts and titles that they tell
// of these, and those of pages that became pictures. Links and fields that such a page keeps stay
// tagged. Without any content left no structure stays.
void RemoveLostPDFStructure(PDFDoc& doc, const BVArray<PDFObj>& pictures = {});

// What becomes of the tags of a page whose contents are torn apart. The structure of the document
// hears of all at once, in the end: a paragraph may have thousands of them.
class PDFTornTags {
 public:
  explicit PDFTornTags(const PDFObj& page);

  // Whether the page has no other part of that content yet.
  bool IsFirstPart(i32 number) { return numbers_.insert(number).second; }
  // A further part needs a number of its own. Answers that, or -1 where the structure does not know
  // the first one.
  i32 AddPart(i32 number);
  // What belongs to the structure as a content of the first form does so as one of the second form,
  // too, or alone.
  void AddForm(const PDFObj& form, const PDFObj& copy, bool isAlone);
  void Finish();

 private:
  struct Element {
    PDFObj element;
    std::set<i32> numbers;  // of the contents that it has on the page
  };
  struct Form {
    bool isGone = false;
    std::vector<PDFObj> copies;
  };

  i32 FindNumber(const PDFObj& element, const PDFObj& kid) const;
  const std::set<i32>& GetNumbers(const PDFObj& element);
  void WriteKid(const PDFObj& element, const PDFObj& kid, const PDFObj& kids) const;

  const PDFObj page_;
  PDFDoc& doc_;
  const PDFAtom kKids_ = doc_.InternName("K"), kPage_ = doc_.InternName("Pg"),
                kStream_ = doc_.InternName("Stm"), kNumber_ = doc_.InternName("MCID");
  std::optional<PDFObj> parents_;
  std::set<i32> numbers_;
  std::map<const PDFDict*, Element> elements_;
  std::map<i32, std::vector<i32>> parts_;  // by the number of the first one
  std::map<u64, Form> forms_;
};
