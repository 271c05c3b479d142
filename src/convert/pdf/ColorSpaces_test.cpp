// Colour spaces that say one thing and hold another.
#include <algorithm>

#include "base/platform/ModuleMgr.h"
#include "base/settings/GlobalSettings.h"
#include "convert/pdf/Conversion_test.h"
#include "icc/profile/ICCProfile_test.h"
#include "pdf/document/ColorSpace.h"

namespace {

using ColorSpaces = PDFConversion;

std::string MakeProfileObject(u32 colorSpace, const char* entries) {
  BVICCProfile profile;
  profile.GetHeader().colorSpace = colorSpace;
  profile.GetHeader().deviceClass = FourCC("prtr");
  BVBuffer bytes;
  profile.Write(&bytes);
  return MakeStreamObject(entries,
                          {reinterpret_cast<const char*>(bytes.GetData()), bytes.GetSize()});
}

// The colours have as many channels as the space says, whatever the profile is for.
TEST_F(ColorSpaces, ProfilesForOtherChannelsCountForNothing) {
  const std::string image =
      "/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace[/ICCBased 5 0 R]";
  const struct {
    u32 profile;
    const char *entries, *color, *samples;
    const char *newColor, *newSamples;
  } cases[] = {
      {kColorCMYK, "/N 3/Alternate/DeviceRGB", "1 0 0", "\xFF\x00\x00", "0 1 1 0 k",
       "\x00\xFF\xFF\x00"},
      {kColorRGB, "/N 4/Alternate/DeviceCMYK", "1 0 0 0.5", "\xFF\x00\x00\x80", "1 0 0 0.5 scn",
       "\xFF\x00\x00\x80"},
  };
  for (const auto& c : cases) {
    report_ = BVReport();
    const size_t channels = std::count(c.color, c.color + std::strlen(c.color), ' ') + 1;
    Convert("/CS cs " + std::string(c.color) + " scn 1 1 1 1 re f /Im Do",
            "/Resources<</ColorSpace<</CS[/ICCBased 5 0 R]>>/XObject<</Im 6 0 R>>>>",
            {MakeProfileObject(c.profile, c.entries),
             MakeStreamObject(image, std::string(c.samples, channels))});
    EXPECT_NE(GetContent().find(c.newColor), std::string::npos) << GetContent();
    EXPECT_EQ(GetFormContent(6), std::string(c.newSamples, 4));
    EXPECT_EQ(GetList("Warning"), "EmbeddedProfileCorrupt");
  }
}

// Palettes and patterns are based on a device space, which the page may mean in another way.
TEST_F(ColorSpaces, DefaultSpacesCountWithinOthers) {
  const std::string spaces = "/X[/Indexed/DeviceRGB 1<0000000A1420>]/U[/Pattern/DeviceRGB]";
  const std::vector<std::string> objects = {
      MakeStreamObject("/PatternType 1/PaintType 2/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9"
                       "/Resources<<>>",
                       "0 0 5 5 re f"),
      MakeStreamObject("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8"
                       "/ColorSpace[/Indexed/DeviceRGB 1<0000000A1420>]",
                       "\x01"),
  };
  const auto convert = [&](const std::string& more) {
    Convert("/X cs 1 sc 1 1 1 1 re f /U cs .1 .2 .3 /P scn 1 1 1 1 re f /I Do",
            "/Resources<</Pattern<</P 5 0 R>>/XObject<</I 6 0 R>>/ColorSpace<<" + spaces + more +
                ">>>>",
            objects);
    const PDFObj image = GetPageResource("XObject"_pdf, "I").DictGet("ColorSpace"_pdf);
    return GetContent() + image.ArrayAt(1).ToString().CStr();
  };
  const std::string plain =
      "/cs0 cs 1 scn 1 1 1 1 re f /cs1 cs 0.666667 0.333333 0 0.777778 /P scn 1 1 1 1 re f /I Do "
      "DeviceCMYK";
  EXPECT_EQ(convert(""), plain);
  for (const char* odd : {"/DeviceGray", "[/Indexed/DeviceRGB 0<000000>]", "[/Pattern/DeviceRGB]",
                          " 7", "[]", "[/ICCBased 6 0 R]"}) {
    EXPECT_EQ(convert(std::string("/DefaultRGB") + odd), plain) << odd;
  }
  // The matcher leaves Lab as it is.
  EXPECT_EQ(convert("/DefaultRGB[/Lab<</WhitePoint[0.96 1 0.82]>>]"),
            "/X cs 1 scn 1 1 1 1 re f /U cs 0.1 0.2 0.3 /P scn 1 1 1 1 re f /I Do DeviceRGB");
}

TEST_F(ColorSpaces, ColorsThatBecomeLabSaySo) {
  matcher_.rgbTrafo = BVNew<BVDefaultColorTrafo>(kColorRGB, kColorLab);
  const std::string state = "/Resources<</ColorSpace<</CS[/CalRGB<</WhitePoint[.96 1 .82]>>]>>>>";
  for (const char* color : {"1 0 0 rg", "/CS cs 1 0 0 scn"}) {
    Convert(color + std::string(" 1 1 1 1 re f"), state);
    EXPECT_EQ(GetContent().find("/cs0 cs 5"), 0u) << GetContent();
    EXPECT_EQ(GetPDFColorSpaceType(GetPageResource("ColorSpace"_pdf, "cs0")), kColorLab);
  }
}

// The header is good, and what lies behind it is missing.
TEST_F(ColorSpaces, DamagedProfilesCountForNothing) {
  matcher_.GetColorSpaceEntry(kUseVector, kColorRGB).appliesEmbedded = true;
  for (const char* space :
       {"[/ICCBased 5 0 R]", "[/CalRGB<</Gamma[-9 1 1]>>]", "[/CalRGB<</Gamma[1 1]>>]",
        "[/CalRGB<</Matrix[0 0 0 0 0 0 0 0 0]>>]", "[/CalRGB<</Matrix[1 0 0 0 1 0 0 -2 1]>>]",
        "[/CalRGB<</Matrix[1e20 0 0 0 1 0 0 0 1]>>]"}) {
    report_ = BVReport();
    Convert("/CS cs 1 0 0 scn 1 1 1 1 re f",
            "/Resources<</ColorSpace<</CS " + std::string(space) + ">>>>",
            {MakeProfileObject(kColorRGB, "/N 3")});
    EXPECT_NE(GetContent().find("0 1 1 0 k"), std::string::npos) << space << GetContent();
    EXPECT_EQ(GetList("Warning"), "EmbeddedProfileCorrupt") << space;
  }
}

// Their colours are replaced, and the positions in a palette are no colours.
TEST_F(ColorSpaces, ReplacedColorsOfPalettes) {
  const BVPtr<BVExceptionRule> rule = BVNew<BVExceptionRule>();
  rule->type = BVExceptionRule::kColor;
  rule->mode = 1;
  rule->lowSource = BVVector(4, kColorCMYK, 100, 0, 0, 0);
  rule->lowDestination = BVVector(4, kColorCMYK, 0, 100, 0, 0);
  rule->tolerance = 1;
  matcher_.settings.exceptionList = BVNew<BVExceptionList>();
  matcher_.settings.exceptionList->Add(rule);
  Convert("/Im Do", "/Resources<</XObject<</Im 5 0 R>>>>",
          {MakeStreamObject("/Type/XObject/Subtype/Image/Width 2/Height 1/BitsPerComponent 8"
                            "/ColorSpace[/Indexed/DeviceCMYK 1<00000000FF000000>]",
                            {"\1\0", 2})});
  const PDFObj image = GetPage().DictGet("Resources"_pdf).DictGet("XObject"_pdf).DictValueAt(0);
  EXPECT_EQ(ReadText(*image.OpenStream(PDFStream::kDecoded)), std::string("\1\0", 2));
  std::string colors;
  for (const u8 value : image.DictGet("ColorSpace"_pdf).ArrayAt(3).GetStringBytes()) {
    colors += std::to_string(value) + " ";
  }
  EXPECT_EQ(colors, "0 0 0 0 0 255 0 0 ");
}

// The missing ones are black, as in viewers.
TEST_F(ColorSpaces, PalettesGoAsFarAsTheyAreGood) {
  for (const char* palette : {"<FF000000FF00>", "6 0 R", "7 0 R"}) {
    report_ = BVReport();
    Convert("/Im Do", "/Resources<</XObject<</Im 5 0 R>>>>",
            {MakeStreamObject("/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8"
                              "/ColorSpace[/Indexed/DeviceRGB 2 " +
                                  std::string(palette) + "]",
                              "a"),
             MakeStreamObject("", std::string("\xFF\0\0\0\xFF\0", 6)),
             MakeStreamObject("/Filter/ASCIIHexDecode", "FF000000FF00G")});
    const PDFObj image = GetPage().DictGet("Resources"_pdf).DictGet("XObject"_pdf).DictValueAt(0);
    std::string colors;
    for (const u8 value : image.DictGet("ColorSpace"_pdf).ArrayAt(3).GetStringBytes()) {
      colors += std::to_string(value) + " ";
    }
    EXPECT_EQ(colors, "0 255 255 0 255 0 255 0 255 255 255 255 ") << palette;
    EXPECT_EQ(GetList("Warning"), "DamageSkipped");
  }
}

// No file keeps its colours by notes that only a conversion makes.
TEST_F(ColorSpaces, NotesOfFilesCountForNothing) {
  ConvertFile(MakePDF({"<</Type/Catalog/Pages 2 0 R>>",
                       "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 200]>>",
                       "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</ColorSpace<<"
                       "/A/DeviceRGB/B/DeviceGray/_BV_MAP<</DeviceRGB.1/B>>>>>>>>",
                       MakeStreamObject("/_BV_PROCESSED 1", "1 0 0 rg 1 1 1 1 re f")}),
              {{"PageCompressionMethod", "None"}});
  EXPECT_EQ(GetContent(), "0 1 1 0 k 1 1 1 1 re f ");
}

// As viewers take them.
TEST_F(ColorSpaces, OfTooManyOperandsTheLastCount) {
  Convert("0.5 1 0 0 rg 1 1 1 1 re f", "", {}, {{"ReportWarning_All", "1"}});
  EXPECT_EQ(GetContent(), "0 1 1 0 k 1 1 1 1 re f ");
  EXPECT_EQ(GetList("Warning"), "TooFewArgumentsForSetcolor");
}

// Other colours of the page are converted.
TEST_F(ColorSpaces, SpacesThatLeadBackStay) {
  const std::string tint = "<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[0 1 0 0]/N 1>>]";
  for (const std::string& space :
       {std::string("[/Pattern 5 0 R]"), std::string("[/Indexed 5 0 R 1<0000>]"),
        "[/Separation/Gold 5 0 R" + tint, "[/Separation/Gold/DeviceRGB" + tint}) {
    Convert("/CS cs 1 scn 1 1 1 1 re f 1 0 0 rg 1 1 1 1 re f",
            "/Resources<</ColorSpace<</CS 5 0 R>>>>", {space});
    EXPECT_NE(GetContent().find("0 1 1 0 k 1 1 1 1 re f"), std::string::npos) << space;
  }
}

// No memory holds what they say, and no job ends for it.
TEST_F(ColorSpaces, ObjectsThatAreTooLargeCostThemselvesAlone) {
  std::string program = "{dup dup ";
  for (i32 i = 0; i < 200000; ++i) program += "dup pop ";
  const std::string function =
      MakeStreamObject("/FunctionType 4/Domain[0 1]/Range[0 1 0 1 0 1]", program + "}");
  const std::string sweep =
      "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 9 0]/Function 5 0 R>>";
  for (const std::string content :
       {"/Palette cs 1 scn 1 1 1 1 re f ", "/Sweep sh ", "/Pattern cs /Sweep scn 1 1 1 1 re f "}) {
    report_ = BVReport();
    Convert(content + "1 0 0 rg 1 1 1 1 re f",
            "/Resources<</ColorSpace<</Palette[/Indexed/DeviceRGB 2147483647 5 0 R]>>/Shading<<"
            "/Sweep " +
                sweep + ">>/Pattern<</Sweep<</PatternType 2/Shading " + sweep + ">>>>>>",
            {function});
    EXPECT_NE(GetContent().find("0 1 1 0 k 1 1 1 1 re f"), std::string::npos) << content;
    EXPECT_EQ(GetList("Warning"), "DamageSkipped") << content;
  }
}

TEST_F(ColorSpaces, TransformsArePublishedOnRequest) {
  BVObjectMgr& objects = BVObjectMgr::Get();
  for (const i32 count : {0, 1}) {
    BVGlobalSettings::SetInt("RegisterTrafos", count);
    Convert("1 0 0 rg 1 1 1 1 re f 0 1 0 rg 1 1 1 1 re f", "");
    EXPECT_EQ(objects.Count("", "Trafo"), count);
  }
  BVGlobalSettings::SetInt("RegisterTrafos", 0);
  BVString name, category;
  objects.GetEntry(objects.GetCount() - 1, name, category);
  EXPECT_STREQ(name.CStr() + 7, "DeviceRGB -> DeviceCMYK");
  objects.Remove("", "Trafo");
}

}  // namespace
