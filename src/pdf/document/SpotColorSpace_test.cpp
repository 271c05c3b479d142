#include "pdf/document/SpotColorSpace.h"

#include "base/core/Error_test.h"
#include "color/space/ColorTrafo.h"
#include "math/trafo/TrafoList.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/ColorTrafos.h"
#include "pdf/object/Doc_test.h"

namespace {

BVInkColorSpace MakeInks(i32 count) {
  BVInkColorSpace inks;
  for (i32 i = 0; i < count; ++i) inks.AddChannel(BVString::Format("Ink %d", i));
  return inks;
}

// What a reader of the document sees for amounts of the inks.
BVVector Look(const PDFObj& space, const BVVector& tints) {
  return ConvertColor(kColorLab, NewPDFTintTrafo(space)->Apply(tints));
}

TEST(PDFSpotColorSpace, KindsOfFunctions) {
  const struct {
    i32 inks;
    u32 type;
    i32 sampling;
    const char* alternate;
    i32 grid, functionType, bytes;
  } kCases[] = {
      {1, 0, kTintAutomatic, "Lab", 3, 0, 9},
      {2, kColorCMYK, kTintCoarse, "DeviceCMYK", 2, 0, 16},
      {3, kColorRGB, kTintAutomatic, "DeviceRGB", 3, 0, 81},
      {1, kColorXYZ, 5, "Lab", 5, 0, 15},
      {10, kColorCMYK, kTintAutomatic, "DeviceCMYK", 2, 0, 4096},
      {17, kColorCMYK, kTintAutomatic, "DeviceCMYK", 0, 4, 0},
      {31, kColorLab, kTintCoarse, "DeviceRGB", 0, 4, 0},
      {2, kColorLab, -5, "", 0, -1, 0},
  };
  PDFDoc doc;
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.inks);
    const BVArray<BVVector> values(c.inks, BVVector(3, kColorLab, 50, 20, 30));
    const PDFObj space =
        CreatePDFSpotColorSpace(MakeInks(c.inks), values, &doc, c.type, c.sampling);
    EXPECT_TRUE(space.IsRef());
    EXPECT_EQ(space.ArraySize(), 4);
    EXPECT_TRUE(space.ArrayAt(0).IsName(c.inks == 1 ? "Separation"_pdf : "DeviceN"_pdf));
    const PDFObj& function = space.ArrayAt(3);
    if (c.functionType < 0) {
      EXPECT_TRUE(space.ArrayAt(2).IsNull() && function.IsNull());
      continue;
    }
    EXPECT_STREQ(GetPDFColorSpaceFamily(space.ArrayAt(2)).CStr(), c.alternate);
    EXPECT_TRUE(function.DictGet("FunctionType"_pdf).IsIntValue(c.functionType));
    EXPECT_EQ(function.DictGet("Domain"_pdf).ArraySize(), 2 * c.inks);
    if (c.functionType == 4) continue;
    EXPECT_EQ(function.DictGet("Size"_pdf).ArraySize(), c.inks);
    EXPECT_TRUE(function.DictGet("Size"_pdf).ArrayAt(0).IsIntValue(c.grid));
    EXPECT_EQ(ReadData(function).size(), static_cast<size_t>(c.bytes));
  }
}

TEST(PDFSpotColorSpace, FunctionsShowTheInks) {
  const BVVector gold(3, kColorLab, 65, 5, 60), blue(4, kColorCMYK, 90, 60, 0, 0);
  const BVVector black(1, kColorGray, 100);
  PDFDoc doc;
  for (const u32 type : {kColorNone, kColorRGB, kColorCMYK, kColorGray}) {
    for (const i32 sampling : {i32{kTintAutomatic}, i32{kTintProgram}}) {
      SCOPED_TRACE(BVString::Format("%x %d", type, sampling).CStr());
      const PDFObj space = CreatePDFSpotColorSpace(BVInkColorSpace("Gold", "Blue", "Black"),
                                                   {gold, blue, black}, &doc, type, sampling);
      const auto differs = [&](const BVVector& tints, const BVVector& expected) {
        const BVVector color = ConvertColor(type ? type : kColorLab, expected);
        return Distance(Look(space, tints), ConvertColor(kColorLab, color));
      };
      EXPECT_LT(differs(BVVector(3), BVVector(3, kColorLab, 100)), 1);
      EXPECT_LT(differs(BVVector(3, 0, 100), gold), 1.5);
      EXPECT_LT(differs(BVVector(3, 0, 0, 100), blue), 1.5);
      EXPECT_LT(differs(BVVector::Of(0, 0, 100), black), 1.5);
      EXPECT_LT(Look(space, BVVector(3, 0, 100, 100))[0], Look(space, BVVector(3, 0, 0, 100))[0]);
    }
  }
}

TEST(PDFSpotColorSpace, InksWithoutColor) {
  PDFDoc doc;
  const PDFObj space = CreatePDFSpotColorSpace(BVInkColorSpace("Black", "Varnish", "Yellow"),
                                               BVArray<BVVector>(3), &doc, kColorCMYK, 2);
  EXPECT_EQ(NewPDFTintTrafo(space)->Apply(BVVector(3, 0, 100)),
            BVVector(4, kColorCMYK, 0, 0, 0, 100));
  EXPECT_NEAR(NewPDFTintTrafo(space)->Apply(BVVector(3, 0, 0, 100))[3], 50, 0.3);
  EXPECT_EQ(NewPDFTintTrafo(space)->Apply(BVVector::Of(0, 0, 100)),
            BVVector(4, kColorCMYK, 0, 0, 100, 0));
}

// What follows a line break would otherwise be a part of the program.
TEST(PDFSpotColorSpace, NamesAreNoCode) {
  PDFDoc doc;
  const PDFObj space =
      CreatePDFSpotColorSpace(BVInkColorSpace("A\npop\rpop\fpop", "B", "C"), BVArray<BVVector>(3),
                              &doc, kColorCMYK, kTintProgram);
  EXPECT_NEAR(NewPDFTintTrafo(space)->Apply(BVVector(3, 0, 100))[3], 50, 0.1);
}

TEST(PDFSpotColorSpace, AllIsASeparation) {
  PDFDoc doc;
  const struct {
    const char *names, *family;
  } kCases[] = {{"[/All]", "Separation"}, {"[/Gold]", "DeviceN"}, {"/Gold", "Separation"}};
  for (const auto& c : kCases) {
    const PDFObj space =
        WritePDFTintTransform(nullptr, 0, PDFObj(), doc, doc.ParseString(c.names), kTintAutomatic);
    EXPECT_STREQ(space.ArrayAt(0).GetName().CStr(), c.family);
  }
}

TEST(PDFSpotColorSpace, Errors) {
  PDFDoc doc;
  const BVArray<BVVector> values(31);
  const auto create = [&](PDFDoc* target, i32 inks, i32 sampling) {
    CreatePDFSpotColorSpace(MakeInks(inks), values, target, kColorCMYK, sampling);
  };
  EXPECT_ERROR(BVError::ArgErr, create(nullptr, 1, 0));
  EXPECT_ERROR(BVError::IndexError, create(&doc, 32, 0));
  EXPECT_ERROR(BVError::OutOfRange, create(&doc, 31, 2));
  EXPECT_ERROR(BVError::OutOfRange, create(&doc, 30, 255));
}

}  // namespace
