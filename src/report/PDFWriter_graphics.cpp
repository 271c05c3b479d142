// What PDF documents draw: lines and shapes, colours, images.
#include <cstdarg>

#include "base/core/Numbers.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "image/codec/PixMapCodecs.h"
#include "report/PDFText.h"
#include "report/PDFWriter.h"

namespace {

// How far the control points of a quarter of a circle lie from its ends.
constexpr double kCircle = 0.5522422;

// A leading minus sign is skipped, so "-5" begins a number like "5" does, while "Lab" or ".5" does
// not.
bool BeginsNumber(const BVString& text) {
  const i32 start = text.GetAt(0) == '-';
  return text.GetAt(start) >= '0' && text.GetAt(start) <= '9';
}

// The values of a colour are divided by scale to get the 0 to 1 that PDF operands need. The
// operator strings follow the values, so the "0 K" of CMY adds a fourth operand: "CMY 10 0 100"
// becomes " 0.1 0 1 0 k", which is CMYK without black.
struct DeviceSpace {
  const char* name;
  double scale;
  const char *stroke, *fill;
};
// "GRAY" and "CMY" are types of colours, which count ink.
constexpr DeviceSpace kDeviceSpaces[] = {{"RGB", 255, "RG", "rg"},
                                         {"CMYK", 100, "K", "k"},
                                         {"Gray", 100, "G", "g"},
                                         {"GRAY", 100, "G", "g"},
                                         {"CMY", 100, "0 K", "0 k"}};

const DeviceSpace* FindDeviceSpace(const BVString& name) {
  for (const DeviceSpace& space : kDeviceSpaces) {
    if (name == space.name) return &space;
  }
  return nullptr;
}

// The values of a colour of any other type, as SetColorOption writes it.
BVString ConvertToRGB(const BVString& typeName, const BVString& values) {
  const u32 type = BVColors::GetTypeFromName(typeName);
  // The type has to give back the very name it was found by, so a name that merely resembles one
  // is refused like an unknown one.
  if (!type || typeName != BVColors::GetTypeName(type)) {
    const BVString text = "Color space: " + typeName;
    BVRaise(BVError::NotFound, "BVPDFWriter", 1640, text.CStr());
  }
  BVVector color;
  color.FromText(values);
  color.SetType(type);
  // The number of channels comes from the type, not from how many values the text held.
  color.SetDim(BVColors::GetChannelCount(type));
  color = ConvertColor(kColorRGB, color);
  // A colour of another space can lie outside of RGB. It is clipped while its values still run to
  // 255, the scale by which GetColorOperator divides them.
  BVColors::ClipColor(color);
  return color.ToText();
}

}  // namespace

// Meant for short operators with numbers, as the buffer holds 512 bytes. Names and collected
// paths, which can have any length, go to AppendText directly.
void BVPDFWriter::Append(const char* format, ...) {
  char text[512];
  std::va_list arguments;
  va_start(arguments, format);
  FormatTextV(text, sizeof text, format, arguments);
  va_end(arguments);
  AppendText(text);
}

// Colours.

