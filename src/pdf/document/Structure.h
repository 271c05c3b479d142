// The tags of a document, which tell readers aloud and converters what its contents are.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "pdf/object/Doc.h"

// Takes out the tags of pages that have left the document, with the texts and titles that they tell
// of these, and those of pages that became pictures. Links and fields that such a page keeps stay
// tagged. Without any content left no structure stays.
void RemoveLostPDFStructure(PDFDoc& doc, const BVArray<PDFObj>& pictures = {});

// Whether the contents of a page or form, or an object as a whole, may belong to the structure.
bool IsPDFTagged(const PDFObj& object);

// What becomes of the tags of pages whose contents are torn apart or lie in other forms. The
// structure of the document hears of all at once, in the end: an element may have thousands of
// them, on thousands of pages.
class PDFTornTags {
 public:
  // The pages are those for which AddCopy counts.
  explicit PDFTornTags(PDFDoc& document, const BVArray<PDFObj>& pages = {});

  // A further part of a content that the page has needs a number of its own. Answers that, or -1
  // where the structure does not know the first one.
  i32 AddPart(const PDFObj& page, i32 number);
  // The copy is painted in the place of a form or image that may belong to the structure, as a
  // whole or with its contents. There may be several copies.
  void AddCopy(const PDFObj& object, const PDFObj& copy);
  // The same for one page alone.
  void AddCopy(const PDFObj& page, const PDFObj& object, const PDFObj& copy);
  // The form has all that the page drew.
  void MoveInto(const PDFObj& page, const PDFObj& form);
  void Finish();

 private:
  using Copies = std::unordered_map<u64, std::vector<PDFObj>>;
  struct Page {
    PDFObj page;
    std::optional<PDFObj> parents = std::nullopt;  // once somebody asked for them
    std::map<i32, std::vector<i32>> parts = {};    // by the number of the first one
    Copies copies = {};
    PDFObj whole = PDFObj();  // the form that has all of the page, or null
  };
  using Number = std::pair<const PDFDict*, i32>;  // of a content, on its page
  struct Element {
    PDFObj element;
    const PDFDict* page;                           // for contents that don't tell theirs
    std::optional<std::set<Number>> numbers = {};  // once somebody asked for them
  };

  Page& GetPage(const PDFObj& page);
  void ReadTree(const PDFObj& node, i32 depth);
  PDFObj FindParents(const PDFObj& content);
  const PDFDict* FindPage(const Element& element, const PDFObj& kid) const;
  i32 FindNumber(const PDFObj& kid) const;
  Element& GetElement(const PDFObj& element, const PDFDict* page);
  bool HasNumber(Element& element, const Number& number) const;
  bool AddElements(const PDFObj& content, const PDFDict* page);
  void AddCopy(Copies& copies, const PDFObj& object, const PDFObj& copy);
  const std::vector<PDFObj>* FindCopies(const Page& page, const PDFObj& object) const;
  bool WriteCopies(const Page& page, const PDFObj& kid, const PDFObj& kids);
  void WriteKid(const Element& element, const PDFObj& kid, const PDFObj& kids);

  PDFDoc& doc_;
  const PDFAtom kKids_ = doc_.InternName("K"), kPage_ = doc_.InternName("Pg"),
                kStream_ = doc_.InternName("Stm"), kNumber_ = doc_.InternName("MCID"),
                kObject_ = doc_.InternName("Obj");
  std::unordered_map<i32, PDFObj> tree_;            // once somebody asked for it
  std::unordered_set<const PDFDict*> nodes_;        // of the tree
  std::unordered_set<const PDFArray*> lists_;       // of elements that are known
  std::unordered_map<const PDFDict*, Page> pages_;  // null for contents that tell none
  std::unordered_map<const PDFDict*, Element> elements_;
  Copies copies_;
  bool isChanged_ = false;
  i64 copiesLeft_ = 0;  // further ones that may be written
};
