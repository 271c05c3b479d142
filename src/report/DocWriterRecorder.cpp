/*
 * Turns calls on a writer into names with text arguments, and such entries back into calls. An
 * override hands its values to Record, which formats them with ToArgument and passes the entry to
 * RecordCall, which adds it to calls_. Replay goes the other way: it finds the name in kOperations
 * and runs the lambda there, which converts the texts back. The name an override records therefore
 * has to match its row in that table. Saving and loading work on the same list, in the text form
 * through ToPart and ReadPart, which have to stay each other's inverse.
 */
#include "report/DocWriterRecorder.h"

#include <algorithm>
#include <iterator>

#include "base/io/NewFile.h"
#include "base/settings/GlobalSettings.h"
#include "report/TextWriter.h"

namespace {

BVString ToArgument(const BVString& text) {
  return text;
}
// Rounding happens here, while recording, so every replay and saved file sees the same value:
// 20.126 becomes "20.13" and -1 becomes "-1.00".
BVString ToArgument(double number) {
  return BVString::Format("%.2f", number);
}
BVString ToArgument(i32 number) {
  return BVString().FromInt(number);
}
// A plain char pointer would land here, since C++ prefers its built-in conversion to bool over one
// through a class. Texts therefore have to arrive as BVString.
BVString ToArgument(bool value) {
  return value ? "1" : "0";
}

// The arguments of a call on their way back to numbers.
class Arguments {
 public:
  // Keeps only a pointer into the call, so the call has to outlive this object.
  explicit Arguments(const BVDocWriterCall& call) : texts_(call.arguments) {}

  // The index is not checked and has to stay below kMaxArguments. An argument that was not given
  // reads as an empty text.
  const BVString& Text(i32 i) const { return texts_[i]; }
  double Number(i32 i) const { return texts_[i].ToDouble(); }
  i32 Int(i32 i) const { return texts_[i].ToInt(); }

