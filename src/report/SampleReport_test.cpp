/*
 * Writes one sample report and checks what the PDF, HTML, text and XML writers make of it.
 * WriteSampleReport leads a writer from Begin to End and has DrawCurves add the drawing; the
 * fixture picks the writer by file kind and saves the result. Outside tools or a small reader of
 * tags then judge the file, and one test compares the direct way with that through a recorder.
 */
#include "report/SampleReport_test.h"

#include <set>
#include <vector>

#include "base/io/FileSpec.h"
#include "base/platform/Platform_test.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"
#include "report/DocWriterRecorder.h"
#include "report/Judges_test.h"

void DrawCurves(BVDocWriter& writer, const BVVectorLinearization& curves, double size) {
  constexpr i32 kSteps = 50;
  constexpr double kAxis = 24;
  writer.BeginGraphic(size + kAxis, size + kAxis, BVDocWriter::kLeft);
  const BVDocWriterStateGuard state(&writer);
  writer.SetOption("TextSize", "8");
  writer.SetOption("Font", "sans-serif");
  for (i32 percent = 0; percent <= 100; percent += 25) {
    // The grid starts at 24 from the left and the bottom, which leaves room for the labels. With a
    // size of 200, 25 % lies at 74.
    const double place = kAxis + size * percent / 100;
    writer.SetOption("Color", "RGB 200 200 200");
    writer.SetOption("LineWidth", "0.5");
    writer.Move(kAxis, place);
    writer.Line(kAxis + size, place);
    writer.Move(place, kAxis);
    writer.Line(place, kAxis + size);
    writer.SetOption("Color", "RGB 0 0 0");
    const BVString label = BVString().FromInt(percent);
    // The last label would reach past the graphic if centred, because its line is the right edge.
    writer.SetOption("Align", percent == 100 ? "Right" : "Center");
    writer.DrawText(label, place, kAxis - 10);
    writer.SetOption("Align", "Right");
    writer.DrawText(label, kAxis - 4, place - 3);
  }
  writer.SetOption("LineWidth", "1.5");
  for (i32 channel = 0; channel < curves.GetChannelCount(); ++channel) {
    writer.SetColorOption("Color", BVColors::GetChannelDisplayColor(kColorCMYK, channel));
    // Runs to 50 inclusive, so that 51 points take the curve right up to 1. The first just moves
    // the pen.
    for (i32 i = 0; i <= kSteps; ++i) {
      const double in = static_cast<double>(i) / kSteps;
      const double x = kAxis + size * in, y = kAxis + size * curves.GetCurve(channel).Apply(in);
      i == 0 ? writer.Move(x, y) : writer.Line(x, y);
    }
  }
  writer.EndGraphic();
}

void WriteSampleReport(BVDocWriter& writer, i32 rows) {
  writer.SetOption("Title", kSampleText);
  writer.SetOption("PDF.Bookmarks", "1");
  writer.SetOption("HTML.UseSVG", "1");
  writer.SetOption("DefaultSerif", "Helvetica");
  writer.SetOption("Font", "serif");
  writer.Begin();
  writer.Title(kSampleText);
  writer.Heading("Linearisation", true, true);
  writer.Text(
      "The curves bring the tone values of the press to those of the standard. A paragraph like "
      "this one is longer than a line, so that it has to be broken where a word ends. ");
  writer.Link("Measurements", "The measurements follow below.");
  writer.NewLine(2);
  BVVectorLinearization curves(4);
  // Gammas from 1.1 to 1.55 keep the four curves apart.
  for (i32 i = 0; i < 4; ++i) curves.GetCurve(i).SetGamma(1.1 + 0.15 * i);
  DrawCurves(writer, curves, 200);

  writer.Heading("Measurements", true);
  writer.SetOption("CellWidths", "40 160 75 75 75 70");
  writer.SetOption("CellAlign", "Right Left Right Right Right Center");
  writer.SetOption("PDF.CellLeftMargin", "4 4 4 4 4 4");
  writer.SetOption("PDF.CellRightMargin", "4 4 4 4 4 4");
  writer.BeginTable(6);
  writer.SetOption("Bold", "1");
  writer.SetOption("TableCellColor", "RGB 225 230 240");
  for (const char* name : {"No.", "Patch", "L", "a", "b", "Colour"}) writer.TextCell(name);
  writer.SetOption("TableCellColor", "");
  writer.SetOption("Bold", "0");
  writer.SetOption("TableCellColorOdd", "RGB 246 246 246");
  for (i32 i = 0; i < rows; ++i) {
    // The products come before the remainder: index 11 has 77 % 75 = 2 and thus L 22. L stays
    // within 20 to 94, a and b within -60 to 59.
    const BVVector lab(3, kColorLab, 20 + i * 7 % 75, i * 31 % 120 - 60, i * 17 % 120 - 60);
    writer.TextCell(BVString().FromInt(i + 1));
    // Indexes 7, 17 and so on need more than one line; the others carry characters that some
    // formats must escape or encode.
    writer.TextCell(i % 10 == 7
                        ? "A name that is so long that it takes more than one line"
                        : BVString::Format("Gr\xC3\xBCn (%d %%) \\ <%c>", i % 101, 'A' + i % 26));
    for (i32 c = 0; c < 3; ++c) writer.TextCell(BVString::Format("%.2f", lab[c]));
    writer.ColorTextCell(BVColors::GetColorName(lab), BVVector(), lab);
  }
  writer.EndTable();
  writer.Text("End of the report.");
  writer.End();
}

