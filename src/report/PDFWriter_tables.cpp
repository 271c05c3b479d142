// Tables of PDF documents. The cells of a row are collected, and laid out together when the last
// one ends: the row is as tall as its tallest cell and moves to the next page when this one has no
// room for it. A row that no page has room for is divided between lines.
#include <algorithm>

#include "base/core/ForeignText.h"
#include "report/DocWriterRecorder.h"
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
  // The bottom is where the next row begins. The pen stands on the baseline of a line, so the
  // table starts one text size above it: at 802 for a pen at 792 and a size of 10.
  table_.bottom = y_ + GetTextSize();

  const BVString widths = GetOption("CellWidths");
  i32 rest = GetIntOption("TableWidth", fullWidth), position = 0;
  for (BVString width;
       table_.widths.GetCount() < columns && !(width = widths.NextToken(position)).IsEmpty();) {
    table_.widths.Add(width.ToInt());
    rest -= table_.widths.Last();
  }
  // Columns without a width share what is left in whole points: with 495 for three columns and
  // "30" given, the others get 465 / 2 = 232.
  if (const i32 open = columns - table_.widths.GetCount(); open > 0) {
    for (i32 i = 0; i < open; ++i) table_.widths.Add(rest / open);
  }
}

void BVPDFWriter::BeginTableCell() {
  AddCell(nullptr);
}

void BVPDFWriter::AddCell(BVPtr<BVDocWriterRecorder> content) {
  // The row counter holds the rows laid out on this page, so the first one is even. The colour is
  // fixed here and goes with the cell when its row moves on.
  const char* const byRow = table_.row % 2 ? "TableCellColorOdd" : "TableCellColorEven";
  BVString color = GetOption("TableCellColor");
  if (color.IsEmpty()) color = GetOption(byRow);
  table_.cells.Add({color, GetOptions(), {}, content});
}

void BVPDFWriter::AddCellText(const BVString& text) {
  // Text between the cells of a table has no place to go and is dropped.
  if (table_.cells.IsEmpty()) return;
  BVArray<CellText>& texts = table_.cells.Last().texts;
  const Options& options = GetOptions();
  // Texts that follow each other with equal options and the same link become one. A cell with a
  // single text can then be aligned line by line, without the indents that LayoutCell needs for
  // several.
  const bool goesOn = !texts.IsEmpty() && texts.Last().link == linkTarget_ &&
                      std::equal(options.begin(), options.end(), texts.Last().options.begin(),
                                 texts.Last().options.end());
  if (!goesOn) texts.Add({BVString(), linkTarget_, options});
  texts.Last().text += text;
}

void BVPDFWriter::EndTableCell() {
  // Draws nothing until the row has all its cells, so the caller has to fill the last row before
  // EndTable.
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
  // Serves at the end of the table and at the end of each page it covers. Only border 1 has a
  // closing line, and a page from which all rows were taken back gets none.
  if (table_.row > 0 && GetIntOption("TableBorder", "1") == 1) {
    double right = table_.left;
    for (const i32 width : table_.widths) right += width;
    Append("q 0 0 0 RG 0.5 w %.1f %.1f m %.1f %.1f l S Q\n", table_.left, y_, right, y_);
  }
}

void BVPDFWriter::FinishRow() {
  if (table_.cells.GetCount() != table_.columns) return;
  // Zero cells equal zero columns, so a table without columns gets past the check above and has to
  // be refused here.
  if (table_.columns < 1) BVRaise(BVError::ArgErr, "BVPDFWriter", 923);
  FinishPending();
  const bool isHeading = table_.row == 0 && GetIntOption("TableHeading", "0") > 0;
  // The row is laid out as a trial first and taken back if it crosses the bottom margin. It then
  // moves to a new page as a whole, or is divided. On a new page it is divided without further
  // tests, so each round gets on with it.
  for (bool isOnNewPage = false;; isOnNewPage = true) {
    // The whole height for rows on a page, from the top of its first line: 792 + 10 - 50 = 752
    // with a text size of 10 and margins of 50.
    const double end = GetBottomMargin(), page = GetTopEdge() + GetTextSize() - end;
    const RowStart start = {GetOutput().GetCount(), GetOpenLinks().GetCount(), GetState(), bounds_,
                            table_.bottom};
    // Kept for GoOnWithTable, which may have to take back the heading together with the row.
    if (table_.row == 0) table_.start = start;
    LayoutRow(false);
    const double height = start.top - table_.bottom;
    // A heading that leaves no room for rows is a row like others.
    if (isHeading && !isOnNewPage && height + GetCellBand() <= page) {
      table_.heading = {table_.cells, height};
    }
    // Where no page break is possible, the row stays even if it is too tall.
    if (table_.bottom >= end || !CanBreakPage()) break;
    TakeBack(start);
    // LayoutRow has counted the row, and TakeBack doesn't undo that.
    --table_.row;
    const double room = isHeading ? page : page - table_.heading.height;
    // Too high means that not even a new page would hold the row below the repeated heading.
    // Dividing it here wastes no space, provided that one line still fits above the margin.
    const bool isTooHigh = isOnNewPage || height > room;
    const bool hasRoom = isOnNewPage || start.top - GetCellBand() >= end;
    if (isTooHigh && hasRoom && LayoutRow(true)) break;
    GoOnWithTable();
  }
  table_.cells.RemoveAll();
}

