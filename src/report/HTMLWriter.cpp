/*
 * Turns document calls into HTML that is appended piece by piece to the output. Begin decides from
 * the option "StyleSheet" whether later calls write class attributes or formatting of their own.
 * Tables keep one running cell count from which row and column follow, so BeginTable has to come
 * first and each BeginTableCell needs its EndTableCell. Shapes are given with y upward and are
 * flipped with the height that BeginGraphic stores, so that call must precede them. Move and Line
 * share a pen that is kept already flipped.
 */
#include "report/HTMLWriter.h"

#include "base/io/File.h"
#include "base/io/Filters.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "image/codec/PixMapCodecs.h"
#include "report/Markup.h"

namespace {

// Clipping comes before formatting because each channel has just two hex digits. The cast cuts off
// decimals, so 0.5 is added first: 127.6 becomes 128 and is written as 80.
BVString FormatColor(const BVVector& color) {
  BVVector rgb = ConvertColor(kColorRGB, color);
  BVColors::ClipColor(rgb);
  const auto round = [&rgb](i32 i) { return static_cast<i32>(rgb[i] + 0.5); };
  return BVString::Format("#%02x%02x%02x", round(0), round(1), round(2));
}

// As short as two decimals allow; a whole number has none.
BVString FormatLength(double length) {
  // The trimming also takes a bare decimal point: 200 goes through "200.00" to "200", and 10.5
  // through "10.50" to "10.5".
  return BVString::Format("%.2f", length).TrimTrailingZeros();
}

// Label and Link both build their names here, which is what makes a link find its target. Trimming
// comes before the replacement, so " My Label\n" and "My Label" both give "My_Label".
BVString MakeAnchorName(const BVString& name) {
  return EscapeMarkup(name.TrimChars(" \n").ReplaceChar(' ', '_').ReplaceChar('\n', '_'));
}

// What browsers take for the names that mean a kind of font.
BVString MapFont(const BVString& font) {
  // Names with blanks stand in single quotes because callers put the result into an attribute with
  // double quotes.
  if (font == "sans-serif" || font == "Helvetica") return "Helvetica,sans-serif";
  if (font == "serif" || font == "Times-Roman") return "'Times New Roman',Times,serif";
  if (font == "mono" || font == "Courier") return "'Courier New',Courier,monospace";
  return EscapeMarkup(font);
}

// Encodes the whole file in memory as base64. Kinds of file other than the three below raise an
// error instead of giving an image.
BVString MakeDataURL(const BVFileSpec& file) {
  const char* type = nullptr;
  switch (file.GetFileKind()) {
    case BVFileSpec::kJPEG:
      type = "jpg";
      break;
    case BVFileSpec::kPNG:
      type = "png";
      break;
    case BVFileSpec::kGIF:
      type = "gif";
      break;
    default:
      BVRaise(BVError::UndefProc, "BVDocWriter", __LINE__);
  }
  const auto encoded = BVNew<BVBuffer>();
  BVBase64Encode encoder;
  encoder.SetStream(encoded.Get());
  BVFile source(file, BVFile::kRead);
  BVStream::Copy(&source, &encoder, 0, 1024);
  // Base64 works on groups of three bytes, so the rest and its padding come out only here: for
  // four bytes "abc\xFF" this adds "/w==" to "YWJj". The text must not be fetched earlier.
  encoder.Finish();
  return BVString("data:image/") + type + ";base64," + encoded->GetString();
}

}  // namespace

// The document.

void BVHTMLWriter::Begin() {
  ClearOutput();
  // Table cells divide by this count, so it must stay at least 1.
  columns_ = 1;
  cell_ = 0;
  const BVString styleSheet = GetOption("StyleSheet");
  // Fixed for the whole page: a style sheet set after Begin changes nothing until the next Begin.
  usesClasses_ = !styleSheet.IsEmpty();
  AppendText("<html>\n");
  if (usesClasses_) {
    AppendText("<style type=\"text/css\">\n");
    AppendText(styleSheet);
    AppendText("</style>\n");
  }
  AppendText("<head>\n<meta http-equiv=\"Content-Type\" content=\"text/html;charset=utf-8\">\n");
  AppendText("<title>" + EscapeMarkup(GetOption("Title")) + "</title>\n</head>\n<body>\n");
}

void BVHTMLWriter::End() {
  AppendText("</body>\n</html>\n");
}

void BVHTMLWriter::NewPage(i32 space) {
  // An HTML page has no page breaks. The default of -1 becomes a new line, and any other space
  // writes nothing.
  if (space == -1) NewLine();
}

