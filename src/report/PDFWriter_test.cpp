#include "report/PDFWriter.h"

#include <filesystem>
#include <functional>

#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "base/platform/Platform_test.h"
#include "color/space/Colors.h"
#include "color/space/InkColorSpace.h"
#include "image/PixMap.h"
#include "pdf/object/Doc_test.h"
#include "report/FontMetric.h"
#include "report/Judges_test.h"

namespace {

// A writer whose page is begun.
class PDFWriter : public TestFolder {
 protected:
  // Options that must hold before Begin can't be set through this writer; tests that need that
  // make one of their own.
  PDFWriter() {
    writer.SetOption("Font", "sans-serif");
    writer.Begin();
  }

  // What the call adds to the page.
  template <class Call>
  BVString Added(Call call) {
    // Lines wait in the writer until something else is drawn, so a call that only adds lines shows
    // nothing here. Operators already in force are missing as well, because they aren't repeated.
    const i32 length = writer.GetOutputText().GetLength();
    call();
    return writer.GetOutputText().Mid(length);
  }
  // The finished document, after the judges have seen it.
  PDFDoc& Finish() {
    writer.End();
    const BVArray<u8> bytes = writer.GetText();
    const std::string path =
        Put("out.pdf", std::string(reinterpret_cast<const char*>(bytes.GetData()),
                                   static_cast<size_t>(bytes.GetCount())));
    ExpectValidPDF(path);
    doc.Open(BVNew<BVFile>(BVFileSpec(path.c_str()), BVFile::kRead));
    return doc;
  }
  // Takes the pages as direct children of the root of the page tree, and the resources as shared
  // by all of them.
  PDFObj GetPage(i32 index) {
    return doc.GetRoot().DictGet("Pages"_pdf).DictGet("Kids"_pdf).ArrayAt(index);
  }
  PDFObj GetResources() { return doc.GetRoot().DictGet("Pages"_pdf).DictGet("Resources"_pdf); }
  i32 CountPages() { return doc.GetRoot().DictGet("Pages"_pdf).DictGetInt("Count"_pdf, 0); }

