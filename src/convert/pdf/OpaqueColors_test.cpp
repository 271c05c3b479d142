/*
 * Checks on small made-up documents what LeaveOpaqueColors leaves of a page. Two tests put their
 * cases side by side on one page, have Ghostscript render the result and compare the pixel in the
 * middle of each square, so gs must be installed where a shell finds it. The last one renders
 * nothing and compares the box from GetPDFOpaqueBox with where the colours are known to be.
 */
#include "convert/pdf/OpaqueColors.h"

#include <cstdlib>
#include <gtest/gtest.h>

#include "base/io/File.h"
#include "base/platform/Platform_test.h"
#include "pdf/document/PageTree.h"
#include "pdf/object/Doc_test.h"

namespace {

// In points, and in pixels too, as -r72 makes one of the other.
constexpr int kSize = 10;

class OpaqueColorsTest : public TestFolder {
 protected:
  // The colour in the middle of each square, in which one of the contents draws.
  std::vector<std::string> Draw(const std::vector<std::string>& contents,
                                OpaqueColors colorsLeft = OpaqueColors::kRGB) {
    // Each content gets its own q and Q, so no colour or state reaches the next, and is moved to
    // its square: the fourth starts at x = 30.
    std::string all;
    for (size_t i = 0; i < contents.size(); ++i) {
      all += "q 1 0 0 1 " + std::to_string(i * kSize) + " 0 cm " + contents[i] + " Q\n";
    }
    const size_t width = contents.size() * kSize;
    const std::string pixel = "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace";
    const std::string form = "/Subtype/Form/BBox[0 0 10 10]";
    const std::string function = "/Function<</FunctionType 2/N 1/Domain[0 1]";
    // The same red at both ends, so the middle is red wherever it is read; the ink runs from cyan
    // to magenta.
    const std::string red =
                          "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 9 0]"
                          "/Extend[true true]" +
                          function + "/C0[1 0 0]/C1[1 0 0]>>>>",
                      ink =
                          "<</ShadingType 2/ColorSpace/DeviceCMYK/Coords[0 0 9 0]"
                          "/Extend[true true]" +
                          function + "/C0[1 0 0 0]/C1[0 1 0 0]>>>>";
    const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
    // Objects are numbered by their place in this list: the page is 3, its contents 4, and the
    // resources 5 to 11, where 8 is the mask of /Soft. One put in between moves all references
    // after it. The CMYK groups are there to be removed, since they would turn the red into inks.
    document->Open(MakeInput(MakePDF(
        {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 " + std::to_string(width) +
             " 10]/Contents 4 0 R/Group<</S/Transparency/CS/DeviceCMYK>>/Resources<<"
             "/ExtGState<</Half<</ca .5>>/Multiply<</BM/Multiply>>/Over<</OP true/op true>>>>"
             "/XObject<</RGB 5 0 R/CMYK 6 0 R/Soft 7 0 R/Plain 9 0 R/Red 10 0 R/Damaged 11 0 R>>"
             "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>"
             "/ColorSpace<</Gray[/CalGray<</WhitePoint[.95 1 1.09]/Gamma 1.8>>]>>"
             "/Shading<</Red " +
             red + "/Ink " + ink +
             ">>"
             "/Pattern<</Red<</PatternType 2/Shading " +
             red + ">>>>>>>>",
         MakeStreamObject("", all),
         MakeStreamObject(pixel + "/DeviceRGB", std::string("\xFF\0\0", 3)),
         MakeStreamObject(pixel + "/DeviceCMYK", "\xFF\x10\x20\x30"),
         MakeStreamObject(pixel + "/DeviceCMYK/SMask 8 0 R", "\xFF\x10\x20\x30"),
         MakeStreamObject(pixel + "/DeviceGray", "\xFF"), MakeStreamObject(form, "0 0 10 10 re f"),
         MakeStreamObject(form + "/Group<</S/Transparency/CS/DeviceCMYK>>",
                          "1 0 0 rg 0 0 10 10 re f"),
         MakeStreamObject(form + "/Filter/FlateDecode", "no such data")})));
    LeaveOpaqueColors(*document, GetPDFPages(document.Get())[0], colorsLeft);
    BVFile output(BVFileSpec((folder + "left.pdf").c_str()), BVFile::kWrite);
    document->Save(&output);
    // The file has to be complete before gs reads it.
    output.Close();
    const std::string command = "gs -q -dSAFER -dBATCH -dNOPAUSE -sDEVICE=ppmraw -r72 -o " +
                                folder + "left.ppm " + folder + "left.pdf > /dev/null";
    EXPECT_EQ(std::system(command.c_str()), 0);
    const std::string image = Text("left.ppm");
    // The header of a PPM has no fixed length, so the pixels are found from the end: three bytes
    // each, for the whole page.
    const size_t pixels = image.size() - width * kSize * 3;
    std::vector<std::string> colors;
    for (size_t i = 0; i < contents.size(); ++i) {
      // Row 5, and column 5 of the square. With three squares the page is 30 wide, and the last
      // one is read at 3 * (30 * 5 + 20 + 5) = 525.
      colors.push_back(image.substr(pixels + 3 * (width * 5 + i * kSize + 5), 3));
    }
    return colors;
  }
};

TEST_F(OpaqueColorsTest, AreAllThatIsLeft) {
  // Cyan is what has to go. Drawn over red it leaves white, as it hides the red; where it is
  // transparent, multiplied or overprinted, the red stays. Strokes are told apart by width: a
  // border of 2 misses the middle of the square, while a line of 9 through it covers the middle.
  const std::string red = "1 0 0 rg 0 0 10 10 re f ", cyan = "1 0 0 0 k 0 0 10 10 re f ";
  const struct {
    std::string content;
    bool isRed;  // else white
  } cases[] = {
      {red, true},
      {cyan, false},
      {"0.5 g 0 0 10 10 re f", false},
      {cyan + red, true},
      {red + cyan, false},
      {red + "0 0 10 10 re W n " + cyan, false},
      {"1 0 0 RG 9 w 0 5 m 10 5 l S", true},
      {"1 0 0 rg 0 0 0 1 K 2 w 0 0 10 10 re B", true},
      {"1 0 0 rg 0 0 0 1 K 9 w 0 5 m 10 5 l B", false},
      {"/Half gs " + red, false},
      {red + "/Half gs " + cyan, true},
      {red + "/Multiply gs " + cyan, true},
      {"/Multiply gs " + red, true},
      {red + "/Over gs " + cyan, true},
      {red + "10 0 0 10 0 0 cm /CMYK Do", false},
      {red + "10 0 0 10 0 0 cm /Soft Do", false},
      {"10 0 0 10 0 0 cm /RGB Do", true},
      {"10 0 0 10 0 0 cm BI /W 1/H 1/BPC 8/CS/RGB/F/AHx ID FF0000> EI", true},
      {"0 0 10 10 re W n /Red sh", true},
      {red + "0 0 10 10 re W n /Ink sh", false},
      {"/Pattern cs /Red scn 0 0 10 10 re f", true},
      {cyan + "/Red Do", true},
      {cyan + "/Half gs /Red Do", false},
      {red + "/Damaged Do", true},
      {"1 0 0 rg /Plain Do", true},  // in the colour of whoever draws it
      {"1 0 0 rg /Plain Do 1 0 0 0 k /Plain Do", false},
      {"BT /F 40 Tf 1 0 0 rg -9 -9 Td (MMM) Tj ET", true},
      {"BT /F 40 Tf 1 0 0 0 k -9 -9 Td (MMM) Tj ET", false},
  };
  std::vector<std::string> contents;
  // Shadings extend without end, and so does the white in their place, so the clip keeps them out
  // of the other squares.
  for (const auto& c : cases) contents.push_back("0 0 10 10 re W n " + c.content);
  const std::vector<std::string> colors = Draw(contents);
  for (size_t i = 0; i < contents.size(); ++i) {
    // The length is given because the red has zero bytes, at which a plain literal would end.
    EXPECT_EQ(colors[i], cases[i].isRed ? std::string("\xFF\0\0", 3) : "\xFF\xFF\xFF")
        << contents[i];
  }
}

TEST_F(OpaqueColorsTest, OfBlackAreGrayAndTextWithoutAHue) {
  const std::string box = " 0 0 10 10 re f ";
  // The two modes differ only for RGB black that text and graphics paint, also by way of a form.
  // An image in RGB stays out of both even if its pixel is black, as images are judged by their
  // space and not by their samples.
  const struct {
    std::string content;
    bool isGray, isNeutral;
  } cases[] = {
      {"0 g" + box, true, true},
      {"/Gray cs 0 scn" + box, true, true},
      {"/Gray cs .5 scn" + box, false, false},  // what its number means is not known
      {"0 0 0 rg" + box, false, true},
      {"0 0 .1 rg" + box, false, false},
      {"0 0 0 1 k" + box, false, false},
      {"0 0 0 rg" + box + "1 0 0 rg" + box, false, false},
      {"0 g" + box + "10 0 0 10 0 0 cm /RGB Do", false, false},
      {"/Half gs 0 g" + box, false, false},
      {"0 0 0 rg /Plain Do", false, true},
      {"10 0 0 10 0 0 cm BI /W 1/H 1/BPC 8/CS/RGB/F/AHx ID 000000> EI", false, false},
      {"10 0 0 10 0 0 cm BI /W 1/H 1/BPC 8/CS/G/F/AHx ID 00> EI", true, true},
  };
  std::vector<std::string> contents;
  for (const auto& c : cases) contents.push_back("0 0 10 10 re W n " + c.content);
  // The same page is drawn twice, so each case is checked in both modes.
  const std::vector<std::string> gray = Draw(contents, OpaqueColors::kGray),
                                 neutral = Draw(contents, OpaqueColors::kGrayAndNeutral);
  const std::string black(3, '\0'), white = "\xFF\xFF\xFF";
  for (size_t i = 0; i < contents.size(); ++i) {
    EXPECT_EQ(gray[i], cases[i].isGray ? black : white) << contents[i];
    EXPECT_EQ(neutral[i], cases[i].isNeutral ? black : white) << contents[i];
  }
}

TEST(OpaqueColorsBox, HoldsAllThatIsLeft) {
  // Must exceed what the box adds on each side. The most is for the stroke of width 2, with the
  // default miter limit of 10: 1 + 1 * 10 = 11.
  constexpr double kMargin = 12;
  const std::string red = "1 0 0 rg ", cyan = "1 0 0 0 k 0 0 90 90 re f ";
  // White does not count, so cyan alone gives an empty box that is set. The third is scaled: 20 *
  // 2 + 5 = 45 and 30 * 2 + 5 = 65. The stroked corner is sharp: its tip is about 4.1 from the
  // point at x = 60, so the box goes to 65. For the form it is the whole BBox that counts. Text
  // has a known place only within a clip; without one, it makes the box unknown despite the
  // rectangle beside it.
  const struct {
    std::string content;
    PDFRect left;  // not set where it may be anywhere
  } cases[] = {
      {cyan, PDFRect(0, 0, 0, 0)},
      {red + "20 30 10 15 re f " + cyan, PDFRect(20, 30, 10, 15)},
      {red + "2 0 0 2 5 5 cm 20 30 10 15 re f", PDFRect(45, 65, 20, 30)},
      {cyan + "1 0 0 RG 2 w 50 10 m 60 50 l 50 90 l S", PDFRect(49, 9, 16, 82)},  // its corner, too
      {"q 20 0 0 10 40 50 cm /Image Do Q " + cyan, PDFRect(40, 50, 20, 10)},
      {"1 0 0 1 30 20 cm /Form Do", PDFRect(40, 30, 20, 20)},
      {red + "10 10 20 20 re W n BT /F 9 Tf (M) Tj ET", PDFRect(10, 10, 20, 20)},
      {red + "BT /F 9 Tf (M) Tj ET 20 30 10 15 re f", PDFRect()},
  };
  for (const auto& [content, left] : cases) {
    const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
    document->Open(MakeInput(MakePDF(
        {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 90 90]/Contents 4 0 R/Resources<<"
         "/XObject<</Image 5 0 R/Form 6 0 R>>"
         "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>>>",
         MakeStreamObject("", content),
         MakeStreamObject("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB",
                          std::string("\xFF\0\0", 3)),
         MakeStreamObject("/Subtype/Form/BBox[0 0 10 10]/Matrix[2 0 0 2 10 10]",
                          "1 0 0 rg 2 2 2 2 re f")})));
    // The same page object is used for both calls, as the first leaves the box in it.
    const PDFObj page = GetPDFPages(document.Get())[0];
    LeaveOpaqueColors(*document, page, OpaqueColors::kRGB);
    const PDFRect box = GetPDFOpaqueBox(*document, page);
    ASSERT_EQ(box.IsSet(), left.IsSet()) << content;
    PDFRect both = box;
    // Adding what is left changes nothing if the box holds it already. For 20 30 10 15 the box is
    // about 19 29 12 17, which also stays below the limit of 10 + 24 in width.
    both.Union(left);
    EXPECT_EQ(both, box) << content;  // no less
    EXPECT_LT(box.GetWidth(), left.GetWidth() + 2 * kMargin) << content;
    EXPECT_LT(box.GetHeight(), left.GetHeight() + 2 * kMargin) << content;
  }
}

}  // namespace