// Writes its own leading blank, so it can follow a tag name directly. An empty option leaves the
// attribute out.
void BVHTMLWriter::AppendClass(BVTextRef option) {
  const BVString name = GetOption(option);
  if (!name.IsEmpty()) AppendText(" class=\"" + name + "\"");
}

// Data of "HTMLCode" goes out unescaped, so it must be finished markup. Kinds not named here are
// ignored.
void BVHTMLWriter::Cmd(const BVString& kind, const BVString& data) {
  if (kind == "Separator") {
    AppendText("<hr");
    if (usesClasses_) {
      AppendClass("hr_class");
    } else if (GetColorOption("Color", BVVector()).GetType()) {
      AppendText(" style=\"color:" + GetColorText("Color") + "\"");
    }
    AppendText(">");
  } else if (kind == "HTMLCode") {
    AppendText(data);
  }
}

// Text.

BVString BVHTMLWriter::EscapeText(const BVString& text) {
  // Escaping has to come first, or the brackets of the inserted "<br>" would themselves become
  // entities.
  return EscapeMarkup(text).Replace("\n", "<br>\n");
}

void BVHTMLWriter::Text(const BVString& text) {
  // EscapeText replaces only "\n", so other line breaks are unified before: "\r\n" gives one
  // "<br>", not a stray "\r" beside it.
  const BVString escaped = EscapeText(text.ReplaceLineBreaks("\n"));
  if (usesClasses_) {
    const BVString name = GetOption("class");
    // With classes, font, size and colour options are not read; without a class name the text goes
    // out bare.
    if (name.IsEmpty()) return AppendText(escaped);
    return AppendText("<span class=\"" + name + "\">\n" + escaped + "</span>");
  }
  const bool isBold = GetIntOption("Bold", "0") != 0;
  const BVString font = MapFont(GetOption("Font"));
  // The empty vector is the default, and its type 0 tells that no colour is set. GetColorText
  // cannot tell this, since it falls back to black.
  const bool hasColor = GetColorOption("Color", BVVector()).GetType() != 0;
  BVString html = isBold ? "<b>" : "";
  html += BVString::Format("<span style=\"font-size:%d\">", GetIntOption("TextSize", "10"));
  if (!font.IsEmpty()) html += "<span style=\"font-family:" + font + "\">";
  if (hasColor) {
    const BVString color = GetColorText("Color");
    html += "<span style=\"color:" + color + "\"><font color=\"" + color + "\">";
  }
  html += escaped;
  // Elements close in the reverse order of their opening and under the same conditions, so that
  // they nest properly. A change above needs its counterpart here.
  if (hasColor) html += "</font></span>";
  if (!font.IsEmpty()) html += "</span>";
  html += "</span>";
  if (isBold) html += "</b>";
  AppendText(html);
}

BVString BVHTMLWriter::GetColorText(BVTextRef name) {
  return FormatColor(GetColorOption(name, BVColors::GetRGBBlack()));
}

void BVHTMLWriter::Label(const BVString& name, const BVString& title) {
  AppendText("<a name=\"" + MakeAnchorName(name) + "\"></a>");
}

void BVHTMLWriter::Link(const BVString& label, const BVString& text) {
  AppendText("<a ");
  if (usesClasses_ && !GetOption("link_class").IsEmpty()) {
    AppendClass("link_class");
    AppendText(" ");
  }
  AppendText("href=\"#" + MakeAnchorName(label) + "\">");
  // The text goes in without the span that Text would add for the option "class", so the class of
  // the link applies.
  if (usesClasses_) {
    AppendText(EscapeText(text));
  } else {
    // Has to stand before SetOption: its scope limits the changed "Color" to the text of this
    // link.
    const BVDocWriterStateGuard state(this);
    const BVString color = GetOption("LinkColor");
    if (!color.IsEmpty()) SetOption("Color", color);
    Text(text);
  }
  AppendText("</a>");
}

// Tables.

void BVHTMLWriter::BeginTable(i32 columns) {
  // A count of zero or less becomes 1, which keeps the divisions in BeginTableCell and
  // EndTableCell valid.
  columns_ = columns > 0 ? columns : 1;
  cell_ = 0;
  AppendText("<table");
  if (usesClasses_) {
    AppendClass("table_class");
  } else {
    const i32 width = GetIntOption("TableWidth", "0");
    AppendText(" style=\"BORDER-COLLAPSE: collapse; TEXT-ALIGN: center\" borderColor=\"#000000\" ");
    if (width > 0) AppendText(BVString::Format("width=\"%d\" ", width));
    AppendText(GetIntOption("TableBorder", "1") > 0 ? "border=\"1\"" : "border=\"0\"");
  }
  AppendText(">\n");
  if (GetOption("CellWidths").IsEmpty()) return;
  AppendText("<colgroup>\n");
  for (i32 i = 0; i < columns; ++i) {
    // Columns beyond the listed widths get a plain "<col>": "30" for three columns gives one with
    // a width and two without.
    const BVString width = GetOptionToken("CellWidths", i, BVString());
    AppendText("<col");
    if (!width.IsEmpty()) AppendText(BVString::Format(" width=\"%d\"", width.ToInt()));
    AppendText(">");
  }
  AppendText("</colgroup>\n");
}

