/*
 * Writes comparison tables, colour cells and tone value tables from small made-up data and judges
 * the finished documents. MakeChart, MakeSummary and MakeToneValues supply the input; PDF and XML
 * pass through Finish into the test folder, where tools such as pdftotext and xmllint read them
 * back, while HTML is searched in memory. AskXML reads out.xml, so a test has to finish its writer
 * under that name first.
 */
#include "report/ReportTools.h"

#include <cmath>

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "color/space/Colors.h"
#include "report/HTMLWriter.h"
#include "report/Judges_test.h"
#include "report/PDFWriter.h"
#include "report/XMLWriter.h"

namespace {

struct Patch {
  double device[4];
  double lab[3];
};
// The tint of 5 lies below the 10 % at which GetCellColor asks its model, and the one of 50 is
// what the XML test expects among the midtones.
constexpr Patch kPatches[] = {
    {{0, 0, 0, 0}, {95, 0, 0}},        {{100, 0, 0, 0}, {55, -37, -50}},
    {{0, 100, 0, 0}, {48, 74, -3}},    {{0, 0, 100, 0}, {89, -5, 93}},
    {{5, 0, 0, 0}, {93, -2, -3}},      {{50, 0, 0, 0}, {75, -18, -25}},
    {{100, 100, 0, 0}, {24, 22, -46}}, {{50, 40, 40, 0}, {60, 0, 1}},
    {{100, 100, 100, 0}, {23, 0, 0}},  {{0, 0, 0, 100}, {16, 0, 0}},
    {{10, 0, 0, 0}, {91, -4, -6}},
};

BVColorChart MakeChart() {
  constexpr i32 kCount = sizeof kPatches / sizeof *kPatches;
  BVMatrix device(4, kCount, kColorCMYK), lab(3, kCount, kColorLab);
  for (i32 i = 0; i < kCount; ++i) {
    device.SetColumn(i, BVVector(4, kColorCMYK, kPatches[i].device));
    lab.SetColumn(i, BVVector(3, kColorLab, kPatches[i].lab));
  }
  BVColorChart chart(device, lab);
  chart.SetSampleInfo(BVChartInfo::kSampleID, 1, "Patch&1");
  return chart;
}

BVFilterSummaryColors MakeSummary(const BVColorChart& chart) {
  BVMatrix other = chart.GetData(kColorLab);
  // Lowers L by 1, 2 and 3 in turn, so that the two sets differ, and by unequal amounts.
  for (i32 i = 0; i < other.GetCols(); ++i) other.At(0, i) -= 1 + i % 3;
  BVFilterSummaryColors summary;
  summary.SetMeasurementSets({other, chart.GetData(kColorLab)});
  return summary;
}

BVArray<ToneValueDataSet> MakeToneValues(i32 count) {
  ToneValueDataSet series;
  series.name = "Press 1";
  BVVector values(count), increases(count);
  // Even steps from 0 to 100, with an increase of 0 at both ends and 12.5 at 50. The division
  // needs at least two values.
  for (i32 i = 0; i < count; ++i) {
    values[i] = 100.0 * i / (count - 1);
    increases[i] = values[i] * (100 - values[i]) / 200;
  }
  series.channels.Add({"Cyan", values, BVVector::Of(1.45)});
  series.curves.SetChannel(0, values, increases);
  return {series, series};
}

class ReportTools : public TestFolder {
 protected:
  std::string Finish(BVDocWriter& writer, const char* name) {
    const std::string path = folder + name;
    writer.End();
    writer.WriteToFile(BVFileSpec(path.c_str()));
    return path;
  }
  std::string AskXML(const char* question) {
    // The shell sees the question in single quotes, so strings within it need double ones. The
    // answer keeps its line end, which the expected values therefore have too.
    return RunJudge("xmllint --xpath '" + std::string(question) + "' '" + folder + "out.xml'");
  }