 private:
  const BVString* texts_;
};

// The lambdas capture nothing, which lets them convert to plain function pointers and the table be
// constexpr.
struct Operation {
  const char* name;
  void (*replay)(BVDocWriter& to, const Arguments& a);
};

// The indexes in each lambda follow the order in which the override of that name passes its values
// to Record. The names also stand in saved recordings, so renaming a row makes older files fail in
// Replay.
constexpr Operation kOperations[] = {
    {"Option", [](BVDocWriter& to, const Arguments& a) { to.SetOption(a.Text(0), a.Text(1)); }},
    {"SaveState", [](BVDocWriter& to, const Arguments&) { to.SaveState(); }},
    {"RestoreState", [](BVDocWriter& to, const Arguments&) { to.RestoreState(); }},
    {"Begin", [](BVDocWriter& to, const Arguments&) { to.Begin(); }},
    {"End", [](BVDocWriter& to, const Arguments&) { to.End(); }},
    {"Text", [](BVDocWriter& to, const Arguments& a) { to.Text(a.Text(0)); }},
    {"BeginTable", [](BVDocWriter& to, const Arguments& a) { to.BeginTable(a.Int(0)); }},
    {"BeginTableCell", [](BVDocWriter& to, const Arguments&) { to.BeginTableCell(); }},
    {"EndTableCell", [](BVDocWriter& to, const Arguments&) { to.EndTableCell(); }},
    {"EndTable", [](BVDocWriter& to, const Arguments&) { to.EndTable(); }},
    {"NewPage", [](BVDocWriter& to, const Arguments& a) { to.NewPage(a.Int(0)); }},
    {"BeginGraphic",
     [](BVDocWriter& to, const Arguments& a) {
       to.BeginGraphic(a.Number(0), a.Number(1), a.Number(2), a.Number(3));
     }},
    {"FillRect",
     [](BVDocWriter& to, const Arguments& a) {
       to.FillRect(a.Number(0), a.Number(1), a.Number(2), a.Number(3));
     }},
    {"DrawRect",
     [](BVDocWriter& to, const Arguments& a) {
       to.DrawRect(a.Number(0), a.Number(1), a.Number(2), a.Number(3));
     }},
    {"DrawCircle",
     [](BVDocWriter& to, const Arguments& a) {
       to.DrawCircle(a.Number(0), a.Number(1), a.Number(2));
     }},
    {"FillCircle",
     [](BVDocWriter& to, const Arguments& a) {
       to.FillCircle(a.Number(0), a.Number(1), a.Number(2));
     }},
    {"DrawText",
     [](BVDocWriter& to, const Arguments& a) { to.DrawText(a.Text(0), a.Number(1), a.Number(2)); }},
    {"Move", [](BVDocWriter& to, const Arguments& a) { to.Move(a.Number(0), a.Number(1)); }},
    {"Line", [](BVDocWriter& to, const Arguments& a) { to.Line(a.Number(0), a.Number(1)); }},
    {"EndGraphic", [](BVDocWriter& to, const Arguments& a) { to.EndGraphic(a.Int(0)); }},
    {"Image",
     [](BVDocWriter& to, const Arguments& a) {
       // The recording holds the path and not the picture, so the path still has to lead to the
       // image at the time of the replay.
       to.Image(BVFileSpec(a.Text(0)), a.Number(1), a.Number(2), a.Number(3), a.Number(4),
                a.Text(5));
     }},
    {"ShortenPath",
     [](BVDocWriter& to, const Arguments& a) { to.ShortenPath(a.Text(0), a.Number(1)); }},
    {"NewLine",
     [](BVDocWriter& to, const Arguments& a) { to.NewLine(a.Int(0), a.Text(1).ToBool()); }},
    {"Label", [](BVDocWriter& to, const Arguments& a) { to.Label(a.Text(0), a.Text(1)); }},
    {"Link", [](BVDocWriter& to, const Arguments& a) { to.Link(a.Text(0), a.Text(1)); }},
    {"Cmd", [](BVDocWriter& to, const Arguments& a) { to.Cmd(a.Text(0), a.Text(1)); }},
};

// Answers nullptr for an unknown name. Replay raises an error on that, while EndsText takes it as
// a sign that the text goes on.
const Operation* FindOperation(const BVString& name) {
  for (const Operation& operation : kOperations) {
    if (name == operation.name) return &operation;
  }
  return nullptr;
}

// Empty arguments at the end are left out, as reading fills them in again: an option "Empty" with
// an empty value is written as its name alone. One before a filled argument still counts, so Link
// with an empty label keeps both.
i32 CountArguments(const BVDocWriterCall& call) {
  i32 count = BVDocWriterCall::kMaxArguments;
  while (count > 0 && call.arguments[count - 1].IsEmpty()) --count;
  return count;
}

// A part of a line. One that begins with '#' is quoted as well, or it would read as a comment.
BVString ToPart(const BVString& text) {
  // Only quotes get a backslash in front; a backslash itself stays single, so C:\folder is written
  // unchanged. That is why the reader needs EndsText.
  const BVString escaped = text.Replace("\"", "\\\"");
  // An empty text without quotes would vanish from the line, and the arguments behind it would
  // move up by one.
  const bool needsQuotes = text.IsEmpty() || text.GetAt(0) == '#' || text.FindOneOf(" \t\n\r") >= 0;
  return needsQuotes ? "\"" + escaped + "\"" : escaped;
}

bool IsBlank(char c) {
  return c == ' ' || c == '\t' || c == '\n' || c == '\r';
}

// A backslash and a quote may be a quote in a text, or the end of a text that ends in a backslash.
// Behind that end no text begins before the line ends, and a call stands on the next one.
bool EndsText(const BVString& text, i32 quote) {
  const char* const rest = text.CStr() + quote + 1;
  const char* const lineEnd = rest + std::strcspn(rest, "\r\n");
  // Another quote on this line means that the text is still open, as with the first quote of: a
  // \"quote\" here".
  if (std::find(rest, lineEnd, '"') != lineEnd) return false;
  // Skips blank lines and indentation too, so that the first word of the next line with content is
  // tested.
  const char* const next = lineEnd + std::strspn(lineEnd, " \t\r\n");
  const BVString name(next, static_cast<i32>(std::strcspn(next, " \t\r\n")));
  // After "ends with a \" comes a line that starts with DrawText, a known name, so the quote
  // closes the text. If the next line starts with "at", the quote belongs to the text.
  return name.IsEmpty() || name.GetAt(0) == '#' || FindOperation(name);
}

// The part that begins at the position, which moves behind it.
BVString ReadPart(const BVString& text, i32& position) {
  const i32 length = text.GetLength();
  const char* const c = text.CStr();
  // The caller stands on a character that is neither blank nor behind the end of the text.
  const bool isQuoted = c[position] == '"';
  const i32 start = position + isQuoted;
  i32 end = start;
  const auto isInside = [&](i32 i) {
    if (!isQuoted) return !IsBlank(c[i]);
    return c[i] != '"' || (i > start && c[i - 1] == '\\' && !EndsText(text, i));
  };
  while (end < length && isInside(end)) ++end;
  // Steps over the closing quote. If there is none, the part takes in everything up to the end of
  // the text, and the position stops there.
  position = isQuoted && end < length ? end + 1 : end;
  return text.Mid(start, end - start).Replace("\\\"", "\"");
}

BVString ReadText(const BVFileSpec& spec) {
  BVFile file(spec, BVFile::kRead);
  BVBuffer buffer;
  BVStream::Copy(&file, &buffer, 0, 65536);
  return buffer.GetString();
}

}  // namespace

