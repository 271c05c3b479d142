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
  const std::string page = "<</Type/Page/Parent 2 0 R/Contents 5 0 R/Resources<</ColorSpace<</S",
                    calibrated = "[/CalRGB<</WhitePoint[.9505 1 1.089]/Gamma[2.2 2.2 2.2]/Matrix[";
  const struct {
    std::string wide, usual;
  } spaces[] = {{"[/ICCBased 6 0 R]", "[/ICCBased 7 0 R]"},
                {calibrated + ".5767 .2973 .027 .1856 .6274 .0707 .1882 .0753 .9911]>>]",
                 calibrated + ".4124 .2126 .0193 .3576 .7152 .1192 .1805 .0722 .9505]>>]"}};
  for (const auto& [wide, usual] : spaces) {
    SCOPED_TRACE(wide);
    const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
    document->Open(MakeInput(MakePDF({"<</Type/Catalog/Pages 2 0 R>>",
                                      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
                                      page + wide + ">>>>>>", page + usual + ">>>>>>",
                                      MakeStreamObject("", "/S cs 0 1 0 scn 0 0 9 9 re f"),
                                      MakeSpace("a98.icc"), MakeSpace("srgb.icc")})));
    const BVArray<PDFPagePaint> pages = LookAtPDFPages(GetPDFPages(document.Get()));
    PageRGB rgb(BVProfileSpec(BVFileSpec((kProfiles + "srgb.icc").c_str())).GetProfile());
    EXPECT_FALSE(rgb.Holds(pages.GetAt(0)));
    EXPECT_TRUE(rgb.Holds(pages.GetAt(1)));
    rgb.Widen(pages);
    EXPECT_TRUE(rgb.Holds(pages.GetAt(0)));
    EXPECT_TRUE(rgb.Holds(pages.GetAt(1)));
  }
}

}  // namespace
