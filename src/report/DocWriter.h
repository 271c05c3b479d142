// The one interface through which reports and other documents are written. A producer begins a
// document, sets options, writes text, tables and simple graphics, ends it and takes the bytes or a
// file; each back end does with that what its format allows, and drops what it has no form for. A
// writer serves one thread at a time.
//
// Options are texts with a name, read when something is written. SaveState and RestoreState bracket
// changes to them. A name with "PDF.", "HTML.", "Text." or "XML." in front concerns that back end
// alone; "Style.NAME.OPTION" defines an option of a style. Colours are texts such as "CMYK 0 0 0
// 50" or "255 0 0", which is RGB.
#pragma once

#include "base/settings/DataBase.h"
#include "math/linear/Vector.h"

class BVDocWriter;
class BVDocWriterRecorder;
class BVFileSpec;
class BVPixMap;

// Is told by the PDF writer where pages begin and end, to draw headers and footers. Pages count
// from 1.
class BVDocWriterCallback {
 public:
  virtual ~BVDocWriterCallback() = default;
  virtual void OnBeginPage(BVDocWriter* writer, i32 page) {}
  virtual void OnEndPage(BVDocWriter* writer, i32 page) {}
};

class BVDocWriter : public BVObject {
 public:
  BV_CLASS_NAME(BVDocWriter, BVObject)

  // Places for graphics and boxes, in lieu of a coordinate: x,
  static constexpr double kCenter = -1, kLeft = -2, kRight = -3, kAtPenX = -4;
  // y, where the first one takes a new page when there is no room,
  static constexpr double kBelowPen = -4, kBottom = -5, kTop = -6, kAtPenY = -8;
  // and for boxes alone: x beside the last one or in a new row, and the height below the pen.
  static constexpr double kFlow = -9, kRestOfArea = -7;
  // Where EndGraphic and EndBox leave the pen. Only boxes know kBelow.
  enum Continue : i32 { kStay = 0, kBeside = 1, kNextLine = 2, kBelow = 3 };

  BVDocWriter();
  BVDocWriter(const BVDocWriter&) = delete;
  BVDocWriter& operator=(const BVDocWriter&) = delete;
  ~BVDocWriter() override;

  // The document.

  virtual void Begin() = 0;
  virtual void End() = 0;
  virtual BVArray<u8> GetText();
  BVString GetOutputText() const;
  // A text file gets Latin-1 and line breaks of CR LF, every other one the bytes as they are.
  virtual void WriteToFile(const BVFileSpec& file);
  virtual void SetCallback(BVDocWriterCallback* callback) { callback_ = callback; }  // lent
  // What only some back ends know: "Separator", "HTMLCode", "Comment", "PDFWrite".
  virtual void Cmd(const BVString& kind, const BVString& data) {}

  // Options.

  virtual void SetOption(const BVString& name, const BVString& value);
  virtual BVString GetOption(BVTextRef name, const BVString& defaultValue = BVString());
  // One of the words of an option; the default when there is no such word.
  virtual BVString GetOptionToken(BVTextRef name, i32 index, const BVString& defaultValue);
  virtual BVVector GetColorOption(BVTextRef name, const BVVector& defaultValue);
  virtual void SetColorOption(const BVString& name, const BVVector& color);
  virtual void SetStyleValue(const BVString& style, const BVString& name, const BVString& value);
  virtual void ApplyStyle(const BVString& style);
  virtual void SaveState();
  virtual void RestoreState();

  // Text. "\n" breaks the line.

  virtual void Text(const BVString& text) = 0;
  // With one to three options that hold for this text alone; "Style" applies a style.
  virtual void StyledText(const BVString& text, const BVString& name1, const BVString& value1,
                          const BVString& name2 = BVString(), const BVString& value2 = BVString(),
                          const BVString& name3 = BVString(), const BVString& value3 = BVString());
  virtual void Title(const BVString& text);
  virtual void Heading(const BVString& text, bool label = false, bool separator = false,
                       bool newLine = true);
  // With `fitPage` no more lines than the page has room for.
  virtual void NewLine(i32 count = 1, bool fitPage = false);
  virtual void ShortenPath(const BVString& path, double width);  // "..." for the middle folders
  virtual void Label(const BVString& name, const BVString& title);
  virtual void Link(const BVString& label, const BVString& text);
  // A new page, with a `space` other than -1 only when less than that is left.
  virtual void NewPage(i32 space = -1) = 0;

  // Tables: cells fill the rows from left to right.