// The values fill the argument array from the front and the rest stay empty; more than
// kMaxArguments would not compile. The entry goes through the virtual RecordCall, so a subclass
// can step in for every recorded call.
template <class... Arguments>
void BVDocWriterRecorder::Record(const char* name, const Arguments&... arguments) {
  RecordCall({name, {ToArgument(arguments)...}});
}

// Options and states are applied to the recorder itself as well as recorded, so GetOption gives
// the current value while the recording is still being made.
void BVDocWriterRecorder::SetOption(const BVString& name, const BVString& value) {
  BVDocWriter::SetOption(name, value);
  Record("Option", name, value);
}

void BVDocWriterRecorder::SaveState() {
  BVDocWriter::SaveState();
  Record("SaveState");
}

void BVDocWriterRecorder::RestoreState() {
  BVDocWriter::RestoreState();
  Record("RestoreState");
}

void BVDocWriterRecorder::Begin() {
  Record("Begin");
}

void BVDocWriterRecorder::End() {
  Record("End");
}

void BVDocWriterRecorder::Text(const BVString& text) {
  Record("Text", text);
}

void BVDocWriterRecorder::BeginTable(i32 columns) {
  Record("BeginTable", columns);
}

void BVDocWriterRecorder::BeginTableCell() {
  Record("BeginTableCell");
}

void BVDocWriterRecorder::EndTableCell() {
  Record("EndTableCell");
}

void BVDocWriterRecorder::EndTable() {
  Record("EndTable");
}

void BVDocWriterRecorder::NewPage(i32 space) {
  Record("NewPage", space);
}

// Markers such as kCenter and kBelowPen are stored as plain numbers, without working out a
// position. They reach the target as they were given.
void BVDocWriterRecorder::BeginGraphic(double width, double height, double x, double y) {
  Record("BeginGraphic", width, height, x, y);
}

void BVDocWriterRecorder::EndGraphic(i32 mode) {
  Record("EndGraphic", mode);
}

void BVDocWriterRecorder::FillRect(double x, double y, double width, double height) {
  Record("FillRect", x, y, width, height);
}

