// Text of PDF documents: fonts, lines, pages, links.
#include <algorithm>

#include "base/core/ForeignText.h"
#include "report/BitmapFont.h"
#include "report/DocWriterRecorder.h"
#include "report/DrawnFont.h"
#include "report/FontMetric.h"
#include "report/PDFWriter.h"

namespace {

// Bits of the WordWrap option, so 3 breaks after hyphens and underscores alike. Table cells get
// kCutWords in any case.
enum BreakFlags : i32 { kAfterHyphen = 1, kAfterUnderscore = 2, kCutWords = 4 };

// A byte of a string in parentheses; there are no control characters here.
void AppendByte(BVString& string, char byte) {
  // An unescaped parenthesis could end the string early, and a lone backslash would swallow the
  // byte behind it.
  if (byte == '(' || byte == ')' || byte == '\\') string += '\\';
  string += byte;
}

i32 TrimBlanks(const u16* text, i32 count) {
  while (count > 0 && text[count - 1] == ' ') --count;
  return count;
}

}  // namespace

// Fonts.

BVString BVPDFWriter::GetFontName(bool isBold) {
  // The generic names are replaced first, then the style is added: bold "mono" without a
  // DefaultMono becomes "Courier" and then "Courier-Bold".
  BVString name = GetOption("Font", "Times-Roman");
  if (name == "serif") name = GetOption("DefaultSerif", "Times-Roman");
  if (name == "sans-serif") name = GetOption("DefaultSansSerif", "Helvetica");
  if (name == "mono") name = GetOption("DefaultMono", "Courier");
  if (isBold) {
    if (name == "Times-Roman") return "Times-Bold";
    return name == "SourceSansPro" ? name + "-Semibold" : name + "-Bold";
  }
  return name == "SourceSansPro" || name == "Inconsolata" ? name + "-Regular" : name;
}

void BVPDFWriter::UseHouseFonts() {
  if (BVFontMetric::Find("SourceSansPro-Regular")) SetOption("DefaultSansSerif", "SourceSansPro");
  if (BVFontMetric::Find("Inconsolata-Regular")) SetOption("DefaultMono", "Inconsolata");
}

const BVFontMetric& BVPDFWriter::GetFont() {
  const bool isBold = GetIntOption("Bold", "0") != 0;
  const BVString name = GetFontName(isBold);
  // The cache goes by the name asked for, not by the font found, so a bold name that fell back to
  // the regular font is not searched again on each call.
  if (!font_ || name != fontName_) {
    const BVString folder = GetOption("FontPath");
    font_ = BVFontMetric::Find(name, false, folder, !isBold);
    // Hosts may bring a font without its bold one.
    if (!font_) font_ = BVFontMetric::Find(GetFontName(false), false, folder, true);
    fontName_ = name;
  }
  return *font_;
}

// Font widths are thousandths of the text size: a width of 500 at size 12 gives 6.
double BVPDFWriter::GetTextWidth(const BVString& text) {
  const double size = GetTextSize();
  return GetFont().GetTextWidth(NameToUTF8(text)) * size / 1000;
}

double BVPDFWriter::GetLineStep() {
  const BVString step = GetOption("AbsLineHeight");
  return step.IsEmpty() ? GetTextSize() * GetNumber("LineHeight", "1.2") : step.ToDouble();
}

double BVPDFWriter::GetTextHeight(const BVString& text) {
  i32 lines = 0;
  for (i32 i = 0; i < text.GetLength(); ++i) lines += text.GetAt(i) == '\n';
  if (lines == 0 && !text.IsEmpty()) lines = 1;
  return lines * GetLineStep();
}

// Operators.

void BVPDFWriter::OpenText() {
  if (isTextOpen_) return;
  Append("BT %.1f %.1f Td\n", x_, y_);
  isTextOpen_ = true;
  // Td moves relative to the start of the last line, so LineFeed needs this x to work out its
  // shift.
  lineX_ = x_;
}

void BVPDFWriter::CloseText() {
  if (isTextOpen_) AppendText("ET\n");
  isTextOpen_ = false;
}