// Undoes what drawing a row leaves behind: output, links, graphics state, bounds and the lower
// edge. All of them have to go together, or colours would count as set whose operators were cut
// off.
void BVPDFWriter::TakeBack(const RowStart& start) {
  CutOutput(start.outputSize);
  GetOpenLinks().SetSize(start.linkCount);
  GetState() = start.state;
  bounds_ = start.bounds;
  table_.bottom = start.top;
}

void BVPDFWriter::GoOnWithTable() {
  const bool hasHeading = table_.row > 0 && !table_.heading.cells.IsEmpty();
  // A count of 1 means that only the heading stands on this page, as even a part of a row would
  // have been counted.
  if (hasHeading && table_.row == 1) {  // it moves on with its first row
    TakeBack(table_.start);
    table_.row = 0;
  }
  CloseTable();
  // The copy is taken after CloseTable, so it says that the table is closed; isOpen has to be set
  // again below.
  const Table table = table_;  // what draws the head of a page may write tables, too
  StartNewPage(false);
  FinishPending();
  table_ = table;
  table_.isOpen = true;
  table_.row = 0;
  table_.bottom = y_ + GetTextSize();
  if (!hasHeading) return;
  // The heading is laid out in place of the waiting cells, which come back afterwards. LayoutRow
  // makes the count 1, so the row that follows isn't taken for the first.
  table_.cells = table.heading.cells;
  LayoutRow(false);
  table_.cells = table.cells;
}

// The height of a cell with one line: 13 up to a text size of 10, and 3 more than the size above
// that, such as 15 for 12.
i32 BVPDFWriter::GetCellBand() {
  const BVString lowest = BVString().FromInt(static_cast<i32>(GetTextSize() + 3));
  return GetIntOption("TableCellHeight", GetTextSize() > 10 ? lowest : "13");
}

// Answers whether all of the row stands there now.
bool BVPDFWriter::LayoutRow(bool isDivided) {
  const i32 start = GetOutput().GetCount(), band = GetCellBand();
  const double top = table_.bottom;
  table_.bottom = top - GetIntOption("TableCellHeightFactor", "1") * band;
  double x = table_.left;
  bool isFinished = true;
  for (i32 i = 0; i < table_.columns; ++i) {
    const double used = LayoutCell(i, x, top, band, isDivided);
    if (top - band - used < table_.bottom) table_.bottom = top - band - used;
    isFinished = isFinished && (!isDivided || table_.cells.GetAt(i).isFinished);
    x += table_.widths[i];
  }
  // What stands behind the text comes first.
  InsertOutput(start, DrawCellFrames(top, table_.bottom));
  // Counted after the frames are drawn, because they treat row 0 as the upper edge of the table.
  ++table_.row;
  return isFinished;
}