BVString BVPDFWriter::GetColorOperator(bool stroke, const BVString& color,
                                       const BVString& defaultSpace) {
  i32 position = 0;
  BVString name = color.NextToken(position);
  // A colour may come without its space: in "0 0 255" the first token is a number, so the default
  // space is taken and reading starts again at 0 to keep that number as a value.
  if (name.IsEmpty() || BeginsNumber(name)) {
    name = defaultSpace;
    position = 0;
  }
  const DeviceSpace* device = FindDeviceSpace(name);
  const i32 known = colorSpaces_.Find(name);
  BVString values = color.Mid(position);
  // Device spaces, registered spaces and names containing "RGB-" or "CMYK-" are written as they
  // are. What is left must be a type of colours that can be converted to RGB, or an error is
  // raised.
  if (!device && known < 0 && name.Find("RGB-") < 0 && name.Find("CMYK-") < 0) {
    values = ConvertToRGB(name, values);
    device = FindDeviceSpace("RGB");
  }

  // Spaces of no known family keep the scale of 1: their values are written unchanged, as with
  // "Lab 50 0 -5".
  double scale = 1;
  BVString text;
  if (device) {
    scale = device->scale;
  } else {
    const ColorSpace* space = known < 0 ? nullptr : &colorSpaces_.GetAt(known);
    const BVString family = space ? space->family : BVString();
    const bool isCalibrated = space && space->definition.Find("CalRGB") >= 0;
    if (isCalibrated || name.Find("RGB-") >= 0 || family == "RGB") {
      scale = 255;
    } else if (name.Find("CMYK-") >= 0 || family == "CMYK") {
      scale = 100;
    }
    // Operators such as rg choose the space and the colour at once. Other spaces have to be
    // selected with CS or cs before SCN or scn can set values.
    text = MakePDFName(name) + (stroke ? " CS " : " cs ");
  }
  const bool countsInk = name == "GRAY";
  position = 0;
  for (BVString value; !(value = values.NextToken(position)).IsEmpty();) {
    // For "RGB 255 127.5 0" the parts are 1, 0.5 and 0. GRAY counts ink where PDF counts light, so
    // 4.3 becomes 1 - 0.043 = 0.957.
    const double part = value.ToDouble() / scale;
    text += BVString::Format(" %.3f", countsInk ? 1 - part : part).TrimTrailingZeros();
  }
  if (device) return text + " " + (stroke ? device->stroke : device->fill) + "\n";
  return text + (stroke ? " SCN\n" : " scn\n");
}

// Writes the colour only if the page doesn't have it already. Two comparisons save work: the memo
// avoids building the operator again while the options are the same, and the graphics state avoids
// repeating it in the output.
void BVPDFWriter::ApplyColor(bool stroke) {
  const BVString color =
      GetOption(stroke ? "StrokeColor" : "FillColor", GetOption("Color", "RGB 0 0 0"));
  const BVString space = GetOption("ColorSpace", "RGB");
  ColorMemo& memo = colorMemos_[stroke];
  if (memo.text.IsEmpty() || memo.color != color || memo.space != space) {
    memo = {color, space, GetColorOperator(stroke, color, space)};
  }
  BVString& current = stroke ? GetState().stroke : GetState().fill;
  // The line width belongs to the text compared for strokes, so a new width is written even when
  // the colour stays.
  const BVString text = stroke ? memo.text + GetOption("LineWidth", "1") + " w\n" : memo.text;
  if (text == current) return;
  current = text;
  AppendText(text);
}

void BVPDFWriter::ApplyAlpha() {
  BVString alpha = GetOption("Alpha");
  if (alpha.IsEmpty()) alpha = "1";
  // An empty alpha in the state means that nothing has been set, which is opaque in PDF. So "1"
  // needs no operator at first, but it does after another value.
  if (GetState().alpha == alpha || (GetState().alpha.IsEmpty() && alpha == "1")) return;
  // PDF sets alpha only through a named resource. The name is made from the value, so equal values
  // use the same one; ca is for filling and CA for stroking.
  const BVString name = "gs" + alpha;
  AddResource("ExtGState", name, "<</ca " + alpha + "/CA " + alpha + ">>");
  AppendText("/" + name + " gs\n");
  GetState().alpha = alpha;
}

// Lines wait until something else is drawn or changed: a path takes no other operators in between.
void BVPDFWriter::StrokePendingPath() {
  if (!hasLine_) return;
  // Cleared before the calls that follow, so that if one of them comes back here it returns at
  // once.
  hasLine_ = false;
  CloseText();
  // The colour is that of the options now, not when the line was added. Whoever changes options
  // must therefore stroke the waiting path first. Colour and alpha also have to precede the path,
  // as they may not stand between its parts and S.
  ApplyColor(true);
  ApplyAlpha();
  AppendText(path_);
  AppendText("S\n");
  path_ = BVString();
  isPageEmpty_ = false;
}

// Neither a path nor a text may be open where other parts of the page begin or end.
void BVPDFWriter::FinishPending() {
  StrokePendingPath();
  // StrokePendingPath closes the text only when there is a line to draw, so it has to be closed
  // here for all other cases.
  CloseText();
}