  virtual void BeginTable(i32 columns) = 0;
  virtual void BeginTableCell() = 0;
  virtual void EndTableCell() = 0;
  virtual void EndTable() = 0;
  virtual void TextCell(const BVString& text);
  virtual void NamedTextCell(const BVString& text, const BVString& name);  // as XML names it
  // Without a text colour black or white, whichever can be read; both may be empty.
  virtual void ColorTextCell(const BVString& text, const BVVector& textColor,
                             const BVVector& cellColor);
  // A cell with what was recorded. With `adopt` the caller's reference passes over.
  virtual void ObjectCell(BVDocWriterRecorder* content, bool adopt = false);

  // Graphics: points, y growing upward, inside a frame from its lower left corner.

  virtual void BeginGraphic(double width, double height, double x = kCenter, double y = kBelowPen) {
  }
  virtual void EndGraphic(i32 mode = kNextLine) {}
  virtual void DrawRect(double x, double y, double width, double height) {}
  virtual void FillRect(double x, double y, double width, double height) {}
  virtual void DrawCircle(double x, double y, double radius) {}
  virtual void FillCircle(double x, double y, double radius) {}
  virtual void Move(double x, double y) {}
  virtual void Line(double x, double y) {}
  virtual void DrawText(const BVString& text, double x, double y) {}
  virtual void ClipRect(double x, double y, double width, double height) {}
  virtual void EndClip() {}
  // Colours are option texts of one type; a count below 2 draws the first colour.
  virtual void FillGradient(i32 steps, const BVString& color1, const BVString& color2, double x,
                            double y, double width, double height);
  // Colours 1 and 2 are those of the lower corners, 3 and 4 of the upper ones.
  virtual void FillGradient2D(i32 columns, i32 rows, const BVString& color1, const BVString& color2,
                              const BVString& color3, const BVString& color4, double x, double y,
                              double width, double height);
  // A width or height of -1 follows from the other one. The colour space is for PDF.
  virtual void Image(const BVFileSpec& file, double width = -1, double height = -1, double x = -1,
                     double y = -1, const BVString& colorSpace = BVString()) {}
  virtual void PixMapImage(BVPixMap* image, double width = -1, double height = -1, double x = -1,
                           double y = -1, const BVString& colorSpace = BVString()) {}

  // The page, for PDF alone: the pen, areas that text keeps to, layers that viewers can hide, and
  // content that is placed once or often.

  virtual double GetX() { return 0; }
  virtual double GetY() { return 0; }
  virtual void SetX(double x) {}
  virtual void SetY(double y) {}
  virtual void PushPosition() {}
  virtual void PopPosition() {}
  virtual void BeginBox(double width, double height, double x, double y) {}
  virtual void EndBox(i32 mode) {}
  virtual void BeginLayer(const BVString& name) {}
  virtual void EndLayer(const BVString& name = BVString()) {}
  virtual void BeginForm(const BVString& name = BVString()) {}
  virtual void EndForm() {}
  virtual void PlaceForm(const BVString& name) {}

  // The bytes written so far.

  virtual void AppendOutput(const BVArray<u8>& bytes);
  virtual void AppendOutputString(const BVString& text);
  virtual void InsertOutput(i32 position, const BVString& text);
  virtual void ClearOutput();

 protected:
  const BVArray<u8>& GetOutput() const { return output_; }
  void AppendText(BVTextRef text);  // AppendOutputString without a string
  void CutOutput(i32 size) { output_.SetSize(size); }
  BVDocWriterCallback* GetCallback() const { return callback_; }
  // All options as they stand, to write something later as if it were now.
  using Options = BVArray<BVPtr<BVDataBase>>;
  const Options& GetOptions() const { return layers_; }
  void SetOptions(const Options& options) { layers_ = options; }
  bool IsOptionTrue(BVTextRef name, const BVString& defaultValue = BVString());
  i32 GetIntOption(BVTextRef name, const BVString& defaultValue);

 private:
  BVArray<u8> output_;
  Options layers_;  // the last one is asked first
  BVDataBase styles_;
  BVDocWriterCallback* callback_ = nullptr;
};

// Keeps the options of a writer, which may be null, from one place to the end of the scope.
class BVDocWriterStateGuard {
 public:
  explicit BVDocWriterStateGuard(BVDocWriter* writer, bool adopt = false) : writer_(writer, adopt) {
    if (writer) writer->SaveState();
  }
  BVDocWriterStateGuard(const BVDocWriterStateGuard&) = delete;
  BVDocWriterStateGuard& operator=(const BVDocWriterStateGuard&) = delete;
  ~BVDocWriterStateGuard();

 private:
  BVPtr<BVDocWriter> writer_;
};

// The writer for a kind of file (BVFileSpec::Kind): text, PDF, HTML or XML. Others are error 42.
BVPtr<BVDocWriter> CreateDocWriter(u32 fileKind);

// One entry for a list of XML attributes, as the option "XML.AttList" takes them.
BVString MakeAttribute(const BVString& name, const BVString& value);
BVString MakeAttribute(const BVString& name, double value, const char* format);
