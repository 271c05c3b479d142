/*
 * Checks how a chart is divided into pages, where its patches, lines and labels land, and what
 * reaches PDF and image files. The layout tests need no files: PageList overrides DrawPage to
 * write down what a page receives, and Notes takes the place of a real graphic and turns drawing
 * calls into text. Both rely on patches whose ink sum tells them apart. The file tests write into
 * the folder of their fixture, then question the result with outside programs or by reading the
 * image back. The font is tested alone at the end.
 */
#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "chart/model/ColorSet.h"
#include "color/space/Colors.h"
#include "image/codec/PixMapCodecs.h"
#include "report/CreateChart_output.h"
#include "report/Judges_test.h"
#include "report/PDFWriter.h"
#include "report/TextWriter.h"

namespace {

// The type needs at least three channels, since the amounts go round channels 0 to 2; the black of
// CMYK stays 0. A colour has one channel in use, so its sum names the patch: patch 4 has 14 in
// channel 1.
BVMatrix MakePatches(i32 count, u32 type = kColorCMYK) {
  BVMatrix patches(BVColors::GetChannelCount(type), count, type);
  for (i32 i = 0; i < count; ++i) patches.At(i % 3, i) = 10 + i;
  return patches;
}

BVDataBase MakeSettings(const char* text) {
  BVDataBase settings;
  // Semicolons let a test put several settings on one line, while the parser gets each on a line
  // of its own.
  settings.Parse(BVString(text).Replace(";", "\r\n"));
  return settings;
}

// Notes what is drawn: rectangles by their colour and place, and texts.
class Notes : public BVGraphicInterface {
 public:
  void BeginGraphic(double width, double height) override {
    width_ = width;
    height_ = height;
  }
  double GetWidth() override { return width_; }
  double GetHeight() override { return height_; }
  void SetRotation(double) override {}
  void SetTextSize(double size) override { size_ = size; }
  void SetColor(const BVVector& color) override { color_ = color; }
  void DrawText(const BVString& text, double x, double y) override {
    texts += BVString::Format("%s@%g,%g ", text.CStr(), x, y);
  }
  void FillRect(double x, double y, double width, double height) override {
    // Colour alone decides the list, so a patch in exactly this black is noted among the lines as
    // well.
    const BVString place = BVString::Format("%g,%g+%gx%g ", x, y, width, height);
    (color_ == black ? lines : rectangles) += place;
  }
  double GetTextHeight() override { return size_; }
  // A letter is half as wide as the text is high, which makes label places easy to work out: "A"
  // at size 2 is 1 wide.
  double GetTextWidth(const BVString& text) override { return text.GetLength() * size_ / 2; }

  // Public so that a test can replace it when the chart draws its marks in another black.
  BVVector black = BVColors::GetBlack(kColorCMYK, BVColors::kBlackInk);
  BVString texts, lines, rectangles;

 private:
  double width_ = 0, height_ = 0, size_ = 0;
  BVVector color_;
};

// Keeps what each page was given.
class PageList : public BVCreateChart {
 public:
  using BVCreateChart::BVCreateChart;
  BVString pages;

