// Reports, charts and drawings as a PDF document. Text flows from line to line between the margins
// and from page to page; tables keep their rows whole; boxes keep text to a part of the page, and
// blocks hold what must stay together. Coordinates are points from the lower left corner of the
// page, inside a graphic from that of the graphic.
//
// Begin starts the one document that a writer makes, End builds it: until then the output holds
// what draws the current page, afterwards the file. Options are read when something is written;
// docs/reports.md lists them. Colours may also be those of a colour space that was added here.
//
// Errors of its own: 42 where a page would have to break between SaveGraphicsState and its end, 9
// for unknown fonts and colour spaces, 7 for an end without a beginning.
#pragma once

#include <unordered_map>
#include <vector>

#include "base/core/Dictionary.h"
#include "base/io/FileSpec.h"
#include "pdf/object/Geometry.h"
#include "report/DocWriter.h"

class BVFontMetric;
class BVICCProfile;
class BVInkColorSpace;
class PDFDoc;
class PDFDocTool;
class PDFObj;

class BVPDFWriter : public BVDocWriter {
 public:
  BV_CLASS_NAME(BVPDFWriter, BVDocWriter)

  BVPDFWriter();
  ~BVPDFWriter() override;

  void Begin() override;
  void End() override;
  void SetOption(const BVString& name, const BVString& value) override;
  // "PageAreaWidth" and "PageAreaHeight" answer the size of the area that text keeps to.
  BVString GetOption(BVTextRef name, const BVString& defaultValue = BVString()) override;
  void RestoreState() override;
  // "Separator" draws a rule, "Comment" and "PDFWrite" put text between the operators of the page.
  void Cmd(const BVString& kind, const BVString& data) override;

  void Text(const BVString& text) override;
  void NewPage(i32 space = -1) override;
  void NewLine(i32 count = 1, bool fitPage = false) override;
  void ShortenPath(const BVString& path, double width) override;
  void Label(const BVString& name, const BVString& title) override;
  void Link(const BVString& label, const BVString& text) override;

  void BeginTable(i32 columns) override;
  void BeginTableCell() override;
  void EndTableCell() override;
  void EndTable() override;
  void ObjectCell(BVDocWriterRecorder* content, bool adopt = false) override;

  void BeginGraphic(double width, double height, double x = kCenter, double y = kBelowPen) override;
  void EndGraphic(i32 mode = kNextLine) override;
  void DrawRect(double x, double y, double width, double height) override;
  void FillRect(double x, double y, double width, double height) override;
  void DrawCircle(double x, double y, double radius) override;
  void FillCircle(double x, double y, double radius) override;
  void Move(double x, double y) override;
  void Line(double x, double y) override;
  void DrawText(const BVString& text, double x, double y) override;
  void ClipRect(double x, double y, double width, double height) override;
  void EndClip() override;
  void Image(const BVFileSpec& file, double width = -1, double height = -1, double x = -1,
             double y = -1, const BVString& colorSpace = BVString()) override;
  void PixMapImage(BVPixMap* image, double width = -1, double height = -1, double x = -1,
                   double y = -1, const BVString& colorSpace = BVString()) override;

  double GetX() override { return x_; }
  double GetY() override { return y_; }
  void SetX(double x) override;
  void SetY(double y) override;
  void PushPosition() override;
  void PopPosition() override;
  void BeginBox(double width, double height, double x, double y) override;
  void EndBox(i32 mode) override;
  void BeginLayer(const BVString& name) override;
  void EndLayer(const BVString& name = BVString()) override;
  void BeginForm(const BVString& name = BVString()) override;
  void EndForm() override;
  void PlaceForm(const BVString& name) override;

  // With `registerOnly` the image becomes a resource that is not placed yet.
  virtual void AddImage(const BVFileSpec& file, double width, double height, double x, double y,
                        const BVString& colorSpace, bool registerOnly);
  // Paint a resource. Images, outside of a graphic, hang from y and move the pen below them.
  virtual void Shading(const BVString& name, double x, double y, double width, double height);
  virtual void PlaceXObject(const BVString& name, double width, double height, double x, double y);
  virtual void SaveGraphicsState();
  virtual void RestoreGraphicsState();

  // The area that text keeps to: the innermost box, or the page without its margins.
  double GetLeftMargin();
  double GetRightEdge();
  double GetTopEdge();
  double GetBottomMargin();

  // "sans-serif" and "mono" become the fonts of our reports, where the host has them.
  void UseHouseFonts();
  // In points, with the font that is set.
  double GetTextWidth(const BVString& text);
  double GetTextHeight(const BVString& text);

