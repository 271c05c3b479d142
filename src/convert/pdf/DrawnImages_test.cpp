/*
 * Builds small documents in memory and checks both the measuring of drawn images and the making of
 * smaller ones. The tests of PDFDrawnImages add one page and compare its load, its slant or the
 * size of the image after Fit with values worked out by hand. Those of PDFSmallerImages call
 * Replace directly and compare the resulting bytes. The objects refer to each other by number, so
 * their order in the lists matters.
 */
#include "convert/pdf/DrawnImages.h"

#include <gtest/gtest.h>

#include "base/io/Flate.h"
#include "pdf/document/PageTree.h"
#include "pdf/filter/Filter_test.h"
#include "pdf/object/Doc_test.h"

namespace {

// The first four objects are fixed, so those in more are numbered from 5. The page takes object 5
// as its resources, and the tests for smaller images put their image there instead, since their
// page draws nothing.
BVPtr<PDFDoc> OpenPage(const std::string& content, const std::vector<std::string>& more) {
  std::vector<std::string> objects = {
      "<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources 5 0 R>>", MakeStreamObject("", content)};
  // Object numbers follow from positions in the list, so these must come after the four above.
  objects.insert(objects.end(), more.begin(), more.end());
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  document->Open(MakeInput(MakePDF(objects)));
  return document;
}

// A few hundred of these take hours.
TEST(PDFDrawnImages, CountThePixelsOfEachDrawing) {
  // The 40000 by 40000 pixels of the soft mask. The image itself has a single pixel, so this also
  // shows that masks count.
  constexpr double kImage = 1.6e9;
  // The form draws the image twice and then itself, which is ignored, so each use of it counts 2
  // and three uses count 6. A mask counts once for each time that gs sets it, and a tile adds
  // nothing.
  const struct {
    const char* content;
    double images;
  } cases[] = {{"/I Do", 1},
               {"/I Do /I Do", 2},
               {"/Form Do", 2},
               {"/Form Do /Form Do q /Form Do Q", 6},
               {"/Mask gs 0 0 9 9 re f", 1},
               {"/Mask gs 0 0 9 9 re f /Mask gs 9 9 9 9 re f", 2},
               {"/Pattern cs /Tile scn 0 0 9 9 re f", 0}};
  for (const auto& c : cases) {
    const BVPtr<PDFDoc> document = OpenPage(
        c.content,
        {"<</XObject<</I 6 0 R/Form 8 0 R>>/ExtGState<</Mask<</SMask<</S/Luminosity/G 9 0 R>>>>>>"
         "/Pattern<</Tile 10 0 R>>>>",
         MakeStreamObject("/Subtype/Image/Width 1/Height 1/SMask 7 0 R", "a"),
         MakeStreamObject("/Subtype/Image/Width 40000/Height 40000", "a"),
         MakeStreamObject("/Subtype/Form/BBox[0 0 9 9]/Resources 5 0 R",
                          "BT (a) Tj ET /I Do /I Do /Form Do"),
         MakeStreamObject("/Subtype/Form/BBox[0 0 9 9]/Resources 5 0 R", "/I Do"),
         MakeStreamObject("/PatternType 1/Resources 5 0 R", "/I Do")});
    PDFDrawnImages images;
    images.AddPage(GetPDFPages(document.Get())[0], 1);
    // One drawing already exceeds the limit of 1e8 pixels in Fit, but an image whose data is a
    // single byte stays as it is, so the loads below are those of the full size.
    EXPECT_FALSE(images.Fit());
    // The tolerance takes in the one pixel of the image beside its mask.
    EXPECT_NEAR(images.FindLoads().front().pixels, c.images * kImage, 1e4) << c.content;
  }
}

// These take ten times as long where a page is drawn in bands.
TEST(PDFDrawnImages, TellWhetherSomeAreSlanted) {
  // With 9 1 -1 9 both pairs of entries are far from 0, so images are slanted; the quarter turn
  // has 0 for a and d. The slant may come from the page, from within a form or with an inline
  // image. Text and paths under the same matrix do not count, even within a form.
  const struct {
    const char* content;
    bool isSlanted;
  } cases[] = {{"9 0 0 9 0 0 cm /I Do", false},
               {"0 9 -9 0 0 0 cm /I Do", false},
               {"9 1 -1 9 0 0 cm /I Do", true},
               {"9 1 -1 9 0 0 cm BI /W 1/H 1/BPC 8/CS/G ID a EI", true},
               {"/Form Do", false},
               {"9 1 -1 9 0 0 cm /Form Do", true},
               {"/Slanted Do", true},
               {"9 1 -1 9 0 0 cm /Text Do", false},
               {"9 1 -1 9 0 0 cm BT (a) Tj ET 0 0 1 1 re f", false}};
  for (const auto& c : cases) {
    // The forms share the resources of the page, so the names in them mean the same objects.
    const std::string form = "/Subtype/Form/BBox[0 0 9 9]/Resources 5 0 R";
    const BVPtr<PDFDoc> document =
        OpenPage(c.content, {"<</XObject<</I 6 0 R/Form 7 0 R/Slanted 8 0 R/Text 9 0 R>>>>",
                             MakeStreamObject("/Subtype/Image/Width 1/Height 1", "a"),
                             MakeStreamObject(form, "2 0 0 2 0 0 cm /I Do"),
                             MakeStreamObject(form, "2 1 -1 2 0 0 cm /I Do"),
                             MakeStreamObject(form, "BT (a) Tj ET")});
    PDFDrawnImages images;
    images.AddPage(GetPDFPages(document.Get())[0], 1);
    EXPECT_EQ(images.FindLoads().front().isSlanted, c.isSlanted) << c.content;
  }
}

// The largest place decides, wherever it is.
TEST(PDFDrawnImages, HaveThePixelsThatTheirLargestPlaceShows) {
  // A single drawing of 1000 by 1000 pixels can save at most 1e6, far below the limit of 1e8, so
  // it stays.
  constexpr i32 kSize = 1000;
  std::string often;
  // At 40 by 20 pixels each drawing saves 1e6 - 1600, and 300 of them nearly 3e8, which is worth
  // it.
  for (i32 i = 0; i < 300; ++i) often += "/I Do ";
  // Sizes are twice the drawn ones. The form gives 3 * 2 * 10 * 2 = 120, the tile 4 * 20 * 2 =
  // 160, and the tile within the form of matrix 1.5 gives 240. At 900 the image would need 1800
  // pixels a side, more than it has. The font with the image in a glyph keeps it whole, and the
  // one that only fills a rectangle has no effect.
  const struct {
    std::string content;
    i32 width, height;
  } cases[] = {{"q 20 0 0 10 0 0 cm " + often + "Q", 40, 20},
               {"q 0 20 -10 0 0 0 cm " + often + "Q", 40, 20},
               {"q 20 0 0 10 0 0 cm " + often + "Q 50 0 0 50 0 0 cm /I Do", 100, 100},
               {"q 20 0 0 10 0 0 cm " + often + "Q 3 0 0 3 0 0 cm /Form Do", 120, 120},
               {"q 20 0 0 10 0 0 cm " + often + "Q /Pattern cs /Tile scn 0 0 1 1 re f", 160, 160},
               {"q 20 0 0 10 0 0 cm " + often + "Q /Tiled Do", 240, 240},
               {"q 20 0 0 10 0 0 cm " + often + "Q 900 0 0 900 0 0 cm /I Do", kSize, kSize},
               {"q 20 0 0 10 0 0 cm " + often + "Q /Glyphs 1 Tf", kSize, kSize},
               {"q 20 0 0 10 0 0 cm " + often + "Q /Unused 1 Tf", 40, 20},
               {"20 0 0 10 0 0 cm /I Do", kSize, kSize}};  // which costs little
  for (const auto& c : cases) {
    const BVPtr<PDFDoc> document = OpenPage(
        c.content,
        {"<</XObject<</I 6 0 R/Form 7 0 R/Tiled 9 0 R>>/Pattern<</Tile 8 0 R>>"
         "/Font<</Glyphs 10 0 R/Unused 11 0 R>>>>",
         MakeStreamObject("/Subtype/Image/Width 1000/Height 1000/BitsPerComponent 8"
                          "/ColorSpace/DeviceGray",
                          std::string(kSize * kSize, 'a')),
         MakeStreamObject("/Subtype/Form/BBox[0 0 9 9]/Matrix[2 0 0 2 0 0]/Resources 5 0 R",
                          "10 0 0 10 0 0 cm /I Do"),
         MakeStreamObject("/PatternType 1/Matrix[4 0 0 4 0 0]/Resources 5 0 R",
                          "20 0 0 20 0 0 cm /I Do"),
         MakeStreamObject("/Subtype/Form/BBox[0 0 9 9]/Matrix[1.5 0 0 1.5 0 0]/Resources 5 0 R",
                          "/Pattern cs /Tile scn 0 0 1 1 re f"),
         // Some fonts have no resources, and their glyphs those of the page.
         "<</Subtype/Type3/FontBBox[0 0 1 1]/CharProcs<</a 12 0 R>>>>",
         "<</Subtype/Type3/FontBBox[0 0 1 1]/CharProcs<</a 13 0 R>>>>",
         MakeStreamObject("", "1 0 d0 /Form Do"), MakeStreamObject("", "1 0 d0 0 0 1 1 re f")});
    PDFDrawnImages images;
    images.AddPage(GetPDFPages(document.Get())[0], 1);
    // Cases that expect the full size are those in which nothing is replaced.
    EXPECT_EQ(images.Fit(), c.width < kSize);
    // The image is the second object after the four fixed ones.
    const PDFObj image = document->MakeRef(6);
    EXPECT_EQ(image.DictGetInt("Width"_pdf, 0), c.width) << c.content.substr(c.content.size() - 40);
    EXPECT_EQ(image.DictGetInt("Height"_pdf, 0), c.height);
    // The mean of equal samples is the same sample, so the smaller image must hold this byte
    // throughout, one for each pixel.
    const std::string all(static_cast<size_t>(c.width * c.height), 'a');
    EXPECT_TRUE(c.width == kSize || ReadData(image) == all);
  }
}

// Two by two pixels become one.
TEST(PDFSmallerImages, ShowTheMeanOfWhatIsSeen) {
  // Replace asks for 2 by 1 pixels below, so each new one covers a square of four.
  const std::string size = "/Subtype/Image/Width 4/Height 2";
  // In the first case 10, 20, 30 and 40 have the mean 28, and 50, 50, 50 and 54 the mean 51, in
  // hexadecimal. Of 16 bits the upper 8 remain. Indexed colours are looked up before the mean is
  // taken, and an index beyond the table counts as its last. A soft mask weighs the colours, so 99
  // stays beside hidden black; with Matte they are averaged plainly to 4D.
  const struct {
    std::string image, data, maskEntry, mask, maskData, expected, expectedMask;
  } cases[] = {
      {"/BitsPerComponent 8/ColorSpace/DeviceGray/Decode[1 0]", "\x10\x20\x50\x50\x30\x40\x50\x54",
       "", "", "", "\x28\x51", ""},
      {"/BitsPerComponent 16/ColorSpace/DeviceGray",
       "\x10\x01\x20\x01\x50\x01\x50\x01\x30\x01"
       "\x40\x01\x50\x01\x54\x01",
       "", "", "", "\x28\x51", ""},
      {"/BitsPerComponent 2/ColorSpace/DeviceGray", "\x0F\x0F", "", "", "",
       std::string("\0\xFF", 2), ""},
      {"/BitsPerComponent 8/ColorSpace[/Indexed/DeviceRGB 1<102030506070>]",
       std::string("\0\1\1\1\0\1\1\x09", 8), "", "", "", "\x30\x40\x50\x50\x60\x70", ""},
      // Black that a mask hides makes no dark edge.
      {"/BitsPerComponent 8/ColorSpace/DeviceGray", std::string("\x99\0\x50\x50\x99\0\x50\x50", 8),
       "/SMask 6 0 R", "/BitsPerComponent 8/ColorSpace/DeviceGray",
       std::string("\xFF\0\xFF\xFF\xFF\0\xFF\xFF", 8), "\x99\x50", "\x80\xFF"},
      {"/BitsPerComponent 8/ColorSpace/DeviceGray", std::string("\x99\0\x50\x50\x99\0\x50\x50", 8),
       "/Mask 6 0 R", "/BitsPerComponent 1/ImageMask true", "\x40\x40", "\x99\x50", "\x40\x40"},
      // These were mixed with it.
      {"/BitsPerComponent 8/ColorSpace/DeviceGray", std::string("\x99\0\x50\x50\x99\0\x50\x50", 8),
       "/SMask 6 0 R", "/BitsPerComponent 8/ColorSpace/DeviceGray/Matte[0]",
       std::string("\xFF\0\xFF\xFF\xFF\0\xFF\xFF", 8), "\x4D\x50", "\x80\xFF"},
      // Of these colours some are not painted.
      {"/BitsPerComponent 8/ColorSpace/DeviceGray/Mask[80 80]", "\x10\x20\x50\x50\x30\x40\x50\x54",
       "", "", "", "\x10\x20\x50\x50\x30\x40\x50\x54", ""},
      {"/BitsPerComponent 8/ColorSpace/DeviceGray", "short", "", "", "", "short", ""}};
  for (const auto& c : cases) {
    const BVPtr<PDFDoc> document =
        OpenPage("", {MakeStreamObject(size + c.image + c.maskEntry, c.data),
                      MakeStreamObject(size + c.mask, c.maskData)});
    const PDFObj image = document->MakeRef(5);
    // Equal bytes stand for an image that Replace must refuse, as with colours masked by value or
    // with too little data.
    const bool stays = c.data == c.expected;
    EXPECT_EQ(PDFSmallerImages().Replace(image, {2, 1}), !stays) << c.image;
    EXPECT_EQ(ReadData(image), c.expected) << c.image;
    EXPECT_EQ(image.DictGetInt("Width"_pdf, 0), stays ? 4 : 2);
    if (c.mask.empty()) continue;
    // A soft mask shrinks with its image, while a stencil keeps its own bytes, so both are read
    // through the entry that the case uses.
    const PDFObj& softMask = image.DictGet("SMask"_pdf);
    EXPECT_EQ(ReadData(softMask.IsNull() ? image.DictGet("Mask"_pdf) : softMask), c.expectedMask);
  }
}

// Each of them is unpacked anew for each drawing, which takes far longer than with others.
TEST(PDFSmallerImages, AreMadeOfJPEG2000Data) {
  // Without the entry, the colour space is known only from the JPEG 2000 data.
  for (const std::string space : {"/ColorSpace/DeviceRGB", ""}) {
    const BVPtr<PDFDoc> document =
        OpenPage("", {MakeStreamObject("/Subtype/Image/Width 17/Height 11/Filter/JPXDecode" + space,
                                       ReadFixture("rgb8.jp2"))});
    const PDFObj image = document->MakeRef(5);
    const std::string all = ReadData(image);
    // Three bytes for each of the 187 pixels, which the loop below relies on to step through one
    // channel.
    ASSERT_EQ(all.size(), 17u * 11 * 3);
    ASSERT_TRUE(PDFSmallerImages().Replace(image, {1, 1}));
    const std::string mean = ReadData(image);
    ASSERT_EQ(mean.size(), 3u);
    for (size_t i = 0; i < 3; ++i) {
      double sum = 0;
      for (size_t k = i; k < all.size(); k += 3) sum += static_cast<u8>(all[k]);
      // A difference of 1 leaves room for rounding.
      EXPECT_NEAR(static_cast<u8>(mean[i]), sum / (17 * 11), 1);
    }
    // The entry must be there even if the dictionary had none before.
    EXPECT_TRUE(image.DictGet("ColorSpace"_pdf).IsName("DeviceRGB"_pdf));
  }
}

}  // namespace
