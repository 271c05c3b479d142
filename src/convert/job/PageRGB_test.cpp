#include "convert/job/PageRGB.h"

#include <fstream>
#include <gtest/gtest.h>
#include <iterator>

#include "icc/profile/ProfileSpec.h"
#include "pdf/document/PageTree.h"
#include "pdf/object/Doc_test.h"

namespace {

const std::string kProfiles = "/usr/share/color/icc/ghostscript/";

std::string MakeSpace(const char* profile) {
  std::ifstream file(kProfiles + profile, std::ios::binary);
  return MakeStreamObject("/N 3", {std::istreambuf_iterator<char>(file), {}});
}

TEST(PageRGB, HoldsTheColorsOfAllPages) {
  const std::string wide =
                        "<</Type/Page/Parent 2 0 R/Contents 5 0 R/Resources<</ColorSpace<<"
                        "/S[/ICCBased 6 0 R]>>>>>>",
                    usual =
                        "<</Type/Page/Parent 2 0 R/Contents 5 0 R/Resources<</ColorSpace<<"
                        "/S[/ICCBased 7 0 R]>>>>>>";
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  document->Open(
      MakeInput(MakePDF({"<</Type/Catalog/Pages 2 0 R>>",
                         "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>", wide, usual,
                         MakeStreamObject("", "/S cs 0 1 0 scn 0 0 9 9 re f"), MakeSpace("a98.icc"),
                         MakeSpace("srgb.icc")})));
  const BVArray<PDFPagePaint> pages = LookAtPDFPages(GetPDFPages(document.Get()));
  PageRGB rgb(BVProfileSpec(BVFileSpec((kProfiles + "srgb.icc").c_str())).GetProfile());
  EXPECT_FALSE(rgb.Holds(pages.GetAt(0)));
  EXPECT_TRUE(rgb.Holds(pages.GetAt(1)));
  rgb.Widen(pages);
  EXPECT_TRUE(rgb.Holds(pages.GetAt(0)));
  EXPECT_TRUE(rgb.Holds(pages.GetAt(1)));
}

}  // namespace
