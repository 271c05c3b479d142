/*
 * Converts small documents built in memory and compares the report's lists, joined with "|", with
 * the expected text. The first test covers the kinds of finds and how the settings move them; the
 * next ones share forms, tiles, fonts and annotations between two pages, which must both be named.
 * The rest feeds in portfolios, odd annotations, a damaged glyph and deeply nested forms. The
 * report is cleared between conversions within a test, so that each list belongs to one of them.
 */
#include "convert/pdf/Leftovers.h"

#include "convert/pdf/Conversion_test.h"

namespace {

class Leftovers : public PDFConversion {
 protected:
  // Without this RGB would not count as a colour to be converted, and there would be no leftovers
  // to find.
  void SetUp() override { matcher_.GetColorSpaceEntry(kUseVector, kColorRGB).converts = true; }
};

TEST_F(Leftovers, ThePagesAreNamed) {
  const std::string resources =
      "/Resources<</Font<</F 7 0 R>>/ExtGState<</G<</BM/Multiply>>/T<</TR 9 0 R>>/I<</TR/Identity>>"
      ">>>>/Group<</S/Transparency/CS/DeviceRGB>>/Annots[5 0 R]";
  // These become objects 5 to 10. Of the annotation's three rectangles only the blue one counts,
  // as gray and CMYK may stay. Glyph a begins with d0 and counts; glyph b begins with d1 and takes
  // the colour of its text, so the font adds 1.
  const std::vector<std::string> objects = {
      "<</Type/Annot/AP<</N 6 0 R>>>>",
      MakeFormObject("", "0 0 1 rg 1 1 1 1 re f 0 g 1 1 1 1 re f 0 1 0 0 k 1 1 1 1 re f"),
      "<</Type/Font/Subtype/Type3/CharProcs<</a 8 0 R/b 10 0 R>>>>",
      MakeStreamObject("", "9 0 d0 1 0 0 rg 1 1 1 1 re f"),
      "<</FunctionType 2/Domain[0 1]/N 2>>",
      MakeStreamObject("", "9 0 0 0 9 9 d1 1 0 0 rg 1 1 1 1 re f"),
  };
  const std::string blended = "/G gs 1 0 0 rg 1 1 1 1 re f 2 2 1 1 re f ";
  Convert(blended + "/T gs /I gs", resources, objects, {{"ConvertTransparencies", "0"}});
  EXPECT_EQ(GetList("PagesToCheck"),
            "Page 1: 1 in RGB, annotations|Page 1: 1 in RGB, glyphs of a font|"
            "Page 1: 2 in RGB, blend mode|"
            "Page 1: transfer functions that were made for the old colors|"
            "Page 1: transparency is mixed in CMYK, and was in RGB");
  // Three lines carry ColorsNotConverted, but the list has it once.
  EXPECT_EQ(GetList("Warning"), "ColorsNotConverted|TransferFunctions");

  // A picture of the page has none of the old colours; this note lies beside it.
  report_.Clear();
  // With both drawing settings on, the glyphs and the blended objects move to the list
  // kUnlessDrawn. The annotation has no flag that makes it print, so it stays here.
  Convert(blended + "/T gs /I gs", resources, objects,
          {{"ConvertTransparencies", "0"}, {"TR_Preprocessing", "1"}, {"TR_Rasterize", "1"}});
  EXPECT_EQ(GetList("PagesToCheck"),
            "Page 1: 1 in RGB, annotations|"
            "Page 1: transfer functions that were made for the old colors|"
            "Page 1: transparency is mixed in CMYK, and was in RGB");

  // Where RGB is to stay, nothing is left over.
  report_.Clear();
  matcher_.GetColorSpaceEntry(kUseVector, kColorRGB).converts = false;
  Convert("n", "/Annots[5 0 R]", objects);
  EXPECT_EQ(GetList("PagesToCheck"), "");
}

// Each was told for the first page alone that had it.
TEST_F(Leftovers, WhatPagesShareIsToldForEachOfThem) {
  struct Case {
    const char* what;
    std::string content, resources;
    std::vector<std::string> objects;
    const char* line;
  };
  // The text is red and PreserveText keeps it so, which gives one leftover wherever these words
  // are painted.
  const std::string words = "1 0 0 rg BT /F 9 Tf (a) Tj ET ",
                    group = "/Group<</S/Transparency/CS/DeviceRGB>>",
                    tiles = "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9";
  const std::vector<Case> cases = {
      {"a form that two draw twice",
       "/A Do /A Do",
       "/XObject<</A 6 0 R>>",
       {MakeFormObject("", words)},
       "1 in RGB, text"},
      {"a form within a form",
       "/B Do",
       "/XObject<</B 7 0 R>>",
       {MakeFormObject("", words), MakeFormObject("/Resources<</XObject<</A 6 0 R>>>>", "/A Do")},
       "1 in RGB, text"},
      {"tiles",
       "/Pattern cs /P scn 1 1 1 1 re f",
       "/Pattern<</P 6 0 R>>",
       {MakeStreamObject(tiles, words)},
       "1 in RGB, text"},
      {"a group",
       "/A Do",
       "/XObject<</A 6 0 R>>",
       {MakeFormObject(group, "n")},
       "transparency is mixed in CMYK, and was in RGB"},
      {"a form that changes tones",
       "/A Do",
       "/XObject<</A 6 0 R>>",
       {MakeFormObject("/Resources<</ExtGState<</T<</TR 7 0 R>>>>>>", "/T gs"),
        "<</FunctionType 2/Domain[0 1]/N 2>>"},
       "transfer functions that were made for the old colors"},
      {"colored glyphs",
       "n",
       "/Font<</F 6 0 R>>",
       {"<</Type/Font/Subtype/Type3/CharProcs<</a 7 0 R>>>>",
        MakeStreamObject("", "9 0 d0 1 0 0 rg 1 1 1 1 re f")},
       "1 in RGB, glyphs of a font"},
  };
  for (const Case& row : cases) {
    // Five objects come first, so those of a row begin at 6. Both pages use the same content and
    // inherit the same resources.
    std::vector<std::string> objects = {
        "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]/Resources<<" + row.resources +
            ">>>>",
        "<</Type/Page/Parent 2 0 R/Contents 5 0 R>>",
        "<</Type/Page/Parent 2 0 R/Contents 5 0 R>>",
        MakeStreamObject("", row.content),
    };
    objects.insert(objects.end(), row.objects.begin(), row.objects.end());
    report_.Clear();
    ConvertFile(MakePDF(objects), {{"PreserveText", "1"}});
    const std::string line = row.line;
    // The first row draws its form twice on each page and still expects 1, not 2.
    EXPECT_EQ(GetList("PagesToCheck"), "Page 1: " + line + "|Page 2: " + line) << row.what;
  }
}

// Both pages refer to one array. The second page skips the walk, as the array was seen, and gets
// the finds stored for it.
TEST_F(Leftovers, AnnotationsThatPagesShareAreToldForEachOfThem) {
  ConvertFile(
      MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R 4 0 R]/Count 2>>",
               "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Annots 5 0 R>>",
               "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Annots 5 0 R>>",
               "[<</Type/Annot/AP<</N 6 0 R>>>>]", MakeFormObject("", "0 0 1 rg 1 1 1 1 re f")}),
      {});
  EXPECT_EQ(GetList("PagesToCheck"), "Page 1: 1 in RGB, annotations|Page 2: 1 in RGB, annotations");
}