// A font's number is its place in fonts_ plus one, so entries must keep their order once used. The
// operator is written only when font or size differ from what the graphics state holds.
void BVPDFWriter::SelectFont(const BVString& name) {
  i32 index = fonts_.Find(name);
  if (index < 0) {
    index = fonts_.GetCount();
    fonts_.Add(name);
  }
  const BVString size = BVString::Format("%.3f", GetTextSize()).TrimTrailingZeros();
  const BVString selection = BVString::Format("/F%d ", index + 1) + size + " Tf\n";
  if (GetState().font == selection) return;
  GetState().font = selection;
  AppendText(selection);
}

// Collects characters into one string for as long as they come from the same font. A change
// between the main and the "alt_" font writes out the string so far, because the font can't change
// within it.
void BVPDFWriter::WriteSimpleRun(const BVFontMetric& font, const u16* text, i32 count) {
  BVString string;
  bool isOpen = false, isAlternative = false, hasKerning = false;
  const auto finish = [&] {
    if (!isOpen) return;
    AppendText(hasKerning ? "[(" + string + ")]TJ\n" : "(" + string + ")Tj\n");
    string = BVString();
    isOpen = hasKerning = false;
  };
  for (i32 i = 0; i < count; ++i) {
    const BVFontMetric::Shown& shown = font.GetShown(text[i]);
    if (shown.code < 0) continue;
    if (isOpen && shown.isAlternative != isAlternative) finish();
    if (!isOpen) {
      isAlternative = shown.isAlternative;
      SelectFont(isAlternative ? "alt_" + font.GetName() : font.GetName());
    } else if (const i32 kerning = font.GetKerning(text[i - 1], text[i])) {
      // TJ subtracts its numbers, hence the changed sign: a kerning of -80 between A and V gives
      // "[(A)80(V)]TJ".
      string += BVString::Format(")%d(", -kerning);
      hasKerning = true;
    }
    isOpen = true;
    AppendByte(string, static_cast<char>(shown.code));
  }
  finish();
}

// Writes each glyph code as four hex digits, 65 as "0041", and notes in written_ which character
// it stood for. If two characters share a code, the first one noted stays.
void BVPDFWriter::WriteUnicodeRun(const BVFontMetric& font, const u16* text, i32 count) {
  SelectFont(font.GetName());
  BVFontMetric::Written& written = written_[&font];
  const i32 missing = font.GetShown('?').code;  // stands for what the font lacks
  BVString string = "<";
  for (i32 i = 0; i < count; ++i) {
    const i32 code = font.GetShown(text[i]).code;
    if (code < 0) continue;
    string += BVString::Format("%04x", code);
    if (code != missing) written.emplace(code, text[i]);
  }
  AppendText(string + ">Tj\n");
}

// Gives the code of a character that the font lacks but the bitmap font has, or -1. Asking is
// enough to reserve a code; later calls return the same one, so WriteRun can ask repeatedly.
i32 BVPDFWriter::FindDrawnCode(const BVFontMetric& font, u16 character) {
  const BVFontMetric::Shown& missing = font.GetShown('?');
  // A lacking character is recognized by sharing the glyph of '?', so a real '?' has to be ruled
  // out first.
  if (character == '?' || missing.width == 0 || font.GetShown(character).code != missing.code ||
      !FindBitmapGlyph(character)) {
    return -1;
  }
  std::vector<u16>& drawn = drawn_[&font];
  const auto known = std::find(drawn.begin(), drawn.end(), character);
  const i32 index = static_cast<i32>(known - drawn.begin());
  // Once all codes are taken, new characters get -1 and are written as the font shows them, while
  // those already known keep their codes.
  if (index >= kMostDrawnCodes) return -1;
  if (known == drawn.end()) drawn.push_back(character);
  return kFirstDrawnCode + index;
}

// Each character must have a drawn code, which WriteRun ensures by how it splits the text; a -1
// would end up as a byte of the string.
void BVPDFWriter::WriteDrawnRun(const BVFontMetric& font, const u16* text, i32 count) {
  SelectFont("drawn_" + font.GetName());
  BVString string = "(";
  for (i32 i = 0; i < count; ++i) {
    AppendByte(string, static_cast<char>(FindDrawnCode(font, text[i])));
  }
  AppendText(string + ")Tj\n");
}

