// Tables of PDF documents. The cells of a row are collected, and laid out together when the last
// one ends: the row is as tall as its tallest cell and moves to the next page when this one has no
// room for it.
#include "report/DocWriterRecorder.h"
#include "report/Markup.h"
#include "report/PDFWriter.h"

void BVPDFWriter::BeginTable(i32 columns) {
  hasBoxEnded_ = false;
  FinishPending();
  const double left = GetLeftMargin();
  const BVString fullWidth = BVString().FromInt(static_cast<i32>(GetRightEdge() - left));
  table_ = Table();
  table_.isOpen = true;
  table_.columns = columns;
  table_.left = static_cast<i32>(left + 0.5);
  table_.bottom = y_ + GetTextSize();

  const BVString widths = GetOption("CellWidths");
  i32 rest = GetIntOption("TableWidth", fullWidth), position = 0;
  for (BVString width;
       table_.widths.GetCount() < columns && !(width = widths.NextToken(position)).IsEmpty();) {
    table_.widths.Add(width.ToInt());
    rest -= table_.widths.Last();
  }
  if (const i32 open = columns - table_.widths.GetCount(); open > 0) {
    for (i32 i = 0; i < open; ++i) table_.widths.Add(rest / open);
  }
}

void BVPDFWriter::BeginTableCell() {
  AddCell(nullptr);
}

void BVPDFWriter::AddCell(BVPtr<BVDocWriterRecorder> content) {
  const char* const byRow = table_.row % 2 ? "TableCellColorOdd" : "TableCellColorEven";
  BVString color = GetOption("TableCellColor");
  if (color.IsEmpty()) color = GetOption(byRow);
  table_.cells.Add({BVString(), color, content});
}

void BVPDFWriter::EndTableCell() {
  FinishRow();
}

void BVPDFWriter::ObjectCell(BVDocWriterRecorder* content, bool adopt) {
  AddCell(BVPtr<BVDocWriterRecorder>(content, adopt));
  FinishRow();
}

void BVPDFWriter::EndTable() {
  CloseTable();
  LineFeed();
}

void BVPDFWriter::CloseTable() {
  FinishPending();
  table_.isOpen = false;
  y_ = table_.bottom;
  if (table_.row > 0 && GetIntOption("TableBorder", "1") == 1) {
    double right = table_.left;
    for (const i32 width : table_.widths) right += width;
    Append("q 0 0 0 RG 0.5 w %.1f %.1f m %.1f %.1f l S Q\n", table_.left, y_, right, y_);
  }
}

void BVPDFWriter::FinishRow() {
  if (table_.cells.GetCount() != table_.columns) return;
  if (table_.columns < 1) BVRaise(BVError::ArgErr, "BVPDFWriter", 923);
  FinishPending();
  const double top = table_.bottom;
  const i32 outputSize = GetOutput().GetCount(), linkCount = GetOpenLinks().GetCount();
  const GraphicsState state = GetState();
  const PDFRect bounds = bounds_;
  LayoutRow();
  if (table_.bottom < GetBottomMargin() && top < GetTopEdge() && CanBreakPage()) {
    // Take the row back, and go on with the same columns on a new page.
    CutOutput(outputSize);
    GetOpenLinks().SetSize(linkCount);
    GetState() = state;
    bounds_ = bounds;
    const BVArray<Cell> cells = table_.cells;
    const i32 columns = table_.columns;
    table_.bottom = top;
    --table_.row;
    CloseTable();
    StartNewPage(false);
    BeginTable(columns);
    table_.cells = cells;
    LayoutRow();
  }
  table_.cells.RemoveAll();
}

void BVPDFWriter::LayoutRow() {
  const i32 start = GetOutput().GetCount();
  const double top = table_.bottom;
  const BVString lowest = BVString().FromInt(static_cast<i32>(GetTextSize() + 3));
  const i32 band = GetIntOption("TableCellHeight", GetTextSize() > 10 ? lowest : "13");
  table_.bottom = top - GetIntOption("TableCellHeightFactor", "1") * band;
  double x = table_.left;
  for (i32 i = 0; i < table_.columns; ++i) {
    const double used = LayoutCell(i, x, top, band);
    if (top - band - used < table_.bottom) table_.bottom = top - band - used;
    x += table_.widths[i];
  }
  // What stands behind the text comes first.
  InsertOutput(start, DrawCellFrames(top, table_.bottom));
  ++table_.row;
}