// The waiting path goes first, because it needs the stroke colour and the text has to be closed
// before a new shape. Marking the page as used comes with every shape that starts here.
void BVPDFWriter::BeginPainting(bool stroke) {
  FinishPending();
  ApplyColor(stroke);
  ApplyAlpha();
  isPageEmpty_ = false;
}

// Shapes.

void BVPDFWriter::DrawRect(double x, double y, double width, double height) {
  BeginPainting(true);
  Append(" %.2f %.2f %.2f %.2f re s\n", x, y, width, height);
}

void BVPDFWriter::FillRect(double x, double y, double width, double height) {
  BeginPainting(false);
  Append(" %.2f %.2f %.2f %.2f re f\n", x, y, width, height);
}

void BVPDFWriter::AppendCircle(double x, double y, double radius, const char* paint) {
  const double r = radius, k = r * kCircle;
  // The centre becomes the origin, and q and Q keep that from what follows. The path starts at the
  // lowest point and runs through right, top and left in four curves; with a radius of 100 the
  // control points lie 55.22 from the ends. The paint operator has to stand before Q.
  Append("q 1 0 0 1 %.2f %.2f cm\n%.2f %.2f m\n", x, y, 0.0, -r);
  Append("%.2f %.2f %.2f %.2f %.2f %.2f c\n", k, -r, r, -k, r, 0.0);
  Append("%.2f %.2f %.2f %.2f %.2f %.2f c\n", r, k, k, r, 0.0, r);
  Append("%.2f %.2f %.2f %.2f %.2f %.2f c\n", -k, r, -r, k, -r, 0.0);
  Append("%.2f %.2f %.2f %.2f %.2f %.2f c\n%s Q\n", -r, -k, -k, -r, 0.0, -r, paint);
}

void BVPDFWriter::DrawCircle(double x, double y, double radius) {
  BeginPainting(true);
  AppendCircle(x, y, radius, "s");
}

void BVPDFWriter::FillCircle(double x, double y, double radius) {
  BeginPainting(false);
  AppendCircle(x, y, radius, "f");
}

// Only adds to the waiting path. Without a Line after it hasLine_ stays false, and nothing is
// drawn.
void BVPDFWriter::Move(double x, double y) {
  path_ += BVString::Format("%.2f %.2f m\n", x, y);
  pathX_ = x;
  pathY_ = y;
}

void BVPDFWriter::Line(double x, double y) {
  if (path_.IsEmpty()) Move(pathX_, pathY_);  // go on where the last line ended
  path_ += BVString::Format("%.2f %.2f l\n", x, y);
  pathX_ = x;
  pathY_ = y;
  hasLine_ = true;
}

void BVPDFWriter::DrawText(const BVString& text, double x, double y) {
  FinishPending();
  const BVString align = GetOption("Align");
  const bool isRotated = GetOption("Rotate") == "90";
  const BVString line = text.ReplaceLineBreaks("\n");
  if (isRotated) {
    SaveGraphicsState();
    // Turns the page by 90 degrees anticlockwise about the given point. That point is the origin
    // afterwards, so the alignment below shifts the text along its own direction.
    Append("0 1 -1 0 %.2f %.2f cm\n", x, y);
    x = y = 0;
  }
  // With a text 40 wide at x = 100, "Center" starts at 80 and "Right" at 60.
  if (align == "Center") x -= GetTextWidth(line) / 2;
  if (align == "Right") x -= GetTextWidth(line);
  WriteTextAt(line, x, y);
  if (isRotated) RestoreGraphicsState();
}

void BVPDFWriter::ClipRect(double x, double y, double width, double height) {
  FinishPending();
  // Clips keep their states on a stack of their own, apart from that of SaveGraphicsState. The
  // state is copied before q, since it is what Q brings back.
  clipStates_.Add(GetState());
  Append("q %.2f %.2f %.2f %.2f re W n\n", x, y, width, height);
}

