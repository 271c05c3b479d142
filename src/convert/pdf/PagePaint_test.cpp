#include "convert/pdf/PagePaint.h"

#include <gtest/gtest.h>

#include "convert/pdf/PageColors.h"
#include "pdf/document/PageTree.h"
#include "pdf/filter/Filter_test.h"
#include "pdf/object/Doc_test.h"

namespace {

TEST(PagePaint, TellsWhatOverprints) {
  const struct {
    const char* content;
    bool printsOverOthers;
    const char* spots = "";
  } cases[] = {
      {"1 0 0 rg 0 0 9 9 re f 0.5 G 0 0 m 9 9 l S", false},
      {"1 0 0 rg 0 0 9 9 re f 1 0 0 0 k", false},  // paints nothing with it
      {"1 0 0 0 k 0 0 9 9 re f", false},
      {"/Form Do", false},
      {"/Over gs 0 1 0 0 k 0 0 9 9 re f", false},  // over paper
      {"1 0 0 rg 0 0 9 9 re f /Over gs 0 1 0 0 k 0 0 9 9 re f", true},
      {"1 0 0 rg 0 0 9 9 re f /Over gs 0 0 0 1 k 0 0 9 9 re f", false},
      {"1 0 0 rg 0 0 9 9 re f /Over gs 0 0 0 .2 k 0 0 9 9 re f", true},
      {"1 0 0 rg 0 0 9 9 re f /Over gs 0 1 0 0 k /Stencil Do", true},
      {"1 0 0 rg 0 0 9 9 re f /Over gs 0 0 0 1 k /Stencil Do", false},
      {"1 0 0 rg 0 0 9 9 re f /Over gs /Nero cs 1 scn 0 0 9 9 re f", false},
      {"1 0 0 rg 0 0 9 9 re f /Over gs /Varnish cs 1 scn 0 0 9 9 re f", true, "Varnish"},
      {"1 0 0 rg 0 0 3 3 re f /Over gs /Varnish cs 1 scn 6 6 3 3 re f", false},  // beside it
      {"1 0 0 rg 0 0 3 3 re f /Over gs /Varnish cs 1 scn 2 2 3 3 re f", true, "Varnish"},
      {"1 0 0 rg 0 0 9 9 re f /Over gs /Varnish CS 1 SCN 0 0 9 9 re S", true},
      {"1 0 0 rg 0 0 9 9 re f /Over gs /Form Do", true},
      {"/Form Do /Over gs /Form Do", true},
      {"/Plain Do /Over gs /Plain Do 0 1 0 0 k /Plain Do", true},
      {"1 0 0 rg 0 0 9 9 re f /Over gs 0 0 1 rg 0 0 9 9 re f", false},  // hides anyway
      {"/Pattern cs /Light scn 0 0 9 9 re f", false},
      {"1 0 0 rg 0 0 9 9 re f /Over gs /Pattern cs /Inks scn 0 0 9 9 re f", true},
  };
  for (const auto& c : cases) {
    const std::string tint =
        "/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 0 0 .1]>>";
    const auto makeGradient = [](const std::string& space, const std::string& color) {
      return "<</PatternType 2/Shading<</ShadingType 2/Coords[0 0 9 0]/ColorSpace/" + space +
             "/Function<</FunctionType 2/Domain[0 1]/N 1/C0[" + color + "]/C1[" + color + "]>>>>>>";
    };
    const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
    document->Open(MakeInput(MakePDF(
        {"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]/Count 1>>",
         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R/Resources<</Pattern<</Light " +
             makeGradient("DeviceRGB", "1 0 0") + "/Inks " + makeGradient("DeviceCMYK", "1 0 0 0") +
             ">>/XObject<</Form 5 0 R/Plain 6 0 R/Stencil 7 0 R>>"
             "/ExtGState<</Over<</OP true/OPM 1>>>>/ColorSpace<</Varnish[/Separation/Varnish" +
             tint + "]/Nero[/Separation/NERO" + tint + "]>>>>>>",
         MakeStreamObject("", c.content),
         MakeStreamObject("/Type/XObject/Subtype/Form/BBox[0 0 9 9]", "0 1 0 0 k 0 0 9 9 re f"),
         MakeStreamObject("/Type/XObject/Subtype/Form/BBox[0 0 9 9]", "0 0 9 9 re f"),
         MakeStreamObject("/Subtype/Image/ImageMask true/Width 8/Height 1", "0")})));
    const PDFPagePaint paint = LookAtPDFPagePaint(GetPDFPages(document.Get())[0]);
    EXPECT_EQ(paint.printsOverOthers, c.printsOverOthers) << c.content;
    EXPECT_EQ(BVString::Join(paint.spotsOverOthers.GetChannelNames(), " "), c.spots) << c.content;
  }
}

// Else a picture of the page would be gray.
TEST(PagePaint, FormsPaintInTheColorsOfEachPlace) {
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  document->Open(MakeInput(
      MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]/Count 1>>",
               "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</Plain 5 0 R>>>>>>",
               MakeStreamObject("", "0.4 g /Plain Do 1 0 0 rg /Plain Do"),
               MakeStreamObject("/Type/XObject/Subtype/Form/BBox[0 0 9 9]", "0 0 9 9 re f")})));
  EXPECT_TRUE(FindPDFPageColors(GetPDFPages(document.Get())[0]).hasRGB);
}