// Splits the text into stretches of drawn and of ordinary characters and writes each in its own
// way. The caller must have opened a text object, and moves x_ by the width returned.
double BVPDFWriter::WriteRun(const BVFontMetric& font, const u16* text, i32 count) {
  ApplyColor(false);
  ApplyAlpha();
  for (i32 start = 0, end = 0; start < count; start = end) {
    const bool isDrawn = FindDrawnCode(font, text[start]) >= 0;
    while (end < count && (FindDrawnCode(font, text[end]) >= 0) == isDrawn) ++end;
    const auto write = isDrawn            ? &BVPDFWriter::WriteDrawnRun
                       : font.IsUnicode() ? &BVPDFWriter::WriteUnicodeRun
                                          : &BVPDFWriter::WriteSimpleRun;
    (this->*write)(font, text + start, end - start);
  }
  isPageEmpty_ = false;
  return font.GetWideTextWidth(text, count) * GetTextSize() / 1000;
}

void BVPDFWriter::Underline(double width) {
  const double lineWidth = GetTextSize() / 20, y = y_ - 0.07 * GetTextSize();
  // Path operators may not stand inside a text object. The next OpenText starts again at x_, which
  // PlaceLine has moved on by then.
  CloseText();
  ApplyColor(true);
  Append("q %.2f w %.1f %.1f m %.1f %.1f l S Q\n", lineWidth, x_, y, x_ + width, y);
  bounds_.Union(PDFRect(x_, y - lineWidth / 2, width, lineWidth));
}

void BVPDFWriter::AddLinkArea(double width) {
  // The area is as high as the text size but starts 2 below the baseline: at size 12 it reaches
  // from y - 2 to y + 10.
  const double bottom = y_ - 2;
  const LinkArea link = {
      linkTarget_, GetPageIndex(), {x_, x_ + width, bottom + GetTextSize(), bottom}};
  GetOpenLinks().Add(link);
}

// Lines.

// How many characters stand on a line with so much room. None do when the next word fits no more
// behind what the line holds already; one that no line is long enough for is cut, or runs out of
// the area.
i32 BVPDFWriter::FindLineEnd(const BVFontMetric& font, const u16* text, i32 count, double room) {
  const bool isLineStart = x_ <= GetLeftMargin();
  const i32 flags = GetIntOption("WordWrap", "0") | (isInCell_ ? kCutWords : 0);
  // The room in font units, 100 at size 10 being 10000. The tiny addition keeps rounding from
  // pushing out a word that fits exactly.
  const double limit = room * 1000 / GetTextSize() + 1e-6;
  // end lies behind the last place to break, fitting behind the last character that is no blank.
  // In "ab cd" with room for four characters, d is too wide and end is 3, so "ab " stays.
  i32 end = 0, fitting = 0;
  i64 width = 0;
  for (i32 i = 0; i < count; ++i) {
    const u16 c = text[i];
    width += font.GetShown(c).width;
    if (i > 0) width += font.GetKerning(text[i - 1], c);
    if (c == ' ') {
      // Blanks that begin a line are no place to break, or a long word after them would leave a
      // line of blanks alone.
      if (fitting > 0 || !isLineStart) end = i + 1;  // blanks may stand out
      continue;
    }
    if (static_cast<double>(width) > limit) {
      // Zero is returned only when the line has begun already. At the left margin the result is at
      // least 1, which keeps the loop in Text from running forever.
      if (end > 0 || !isLineStart) return end;
      if ((flags & kCutWords) && room > 0) return fitting > 0 ? fitting : 1;
    }
    fitting = i + 1;
    if ((c == '-' && (flags & kAfterHyphen)) || (c == '_' && (flags & kAfterUnderscore))) {
      end = i + 1;
    }
  }
  return count;
}

// Writes at a fixed place in text objects of its own and leaves x_ and y_ alone. No other text
// object may be open, since they can't be nested.
void BVPDFWriter::WriteTextAt(const BVString& text, double x, double y) {
  const BVFontMetric& font = GetFont();
  const i32 step = static_cast<i32>(GetLineStep() + 0.5);
  for (const BVString& line : NameToUTF8(text).SplitAt('\n')) {
    const BVArray<u16> units = line.ToWide();
    Append("BT %.2f %.2f Td\n", x, y);
    WriteRun(font, units.GetData(), units.GetCount() - 1);
    AppendText("ET\n");
    y -= step;
  }
}