void BVHTMLWriter::BeginTableCell() {
  // The count runs on through the rows: with two columns the third cell has cell_ 2, hence row 1
  // and column 0, and opens a new row.
  const i32 row = cell_ / columns_, column = cell_ % columns_;
  if (usesClasses_) {
    const char* const first = row == 0 ? " firstrow" : "";
    if (column == 0) {
      // Rows count from 0 here but from 1 for the style sheet, so row 0 is "oddrow" and row 1
      // "evenrow". Columns below are likewise numbered from 1.
      AppendText("<tr class=\"" + GetOption("tr_class") + (row % 2 ? " evenrow" : " oddrow") +
                 first + "\">");
    }
    return AppendText("<td  class=\"" + GetOption("td_class") +
                      BVString::Format(" column%d%s\">\n", column + 1, first));
  }
  if (column == 0) AppendText("<tr>");
  const bool hasBorder = GetIntOption("TableBorder", "1") > 0;
  const BVString width = GetOptionToken("CellWidths", column, BVString());
  // Columns without a token of their own in "CellAlign" are centred in a table with borders and
  // set left in one without.
  BVString html =
      "<td align=\"" + GetOptionToken("CellAlign", column, hasBorder ? "Center" : "Left").ToLower();
  html += "\" valign=\"" + GetOptionToken("CellAlignV", column, "Center").ToLower() + "\" ";
  html += hasBorder ? "style=\"border: #000000 1px solid;\"" : "style=\"border: none;\"";
  if (!width.IsEmpty()) html += " width=\"" + width + "\"";
  if (GetIntOption("NoWrap", "0") > 0) html += " nowrap";
  if (GetColorOption("TableCellColor", BVVector()).GetType()) {
    html += " bgcolor=\"" + GetColorText("TableCellColor") + "\"";
  }
  AppendText(html + ">\n");
}

void BVHTMLWriter::EndTableCell() {
  AppendText("</td>\n");
  // Tests the cell just ended, so the count may rise only afterwards: with two columns, cells 1
  // and 3 close their rows.
  if (cell_ % columns_ == columns_ - 1) AppendText("</tr>\n");
  ++cell_;
}

// A last row with too few cells stays without "</tr>", an end tag that HTML lets one leave out
// here.
void BVHTMLWriter::EndTable() {
  AppendText("</table>\n");
}

// Images and graphics.

void BVHTMLWriter::Image(const BVFileSpec& file, double width, double height, double x, double y,
                         const BVString& colorSpace) {
  // A size of -1 means not given. The image is opened only when exactly one side is missing; with
  // both missing no size is written and the browser takes that of the image.
  if ((width == -1) != (height == -1)) {
    const BVPtr<BVPixMap> image = NewPixMapForFile(file);
    if (!image) BVRaise(BVError::UndefProc, "BVDocWriter", __LINE__, file.GetPath().CStr());
    image->Open(file);
    // Kept as double so that the division below is not a whole-number one. An image of 40 by 20
    // with height 10 gets width 10 * 40 / 20 = 20.
    const double pixelWidth = image->GetWidth(), pixelHeight = image->GetHeight();
    (width == -1 ? width : height) =
        width == -1 ? height * pixelWidth / pixelHeight : width * pixelHeight / pixelWidth;
  }
  const bool isInline = IsOptionTrue("InlineImages");
  // The path needs escaping; a data URL does not, since base64 uses no character with a meaning in
  // markup.
  BVString html = "<img src=\"" + (isInline ? MakeDataURL(file) : EscapeMarkup(file.GetPath()));
  html += "\"";
  if (width != -1) html += BVString::Format(" width=\"%d\"", static_cast<i32>(width + 0.5));
  if (height != -1) html += BVString::Format(" height=\"%d\"", static_cast<i32>(height + 0.5));
  AppendText(html + " align=\"center\"");
  if (usesClasses_) AppendClass("img_class");
  AppendText(">");
}

void BVHTMLWriter::BeginGraphic(double width, double height, double x, double y) {
  // Stored even without SVG, because Move computes with it in either case.
  graphicHeight_ = height;
  if (!UsesSVG()) return;
  AppendText("<svg width=\"" + FormatLength(width) + "\" height=\"" + FormatLength(height) + "\">");
}

