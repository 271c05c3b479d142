#include "convert/pdf/SpotColors.h"

#include "base/core/Error_test.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "link/Profiles_test.h"
#include "math/trafo/TrafoList.h"
#include "pdf/document/ColorTrafos.h"
#include "pdf/object/StreamFilters.h"

namespace {

class OpenProcessor : public PDFColorProcessor {
 public:
  OpenProcessor() {
    doc_ = BVNew<PDFDoc>();
    doc_->SetRoot(doc_->AddObject(doc_->ParseString("<</Type/Catalog/Pages<</Kids[]/Count 0>>>>")));
  }
};

class SpotColors : public testing::Test {
 protected:
  SpotColors() {
    processor_.SetColorMatcher(&matcher_);
    processor_.SetReport(&report_);
  }
  PDFDoc& GetDoc() { return *processor_.GetDoc(); }
  PDFSpotColors& GetSpots() { return processor_.GetSpotColors(); }
  PDFObj Parse(const char* text) { return GetDoc().ParseString(text); }
  // The program turns one value for each ink into those of the alternate space.
  PDFObj NewSpace(const char* names, const char* program, const char* alternate = "/DeviceCMYK") {
    const PDFObj inks = Parse(names);
    const bool isList = inks.GetType() == PDFObj::kArray;
    const PDFObj tints =
        NewPDFStreamObject(&GetDoc(), program, static_cast<u64>(strlen(program)), false);
    tints.DictSet("FunctionType"_pdf, 4);
    const auto makePairs = [this](i32 count) {
      const PDFObj pairs = GetDoc().NewArray(false);
      for (i32 i = 0; i < 2 * count; ++i) pairs.ArrayAppend(i % 2);
      return pairs;
    };
    tints.DictSet("Domain"_pdf, makePairs(isList ? inks.ArraySize() : 1));
    tints.DictSet("Range"_pdf, makePairs(strcmp(alternate, "/DeviceRGB") ? 4 : 3));
    const PDFObj space = GetDoc().NewArray(true);
    space.ArrayAppend(isList ? "DeviceN"_pdf : "Separation"_pdf);
    space.ArrayAppend(inks);
    space.ArrayAppend(Parse(alternate));
    space.ArrayAppend(tints);
    return space;
  }
  BVVector GetSolid(const PDFObj& separation) {
    return NewPDFTintTrafo(separation)->Apply(BVVector(1, kColor1CLR, 100));
  }