void BVPDFWriter::PlaceLine(const BVFontMetric& font, const u16* text, i32 count) {
  const BVString align = GetOption("Align");
  const bool isCentered = align == "Center", isRight = align == "Right";
  if (isCentered || isRight) {
    const double left = GetLeftMargin(), room = GetRightEdge() - left;
    // Blanks at the end would pull the visible text off the centre or away from the right edge.
    count = TrimBlanks(text, count);
    const double rest = room - font.GetWideTextWidth(text, count) * GetTextSize() / 1000;
    CloseText();
    // With a room of 200 and a width of 80, centred text starts 60 from the left margin and
    // right-aligned text 120. Text wider than the room starts at the margin.
    x_ = rest > 0 ? left + (isCentered ? rest / 2 : rest) : left;
  }
  if (count == 0) return;
  if (IsLineElsewhere()) {
    // x_ moves on even though nothing is written, so that lines wrap in the same places as where
    // they are written.
    if (!isCentered && !isRight) x_ += font.GetWideTextWidth(text, count) * GetTextSize() / 1000;
    return;
  }
  OpenText();
  const double width = WriteRun(font, text, count);
  const double size = GetTextSize();
  bounds_.Union(PDFRect(x_, y_, width, size));
  // LineFeed needs the largest size on the line, which may differ from the size set by then.
  if (size > lineSize_) lineSize_ = size;
  if (!linkTarget_.IsEmpty()) AddLinkArea(width);
  if (GetOption("Underline") == "1") Underline(width);
  x_ += width;
  if (isCentered || isRight) {
    CloseText();
    // The next piece counts as the start of a line only if x_ is back at the margin.
    x_ = GetLeftMargin();
  }
}

void BVPDFWriter::Text(const BVString& text) {
  hasBoxEnded_ = false;
  const BVString lines = NameToUTF8(text.ReplaceLineBreaks("\n"));
  if (table_.isOpen) return AddCellText(lines);
  const BVFontMetric& font = GetFont();
  const BVArray<u16> units = lines.ToWide();
  const i32 count = units.GetCount() - 1;
  for (i32 i = 0; i < count;) {
    i32 end = i;
    while (end < count && units.GetAt(end) != '\n') ++end;
    while (i < end) {
      const u16* const line = units.GetData() + i;
      const bool isAligned = !GetOption("Align").IsEmpty() && GetOption("Align") != "Left";
      // Aligned lines are placed anew from the left margin, so their room doesn't depend on x_.
      const double room = GetRightEdge() - (isAligned ? GetLeftMargin() : x_);
      const i32 fitting = FindLineEnd(font, line, end - i, room);
      PlaceLine(font, line, fitting);
      // This may be zero when the next word didn't fit behind earlier text; the line feed then
      // gives it a whole line.
      i += fitting;
      if (i < end) LineFeed();
    }
    if (i < count) {
      LineFeed();
      ++i;
    }
  }
}

void BVPDFWriter::LineFeed() {
  double height = GetLineStep();
  // Below a heading there is room for what hangs from its letters.
  if (lineSize_ > GetTextSize()) height += (lineSize_ - GetTextSize()) / 4;
  lineSize_ = 0;
  const i32 step = static_cast<i32>(height + 0.5);
  x_ = GetLeftMargin();
  if (isInCell_) {
    CellLines& lines = cellLines_;
    // Lines of a cell are counted even when they are not written, since indents and limits go by
    // their number.
    if (++lines.current < lines.indents.GetCount()) x_ += lines.indents[lines.current];
    if (lines.current <= lines.first || lines.end >= 0) return;
    // end becomes the number of the first line that no longer fits above bottom. From then on y_
    // stays where it is. A bottom of 0 sets no limit.
    if (lines.bottom > 0 && y_ - step < lines.bottom) {
      lines.end = lines.current;
      return CloseText();
    }
  }
  y_ -= step;
  if (isTextOpen_) {
    const BVString shift = BVString::Format("%.1f", x_ - lineX_).TrimTrailingZeros();
    AppendText(shift + BVString::Format(" %d Td\n", -step));
    lineX_ = x_;
  }
  // The page is marked as begun by itself, so a NewPage right after it doesn't leave an empty
  // page.
  if (GetBottomMargin() > y_) StartNewPage(false);
}

void BVPDFWriter::NewLine(i32 count, bool fitPage) {
  // The first break ends the current line, and only then is the room measured. With a count of 5,
  // room for 30 and a step of 12, two more follow.
  if (fitPage && count > 1) {
    Text("\n");
    const double room = GetY() - GetBottomMargin();
    const i32 fitting = static_cast<i32>(room / GetLineStep());
    count = count - 1 < fitting ? count - 1 : fitting;
  }
  for (i32 i = 0; i < count; ++i) Text("\n");
}

