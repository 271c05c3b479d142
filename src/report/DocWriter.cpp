/*
 * Holds what the back ends have in common: the output bytes, a stack of option layers, the styles,
 * and the larger operations. Titles, cells and gradients are composed of virtual calls such as
 * Text, SetOption, BeginTableCell and FillRect, so a back end gets them by supplying those.
 * SaveState puts a layer on the stack and RestoreState takes it off; SetOption writes to the top
 * layer, while GetOption searches from the top down. The two calls must therefore be paired, which
 * the state guard does for a scope.
 */
#include "report/DocWriter.h"

#include "base/io/NewFile.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "report/DocWriterRecorder.h"

namespace {

bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

// The colours of a gradient: option texts, with one type name for all.
class GradientColors {
 public:
  // The first colour decides for the whole gradient: "255 0 0" is bare, "CMYK 0 0 0 50" has the
  // name CMYK. An empty text leaves the object without a name.
  explicit GradientColors(const BVString& first) {
    if (first.IsEmpty()) return;
    const bool isBare =
        IsDigit(first.GetAt(0)) || (first.GetAt(0) == '-' && IsDigit(first.GetAt(1)));
    hasName_ = !isBare;
    if (hasName_) name_ = GetName(first) + " ";
  }

  // When the first colour had a name, the first word of this text is dropped unread, so the
  // colours of a gradient must all be written in the same form.
  BVVector Parse(const BVString& text) const {
    BVVector color;
    color.FromText(hasName_ ? text.Mid(GetName(text).GetLength()) : text);
    return color;
  }
  // The name already ends in a blank, or is empty for bare numbers, so the result is again a valid
  // option text.
  BVString Format(const BVVector& color) const { return name_ + color.ToText(); }

 private:
  static BVString GetName(const BVString& text) {
    const i32 blank = text.FindChar(' ');
    return blank < 0 ? text : text.Mid(0, blank);
  }

  BVString name_;
  bool hasName_ = false;
};

// Runs from 0 for the first index to 1 for the last: of five, index 2 gives 2 / 4 = 0.5. A count
// of 1 gives 0 and avoids a division by zero.
double GetShare(i32 index, i32 count) {
  return count > 1 ? static_cast<double>(index) / (count - 1) : 0;
}

// A prefix of options, and the class of writers that it speaks to.
constexpr const char* kPrefixes[][2] = {{"PDF", "BVPDFWriter"},
                                        {"HTML", "BVHTMLWriter"},
                                        {"Text", "BVTextWriter"},
                                        {"XML", "BVXMLWriter"}};

}  // namespace

BVDocWriter::BVDocWriter() = default;
BVDocWriter::~BVDocWriter() = default;

BVDocWriterStateGuard::~BVDocWriterStateGuard() {
  if (!writer_) return;
  // An exception that left a destructor would end the program.
  try {
    writer_->RestoreState();
  } catch (const BVError&) {
    // A line that was still to be drawn had an unknown colour. The log has it.
  }
}

// The document.

BVArray<u8> BVDocWriter::GetText() {
  return output_;
}

BVString BVDocWriter::GetOutputText() const {
  return BVString(reinterpret_cast<const char*>(output_.GetData()), output_.GetCount());
}

void BVDocWriter::WriteToFile(const BVFileSpec& spec) {
  // Asks the virtual GetText and not the output directly, so a back end that overrides it decides
  // which bytes are saved.
  const BVArray<u8> bytes = GetText();
  BVNewFile file(spec);
  if (spec.GetFileKind() == BVFileSpec::kText) {
    const BVString text(reinterpret_cast<const char*>(bytes.GetData()), bytes.GetCount());
    // Names that Latin-1 has no letters for need UTF-8, which programs know by its mark.
    const BVString latin = text.UTF8ToLatin1();
    // The way to Latin-1 and back shows whether letters were lost: "é" survives it, a Greek omega
    // does not. Text that is not valid UTF-8 would fail the comparison for another reason, so it
    // does not count as lost.
    const bool isLost = text.CountUTF8Errors() == 0 && latin.Latin1ToUTF8() != text;
    BVStream::WriteString(&file,
                          (isLost ? "\xEF\xBB\xBF" + text : latin).ReplaceLineBreaks("\r\n"));
  } else {
    BVStream::WriteBytes(&file, bytes.GetData(), static_cast<u32>(bytes.GetCount()));
  }
  // Comes last, so an error while writing skips it.
  file.Complete();
}

