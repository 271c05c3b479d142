#include "report/TextWriter.h"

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
  const bool usesTab = IsOptionTrue("UseTab");
  const i32 count = cell_ / columns_ * columns_;
  BVArray<i32> widths(columns_);
  for (i32 i = 0; i < count; ++i) {
    i32& width = widths.ElementAt(i % columns_);
    const i32 needed = CountCharacters(cells_.GetAt(i)) + 2;
    if (needed > width) width = needed;
  }
  for (i32 i = 0; i < count; ++i) {
    const BVString& text = cells_.GetAt(i);
    const i32 column = i % columns_;
    AppendText(text);
    if (column == columns_ - 1) {
      AppendText("\n");
    } else if (usesTab) {
      AppendText("\t");
    } else {
      AppendText(RepeatChar(' ', widths[column] - CountCharacters(text)));
    }
  }
}
