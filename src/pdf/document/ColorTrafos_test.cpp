/*
 * Checks the colour transforms in both directions and the reading of palettes, on spaces parsed
 * from short PDF texts. Tables of cases hold the expected values, and the helpers compare number
 * of channels, values and type together.
 */
#include "pdf/document/ColorTrafos.h"

#include "base/core/Error_test.h"
#include "color/space/Colors.h"
#include "pdf/object/Doc_test.h"

namespace {

// Taking an rvalue lets a test build a transform and use it within one expression, although Apply
// is not const.
BVVector Apply(BVTrafo&& trafo, const BVVector& color) {
  return trafo.Apply(color);
}

void ExpectColor(const BVVector& color, const BVVector& expected) {
  // The distance makes sense only between colours of equal size, so a mismatch leaves the helper
  // here.
  ASSERT_EQ(color.GetDim(), expected.GetDim());
  EXPECT_LT(MaxDistance(color, expected), 1e-9) << color.ToText().CStr();
  EXPECT_EQ(color.GetType(), expected.GetType());
}

// Each case runs forward and then back from the expected colour, so a mistake in one direction
// cannot hide behind the same mistake in the other.
TEST(PDFColorTrafos, FromPDFAndBack) {
  const struct {
    const char* space;
    BVVector pdf, color;
  } kCases[] = {
      {"/DeviceGray", BVVector::Of(0.25), BVVector(1, kColorGray, 75)},
      {"/DeviceRGB", BVVector::Of(1, 0.5, 0), BVVector(3, kColorRGB, 255, 127.5, 0)},
      {"[/CalRGB<<>>]", BVVector::Of(1, 0.5, 0), BVVector(3, kColorRGB, 255, 127.5, 0)},
      {"/DeviceCMYK", BVVector::Of(0, 0, 0, 1), BVVector(4, kColorCMYK, 0, 0, 0, 100)},
      {"[/Lab<<>>]", BVVector::Of(50, 20, -30), BVVector(3, kColorLab, 50, 20, -30)},
      {"[/DeviceN[/A/B/C/D]null null]", BVVector::Of(0, 0, 0, 1),
       BVVector(4, kColorCMYK, 0, 0, 0, 100)},
      {"[/DeviceN[/RGB_R/B]null null]", BVVector::Of(0.6, 1), BVVector(2, kColor2CLR, 153, 100)},
      {"[/DeviceN[/RGB_R/A/B/C]null null]", BVVector::Of(0.6, 1, 0, 0),
       BVVector(4, kColorCMYK, 153, 100, 0, 0)},
  };
  PDFDoc doc;
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.space);
    ExpectColor(Apply(PDF2ColorTrafo(doc.ParseString(c.space)), c.pdf), c.color);
    BVVector back = Apply(Color2PDFTrafo(c.color.GetType(), doc.ParseString(c.space)), c.color);
    // The PDF values in the table carry no type, so the one that Color2PDFTrafo may have set is
    // cleared before comparing.
    back.SetType(0);
    ExpectColor(back, c.pdf);
  }
}

TEST(PDFColorTrafos, ChannelsOfRGBAmongInks) {
  PDFDoc doc;
  const PDFObj space = doc.ParseString("[/DeviceN[/RGB_R/RGB_G/RGB_B/Gold/Silver]null null]");
  // RGB channels divide by 255 and the other inks by 100: 128 becomes 128 / 255, while 50 of Gold
  // becomes 0.5.
  BVVector color(5, FourCC("5CLR"), 255, 0, 128, 50);
  color[4] = 100;
  BVVector expected(5, BVColors::GetNormColorType(5), 1, 0, 128 / 255.0, 0.5);
  expected[4] = 1;
  ExpectColor(Apply(Color2PDFTrafo(FourCC("5CLR"), space), color), expected);
  // Six channels meet five names, which must raise and not read past the scales.
  EXPECT_ERROR(BVError::IndexError, Apply(Color2PDFTrafo(FourCC("5CLR"), space), BVVector(6)));
  // Ordinary inks take the same path through the names, each with a full tone of 100.
  const PDFObj three = doc.ParseString("[/DeviceN[/Cyan/Magenta/Yellow]/DeviceCMYK 0]");
  ExpectColor(Apply(Color2PDFTrafo(kColorCMY, three), BVVector(3, kColorCMY, 50, 80, 0)),
              BVVector(3, BVColors::GetNormColorType(3), 0.5, 0.8, 0));
}

// Gray that becomes an ink counts that ink.
TEST(PDFColorTrafos, GrayAsNamedInk) {
  PDFDoc doc;
  const PDFObj black = doc.ParseString("[/Separation/Black null null]");
  EXPECT_DOUBLE_EQ(Apply(Color2PDFTrafo(kColorGray, black), BVVector(1, kColorGray, 30))[0], 0.3);
}

TEST(PDFColorTrafos, TypesOfCalibratedSpaces) {
  PDFDoc doc;
  EXPECT_EQ(Color2PDFTrafo(0, doc.ParseString("[/CalRGB<<>>]")).GetSrcType(), kColorRGB);
  // A device space gives no type of its own, unlike the calibrated one above.
  EXPECT_EQ(Color2PDFTrafo(0, doc.ParseString("/DeviceRGB")).GetSrcType(), 0u);
}

TEST(PDFColorTrafos, ColorsOfIndexedSpaces) {
  const BVPtr<PDFDoc> doc = BVNew<PDFDoc>();
  // The stream becomes object 2 and holds six bytes, which is exactly two RGB colours.
  doc->Open(MakeInput(MakePDF({"<</Type/Catalog>>", MakeStreamObject("", "123456")})));
  const struct {
    const char* space;
    i32 count;
    // Two huge indexes fail differently. 300000000 asks for 900000003 bytes, which passes the
    // limit on size, so the error comes when the stream runs out. 2147483647 asks for 6442450944
    // and is refused before reading.
    i32 error;
  } kCases[] = {
      {"[/Indexed/DeviceRGB 1(123456)]", 6, 0},
      {"[/Indexed/DeviceRGB 1(12345678)]", 8, 0},
      {"[/Indexed/DeviceRGB 1(12345)]", 0, BVError::PDFError},
      {"[/Indexed/DeviceRGB 1 2 0 R]", 6, 0},
      {"[/Indexed/DeviceRGB 0 2 0 R]", 3, 0},
      {"[/Indexed/DeviceRGB 2 2 0 R]", 0, BVError::PDFError},
      {"[/Indexed/DeviceRGB 300000000 2 0 R]", 0, BVError::PDFError},
      {"[/Indexed/DeviceRGB 2147483647 2 0 R]", 0, BVError::OutOfRange},
      {"[/Indexed/DeviceRGB 1 null]", 0, 0},
      {"[/Indexed/Nothing 1(123456)]", 0, BVError::PDFError},
  };
  for (const auto& c : kCases) {
    // It stays empty when the call raises, hence the count of 0 in those cases.
    BVArray<u8> colors;
    EXPECT_ERROR(c.error, colors = GetPDFIndexedLookup(doc->ParseString(c.space))) << c.space;
    EXPECT_EQ(colors.GetCount(), c.count) << c.space;
  }
}

}  // namespace