  const BVColorChart chart = MakeChart();
};

TEST_F(ReportTools, ComparisonForPeople) {
  BVPDFWriter writer;
  writer.SetOption("Font", "sans-serif");
  writer.Begin();
  BVFilterSummaryColors summary = MakeSummary(chart);
  // Without the footnote flag the path is not written, so the reference.txt sought below can come
  // only from the second table.
  WriteColorComparisonTable(writer, chart, kDeltaE2000, summary, "/a/b.txt", 0);
  writer.NewPage();
  WriteColorComparisonTable(writer, chart, kDeltaE2000, summary, "/measured/reference.txt",
                            kWithFootnote);
  writer.NewPage();
  WriteColorComparisonStatistics(writer, chart, kDeltaE2000, summary, kInOneBlock);
  const std::string path = Finish(writer, "out.pdf");
  ExpectValidPDF(path);
  ExpectNoWordsOverlap(path, 50);
  const std::string text = RunJudge("pdftotext -layout '" + path + "' -");
  for (const char* part :
       {"Patch&1", "Near Neutral", "100 / 0 / 0 / 0", "DeltaE-2000", "reference.txt"}) {
    EXPECT_NE(text.find(part), std::string::npos) << part;
  }
}

TEST_F(ReportTools, ToneValuesForPeople) {
  BVPDFWriter writer;
  writer.Begin();
  const BVVector cyan(4, kColorCMYK, 100), black(4, kColorCMYK, 0, 0, 0, 100);
  EXPECT_TRUE(WriteChannelTVITable(writer, MakeToneValues(28), cyan, 0, true));
  // Solid black takes the branch with white figures, and 11 values stay within one block.
  EXPECT_TRUE(WriteChannelTVITable(writer, MakeToneValues(11), black, 0, false));
  EXPECT_FALSE(WriteChannelTVITable(writer, MakeToneValues(2), cyan, 0, false));
  EXPECT_ERROR(7, WriteChannelTVITable(writer, MakeToneValues(11), cyan, 1, false));
  EXPECT_ERROR(7, WriteChannelTVITable(writer, BVArray<ToneValueDataSet>(), cyan, 0, false));
  const std::string path = Finish(writer, "out.pdf");
  ExpectNoWordsOverlap(path, 50);
}

TEST_F(ReportTools, ToneValuesInBlocks) {
  // The counts include paper and solid: 16 values leave 14 tints, one more than a block holds, and
  // 15 leave just 13.
  for (const auto& [count, tables] : {std::pair{28, 2}, {16, 2}, {15, 1}, {3, 1}}) {
    BVHTMLWriter writer;
    WriteChannelTVITable(writer, MakeToneValues(count), BVVector(4, kColorCMYK, 100), 0, false);
    i32 found = 0;
    // Starts at -1 so that the first search begins at 0.
    for (i32 at = -1; (at = writer.GetOutputText().Find("<table", at + 1)) >= 0;) ++found;
    EXPECT_EQ(found, tables) << count;
  }
}

TEST_F(ReportTools, EverythingInXML) {
  BVXMLWriter writer;
  writer.SetOption("Style.XML", "Extended");
  writer.Begin();
  BVFilterSummaryColors summary = MakeSummary(chart);
  WriteColorComparisonTable(writer, chart, kDeltaE76, summary, "", kWithFootnote);
  WriteColorComparisonStatistics(writer, chart, kDeltaE2000, summary, 0);
  WriteChannelTVITable(writer, MakeToneValues(28), BVVector(4, kColorCMYK, 100), 0, false);
  Finish(writer, "out.xml");
  EXPECT_EQ(AskXML("count(//ColorComparison)"), "2\n");
  EXPECT_EQ(AskXML("string(//ColorComparison[2]/@deltamethod)"), "DeltaE-2000\n");
  EXPECT_EQ(AskXML("string(//ColorComparison[1]/Midtone/CMYKColorSpace/Cyan)"), "50.00\n");
  EXPECT_EQ(AskXML("count(//FullPrimary[Patch=\"Patch&1\"]/dE[@sigma])"), "2\n");
  EXPECT_EQ(AskXML("string(//ColorComparison[2]/FullCMYSecondary/L)"), "24.00\n");
  // A tone value left as a fraction would stay below 1 and fail here.
  EXPECT_GT(std::atof(AskXML("string(//Midtone/DotPct)").c_str()), 20);
  // Each tint has one entry that holds the increases of both series, so 28 values give 26 entries
  // with 2 each.
  EXPECT_EQ(AskXML("count(//TVITable/TVIEntry)"), "26\n");
  EXPECT_EQ(AskXML("count(//TVIEntry[1]/ToneValueIncrease)"), "2\n");
  EXPECT_EQ(AskXML("string(//TVITable/@solid_density)"), "1.45\n");
}

TEST_F(ReportTools, ManyInksInXML) {
  BVXMLWriter writer;
  writer.SetOption("Style.XML", "Extended");
  writer.Begin();
  writer.BeginTable(1);
  const BVVector color(6, BVColors::GetNColorType(6), 10, 20, 30, 40);
  // Two names for six channels: the six elements must appear all the same, with the attribute on
  // the first two.
  WriteColorValueCell(writer, {"Cyan", "Gold"}, color, BVVector());
  writer.EndTable();
  Finish(writer, "out.xml");
  EXPECT_EQ(AskXML("count(//MCColorSpace[@type]/*)"), "6\n");
  EXPECT_EQ(AskXML("string(//MCColorSpace/*[@channel=\"Gold\"])"), "20.00\n");
}

}  // namespace
