// Colours that overprint, converted for a press with an orange ink behind the usual four.
#include "convert/pdf/Overprint.h"

#include "color/cie/ICCIntent.h"
#include "convert/pdf/Conversion_test.h"
#include "device/model/Press_test.h"
#include "device/profile/ICCProfileAuto.h"
#include "device/profile/ICCProfilePrtr.h"
#include "icc/tag/ICCColorTags.h"
#include "pdf/document/ColorSpace.h"

namespace {

constexpr i32 kCount = 5;
constexpr u32 kFiveInks = FourCC("5CLR");

// With any yellow or black comes `orange`.
class ToFiveInks : public BVTrafo {
 public:
  ToFiveInks(u32 type, double orange) : type_(type), orange_(orange) {}
  u32 GetSrcType() const override { return type_; }
  i32 GetDstDim(i32) const override { return kCount; }
  u32 GetDstType(u32) const override { return kFiveInks; }
  BVVector Apply(const BVVector& in) override {
    const BVVector cmyk = ConvertColor(kColorCMYK, in);
    BVVector result(kCount, kFiveInks);
    for (i32 i = 0; i < cmyk.GetDim(); ++i) result[i] = cmyk[i];
    if (cmyk[2] + cmyk[3] > 0) result[4] = orange_;
    return result;
  }

 private:
  u32 type_;
  double orange_;
};

BVPtr<BVICCProfile> MakePress(const char* black) {
  const BVPtr<BVICCProfileAuto> link = BVNew<BVICCProfileAuto>();
  const BVPtr<BVTrafo> trafo = BVNew<BVDefaultColorTrafo>(kColorRGB, kFiveInks);
  link->SetTrafos(trafo.Get(), nullptr, nullptr, 2, 0, 0);
  const BVPtr<BVColorantTableTag> table = BVNew<BVColorantTableTag>(FourCC("clot"));
  table->SetCount(kCount);
  const char* const names[] = {"Cyan", "Magenta", "Yellow", black, "Orange"};
  for (i32 i = 0; i < kCount; ++i) {
    table->SetName(i, names[i]);
    table->SetColor(i, BVVector(3, kColorLab, 60, 10 * i, 50));
  }
  link->AddTag(table);
  return link;
}

class FiveInkMatcher : public BVICCColorMatcher {
 public:
  using BVICCColorMatcher::BVICCColorMatcher;

  double orange = 0;
  BVProfileSpec press{MakePress("Black")};

  BVPtr<BVTrafo> GetColorSpaceTrafo(BVColorSpaceRequest& request) override {
    request.output = press;
    return BVNew<ToFiveInks>(request.type, orange);
  }
  BVPtr<BVTrafo> GetInkColorSpaceTrafo(const BVInkColorSpace& inks,
                                       BVColorSpaceRequest& request) override {
    request.output = press;
    return inks.IsEqual(BVInkColorSpace::MakeCMYK()) ? BVNew<ToFiveInks>(kColorCMYK, orange)
                                                     : nullptr;
  }
};

class Overprint : public PDFConversion {
 protected:
  void UseFiveInks() {
    five_.settings.spotColorRules = BVNew<BVSpotColorRulesLib>();
    BVSpotColorRule rule;
    rule.SetName("*");
    rule.conversion = BVSpotColorRule::kPreserved;
    five_.settings.spotColorRules->AddItemCopy(rule);
    prepare_ = [this](PDFColorProcessor& processor) { processor.SetColorMatcher(&five_); };
  }

