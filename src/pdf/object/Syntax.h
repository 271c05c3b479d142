// What all readers of PDF syntax need: the classes of bytes, and the error for a file that breaks
// the rules.
#pragma once

#include <algorithm>

#include "base/io/ByteReader.h"
#include "pdf/object/PDFError.h"

struct PDFByteClasses {
  enum Class : u8 { kRegular, kBlank, kDelimiter };

  Class of[256] = {};

  constexpr PDFByteClasses() {
    for (char c : {'\0', '\t', '\n', '\f', '\r', ' '}) of[static_cast<u8>(c)] = kBlank;
    for (char c : {'(', ')', '<', '>', '[', ']', '{', '}', '/', '%'}) {
      of[static_cast<u8>(c)] = kDelimiter;
    }
  }
};

inline constexpr PDFByteClasses kPDFByteClasses;

// For a byte, or -1 at the end of the input, which is neither.
inline bool IsPDFRegular(i32 byte) {
  return byte >= 0 && kPDFByteClasses.of[byte] == PDFByteClasses::kRegular;
}
inline bool IsPDFBlank(i32 byte) {
  return byte >= 0 && kPDFByteClasses.of[byte] == PDFByteClasses::kBlank;
}

[[noreturn]] inline void RaisePDFSyntax(const char* text, i32 line) {
  ThrowPDFError(pdfSynErrSyntax, text, "PDFDoc", line);
}

// A whole number of a table in a file; -1 when there is none.
inline i64 ReadPDFNumber(BVByteReader& input) {
  while (input.Peek() >= 0 && input.Peek() <= ' ') input.Get();
  i64 number = -1;
  for (i32 byte; (byte = input.Peek()) >= '0' && byte <= '9'; input.Get()) {
    if (number > INT64_MAX / 10 - 1) return -1;
    number = std::max<i64>(number, 0) * 10 + byte - '0';
  }
  return number;
}
