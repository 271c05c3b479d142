/*
 * Checks the widths, codes and PDF objects of fonts: built-in ones, small AFM and TTX texts parsed
 * in place, and files put into a test folder and found by name. As fonts stay registered by name,
 * the tests with files give each font a name of its own. Objects are read back from the document
 * to see widths, character maps and embedded programs, and one test goes through the PDF writer
 * and opens its output again.
 */
#include "report/FontMetric.h"

#include <thread>
#include <vector>

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "pdf/object/Doc_test.h"
#include "report/PDFWriter.h"

namespace {

// The line ends of two characters and the empty line must not disturb the counting of lines. Two
// glyphs have no code, and one kerning pair names a glyph that is not there.
constexpr char kAFM[] =
    "StartFontMetrics 4.1\r\nEncodingScheme AdobeStandardEncoding\r\n\r\nStartCharMetrics 4\r\n"
    "C 65 ; WX 700 ; N A ; B 0 0 1 1 ;\r\nC 86 ; WX 600 ; N V ;\r\n"
    "C -1 ; WX 500 ; N eacute ;\r\nC -1 ; WX 400 ; N Euro ;\r\nEndCharMetrics\r\n"
    "StartKernData\r\nStartKernPairs 3\r\nKPX A V -50\r\nKPX A missing -10\r\nKPX V A -60\r\n"
    "EndKernPairs\r\nEndKernData\r\nEndFontMetrics\r\n";

// With 2000 units to the text size, the widths 1400 and 1000 come out as 700 and 500. "A" and
// alpha share glyph 1, one code is written without 0x, and the subtable of platform 1 must be
// ignored.
constexpr char kTTX[] =
    "<ttFont><GlyphOrder><GlyphID name='.notdef'/><GlyphID name='A'/><GlyphID name='b'/>"
    "</GlyphOrder><head><unitsPerEm value='2000'/></head>"
    "<hmtx><mtx name='A' width='1400' lsb='0'/><mtx name='b' width='1000'/></hmtx>"
    "<cmap><tableVersion version='0'/><cmap_format_0 platformID='1' platEncID='0' language='0'>"
    "<map code='0x8a' name='A'/></cmap_format_0><cmap_format_4 platformID='3' platEncID='1' "
    "language='0'>"
    "<map code='0x41' name='A'/><map code='62' name='b'/><map code='0x3b1' name='A'/>"
    "</cmap_format_4></cmap></ttFont>";

TEST(FontMetric, StandardFonts) {
  const BVFontMetric* helvetica = BVFontMetric::Find("Helvetica");
  ASSERT_TRUE(helvetica);
  EXPECT_EQ(BVFontMetric::Find("Helvetica"), helvetica);
  EXPECT_EQ(helvetica->GetTextWidth("A"), 667);
  EXPECT_NEAR(helvetica->GetTextWidth("AV"), 667 + 667 - 70, 2);
  EXPECT_EQ(helvetica->GetTextWidth(""), 0);
  // The control character after "Wide" adds nothing, so the width is 4 * 600 = 2400. The u with a
  // ring has no place in Windows-1252 and is measured through the alternative encoding.
  const struct {
    const char *font, *text;
    i32 width;
  } cases[] = {
      {"Helvetica", "i", 222},
      {"Helvetica", "\xC3\xA9", 556},  // é
      {"Helvetica", "\xC5\xAF", 556},  // ů
      {"Helvetica-BoldOblique", "a", 556},
      {"Times-Roman", "A", 722},
      {"Times-Roman", "a", 444},
      {"Times-Italic", "A", 611},
      {"Courier-Bold", "Wide\x01", 2400},
      {"Courier", "\xE2\x82\xAC", 600},
      {"Symbol", "a", 631},
      {"ZapfDingbats", "!", 974},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(BVFontMetric::Find(c.font)->GetTextWidth(c.text), c.width) << c.font << " " << c.text;
  }
  EXPECT_EQ(BVFontMetric::Find("Symbol")->GetCodeOfGlyph("alpha"), 97);
  EXPECT_EQ(BVFontMetric::Find("Nobody"), nullptr);
  EXPECT_ERROR(9, BVFontMetric::Find("Nobody", false, "/", true));
}

TEST(FontMetric, CharactersThatTheFontLacks) {
  const BVFontMetric* font = BVFontMetric::Find("Times-Roman");
  EXPECT_EQ(font->GetShown(0x4E00).code, '?');
  EXPECT_EQ(font->GetShown(0x394).code, 'd');  // as in the name of a colour difference
  EXPECT_EQ(font->GetShown('\t').code, ' ');
  // Control characters do not become "?", as the filling of gaps starts at the space. The tab
  // above has a code only through its alias.
  EXPECT_EQ(font->GetShown(1).code, -1);
  // Windows-1252 has the euro at 0x80, so it needs no alternative code, unlike the last character
  // here.
  EXPECT_EQ(font->GetShown(0x20AC).code, 0x80);
  EXPECT_FALSE(font->GetShown(0x20AC).isAlternative);
  EXPECT_TRUE(font->GetShown(0x142).isAlternative);  // ł
}

TEST(FontMetric, AFM) {
  BVFontMetric font("Test");
  font.ParseAFM(kAFM);
  // 1890 in all. Both pairs count, as kerning depends on which letter comes first.
  EXPECT_EQ(font.GetTextWidth("AVA"), 700 + 600 + 700 - 50 - 60);
  EXPECT_EQ(font.GetTextWidth("\xC3\xA9"), 500);
  // These are codes in the font's own encoding, given out from 256 in the order of the lines. In
  // text the euro is 0x80 instead.
  EXPECT_EQ(font.GetCodeOfGlyph("eacute"), 256);
  EXPECT_EQ(font.GetCodeOfGlyph("Euro"), 257);
  // 300 lies above 255 and was not given out by the parser, and CH is a key that it refuses; both
  // must raise an error.
  for (const char* text : {"StartCharMetrics 1\nC 300 ; N a ;", "StartCharMetrics 1\nCH <20> ;"}) {
    BVFontMetric broken("Broken");
    EXPECT_ERROR(1, broken.ParseAFM(text));
  }
}

TEST(FontMetric, TTX) {
  BVFontMetric font("Test");
  font.ParseTTX(kTTX);
  EXPECT_TRUE(font.IsUnicode());
  // The last character adds 0, because this font has no glyph for "?" and a Unicode font keeps its
  // gaps.
  EXPECT_EQ(font.GetTextWidth("Ab\xCE\xB1?"), 700 + 500 + 700);
  EXPECT_EQ(font.GetShown(0x3B1).code, 1);
  EXPECT_EQ(font.GetShown('?').code, -1);
  EXPECT_EQ(font.GetShown(0x8A).code, -1);  // the Macintosh's "ä" is none in Unicode
  const BVString text = kTTX;
  for (const char* table : {"GlyphOrder", "cmap", "hmtx"}) {
    BVFontMetric broken("Broken");
    EXPECT_ERROR(19, broken.ParseTTX(text.Replace(table, "other"))) << table;
  }
  // An empty text has no root element, which raises the same error as a missing table.
  EXPECT_ERROR(19, BVFontMetric("Broken").ParseTTX(""));
}

class FontFiles : public TestFolder {};

TEST_F(FontFiles, EmbeddedWhole) {
  Put("True.ttx", kTTX);
  Put("True.ttf", "outlines");
  Put("Open.ttx", kTTX);
  Put("Open.otf", "OTTO outlines");
  PDFDoc doc;
  for (const char* name : {"True", "Open"}) {
    const BVFontMetric* metric = BVFontMetric::Find(name, false, folder.c_str(), true);
    const PDFObj font = metric->MakePDFFont(&doc, false);
    const PDFObj descendant = font.DictGet("DescendantFonts"_pdf).ArrayAt(0);
    const PDFObj widths = descendant.DictGet("W"_pdf);
    // Two glyphs, each with a code and an array: 1 [700] 2 [500]. The glyph .notdef has no entry,
    // as hmtx does not list it.
    ASSERT_EQ(widths.ArraySize(), 4);
    EXPECT_EQ(widths.ArrayAt(0).GetInt(), 1);
    EXPECT_EQ(widths.ArrayAt(1).ArrayAt(0).GetInt(), 700);
    const std::string characters =
        ReadData(font.DictGet(doc.InternName("ToUnicode")), PDFStream::kHeld);
    // Glyph 1 shows "A" and alpha. Nothing is passed as written here, so the character below 256
    // is taken.
    EXPECT_NE(characters.find("2 beginbfchar\n<0001> <0041>\n"), std::string::npos) << characters;

    const bool isOpen = *name == 'O';
    const PDFAtom key = isOpen ? doc.InternName("FontFile3") : "FontFile2"_pdf;
    const PDFObj file = descendant.DictGet("FontDescriptor"_pdf).DictGet(key);
    EXPECT_EQ(ReadData(file, PDFStream::kHeld), isOpen ? "OTTO outlines" : "outlines");
    // The text "outlines" has 8 bytes. The other kind of program gets no Length1, so the default
    // of 0 comes back.
    EXPECT_EQ(file.DictGetInt("Length1"_pdf, 0), isOpen ? 0 : 8);
  }
  // The metric is found without any outlines beside it; the error comes only when the font is to
  // be embedded.
  Put("Lost.ttx", kTTX);
  EXPECT_THROW(BVFontMetric::Find("Lost", false, folder.c_str())->MakePDFFont(&doc, false),
               BVError);
}

// Hosts may bring a font without its bold one. One glyph shows "A" and "\u03b1" here: searches find
// what was written. A "?" for what the font lacks is found as such.
TEST_F(FontFiles, OneFontIsEnough) {
  // Glyph 2 now shows "?" instead of "b", so there is something to fall back on for the character
  // that the font lacks.
  Put("Single.ttx", BVString(kTTX).Replace("code='62'", "code='3f'").CStr());
  Put("Single.ttf", "outlines");
  BVPDFWriter writer;
  writer.SetOption("FontPath", folder.c_str());
  writer.SetOption("Font", "Single");
  writer.SetOption("Bold", "1");
  writer.Begin();
  writer.Text("\u03b1\u4e00");
  writer.End();
  const BVArray<u8> bytes = writer.GetText();
  PDFDoc doc;
  doc.Open(BVNew<BVBuffer>(bytes.GetData(), static_cast<u64>(bytes.GetCount())));
  const PDFObj font = doc.GetRoot()
                          .DictGet("Pages"_pdf)
                          .DictGet("Resources"_pdf)
                          .DictGet("Font"_pdf)
                          .DictGet(doc.InternName("F1"));
  const std::string characters = ReadData(font.DictGet(doc.InternName("ToUnicode")));
  EXPECT_NE(characters.find("<0001> <03b1>\n<0002> <003f>"), std::string::npos) << characters;
}

TEST_F(FontFiles, ReadOnceByAllThreads) {
  Put("Shared.afm", kAFM);
  const BVFontMetric* found[8] = {};
  i32 widths[8] = {};
  std::vector<std::thread> threads;
  // Each thread writes to its own slots, so the test needs no lock. Equal pointers show that one
  // object was registered and shared by all.
  for (i32 i = 0; i < 8; ++i) {
    threads.emplace_back([&, i] {
      found[i] = BVFontMetric::Find("Shared", false, folder.c_str());
      widths[i] = found[i]->GetTextWidth("AV");
    });
  }
  for (std::thread& thread : threads) thread.join();
  for (i32 i = 0; i < 8; ++i) {
    EXPECT_EQ(found[i], found[0]);
    // 700 + 600 - 50, which also shows that no thread saw a font without its kerning.
    EXPECT_EQ(widths[i], 1250);
  }
}

TEST(FontMetric, ObjectsOfSimpleFonts) {
  PDFDoc doc;
  const auto make = [&](const char* name, bool alternative) {
    return BVFontMetric::Find(name)->MakePDFFont(&doc, alternative);
  };
  const PDFObj plain = make("Helvetica-Bold", false);
  EXPECT_TRUE(plain.IsRef());
  // The entries are Type, Subtype, BaseFont and Encoding; a simple font is written without widths
  // or a descriptor.
  EXPECT_EQ(plain.DictSize(), 4);
  EXPECT_STREQ(plain.DictGet("BaseFont"_pdf).GetName().CStr(), "Helvetica-Bold");
  EXPECT_STREQ(plain.DictGet("Encoding"_pdf).GetName().CStr(), "WinAnsiEncoding");
  EXPECT_FALSE(make("Symbol", false).DictHas("Encoding"_pdf));

  const PDFObj differences =
      make("Times-Roman", true).DictGet("Encoding"_pdf).DictGet("Differences"_pdf);
  const i32 code = BVFontMetric::Find("Times-Roman")->GetShown(0x16F).code;
  const i32 first = differences.ArrayAt(0).GetInt();
  // Entry 0 holds the first code, so the name for a code stands at 1 + code - first.
  EXPECT_STREQ(differences.ArrayAt(1 + code - first).GetName().CStr(), "uring");
}

}  // namespace