// The text must not point into the output, because the resize may move those bytes before they are
// copied.
void BVDocWriter::AppendText(BVTextRef text) {
  if (text.IsEmpty()) return;
  const i32 count = output_.GetCount();
  // The sum is formed in 64 bits, so that too large a size reaches the check and does not overflow
  // first.
  output_.SetSizeUninitialized(CheckedIntCast(i64{count} + text.GetLength()));
  std::memcpy(output_.GetBuffer() + count, text.GetData(), static_cast<u32>(text.GetLength()));
}

void BVDocWriter::AppendOutput(const BVArray<u8>& bytes) {
  const BVArray<u8> own = bytes;  // which may be the output itself
  AppendText(BVTextRef(reinterpret_cast<const char*>(own.GetData()), own.GetCount()));
}

void BVDocWriter::AppendOutputString(const BVString& text) {
  AppendText(text);
}

// A position from 0 to the present size is valid, the latter appending; others raise an error
// before anything changes.
void BVDocWriter::InsertOutput(i32 position, const BVString& text) {
  const i32 count = output_.GetCount(), length = text.GetLength();
  if (position < 0 || position > count) BVRaise(BVError::IndexError, "BVDocWriter", __LINE__);
  if (length == 0) return;
  output_.SetSizeUninitialized(CheckedIntCast(i64{count} + length));
  // Taken only after the resize, which may have moved the buffer.
  u8* place = output_.GetBuffer() + position;
  // Source and target overlap, hence memmove. Inserting "XY" at 1 into "abcd" first moves "bcd"
  // from 1 to 3, then fills the room: "aXYbcd".
  std::memmove(place + length, place, static_cast<u32>(count - position));
  std::memcpy(place, text.CStr(), static_cast<u32>(length));
}

void BVDocWriter::ClearOutput() {
  output_.RemoveAll();
}

// Options.

void BVDocWriter::SetOption(const BVString& name, const BVString& value) {
  // The lowest layer is made on first use, so options can be set without a SaveState before.
  if (layers_.IsEmpty()) layers_.Add(BVNew<BVDataBase>());
  const i32 dot = name.FindChar('.');
  if (dot >= 0) {
    const BVString prefix = name.Mid(0, dot), rest = name.Mid(dot + 1);
    if (prefix.CompareNoCase("Style") == 0) {
      // "Style.Note.Font" defines the option Font of the style Note. Styles lie outside the
      // layers, so RestoreState does not undo a definition.
      const i32 end = rest.FindChar('.');
      const BVString option = end < 0 ? BVString() : rest.Mid(end + 1);
      SetStyleValue(end < 0 ? rest : rest.Mid(0, end), option, value);
    }
    for (const auto& [backEnd, className] : kPrefixes) {
      // For the matching back end the prefix is dropped and the rest handled as a name of its own.
      // Other writers keep the option under its full name, where a search for the short name does
      // not meet it.
      if (prefix.CompareNoCase(backEnd) == 0 && Cast(className)) return SetOption(rest, value);
    }
  }
  // A reference, because the copy made below has to replace the layer in the stack.
  BVPtr<BVDataBase>& last = layers_.Last();
  if (last->GetRefCount() > 1) last = BVNew<BVDataBase>(*last);  // somebody keeps the options
  last->SetString(name, value);
}

// The newest layer that has the name wins, even if its value is empty; the default is only for
// names that no layer has.
BVString BVDocWriter::GetOption(BVTextRef name, const BVString& defaultValue) {
  for (i32 i = layers_.GetCount() - 1; i >= 0; --i) {
    const BVDataBase* layer = layers_.GetAt(i).Get();
    if (layer->HasKey(name)) return layer->GetString(name);
  }
  return defaultValue;
}

BVString BVDocWriter::GetOptionToken(BVTextRef name, i32 index, const BVString& defaultValue) {
  // A negative index gives an empty text, not the default.
  if (index < 0) return BVString();
  const BVString value = GetOption(name).GetToken(index);
  return value.IsEmpty() ? defaultValue : value;
}

bool BVDocWriter::IsOptionTrue(BVTextRef name, const BVString& defaultValue) {
  return GetOption(name, defaultValue).ToBool();
}