  BVPDFWriter writer;
  PDFDoc doc;
};

i32 CountText(const BVString& text, const char* part) {
  i32 count = 0;
  // Starts at -1 so that the first search begins at 0. Each further one begins a character later,
  // which also counts matches that overlap.
  for (i32 at = -1; (at = text.Find(part, at + 1)) >= 0;) ++count;
  return count;
}

TEST_F(PDFWriter, TextFlowsOn) {
  EXPECT_EQ(Added([&] { writer.Text("One"); }),
            "BT 50.0 792.0 Td\n 0 0 0 rg\n/F1 10 Tf\n(One)Tj\n");
  // Widths are in thousandths of the text size, so at 10 points they are divided by 100.
  const double width = BVFontMetric::Find("Helvetica")->GetTextWidth("One") / 100.0;
  EXPECT_NEAR(writer.GetX(), 50 + width, 1e-9);
  // The text goes on in the open text object without naming its font again. Brackets and the
  // backslash are escaped, and "\r\n" is one line break.
  EXPECT_EQ(Added([&] { writer.Text("(\\)\r\nc"); }), "(\\(\\\\\\))Tj\n0 -12 Td\n(c)Tj\n");
  EXPECT_EQ(writer.GetY(), 780);
  // Kerning is written as it is measured.
  const i32 kerning = BVFontMetric::Find("Helvetica")->GetKerning('A', 'V');
  // Numbers in a TJ array move the pen back, so the kerning appears with the opposite sign.
  EXPECT_EQ(Added([&] { writer.Text("AV"); }), BVString::Format("[(A)%d(V)]TJ\n", -kerning));
}

TEST_F(PDFWriter, LinesAreBrokenAtWords) {
  const auto breakText = [&](const char* text, const char* flags, double width) {
    writer.SetOption("WordWrap", flags);
    // Sets the right margin so that exactly the given width is left for a line from x = 50.
    writer.SetOption("RightMargin", BVString::Format("%f", 595.22 - 50 - width));
    writer.SetX(50);
    return Added([&] { writer.Text(text); });
  };
  writer.SetOption("Font", "Courier");  // 6 points for each character
  // Nine characters of 6 points fill 54 exactly. The space behind them stands on the line too, but
  // doesn't count; one point less moves the second word down.
  EXPECT_GE(breakText("aaaa bbbb cc", "0", 54).Find("(aaaa bbbb )Tj\n0 -12 Td\n(cc)Tj"), 0);
  EXPECT_GE(breakText("aaaa bbbb cc", "0", 53).Find("(aaaa )Tj\n0 -12 Td\n(bbbb cc)Tj"), 0);
  // 30 points hold five characters. The flags allow breaks after a hyphen with 1 and after an
  // underscore with 2.
  EXPECT_GE(breakText("aaaa-bbbb", "1", 30).Find("(aaaa-)Tj\n0 -12 Td\n(bbbb)Tj"), 0);
  EXPECT_GE(breakText("aaaa_bbbb", "2", 30).Find("(aaaa_)Tj\n0 -12 Td\n(bbbb)Tj"), 0);
  // A word that is too long begins where the line does, and is cut only on request.
  EXPECT_GE(breakText("aaaabbbb", "0", 30).Find("(aaaabbbb)Tj"), 0);
  EXPECT_GE(breakText("aaaabbbb", "4", 30).Find("(aaaab)Tj\n0 -12 Td\n(bbb)Tj"), 0);
}

TEST_F(PDFWriter, AlignedLines) {
  writer.SetOption("Font", "Courier");
  writer.SetOption("PageWidth", "600");
  writer.SetOption("Align", "Center");
  // The empty line in the middle needs no text position, so only two are written.
  EXPECT_EQ(CountText(Added([&] { writer.Text("aaaaaaaaaa\n\nbb"); }), "Td"), 2);
  writer.SetOption("Align", "Right");
  const BVString text = Added([&] { writer.Text("aaaaaaaaaa\nb"); });
  // The right edge is 600 - 50 = 550. Ten characters of 6 points start at 490, and one starts at
  // 544.
  EXPECT_GE(text.Find("BT 490.0 "), 0);
  EXPECT_GE(text.Find("BT 544.0 "), 0);
}

TEST_F(PDFWriter, CharactersOutsideOfLatin1) {
  // The first two characters are in the first font and the third needs a second one. The last two
  // are replaced by "d" and "?", for which the writer goes back to the first font.
  EXPECT_EQ(Added([&] {
              writer.Text("\xC3\xA9\xE2\x82\xAC\xC5\x82\xCE\x94\xE4\xB8\x80");
            }).RemovePrefix("BT 50.0 792.0 Td\n 0 0 0 rg\n"),
            BVString::Format("/F1 10 Tf\n(\xE9\x80)Tj\n/F2 10 Tf\n(%c)Tj\n/F1 10 Tf\n(d?)Tj\n",
                             BVFontMetric::Find("Helvetica")->GetShown(0x142).code));
  Finish();
  EXPECT_EQ(RunJudge("pdftotext '" + folder + "out.pdf' -").substr(0, 9),
            "\xC3\xA9\xE2\x82\xAC\xC5\x82"
            "d?");
}

// No font of viewers has them, and no host has brought one.
TEST_F(PDFWriter, GreekAndCyrillicAreDrawn) {
  const double start = writer.GetX();
  writer.Text("\u03a7\u03c1\u03c5\u03c3\u03cc (\u0416\u0443\u043a) \u4e00");
  // The pen must advance by what GetTextWidth measures, also for characters drawn without a font
  // of the viewer.
  EXPECT_NEAR(writer.GetX() - start,
              writer.GetTextWidth("\u03a7\u03c1\u03c5\u03c3\u03cc (\u0416\u0443\u043a) \u4e00"),
              0.01);
  Finish();
  const std::string file = " '" + folder + "out.pdf' ";
  const std::string text = RunJudge("pdftotext" + file + "-");
  EXPECT_EQ(text.find("\u03a7\u03c1\u03c5\u03c3\u03cc (\u0416\u0443\u043a)"), 0u) << text;
  // Type 3 fonts have their glyphs drawn in the document itself.
  EXPECT_NE(RunJudge("pdffonts" + file).find("Type 3"), std::string::npos);
}

TEST_F(PDFWriter, Colors) {
  // Registered names are written as spaces of their own. The second one belongs to the CMYK
  // family, so its values are divided by 100, while those of the first stay as they are.
  writer.AddDeviceNColorSpace("Spots", BVInkColorSpace("Gold"));
  writer.AddColorSpace("Other", "/DeviceCMYK", "CMYK");
  const struct {
    const char *color, *space, *expected;
  } cases[] = {
      {"RGB 255 127.5 0", "", " 1 0.5 0 rg\n"},
      {"CMYK 0 0 0 100", "", " 0 0 0 1 k\n"},
      {"Gray 100", "", " 1 g\n"},
      {"0 0 255", "", " 0 0 1 rg\n"},
      {"100 0 0 0", "CMYK", " 1 0 0 0 k\n"},
      {"Lab 50 0 -5", "", "/Lab cs  50 0 -5 scn\n"},
      {"Spots 0.5", "", "/Spots cs  0.5 scn\n"},
      {"Other 0 0 0 50", "", "/Other cs  0 0 0 0.5 scn\n"},
      {"GRAY 4.3", "", " 0.957 g\n"},  // the type of colours: little ink
      {"CMY 10 0 100", "", " 0.1 0 1 0 k\n"},
  };
  for (const auto& c : cases) {
    writer.SetOption("Color", c.color);
    // The default space is set in every round, since the CMYK of one case would otherwise apply to
    // the next ones.
    writer.SetOption("ColorSpace", *c.space ? c.space : "RGB");
    EXPECT_EQ(Added([&] { writer.FillRect(1, 2, 3, 4); }),
              BVString(c.expected) + " 1.00 2.00 3.00 4.00 re f\n");
  }
  // The colour hasn't changed since the last case, so only the rectangle is written.
  EXPECT_EQ(Added([&] { writer.FillRect(1, 2, 3, 4); }), " 1.00 2.00 3.00 4.00 re f\n");
  writer.SetOption("Color", "Unheard 1 2");
  EXPECT_ERROR(9, writer.FillRect(1, 2, 3, 4));
}

TEST_F(PDFWriter, LinesHaveTheColorOfTheirTime) {
  const BVString text = Added([&] {
    writer.SetOption("Color", "RGB 255 0 0");
    writer.Move(0, 0);
    writer.Line(10, 10);
    // Changing an option draws the line that waits, while its colour is still red. The next one
    // starts a new path at 10 10, where the first ended.
    writer.SetOption("Color", "RGB 0 0 0");
    writer.Line(20, 0);
    writer.DrawRect(0, 0, 1, 1);
  });
  EXPECT_EQ(text,
            " 1 0 0 RG\n1 w\n0.00 0.00 m\n10.00 10.00 l\nS\n"
            " 0 0 0 RG\n1 w\n10.00 10.00 m\n20.00 0.00 l\nS\n 0.00 0.00 1.00 1.00 re s\n");
}

TEST_F(PDFWriter, ClipsAndStatesGiveBackWhatWasSet) {
  writer.SetOption("Alpha", "0.5");
  writer.FillRect(0, 0, 1, 1);
  writer.ClipRect(0, 0, 5, 5);
  writer.SetOption("Color", "RGB 255 0 0");
  writer.FillRect(0, 0, 1, 1);
  writer.EndClip();
  // EndClip brings back the state of the page but not the options: the colour is still red there,
  // so it is written again, while the alpha of 0.5 needs no operator.
  EXPECT_EQ(Added([&] { writer.FillRect(0, 0, 1, 1); }), " 1 0 0 rg\n 0.00 0.00 1.00 1.00 re f\n");
  writer.SaveGraphicsState();
  // As long as a saved state is open, whatever might begin a new page is refused.
  EXPECT_ERROR(42, writer.BeginGraphic(1, 1));
  EXPECT_ERROR(42, writer.BeginBox(1, 1, 0, 0));
  EXPECT_ERROR(42, writer.NewPage());
  writer.RestoreGraphicsState();
  // One more than was saved; the state of the page itself can't be taken away.
  EXPECT_ERROR(7, writer.RestoreGraphicsState());
  Finish();
  EXPECT_TRUE(GetResources().DictGet("ExtGState"_pdf).DictHas(doc.InternName("gs0.5")));
}

TEST_F(PDFWriter, GraphicsAndBoxesFindTheirPlaces) {
  const auto getGraphic = [&](double x, double y) {
    const BVString text = Added([&] { writer.BeginGraphic(95.22, 42, x, y); });
    writer.EndGraphic(BVDocWriter::kStay);
    // Skips the 8 characters of the search text, so only the place up to " cm" is left.
    const i32 start = text.Find("1 0 0 1 ") + 8;
    return text.Mid(start, text.Find(" cm") - start);
  };
  // The graphic is as wide as to give round numbers: (495.22 - 95.22) / 2 + 50 = 250, and 792 - 42
  // = 750 below the pen.
  EXPECT_EQ(getGraphic(BVDocWriter::kCenter, BVDocWriter::kBelowPen), "250.00 750.00");
  EXPECT_EQ(getGraphic(BVDocWriter::kLeft, BVDocWriter::kBottom), "50.00 50.00");
  EXPECT_EQ(getGraphic(BVDocWriter::kRight, BVDocWriter::kTop), "450.00 750.00");
  // Plain numbers count from the left and bottom margins, so 10 and 20 become 60 and 70.
  EXPECT_EQ(getGraphic(10, 20), "60.00 70.00");

  // A width of -1 takes all the room between the margins, cut to the whole number 495.
  writer.BeginBox(-1, 100, BVDocWriter::kCenter, BVDocWriter::kBelowPen);
  EXPECT_EQ(writer.GetOption("PageAreaWidth"), "495");
  EXPECT_EQ(writer.GetTopEdge(), 792);
  writer.EndBox(BVDocWriter::kBeside);
  EXPECT_EQ(writer.GetX(), 545);
  // Boxes side by side, the last one in a new row.
  const double expected[][2] = {{50, 592}, {250, 592}, {50, 492}};
  writer.SetX(50);
  // The tops of the first boxes are at 692, so they end at 592. A third box from 450 would reach
  // 650, beyond the right edge at 545, and starts a new row 100 lower.
  writer.SetY(692);
  for (const auto& [left, bottom] : expected) {
    writer.BeginBox(200, 100, BVDocWriter::kFlow, 0);
    EXPECT_EQ(writer.GetLeftMargin(), left);
    EXPECT_EQ(writer.GetBottomMargin(), bottom);
    writer.EndBox(BVDocWriter::kBeside);
  }
  EXPECT_ERROR(7, writer.EndBox(BVDocWriter::kStay));
  writer.BeginBox(10, 10, 0, 0);
  // An unknown mode is refused before the box is closed, so the next call can still end it.
  EXPECT_ERROR(3, writer.EndBox(4));
  writer.EndBox(BVDocWriter::kNextLine);
  EXPECT_ERROR(7, writer.PopPosition());
}

class PageCounter : public BVDocWriterCallback {
 public:
  void OnBeginPage(BVDocWriter* writer, i32 page) override { Write(writer, "Begin", page); }
  void OnEndPage(BVDocWriter* writer, i32 page) override { Write(writer, "End", page); }