void BVPDFWriter::EndClip() {
  FinishPending();
  AppendText("Q\n");
  // Q has dropped the colours and the alpha set inside the clip. The state must forget them as
  // well, or ApplyColor would take a colour for set that the page no longer has.
  GetState() = clipStates_.Last();
  clipStates_.RemoveLast();
}

void BVPDFWriter::SaveGraphicsState() {
  FinishPending();
  AppendText("q\n");
  states_.Add(GetState());
}

void BVPDFWriter::RestoreGraphicsState() {
  FinishPending();
  // The lowest state belongs to the page itself and must stay, so at least two are needed to
  // restore one.
  if (states_.GetCount() < 2) BVRaise(BVError::IndexError, "BVArray", 587);
  AppendText("Q\n");
  states_.RemoveLast();
}

void BVPDFWriter::Shading(const BVString& name, double x, double y, double width, double height) {
  BeginPainting(false);
  // The matrix stretches the unit square to the rectangle, so a shading is defined between 0 and 1
  // and fits each size.
  Append("q %.2f 0 0 %.2f %.2f %.2f cm ", width, height, x, y);
  AppendText(MakePDFName(name) + " sh Q\n");
}

// Graphics.

// What is taller than a page gains nothing from a new one.
void BVPDFWriter::MakeRoom(double height) {
  // With a bottom margin of 50 and the pen at 80, a height of 31 stays, thanks to the tolerance of
  // one point, and 32 starts a new page. A pen at the top edge never does.
  if (GetBottomMargin() - 1 > y_ - height && y_ < GetTopEdge()) StartNewPage(false);
}

void BVPDFWriter::BeginGraphic(double width, double height, double x, double y) {
  // A page break between q and Q would tear the pair apart. Inside a box this is allowed.
  if (states_.GetCount() > 1 && boxes_.IsEmpty()) {
    BVRaise(BVError::GeneralErr, "BVPDFWriter", 1101,
            "Please do not place q before a graphic outside of a box (it may cause a page break)");
  }
  FinishPending();
  // Comes before FindY, because a new page moves the pen from which the place is found.
  if (y == kBelowPen) MakeRoom(height);
  x = FindX(x, width);
  y = FindY(y, height);
  isGraphicOpen_ = true;
  isPageEmpty_ = false;
  graphic_ = {x, x + width, y + height, y};
  AppendText("% BeginGraphic\n");
  SaveGraphicsState();
  // The lower left corner of the graphic is now the origin, and all coordinates count from there
  // until EndGraphic.
  Append("1 0 0 1 %.2f %.2f cm\n", x, y);
  bounds_.Union(PDFRect(x, y, width, height));
}

void BVPDFWriter::EndGraphic(i32 mode) {
  // Waiting lines are in the coordinates of the graphic, so they must be written before its matrix
  // is taken back. A Move without a line is dropped below for the same reason.
  StrokePendingPath();
  RestoreGraphicsState();
  path_ = BVString();
  AppendText("% EndGraphic\n");
  isGraphicOpen_ = false;
  // The pen takes whole points: a right edge of 145.22 gives 145, and 145.5 gives 146.
  if (mode == kBeside) x_ = static_cast<i32>(graphic_.right + 0.5);
  if (mode != kNextLine) return;
  y_ = static_cast<i32>(graphic_.bottom + 0.5);
  LineFeed();
}

// Images.

// Images that are the same become one; a file read once serves again.
i32 BVPDFWriter::FindImage(const BVFileSpec& file, const BVPixMap* image,
                           const BVString& colorSpace) {
  const i32 encoding = GetIntOption("ImageEncoding", "0");
  for (i32 i = 0; i < images_.GetCount(); ++i) {
    const ImageEntry& entry = images_.GetAt(i);
    // The same picture in another encoding or colour space is another entry, as it is stored
    // differently.
    if (entry.encoding != encoding || entry.colorSpace != colorSpace) continue;
    // Pictures in memory are compared by their object and not by their pixels; files are compared
    // by their names.
    if (image ? entry.image == image : entry.file == file) return i;
  }
  return -1;
}

