#include "convert/pdf/PageColors.h"

#include <gtest/gtest.h>

#include "color/space/ColorTypes.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/PageTree.h"
#include "pdf/object/Doc_test.h"

namespace {

// The colours of a picture of the page depend on them.
TEST(PDFPageColors, AreFoundBehindWhateverIsPainted) {
  constexpr const char* kFirst[] = {"",
                                    "BI /W 1 /H 1 /BPC 8 /CS /G ID a EI",
                                    "BI /W 1 /H 1 /IM true ID a EI",
                                    "/Image Do",
                                    "/Bad cs 1 scn 0 0 9 9 re f",
                                    "/Missing Do",
                                    "/Pattern cs /Missing scn 0 0 9 9 re f"};
  for (const std::string first : kFirst) {
    const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
    document->Open(MakeInput(
        MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                 "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</Image 5 0 R>>"
                 "/ColorSpace<</Bad[/Separation(x)]>>>>>>",
                 MakeStreamObject("", first + " 1 0 0 0 k 0 0 9 9 re f"),
                 MakeStreamObject("/Subtype/Image/Width 1/Height 1/Filter/JPXDecode", "bad")})));
    const PDFPageColors colors = FindPDFPageColors(GetPDFPages(document.Get())[0]);
    EXPECT_TRUE(colors.hasCMYK) << first;
    EXPECT_FALSE(colors.hasRGB) << first;
  }
}

// What a stamp shows is looked at once, and counts for each page that has it.
TEST(PDFPageColors, OfSharedStampsBelongToAllTheirPages) {
  const std::string page = "<</Type/Page/Parent 2 0 R/Annots",
                    stamp = "<</Subtype/Stamp/F 4/Rect[0 0 9 9]/AP<</N ";
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  document->Open(MakeInput(
      MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3>>",
               page + "[6 0 R 6 0 R]>>", page + "[7 0 R 6 0 R]>>", page + "[7 0 R]>>",
               stamp + "8 0 R>>>>", stamp + "9 0 R>>>>",
               MakeStreamObject("/Subtype/Form/BBox[0 0 9 9]", "1 0 0 rg 0 0 9 9 re f"),
               MakeStreamObject("/Subtype/Form/BBox[0 0 9 9]", "1 0 0 0 k 0 0 9 9 re f")})));
  PDFPageColorFinder finder;
  for (i32 i = 0; i < 3; ++i) {
    const PDFPageColors colors = finder.Find(GetPDFPages(document.Get())[i]);
    EXPECT_EQ(colors.hasRGB, i < 2) << i;
    EXPECT_EQ(colors.hasCMYK, i > 0) << i;
    EXPECT_EQ(colors.spaces.size(), i == 1 ? 2u : 1u) << i;
  }
}

}  // namespace