  BVString calls;

 private:
  void Write(BVDocWriter* writer, const char* name, i32 page) {
    calls += BVString::Format("%s %d, ", name, page);
    // The pen has to come back to where the text goes on. The bottom margin is 0 only while the
    // mark is written at 20, which lies below the usual margin of 50.
    writer->PushPosition();
    writer->SetY(20);
    writer->SetOption("BottomMargin", "0");
    writer->Text(BVString::Format("%s %d", name, page));
    writer->SetOption("BottomMargin", "50");
    writer->PopPosition();
  }
};

TEST_F(PDFWriter, PagesBreakWhereTheyAreFull) {
  PageCounter counter;
  // Set after the constructor began page 1, so the beginning of that page is never reported.
  writer.SetCallback(&counter);
  writer.NewPage(700);  // there is room
  EXPECT_EQ(counter.calls, "");
  // The 62nd line stands at 792 - 61 * 12 = 60, and the line break behind it would lead to 48,
  // below the margin. That begins page 2.
  for (i32 line = 0; line < 62; ++line) writer.Text("line\n");
  EXPECT_EQ(counter.calls, "End 1, Begin 2, ");
  writer.NewPage();  // is already there
  EXPECT_EQ(counter.calls, "End 1, Begin 2, ");
  writer.FillRect(0, 0, 10, 10);
  writer.NewPage();
  // A NewPage right after the break made by text changes nothing, but a second NewPage after the
  // first does: page 3 stays without contents of its own.
  writer.NewPage();
  writer.Text("last");
  Finish();
  EXPECT_EQ(CountPages(), 4);
  EXPECT_EQ(counter.calls, "End 1, Begin 2, End 2, Begin 3, End 3, Begin 4, End 4, ");
}

TEST_F(PDFWriter, EmptyDocumentHasAPage) {
  Finish();
  EXPECT_EQ(CountPages(), 1);
  // Entries that were not set are left out instead of being written empty.
  EXPECT_FALSE(doc.GetInfo().DictHas("Title"_pdf));
  EXPECT_FALSE(doc.GetInfo().DictHas("CreationDate"_pdf));
  EXPECT_EQ(doc.GetID().ArraySize(), 2);
}

TEST_F(PDFWriter, TableRows) {
  const auto writeRow = [&](std::initializer_list<const char*> cells) {
    const double before = writer.GetY();
    writer.BeginTable(static_cast<i32>(cells.size()));
    for (const char* cell : cells) writer.TextCell(cell);
    writer.EndTable();
    // The table begins at the top of the text, and a line follows it.
    return before + 10 - (writer.GetY() + 12);
  };
  EXPECT_EQ(writeRow({"a", "b"}), 13);
  // A row is as tall as its tallest cell: 13 for the first line and 12 for each further one.
  EXPECT_EQ(writeRow({"a\nb\nc", "b"}), 13 + 2 * 12);
  writer.SetOption("TableCellHeightFactor", "2");
  EXPECT_EQ(writeRow({"a", "b"}), 26);
  writer.SetOption("TableCellHeightFactor", "1");
  writer.SetOption("CellWidths", "30 60");
  writer.SetOption("Font", "Courier");
  // The column of 30 points holds five characters of 6, so the word of twelve is cut into three
  // lines.
  EXPECT_EQ(writeRow({"aaaaaaaaaaaa", "b"}), 13 + 2 * 12);  // words stay in their cells
  writer.SetOption("TableNoLineBreak", "1");
  // Without line breaks the text must be narrower than its cell: five characters would fill the 30
  // points exactly, so four are left.
  EXPECT_GE(Added([&] { writeRow({"aaaaaaaaaaaa", "b"}); }).Find("(aaaa)Tj"), 0);

  BVPDFWriter other;
  other.Begin();
  other.BeginTable(0);
  EXPECT_ERROR(3, other.EndTableCell());
}

TEST_F(PDFWriter, TableBorders) {
  // Where whole frames are impossible the strokes are counted one by one. For border 1 without
  // lines between rows these are two sides for each of four cells, two upper lines in the first
  // row and the closing line: 8 + 2 + 1 = 11.
  const struct {
    const char *border, *sides, *lines;
    i32 frames, strokes;
  } cases[] = {
      // Of two rows with two cells: whole frames, and single lines with the one below the table.
      {"1", "", "", 4, 1},
      {"0", "", "", 0, 0},
      {"2", "", "", 4, 0},
      {"1", "0", "", 0, 4 * 2 + 4 + 1},
      {"1", "", "0", 0, 4 * 2 + 2 + 1},
      {"1", "0", "0", 0, 2 + 4 + 1},
  };
  for (const auto& c : cases) {
    // Takes back the options at the end of each round, so a case doesn't inherit them from the one
    // before.
    const BVDocWriterStateGuard state(&writer);
    writer.SetOption("TableBorder", c.border);
    if (*c.sides) writer.SetOption("TableCellBorderV", c.sides);
    if (*c.lines) writer.SetOption("TableCellBorderH", c.lines);
    const BVString text = Added([&] {
      writer.BeginTable(2);
      for (i32 i = 0; i < 4; ++i) writer.TextCell("x");
      writer.EndTable();
    });
    EXPECT_EQ(CountText(text, "re s"), c.frames) << c.border << c.sides << c.lines;
    EXPECT_EQ(CountText(text, "l S"), c.strokes) << c.border << c.sides << c.lines;
  }
}

TEST_F(PDFWriter, RowsStayOnOnePage) {
  // The table starts at 99 and its first row ends at 86. The second needs 13 + 24 = 37 and would
  // end at 49, one point below the margin, so it moves as a whole.
  writer.SetY(89);
  writer.BeginTable(1);
  writer.TextCell("one");
  writer.TextCell("two\nthree\nfour");
  writer.EndTable();
  Finish();
  EXPECT_EQ(CountPages(), 2);
  const std::string second = RunJudge("pdftotext -f 2 '" + folder + "out.pdf' -");
  EXPECT_EQ(second.substr(0, 14), "two\nthree\nfour");
}

// Rows that are divided go on below the heading, too.
TEST_F(PDFWriter, HeadingsOfTablesAreRepeated) {
  writer.SetOption("TableHeading", "1");
  writer.BeginTable(1);
  writer.TextCell("Heading");
  // A page has 752 points for rows of 13, which makes 57 with the heading. So 56 of these rows
  // stand on the first page and 14 on the second.
  for (i32 i = 0; i < 70; ++i) writer.TextCell(BVString::Format("row %d", i));
  // With 13 + 79 * 12 = 961 points this row is higher than any page and has to be divided.
  writer.TextCell(BVString::Join(BVArray<BVString>(80, "line"), "\n"));
  writer.EndTable();
  Finish();
  ASSERT_EQ(CountPages(), 3);
  for (const char* page : {"1", "2", "3"}) {
    const std::string text = RunJudge("pdftotext -f " + std::string(page) + " -l " + page + " '" +
                                      folder + "out.pdf' -");
    // The first and the last match are both at 0, so the heading opens the page and doesn't occur
    // again on it.
    EXPECT_EQ(text.find("Heading"), 0u) << text;
    EXPECT_EQ(text.rfind("Heading"), 0u) << text;
  }
  ExpectNoWordsOverlap(folder + "out.pdf", 50);
}

// Neither has room alone at the foot of a page: the heading, and the heading without a row.
TEST_F(PDFWriter, HeadingsOfTablesMoveOnWithTheirRows) {
  writer.SetOption("TableHeading", "1");
  // With 15 points the table starts at 75, and the heading would end at 62 but the first row at
  // 49, below the margin. Both then go to the next page.
  for (const double room : {5, 15}) {
    writer.SetY(writer.GetBottomMargin() + room);
    writer.BeginTable(1);
    writer.TextCell("Heading");
    for (i32 i = 0; i < 70; ++i) writer.TextCell(BVString::Format("row %d", i));
    writer.EndTable();
    writer.NewPage();
  }
  Finish();
  const std::string text = RunJudge("pdftotext '" + folder + "out.pdf' -");
  std::istringstream pages(text);
  std::string starts;
  for (std::string page; std::getline(pages, page, '\f');) starts += page.substr(0, 7) + "|";
  // The empty entries are the pages at whose foot the table found no room; each table then fills
  // two pages that start with the heading.
  EXPECT_EQ(starts, "|Heading|Heading||Heading|Heading|") << text;
}

// What fits a page alone, but not below the heading, is divided at once; a heading that leaves no
// room for rows stands on the first pages only.
TEST_F(PDFWriter, TablesWithHighHeadingsLeaveNoPageBlank) {
  // A cell of n lines takes 13 + 12 * (n - 1) of 752 points. Rows of 60 and 62 lines need 721 and
  // 745: below a heading of 13 the first still fits and the second doesn't. A heading of 62 lines
  // leaves no room for a row, so it isn't repeated, and one of 130 lines needs 1561, more than two
  // pages.
  const struct {
    i32 heading, row, pages, headings;  // the first two in lines
  } cases[] = {{1, 60, 1, 1}, {1, 62, 2, 2}, {20, 50, 2, 2}, {62, 2, 2, 1}, {130, 1, 3, 1}};
  const auto makeLines = [](const char* line, i32 count) {
    return BVString::Join(BVArray<BVString>(count, line), "\n");
  };
  for (const auto& c : cases) {
    BVPDFWriter table;
    table.SetOption("TableHeading", "1");
    table.Begin();
    table.BeginTable(1);
    table.TextCell(makeLines("top", c.heading));
    table.TextCell(makeLines("row", c.row));
    table.EndTable();
    table.End();
    const std::string path = folder + "table.pdf";
    table.WriteToFile(BVFileSpec(path.c_str()));
    const BVString text = RunJudge("pdftotext '" + path + "' -").c_str();
    EXPECT_EQ(CountText(text, "top"), c.heading * c.headings) << c.heading;
    EXPECT_EQ(CountText(text, "row"), c.row) << c.heading;
    // pdftotext ends each page with a form feed. Two in a row, or one at the very start, would
    // therefore mean a blank page.
    EXPECT_EQ(CountText(text, "\f"), c.pages) << c.heading;
    EXPECT_EQ(text.Find("\f\f"), -1) << c.heading;
    EXPECT_NE(text.GetAt(0), '\f') << c.heading;
  }
}

// Each line stands on one of the pages, and cells keep side by side where they begin.
TEST_F(PDFWriter, CellsHigherThanAPageGoOn) {
  // The table starts at 310, which leaves 21 lines for the first page. Full pages take 62, so the
  // 200 lines reach the fourth.
  writer.SetY(300);
  writer.SetOption("CellWidths", "100 100");
  writer.BeginTable(2);
  BVString lines = "line 0";
  for (i32 i = 1; i < 200; ++i) lines += BVString::Format("\nline %d", i);
  writer.TextCell("short");
  writer.TextCell(lines);
  writer.TextCell("next");
  writer.TextCell("row");
  writer.EndTable();
  Finish();
  EXPECT_EQ(CountPages(), 4);
  const std::string text = RunJudge("pdftotext -layout '" + folder + "out.pdf' -");
  for (i32 i = 0; i < 200; ++i) {
    const std::string line = "line " + std::to_string(i) + "\n";
    const size_t found = text.find(line);
    ASSERT_NE(found, std::string::npos) << i;
    EXPECT_EQ(text.find(line, found + 1), std::string::npos) << i;
  }
  // The short cell ends on the first page. Its column goes on with the row, but its text must not
  // be repeated.
  EXPECT_EQ(text.find("short"), text.rfind("short"));
  EXPECT_GT(text.find("next"), text.find("line 199"));
  ExpectNoWordsOverlap(folder + "out.pdf", 50);
}

// The row is laid out when its last cell ends, and others have other options by then.
TEST_F(PDFWriter, CellsKeepTheirOptions) {
  writer.Label("There", "");
  writer.SetOption("Font", "Helvetica");
  const BVString text = Added([&] {
    writer.BeginTable(3);
    writer.SetOption("Bold", "1");
    writer.TextCell("label");
    // Turned off before the row is laid out; the label has to stay bold all the same.
    writer.SetOption("Bold", "0");
    writer.BeginTableCell();
    writer.Text("plain");
    writer.StyledText("x", "Color", "RGB 255 0 0");
    writer.EndTableCell();
    writer.BeginTableCell();
    writer.Link("There", "link");
    writer.EndTableCell();
    writer.EndTable();
  });
  EXPECT_GE(text.Find("/F1 10 Tf\n(label)Tj"), 0) << text.CStr();
  // Both texts of the cell share a line and a font, so only the colour is written between them.
  EXPECT_GE(text.Find("/F2 10 Tf\n(plain)Tj\n 1 0 0 rg\n(x)Tj"), 0) << text.CStr();
  Finish();
  // A link inside a cell still becomes an annotation of the page, although it is drawn later than
  // it was called.
  EXPECT_EQ(GetPage(0).DictGet("Annots"_pdf).ArraySize(), 1);
}

TEST_F(PDFWriter, BlocksStayTogether) {
  // Five lines need 60 points, but only 50 are left above the margin, so the block moves to page 2
  // as a whole.
  writer.SetY(100);
  writer.Label("Before", "");
  writer.BeginForm();
  for (i32 i = 0; i < 5; ++i) writer.Text("line\n");
  writer.Label("Inside", "Inside");
  writer.Link("Before", "back");
  writer.EndForm();
  EXPECT_EQ(writer.GetY(), 792 - 5 * 12);

  // A block with a name isn't drawn where it is written, but wherever PlaceForm asks for it.
  writer.BeginForm("Sign <1>");
  writer.FillRect(50, 780, 10, 12);
  writer.SetY(780);
  writer.EndForm();
  writer.PlaceForm("Sign <1>");
  writer.PlaceForm("Sign <1>");
  writer.PlaceForm("Unknown");
  // Each of the two placements lowers the pen by the 12 points of the block; the unknown name
  // draws nothing and moves nothing.
  EXPECT_EQ(writer.GetY(), 792 - 5 * 12 - 24);
  writer.SetOption("Bookmarks", "1");
  Finish();
  EXPECT_EQ(CountPages(), 2);
  // In the contents the space and the angle brackets of the name are written as # and two
  // hexadecimal digits. The name read back from the resources is the plain one.
  EXPECT_EQ(CountText(ReadData(GetPage(1).DictGet("Contents"_pdf)).c_str(), "/Sign#20#3c1#3e Do"),
            2);
  EXPECT_TRUE(GetResources().DictGet("XObject"_pdf).DictHas(doc.InternName("Sign <1>")));

  const PDFObj link = GetPage(1).DictGet("Annots"_pdf).ArrayAt(0);
  // The label was set before the block moved, so the link has to lead back to the first page.
  EXPECT_EQ(link.DictGet("Dest"_pdf).ArrayAt(0).GetObjNum(), GetPage(0).GetObjNum());
  EXPECT_NEAR(link.DictGet("Rect"_pdf).ArrayAt(1).GetInt(), 792 - 5 * 12 - 2, 1);
  const PDFObj item = doc.GetRoot().DictGet("Outlines"_pdf).DictGet("First"_pdf);
  EXPECT_EQ(item.DictGet("Title"_pdf).GetString(), "Inside");
  // The fourth entry of the destination is its upper edge, one text size above the baseline of the
  // labelled line.
  EXPECT_EQ(item.DictGet("Dest"_pdf).ArrayAt(3).GetInt(), 792 - 5 * 12 + 10);
}

TEST_F(PDFWriter, BlocksInBlocks) {
  writer.BeginForm();
  writer.Text("outer\n");
  writer.BeginForm("Inner");
  writer.Text("inner\n");
  writer.EndForm();
  // The inner block is placed once within the outer one and once on the page, so its text has to
  // appear twice after "outer".
  writer.PlaceForm("Inner");
  writer.EndForm();
  writer.PlaceForm("Inner");
  Finish();
  EXPECT_EQ(RunJudge("pdftotext '" + folder + "out.pdf' -").substr(0, 17), "outer\ninner\ninner");
  // The first line stands above the pen.
  const PDFObj inner = GetResources().DictGet("XObject"_pdf).DictGet(doc.InternName("Inner"));
  // The box reaches 10 above the first baseline, and the line break adds 12 below it.
  EXPECT_EQ(inner.DictGet("BBox"_pdf).ArrayAt(3).GetInt(), 12 + 10);
}

TEST_F(PDFWriter, BlocksLongerThanAPageGoOn) {
  writer.BeginForm("Kept");
  writer.EndForm();
  writer.BeginForm();
  // The lines need 1200 points, more than any page has, so this block can't be kept together: 62
  // lines go on the first page and 38 on the second.
  for (i32 i = 0; i < 100; ++i) writer.Text(BVString::Format("line %d\n", i));
  writer.EndForm();
  writer.Text("end");
  Finish();
  EXPECT_EQ(CountPages(), 2);
  EXPECT_NE(RunJudge("pdftotext -f 2 '" + folder + "out.pdf' -").find("line 99\nend"),
            std::string::npos);
  ExpectNoWordsOverlap(folder + "out.pdf", 50);
}

TEST_F(PDFWriter, CommentsStayComments) {
  // Every line gets its own percent sign, or the "0 g" behind the break would be an operator. A
  // break at the end adds no further line.
  for (const auto& c : {std::pair{"", "% \n"}, {"a\n", "% a\n"}, {"a\r\n0 g", "% a\n% 0 g\n"}}) {
    EXPECT_EQ(Added([&] { writer.Cmd("Comment", c.first); }), c.second);
  }
  // Operators written directly may stroke or fill, so both colours are set before them.
  EXPECT_EQ(Added([&] { writer.Cmd("PDFWrite", "0 0 1 1 re f"); }),
            " 0 0 0 RG\n1 w\n 0 0 0 rg\n0 0 1 1 re f\n");
  const BVString rule = Added([&] { writer.Cmd("Separator", ""); });
  // The rule is as long as the room between the margins: 595.22 - 100 = 495.22.
  EXPECT_GE(rule.Find("0.00 0.00 m\n495.22 0.00 l\nS\n"), 0);
}

TEST_F(PDFWriter, Layers) {
  const BVString text = Added([&] {
    writer.BeginLayer("A b");
    writer.BeginLayer("A b");
    writer.BeginLayer("C");
    writer.EndLayer("A b");
    writer.EndLayer("Unknown");
    writer.EndLayer();
  });
  // A layer that is already open isn't opened again. Marked contents must nest, so ending the
  // outer layer closes the inner one first and opens it again afterwards. Ending an unknown layer
  // writes nothing.
  EXPECT_EQ(text, "/OC /A_b BDC\n/OC /C BDC\nEMC\nEMC\n/OC /C BDC\nEMC\n");
  EXPECT_ERROR(7, writer.EndLayer());
  Finish();
  EXPECT_EQ(doc.GetRoot().DictGet("OCProperties"_pdf).DictGet("OCGs"_pdf).ArraySize(), 2);
  EXPECT_TRUE(doc.GetRoot().DictGet("PageMode"_pdf).IsName("UseOC"_pdf));
}

TEST_F(PDFWriter, Images) {
  const auto image = BVNew<BVPixMap>();
  image->Create(40, 20, kColorRGB);
  for (i32 x = 0; x < 20; ++x) image->SetPixel(x, 5, BVVector(3, kColorRGB, 255, 0, 0));
  // Only the width is given, so the height follows from the picture: 20 * 80 / 40 = 40.
  EXPECT_GE(Added([&] { writer.PixMapImage(image.Get(), 80); }).Find(" q 80.00 0 0 40.00 "), 0);
  EXPECT_EQ(writer.GetY(), 792 - 40 - 12);
  writer.PixMapImage(image.Get());
  writer.BeginGraphic(100, 100);
  EXPECT_GE(Added([&] {
              // The missing width becomes 40 * 10 / 20 = 20, and without a place the picture
              // stands at the origin of the graphic.
              writer.PixMapImage(image.Get(), -1, 10);
            }).Find(" q 20.00 0 0 10.00 0.00 0.00 cm"),
            0);
  writer.EndGraphic();
  writer.SetOption("AllowDuplicateImages", "1");
  writer.PixMapImage(image.Get());
  EXPECT_ERROR(1, writer.Image(BVFileSpec("/dev/null")));
  Finish();
  const PDFObj images = GetResources().DictGet("XObject"_pdf);
  // The first three uses share one image, and the one that allows duplicates adds a second. The
  // file that couldn't be read leaves no entry.
  EXPECT_EQ(images.DictSize(), 2);
  EXPECT_EQ(ReadData(images.DictValueAt(0)).size(), 40u * 20 * 3);
}

TEST_F(PDFWriter, SpotColorsAndIntents) {
  writer.SetOption("SpotColor.Gold", "CMYK 0 20 60 20");
  writer.SetOption("SpotColor.Silver", "Lab 80 0 0");
  writer.AddDeviceNColorSpace("Spots", BVInkColorSpace(BVArray<BVString>{"Gold", "Silver"}));
  writer.SetOption("Color", "Spots 1 0.5");
  writer.SetOption("BlendingColorSpace", "CMYK");
  writer.FillRect(0, 0, 10, 10);
  Finish();
  const PDFObj space = GetResources().DictGet("ColorSpace"_pdf).DictGet(doc.InternName("Spots"));
  EXPECT_TRUE(space.ArrayAt(0).IsName("DeviceN"_pdf));
  // The blending space is recorded in the transparency group of the page.
  EXPECT_TRUE(GetPage(0).DictGet("Group"_pdf).DictGet("CS"_pdf).IsName("DeviceCMYK"_pdf));

  BVPDFWriter other;
  other.AddColorSpace("Nothing", "null");
  other.Begin();
  // The definition is accepted at first, and the error comes only when the document is ended.
  EXPECT_ERROR(42, other.End());
}

TEST_F(PDFWriter, ShortenedPaths) {
  writer.SetOption("Font", "Courier");
  // The path has 38 characters of 6 points and room for 20. The name of the file has to survive,
  // so dots replace a part before it.
  writer.ShortenPath("/folder/of/many/other/folders/file.txt", 6 * 20);
  const BVString text = writer.GetOutputText();
  EXPECT_GE(text.Find("..."), 0);
  EXPECT_GE(text.Find("file.txt)"), 0);
  EXPECT_LE(writer.GetX(), 50 + 6 * 20);
}

}  // namespace