void BVDocWriterRecorder::DrawRect(double x, double y, double width, double height) {
  Record("DrawRect", x, y, width, height);
}

void BVDocWriterRecorder::DrawCircle(double x, double y, double radius) {
  Record("DrawCircle", x, y, radius);
}

void BVDocWriterRecorder::FillCircle(double x, double y, double radius) {
  Record("FillCircle", x, y, radius);
}

void BVDocWriterRecorder::DrawText(const BVString& text, double x, double y) {
  Record("DrawText", text, x, y);
}

void BVDocWriterRecorder::Move(double x, double y) {
  Record("Move", x, y);
}

void BVDocWriterRecorder::Line(double x, double y) {
  Record("Line", x, y);
}

// Fills all six argument slots. One more parameter here needs a larger kMaxArguments, which also
// moves the limit in ReadCallText.
void BVDocWriterRecorder::Image(const BVFileSpec& file, double width, double height, double x,
                                double y, const BVString& colorSpace) {
  Record("Image", file.GetPath(), width, height, x, y, colorSpace);
}

void BVDocWriterRecorder::ShortenPath(const BVString& path, double width) {
  Record("ShortenPath", path, width);
}

void BVDocWriterRecorder::NewLine(i32 count, bool fitPage) {
  Record("NewLine", count, fitPage);
}

void BVDocWriterRecorder::Label(const BVString& name, const BVString& title) {
  Record("Label", name, title);
}

void BVDocWriterRecorder::Link(const BVString& label, const BVString& text) {
  Record("Link", label, text);
}

void BVDocWriterRecorder::Cmd(const BVString& kind, const BVString& data) {
  Record("Cmd", kind, data);
}

void BVDocWriterRecorder::ClearOutput() {
  BVDocWriter::ClearOutput();
  calls_.RemoveAll();
}

// True for an empty recording. Begin and End are not in the list, so a recording of a whole
// document answers false even if it holds nothing but text.
bool BVDocWriterRecorder::HasOnlyText() const {
  constexpr const char* kTextCalls[] = {"Option",  "SaveState",   "RestoreState", "Text",
                                        "NewLine", "ShortenPath", "Label",        "Link"};
  return std::all_of(calls_.begin(), calls_.end(), [&](const BVDocWriterCall& call) {
    return std::any_of(std::begin(kTextCalls), std::end(kTextCalls),
                       [&](const char* name) { return call.name == name; });
  });
}

void BVDocWriterRecorder::Replay(BVDocWriter* target) {
  if (!target) BVRaise(BVError::ArgErr, "BVDocWriter", 1872);
  // Replayed into itself, a recording of three calls ends up with six. Looping over calls_
  // directly would walk a list that grows with each step.
  const BVArray<BVDocWriterCall> calls = calls_;  // the target may be this recorder
  for (const BVDocWriterCall& call : calls) {
    const Operation* operation = FindOperation(call.name);
    if (!operation) BVRaise(BVError::UnexpectedErr, "BVDocWriter", 1931, call.name.CStr());
    operation->replay(*target, Arguments(call));
  }
}

void BVDocWriterRecorder::WriteToFile(const BVFileSpec& file) {
  u32 kind = file.GetFileKind();
  if (kind == BVFileSpec::kText &&
      BVGlobalSettings::GetBool("DocWriterRecorderText", false, true)) {
    return SaveRecording(file, kTextForm);
  }
  // Only these two kinds go to CreateDocWriter, which raises an error for some others. Here any
  // remaining kind gets plain text.
  const bool hasWriter = kind == BVFileSpec::kPDF || kind == BVFileSpec::kHTML;
  const BVPtr<BVDocWriter> writer = hasWriter ? CreateDocWriter(kind) : BVNew<BVTextWriter>();
  Replay(writer.Get());
  writer->WriteToFile(file);
}

// Files.

