#include "pdf/document/ColorSpace.h"

#include "base/core/Error_test.h"
#include "color/space/ColorTypes.h"
#include "pdf/object/Doc_test.h"

namespace {

constexpr i32 kFails = -1;

// Objects 1 to 6 of the test document are profiles; each names the one before as its alternate,
// but for the last, which names itself.
BVPtr<PDFDoc> OpenTestDocument() {
  const BVPtr<PDFDoc> doc = BVNew<PDFDoc>();
  doc->Open(MakeInput(MakePDF({
      "<</Type/Catalog>>",
      MakeStreamObject("/N 3", ""),
      MakeStreamObject("/N 2", ""),
      MakeStreamObject("/N 3/Alternate/DeviceGray/Range[0 1 -128 127 0.5 2]", ""),
      MakeStreamObject("/N 4/Alternate[/ICCBased 4 0 R]", ""),
      MakeStreamObject("/N 4/Alternate[/ICCBased 6 0 R]", ""),
  })));
  return doc;
}

PDFObj Parse(PDFDoc& doc, const char* text) {
  return doc.ParseString(text);
}

template <class Function>
auto TryOr(i32 otherwise, const Function& function) {
  try {
    return static_cast<i32>(function());
  } catch (const BVError& error) {
    EXPECT_EQ(error.GetCode(), BVError::PDFError);
    return otherwise;
  }
}

TEST(PDFColorSpace, TypesComponentsAndInks) {
  constexpr u32 k5CLR = FourCC("5CLR");
  constexpr i32 kFailingType = FourCC("fail");
  const struct {
    const char* space;
    u32 type;
    i32 components;
    const char* inks;
    const char* description;
  } kCases[] = {
      {"/DeviceGray", kColorGray, 1, "", "DeviceGray"},
      {"/DeviceRGB", kColorRGB, 3, "RGB_R+RGB_G+RGB_B", "DeviceRGB"},
      {"[/DeviceCMYK]", kColorCMYK, 4, "Cyan+Magenta+Yellow+Black", "DeviceCMYK"},
      {"[/DeviceCMYK 1]", 0, kFails, "Cyan+Magenta+Yellow+Black", "DeviceCMYK"},
      {"/Pattern", 0, 1, "", "Pattern"},
      {"[/Pattern/DeviceRGB]", 0, 1, "", "Pattern"},
      {"/Lab", 0, kFails, "", "Lab"},
      {"[/CalGray<<>>]", kColorGray, 1, "", "CalGray"},
      {"[/CalRGB<<>>]", kColorRGB, 3, "", "CalRGB"},
      {"[/Lab<</WhitePoint[0.9 1 0.8]/Range[-100 100 -50 50]>>]", kColorLab, 3, "",
       "Lab (WhitePoint [0.9 1 0.8], Range [-100 100 -50 50])"},
      {"[/Lab<<>>]", kColorLab, 3, "", "Invalid color space"},
      {"[/ICCBased 2 0 R]", kColorRGB, 3, "", "ICCBased (3 channels)"},
      {"[/ICCBased 3 0 R]", 0, 2, "", "ICCBased (2 channels)"},
      {"[/ICCBased 5 0 R]", kColorCMYK, 4, "",
       "ICCBased (4 channels, ICCBased (3 channels, DeviceGray))"},
      {"[/ICCBased 4 0 R]", kColorRGB, 3, "", "ICCBased (3 channels, DeviceGray)"},
      {"[/ICCBased 6 0 R]", static_cast<u32>(kFailingType), 4, "", "Invalid color space"},
      {"[/Indexed/DeviceRGB 1(abcdef)]", 0, 1, "", "Indexed (DeviceRGB)"},
      {"[/Separation/Gold/DeviceCMYK null]", kColor1CLR, 1, "Gold",
       "Separation (Gold, DeviceCMYK)"},
      {"[/DeviceN[/Cyan/Gold]/DeviceCMYK null<</Subtype/NChannel>>]", kColor2CLR, 2, "Cyan+Gold",
       "DeviceN (Cyan+Gold, DeviceCMYK, attributes NChannel)"},
      {"[/DeviceN[/A/B/C/D]/DeviceCMYK null]", kColorCMYK, 4, "A+B+C+D",
       "DeviceN (A+B+C+D, DeviceCMYK)"},
      {"[/DeviceN[/A/B/C/D/E]/DeviceCMYK null]", k5CLR, 5, "A+B+C+D+E",
       "DeviceN (A+B+C+D+E, DeviceCMYK)"},
      {"12", 0, kFails, "fails", "Invalid color space"},
      {"[]", 0, kFails, "fails", "Invalid color space"},
  };
  const BVPtr<PDFDoc> doc = OpenTestDocument();
  for (const auto& c : kCases) {
    const PDFObj space = Parse(*doc, c.space);
    EXPECT_EQ(static_cast<u32>(TryOr(kFailingType, [&] { return GetPDFColorSpaceType(space); })),
              c.type)
        << c.space;
    EXPECT_EQ(TryOr(kFails, [&] { return GetPDFColorSpaceComponentCount(space); }), c.components)
        << c.space;
    BVString inks = "fails";
    TryOr(0, [&] {
      inks = BVString::Join(GetPDFInkColorSpace(space).GetChannelNames(), "+");
      return 0;
    });
    EXPECT_EQ(inks, c.inks) << c.space;
    EXPECT_STREQ(DescribePDFColorSpace(space).CStr(), c.description);
  }
}

TEST(PDFColorSpace, AlternatesEndAfterAHundred) {
  PDFDoc doc;
  PDFObj space = "DeviceRGB"_pdf;
  for (i32 depth = 0; depth <= 101; ++depth) {
    EXPECT_ERROR(depth > 100 ? BVError::PDFError : 0, GetPDFColorSpaceType(space));
    const PDFObj dictionary = doc.NewDict(false);
    dictionary.DictSet("N"_pdf, 3);
    dictionary.DictSet("Alternate"_pdf, space);
    space = doc.NewArray(false);
    space.ArrayAppend("ICCBased"_pdf);
    space.ArrayAppend(doc.NewStream(true, {BVNew<BVBuffer>()}, dictionary));
  }
}

TEST(PDFColorSpace, ProcessInksAmongOthers) {
  PDFDoc doc;
  const PDFProcessInks inks =
      GetPDFProcessInkIndices(Parse(doc, "[/DeviceN[/Black/Gold/Cyan]/DeviceCMYK null]"));
  EXPECT_EQ(inks.count, 2);
  EXPECT_EQ(inks.index[0], 2);
  EXPECT_EQ(inks.index[1], -1);
  EXPECT_EQ(inks.index[3], 0);
  EXPECT_EQ(GetPDFProcessInkIndices(Parse(doc, "[/Separation/Yellow/DeviceCMYK null]")).index[2],
            0);
}

TEST(PDFColorSpace, ManyInksCostNoMoreThanTheirNames) {
  PDFDoc doc;
  std::string names;
  for (i32 i = 0; i < 64; ++i) names += "/I" + std::to_string(i);
  const auto make = [&](const std::string& inks) {
    return doc.ParseString(("[/DeviceN[" + inks + "]/DeviceCMYK null]").c_str());
  };
  EXPECT_EQ(GetPDFInkNames(make(names)).GetCount(), 64);
  const PDFObj many = make(names + names);
  EXPECT_EQ(GetPDFInkNames(many, 3).GetCount(), 3);
  EXPECT_ERROR(BVError::PDFError, GetPDFInkNames(many));
}

TEST(PDFColorSpace, NamesOfDevicesAndIntents) {
  EXPECT_TRUE(MakePDFDeviceColorSpace(kColorCMYK).IsName("DeviceCMYK"_pdf));
  EXPECT_TRUE(MakePDFDeviceColorSpace(kColorLab).IsNull());
  EXPECT_EQ(GetPDFRenderingIntent("AbsoluteColorimetric"_pdf), 3);
  EXPECT_EQ(GetPDFRenderingIntent("Auto"_pdf), 1);
  EXPECT_EQ(GetPDFRenderingIntent(PDFAtom()), 1);
}

TEST(PDFColorSpace, AbbreviationsOfInlineImages) {
  PDFDoc doc;
  EXPECT_TRUE(ExpandPDFInlineColorSpace("CMYK"_pdf).IsName("DeviceCMYK"_pdf));
  EXPECT_TRUE(ExpandPDFInlineColorSpace("Pattern"_pdf).IsName("Pattern"_pdf));
  const PDFObj indexed = Parse(doc, "[/I/RGB 1(abcdef)]");
  EXPECT_STREQ(DescribePDFColorSpace(ExpandPDFInlineColorSpace(indexed)).CStr(),
               "Indexed (DeviceRGB)");
  EXPECT_STREQ(DescribePDFColorSpace(indexed).CStr(), "I");
}

TEST(PDFColorSpace, InitialColors) {
  const struct {
    const char *space, *color;
  } kCases[] = {
      {"[/DeviceCMYK]", "0 0 0 1 "},
      {"/DeviceRGB", "0 0 0 "},
      {"[/Lab<</Range[10 100 -50 -20]>>]", "0 10 -20 "},
      {"[/Lab<<>>]", "0 0 0 "},
      {"[/ICCBased 4 0 R]", "0 0 0.5 "},
      {"[/ICCBased 2 0 R]", "0 0 0 "},
      {"[/Indexed/DeviceRGB 1(abcdef)]", "0 "},
      {"[/DeviceN[/A/B]/DeviceRGB null]", "1 1 "},
      {"[/Pattern/DeviceRGB]", ""},
      {"/Pattern", ""},
  };
  const BVPtr<PDFDoc> doc = OpenTestDocument();
  for (const auto& c : kCases) {
    BVString text;
    for (const PDFObj& value : GetPDFInitialColor(Parse(*doc, c.space))) {
      text += BVString::Format("%g ", value.GetReal());
    }
    EXPECT_EQ(text, c.color) << c.space;
  }
}

TEST(PDFColorSpace, SizesOfImageData) {
  EXPECT_EQ(GetPDFImageDataSize(10, 3, 1, 3), 12);
  EXPECT_EQ(GetPDFImageDataSize(10, 3, 8, 3), 90);
  for (const i32 size : {-1, 50000, INT32_MAX}) {
    EXPECT_ERROR(BVError::OutOfRange, GetPDFImageDataSize(size, size, 8, 3));
  }
}

}  // namespace
