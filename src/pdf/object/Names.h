// The names of PDF syntax, keywords and operators included, as atoms: each text exists once, and
// two names are the same exactly when their atoms are. Write "Type"_pdf for a name that the library
// itself uses; the compiler finds its atom, and refuses a name that NameTable.h lacks. Names from
// files are interned in the context of their document and live as long as that context. Interning
// is safe from any thread.
#pragma once

#include <memory>

#include "base/core/Object.h"
#include "pdf/object/NameTable.h"

// The text of an atom. Longer texts than this one has room for reach beyond it.
struct PDFNameText {
  i32 length;
  char text[28];
};

inline constexpr i32 kPDFNameCount = sizeof kPDFNameTable / sizeof *kPDFNameTable;
struct PDFNameTexts {
  PDFNameText names[kPDFNameCount];
};
extern const PDFNameTexts kPDFNames;

class PDFAtom {
 public:
  constexpr PDFAtom() = default;  // no name
  constexpr explicit PDFAtom(const PDFNameText* name) : name_(name) {}

  explicit constexpr operator bool() const { return name_ != nullptr; }
  friend constexpr bool operator==(PDFAtom a, PDFAtom b) { return a.name_ == b.name_; }

  // The text ends in a 0, and may hold others; it is empty for no name.
  const char* CStr() const {
    return name_ ? reinterpret_cast<const char*>(name_) + offsetof(PDFNameText, text) : "";
  }
  i32 GetLength() const { return name_ ? name_->length : 0; }
  const PDFNameText* Get() const { return name_; }
  // Negative, 0 or positive, by unsigned bytes.
  static i32 Compare(PDFAtom a, PDFAtom b);

 private:
  const PDFNameText* name_ = nullptr;
};

consteval i32 FindPDFName(const char* text) {
  i32 low = 0, high = kPDFNameCount - 1;
  while (low <= high) {
    const i32 middle = (low + high) / 2;
    const char *a = text, *b = kPDFNameTable[middle];
    while (*a && *a == *b) ++a, ++b;
    if (*a == *b) return middle;
    if (static_cast<u8>(*a) < static_cast<u8>(*b)) {
      high = middle - 1;
    } else {
      low = middle + 1;
    }
  }
  throw "NameTable.h lacks this name";
}

consteval PDFAtom operator""_pdf(const char* text, std::size_t) {
  return PDFAtom(&kPDFNames.names[FindPDFName(text)]);
}

// The names of one document, or of several that exchange objects.
class PDFNameContext : public BVObject {
 public:
  PDFNameContext();
  PDFNameContext(const PDFNameContext&) = delete;
  PDFNameContext& operator=(const PDFNameContext&) = delete;
  ~PDFNameContext() override;

 private:
  friend PDFAtom InternPDFName(BVTextRef text, PDFNameContext* context);
  struct Names;

  std::unique_ptr<Names> names_;
  i32 lock_ = 0;
};

// The atom of a text. Without a context, names that the library does not know are kept for good,
// and apart from those of all documents.
PDFAtom InternPDFName(BVTextRef text, PDFNameContext* context);

inline BVString PDFNameToString(PDFAtom name) {
  return BVString(name.CStr(), name.GetLength());
}