  FiveInkMatcher five_{cache_.Get()};
};

// Inks that are zero only since the press has them must not take away what is below.
TEST_F(Overprint, InksThatNobodyAskedForGo) {
  UseFiveInks();
  const struct {
    const char *content, *result, *inks, *counter;
  } cases[] = {
      {"/O1 gs 0.5 0 0 0 k", "/O1 gs /cs0 cs 0.5 scn ", "Cyan", "Case1"},
      {"/O1 gs 0 0 0 0 k", "/O1 gs /cs0 cs 0 0 0 0 0 scn ", "None None None None None", "Case1"},
      {"/O0 gs 0.5 0 0 0 k", "/O0 gs /cs0 cs 0.5 0 0 0 0 scn ", "Cyan Magenta Yellow Black Orange",
       ""},
      {"0.5 0 0 0 k", "/cs0 cs 0.5 0 0 0 0 scn ", "Cyan Magenta Yellow Black Orange", ""},
      {"/O0 gs /Gold cs 0.5 scn", "/O0 gs /cs0 cs 0.5 scn ", "Gold", "Case3"},
      {"/O0 gs /Two cs 0 0.5 scn", "/O0 gs /cs0 cs 0 0.5 scn ", "Cyan Gold", "Case3"},
  };
  const std::string tint =
      "/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 0.2 0.8 0]>>]";
  for (const auto& c : cases) {
    SCOPED_TRACE(c.content);
    report_.Clear();
    Convert(std::string(c.content) + " 1 1 1 1 re f",
            "/Resources<</ExtGState<</O0<</OP true/OPM 0>>/O1<</OP true/OPM 1>>>>/ColorSpace<<"
            "/Gold[/Separation/Gold" +
                tint + "/Two[/DeviceN[/Cyan/Gold]/DeviceCMYK 5 0 R]>>>>",
            {MakeStreamObject("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1 0 1]",
                              "{dup 0.2 mul exch 0.8 mul 0}")},
            {{"PreserveOverprint", "1"}, {"KeepUnusedChannels", "1"}});
    const std::string content = GetContent();
    EXPECT_EQ(content, c.result + std::string("1 1 1 1 re f "));
    const size_t name = content.find("/cs") + 1;
    const PDFObj space = GetPageResource(
        "ColorSpace"_pdf, content.substr(name, content.find(' ', name) - name).c_str());
    EXPECT_STREQ(BVString::Join(GetPDFInkNames(space), " ").CStr(), c.inks);
    for (const char* counter : {"Case1", "Case3"}) {
      EXPECT_EQ(report_.GetValue(("PreserveOverprint." + std::string(counter)).c_str()),
                std::string(counter) == c.counter ? "1" : "");
    }
  }
}

// The orange below is red and yellow: it stays under either of them, but not under both. Orange
// that the document names is no mixture, and stays.
TEST_F(Overprint, MixturesCoverTheFurtherInks) {
  UseFiveInks();
  const std::string state = "/ExtGState<</O0<</OP true/OPM 0>>/O1<</OP true/OPM 1>>>>",
                    names =
                        "/ColorSpace<</S[/Separation/Orange/DeviceCMYK<</FunctionType 2"
                        "/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 0.5 1 0]>>]>>";
  const struct {
    double orange;
    const char* source;
    std::string resources;
    const char *result, *inks;
  } cases[] = {
      {5, "/O1 gs 0 0 0.5 0 k", state, "0.5", "Yellow"},
      {5, "/O1 gs 0 0.5 0.5 0 k", state, "0.5 0.5 0.05", "Magenta Yellow Orange"},
      {0, "/O1 gs 0 0.5 0.5 0 k", state, "0.5 0.5 0", "Magenta Yellow Orange"},
      {0, "/O1 gs 0.5 0.5 0 0 k", state, "0.5 0.5", "Cyan Magenta"},
      {0, "/O1 gs 0 0.5 0.5 0 k", state + names, "0.5 0.5", "Magenta Yellow"},
      {0, "/O0 gs 0 0.5 0.5 0 k", state + names, "0 0.5 0.5 0", "Cyan Magenta Yellow Black"},
      {0, "/O0 gs 1 0.5 0.5 rg", state + names, "0 0.5 0.5 0", "Cyan Magenta Yellow Black"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.source);
    five_.orange = c.orange;
    Convert(std::string(c.source) + " 1 1 1 1 re f", "/Resources<<" + c.resources + ">>", {},
            {{"PreserveOverprint", "1"}, {"KeepUnusedChannels", "1"}});
    EXPECT_EQ(GetContent(),
              std::string(c.source, 7) + "/cs0 cs " + c.result + " scn 1 1 1 1 re f ");
    const PDFObj space = GetPageResource("ColorSpace"_pdf, "cs0");
    EXPECT_STREQ(BVString::Join(GetPDFInkNames(space), " ").CStr(), c.inks);
  }
}

// White below a photograph stays, if the press needs none for it.
TEST_F(Overprint, ImagesLeaveOtherInksBelow) {
  UseFiveInks();
  for (const double orange : {0, 5}) {
    five_.orange = orange;
    Convert("/Im Do",
            "/Resources<</XObject<</Im 5 0 R>>/ColorSpace<</S[/Separation/Orange/DeviceCMYK"
            "<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 0.5 1 0]>>]>>>>",
            {MakeStreamObject("/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8"
                              "/ColorSpace/DeviceCMYK",
                              "abcd")});
    EXPECT_STREQ(GetPDFInkNames(GetObject(5).DictGet("ColorSpace"_pdf)).Last().CStr(),
                 orange > 0 ? "Orange" : "None");
  }
}

// A gradient or an image cannot leave out an ink for single colours, as others do.
TEST_F(Overprint, WhatOverprintsAsAWholeHasNoInksThatItNeedsNot) {
  UseFiveInks();
  const std::string gold =
      "[/Separation/Gold/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 .2 .8 0]>>]";
  const std::string all = "Cyan Magenta Yellow Black Orange Gold";
  for (const bool overprints : {false, true}) {
    Convert(
        std::string(overprints ? "/O gs " : "") + "/Im Do /Sh sh /Pattern cs /P scn 1 1 1 1 re f",
        "/Resources<</ExtGState<</O<</OP true>>>>/XObject<</Im 5 0 R>>/Shading<</Sh 6 0 R>>"
        "/Pattern<</P<</PatternType 2/Shading 6 0 R>>>>>>",
        {MakeStreamObject("/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8"
                          "/ColorSpace" +
                              gold,
                          "a"),
         "<</ShadingType 2/Coords[0 0 9 0]/Function<</FunctionType 2/Domain[0 1]/N 1>>"
         "/ColorSpace" +
             gold + ">>"},
        {{"PreserveOverprint", "1"}, {"KeepUnusedChannels", "1"}});
    const PDFObj objects[] = {GetPageResource("XObject"_pdf, "Im"),
                              GetPageResource("Shading"_pdf, "Sh"),
                              GetPageResource("Pattern"_pdf, "P").DictGet("Shading"_pdf)};
    for (const PDFObj& object : objects) {
      EXPECT_EQ(BVString::Join(GetPDFInkNames(object.DictGet("ColorSpace"_pdf)), " "),
                overprints ? "Gold" : all.c_str());
    }
  }
}

// As text and paths do, whose zeros leave what lies below.
TEST_F(Overprint, WhatOverprintsAsAWholeLeavesOtherInksWhenItsOwnBecomesCMYK) {
  matcher_.settings.spotColorRules = BVNew<BVSpotColorRulesLib>();
  const std::string gold =
      "/ColorSpace[/Separation/Gold/DeviceCMYK"
      "<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 .2 .8 0]>>]";
  for (const bool overprints : {false, true}) {
    Convert(std::string(overprints ? "/O gs " : "") + "/Im Do /Sh sh",
            "/Resources<</ExtGState<</O<</OP true>>>>/XObject<</Im 5 0 R>>/Shading<</Sh 6 0 R>>>>",
            {MakeStreamObject(
                 "/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8" + gold, "a"),
             "<</ShadingType 2/Coords[0 0 9 0]/Function<</FunctionType 2/Domain[0 1]/N 1>>" + gold +
                 ">>"},
            {{"PreserveOverprint", "1"}, {"SpotColorsConversion", "1"}});
    for (const PDFObj& object :
         {GetPageResource("XObject"_pdf, "Im"), GetPageResource("Shading"_pdf, "Sh")}) {
      EXPECT_EQ(BVString::Join(GetPDFInkNames(object.DictGet("ColorSpace"_pdf)), " "),
                overprints ? "Magenta Yellow" : "Cyan Magenta Yellow Black");
    }
  }
}

// Colours of a palette have a number, and stay in it.
TEST_F(Overprint, PalettesStay) {
  UseFiveInks();
  for (const char* color : {"/I cs 1 scn ", "/P cs 1 /Tile scn "}) {
    Convert(
        "/O gs " + std::string(color) + "1 1 1 1 re f",
        "/Resources<</ExtGState<</O<</OP true/OPM 1>>>>/ColorSpace<</I 5 0 R/P[/Pattern 5 0 R]>>"
        "/Pattern<</Tile 6 0 R>>>>",
        {"[/Indexed/DeviceCMYK 1<00000000 00ff0000>]",
         MakeStreamObject("/PatternType 1/PaintType 2/TilingType 1/BBox[0 0 8 8]/XStep 8/YStep 8"
                          "/Resources<<>>",
                          "0 0 4 8 re f")},
        {{"PreserveOverprint", "1"}});
    const PDFObj space = GetPageResource("ColorSpace"_pdf, "cs0");
    const PDFObj palette = color[1] == 'P' ? PDFObj(space.ArrayAt(1)) : space;
    EXPECT_EQ(GetPDFColorSpaceFamily(palette), "Indexed"_pdf) << GetContent();
    EXPECT_EQ(GetList("Damage"), "");
  }
}

// What the process colours need of an ink, and what the document has of it, are dots over dots.
TEST_F(Overprint, InksOfThePressTakeBothAmounts) {
  UseFiveInks();
  five_.orange = 50;
  const std::string image =
      "/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace 5 0 R";
  Convert("/Five cs 0 0.5 0.8 0 0.2 scn 1 1 1 1 re f 0 0.5 0.8 0 0 scn 2 2 2 2 re f /Im Do",
          "/Resources<</ColorSpace<</Five 5 0 R>>/XObject<</Im 7 0 R>>>>",
          {"[/DeviceN[/Cyan/Magenta/Yellow/Black/Orange]/DeviceCMYK 6 0 R]",
           MakeStreamObject("/FunctionType 4/Domain[0 1 0 1 0 1 0 1 0 1]/Range[0 1 0 1 0 1 0 1]",
                            "{pop}"),
           MakeStreamObject(image, std::string("\0\x80\xcc\0\x33", 5))});
  EXPECT_EQ(GetContent(),
            "/Five cs 0 0.5 0.8 0 0.6 scn 1 1 1 1 re f "
            "/Five cs 0 0.5 0.8 0 0.5 scn 2 2 2 2 re f /Im Do ");
  EXPECT_EQ(static_cast<u8>(GetFormContent(7).back()), 0.6 * 255);
}

TEST_F(Overprint, BlackTextIsBlackInkOnAPressWithMore) {
  UseFiveInks();
  five_.orange = 50;
  const std::string content =
      "0 0 0 rg 1 1 1 1 re f 0.4 0.4 0.4 rg 2 2 2 2 re f 1 0 0 rg 3 3 3 3 re f";
  for (const char* black : {"Black", "NERO"}) {
    five_.press = BVProfileSpec(MakePress(black));
    Convert(content, "", {}, {{"PreservePureBlack", "1"}, {"KeepUnusedChannels", "1"}});
    EXPECT_EQ(GetContent(),
              "/cs0 cs 0 0 0 1 0 scn 1 1 1 1 re f /cs0 cs 0 0 0 0.6 0 scn 2 2 2 2 re f "
              "/cs0 cs 0 1 1 0 0.5 scn 3 3 3 3 re f ");
    EXPECT_EQ(GetList("Warning"), "");
  }
  // What the ink looks like tells it under any name.
  TestPressOfInks inks("CMYKO");
  const BVPtr<BVICCProfilePrtr> press = BVNew<BVICCProfilePrtr>();
  press->GetHeader().pcs = kColorLab;
  press->CalcPrtrTables(&inks, {.a2b0 = 3, .a2b1 = 3, .b2a0 = 5, .b2a1 = 5});
  const BVPtr<BVColorantTableTag> names = BVNew<BVColorantTableTag>(FourCC("clrt"));
  names->SetCount(kCount);
  i32 ink = 0;
  for (const char* name : {"Cyan", "Magenta", "Yellow", "Svart", "Orange"}) {
    names->SetName(ink++, name);
  }
  press->AddTag(names);
  five_.press = BVProfileSpec(press);
  Convert(content, "", {}, {{"PreservePureBlack", "1"}, {"KeepUnusedChannels", "1"}});
  EXPECT_EQ(GetContent().substr(0, 25), "/cs0 cs 0 0 0 1 0 scn 1 1");
  EXPECT_EQ(GetList("Warning"), "");
  // Another name may be another ink.
  five_.press = BVProfileSpec(MakePress("Dark Blue"));
  Convert(content, "", {}, {{"PreservePureBlack", "1"}, {"KeepUnusedChannels", "1"}});
  EXPECT_EQ(GetContent().substr(0, 25), "/cs0 cs 1 1 1 1 0.5 scn 1");
  EXPECT_EQ(GetList("Warning"), "PureBlackNotPreserved");
}

// Also where all other spot colours become process colours.
TEST_F(Overprint, InksOfThePressStayThemselves) {
  UseFiveInks();
  five_.settings.dstProfile = five_.press;
  five_.settings.spotColorRules->RemoveItem(0);
  const std::string tint =
      "/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 .5 1 0]>>]";
  for (const char* ink : {"Orange", "Gold"}) {
    Convert("/Spot cs 1 scn 1 1 1 1 re f",
            "/Resources<</ColorSpace<</Spot[/Separation/" + std::string(ink) + tint + ">>>>", {},
            {{"SpotColorsConversion", "1"}});
    const bool stays = GetContent() == "/Spot cs 1 scn 1 1 1 1 re f ";
    EXPECT_EQ(stays, std::string(ink) == "Orange") << GetContent();
  }
}

// What a form overprints with may have inks to leave out, which the colour before had not.
TEST_F(Overprint, FormsLeaveOutInksOfEachColor) {
  UseFiveInks();
  Convert(
      "/Fm Do 0.5 0 0 0 k /Fm Do", "/Resources<</XObject<</Fm 5 0 R>>>>",
      {MakeFormObject("/Resources<</ExtGState<</O<</op true/OPM 1>>>>>>", "/O gs 1 1 1 1 re f")},
      {{"PreserveOverprint", "1"}, {"KeepUnusedChannels", "1"}});
  const PDFObj second = GetPageResource("XObject"_pdf, "im0");
  ASSERT_EQ(second.GetType(), PDFObj::kStream) << GetContent();
  EXPECT_EQ(ReadText(*second.OpenStream(PDFStream::kDecoded)),
            "/O gs /cs0 cs 0.5 scn 1 1 1 1 re f ");
}

// Zeros of a colour that was no ink amount took away inks below, and go on doing so.
TEST_F(Overprint, ZerosOfOtherColorsKnockOut) {
  const std::string state = "/Resources<</ExtGState<</O<</OP true/OPM 1>>>>>>";
  Convert("/O gs 1 0 0 rg 1 1 1 1 re f", state, {}, {{"PreserveOverprint", "1"}});
  EXPECT_EQ(GetContent(), "/O gs 0 1 1 0 k /BV.OPM0 gs 1 1 1 1 re f ");
  EXPECT_EQ(report_.GetValue("PreserveOverprint.Case4"), "1");
  Convert("/O gs 1 0 0 0 k 1 1 1 1 re f", state, {}, {{"PreserveOverprint", "1"}});
  EXPECT_EQ(GetContent(), "/O gs 1 0 0 0 k 1 1 1 1 re f ");
}

TEST_F(Overprint, FromPressToPressColorsCoverTheSameInks) {
  matcher_.cmykTrafo = BVNew<ToOtherPress>();
  const struct {
    const char *content, *result, *inks;
  } cases[] = {
      {"/O1 gs 0 0 0 0.5 k", "/O1 gs 0 0 0 0.5 k ", ""},
      {"/O1 gs 0 0 0 0 k", "/O1 gs 0 0 0 0 k ", ""},
      {"/O1 gs 0.5 0 0 0 k", "/O1 gs 0.4 0 0.25 0 k ", ""},  // so much yellow is needed
      {"/O1 gs 0.1 1 1 0 k", "/O1 gs /cs0 cs 0 1 1 scn ", "Cyan Magenta Yellow"},
      {"/O1 gs 0.002 0 0 0 k", "/O1 gs /cs0 cs 0 scn ", "Cyan"},
      {"/O0 gs 0 0 0 0.5 k", "/O0 gs 0 0.05 0 0.5 k ", ""},
      {"0 0 0 0.5 k", "0 0.05 0 0.5 k ", ""},
  };
  for (const auto& c : cases) {
    Convert(std::string(c.content) + " 1 1 1 1 re f",
            "/Resources<</ExtGState<</O0<</OP true/OPM 0>>/O1<</OP true/OPM 1>>>>>>", {},
            {{"PreserveOverprint", "1"}});
    EXPECT_EQ(GetContent(), c.result + std::string("1 1 1 1 re f "));
    const PDFObj space = GetPageResource("ColorSpace"_pdf, "cs0");
    EXPECT_STREQ(BVString::Join(GetPDFInkNames(space), " ").CStr(), c.inks) << c.content;
  }
}

// A form has its colours from those who draw it, and spares their inks.
TEST_F(Overprint, FormsCoverTheInksOfEachColor) {
  matcher_.cmykTrafo = BVNew<ToOtherPress>();
  Convert(
      "1 1 1 1 k /Fm Do 0 0 0 1 k /Fm Do", "/Resources<</XObject<</Fm 5 0 R>>>>",
      {MakeFormObject("/Resources<</ExtGState<</O<</op true/OPM 1>>>>>>", "/O gs 1 1 1 1 re f")},
      {{"PreserveOverprint", "1"}});
  const PDFObj second = GetPageResource("XObject"_pdf, "im0");
  ASSERT_EQ(second.GetType(), PDFObj::kStream) << GetContent();
  EXPECT_EQ(ReadText(*second.OpenStream(PDFStream::kDecoded)), "/O gs 0 0 0 1 k 1 1 1 1 re f ");
}

// One that overprints like the content around it has nothing of its own to say.
TEST_F(Overprint, AFormServesAllColorsThatAreWrittenAroundIt) {
  matcher_.cmykTrafo = BVNew<ToOtherPress>();
  Convert("/O gs 0 0 0 1 k /Fm Do 0 0 0 0.5 k /Fm Do 0.5 0 0 0 k /Fm Do 0.9 1 1 0.5 k /Fm Do",
          "/Resources<</ExtGState<</O<</op true/OPM 1>>>>/XObject<</Fm 5 0 R>>>>",
          {MakeFormObject("", "1 1 1 1 re f")}, {{"PreserveOverprint", "1"}});
  EXPECT_TRUE(GetPageResource("XObject"_pdf, "im0").IsNull()) << GetContent();
}

// White that overprints prints nothing, which a proof has to show. Viewers show it as white.
TEST_F(Overprint, WhiteThatIsNotPrinted) {
  matcher_.cmykTrafo = BVNew<BVDefaultColorTrafo>(kColorCMYK, kColorRGB);
  for (const bool isProof : {true, false}) {
    report_.Clear();
    matcher_.settings.documentConversion = isProof;
    matcher_.settings.documentConversionIntent = kIntentAbsolute;
    Convert("/O gs 0 0 0 0 k 1 1 1 1 re f", "/Resources<</ExtGState<</O<</OP true/OPM 1>>>>>>", {},
            {{"PreserveOverprint", "1"}});
    EXPECT_EQ(GetContent(),
              std::string("/O gs ") + (isProof ? "/cs0 cs 0 scn" : "1 1 1 rg") + " 1 1 1 1 re f ");
    EXPECT_EQ(GetList("PagesToCheck").find("Page 1: white") == 0, !isProof);
  }
}

// What shows white as invisible serves no other colours, and those share a form all the same.
TEST_F(Overprint, AFormServesAllColorsOfAProof) {
  matcher_.cmykTrafo = BVNew<BVDefaultColorTrafo>(kColorCMYK, kColorRGB);
  matcher_.settings.documentConversion = true;
  matcher_.settings.documentConversionIntent = kIntentAbsolute;
  Convert("/O gs 0 0 0 0 k /Fm Do 0 0 0 1 k /Fm Do 0.5 0 0 0 k /Fm Do 0 0 0 0 k /Fm Do",
          "/Resources<</ExtGState<</O<</op true/OPM 1>>>>/XObject<</Fm 5 0 R>>>>",
          {MakeFormObject("", "1 1 1 1 re f")}, {{"PreserveOverprint", "1"}});
  EXPECT_EQ(
      GetContent(),
      "/O gs /cs0 cs 0 scn /Fm Do 0.1 0.1 0.1 rg /im0 Do 0.5 1 1 rg /im0 Do /cs0 cs 0 scn /Fm Do ");
}

// A spot colour leaves all other inks alone, and so does what stands for it.
TEST_F(Overprint, SpotColorsOfZeroStayInvisible) {
  matcher_.settings.spotColorRules = BVNew<BVSpotColorRulesLib>();
  Convert("/O gs /Gold cs 0 scn 1 1 1 1 re f",
          "/Resources<</ExtGState<</O<</OP true/OPM 0>>>>/ColorSpace<</Gold[/Separation/Gold"
          "/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 0.2 0.8 0]>>]>>>>",
          {}, {{"PreserveOverprint", "1"}, {"SpotColorsConversion", "1"}});
  EXPECT_EQ(GetContent(), "/O gs 0 0 0 0 k /BV.OPM1 gs 1 1 1 1 re f ");
}

// A pattern begins where it is named, so that a form must not name the one of its page.
TEST_F(Overprint, PatternsOfThePageStayThoseOfThePage) {
  const std::string state = "/ExtGState<</O<</OP true/op true/OPM 1>>>>";
  Convert("0 1 0 0 K /Stamped cs 1 0 0 /Stamp scn .5 0 0 .5 9 9 cm /Outer Do",
          "/Resources<</XObject<</Outer 5 0 R>>/ColorSpace<</Stamped[/Pattern/DeviceRGB]>>"
          "/Pattern<</Stamp 7 0 R>>>>",
          {MakeFormObject("/Resources<</XObject<</Inner 6 0 R>>>>", "2 0 0 2 0 0 cm /Inner Do"),
           MakeFormObject("/Resources<<" + state + ">>", "/O gs (a) Tj"),
           MakeStreamObject("/PatternType 1/PaintType 2/TilingType 1/BBox[0 0 8 8]/XStep 8/YStep 8",
                            "0 0 4 8 re f")},
          {{"PreserveOverprint", "1"}});
  EXPECT_EQ(GetFormContent(6), "/O gs (a) Tj ");
  EXPECT_EQ(GetFormContent(5), "2 0 0 2 0 0 cm /Inner Do ");
  EXPECT_EQ(GetContent(), "0.5 0 0 0.5 9 9 cm /cs0 cs 0 1 1 0 /Stamp scn 0 1 0 0 K /Outer Do ");
  const PDFObj space = GetPageResource("ColorSpace"_pdf, "cs0");
  EXPECT_EQ(GetPDFInkNames(space.ArrayAt(1)).GetCount(), 4);
}

// Glyphs that are drawings keep their colours, and so the mode in which these overprint.
TEST_F(Overprint, ColoredGlyphsKeepTheirMode) {
  Convert("/O gs 1 0 0 rg /Drawn 9 Tf (a) Tj",
          "/Resources<</ExtGState<</O<</op true/OPM 1>>>>/Font<<"
          "/Drawn<</Subtype/Type3/FontBBox[0 0 1 1]>>>>>>",
          {}, {{"PreserveOverprint", "1"}});
  EXPECT_EQ(GetContent(), "/O gs /Drawn 9 Tf /cs0 cs 0 1 1 0 scn (a) Tj ");
}

// What overprints is not multiplied with itself: inks below would get darker.
TEST_F(Overprint, BlendingThatSparesInksNeedsNone) {
  const std::string image = "/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8";
  Convert(
      "/O gs /Fm Do /M gs /Fm Do /Photo Do /Inks Do 1 0 0 rg 1 1 1 1 re f 1 0 0 0 k 2 2 2 2 re f",
      "/Resources<</ExtGState<</O<</op true>>/M<</BM/Multiply>>>>"
      "/XObject<</Fm 5 0 R/Photo 6 0 R/Inks 7 0 R>>>>",
      {MakeFormObject("/Resources<<>>", "0 1 0 rg 3 3 3 3 re f"),
       MakeStreamObject(image + "/ColorSpace/DeviceRGB", "abc"),
       MakeStreamObject(image + "/ColorSpace/DeviceCMYK", "abcd")},
      {{"PreserveOverprint", "1"}});
  EXPECT_EQ(GetContent(),
            "/O gs /Fm Do /M gs /im0 Do /BV.OP00 gs /Photo Do /BV.OP01 gs /Inks Do "
            "0 1 1 0 k /BV.OP00 gs 1 1 1 1 re f 1 0 0 0 k /BV.OP01 gs 2 2 2 2 re f ");
  const PDFObj form = GetPageResource("XObject"_pdf, "im0");
  EXPECT_EQ(ReadText(*form.OpenStream(PDFStream::kDecoded)), "1 0 1 0 k /BV.OP00 gs 3 3 3 3 re f ");
  EXPECT_EQ(GetFormContent(5), "1 0 1 0 k 3 3 3 3 re f ");
}

// Colours with a profile knock out as RGB does.
TEST(OverprintOfProfiles, CountsAsThatOfRGB) {
  PDFDoc doc;
  const PDFObj cmyk = "DeviceCMYK"_pdf, profile = doc.ParseString("[/ICCBased<</N 4>>]");
  EXPECT_TRUE(BecomesInks(profile, cmyk));
  EXPECT_TRUE(BecomesInks("DeviceRGB"_pdf, cmyk));
  EXPECT_FALSE(BecomesInks(profile, profile));
  EXPECT_FALSE(BecomesInks(cmyk, cmyk));
}

// Ghostscript has the old colours again behind text that clips.
TEST_F(Overprint, ColorsInClippingTextAreSetAgain) {
  const std::string state = "/Resources<</ExtGState<</O<</op true/OPM 1>>>>>>";
  const struct {
    const char *content, *result;
  } cases[] = {
      {"/O gs 1 0 0 rg BT 4 Tr (a) Tj ET 1 1 1 1 re f",
       "/O gs BT 4 Tr 0 1 1 0 k /BV.OPM0 gs (a) Tj ET /BV.OPM0 gs 0 1 1 0 k 1 1 1 1 re f "},
      {"/O gs 1 0 0 rg BT 0 Tr (a) Tj ET 1 1 1 1 re f",
       "/O gs BT 0 Tr 0 1 1 0 k /BV.OPM0 gs (a) Tj ET 1 1 1 1 re f "},
      {"1 0 0 rg 1 1 1 1 re f BT 4 Tr (a) Tj ET 1 1 1 1 re f",
       "0 1 1 0 k 1 1 1 1 re f BT 4 Tr (a) Tj ET 1 1 1 1 re f "},
  };
  for (const auto& c : cases) {
    Convert(c.content, state, {}, {{"PreserveOverprint", "1"}});
    EXPECT_EQ(GetContent(), c.result);
  }
}

}  // namespace
