/*
 * Feeds hand-made spot colours to the report and checks what it writes: plain text for exact
 * tables, HTML for cell colours, PDF for pages, ink names and logos, with outside programs such as
 * pdftotext and qpdf as judges. Items gather in the fixture and reach the report through SetItems,
 * which WriteTable calls by itself; a test that sorts or draws a chart without WriteTable has to
 * call SetItems first. A PDF is begun by BeginReport or Begin, and ended before it goes to a file.
 */
#include "report/SpotColorReport.h"

#include <cstring>

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "color/space/Colors.h"
#include "icc/tag/ICCColorTags.h"
#include "report/HTMLWriter.h"
#include "report/Judges_test.h"
#include "report/PDFWriter.h"
#include "report/TextWriter.h"
#include "spot/SpotColorsMgr.h"

namespace {

using Rule = BVSpotColorRule;

class SpotReportSections : public TestFolder {
 protected:
  // Colours are of Lab.
  BVSpotColorReportItem& Add(const char* name, u32 conversion, const char* target = "",
                             const char* device = "", const char* predicted = "") {
    // The device text goes to dstValue for a fixed colour and to optimizedDstValue for the other
    // conversions. A test that needs the other field, as colour C does below, sets it on the
    // returned item.
    BVSpotColorReportItem item;
    item.SetName(name);
    item.conversion = conversion;
    item.targetCIEColor = BVColors::ParseColor(kColorLab, target);
    item.optimizedCIEColor = BVColors::ParseColor(kColorLab, predicted);
    (conversion == Rule::kFixed ? item.dstValue : item.optimizedDstValue) = device;
    items.Add(item);
    // The stored item and not the local one, so that library, flags or deltaE2000 can still be set
    // in the same statement.
    return items.Last();
  }
  template <class Writer>
  std::string WriteTable() {
    // The items are handed over anew at each call, so a second call shows the earlier colours
    // together with those added since.
    report.SetItems(items);
    Writer writer;
    writer.Begin();
    report.WriteTableSection(writer);
    writer.End();
    // The text is copied into the result here, because the writer that owns it ends with this
    // function.
    return writer.GetOutputText().CStr();
  }
  std::string GetOrder() {
    std::string names;
    // The chart has one column for each colour, in the order that Sort left, which makes the
    // private order visible. Each name is followed by a blank, also the last.
    const BVColorChart chart = report.GetLabChart();
    for (i32 i = 0; i < chart.GetDataAt(0).GetCols(); ++i) {
      names += chart.GetSampleInfo(BVChartInfo::kSampleName, i).CStr() + std::string(" ");
    }
    return names;
  }

