/*
 * Builds one-page documents in memory and checks which uses of colour a scan of them finds. Each
 * case gives the entries of the page, its content and two more objects, and the flags that come
 * back are joined into one string, so a use reported by mistake fails just like a missed one.
 */
#include "pdf/document/PaintUse.h"

#include <gtest/gtest.h>

#include "pdf/filter/Filter_test.h"
#include "pdf/object/Doc_test.h"

namespace {

TEST(PDFPaintUse, CountsWhatPagesShow) {
  const std::string image = "/Subtype/Image/Width 17/Height 11/Filter/JPXDecode";
  const struct {
    std::string page, content, shown, more;
    const char* use;
  } cases[] = {
      {"/Resources<</XObject<</I 5 0 R>>>>", "/I Do",
       MakeStreamObject(image, ReadFixture("rgb8.jp2")), "null", "calibrated"},
      {"/Resources<</XObject<</I 5 0 R>>>>", "/I Do",
       MakeStreamObject(image + "/SMaskInData 1/ColorSpace/DeviceRGB", ReadFixture("rgb8.jp2")),
       "null", "rgb transparency"},
      // One annotation is damaged.
      {"/Annots[7<</AP<</N 5 0 R>>>>]", "n", MakeStreamObject("/Subtype/Form", "0 0 0 1 k"), "null",
       "cmyk"},
      // Glyphs have the resources of their font.
      {"/Resources<</Font<</T 5 0 R>>>>", "/T 1 Tf",
       "<</CharProcs<</a 6 0 R>>/Resources<</ColorSpace<</C[/CalGray<</WhitePoint[1 1 1]>>]>>>>>>",
       MakeStreamObject("", "1 0 d0 /C cs"), "calibrated"},
  };
  for (const auto& test : cases) {
    const BVPtr<PDFDoc> doc = BVNew<PDFDoc>();
    // Objects are numbered in the order of this list: the page is 3, its content 4, "shown" 5 and
    // "more" 6. The references in the cases rely on that.
    doc->Open(MakeInput(MakePDF({"<</Type/Catalog/Pages 2 0 R>>",
                                 "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 99 99]>>",
                                 "<</Type/Page/Parent 2 0 R/Contents 4 0 R" + test.page + ">>",
                                 MakeStreamObject("", test.content), test.shown, test.more})));
    const PDFPaintUse use = FindPDFPaintUse(*doc);
    std::string found;
    // The words of an expected "use" must stand in this order. Each name brings its own leading
    // space, so rgb and transparency give " rgb transparency".
    for (const auto& [isUsed, name] : {std::pair{use.gray, " gray"},
                                       {use.rgb, " rgb"},
                                       {use.cmyk, " cmyk"},
                                       {use.calibrated, " calibrated"},
                                       {use.transparency, " transparency"}}) {
      if (isUsed) found += name;
    }
    EXPECT_EQ(found, std::string(" ") + test.use) << test.shown.substr(0, 80);
  }
}

}  // namespace
