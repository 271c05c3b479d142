// Reports as plain text. Tables stand in columns, filled up with blanks or, with the option
// "UseTab", separated by tabs, and rows have as many lines as they need; an unfinished last row is
// left out, and so is whatever has no form in text. Tables do not nest.
#pragma once

#include "report/DocWriter.h"

class BVTextWriter : public BVDocWriter {
 public:
  BV_CLASS_NAME(BVTextWriter, BVDocWriter)

  BVArray<u8> GetText() override;  // a 0 in the text is error 1
  void Begin() override;
  void End() override {}
  void Text(const BVString& text) override;  // in a table without an open cell, error 7
  void NewPage(i32 space = -1) override {}
  void BeginTable(i32 columns) override;
  void BeginTableCell() override { cells_.Add(BVString()); }
  void EndTableCell() override { ++cell_; }
  void EndTable() override;
  void Link(const BVString& label, const BVString& text) override { Text(text); }

  virtual BVString RepeatChar(char character, i32 count);

 private:
  void WriteRow(const BVArray<BVString>* cells, const BVArray<i32>& widths);

  i32 columns_ = 0;
  i32 cell_ = 0;  // how many have ended
  bool isInTable_ = false;
  BVArray<BVString> cells_;
};
