/*
 * Drives the HTML writer through its public calls and compares the markup with expected strings,
 * whole or in part. Record returns the output of one group of calls, while options stay set on the
 * writer from one recording to the next. Several tests use this to run the same calls before and
 * after an option changes. The image tests also need real files, which they write to temporary
 * paths first.
 */
#include "report/HTMLWriter.h"

#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "color/space/ColorTypes.h"
#include "image/codec/PixMapCodecs.h"

namespace {

// What a call writes.
template <class Write>
BVString Record(BVHTMLWriter& writer, Write write) {
  // Drops what Begin or an earlier recording has written, so that a test sees its own calls alone.
  writer.ClearOutput();
  write(writer);
  return writer.GetOutputText();
}

TEST(HTMLWriter, Page) {
  BVHTMLWriter writer;
  writer.SetOption("Title", "a <b>");
  writer.Begin();
  writer.End();
  EXPECT_EQ(writer.GetOutputText(),
            "<html>\n<head>\n"
            "<meta http-equiv=\"Content-Type\" content=\"text/html;charset=utf-8\">\n"
            "<title>a &lt;b&gt;</title>\n</head>\n<body>\n</body>\n</html>\n");
}

TEST(HTMLWriter, TextWithItsFormat) {
  BVHTMLWriter writer;
  // One "\r\n" must come out as a single "<br>", and "&" as an entity.
  const auto write = [](BVDocWriter& to) { to.Text("a&b\r\n"); };
  EXPECT_EQ(Record(writer, write), "<span style=\"font-size:10\">a&amp;b<br>\n</span>");
  writer.SetOption("Bold", "1");
  writer.SetOption("Font", "sans-serif");
  writer.SetOption("Color", "RGB 255 0 0");
  EXPECT_EQ(Record(writer, write),
            "<b><span style=\"font-size:10\"><span style=\"font-family:Helvetica,sans-serif\">"
            "<span style=\"color:#ff0000\"><font color=\"#ff0000\">a&amp;b<br>\n</font></span>"
            "</span></span></b>");
}

TEST(HTMLWriter, TextFromOutside) {
  BVHTMLWriter writer;
  // The control character \x01 vanishes while the characters around it become entities.
  EXPECT_EQ(writer.EscapeText("<script>\"&\x01\""), "&lt;script&gt;&quot;&amp;&quot;");
  // Valid UTF-8 stays as it is. The two single bytes below are not valid UTF-8, and all three
  // inputs end as the same letter.
  EXPECT_EQ(writer.EscapeText("\xC3\xA9"), "\xC3\xA9");
  EXPECT_EQ(writer.EscapeText("\x8E"), "\xC3\xA9");  // Mac OS Roman
  EXPECT_EQ(writer.EscapeText("\xE9"), "\xC3\xA9");  // Latin-1
  const BVString text = Record(writer, [](BVDocWriter& to) {
    // The label has a blank and a line break around it that the link lacks; both must still give
    // the same anchor name.
    to.Label(" My \"Label\"\n", "");
    to.Link("My \"Label\"", "<there>");
    to.Image(BVFileSpec("a\">.png"));
  });
  EXPECT_EQ(text,
            "<a name=\"My_&quot;Label&quot;\"></a><a href=\"#My_&quot;Label&quot;\">"
            "<span style=\"font-size:10\">&lt;there&gt;</span></a>"
            "<img src=\"a&quot;&gt;.png\" align=\"center\">");
}

TEST(HTMLWriter, TablesWithClasses) {
  BVHTMLWriter writer;
  // Begin reads the style sheet, so it has to be set before that call. Record then clears the head
  // of the page.
  writer.SetOption("StyleSheet", "td {}");
  writer.Begin();
  const BVString text = Record(writer, [](BVDocWriter& to) {
    to.BeginTable(2);
    // Three cells in two columns begin a second row and leave it incomplete: the output shows
    // "evenrow" and no closing "</tr>".
    for (const char* cell : {"1", "2", "3"}) to.TextCell(cell);
    to.EndTable();
  });
  EXPECT_EQ(text,
            "<table>\n<tr class=\" oddrow firstrow\"><td  class=\" column1 firstrow\">\n1</td>\n"
            "<td  class=\" column2 firstrow\">\n2</td>\n</tr>\n"
            "<tr class=\" evenrow\"><td  class=\" column1\">\n3</td>\n</table>\n");
}

TEST(HTMLWriter, TablesWithOptions) {
  BVHTMLWriter writer;
  // Three columns get two alignments and one width, so the third falls back to the centre that a
  // bordered table uses, and two columns have no width.
  writer.SetOption("CellAlign", "Right Left");
  writer.SetOption("CellWidths", "30");
  writer.SetOption("TableCellColor", "0 0 255");
  const BVString text = Record(writer, [](BVDocWriter& to) {
    to.BeginTable(3);
    for (i32 i = 0; i < 3; ++i) to.TextCell("");
    to.EndTable();
  });
  // Find gives a position, so 0 or more means that the text occurs.
  EXPECT_GE(text.Find("<colgroup>\n<col width=\"30\"><col><col></colgroup>\n"), 0);
  EXPECT_GE(text.Find("<tr><td align=\"right\" valign=\"center\" "
                      "style=\"border: #000000 1px solid;\" width=\"30\" bgcolor=\"#0000ff\">\n"),
            0);
  EXPECT_GE(text.Find("<td align=\"left\" "), 0);
  EXPECT_GE(text.Find("<td align=\"center\" "), 0);
}

TEST(HTMLWriter, GraphicsAsSVG) {
  BVHTMLWriter writer;
  // The height of 100 turns every y around: the circle at 10 lands at 90. The second Line has no
  // Move before it and must start where the first one ended.
  const auto draw = [](BVDocWriter& to) {
    to.BeginGraphic(200, 100);
    to.FillRect(10, 10, 20, 30);
    to.DrawCircle(10.5, 10, 5);
    to.Move(0, 0);
    to.Line(10, 10);
    to.Line(20, 0);
    to.DrawText("<", 1, 2);
    to.EndGraphic();
  };
  // Without "UseSVG" the same calls write nothing at all.
  EXPECT_EQ(Record(writer, draw), "");
  writer.SetOption("UseSVG", "1");
  EXPECT_EQ(Record(writer, draw),
            "<svg width=\"200\" height=\"100\">"
            "<rect x=\"10\" y=\"60\" width=\"20\" height=\"30\" fill=\"#000000\"/>"
            "<circle cx=\"10.5\" cy=\"90\" r=\"5\" fill=\"none\" stroke=\"#000000\"/>"
            "<line x1=\"0\" y1=\"100\" x2=\"10\" y2=\"90\" stroke=\"#000000\"/>"
            "<line x1=\"10\" y1=\"90\" x2=\"20\" y2=\"100\" stroke=\"#000000\"/>"
            "<text x=\"1\" y=\"98\">&lt;</text></svg>");
}

TEST(HTMLWriter, ImagesInsideThePage) {
  const BVFileSpec spec = BVFileSpec::MakeTemporary("image", BVFileSpec::kPNG);
  BVFileRemover remover;
  remover.Add(spec);
  BVFile file(spec, BVFile::kWrite);
  // These bytes are no real PNG, which is enough because both sizes are given below and the image
  // is never opened as a picture. Four bytes make the base64 text end in padding.
  file.PutText("abc\xFF");
  file.Close();

  BVHTMLWriter writer;
  writer.SetOption("InlineImages", "true");
  // Sizes are rounded to whole pixels: 10.4 becomes 10.
  EXPECT_EQ(Record(writer, [&](BVDocWriter& to) { to.Image(spec, 10.4, 20); }),
            "<img src=\"data:image/png;base64,YWJj/w==\" width=\"10\" height=\"20\" "
            "align=\"center\">");
  // "InlineImages" is still on, and a TIFF has no data URL. Both sizes are left out, so the error
  // comes from there and not from measuring the image.
  EXPECT_ERROR(1, writer.Image(BVFileSpec("a.tif")));
}

TEST(HTMLWriter, ImagesKeepTheirProportions) {
  const BVFileSpec spec = BVFileSpec::MakeTemporary("image", BVFileSpec::kTIFF);
  BVFileRemover remover;
  remover.Add(spec);
  const BVPtr<BVPixMap> image = NewPixMapForFile(spec);
  // A real image this time, since its size is read from the file. At 40 by 20, height 10 asks for
  // width 20, and width 10 for height 5.
  image->Create(40, 20, kColorRGB);
  image->Write(spec);
  BVHTMLWriter writer;
  EXPECT_GE(Record(writer, [&](BVDocWriter& to) { to.Image(spec, -1, 10); }).Find("width=\"20\""),
            0);
  EXPECT_GE(Record(writer, [&](BVDocWriter& to) { to.Image(spec, 10); }).Find("height=\"5\""), 0);
}

}  // namespace