  BVPtr<BVICCTrafoMgr> cache_ = BVNew<BVICCTrafoMgr>();
  BVICCColorMatcher matcher_{cache_.Get()};
  BVReport report_;
  OpenProcessor processor_;
};

constexpr const char* kWithOrange = "{dup 0.5 mul exch 0}";  // to its cyan it adds half a magenta

TEST_F(SpotColors, DeviceNTellsHowItsSpotInksLookAlone) {
  const PDFObj space = NewSpace("[/Cyan/Orange]", kWithOrange);
  GetSpots().CompleteDeviceN(space, true, true);
  ASSERT_EQ(space.ArraySize(), 5);
  const PDFObj attributes = space.ArrayAt(4);
  EXPECT_EQ(attributes.DictSize(), 1);
  const PDFObj colorants = attributes.DictGet("Colorants"_pdf);
  ASSERT_EQ(colorants.DictSize(), 1);
  const PDFObj orange = colorants.DictGet(GetDoc().InternName("Orange"));
  ASSERT_TRUE(orange.IsRef());
  EXPECT_TRUE(orange.ArrayAt(0).IsName("Separation"_pdf));
  const BVVector solid = GetSolid(orange);
  ASSERT_EQ(solid.GetType(), kColorCMYK);
  for (i32 i = 0; i < 4; ++i) EXPECT_NEAR(solid.Get(i), i == 1 ? 50 : i == 2 ? 100 : 0, 0.5);

  // The next space with that ink names the same object, whatever it says itself.
  const PDFObj next = NewSpace("[/Orange/None/All]", "{pop pop 0 0 0}");
  next.ArrayAppend(Parse("<</Colorants<</Orange[/Separation/Orange/DeviceGray null]/Old 1>>>>"));
  GetSpots().CompleteDeviceN(next, true, true);
  const PDFObj kept = next.ArrayAt(4).DictGet("Colorants"_pdf);
  EXPECT_EQ(kept.DictSize(), 1);
  EXPECT_TRUE(PDFObj::IsSame(kept.DictGet(GetDoc().InternName("Orange")), orange));
}

TEST_F(SpotColors, DeviceNWithoutSpotInksNeedsNoAttributes) {
  const PDFObj space = NewSpace("[/Cyan/Black]", "{0 exch 0 exch}");
  GetSpots().CompleteDeviceN(space, true, true);
  EXPECT_EQ(space.ArraySize(), 4);
  // With a subtype they stay, and tell the process inks.
  space.ArrayAppend(Parse("<</Subtype/NChannel/Process 1>>"));
  GetSpots().CompleteDeviceN(space, true, true);
  ASSERT_EQ(space.ArraySize(), 5);
  const PDFObj process = space.ArrayAt(4).DictGet("Process"_pdf);
  EXPECT_TRUE(process.DictGet("ColorSpace"_pdf).IsName("DeviceCMYK"_pdf));
  EXPECT_EQ(process.DictGet("Components"_pdf).ArraySize(), 4);
  EXPECT_EQ(space.ArrayAt(4).DictGet("Colorants"_pdf).DictSize(), 0);

  const PDFObj orange = NewSpace("[/Orange/Gold]", kWithOrange);
  orange.ArrayAppend(Parse("<</Subtype/NChannel/Process 1>>"));
  GetSpots().CompleteDeviceN(orange, true, true);
  EXPECT_FALSE(orange.ArrayAt(4).DictHas("Process"_pdf));
}

TEST_F(SpotColors, RGBWithSpotInksIsNChannel) {
  matcher_.settings.docInks = BVInkColorSpace::MakeRGB();
  const PDFObj space = NewSpace("[/RGB_R/RGB_G/RGB_B/Gold]", "{pop}", "/DeviceRGB");
  GetSpots().CompleteDeviceN(space, true, true);
  ASSERT_EQ(space.ArraySize(), 5);
  const PDFObj attributes = space.ArrayAt(4);
  EXPECT_TRUE(attributes.DictGet("Subtype"_pdf).IsName("NChannel"_pdf));
  EXPECT_TRUE(attributes.DictGet("Process"_pdf).DictGet("ColorSpace"_pdf).IsName("DeviceRGB"_pdf));
  EXPECT_EQ(attributes.DictGet("Colorants"_pdf).DictSize(), 1);
  EXPECT_STREQ(report_.GetListValue("Warning", 0).CStr(), "RGBWithSpot");

  const PDFObj withNone = NewSpace("[/RGB_R/None]", "{pop dup dup}", "/DeviceRGB");
  GetSpots().CompleteDeviceN(withNone, true, true);
  EXPECT_EQ(withNone.ArraySize(), 4);
}

TEST_F(SpotColors, CompletionLeavesOtherSpacesAlone) {
  for (const char* text :
       {"/DeviceCMYK", "[/Separation/Gold/DeviceCMYK null]", "[/DeviceN[/Gold]/DeviceCMYK null]",
        "[/DeviceN[/Gold]/DeviceCMYK]", "[/DeviceN[/Gold]/DeviceCMYK<</FunctionType 2>>null]",
        "[/DeviceN[/Gold]/DeviceCMYK<</FunctionType 2>><<>>1]"}) {
    const PDFObj space = Parse(text);
    const BVString before = GetDoc().ObjectToString(space);
    GetSpots().CompleteDeviceN(space, true, true);
    EXPECT_STREQ(GetDoc().ObjectToString(space).CStr(), before.CStr()) << text;
  }
  processor_.SetColorMatcher(nullptr);
  EXPECT_ERROR(BVError::ArgErr, GetSpots().GetDstInks());
}

}  // namespace