// Answers how far the last line of the cell stands below the first one. The lines of a divided cell
// end where the page does, and the next call goes on with the others.
double BVPDFWriter::LayoutCell(i32 column, double x, double top, i32 band, bool isDivided) {
  const Cell cell = table_.cells.GetAt(column);
  // Ended on an earlier page; the cell keeps its column and frame but adds no height.
  if (cell.isFinished) return 0;
  const i32 width = table_.widths[column];
  const BVString align = GetOptionToken("CellAlign", column,
                                        GetIntOption("TableBorder", "1") == 1 ? "Center" : "Left");
  double inset = 0;
  if (align == "Left") inset = GetOptionToken("CellLeftMargin", column, "0").ToDouble();
  if (align == "Right") inset = GetOptionToken("CellRightMargin", column, "0").ToDouble();
  const BVString bold = GetOption(BVString::Format("Col%d.Bold", column + 1));
  const bool isCut = GetIntOption("TableNoLineBreak", "0") > 0;
  const double pageEnd = GetBottomMargin();

  // The cell acts as a box, so the margins and edges that text asks for are its own while it is
  // drawn.
  boxes_.Add({x + inset, x + width - inset, top, pageEnd});
  table_.isOpen = false;
  isInCell_ = true;
  const Options rowOptions = GetOptions();
  // Several texts share their lines, which are aligned as a whole.
  const bool hasIndents = cell.texts.GetCount() > 1 && align != "Left";
  // Lines still waiting are stroked before the options change, to keep their colour. The options
  // of the column come last, since they override those of the cell.
  const auto prepare = [&](const Options& options) {
    StrokePendingPath();
    SetOptions(options);
    SaveState();
    if (!bold.IsEmpty()) SetOption("Bold", bold);
    SetOption("Align", hasIndents ? "Left" : align);
  };
  prepare(cell.options);
  x_ = x + inset;
  // Centres the first line in the band: with 13 and a text size of 10 the pad is 2, and the
  // baseline lies 11 below the top.
  const double pad = static_cast<i32>((band - GetTextSize()) / 2 + 0.5), first = top - band + pad;
  y_ = first;
  cellLines_ = {cell.firstLine, 0, -1, 0, {}};
  if (hasIndents) {
    cellLines_.indents = FindIndents(cell, align == "Center");
    // FindIndents has left the options of the last text behind, so those of the cell are set
    // again.
    prepare(cell.options);
    x_ += cellLines_.indents[0];
  }
  const bool canDivide = !cell.content || cell.content->HasOnlyText();
  // Contents that hold more than text can't be cut between lines. They get no lower limit and are
  // drawn whole.
  if (isDivided && canDivide) cellLines_.bottom = pageEnd + pad;
  if (cell.content) cell.content->Replay(this);
  for (const CellText& part : cell.texts) {
    prepare(part.options);
    linkTarget_ = part.link;
    Text(isCut ? FitLines(part.text) : part.text);
    linkTarget_ = BVString();
  }
  FinishPending();
  SetOptions(rowOptions);
  const double used = first - y_;
  if (isDivided) {
    Cell& rest = table_.cells.ElementAt(column);
    // An end below 0 means that no line was held back. Otherwise it is the line with which the
    // next page goes on.
    rest.isFinished = cellLines_.end < 0;
    rest.firstLine = cellLines_.end;
  }
  isInCell_ = false;
  table_.isOpen = true;
  boxes_.RemoveLast();
  return used;
}

// How far each line of a cell begins behind its left edge; lines that have to be broken do there.
BVArray<double> BVPDFWriter::FindIndents(const Cell& cell, bool isCentered) {
  const double room = GetRightEdge() - GetLeftMargin();
  // Each line starts with the whole room and loses the width of every text on it. Texts of 30 and
  // 20 in a room of 100 leave 50: the indent is 25 if centred and 50 if aligned to the right.
  BVArray<double> indents(1, room);
  for (const CellText& part : cell.texts) {
    SetOptions(part.options);
    const BVArray<BVString> lines = part.text.SplitAt('\n');
    for (i32 i = 0; i < lines.GetCount(); ++i) {
      // Only a line break starts a new entry; the first piece of a text goes on with the line that
      // the text before it left open.
      if (i > 0) indents.Add(room);
      indents.Last() -= GetTextWidth(lines[i]);
    }
  }
  for (i32 i = 0; i < indents.GetCount(); ++i) {
    indents[i] = std::max(isCentered ? indents[i] / 2 : indents[i], 0.0);
  }
  return indents;
}

// Lines of a divided cell that stand on an earlier page or on a later one.
bool BVPDFWriter::IsLineElsewhere() const {
  return isInCell_ && (cellLines_.current < cellLines_.first || cellLines_.end >= 0);
}

// Cuts each line to what is narrower than the room for it.
BVString BVPDFWriter::FitLines(const BVString& text) {
  BVArray<BVString> lines = NameToUTF8(text).SplitAt('\n');
  // The first line begins at the pen and may have an indent; the others begin at the left edge.
  double start = x_;
  for (i32 i = 0; i < lines.GetCount(); ++i) {
    BVString& line = lines.ElementAt(i);
    i32 length = line.GetLength();
    while (length > 0 && GetTextWidth(line.Mid(0, length)) >= GetRightEdge() - start) {
      do --length;
      while (length > 0 && (line.GetAt(length) & 0xC0) == 0x80);  // not inside a character
    }
    line = line.Mid(0, length);
    start = GetLeftMargin();
  }
  return BVString::Join(lines, "\n");
}

BVString BVPDFWriter::DrawCellFrames(double top, double bottom) {
  const BVString border = GetOption("TableBorder", "1");
  // Border 1 puts a frame around the table, and other values except 0 give only the lines of the
  // cells. Sides and lines follow the border unless they have options of their own.
  const bool hasFrame = border.ToInt() == 1;
  const bool hasSides = GetIntOption("TableCellBorderV", border) != 0;
  const bool hasLines = GetIntOption("TableCellBorderH", border) != 0;
  BVString text;
  double left = table_.left;
  for (i32 i = 0; i < table_.columns; ++i) {
    const double right = left + table_.widths[i];
    const BVString& color = table_.cells.GetAt(i).color;
    // The height is negative, as the rectangle runs down from the top of the row.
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
        // The upper line is drawn for the first row or with lines between the rows. The lower line
        // of the last row comes from CloseTable when only the frame is wanted.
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