  BVArray<BVSpotColorReportItem> items;
  BVSpotColorReport report;
};

TEST_F(SpotReportSections, EveryKindOfConversion) {
  // Without colours there is still a heading, but no statistics, and the device column has no
  // colour space to name. Four values turn its heading into CMYK below.
  EXPECT_EQ(WriteTable<BVTextWriter>(),
            "Name  Conversion  Target Lab  Device values  Lab (profile)  dE00  dE76\n\n");
  // The two differ by 2 in b alone, hence the dE76 of 2.0; H is 40 away in the same way.
  const char kLab[] = "50 10 20", kInks[] = "0 20 30 40", kNear[] = "50 10 22";
  Add("A", Rule::kPreserved, kLab, kInks, kNear);
  Add("B", Rule::kFromLibrary, kLab, kInks, kNear).library = "House";
  // The values come from dstValue here. The target stays blank in the table, yet the difference
  // from it is given.
  Add("C", Rule::kFromAlternate, kLab, "", kNear).dstValue = "1 2 3 4";
  Add("D", Rule::kRemoved);
  // Being an output colorant outweighs the fixed conversion: the row shows no values although they
  // are set.
  Add("E", Rule::kFixed, kLab, kInks, kNear).isOutputColorant = true;
  Add("F", Rule::kFixed, kLab, kInks, kNear).library = "House";
  Add("G", Rule::kFixed, kLab, kInks, kNear).flags = Rule::kIterated;
  Add("H", Rule::kTooFarOff, kLab, kInks, "50 10 60");
  Add("I", Rule::kFromLab, kLab, kInks, kNear);
  Add("J", Rule::kThroughAlternate);
  const std::string text = WriteTable<BVTextWriter>();
  EXPECT_EQ(text,
            "Average dE00:  4.1\n"
            "Maximum dE00:  15.6 (H)\n"
            "Median:        1.2\n"
            "dE00 < 1:      0.0%\n"
            "dE00 < 2.5:    80.0%\n\n"
            "Name  Conversion       Target Lab         CMYK                "
            "Lab (profile)      dE00       dE76\n"
            "A     Preserved            -                  -              "
            "     -                  -          -    \n"
            "B     House            50.00 10.00 20.00  0.0 20.0 30.0 40.0  "
            "50.00 10.00 22.00    1.2        2.0\n"
            "C     Alternate            -              1.0 2.0 3.0 4.0     "
            "    -                1.2        2.0\n"
            "D     removed              -                  -              "
            "     -                  -          -    \n"
            "E     Output colorant      -                  -              "
            "     -                  -          -    \n"
            "F     Manual - House   50.00 10.00 20.00  0.0 20.0 30.0 40.0  "
            "50.00 10.00 22.00    1.2        2.0\n"
            "G     Iterated         50.00 10.00 20.00  0.0 20.0 30.0 40.0  "
            "    -                  -          -    \n"
            "H     Not converted    50.00 10.00 20.00  0.0 20.0 30.0 40.0  "
            "50.00 10.00 60.00   15.6       40.0\n"
            "I     Alternate        50.00 10.00 20.00  0.0 20.0 30.0 40.0  "
            "50.00 10.00 22.00    1.2        2.0\n"
            "J     Alternate            -                  -              "
            "     -                  -          -    \n\n"
            "dE not displayed for iterated colors\n");
}

// The middle of an even number of differences, and what rounds to a limit is not below it.
TEST_F(SpotReportSections, Statistics) {
  // A single difference gives no statistics at all.
  Add("One", Rule::kFromLibrary, "50 0 0", "1 2 3 4", "50 0 0");
  EXPECT_EQ(WriteTable<BVTextWriter>().find("Average"), std::string::npos);
  // The differences are 0 and about 0.97. The second is printed as 1.0, so one colour of two is
  // below 1, which gives 50.0%.
  Add("Two", Rule::kFromLibrary, "50 0 0", "1 2 3 4", "50.97 0 0");
  const std::string two = WriteTable<BVTextWriter>();
  EXPECT_NE(two.find("dE00 < 1:      50.0%"), std::string::npos) << two;
  // Two differences bring an average but no line for the median.
  EXPECT_EQ(two.find("Median"), std::string::npos);
}

TEST_F(SpotReportSections, DifferencesStandOut) {
  // White against black is a difference of 100.0 by both formulas. No limit is set yet, so the
  // black cell is that of the predicted colour.
  Add("Wrong", Rule::kFromLibrary, "100 0 0", "1 2 3 4", "0 0 0");
  EXPECT_NE(WriteTable<BVHTMLWriter>().find("bgcolor=\"#000000\""), std::string::npos);
  report.SetDEWarningLimit(2.5);
  const std::string html = WriteTable<BVHTMLWriter>();
  // The search for white letters starts at the red cell and must succeed before the number, so the
  // letters belong to the warning and not to an earlier cell.
  const size_t cell = html.find("bgcolor=\"#cc0000\"");
  ASSERT_NE(cell, std::string::npos);
  EXPECT_LT(html.find("color:#ffffff", cell), html.find("100.0", cell));
}

TEST_F(SpotReportSections, SomeLibrariesShowWholeNumbers) {
  const BVPtr<BVSpotColorsLib> library = BVNew<BVSpotColorsLib>();
  library->SetName("Rounded");
  library->GetHeader().SetString("SpotColorsLibType", "PL");
  BVSpotColorsMgr::Get()->AddLibrary(library);
  // The item knows its library by name alone, so this must match the name set above. 50.6 is shown
  // as 51, 10.2 as 10 and 20.1 as 20.
  Add("A", Rule::kFromLibrary, "50.6 10.2 20.1", "1 2 3 4", "50 10 20").library = "Rounded";
  const std::string text = WriteTable<BVTextWriter>();
  EXPECT_NE(text.find("51 10 20"), std::string::npos) << text;
  EXPECT_NE(text.find("Rounded Lab to integer"), std::string::npos);
}

TEST_F(SpotReportSections, Sorting) {
  // Differences are kept as text but must be compared as numbers: 9 comes before 10.5, though as
  // text it would come after. The Lab values are all alike and cannot decide the order.
  const char* const kNames[][2] = {{"b", ""}, {"A", ""}, {"d", "10.5"}, {"c", "9"}};
  for (const auto& [name, difference] : kNames) {
    Add(name, Rule::kFromLibrary, "50 0 0", "1 2 3 4", "50 0 0").deltaE2000 = difference;
  }
  report.SetItems(items);
  const struct {
    i32 mode;
    const char* order;
  } kCases[] = {{BVSpotColorReport::kByName, "A b c d "},
                {BVSpotColorReport::kByDifference, "c d A b "},
                {BVSpotColorReport::kAsGiven, "b A d c "}};
  for (const auto& c : kCases) {
    report.Sort(c.mode);
    EXPECT_EQ(GetOrder(), c.order);
  }
  EXPECT_ERROR(3, report.Sort(3));
}

// Many colours, on several pages: tables and patches stay on the paper, and names off each other.
TEST_F(SpotReportSections, Pages) {
  // Every ninth name, from 0 on, is a long one. Lightness runs from 20 to 99 and a from -110 to
  // 109; colour 10 has 30 and -20.
  for (i32 i = 0; i < 250; ++i) {
    const BVString lab = BVString::Format("%d %d -100", 20 + i % 80, i * 31 % 220 - 110);
    Add(BVString::Format(i % 9 ? "Tone %d C" : "A tone with a long name, %d", i).CStr(),
        Rule::kFromLibrary, lab.CStr(), "100 100 100 100", lab.CStr());
  }
  report.SetItems(items);
  BVPDFWriter writer;
  const BVFileSpec logo(TINTORA_SOURCE_DIR "/tests/data/image/real.tif");
  // This begins the document, so Begin is not called here.
  BVSpotColorReport::BeginReport(writer, "Spot Color Report", "Press 1", logo, "a.pdf");
  report.WriteTableSection(writer);
  report.WriteChart(writer);
  writer.End();
  const std::string path = folder + "report.pdf";
  writer.WriteToFile(BVFileSpec(path.c_str()));
  ExpectValidPDF(path);
  ExpectPaintablePDF(path);
  ExpectNoWordsOverlap(path, 25);
  // The last name is found once in the table and once at its patch, so neither was cut short.
  EXPECT_EQ(RunJudge("pdftotext '" + path + "' - | grep -c 'Tone 249 C'"), "2\n");

  EXPECT_NE(RunJudge("pdfinfo '" + path + "'").find("Spot Color Report"), std::string::npos);
  EXPECT_NE(RunJudge("pdfimages -list '" + path + "'").find("image"), std::string::npos);

  // A target but no device values: one such colour among 251 is enough to refuse the chart.
  Add("No values", Rule::kFromLibrary, "50 0 0");
  report.SetItems(items);
  EXPECT_ERROR(10, report.WriteChart(writer));
}

// A new page would not hold it, either.
TEST_F(SpotReportSections, LongChartsBeginBelowTheTitle) {
  for (i32 i = 0; i < 300; ++i) {
    Add(BVString::Format("Tone %d", i).CStr(), Rule::kFromLibrary, "50 0 0", "0 0 0 50", "50 0 0");
  }
  report.SetItems(items);
  BVPDFWriter writer;
  BVSpotColorReport::BeginReport(writer, "Title", "", BVFileSpec(), "");
  report.WriteChart(writer);
  writer.End();
  const std::string path = folder + "report.pdf";
  writer.WriteToFile(BVFileSpec(path.c_str()));
  // Only the first page is read. Finding the hundredth patch there shows that the chart did not
  // leave the title alone on its page.
  const std::string first = RunJudge("pdftotext -l 1 '" + path + "' -");
  EXPECT_NE(first.find("Tone 99"), std::string::npos) << first;
}

TEST_F(SpotReportSections, Logos) {
  BVHTMLWriter page;
  BVSpotColorReport::BeginReport(page, "Title", "",
                                 BVFileSpec(TINTORA_SOURCE_DIR "/tests/data/image/real.tif"), "");
  EXPECT_GE(page.GetOutputText().Find("Title"), 0);  // without the logo, which no browser shows
  BVPDFWriter writer;
  const BVFileSpec damaged(Put("logo.jpg", "no picture").c_str());
  try {
    BVSpotColorReport::BeginReport(writer, "Title", "", damaged, "");
    // Reached only when the damaged picture raised no error. The message has to name the file, so
    // that a user knows which one to replace.
    FAIL();
  } catch (const BVError& error) {
    EXPECT_NE(std::strstr(error.GetMessage(), "logo.jpg"), nullptr) << error.GetMessage();
  }
}

// The patches are for the inks of the press, under their own names.
TEST_F(SpotReportSections, PressesWithMoreInks) {
  const BVPtr<BVICCProfile> press = BVNew<BVICCProfile>();
  press->GetHeader().colorSpace = FourCC("5CLR");
  const char* const kInks[] = {"Cyan", "Magenta", "Yellow", "Black", "Orange"};
  const i32 count = std::size(kInks);
  const BVPtr<BVColorantTableTag> inks = BVNew<BVColorantTableTag>(FourCC("clrt"));
  // The count comes first, because names and colours are then set by position.
  inks->SetCount(count);
  for (i32 i = 0; i < count; ++i) {
    inks->SetName(i, kInks[i]);
    // All inks get the same colour, so only their names tell them apart.
    inks->SetColor(i, BVColors::MakeColor(kColorLab, 60, 50, 70));
  }
  press->AddTag(inks);
  report.SetDeviceProfile(press);
  Add("Sun", Rule::kFromLibrary, "70 40 70", "0 0 50 0 100");
  EXPECT_NE(WriteTable<BVTextWriter>().find("Cyan, Magenta, Yellow, Black, Orange"),
            std::string::npos);
  BVPDFWriter writer;
  // Page contents stay readable, and the line breaks are taken out below, so that a name is found
  // even where a line would split it.
  writer.SetOption("PageCompressionMethod", "None");
  writer.Begin();
  // The chart uses the items that WriteTable handed over above.
  report.WriteChart(writer);
  writer.End();
  const std::string path = folder + "report.pdf";
  writer.WriteToFile(BVFileSpec(path.c_str()));
  ExpectPaintablePDF(path);
  const std::string objects = RunJudge("qpdf --qdf '" + path + "' - | tr -d '\\n'");
  EXPECT_NE(objects.find("/Orange"), std::string::npos);

  // The values count where the profile is for something else.
  items.RemoveAll();
  // Four values do not fit the five inks of the profile, which is still set, so the heading
  // follows the values. The chart must accept them without an error.
  Add("Sun", Rule::kFromLibrary, "70 40 70", "0 0 50 0");
  EXPECT_NE(WriteTable<BVTextWriter>().find(" CMYK "), std::string::npos);
  report.WriteChart(writer);
}

}  // namespace