void BVPDFWriter::ShortenPath(const BVString& path, double width) {
  const bool isInTable = table_.isOpen;
  BVString before;
  // In a table the column's width replaces the one given, and text already in the cell takes its
  // share of it.
  if (isInTable) {
    for (const CellText& part : table_.cells.Last().texts) before += part.text;
    width = table_.widths[table_.cells.GetCount() - 1];
  } else if (width <= 0) {
    width = GetRightEdge() - x_;
  }
  // Tries the longest form first and writes the first one that fits. If none does, nothing is
  // written.
  for (i32 length = path.GetLength(); length > 0; --length) {
    const BVString shortened = path.ShortenPath(length);
    const double needed = GetTextWidth(before + shortened);
    if (isInTable ? needed < width : needed <= width) return Text(shortened);
  }
}

// Pages.

void BVPDFWriter::NewPage(i32 space) {
  // -1 asks for a new page regardless of room; otherwise one begins only if less than space is
  // left.
  if (space != -1 && space <= y_ - GetBottomMargin()) return;
  // Nothing stands yet on a page that the text just before has begun.
  if (hasPageBegunByItself_ && isPageEmpty_) return;
  StartNewPage(true);
}

// Boxes stay whole, and so do blocks with a name or inside of others.
bool BVPDFWriter::CanBreakPage() {
  if (!boxes_.IsEmpty() || isGraphicOpen_) return false;
  i32 open = 0;
  for (const Form& form : forms_) open += form.isBuilding;
  return open == 0 || (open == 1 && GetOpenForm()->name.IsEmpty());
}

void BVPDFWriter::StartNewPage(bool asked) {
  if (!CanBreakPage()) return;
  CloseText();
  StrokePendingPath();
  if (states_.GetCount() > 1) {
    BVRaise(BVError::GeneralErr, "BVPDFWriter", 209, "New page not possible inside q/Q");
  }
  if (GetOpenForm()) {  // a block that is longer than a page goes on as a new one
    // The block must be closed before the call below, which then finds no open form and changes
    // the page itself.
    EndForm();
    StartNewPage(asked);
    return BeginForm();
  }
  const auto call = [this](void (BVDocWriterCallback::*function)(BVDocWriter*, i32)) {
    // A callback that fills a page itself must not set off further callbacks.
    if (!GetCallback() || isInCallback_) return;
    isInCallback_ = true;
    (GetCallback()->*function)(this, GetPageIndex() + 1);
    CloseText();
    isInCallback_ = false;
  };
  // Runs before the output is stored, so what the callback writes still lands on the old page;
  // OnBeginPage follows the reset and writes on the new one.
  call(&BVDocWriterCallback::OnEndPage);
  pages_.Add(GetOutput());
  ResetPage();
  call(&BVDocWriterCallback::OnBeginPage);
  // What the callback wrote, such as a page header, doesn't count as content.
  isPageEmpty_ = true;
  hasPageBegunByItself_ = !asked;
}

void BVPDFWriter::ResetPage() {
  ClearOutput();
  x_ = GetLeftMargin();
  y_ = GetTopEdge();
  bounds_ = PDFRect();
  // Each page starts with a fresh state that knows no font, so SelectFont writes its operator
  // again.
  states_.RemoveAll();
  states_.Add(GraphicsState());
  isPageEmpty_ = true;
}

// Links.

void BVPDFWriter::Link(const BVString& label, const BVString& text) {
  const BVDocWriterStateGuard state(this);
  if (GetOption("LinkUnderline") == "1") SetOption("Underline", "1");
  const BVString color = GetOption("LinkColor");
  if (!color.IsEmpty()) SetOption("Color", color);
  // While this is set, PlaceLine adds an area for each piece it writes, so a link that wraps gets
  // one per line.
  linkTarget_ = label;
  Text(text);
  linkTarget_ = BVString();
}

void BVPDFWriter::Label(const BVString& name, const BVString& title) {
  if (IsLineElsewhere()) return;
  // A name used again overwrites its earlier destination. The target is the top of the line, one
  // text size above the baseline.
  Destination& destination =
      (GetOpenForm() ? GetOpenForm()->destinations : destinations_).GetOrAdd(name);
  destination = {title.TrimChars(" \n"), GetPageIndex(), x_, y_ + GetTextSize()};
}