i32 BVPDFWriter::RegisterImage(const BVFileSpec& file, const BVPtr<BVPixMap>& image,
                               const BVString& colorSpace) {
  // The index becomes part of the name "Image%d" in PlaceImage, so entries must keep their places.
  images_.Add({file, image, colorSpace, GetIntOption("ImageEncoding", "0")});
  return images_.GetCount() - 1;
}

void BVPDFWriter::AddImage(const BVFileSpec& file, double width, double height, double x, double y,
                           const BVString& colorSpace, bool registerOnly) {
  i32 index = FindImage(file, nullptr, colorSpace);
  if (index < 0 || IsOptionTrue("AllowDuplicateImages")) {
    // When duplicates are allowed, a file that is already known gets a second entry but shares the
    // pixels that were read before.
    BVPtr<BVPixMap> image = index < 0 ? NewPixMapForFile(file) : images_.GetAt(index).image;
    if (!image) BVRaise(BVError::UndefProc, "BVPDFWriter", 34, file.GetPath().CStr());
    if (index < 0) image->Read(file);
    index = RegisterImage(file, image, colorSpace);
  }
  if (!registerOnly) PlaceImage(index, width, height, x, y);
}

void BVPDFWriter::Image(const BVFileSpec& file, double width, double height, double x, double y,
                        const BVString& colorSpace) {
  AddImage(file, width, height, x, y, colorSpace, false);
}

void BVPDFWriter::PixMapImage(BVPixMap* image, double width, double height, double x, double y,
                              const BVString& colorSpace) {
  // The caller keeps its own reference. The entry holds the picture from here on.
  const BVPtr<BVPixMap> held(image, false);
  i32 index = FindImage(BVFileSpec(), held.Get(), colorSpace);
  if (index < 0 || IsOptionTrue("AllowDuplicateImages")) {
    index = RegisterImage(BVFileSpec(), held, colorSpace);
  }
  PlaceImage(index, width, height, x, y);
}

// Without a size a pixel is as large as a point.
void BVPDFWriter::PlaceImage(i32 index, double width, double height, double x, double y) {
  // A size of -1 is not given and follows from the other one by the proportions of the picture: 40
  // by 20 pixels at a width of 80 get a height of 20 * 80 / 40 = 40.
  if (width == -1 || height == -1) {
    const BVPixMap& image = *images_.GetAt(index).image;
    const double pixelWidth = image.GetWidth(), pixelHeight = image.GetHeight();
    if (width == -1 && height == -1) {
      width = pixelWidth;
      height = pixelHeight;
    } else if (width == -1) {
      width = pixelWidth * height / pixelHeight;
    } else {
      height = pixelHeight * width / pixelWidth;
    }
  }
  PlaceXObject(BVString::Format("Image%d", index), width, height, x, y);
}

void BVPDFWriter::PlaceXObject(const BVString& name, double width, double height, double x,
                               double y) {
  FinishPending();
  double bottom = y;
  // In a graphic y is the lower edge, measured from its origin, and -1 stands for 0. On the page y
  // is the upper edge, and -1 stands for the pen.
  if (isGraphicOpen_) {
    if (x == -1) x = 0;
    if (y == -1) bottom = 0;
  } else {
    if (y == -1) {
      MakeRoom(height);
      // Read after MakeRoom, which may have moved the pen to a new page.
      y = y_;
    }
    if (x == -1) x = (GetRightEdge() - GetLeftMargin() - width) / 2 + GetLeftMargin();
    bottom = y - height;
  }
  ApplyAlpha();
  // Images fill the unit square in PDF, so the matrix gives them their size and place.
  Append(" q %.2f 0 0 %.2f %.2f %.2f cm ", width, height, x, bottom);
  AppendText(MakePDFName(name) + " Do\nQ\n");
  isPageEmpty_ = false;
  // In a graphic EndGraphic moves the pen, and BeginGraphic has already counted the area.
  if (isGraphicOpen_) return;
  bounds_.Union(PDFRect(x, bottom, width, height));
  y_ = static_cast<i32>(y_ - height + 0.5);
  LineFeed();
}
