#include "convert/pdf/Conversion_test.h"

namespace {

using Shadings = PDFConversion;

constexpr char kAxial[] =
    "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 100 0]/Background[1 0 0]"
    "/Function<</FunctionType 2/Domain[0 1]/C0[1 1 1]/C1[0 0 0]/N 1>>>>";

TEST_F(Shadings, ColorsAndBackgroundAreConvertedOnce) {
  Convert("/A sh /B sh", "/Resources<</Shading<</A 5 0 R/B 5 0 R>>>>", {kAxial});
  const PDFObj shading = GetPageResource("Shading"_pdf, "A");
  EXPECT_TRUE(shading.DictGet("ColorSpace"_pdf).IsName("DeviceCMYK"_pdf));
  EXPECT_EQ(shading.DictGet("Background"_pdf).ArraySize(), 4);
  EXPECT_EQ(GetContent(), "/A sh /B sh ");
}

// Paths and images of the page have the same colours.
TEST_F(Shadings, DefaultSpacesCount) {
  const std::string lab = "/ColorSpace<</DefaultRGB[/Lab<</WhitePoint[0.96 1 0.82]>>]>>";
  Convert("/A sh /Pattern cs /P scn 0 0 9 9 re f",
          "/Resources<</Shading<</A 5 0 R>>/Pattern<</P 7 0 R>>" + lab + ">>",
          {kAxial, kAxial, "<</PatternType 2/Shading 6 0 R>>"});
  // The matcher leaves Lab as it is.
  const PDFObj pattern = GetPageResource("Pattern"_pdf, "P").DictGet("Shading"_pdf);
  for (const PDFObj& shading : {GetPageResource("Shading"_pdf, "A"), pattern}) {
    EXPECT_FALSE(shading.DictGet("ColorSpace"_pdf).IsName("DeviceCMYK"_pdf));
  }
}

TEST_F(Shadings, EqualFunctionsAreWrittenOnce) {
  const auto make = [](const char* coords, const char* color) {
    return "<</ShadingType 2/ColorSpace/DeviceRGB/Coords" + std::string(coords) +
           "/Function<</FunctionType 2/Domain[0 1]/C0[1 1 1]/C1" + color + "/N 1>>>>";
  };
  Convert(
      "/A sh /B sh /C sh", "/Resources<</Shading<</A 5 0 R/B 6 0 R/C 7 0 R>>>>",
      {make("[0 0 9 0]", "[1 0 0]"), make("[0 0 9 9]", "[1 0 0]"), make("[0 0 9 0]", "[1 0 1]")});
  const auto getFunction = [this](const char* name) {
    return GetPageResource("Shading"_pdf, name).DictGet("Function"_pdf).GetObjNum();
  };
  EXPECT_EQ(getFunction("A"), getFunction("B"));
  EXPECT_NE(getFunction("A"), getFunction("C"));
}

// A table of a megabyte takes much longer than all that the gradients have of their own.
TEST_F(Shadings, SharedFunctionsAreConvertedOnce) {
  constexpr i32 kSamples = 400'000, kGradients = 300;
  std::vector<std::string> objects = {MakeStreamObject(
      "/FunctionType 0/Domain[0 1]/Range[0 1 0 1 0 1]/BitsPerSample 8/Size[400000]",
      std::string(3 * kSamples, '\xff'))};
  std::string content, names;
  for (i32 i = 0; i < kGradients; ++i) {
    const std::string name = "/S" + std::to_string(i);
    content += name + " sh ";
    names += name + " " + std::to_string(6 + i) + " 0 R";
    objects.push_back("<</ShadingType 2/ColorSpace/DeviceRGB/Function 5 0 R/Coords[0 0 9 " +
                      std::to_string(i) + "]>>");
  }
  Convert(content, "/Resources<</Shading<<" + names + ">>>>", objects);
  const PDFObj last = GetPageResource("Shading"_pdf, "S299");
  EXPECT_TRUE(last.DictGet("ColorSpace"_pdf).IsName("DeviceCMYK"_pdf));
  EXPECT_LE(last.DictGet("Function"_pdf).DictGet("Size"_pdf).ArrayAt(0).GetInt(), 1 << 16);
}

TEST_F(Shadings, PatternsAreConvertedWithTheirPage) {
  Convert("/Pattern cs /T scn 0 0 9 9 re f /Pattern cs /S scn 0 0 9 9 re f",
          "/Resources<</Pattern<</T 5 0 R/S 6 0 R/U 7 0 R>>>>",
          {MakeStreamObject("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9"
                            "/Resources<<>>",
                            "1 0 0 rg 0 0 5 5 re f"),
           std::string("<</PatternType 2/Shading ") + kAxial + ">>",
           MakeStreamObject("/PatternType 1/PaintType 2/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9"
                            "/Resources<<>>",
                            "0 0 5 5 re f")});
  EXPECT_EQ(GetContent(), "/Pattern cs /T scn 0 0 9 9 re f /Pattern cs /S scn 0 0 9 9 re f ");
  const BVPtr<BVStream> tile = GetPageResource("Pattern"_pdf, "T").OpenStream(PDFStream::kDecoded);
  EXPECT_EQ(ReadText(*tile), "0 1 1 0 k 0 0 5 5 re f ");
  const PDFObj shading = GetPageResource("Pattern"_pdf, "S").DictGet("Shading"_pdf);
  EXPECT_TRUE(shading.DictGet("ColorSpace"_pdf).IsName("DeviceCMYK"_pdf));
}

TEST_F(Shadings, EachIntentMayGetACopy) {
  const std::string content = "/A sh /Perceptual ri /A sh /Pattern cs /P scn 0 0 9 9 re f";
  const std::string pattern = "<</PatternType 2/Shading 5 0 R>>";
  const std::string resources = "/Resources<</Shading<</A 5 0 R>>/Pattern<</P 6 0 R>>>>";
  Convert(content, resources, {kAxial, pattern}, {{"DuplicatePatterns", "1"}});
  EXPECT_EQ(GetContent(), "/A sh /Perceptual ri /sh0 sh /Pattern cs /P scn 0 0 9 9 re f ");
  const PDFObj relative = GetPageResource("Shading"_pdf, "A"),
               perceptual = GetPageResource("Shading"_pdf, "sh0"),
               ofPattern = GetPageResource("Pattern"_pdf, "P").DictGet("Shading"_pdf);
  for (const PDFObj* shading : {&relative, &perceptual}) {
    EXPECT_TRUE(shading->DictGet("ColorSpace"_pdf).IsName("DeviceCMYK"_pdf));
    EXPECT_EQ(shading->DictGet("Background"_pdf).ArraySize(), 4);
  }
  EXPECT_EQ(ofPattern.GetObjNum(), perceptual.GetObjNum());
  EXPECT_NE(perceptual.GetObjNum(), relative.GetObjNum());
}

// The form A has a pattern of its own, B that of the page.
TEST_F(Shadings, CopiesOfFormsHaveConvertedPatterns) {
  matcher_.cmykTrafo = BVNew<BVDefaultColorTrafo>(kColorCMYK, kColorRGB);  // shows a second round
  Convert("/A Do /B Do /Pattern cs /T scn 0 0 9 9 re f",
          "/Resources<</XObject<</A 5 0 R/B 6 0 R>>/Pattern<</T 7 0 R>>>>",
          {MakeFormObject(
               std::string("/Resources<</Pattern<</S<</PatternType 2/Shading") + kAxial + ">>>>>>",
               "/Pattern cs /S scn 0 0 9 9 re f"),
           MakeFormObject("", "/Pattern cs /T scn 0 0 9 9 re f"),
           MakeStreamObject("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9"
                            "/Resources<<>>",
                            "1 0 0 rg 0 0 5 5 re f")},
          {{"DuplicateForms", "1"}});
  const PDFObj form = GetPageResource("XObject"_pdf, "A");
  const PDFObj pattern = form.DictGet("Resources"_pdf).DictGet("Pattern"_pdf).DictValueAt(0);
  EXPECT_TRUE(pattern.DictGet("Shading"_pdf).DictGet("ColorSpace"_pdf).IsName("DeviceCMYK"_pdf));
  const BVPtr<BVStream> tile = GetPageResource("Pattern"_pdf, "T").OpenStream(PDFStream::kDecoded);
  EXPECT_EQ(ReadText(*tile), "0 1 1 0 k 0 0 5 5 re f ");
}

TEST_F(Shadings, UnknownTypesKeepTheirColors) {
  Convert("/A sh", "/Resources<</Shading<</A 5 0 R>>>>",
          {"<</ShadingType 8/ColorSpace/DeviceRGB/Background[1 0 0]>>"});
  const PDFObj shading = GetPageResource("Shading"_pdf, "A");
  EXPECT_TRUE(shading.DictGet("ColorSpace"_pdf).IsName("DeviceRGB"_pdf));
  EXPECT_EQ(shading.DictGet("Background"_pdf).ArraySize(), 3);
}

}  // namespace