// What people see of it is not its pages, but the files that come with them.
TEST_F(Leftovers, PortfoliosAreTold) {
  // The line names no page, since it is about the document as a whole.
  catalog_ = "/Collection<</View/D>>";
  Convert("n", "");
  EXPECT_EQ(GetList("PagesToCheck"), "Portfolio: its documents are not converted");
  EXPECT_EQ(GetList("Warning"), "ColorsNotConverted");
}

// One of them must not end the job, nor hide the one behind it.
TEST_F(Leftovers, OddAnnotationsCostThemselvesAlone) {
  // Each odd one stands before the good one, which is reached only if the loop goes on. The AS
  // that is a string leads to the same form 6; were it taken as a state, the count would be 2.
  for (const char* odd : {"7", "<</F(4)/AP<<>>>>", "<</AP[6 0 R]>>", "<</Parent 3/AP<</N 7>>>>",
                          "<</AS(On)/AP<</N<</On 6 0 R>>>>>>", "<</FT/Sig/F(4)/AP<</N 7>>>>"}) {
    report_.Clear();
    Convert("n", std::string("/Annots[") + odd + " 5 0 R]",
            {"<</Type/Annot/AP<</N 6 0 R>>>>", MakeFormObject("", "1 0 0 rg 1 1 1 1 re f")});
    EXPECT_EQ(GetList("PagesToCheck"), "Page 1: 1 in RGB, annotations") << odd;
  }
}

// Each damaged glyph took as long as a hundred thousand of them.
TEST_F(Leftovers, DamagedGlyphsAreReadOnce) {
  Convert("n", "/Resources<</Font<</F 5 0 R>>>>",
          {"<</Type/Font/Subtype/Type3/CharProcs<</a 6 0 R>>>>",
           MakeStreamObject("/Filter/ASCIIHexDecode", "4G>")});
  EXPECT_EQ(GetList("Damage"),
            "object 6: the content ends at damaged data: ASCIIHexDecode: Invalid character");
}

// Forms that paint the next one twice, or go deeper than any stack.
TEST_F(Leftovers, FormsOfStrangers) {
  // Each form paints one rectangle and the next form twice, so 40 of them come to 2^40 - 1 objects
  // and the sum stops at its limit. Remembered counts keep this from taking as many scans. With
  // 20000 the nesting limit ends the recursion; 30 levels already exceed 1000000000.
  for (const int depth : {40, 20000}) {
    std::vector<std::string> objects = {"<</Type/Annot/AP<</N 6 0 R>>>>"};
    for (int i = 0; i < depth; ++i) {
      const std::string next = std::to_string(i + 7);
      objects.push_back(MakeFormObject("/Resources<</XObject<</F " + next + " 0 R>>>>",
                                       "1 0 0 rg 1 1 1 1 re f /F Do /F Do"));
    }
    report_.Clear();
    Convert("n", "/Annots[5 0 R]", objects);
    EXPECT_EQ(GetList("PagesToCheck"), "Page 1: 1000000000 in RGB, annotations");
  }
}

}  // namespace