BVString BVDocWriterRecorder::ToCallText() const {
  BVString text;
  for (const BVDocWriterCall& call : calls_) {
    text += ToPart(call.name);
    for (i32 i = 0, count = CountArguments(call); i < count; ++i) {
      text += " ";
      text += ToPart(call.arguments[i]);
    }
    text += "\r\n";
  }
  return text;
}

// Adds to calls_ without clearing it. Names are not checked here, so an unknown one shows up only
// in Replay.
void BVDocWriterRecorder::ReadCallText(const BVString& text) {
  BVDocWriterCall call;
  i32 part = 0;
  // The loop also visits the position behind the last character, so that a call on a last line
  // without a line break is stored.
  for (i32 position = 0, length = text.GetLength(); position <= length;) {
    const char c = text.CStr()[position];
    if (c == '\n' || c == '\r' || position == length) {
      // Blank lines, comment lines and the second half of "\r\n" arrive here with no part read and
      // add nothing.
      if (part > 0) calls_.Add(call);
      call = BVDocWriterCall();
      part = 0;
      ++position;
    } else if (IsBlank(c)) {
      ++position;
    } else if (c == '#') {
      // Stops on the line break and not behind it, so that the branch above still stores a call
      // that stands before the comment.
      const i32 end = text.FindChar('\n', position);
      position = end < 0 ? length : end;
    } else {
      const BVString value = ReadPart(text, position);
      // Part 0 is the name and parts 1 to 6 are the arguments. An eighth part has number 7 and is
      // refused before it could be written past the array.
      if (part > BVDocWriterCall::kMaxArguments) BVRaise(BVError::IndexError, "BVArray", 587);
      (part == 0 ? call.name : call.arguments[part - 1]) = value;
      ++part;
    }
  }
}

// A format other than the two known ones writes nothing.
void BVDocWriterRecorder::SaveRecording(const BVFileSpec& spec, i32 format) {
  if (format == kTextForm) {
    BVNewFile file(spec);
    BVStream::WriteString(&file, ToCallText());
    file.Complete();
  } else if (format == kDataBaseForm) {
    BVDataBase recording;
    for (i32 i = 0; i < GetCallCount(); ++i) {
      const BVDocWriterCall& call = calls_.GetAt(i);
      const BVString key = BVString().FromInt(i);
      // Each call becomes one entry with its index as key and its name as value. Text "Hello" as
      // first call gives "0" = "Text", with "1" = "Hello" in the sub database.
      BVDataBase entry;
      entry.SetString(key, call.name);
      for (i32 a = 0; a < BVDocWriterCall::kMaxArguments; ++a) {
        if (call.arguments[a].IsEmpty()) continue;
        entry.GetSubDataBase(key, true)->SetString(BVString().FromInt(a + 1), call.arguments[a]);
      }
      recording.Merge(&entry, true);  // without looking for the key
    }
    recording.Save(spec);
  }
}

// The old calls are gone before the file is read, so they are lost even if loading fails. An
// unknown format leaves the list empty and answers 0.
i32 BVDocWriterRecorder::LoadRecording(const BVFileSpec& file, i32 format) {
  calls_.RemoveAll();
  if (format == kTextForm) {
    ReadCallText(ReadText(file));
  } else if (format == kDataBaseForm) {
    BVDataBase recording;
    recording.Load(file);
    // Calls are taken by their position and the keys are not looked at, so the order of the
    // entries is the order of the replay.
    for (i32 i = 0; i < recording.GetCount(); ++i) {
      BVDocWriterCall call{recording.GetValueAt(i), {}};
      if (const BVDataBase* arguments = recording.GetSubDataBaseAt(i)) {
        for (i32 a = 0; a < BVDocWriterCall::kMaxArguments; ++a) {
          call.arguments[a] = arguments->GetString(BVString().FromInt(a + 1));
        }
      }
      calls_.Add(call);
    }
  }
  return GetCallCount();
}
