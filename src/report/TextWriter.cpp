#include "report/TextWriter.h"

#include <algorithm>

namespace {

// How many places a text takes: every byte of UTF-8 but those that continue a character.
i32 CountCharacters(const BVString& text) {
  i32 count = 0;
  const char* c = text.CStr();
  for (i32 i = 0, length = text.GetLength(); i < length; ++i) count += (c[i] & 0xC0) != 0x80;
  return count;
}

}  // namespace

BVArray<u8> BVTextWriter::GetText() {
  const BVArray<u8>& output = GetOutput();
  if (!output.IsEmpty() && std::memchr(output.GetData(), 0, static_cast<u32>(output.GetCount()))) {
    BVRaise(BVError::UndefProc, "BVDocWriter", 1183);
  }
  return output;
}

void BVTextWriter::Begin() {
  ClearOutput();
  columns_ = cell_ = 0;
  isInTable_ = false;
}

void BVTextWriter::Text(const BVString& text) {
  if (isInTable_) {
    cells_.ElementAt(cell_) += text;
  } else {
    AppendText(text);
  }
}

void BVTextWriter::BeginTable(i32 columns) {
  isInTable_ = true;
  columns_ = columns;
  cell_ = 0;
  cells_.RemoveAll();
}

BVString BVTextWriter::RepeatChar(char character, i32 count) {
  BVString text;
  if (count > 0) std::memset(text.NewText(count), character, static_cast<u32>(count));
  return text;
}

void BVTextWriter::EndTable() {
  isInTable_ = false;
  if (columns_ < 1) return;
  const i32 rows = cell_ / columns_;
  BVArray<BVArray<BVString>> cells;  // in lines
  BVArray<i32> widths(columns_);
  for (i32 i = 0; i < rows * columns_; ++i) {
    cells.Add(cells_.GetAt(i).ReplaceLineBreaks("\n").SplitAt('\n'));
    i32& width = widths.ElementAt(i % columns_);
    for (const BVString& line : cells.Last()) width = std::max(width, CountCharacters(line) + 2);
  }
  for (i32 row = 0; row < rows; ++row) {
    WriteRow(cells.GetData() + row * columns_, widths);
  }
}

// The lines of all cells side by side, as many as the longest cell has.
void BVTextWriter::WriteRow(const BVArray<BVString>* cells, const BVArray<i32>& widths) {
  const bool usesTab = IsOptionTrue("UseTab");
  i32 lines = 1;
  for (i32 i = 0; i < columns_; ++i) lines = std::max(lines, cells[i].GetCount());
  for (i32 line = 0; line < lines; ++line) {
    i32 blanks = 0;  // before the next text
    for (i32 i = 0; i < columns_; ++i) {
      const BVString text = line < cells[i].GetCount() ? cells[i].GetAt(line) : BVString();
      if (line == 0 || usesTab || !text.IsEmpty()) {
        AppendText(RepeatChar(' ', blanks));
        blanks = 0;
        AppendText(text);
      }
      if (i == columns_ - 1) break;
      if (usesTab) {
        AppendText("\t");
      } else {
        blanks += widths.GetAt(i) - CountCharacters(text);
      }
    }
    AppendText("\n");
  }
}
