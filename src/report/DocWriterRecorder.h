// A writer that writes nothing: it keeps the calls it receives and repeats them on another writer,
// as often as wanted. That is how a table cell gets styled content, and how one report goes to
// several files. Recordings can be saved and loaded, as a BVDataBase or as text with one call on a
// line: its name and arguments, quoted where they hold blanks.
//
// Coordinates keep two decimals. What only the PDF writer does, images in memory included, is not
// recorded.
#pragma once

#include "report/DocWriter.h"

// A call as it is stored: the name of the operation, and its arguments as texts.
struct BVDocWriterCall {
  using BVRelocatable = BVDocWriterCall;
  static constexpr i32 kMaxArguments = 6;

  BVString name;
  BVString arguments[kMaxArguments];
};

class BVDocWriterRecorder : public BVDocWriter {
 public:
  BV_CLASS_NAME(BVDocWriterRecorder, BVDocWriter)

  enum Format : i32 { kDataBaseForm = 0, kTextForm = 1 };

  // Through the writer for the file's kind: PDF, HTML, or else text. A text file gets the recording
  // itself when the global setting "DocWriterRecorderText" is true.
  void WriteToFile(const BVFileSpec& file) override;
  void ClearOutput() override;  // the recording too

  void SetOption(const BVString& name, const BVString& value) override;
  void SaveState() override;
  void RestoreState() override;
  void Begin() override;
  void End() override;
  void Text(const BVString& text) override;
  void BeginTable(i32 columns) override;
  void BeginTableCell() override;
  void EndTableCell() override;
  void EndTable() override;
  void NewPage(i32 space = -1) override;
  void BeginGraphic(double width, double height, double x = kCenter, double y = kBelowPen) override;
  void EndGraphic(i32 mode = kNextLine) override;
  void FillRect(double x, double y, double width, double height) override;
  void DrawRect(double x, double y, double width, double height) override;
  void DrawCircle(double x, double y, double radius) override;
  void FillCircle(double x, double y, double radius) override;
  void DrawText(const BVString& text, double x, double y) override;
  void Move(double x, double y) override;
  void Line(double x, double y) override;
  void Image(const BVFileSpec& file, double width = -1, double height = -1, double x = -1,
             double y = -1, const BVString& colorSpace = BVString()) override;
  void ShortenPath(const BVString& path, double width) override;
  void NewLine(i32 count = 1, bool fitPage = false) override;
  void Label(const BVString& name, const BVString& title) override;
  void Link(const BVString& label, const BVString& text) override;
  void Cmd(const BVString& kind, const BVString& data) override;

  // No target is error 3, a call of an unknown name error 2; the calls before it are done by then.
  virtual void Replay(BVDocWriter* target);
  virtual void SaveRecording(const BVFileSpec& file, i32 format);
  virtual i32 LoadRecording(const BVFileSpec& file, i32 format);  // answers the number of calls
  virtual void RecordCall(const BVDocWriterCall& call) { calls_.Add(call); }
  virtual BVDocWriterCall GetCall(i32 index) { return calls_.GetAt(index); }
  i32 GetCallCount() const { return calls_.GetCount(); }
  bool HasOnlyText() const;  // and options; nothing that has a place of its own

 private:
  template <class... Arguments>
  void Record(const char* name, const Arguments&... arguments);
  BVString ToCallText() const;
  void ReadCallText(const BVString& text);

  BVArray<BVDocWriterCall> calls_;
};