TEST(PagePaint, FindsColorsOfStencilsGlyphsAndData) {
  const struct {
    const char* content;
    bool hasRGB;
  } cases[] = {
      {"1 0 0 rg /Stencil Do", true},
      {"1 0 0 rg 0 g /Stencil Do", false},
      {"1 0 0 rg BI /IM true /W 8 /H 1 ID 0 EI", true},
      {"BT /Drawing 9 Tf (a) Tj ET", true},
      {"BT /Shape 9 Tf (a) Tj ET", false},  // which has the colour of its text
      {"1 0 0 rg BT /Shape 9 Tf (a) Tj ET", true},
      {"/Photo Do", true},
  };
  const std::string font = "<</Subtype/Type3/FontBBox[0 0 9 9]/CharProcs<</a ";
  for (const auto& c : cases) {
    const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
    document->Open(MakeInput(MakePDF(
        {"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]/Count 1>>",
         "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</Drawing " + font +
             "5 0 R>>>>/Shape " + font + "6 0 R>>>>>>/XObject<</Stencil 7 0 R/Photo 8 0 R>>>>>>",
         MakeStreamObject("", c.content), MakeStreamObject("", "9 0 d0 1 0 0 rg 0 0 9 9 re f"),
         MakeStreamObject("", "9 0 0 0 9 9 d1 1 0 0 rg 0 0 9 9 re f"),
         MakeStreamObject("/Subtype/Image/ImageMask true/Width 8/Height 1", "0"),
         MakeStreamObject("/Subtype/Image/Filter/JPXDecode/Width 17/Height 11",
                          ReadFixture("rgb8.jp2"))})));
    EXPECT_EQ(FindPDFPageColors(GetPDFPages(document.Get())[0]).hasRGB, c.hasRGB) << c.content;
  }
}

// Stamps are drawn on the page.
TEST(PagePaint, CountsNotes) {
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  document->Open(MakeInput(
      MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]/Count 1>>",
               "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Annots[4 0 R]/Contents 6 0 R>>",
               "<</Subtype/Stamp/F 4/Rect[0 0 9 9]/AP<</N<</On 5 0 R>>>>>>",
               MakeStreamObject("/Type/XObject/Subtype/Form/BBox[0 0 9 9]"
                                "/Resources<</ExtGState<</Over<</OP true/OPM 1>>>>>>",
                                "1 0 0 0 k 0 0 9 9 re f /Over gs 0 1 0 0 k 0 0 9 9 re f"),
               MakeStreamObject("", "0 0 1 0 k 0 0 9 9 re f")})));
  const PDFObj page = GetPDFPages(document.Get())[0];
  EXPECT_TRUE(LookAtPDFPagePaint(page).printsOverOthers);
  EXPECT_EQ(FindPDFPageColors(page).spaces.size(), 1u);  // both have the same
}

}  // namespace