  // Colour spaces that colours and images may name. The definition is a PDF object, or "ICC:" and
  // the path of a profile; the family "RGB" or "CMYK" says how their values are scaled.
  void AddColorSpace(const BVString& name, const BVString& definition,
                     const BVString& family = BVString());
  void AddProfileColorSpace(const BVString& name, BVICCProfile* profile,
                            const BVString& family = BVString());
  // The option "SpotColor.NAME" tells the colour of an ink.
  void AddDeviceNColorSpace(const BVString& name, const BVInkColorSpace& inks);
  // Answers the name of the colour space for these inks, which look like this.
  BVString FindInkColorSpace(const BVArray<BVString>& inks, const BVArray<BVVector>& colors);
  // An object in PDF syntax that pages may use, such as a shading.
  void AddResource(const BVString& category, const BVString& name, const BVString& object);

  // Whether nothing but what a callback has drawn stands on the page.
  bool IsPageEmpty() const { return isPageEmpty_; }
  // What holds all graphics, images and text of the current page so far.
  const PDFRect& GetGraphicsBounds() const { return bounds_; }

 private:
  struct Area {
    double left, right, top, bottom;
  };
  // What the operators of the page have set, so that nothing is set twice.
  struct GraphicsState {
    using BVRelocatable = GraphicsState;
    BVString stroke, fill, alpha, font;
  };
  struct ColorSpace {
    using BVRelocatable = ColorSpace;
    BVString definition, family;
    BVPtr<BVICCProfile> profile;
  };
  struct ImageEntry {
    using BVRelocatable = ImageEntry;
    BVFileSpec file;  // of an image in memory without a name
    BVPtr<BVPixMap> image;
    BVString colorSpace;
    i32 encoding;
  };
  struct Destination {
    using BVRelocatable = Destination;
    BVString title;
    i32 page = 0;  // from 0
    double x = 0, y = 0;
  };
  struct LinkArea {
    using BVRelocatable = LinkArea;
    BVString target;
    i32 page;
    Area area;
  };
  // The operator of the colour used last.
  struct ColorMemo {
    BVString color, space, text;
  };
  // What a block being written puts aside, and what it becomes.
  struct Form {
    using BVRelocatable = Form;
    BVString name, blendingColorSpace;
    bool isBuilding = true;
    double width = 0, height = 0;
    double boxHeight = 0;  // with what stands above the pen in the first line
    BVArray<u8> content;
    BVDictionary<Destination> destinations;
    BVArray<LinkArea> links;
    BVArray<u8> outerContent;
    BVArray<GraphicsState> outerStates;
    PDFRect outerBounds;
    bool isOuterPageEmpty = true;
    double outerX = 0, outerY = 0;
  };
  // Text of a cell with the options of its time.
  struct CellText {
    using BVRelocatable = CellText;
    BVString text, link;
    Options options;
  };
  struct Cell {
    using BVRelocatable = Cell;
    BVString color;
    Options options;  // of its beginning
    BVArray<CellText> texts;
    BVPtr<BVDocWriterRecorder> content;  // in place of texts, or null
    i32 firstLine = 0;                   // that does not stand on an earlier page
    bool isFinished = false;
  };
  // The lines of a cell that stand on this page, while it is laid out.
  struct CellLines {
    i32 first = 0, current = 0;
    i32 end = -1;       // the first one that has no room; -1 when all have
    double bottom = 0;  // 0 for a cell that stays whole
    BVArray<double> indents;
  };
  // What a row that is taken back leaves behind.
  struct RowStart {
    i32 outputSize = 0, linkCount = 0;
    GraphicsState state;
    PDFRect bounds;
    double top = 0;
  };
  struct TableHeading {
    BVArray<Cell> cells;
    double height = 0;
  };
  struct Table {
    bool isOpen = false;  // text goes to its cells
    i32 columns = 0, row = 0;
    double left = 0, top = 0, bottom = 0;  // of the next row, but for `left`
    BVArray<i32> widths;
    BVArray<Cell> cells;   // of the current row
    TableHeading heading;  // the first row, where each page repeats it
    RowStart start;
  };

  // Text (PDFWriter_text.cpp)
  BVString GetFontName(bool isBold);
  const BVFontMetric& GetFont();
  double GetTextSize() { return GetNumber("TextSize", "10"); }
  double GetLineStep();
  void OpenText();
  void CloseText();
  void SelectFont(const BVString& name);
  // The code of a character that the font lacks, but we can draw; -1 for all others.
  i32 FindDrawnCode(const BVFontMetric& font, u16 character);
  // Writes characters where the text stands and answers their width.
  double WriteRun(const BVFontMetric& font, const u16* text, i32 count);
  void WriteSimpleRun(const BVFontMetric& font, const u16* text, i32 count);
  void WriteUnicodeRun(const BVFontMetric& font, const u16* text, i32 count);
  void WriteDrawnRun(const BVFontMetric& font, const u16* text, i32 count);
  void WriteTextAt(const BVString& text, double x, double y);
  void PlaceLine(const BVFontMetric& font, const u16* text, i32 count);
  i32 FindLineEnd(const BVFontMetric& font, const u16* text, i32 count, double room);
  void Underline(double width);
  void AddLinkArea(double width);
  void LineFeed();
  bool CanBreakPage();
  void StartNewPage(bool asked);  // `asked` by the producer

