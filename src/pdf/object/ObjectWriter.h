// Writes values as PDF syntax: for people and files with an entry of a dictionary on each line, for
// page content without any blank that is not needed. Serves one save, or one value.
#pragma once

#include "pdf/object/Doc.h"

class BVFilter;
class PDFOutput;

class PDFObjectWriter {
 public:
  // The flags are those of PDFDoc::Save. Document and output are lent.
  PDFObjectWriter(PDFDoc* doc, PDFOutput& output, u32 flags, i32 maxNesting)
      : doc_(doc), output_(output), flags_(flags), maxNesting_(maxNesting) {}

  void Write(const PDFObj& value, bool compact, i32 level);
  // As an object of the file, in the cipher of the document if that is asked for. Answers where it
  // begins.
  u64 WriteIndirect(u32 number, u32 generation, const PDFObj& value, bool encrypt);

 private:
  enum class Length;

  void WriteReal(double value, i32 decimals);
  void WriteName(PDFAtom name);
  void WriteString(const PDFObj& value);
  void WriteArray(const PDFObj& value, bool compact, i32 level);
  // With the dictionary of a stream comes how its length is written; the result is then where that
  // length stands.
  u64 WriteDict(const PDFObj& value, bool compact, i32 level, Length length);
  void WriteStream(const PDFObj& value, bool compact, i32 level);
  Length GetLengthForm(const PDFObj& stream) const;

  PDFDoc* doc_;
  PDFOutput& output_;
  const u32 flags_;
  const i32 maxNesting_;
  i32 nesting_ = 0;

  // Of the object that is being written; -1 outside of one.
  i64 number_ = -1;
  u32 generation_ = 0;
  bool encrypt_ = false;
  BVPtr<BVFilter> stringCipher_;
};