i32 BVDocWriter::GetIntOption(BVTextRef name, const BVString& defaultValue) {
  return GetOption(name, defaultValue).ToInt();
}

// Understands "CMYK 0 0 0 50" as well as bare RGB numbers. A missing or empty option gives the
// default.
BVVector BVDocWriter::GetColorOption(BVTextRef name, const BVVector& defaultValue) {
  const BVString text = GetOption(name);
  i32 position = 0;
  const BVString first = text.NextToken(position);
  if (first.IsEmpty()) return defaultValue;
  u32 type = kColorRGB;
  if (IsDigit(first.GetAt(0))) {
    // The first word was already a number, so reading starts over: "255 0 0" must give 255 as the
    // first channel.
    position = 0;
  } else {
    type = first.ToSignature();
    // The word is tried as a signature first, then as the name of a type.
    if (!BVColors::IsKnownType(type)) type = BVColors::GetTypeFromName(first);
  }
  BVVector color(BVColors::GetChannelCount(type), type);
  // The type fixes how many numbers are read; further words are ignored.
  for (i32 i = 0; i < color.GetDim(); ++i) color[i] = text.NextToken(position).ToDouble();
  return color;
}

void BVDocWriter::SetColorOption(const BVString& name, const BVVector& color) {
  const u32 type = color.GetType();
  // A colour without a type is stored as an empty text. That hides a colour set in a lower layer,
  // and GetColorOption then answers with its default.
  SetOption(name, type ? BVColors::GetTypeName(type) + " " + color.ToText() : BVString());
}

void BVDocWriter::SetStyleValue(const BVString& style, const BVString& name,
                                const BVString& value) {
  styles_.GetSubDataBase(style, true)->SetString(name, value);
}

// Copies the values of the style into the top layer, so they end with it, and later changes to the
// style do not reach them. They pass through SetOption, which lets a style contain names with a
// back end prefix. An unknown style sets only its name.
void BVDocWriter::ApplyStyle(const BVString& style) {
  if (const BVPtr<BVDataBase> values{styles_.FindSubDataBase(style), false}) {
    for (i32 i = 0; i < values->GetCount(); ++i) {
      SetOption(values->GetKeyAt(i), values->GetValueAt(i));
    }
  }
  SetOption("Style", style);
}

void BVDocWriter::SaveState() {
  // The new layer is empty; older values show through until they are set again.
  layers_.Add(BVNew<BVDataBase>());
}

void BVDocWriter::RestoreState() {
  // Does nothing on an empty stack, but one call too many also discards the lowest layer with its
  // options.
  if (!layers_.IsEmpty()) layers_.RemoveLast();
}

// What is written by means of the rest.

void BVDocWriter::StyledText(const BVString& text, const BVString& name1, const BVString& value1,
                             const BVString& name2, const BVString& value2, const BVString& name3,
                             const BVString& value3) {
  const BVDocWriterStateGuard state(this);
  // Only the first name can apply a style. The other two follow it and so override what the style
  // sets.
  if (name1 == "Style") {
    ApplyStyle(value1);
  } else if (!name1.IsEmpty()) {
    SetOption(name1, value1);
  }
  if (!name2.IsEmpty()) SetOption(name2, value2);
  if (!name3.IsEmpty()) SetOption(name3, value3);
  Text(text);
}

void BVDocWriter::Title(const BVString& text) {
  const BVDocWriterStateGuard state(this);
  SetOption("Bold", "1");
  SetOption("TextSize", "24");
  SetOption("Font", "sans-serif");
  Text(text);
  // Still under the options of the title, so the line break belongs to the large text.
  Text("\n");
}

void BVDocWriter::Heading(const BVString& text, bool label, bool separator, bool newLine) {
  {
    // The inner scope ends before the separator and the line break, which are written with the
    // options of the caller.
    const BVDocWriterStateGuard state(this);
    SetOption("Bold", "1");
    SetOption("TextSize", "16");
    SetOption("Font", "sans-serif");
    // Set before the text, so that the label marks the start of the heading.
    if (label) Label(text, text);
    Text(text);
  }
  if (separator) Cmd("Separator", BVString());
  if (newLine) Text("\n");
}

void BVDocWriter::NewLine(i32 count, bool fitPage) {
  for (i32 i = 0; i < count; ++i) Text("\n");
}