 protected:
  void DrawPage(i32 page, i32 pageCount, const BVMatrix& patches,
                const BVDataBase& settings) override {
    pages += BVString::Format("%d/%d %s, %d rows from %d:", page, pageCount,
                              settings.GetString("Title").CStr(), settings.GetInt("Height"),
                              settings.GetInt("FirstRowNumber"));
    // The sum of a column identifies the patch; 0 marks a place that no patch fills.
    for (i32 i = 0; i < patches.GetCols(); ++i) {
      pages += BVString::Format(" %g", patches.GetColumn(i).GetSum());
    }
    pages += "\n";
  }
};

BVString ListPages(i32 count, const char* settings) {
  PageList chart(BVColorChart(MakePatches(count), BVMatrix()), MakeSettings(settings));
  chart.Create();
  return chart.pages;
}

TEST(CreateChart, PatchesFillColumnsOrRows) {
  // A positive height counts rows, and patches run down the columns: 10 11 12, then 13 14 15.
  EXPECT_EQ(ListPages(6, "Height = 3"), "0/1 , 3 rows from 1: 10 11 12 13 14 15\n");
  // A negative height counts columns instead, and patches run along the rows. Six patches in three
  // columns give the rows 10 11 12 and 13 14 15, which read by column are 10 13, 11 14, 12 15.
  EXPECT_EQ(ListPages(6, "Height = -3"), "0/1 , 2 rows from 1: 10 13 11 14 12 15\n");
  // The last column is filled up with a zero colour, so a page is always a full grid.
  EXPECT_EQ(ListPages(5, "Height = 3"), "0/1 , 3 rows from 1: 10 11 12 13 14 0\n");
  // Without patches there is still one page, of one row and no columns.
  EXPECT_EQ(ListPages(0, ""), "0/1 , 1 rows from 1:\n");
}

TEST(CreateChart, Pages) {
  // Five rows of two columns are cut into pages of 2, 2 and 1 rows. A page takes its rows from
  // both columns, hence 10 11 and 15 16 on the first. DrawPage counts pages from 0, the title from
  // 1.
  EXPECT_EQ(ListPages(10, "Height = 5;RowsPerPage = 2;Title = T"),
            "0/3 T Page 1 of 3, 2 rows from 1: 10 11 15 16\n"
            "1/3 T Page 2 of 3, 2 rows from 3: 12 13 17 18\n"
            "2/3 T Page 3 of 3, 1 rows from 5: 14 19\n");
  // PageIndex, counted from 0, picks one page to draw, and MaxPages replaces the page count that
  // follows from the rows.
  EXPECT_EQ(ListPages(10, "Height = 5;RowsPerPage = 2;PageIndex = 2;MaxPages = 7"),
            "2/7  Page 3 of 7, 1 rows from 5: 14 19\n");
  // The page number joins the title as soon as RowsPerPage does not exceed the rows, even for a
  // single page; the next case has room for more rows and gets none.
  EXPECT_EQ(ListPages(4, "Height = 2;RowsPerPage = 2;Title = T"),
            "0/1 T Page 1 of 1, 2 rows from 1: 10 11 12 13\n");
  EXPECT_EQ(ListPages(4, "Height = 2;RowsPerPage = 3;Title = T"),
            "0/1 T, 2 rows from 1: 10 11 12 13\n");
}

TEST(CreateChart, PlacesOnThePage) {
  double width, height;
  const char kSettings[] = "Height = 2;PatchWidth = 10;PatchHeight = 8;Gap = 2;Borders = 1 2 3 4";
  // Eight patches at height 2 make four columns. Gaps stand outside the patches as well as between
  // them, so four columns have five gaps and two rows have three.
  BVCreateChart::GetChartSize(MakePatches(8), MakeSettings(kSettings), width, height);
  EXPECT_EQ(width, 1 + 4 * 10 + 5 * 2 + 3);
  EXPECT_EQ(height, 2 + 2 * 8 + 3 * 2 + 4);
  Notes notes;
  BVCreateChart::DrawChart(&notes, MakePatches(3), MakeSettings(kSettings));
  // The background comes first: 1 + 2 * 10 + 3 * 2 + 3 = 30 wide. The first patch starts at border
  // plus gap, 1 + 2 and 2 + 2; the next is 8 + 2 further in y, the next column 10 + 2 further in
  // x. The unfilled fourth place gets no rectangle.
  EXPECT_EQ(notes.rectangles, "0,0+30x28 3,4+10x8 3,14+10x8 15,4+10x8 ");
  // A null graphic is reported as error 3 and not dereferenced.
  EXPECT_ERROR(3, BVCreateChart::DrawChart(nullptr, MakePatches(3), BVDataBase()));
}

TEST(CreateChart, LinesBetweenLightPatches) {
  BVMatrix patches(4, 4, kColorCMYK);
  // Patch 1, the second in the first column, becomes pure black; the other three are without ink.
  patches.At(3, 1) = 100;
  Notes notes;
  const char kSettings[] = "Height = 2;PatchWidth = 10;PatchHeight = 10;SeparatorV = true";
  // Rows begin at 1 and 12, ten units of patch and one of separator. The entry 1,12+10x10 is the
  // black patch itself, which Notes cannot tell from a line. No separator touches it, since it
  // already contrasts with its light neighbour.
  BVCreateChart::DrawChart(&notes, patches, MakeSettings(kSettings));
  // Above both columns, and in the second one also between and below its patches.
  EXPECT_EQ(notes.lines, "1,0+10x1 1,12+10x10 12,0+10x1 12,11+10x1 12,22+10x1 ");
}

TEST(CreateChart, NumbersAndLabels) {
  const auto draw = [](const char* settings) {
    Notes notes;
    // The chart marks are drawn with all four inks, so Notes has to look for this black to list
    // them as lines.
    notes.black = BVVector(4, kColorCMYK, 50, 50, 50, 100);
    BVCreateChart::DrawChart(&notes, MakePatches(30), MakeSettings(settings));
    return notes;
  };
  // Columns are 5 wide, so the marks stand in the second and fourth one, two apart like the set
  // bits of 5, which is 101 in binary.
  EXPECT_EQ(draw("Height = 1;ChartID = 5").lines, "5,0+5x5 15,0+5x5 ");
  // Thirty rows leave a single column, and no marks are drawn.
  EXPECT_EQ(draw("Height = 30;ChartID = 5").lines, "");
  const char kLabels[] = "Labels = true;LabelHeight = 2;PatchWidth = 10;PatchHeight = 4;";
  BVString texts = draw((BVString(kLabels) + "Height = 1").CStr()).texts;
  // The first column runs from 10 to 20. Its label is 1 wide and centred at 15, so it starts at
  // 14.5, and it stands below the patch, which is 4 high.
  EXPECT_EQ(texts.Find("A@14.5,4 B@24.5,4 "), 0);
  // After Z the letters start again with a number in front: column 30 is 26 + 4, thus 2D.
  EXPECT_GE(texts.Find(" 2D@"), 0);
  EXPECT_GE(texts.Find("   1@1,1"), 0);
  // The catch layout swaps the two kinds of label: columns get numbers and rows get letters. Rows
  // 26 to 55 cover both changes of alphabet, from Z to a at 27 and from z to AA at 53.
  texts =
      draw((BVString(kLabels) + "Height = 30;catchLayout = true;FirstRowNumber = 26").CStr()).texts;
  EXPECT_EQ(texts.Find(" 1@14,120 Z@1,1.5 a@"), 0);
  EXPECT_GE(texts.Find(" z@"), 0);
  EXPECT_GE(texts.Find(" AA@"), 0);
}

TEST(CreateChart, LabelsArePrintedInBlackWhereverThatStands) {
  class LabelColor : public BVCreateChart {
   public:
    using BVCreateChart::BVCreateChart;
    BVVector color;

   protected:
    void DrawPage(i32, i32, const BVMatrix& patches, const BVDataBase& settings) override {
      // Nothing is drawn; the colour is only kept for the test to read after Create.
      color = GetLabelColor(patches.GetType(), settings);
    }
  };
  const auto getColor = [](const BVArray<BVString>& names) {
    const u32 type = BVColors::GetNCLRColorType(names.GetCount());
    BVColorChart chart(MakePatches(10, type), BVMatrix());
    for (i32 i = 0; i < names.GetCount(); ++i) {
      // The inks differ in name alone, so the black one can be found by nothing else.
      chart.GetInfo().SetChannelTypeInfo(i, names.GetAt(i), BVVector(3, kColorLab), type, 0);
    }
    LabelColor drawn(chart, BVDataBase());
    drawn.Create();
    return drawn.color;
  };
  // The German name counts too, and the position of the ink does not matter: the full amount goes
  // into channel 0.
  EXPECT_EQ(getColor({"Schwarz", "Cyan", "Magenta", "Gelb"}), BVVector::Of(100, 0, 0, 0));
  EXPECT_EQ(getColor({"Orange", "Cyan", "Magenta", "Black", "Blue"}),
            BVVector::Of(0, 0, 0, 100, 0));
  // Case is ignored, and a chart of three inks is handled like the larger ones.
  EXPECT_EQ(getColor({"Red", "Navy", "BLACK"}), BVVector::Of(0, 0, 100));
}

class ChartFiles : public TestFolder {};

TEST_F(ChartFiles, PDF) {
  const u32 type = BVColors::GetNColorType(5);
  BVColorChart chart(MakePatches(60, type), BVMatrix());
  const BVFileSpec file((folder + "chart.pdf").c_str());
  // Sixty patches in ten rows make six columns, and five rows to a page make two pages. A patch is
  // 40 * 0.48 = 19.2 points wide.
  BVCreateChartDocWriter(
      file, chart,
      MakeSettings("Title = A chart;Copyright = (c) Press;Height = 10;Gap = 2;"
                   "PatchWidth = 40;PatchHeight = 40;Labels = true;PDFUnit = 0.48;"
                   "LabelHeight = 20;TextHeight = 30;RowsPerPage = 5;Frame = true"))
      .Create();
  const std::string path = file.GetPath().CStr();
  ExpectValidPDF(path);
  ExpectNoWordsOverlap(path, 50);
  const std::string text = RunJudge("pdftotext '" + path + "' -");
  EXPECT_NE(text.find("A chart Page 2 of 2"), std::string::npos);
  // With --qdf the streams are written uncompressed, so that a search of the plain strings can
  // find the colour space.
  EXPECT_NE(RunJudge("qpdf --qdf '" + path + "' - | strings").find("/DeviceN"), std::string::npos);
}

TEST_F(ChartFiles, Images) {
  const BVFileSpec file((folder + "chart.tif").c_str());
  BVCreateChartPixMap(file, BVColorChart(MakePatches(30), BVMatrix()),
                      MakeSettings("Title = A chart;Height = 5;PatchWidth = 40;PatchHeight = 40;"
                                   "Labels = true;LabelHeight = 20;TextHeight = 24;HRes = 150;"
                                   "VRes = 150;Frame = true;Gap = 2"))
      .Create();
  const BVPtr<BVPixMap> image = NewPixMapForFile(file);
  image->Read(file);
  EXPECT_EQ(image->GetResolutionX(), 150);
  // The middle of the first patch: across, frame 1, row labels 40, gap 2 and half a patch; down,
  // frame 1, title 24, gap 2 and half a patch. Column labels stand below and do not count here.
  EXPECT_NEAR(image->GetPixel(1 + 40 + 2 + 20, 1 + 24 + 2 + 20)[0], 10, 0.2);
  BVCreateChartPixMap(file, BVColorChart(MakePatches(30), BVMatrix()),
                      MakeSettings("Height = 5;RowsPerPage = 2"))
      .Create();
  // Five rows at two to a page need three files, and their names count pages from 1.
  for (const char* name : {"chart_1_3.tif", "chart_2_3.tif", "chart_3_3.tif"}) {
    EXPECT_TRUE(Exists(name)) << name;
  }
}

BVColorChart MakeFiveInkChart(const char* fifth) {
  BVColorChart chart(MakePatches(10, BVColors::GetNColorType(5)), BVMatrix());
  const char* const names[] = {"Cyan", "Magenta", "Yellow", "Black", fifth};
  for (i32 i = 0; i < 5; ++i) {
    // All inks get the same Lab colour, so two of these charts differ only in the name of the
    // fifth ink.
    chart.GetInfo().SetChannelTypeInfo(i, names[i], BVVector(3, kColorLab, 60, 40, 60),
                                       BVColors::GetNColorType(5), 0);
  }
  return chart;
}

// Each set of inks has plates of its own, and a second chart with the same inks shares them.
TEST_F(ChartFiles, InksOfSeveralChartsInOneDocument) {
  BVPDFWriter writer;
  writer.Begin();
  for (const char* ink : {"Orange", "Green", "Orange"}) {
    // The writer lives on this stack, so the chart must not adopt it. Begin and End stay outside
    // the loop because the three charts share one document.
    BVCreateChartDocWriter(&writer, false, MakeFiveInkChart(ink), MakeSettings("Height = 5"))
        .Create();
  }
  writer.End();
  writer.WriteToFile(BVFileSpec((folder + "charts.pdf").c_str()));
  const std::string text = RunJudge("qpdf --qdf '" + folder + "charts.pdf' - | strings");
  EXPECT_NE(text.find("/Orange"), std::string::npos);
  EXPECT_NE(text.find("/Green"), std::string::npos);
  EXPECT_NE(text.find("/CS1 cs"), std::string::npos);
  // Three charts with two different sets of inks must not lead to a third colour space.
  EXPECT_EQ(text.find("/CS2"), std::string::npos);
}

TEST_F(ChartFiles, InksBeyondTheFour) {
  const BVColorChart chart = MakeFiveInkChart("Orange");
  const BVFileSpec file((folder + "chart.tif").c_str());
  BVCreateChartPixMap(file, chart, MakeSettings("Height = 5")).Create();
  const BVPtr<BVPixMap> image = NewPixMapForFile(file);
  image->Read(file);
  // Asserted and not just expected, because the next line uses the pointer.
  ASSERT_TRUE(image->GetImageResources());
  const BVArray<BVString> extra = image->GetImageResources()->GetChannelNames();
  // Cyan, magenta, yellow and black are the channels of the image itself; only the fifth ink is
  // listed by name.
  ASSERT_EQ(extra.GetCount(), 1);
  EXPECT_EQ(extra[0], "Orange");
}

TEST(BitmapFont, LettersOfAnySize) {
  BVPixMapFont font;
  const BVVector black = BVColors::GetRGBBlack();
  // An empty text gives a null image, not one of zero width.
  EXPECT_FALSE(font.Render("", black));
  for (const i32 size : {8, 16, 50}) {
    font.SetSize(size);
    const BVPtr<BVPixMap> image = font.Render("I.", black);
    EXPECT_EQ(image->GetHeight(), size);
    // Letters have one common width, so the narrow "I" and "." take as much room as others.
    EXPECT_EQ(image->GetWidth(), 2 * font.GetWidth());
    // The stem of the I is dark, the room above the dot white.
    EXPECT_LT(image->GetPixel(font.GetWidth() / 2, size / 2)[0], 200) << size;
    EXPECT_EQ(image->GetPixel(font.GetWidth() * 3 / 2, size / 3)[0], 255) << size;
  }
  // Letters that Latin 1 lacks are no "?".
  const auto draw = [&](const char* text) {
    const BVPtr<BVPixMap> image = font.Render(text, black);
    EXPECT_EQ(image->GetWidth(), font.GetWidth()) << text;
    // Three samples for each pixel, as the font renders in RGB here. Comparing them all shows
    // whether two letters have the same shape.
    std::vector<u8> samples(static_cast<size_t>(image->GetWidth() * image->GetHeight() * 3));
    image->ReadRows(0, 0, image->GetWidth(), image->GetHeight(), samples.data());
    return samples;
  };
  // A letter without a shape falls back to "?", still one letter wide. A Greek capital alpha
  // borrows the Latin A, and the letters below have shapes of their own.
  EXPECT_EQ(draw("\u4e00"), draw("?"));
  EXPECT_EQ(draw("\u0391"), draw("A"));
  for (const char* letter : {"\u0142", "\u03a9", "\u0416"}) EXPECT_NE(draw(letter), draw("?"));
}

}  // namespace
