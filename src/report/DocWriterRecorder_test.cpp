/*
 * Checks that a recording gives back the calls it was made from, after a replay, after saving and
 * loading in both forms, and when its text was written by hand. RecordEverything drives any writer
 * through one fixed series of calls, and DescribeCalls flattens a recorder into a text, so two
 * recordings can be compared as strings.
 */
#include "report/DocWriterRecorder.h"

#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "report/TextWriter.h"

namespace {

// Prints all six argument slots, empty ones too, so a value that moved to another slot shows up: a
// call without arguments reads "Begin||||||".
BVString DescribeCalls(BVDocWriterRecorder& recorder) {
  BVString text;
  for (i32 i = 0; i < recorder.GetCallCount(); ++i) {
    const BVDocWriterCall call = recorder.GetCall(i);
    text += call.name;
    for (const BVString& argument : call.arguments) text += "|" + argument;
    text += "\n";
  }
  return text;
}

void RecordEverything(BVDocWriter& writer) {
  writer.SetOption("Title", "A \"quoted\" title");
  writer.SetOption("Empty", "");
  writer.Begin();
  writer.Title("#1");
  writer.Heading("Part 1", true, true);
  writer.StyledText("say \"hi\"", "Bold", "1");
  writer.Text("two\nlines, C:\\folder");
  writer.Text("");
  // This text and the next end in a backslash, which lands right before the closing quote in the
  // file. Both depend on the following line starting with a known call name.
  writer.Text("ends with a \\");
  writer.DrawText("C:\\my folder\\", 1, 2);
  // The opposite case: an escaped quote at the end of a line, where the next line starts with "at"
  // and the text has to go on.
  writer.Text("a \"quote\"\nat the end of a line");
  writer.NewLine(3, true);
  writer.ShortenPath("a/b c/d", 100);
  writer.Link("", "no target");
  writer.BeginTable(2);
  writer.TextCell("\"");
  writer.ColorTextCell("\xC3\xA9", BVVector(), BVVector());
  writer.EndTable();
  writer.BeginGraphic(100, 50, -1, -4);
  writer.DrawRect(10, 20.126, 30, 40);
  writer.FillRect(1, 2, 3, 4);
  writer.DrawCircle(1, 2, 3);
  writer.FillCircle(1, 2, 3);
  writer.Move(0, 0);
  writer.Line(5, -5);
  writer.DrawText("x y", 1, 2);
  writer.EndGraphic(2);
  writer.Image(BVFileSpec("a b.png"), 10, -1, 0, 0, "");
  writer.NewPage(-1);
  writer.End();
}

TEST(DocWriterRecorder, RepeatsEveryCall) {
  BVDocWriterRecorder first, second;
  RecordEverything(first);
  const BVString calls = DescribeCalls(first);
  EXPECT_GE(calls.Find("DrawRect|10.00|20.13|30.00|40.00|"), 0);
  first.Replay(&second);
  EXPECT_EQ(DescribeCalls(second), calls);
  EXPECT_EQ(second.GetOption("Title"), "A \"quoted\" title");

  // The same calls made directly and through the recorder have to give the same text output.
  BVTextWriter direct, replayed;
  RecordEverything(direct);
  first.Replay(&replayed);
  EXPECT_EQ(replayed.GetOutputText(), direct.GetOutputText());

  EXPECT_ERROR(3, first.Replay(nullptr));
  // RecordCall accepts any name. The error comes only when the replay reaches this last entry.
  first.RecordCall({"Unknown", {}});
  EXPECT_ERROR(2, first.Replay(&second));
}

TEST(DocWriterRecorder, SavedAndLoaded) {
  BVDocWriterRecorder recorder;
  RecordEverything(recorder);
  for (const i32 format : {BVDocWriterRecorder::kDataBaseForm, BVDocWriterRecorder::kTextForm}) {
    const BVFileSpec file = BVFileSpec::MakeTemporary("recording", BVFileSpec::kText);
    BVFileRemover remover;
    remover.Add(file);
    recorder.SaveRecording(file, format);
    BVDocWriterRecorder loaded;
    EXPECT_EQ(loaded.LoadRecording(file, format), recorder.GetCallCount());
    EXPECT_EQ(DescribeCalls(loaded), DescribeCalls(recorder));
  }
}

TEST(DocWriterRecorder, TextWrittenByHand) {
  const BVFileSpec spec = BVFileSpec::MakeTemporary("recording", BVFileSpec::kText);
  BVFileRemover remover;
  remover.Add(spec);
  const auto load = [&](const char* text) {
    BVFile file(spec, BVFile::kWrite);
    file.PutText(text);
    file.Close();
    BVDocWriterRecorder recorder;
    recorder.LoadRecording(spec, BVDocWriterRecorder::kTextForm);
    return DescribeCalls(recorder);
  };
  // Covers an indented call, both kinds of line break, a tab between parts and a comment behind
  // arguments.
  EXPECT_EQ(load("# a comment\n\n  Begin\r\nOption\tBold 1 # bold\nText \"Hello world\""),
            "Begin||||||\nOption|Bold|1||||\nText|Hello world|||||\n");
  // The name and six arguments fit; the seventh raises the error.
  EXPECT_ERROR(7, load("a 1 2 3 4 5 6 7"));
}

}  // namespace
