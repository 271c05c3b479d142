/*
 * Checks what the writers share: options in layers, styles, colours, gradients, the output buffer,
 * the encoding of text files and the choice of a writer for a kind of file. The tests mostly run
 * on the text and HTML writers and compare options or output text. GradientWriter makes gradients
 * visible as text by printing each rectangle it is asked to fill.
 */
#include "report/DocWriter.h"

#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "base/settings/GlobalSettings.h"
#include "color/space/Colors.h"
#include "report/DocWriterRecorder.h"
#include "report/HTMLWriter.h"
#include "report/TextWriter.h"

namespace {

// Keeps the rectangles and their colours.
class GradientWriter : public BVTextWriter {
 public:
  // Prints the colour option in force at the time of the call, which shows that the gradient sets
  // the colour before it fills.
  void FillRect(double x, double y, double width, double height) override {
    AppendText(GetOption("Color") + BVString::Format(": %g %g %g %g\n", x, y, width, height));
  }
};

TEST(DocWriter, OptionsInLayers) {
  BVHTMLWriter writer;
  EXPECT_EQ(writer.GetOption("TextSize", "7"), "7");
  // A restore without a saved state raises nothing, and options can still be set after it.
  writer.RestoreState();
  writer.SetOption("TextSize", "10");
  writer.SaveState();
  writer.SetOption("TextSize", "12");
  writer.SetOption("CellWidths", "100 200");
  EXPECT_EQ(writer.GetOption("TextSize"), "12");
  // Tokens count from 0, so index 1 of "100 200" is "200". An index behind the last token gives
  // the default, a negative one an empty text.
  EXPECT_EQ(writer.GetOptionToken("CellWidths", 1, "50"), "200");
  EXPECT_EQ(writer.GetOptionToken("CellWidths", 2, "50"), "50");
  EXPECT_EQ(writer.GetOptionToken("CellWidths", -1, "50"), "");
  writer.RestoreState();
  // The restore brings back the value from before the save and drops CellWidths, which was set
  // only in the inner layer.
  EXPECT_EQ(writer.GetOption("TextSize"), "10");
  EXPECT_EQ(writer.GetOption("CellWidths", "none"), "none");
}

TEST(DocWriter, OptionsForOneBackEndAndStyles) {
  BVHTMLWriter html;
  BVTextWriter text;
  for (BVDocWriter* writer : {static_cast<BVDocWriter*>(&html), static_cast<BVDocWriter*>(&text)}) {
    // The prefix limits the option to the HTML writer, where it is found without the prefix; the
    // text writer answers with an empty text.
    writer->SetOption("html.td_class", "wide");
    writer->SetOption("Style.Table.TextSize", "8");
    writer->ApplyStyle("Table");
    EXPECT_EQ(writer->GetOption("TextSize"), "8");
    EXPECT_EQ(writer->GetOption("Style"), "Table");
  }
  EXPECT_EQ(html.GetOption("td_class"), "wide");
  EXPECT_EQ(text.GetOption("td_class"), "");
  // The options given with the text hold for that text only, so the size from the Table style is
  // back afterwards.
  text.StyledText("small", "Style", "None", "TextSize", "4");
  EXPECT_EQ(text.GetOption("TextSize"), "8");
}

TEST(DocWriter, ColorsAsOptions) {
  BVTextWriter writer;
  const BVVector red(3, kColorRGB, 255, 0, 0), ink(4, kColorCMYK, 0, 10, 20, 100);
  EXPECT_EQ(writer.GetColorOption("Color", red), red);
  for (const BVVector& color : {ink, BVVector(1, kColorGray, 30), BVVector(6, kColorXYZ)}) {
    writer.SetColorOption("Color", color);
    EXPECT_EQ(writer.GetColorOption("Color", red).GetType(), color.GetType());
    EXPECT_EQ(writer.GetColorOption("Color", red)[0], color[0]);
  }
  // Without a type name the numbers count as RGB, and the missing third one as 0. The result
  // equals red and not the default, ink.
  writer.SetOption("Color", "255 0");
  EXPECT_EQ(writer.GetColorOption("Color", ink), red);
  // An empty colour is stored as an empty text. That counts as set, so the default "none" is not
  // used.
  writer.SetColorOption("Color", BVVector());
  EXPECT_EQ(writer.GetOption("Color", "none"), "");
}

TEST(DocWriter, Gradients) {
  GradientWriter writer;
  // Five steps over a width of 100 are 20 wide each. The colours run from the first to the last
  // inclusive, so the second step has 255 * 1 / 4 = 63.75.
  writer.FillGradient(5, "RGB 0 0 0", "RGB 255 255 255", 0, 0, 100, 10);
  BVString text = writer.GetOutputText();
  EXPECT_EQ(text.Mid(0, text.FindChar('\n')), "RGB 0.000000 0.000000 0.000000: 0 0 20 10");
  EXPECT_GE(text.Find("RGB 63.750000 63.750000 63.750000: 20 0 20 10\n"), 0);
  writer.ClearOutput();
  // A single step takes the start colour and fills the whole width.
  writer.FillGradient(1, "-5 0 0", "5 0 0", 0, 0, 100, 10);
  EXPECT_EQ(writer.GetOutputText(), "-5.000000 0.000000 0.000000: 0 0 100 10\n");
  writer.ClearOutput();
  // The first two colours lie along x at the top row of y = 0, the last two at y = 5. The cells
  // are filled column by column.
  writer.FillGradient2D(2, 2, "0", "10", "20", "30", 0, 0, 100, 10);
  EXPECT_EQ(
      writer.GetOutputText(),
      "0.000000: 0 0 50 5\n20.000000: 0 5 50 5\n10.000000: 50 0 50 5\n30.000000: 50 5 50 5\n");
  writer.FillGradient(5, BVString(), "RGB 1 1 1", 0, 0, 100, 10);
  // A colour with three numbers and one with a single number cannot be blended.
  EXPECT_ERROR(23, writer.FillGradient(5, "RGB 0 0 0", "RGB 1", 0, 0, 100, 10));
}

TEST(DocWriter, OutputIsInsertedAndShared) {
  BVTextWriter writer;
  writer.Text("ab");
  // This copy has to keep its two bytes while the writer's own text grows.
  const BVArray<u8> before = writer.GetText();
  writer.InsertOutput(0, "x");
  writer.InsertOutput(3, "y");
  // The writer's own text is the source here: "xaby" is appended to itself and gives eight bytes,
  // so position 9 below lies behind the end.
  writer.AppendOutput(writer.GetText());
  EXPECT_EQ(writer.GetOutputText(), "xabyxaby");
  EXPECT_EQ(before.GetCount(), 2);
  EXPECT_ERROR(7, writer.InsertOutput(9, "z"));
}

TEST(DocWriter, TextFilesAreLatin1IfTheyCanBe) {
  const struct {
    u32 kind;
    const char *text, *expected;
  } kCases[] = {{BVFileSpec::kText, "\xC3\xA9\nend\n", "\xE9\r\nend\r\n"},
                {BVFileSpec::kText, "\u0141\xC3\xA9\n", "\uFEFF\u0141\xC3\xA9\r\n"},
                {BVFileSpec::kHTML, "\xC3\xA9\nend\n", "\xC3\xA9\nend\n"}};
  for (const auto& [kind, text, expected] : kCases) {
    BVTextWriter writer;
    writer.Text(text);
    const BVFileSpec spec = BVFileSpec::MakeTemporary("report", kind);
    writer.WriteToFile(spec);
    BVFileRemover remover;
    remover.Add(spec);
    BVFile file(spec, BVFile::kRead);
    BVBuffer buffer;
    BVStream::Copy(&file, &buffer, 0, 100);
    EXPECT_EQ(buffer.GetString(), expected);
  }
}

// An empty text colour leaves the choice to the writer: black on the white cell, white on the dark
// blue one. The cell colour must not remain as an option afterwards.
TEST(DocWriter, TextThatCanBeReadOnItsCell) {
  const struct {
    BVVector cell;
    const char* text;
  } cases[] = {{BVVector(3, kColorRGB, 255, 255, 255), "color:#000000"},
               {BVVector(3, kColorRGB, 0, 0, 100), "color:#ffffff"}};
  for (const auto& c : cases) {
    BVHTMLWriter writer;
    writer.BeginTable(1);
    writer.ColorTextCell("x", BVVector(), c.cell);
    EXPECT_GE(writer.GetOutputText().Find(c.text), 0);
    EXPECT_EQ(writer.GetOption("TableCellColor"), "");
  }
}

TEST(DocWriter, MadeForAKindOfFile) {
  EXPECT_TRUE(BVCast<BVTextWriter>(CreateDocWriter(BVFileSpec::kText).Get()));
  BVGlobalSettings::SetString("DocWriterRecorderText", "true");
  EXPECT_TRUE(BVCast<BVDocWriterRecorder>(CreateDocWriter(BVFileSpec::kText).Get()));
  // The setting is global, so it is reset before it can change which writer later checks get.
  BVGlobalSettings::Reset();
  EXPECT_TRUE(BVCast<BVHTMLWriter>(CreateDocWriter(BVFileSpec::kHTML).Get()));
  EXPECT_ERROR(42, CreateDocWriter(BVFileSpec::kProfile));
}

}  // namespace
