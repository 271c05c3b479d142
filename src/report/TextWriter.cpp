/*
 * Writes a document as plain text with tables in aligned columns. Text outside a table goes
 * straight to the output; inside one it gathers in cells, since no width is known before the last
 * cell. EndTable then splits the cells into lines, measures the columns and has WriteRow put them
 * side by side, padded with blanks or parted by tabs.
 */
#include "report/TextWriter.h"

#include <algorithm>
#include <iterator>

#include "base/core/ForeignText.h"

namespace {

// East Asian letters take two places in fonts of one width.
bool IsWide(u16 character) {
  // Both ends of a range belong to it. Half-width katakana, from 0xFF61 on, are left out and take
  // one place.
  constexpr u16 kRanges[][2] = {{0x1100, 0x115F}, {0x2E80, 0xA4CF}, {0xAC00, 0xD7A3},
                                {0xF900, 0xFAFF}, {0xFE30, 0xFE6F}, {0xFF00, 0xFF60},
                                {0xFFE0, 0xFFE6}};
  return std::any_of(std::begin(kRanges), std::end(kRanges), [character](const u16* range) {
    return character >= range[0] && character <= range[1];
  });
}

i32 CountPlaces(const BVString& text) {
  const char* const end = text.CStr() + text.GetLength();
  const bool isASCII = std::none_of(text.CStr(), end, [](char c) { return c & 0x80; });
  if (isASCII) return text.GetLength();
  const BVArray<u16> characters = text.ToWide();  // which end in a 0
  // The closing 0 is not counted, and the loop adds nothing for it. "A" and one wide letter give 3
  // - 1 + 1 = 3 places.
  i32 count = characters.GetCount() - 1;
  for (const u16 character : characters) count += IsWide(character);
  return count;
}

}  // namespace

BVArray<u8> BVTextWriter::GetText() {
  const BVArray<u8>& output = GetOutput();
  // A zero byte would end the text early for readers of C strings, so such output is refused.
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
    // Several calls may fill one cell, so the text is added to what is there.
    cells_.ElementAt(cell_) += NameToUTF8(text);
  } else {
    AppendText(NameToUTF8(text));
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
  // Also keeps the division below from dividing by 0.
  if (columns_ < 1) return;
  // Only full rows count: 7 cells in 3 columns make 2 rows.
  const i32 rows = cell_ / columns_;
  BVArray<BVArray<BVString>> cells;  // in lines
  BVArray<i32> widths(columns_);
  for (i32 i = 0; i < rows * columns_; ++i) {
    cells.Add(cells_.GetAt(i).ReplaceLineBreaks("\n").SplitAt('\n'));
    i32& width = widths.ElementAt(i % columns_);
    // The 2 is the gap to the next column: "Name" needs 4 places and makes the column at least 6
    // wide.
    for (const BVString& line : cells.Last()) width = std::max(width, CountPlaces(line) + 2);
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
    // Padding is held back until a text follows, so continuation lines do not end in blanks. With
    // widths of 6 and 12 and two empty cells, the third text gets 18 blanks before it.
    i32 blanks = 0;  // before the next text
    for (i32 i = 0; i < columns_; ++i) {
      const BVString text = line < cells[i].GetCount() ? cells[i].GetAt(line) : BVString();
      // With tabs, empty cells must pass here too, but blanks then stays 0.
      if (line == 0 || usesTab || !text.IsEmpty()) {
        AppendText(RepeatChar(' ', blanks));
        blanks = 0;
        AppendText(text);
      }
      // Nothing follows the last column, neither tab nor padding.
      if (i == columns_ - 1) break;
      if (usesTab) {
        AppendText("\t");
      } else {
        blanks += widths.GetAt(i) - CountPlaces(text);
      }
    }
    AppendText("\n");
  }
}