// Answers how far the last line of the cell stands below the first one.
double BVPDFWriter::LayoutCell(i32 column, double x, double top, i32 band) {
  const Cell cell = table_.cells.GetAt(column);
  const i32 width = table_.widths[column];
  const BVString align = GetOptionToken("CellAlign", column,
                                        GetIntOption("TableBorder", "1") == 1 ? "Center" : "Left");
  double inset = 0;
  if (align == "Left") inset = GetOptionToken("CellLeftMargin", column, "0").ToDouble();
  if (align == "Right") inset = GetOptionToken("CellRightMargin", column, "0").ToDouble();

  const BVDocWriterStateGuard state(this);
  const BVString bold = GetOption(BVString::Format("Col%d.Bold", column + 1));
  if (!bold.IsEmpty()) SetOption("Bold", bold);
  SetOption("Align", align);
  boxes_.Add({x + inset, x + width - inset, top, GetBottomMargin()});
  table_.isOpen = false;
  isInCell_ = true;
  x_ = x + inset;
  const double first = static_cast<i32>((band - GetTextSize()) / 2 + 0.5) + top - band;
  y_ = first;
  if (cell.content) {
    cell.content->Replay(this);
  } else {
    Text(GetIntOption("TableNoLineBreak", "0") > 0 ? FitLines(cell.text, width) : cell.text);
  }
  FinishPending();
  const double used = first - y_;
  isInCell_ = false;
  table_.isOpen = true;
  boxes_.RemoveLast();
  return used;
}

// Cuts each line to what is narrower than the width.
BVString BVPDFWriter::FitLines(const BVString& text, double width) {
  BVArray<BVString> lines = MakeUTF8(text).SplitAt('\n');
  for (i32 i = 0; i < lines.GetCount(); ++i) {
    BVString& line = lines.ElementAt(i);
    i32 length = line.GetLength();
    while (length > 0 && GetTextWidth(line.Mid(0, length)) >= width) {
      do --length;
      while (length > 0 && (line.GetAt(length) & 0xC0) == 0x80);  // not inside a character
    }
    line = line.Mid(0, length);
  }
  return BVString::Join(lines, "\n");
}

BVString BVPDFWriter::DrawCellFrames(double top, double bottom) {
  const BVString border = GetOption("TableBorder", "1");
  const bool hasFrame = border.ToInt() == 1;
  const bool hasSides = GetIntOption("TableCellBorderV", border) != 0;
  const bool hasLines = GetIntOption("TableCellBorderH", border) != 0;
  BVString text;
  double left = table_.left;
  for (i32 i = 0; i < table_.columns; ++i) {
    const double right = left + table_.widths[i];
    const BVString& color = table_.cells.GetAt(i).color;
    const BVString rectangle =
        BVString::Format("%.1f %.1f %.1f %.1f re ", left, top, right - left, bottom - top);
    if (!color.IsEmpty()) {
      text += "q\n" + GetColorOperator(false, color, "RGB") + rectangle + "f\nQ\n";
    }
    const auto line = [&text](double x1, double y1, double x2, double y2) {
      text += BVString::Format("%.1f %.1f m %.1f %.1f l S\n", x1, y1, x2, y2);
    };
    if (border.ToInt() != 0) {
      const bool upper = hasLines || (hasFrame && table_.row == 0);
      const bool leftSide = hasSides || (hasFrame && i == 0);
      const bool rightSide = hasSides || (hasFrame && i == table_.columns - 1);
      text += "q 0 0 0 RG 0.5 w ";
      if (hasLines && leftSide && rightSide) {
        text += rectangle + "s\n";
      } else {
        if (upper) line(left, top, right, top);
        if (hasLines) line(left, bottom, right, bottom);
        if (leftSide) line(left, top, left, bottom);
        if (rightSide) line(right, top, right, bottom);
      }
      text += "Q\n";
    }
    left = right;
  }
  return text;
}