void BVDocWriter::ShortenPath(const BVString& path, double width) {
  // Without a way to measure text the width is ignored and the path written in full.
  Text(path);
}

void BVDocWriter::Label(const BVString& name, const BVString& title) {}
void BVDocWriter::Link(const BVString& label, const BVString& text) {}

void BVDocWriter::TextCell(const BVString& text) {
  BeginTableCell();
  Text(text);
  EndTableCell();
}

void BVDocWriter::NamedTextCell(const BVString& text, const BVString& name) {
  SetOption("XML.CellName", name);
  TextCell(text);
}

void BVDocWriter::ColorTextCell(const BVString& text, const BVVector& textColor,
                                const BVVector& cellColor) {
  const BVDocWriterStateGuard state(this);
  // The text goes through a recorder so that its colour is set inside the cell on replay, while
  // the colour of the cell is set on this writer before the cell begins.
  const auto content = BVNew<BVDocWriterRecorder>();
  if (cellColor.GetType()) SetColorOption("TableCellColor", cellColor);
  if (textColor.GetType()) {
    content->SetColorOption("Color", textColor);
  } else if (cellColor.GetType()) {
    // Lab lightness runs from 0 to 100. A white cell has 100 and gets black text, a black one has
    // 0 and gets white text.
    const bool isLight = ConvertColor(kColorLab, cellColor)[0] > 50;
    content->SetColorOption("Color", isLight ? BVColors::GetRGBBlack() : BVColors::GetRGBWhite());
  }
  content->Text(text);
  // The pointer is only lent; the recorder is still held here.
  ObjectCell(content.GetOrNull());
}

void BVDocWriter::ObjectCell(BVDocWriterRecorder* content, bool adopt) {
  // Takes over an adopted reference at once, so it is released even if writing the cell raises an
  // error. Null content gives an empty cell.
  const BVPtr<BVDocWriterRecorder> held(content, adopt);
  BeginTableCell();
  if (content) content->Replay(this);
  EndTableCell();
}

void BVDocWriter::FillGradient(i32 steps, const BVString& color1, const BVString& color2, double x,
                               double y, double width, double height) {
  if (color1.IsEmpty()) return;
  const GradientColors colors(color1);
  // The difference of the two colours, of which each strip adds its share to the start.
  const BVVector start = colors.Parse(color1), way = colors.Parse(color2) - start;
  for (i32 i = 0; i < steps; ++i) {
    // With 5 steps over a width of 100, strip 2 starts at x + 40, is 20 wide and has the colour
    // halfway. The first and last strips have exactly the two given colours. Color keeps the last
    // value afterwards.
    SetOption("Color", colors.Format(start + GetShare(i, steps) * way));
    FillRect(x + i * width / steps, y, width / steps, height);
  }
}

void BVDocWriter::FillGradient2D(i32 columns, i32 rows, const BVString& color1,
                                 const BVString& color2, const BVString& color3,
                                 const BVString& color4, double x, double y, double width,
                                 double height) {
  if (color1.IsEmpty()) return;
  const GradientColors colors(color1);
  const BVVector a = colors.Parse(color1), b = colors.Parse(color2), c = colors.Parse(color3),
                 d = colors.Parse(color4);
  for (i32 column = 0; column < columns; ++column) {
    const double s = GetShare(column, columns);
    // Goes along the lower edge from colour 1 to 2 and along the upper edge from 3 to 4; the rows
    // then climb from one to the other. In the middle of a 3 by 3 field both shares are 0.5, which
    // gives the mean of all four colours.
    const BVVector start = a + s * (b - a), way = c + s * (d - c) - start;
    for (i32 row = 0; row < rows; ++row) {
      SetOption("Color", colors.Format(start + GetShare(row, rows) * way));
      FillRect(x + column * width / columns, y + row * height / rows, width / columns,
               height / rows);
    }
  }
}

// Free functions.

BVString MakeAttribute(const BVString& name, const BVString& value) {
  // Name and value are quoted together as one entry, and the blank at the end lets entries be
  // joined by simple appending.
  return (name + "=" + value).Quote() + " ";
}

BVString MakeAttribute(const BVString& name, double value, const char* format) {
  // The format has to be a printf format for exactly one double, such as "%g".
  return MakeAttribute(name, BVString::Format(format, value));
}