void BVHTMLWriter::EndGraphic(i32 mode) {
  if (UsesSVG()) AppendText("</svg>");
}

// Brings its own leading blank. Without the option there is no attribute, and SVG draws with its
// default width of 1.
BVString BVHTMLWriter::GetLineWidth() {
  const BVString width = GetOption("LineWidth");
  return width.IsEmpty() ? width : " stroke-width=\"" + FormatLength(width.ToDouble()) + "\"";
}

// The text in paint must end with the name of an attribute, "fill" or "stroke", because the colour
// is added as its value. SVG wants the upper edge counted from the top: in a graphic 100 high, a
// rectangle at y 10 with height 30 gets y = 100 - 10 - 30 = 60.
void BVHTMLWriter::AppendRect(double x, double y, double width, double height,
                              const BVString& paint) {
  if (!UsesSVG()) return;
  AppendText("<rect x=\"" + FormatLength(x) + "\" y=\"" +
             FormatLength(graphicHeight_ - y - height) + "\" width=\"" + FormatLength(width) +
             "\" height=\"" + FormatLength(height) + "\" " + paint + "=\"" + GetColorText("Color") +
             "\"/>");
}

// Here y is the centre, so the flip leaves the radius out: y 10 in a height of 100 gives 90.
void BVHTMLWriter::AppendCircle(double x, double y, double radius, const BVString& paint) {
  if (!UsesSVG()) return;
  AppendText("<circle cx=\"" + FormatLength(x) + "\" cy=\"" + FormatLength(graphicHeight_ - y) +
             "\" r=\"" + FormatLength(radius) + "\" " + paint + "=\"" + GetColorText("Color") +
             "\"/>");
}

// Without "none" a shape that is only outlined would be filled with black.
void BVHTMLWriter::DrawRect(double x, double y, double width, double height) {
  AppendRect(x, y, width, height, "fill=\"none\"" + GetLineWidth() + " stroke");
}

void BVHTMLWriter::FillRect(double x, double y, double width, double height) {
  AppendRect(x, y, width, height, "fill");
}

void BVHTMLWriter::DrawCircle(double x, double y, double radius) {
  AppendCircle(x, y, radius, "fill=\"none\"" + GetLineWidth() + " stroke");
}

void BVHTMLWriter::FillCircle(double x, double y, double radius) {
  AppendCircle(x, y, radius, "fill");
}

void BVHTMLWriter::Move(double x, double y) {
  penX_ = x;
  penY_ = graphicHeight_ - y;
}

void BVHTMLWriter::Line(double x, double y) {
  // The old position is saved before Move overwrites it. The pen moves even without SVG, and the
  // next line starts where this one ends.
  const double startX = penX_, startY = penY_;
  Move(x, y);
  if (!UsesSVG()) return;
  AppendText("<line x1=\"" + FormatLength(startX) + "\" y1=\"" + FormatLength(startY) + "\" x2=\"" +
             FormatLength(penX_) + "\" y2=\"" + FormatLength(penY_) + "\"" + GetLineWidth() +
             " stroke=\"" + GetColorText("Color") + "\"/>");
}

void BVHTMLWriter::DrawText(const BVString& text, double x, double y) {
  if (!UsesSVG()) return;
  const BVString left = FormatLength(x), top = FormatLength(graphicHeight_ - y);
  BVString svg = "<text x=\"" + left + "\" y=\"" + top + "\"";
  // Options that are not set give no attribute, so the defaults of SVG apply; those include
  // alignment at the start, which is why "Left" has no case.
  const BVString size = GetOption("TextSize"), font = GetOption("Font"), align = GetOption("Align");
  if (!size.IsEmpty()) svg += " font-size=\"" + FormatLength(size.ToDouble()) + "\"";
  if (!font.IsEmpty()) svg += " font-family=\"" + MapFont(font) + "\"";
  if (GetIntOption("Bold", "0")) svg += " font-weight=\"bold\"";
  if (!GetOption("Color").IsEmpty()) svg += " fill=\"" + GetColorText("Color") + "\"";
  if (align == "Center") svg += " text-anchor=\"middle\"";
  if (align == "Right") svg += " text-anchor=\"end\"";
  // Positive angles turn clockwise in SVG, so text reading upward needs -90. The point is given
  // too, or the text would turn about the origin of the graphic.
  if (GetOption("Rotate") == "90") svg += " transform=\"rotate(-90 " + left + " " + top + ")\"";
  AppendText(svg + ">" + EscapeMarkup(text) + "</text>");
}