namespace {

// The PDF test looks for the row of index 88, so there must be at least 89.
constexpr i32 kRows = 100;

class SampleReport : public TestFolder {
 protected:
  // The path of the report in a file of that kind; by way of a recorder, if that is asked for.
  std::string Write(u32 kind, bool recorded = false) {
    BVFileSpec file((folder + "report").c_str());
    file.SetFileKind(kind);
    // The recorder is not told the kind here; it first meets it in the file given to WriteToFile.
    const BVPtr<BVDocWriter> writer =
        recorded ? BVNew<BVDocWriterRecorder>() : CreateDocWriter(kind);
    WriteSampleReport(*writer, kRows);
    writer->WriteToFile(file);
    return file.GetPath().CStr();
  }
};

TEST_F(SampleReport, PDF) {
  const std::string path = Write(BVFileSpec::kPDF);
  ExpectValidPDF(path);
  ExpectPaintablePDF(path);
  const std::string text = RunJudge("pdftotext -layout '" + path + "' -");
  EXPECT_NE(text.find(kSampleText), std::string::npos);
  EXPECT_NE(text.find("Gr\xC3\xBCn (88 %) \\ <K>"), std::string::npos);
  EXPECT_NE(text.find("End of the report."), std::string::npos);
  ExpectNoWordsOverlap(path, 50);
}

// Every element that needs an end has one, in the right order.
TEST_F(SampleReport, HTML) {
  Write(BVFileSpec::kHTML);
  const std::string html = Text("report.html");
  // The literal is split because d is a hexadecimal digit and would be drawn into the escape
  // before it.
  EXPECT_NE(html.find("\xC5\x81\xC3\xB3"
                      "d\xC5\xBA, 5 \xE2\x82\xAC &amp; &lt;b&gt;</"),
            std::string::npos);
  const std::set<std::string> kEmpty = {"meta", "br", "hr", "img", "col"};
  std::vector<std::string> open;
  for (size_t start = 0; (start = html.find('<', start)) != std::string::npos; ++start) {
    const size_t end = html.find('>', start);
    ASSERT_NE(end, std::string::npos);
    const bool isEnd = html[start + 1] == '/';
    const size_t first = start + 1 + isEnd;
    const std::string name = html.substr(first, html.find_first_of(" >/", first) - first);
    // An end must name the element opened last. Elements that never have an end, and those closed
    // by a slash in their own tag, are not put on the stack.
    if (isEnd) {
      ASSERT_FALSE(open.empty());
      ASSERT_EQ(open.back(), name) << "at " << start;
      open.pop_back();
    } else if (!kEmpty.count(name) && html[end - 1] != '/') {
      open.push_back(name);
    }
  }
  EXPECT_TRUE(open.empty());
}

TEST_F(SampleReport, XML) {
  const std::string path = Write(BVFileSpec::kXML);
  EXPECT_EQ(RunJudge("xmllint --noout '" + path + "' 2>&1"), "");
  // One entry more than the rows, for the line of headings; so entry 2 is the first colour.
  EXPECT_EQ(RunJudge("xmllint --xpath 'count(//Entry)' '" + path + "'"),
            std::to_string(kRows + 1) + "\n");
  EXPECT_EQ(RunJudge("xmllint --xpath 'string(//Entry[2]/@val)' '" + path + "'"),
            "Gr\xC3\xBCn (0 %) \\ <A>\n");
}

TEST_F(SampleReport, TheSameByWayOfARecorder) {
  for (const u32 kind : {BVFileSpec::kHTML, BVFileSpec::kText}) {
    const std::string direct = Write(kind);
    // The expected text is read before the second Write, which overwrites the same file.
    const std::string name = direct.substr(folder.size()), expected = Text(name);
    Write(kind, true);
    // A plain comparison keeps a failure from printing two whole documents.
    EXPECT_TRUE(Text(name) == expected);
  }
}

}  // namespace