  // Tables (PDFWriter_tables.cpp)
  void AddCell(BVPtr<BVDocWriterRecorder> content);
  void AddCellText(const BVString& text);
  void FinishRow();
  void TakeBack(const RowStart& start);
  void GoOnWithTable();  // on a new page
  i32 GetCellBand();     // the height of one line in a row
  bool LayoutRow(bool isDivided);
  double LayoutCell(i32 column, double x, double top, i32 band, bool isDivided);
  bool IsLineElsewhere() const;
  BVArray<double> FindIndents(const Cell& cell, bool isCentered);
  void CloseTable();
  BVString DrawCellFrames(double top, double bottom);
  BVString FitLines(const BVString& text);

  // Graphics (PDFWriter_graphics.cpp)
  void Append(const char* format, ...) BV_PRINTF(2, 3);
  BVString GetColorOperator(bool stroke, const BVString& color, const BVString& defaultSpace);
  void ApplyColor(bool stroke);
  void ApplyAlpha();
  void StrokePendingPath();
  void FinishPending();
  void BeginPainting(bool stroke);
  void AppendCircle(double x, double y, double radius, const char* paint);
  i32 FindImage(const BVFileSpec& file, const BVPixMap* image, const BVString& colorSpace);
  i32 RegisterImage(const BVFileSpec& file, const BVPtr<BVPixMap>& image,
                    const BVString& colorSpace);
  void PlaceImage(i32 index, double width, double height, double x, double y);
  void MakeRoom(double height);  // on a new page, if need be
  double FindX(double place, double width);
  double FindY(double place, double height);

  // The document (PDFWriter_document.cpp)
  PDFObj MakeColorSpace(PDFDoc* doc, const ColorSpace& space);
  void AddResources(PDFDocTool& tool);
  void AddPages(PDFDocTool& tool);
  void AddNavigation(PDFDocTool& tool);
  void AddLayers(PDFDocTool& tool);

  // A4, in points.
  static constexpr char kPageWidth[] = "595.22";
  static constexpr char kPageHeight[] = "842";

  double GetNumber(BVTextRef name, const BVString& defaultValue) {
    return GetOption(name, defaultValue).ToDouble();
  }
  GraphicsState& GetState() { return states_.Last(); }
  Form* GetOpenForm();
  BVArray<LinkArea>& GetOpenLinks();  // of the block that is being written, or of the document
  void PlaceBlock(const Form& form);
  i32 GetPageIndex() const { return pages_.GetCount(); }
  void ResetPage();

  double x_ = 0, y_ = 0;  // the pen, on the baseline of the text to come
  bool isTextOpen_ = false;
  double lineX_ = 0;       // where the line of the open text began
  double lineSize_ = 0;    // of its largest text
  bool isInCell_ = false;  // where words that are too long are cut
  CellLines cellLines_;
  BVString fontName_;  // of the font looked up last
  BVFontMetric* font_ = nullptr;
  BVString linkTarget_;  // while a link is being written
  BVArray<double> positions_;

  BVArray<BVArray<u8>> pages_;  // finished ones
  bool isPageEmpty_ = true;
  bool hasPageBegunByItself_ = false;  // the text before it was too long
  bool isInCallback_ = false;
  PDFRect bounds_;

  BVArray<GraphicsState> states_;      // the last one holds now
  ColorMemo colorMemos_[2];            // to fill and to stroke with
  BVArray<GraphicsState> clipStates_;  // to go back to when a clip ends
  BVString path_;                      // lines that are still to be drawn
  bool hasLine_ = false;
  double pathX_ = 0, pathY_ = 0;
  bool isGraphicOpen_ = false;
  Area graphic_ = {};

  BVArray<Area> boxes_;
  Area lastBox_ = {};
  bool hasBoxEnded_ = false;
  BVArray<Form> forms_;
  Table table_;

  // What the document gets in the end.
  BVArray<BVString> fonts_;
  std::unordered_map<const BVFontMetric*, std::unordered_map<i32, u16>> written_;
  std::unordered_map<const BVFontMetric*, std::vector<u16>> drawn_;  // characters in place of "?"
  BVArray<ImageEntry> images_;
  BVDictionary<ColorSpace> colorSpaces_;
  BVDataBase resources_;
  BVArray<BVString> openLayers_;
  BVDictionary<BVString> layers_;
  BVDictionary<Destination> destinations_;
  BVArray<LinkArea> links_;
};
