// The pages that a user names in a text such as "1-3, 7, [last/2]-last", and what happens to them.
// Pages count from 1. A plain value; one value serves one thread at a time.
#pragma once

#include "base/core/String.h"

class PDFPageRange {
 public:
  enum Option : i32 {
    kAll = 0,  // the text is not read
    kListed = 1,
    kNotListed = 2,
    kOnlyListed = 3,  // the other pages leave the document
    kRemoveListed = 4,
  };

  PDFPageRange() = default;
  explicit PDFPageRange(const BVString& text, i32 option) : text_(text), option_(option) {}
  void Set(const BVString& text, i32 option) { *this = PDFPageRange(text, option); }

  // Whether people wrote what can be understood.
  bool IsValid() const;
  // Whether the page is processed, and whether it leaves the document. Another option is error 3.
  bool Contains(i32 page, i32 pageCount) const;
  bool IsRemoved(i32 page, i32 pageCount) const;
  // Whether the text lists the page, whatever the option. An invalid text lists what stands before
  // its fault, or nothing for someone who asks whether it `isValid`.
  bool Matches(i32 page, i32 pageCount, bool* isValid = nullptr) const;

  // For people: "2,4-6". The count of pages is stored where one is asked for.
  BVString GetSelectedPagesText(i32 pageCount, i32* count = nullptr) const;
  BVString GetRemovedPagesText(i32 pageCount, i32* count = nullptr) const;
  BVString FormatPages(bool invert, i32 pageCount, i32* count = nullptr) const;

 private:
  struct Span {
    i32 first, last;
  };

  // Reads the text, unless that was done for this number of pages.
  void Read(i32 pageCount) const;
  void JoinSpans() const;
  // False for one that is none.
  bool AddSpan(const BVString& item, bool isComputed) const;

  BVString text_;
  i32 option_ = kAll;

  mutable BVArray<Span> spans_;  // in order, and apart
  mutable i32 readCount_ = -2;
  mutable bool isValid_ = true;
};
