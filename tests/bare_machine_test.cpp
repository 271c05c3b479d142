// A machine that has no profile but those that its jobs bring or name.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <lcms2.h>
#include <map>
#include <random>
#include <regex>
#include <sstream>
#include <utility>

#include "base/io/File.h"
#include "base/platform/Platform_test.h"
#include "color/cie/ColorDifference.h"
#include "color/space/Colors.h"
#include "image/codec/PixMapPSD.h"
#include "image/codec/PixMapTiff.h"
#include "pdf/document/PageTree.h"
#include "pdf/object/Doc_test.h"
#include "TintoraProfiler.h"

namespace {

// A missing file gives an empty string and no error here, so a computer without Ghostscript's
// profiles fails later, in the checks of the tests.
std::string ReadProfile(const std::string& name) {
  std::ifstream file("/usr/share/color/icc/ghostscript/" + name, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// Owns a Little CMS handle and closes it at the end of its scope. Copying is forbidden, because
// two owners would close the same handle twice.
class LittleProfile {
 public:
  explicit LittleProfile(cmsHPROFILE handle) : handle(handle) {}
  // Little CMS copies the memory when it opens it for reading, so the bytes may be a temporary
  // string.
  explicit LittleProfile(const std::string& bytes)
      : handle(cmsOpenProfileFromMem(bytes.data(), static_cast<u32>(bytes.size()))) {}
  ~LittleProfile() { cmsCloseProfile(handle); }
  LittleProfile(const LittleProfile&) = delete;
  LittleProfile& operator=(const LittleProfile&) = delete;

  std::string GetBytes() const {
    u32 size = 0;
    // Without a buffer Little CMS only tells the size that is needed; the second call fills the
    // string.
    cmsSaveProfileToMem(handle, nullptr, &size);
    std::string bytes(size, '\0');
    cmsSaveProfileToMem(handle, bytes.data(), &size);
    return bytes;
  }

  const cmsHPROFILE handle;
};

// Both data variables point into the test's own folder, so that profiles installed for the user or
// the system stay out of the way. The usual course is Start, then SetUp for a configuration, then
// Convert, and then a look at the output and at report.txt.
class BareMachine : public TestFolder {
 protected:
  BareMachine() : data_("XDG_DATA_HOME", folder + "user"), shared_("XDG_DATA_DIRS", folder) {}
  // The members are destroyed after this body, so the library shuts down while the variables still
  // point into the test's folder.
  ~BareMachine() override { EXPECT_EQ(BVDeInitFileConversion(), 0); }

  void Start(const std::map<std::string, std::string>& profiles) {
    std::filesystem::create_directories(folder + "resources/Profiles");
    for (const auto& [name, profile] : profiles) Put("resources/Profiles/" + name, profile);
    EXPECT_EQ(BVInitFileConversion((folder + "work").c_str(), (folder + "resources").c_str()), 0);
  }
  // Choices as "Type=0|DocumentColorSpaceProfile=press.icc".
  static int32_t SetUp(const std::string& choices) {
    const BVAutoSetupRef setup = BVNewAutoSetupRef();
    std::istringstream list(choices);
    // A key ends at "=" and its value at "|" or at the end of the text: "Type=1|Mode=1" sets Type
    // to 1 and then Mode to 1. A value can therefore not contain "|".
    for (std::string key, value; std::getline(list, key, '=') && std::getline(list, value, '|');) {
      EXPECT_EQ(BVAutoSetupSetOption(setup, key.c_str(), value.c_str()), 0) << key;
    }
    // The configuration gets the name that Convert loads, so a set-up holds for the conversions
    // that follow until the next SetUp.
    const int32_t code = BVAutoSetup("Job", setup);
    BVFreeAutoSetupRef(setup);
    return code;
  }
  int32_t Convert(const std::string& input, const std::string& output,
                  const std::map<const char*, const char*>& options = {}) const {
    const BVFileConversionRef conversion = BVNewFileConversionRef();
    const BVFileSpecRef files[] = {
        BVName2FileSpec(BVNewFileSpecRef(), (folder + input).c_str()),
        BVName2FileSpec(BVNewFileSpecRef(), (folder + output).c_str()),
        BVName2FileSpec(BVNewFileSpecRef(), (folder + "report.txt").c_str())};
    // The configuration is loaded before the single options are set, so that these come on top of
    // it. If loading fails, its code is returned and nothing is converted, but the references
    // below are still freed.
    int32_t code = BVFileConversionLoadConfig(conversion, "Job");
    for (const auto& [key, value] : options) {
      EXPECT_EQ(BVFileConversionSetOption(conversion, key, value), 0);
    }
    if (!code) code = BVConvertFile(conversion, files[0], files[1], files[2], nullptr, nullptr);
    for (const BVFileSpecRef file : files) BVFreeFileSpecRef(file);
    BVFreeFileConversionRef(conversion);
    return code;
  }

 private:
  const TestVariable data_, shared_;
};

// ---- Set-ups

std::string MakePage(const std::string& content) {
  // References count these strings from 1: the catalog is 1, the page tree 2, the page 3 and its
  // content 4. A string put in between would shift the numbers behind it.
  return MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                  "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>>",
                  MakeStreamObject("", content)});
}

std::string ReadPage(const std::string& file) {
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  document->Open(BVNew<BVFile>(BVFileSpec(file.c_str()), BVFile::kRead));
  // Looks at the first page alone, which is all that the documents of MakePage have.
  return ReadData(GetPDFPages(document.Get())[0].DictGet("Contents"_pdf));
}

// Whose inks are what sRGB lacks.
std::string MakePressOfThreeInks() {
  const LittleProfile screen(cmsCreate_sRGBProfile()), lab(cmsCreateLab2Profile(nullptr)),
      press(cmsCreateProfilePlaceholder(nullptr));
  cmsSetProfileVersion(press.handle, 2.4);
  cmsSetDeviceClass(press.handle, cmsSigOutputClass);
  cmsSetColorSpace(press.handle, cmsSigCmyData);
  cmsSetPCS(press.handle, cmsSigLabData);
  cmsWriteTag(press.handle, cmsSigMediaWhitePointTag, cmsD50_XYZ());
  const auto addTable = [&press](cmsTagSignature tag, const cmsHTRANSFORM& trafo) {
    // Called for each node of the table with its 16-bit codes. Returning 1 tells Little CMS to go
    // on; 0 would end the sampling.
    const auto sample = [](const u16* in, u16* out, void* user) -> i32 {
      cmsDoTransform(user, in, out, 1);
      return 1;
    };
    // Nine nodes for each of three channels make 729 samples, with interpolation between them.
    cmsStage* const table = cmsStageAllocCLut16bit(nullptr, 9, 3, 3, nullptr);
    cmsStageSampleCLut16bit(table, sample, trafo, 0);
    cmsDeleteTransform(trafo);
    cmsPipeline* const pipeline = cmsPipelineAlloc(nullptr, 3, 3);
    cmsPipelineInsertStage(pipeline, cmsAT_END, table);
    cmsWriteTag(press.handle, tag, pipeline);
    // The pipeline owns the table since it was inserted, and writing the tag made a copy, so this
    // frees both and leaves the profile whole.
    cmsPipelineFree(pipeline);
  };
  // The flavour turns the values round, so that ink is 65535 minus light. Full red, 65535 0 0,
  // becomes 0 65535 65535: no cyan, but full magenta and yellow.
  constexpr u32 kInks = TYPE_RGB_16 | FLAVOR_SH(1);
  // The tables of a version 2 profile hold Lab in the older 16-bit encoding, so the transforms
  // must use TYPE_LabV2_16; the newer encoding would shift the colours.
  addTable(cmsSigAToB0Tag,
           cmsCreateTransform(screen.handle, kInks, lab.handle, TYPE_LabV2_16, 1, 0));
  addTable(cmsSigBToA0Tag,
           cmsCreateTransform(lab.handle, TYPE_LabV2_16, screen.handle, kInks, 1, 0));
  return press.GetBytes();
}

// Sends one RGB page through each set-up and tells the colour space of the result by the operator
// that paints it: "k" for CMYK, "rg" for RGB, "g" for gray and "scn" for the three inks, which
// have no operator of their own.
TEST_F(BareMachine, EverySetUpConverts) {
  Start({{"press.icc", ReadProfile("default_cmyk.icc")},
         {"other press.icc", ReadProfile("ps_cmyk.icc")},
         {"screen.icc", ReadProfile("srgb.icc")},
         {"other screen.icc", ReadProfile("a98.icc")},
         {"gray.icc", ReadProfile("ps_gray.icc")},
         {"three inks.icc", MakePressOfThreeInks()}});
  Put("in.pdf", MakePage("0.5 0.2 0.1 rg 0 0 9 9 re f"));
  const char* const cases[][2] = {
      // and how the result paints
      {"Type=0|DocumentColorSpaceProfile=press.icc", "k"},
      {"Type=0|DocumentColorSpaceProfile=screen.icc", "rg"},
      {"Type=0|DocumentColorSpaceProfile=gray.icc", "g"},
      {"Type=1|Mode=1|DocumentColorSpaceProfile=press.icc|DstProfile=other press.icc", "k"},
      {"Type=2|Mode=1|DocumentColorSpaceProfile=press.icc|DstProfile=screen.icc", "rg"},
      {"Type=2|Mode=1|DocumentColorSpaceProfile=screen.icc|DstProfile=press.icc", "k"},
      {"Type=2|Mode=1|DocumentColorSpaceProfile=press.icc|DstProfile=three inks.icc"
       "|TrivoLinkMethod=TraditionalPrint",
       "scn"},
      {"Type=3|Mode=1|DocumentColorSpaceProfile=press.icc", "k"},
      {"Type=5|Mode=1|DocumentColorSpaceProfile=press.icc|TAC=250", "k"},
      {"Type=7|DstProfile=press.icc", "k"},
      {"Type=9|DocumentColorSpaceProfile=press.icc|DstProfile=other press.icc", "k"},
      {"Type=9|DocumentColorSpaceProfile=screen.icc|DstProfile=other screen.icc", "rg"},
  };
  for (const auto& [choices, paint] : cases) {
    SCOPED_TRACE(choices);
    ASSERT_EQ(SetUp(choices), 0);
    // Ends the test on failure, because out.pdf would otherwise still be that of the case before
    // and could pass the check below.
    ASSERT_EQ(Convert("in.pdf", "out.pdf"), 0);
    // The digit and blank in front and the word boundary behind keep the operators apart: "0.1 rg"
    // does not match for "g", since an "r" follows the blank.
    EXPECT_TRUE(std::regex_search(ReadPage(folder + "out.pdf"),
                                  std::regex(std::string("[0-9] ") + paint + "\\b")));
    EXPECT_EQ(Text("report.txt").find("ColorsNotConverted"), std::string::npos);
  }

  // Only who has colours of the usual press is asked for its profile.
  Put("in.pdf", MakePage("0 0 0 0.5 k 0 0 9 9 re f"));
  // This is the set-up for screen.icc, an RGB profile. It does not say what the CMYK colour of the
  // new page means, so the report has to name the profile that is wanted, although the conversion
  // itself succeeds.
  ASSERT_EQ(SetUp(cases[1][0]), 0);
  ASSERT_EQ(Convert("in.pdf", "out.pdf"), 0);
  EXPECT_NE(Text("report.txt").find("CMYK: ISOcoated_v2_eci.icc is not installed"),
            std::string::npos);
}

// From one profile to another, as Little CMS makes them.
std::string MakeLink(const std::string& source, const std::string& destination) {
  const LittleProfile from(source), to(destination);
  const auto getFormat = [](const LittleProfile& profile) {
    // Knows two kinds: what is not CMYK is taken for RGB, so profiles of gray or of three inks
    // must not be passed in.
    return cmsGetColorSpace(profile.handle) == cmsSigCmykData ? TYPE_CMYK_16 : TYPE_RGB_16;
  };
  const cmsHTRANSFORM trafo =
      cmsCreateTransform(from.handle, getFormat(from), to.handle, getFormat(to), 1, 0);
  const LittleProfile link(cmsTransform2DeviceLink(trafo, 2.4, 0));
  cmsDeleteTransform(trafo);
  return link.GetBytes();
}

// Another press room hands them out, and keeps the profiles that they were made of.
TEST_F(BareMachine, DeviceLinksConvertByThemselves) {
  const std::string press = ReadProfile("default_cmyk.icc");
  const std::string link = MakeLink(press, ReadProfile("ps_cmyk.icc"));
  // The same colour as on the page below: 128 / 255 is 0.502 and 102 / 255 is 0.4. One expected
  // result therefore serves the picture and the document.
  u8 inks[] = {128, 102, 102, 0}, expected[4];
  // A device link holds both ends, hence no second profile. The temporary profile is closed at the
  // end of this statement, and the transform goes on without it.
  const cmsHTRANSFORM trafo =
      cmsCreateTransform(LittleProfile(link).handle, TYPE_CMYK_8, nullptr, TYPE_CMYK_8, 0, 0);
  cmsDoTransform(trafo, inks, expected, 1);
  cmsDeleteTransform(trafo);

  // There are links in the folder but none of the profiles they were made of, so each conversion
  // has to make do with the link.
  Start({{"link.icc", link}, {"screen link.icc", MakeLink(ReadProfile("srgb.icc"), press)}});
  Put("in.pdf", MakePage("0.502 0.4 0.4 0 k 0 0 9 9 re f"));
  BVPixMapTiff picture;
  picture.Create(1, 1, kColorCMYK);
  const auto convertPicture = [&] {
    std::copy_n(inks, 4, picture.LockWrite());
    picture.Write(BVFileSpec((folder + "in.tif").c_str()));
    EXPECT_EQ(Convert("in.tif", "out.tif"), 0);
    BVPixMapTiff result;
    result.Read(BVFileSpec((folder + "out.tif").c_str()));
    for (i32 i = 0; i < 4; ++i) EXPECT_NEAR(result.LockRead()[i], expected[i], 2) << i;
  };
  // The type of set-up must make no difference here: the link alone decides the result, so the
  // expected inks are the same for each.
  for (const char* type : {"1", "2", "3", "5"}) {
    SCOPED_TRACE(type);
    ASSERT_EQ(SetUp(std::string("DLProfile=link.icc|Type=") + type), 0);
    convertPicture();
    EXPECT_EQ(Convert("in.pdf", "out.pdf"), 0);
    std::istringstream page(ReadPage(folder + "out.pdf"));
    for (i32 i = 0; i < 4; ++i) {
      // The converted page is expected to begin with its four inks. Once the stream has failed,
      // further reads leave -1, which becomes -255 below and is far from any expected value.
      double ink = -1;
      page >> ink;
      EXPECT_NEAR(ink * 255, expected[i], 2) << i;
    }
  }
  ASSERT_EQ(SetUp("Type=2|DLProfile=screen link.icc"), 0);
  Put("in.pdf", MakePage("1 0 0 rg 0 0 9 9 re f"));
  EXPECT_EQ(Convert("in.pdf", "out.pdf"), 0);
  // Checks the kind of colour and not its amount: red light has to come out as ink, which needs
  // the link that starts from RGB.
  EXPECT_NE(ReadPage(folder + "out.pdf").find(" k"), std::string::npos);
  EXPECT_EQ(Text("report.txt").find("ColorsNotConverted"), std::string::npos);
}

// Nobody has the profiles that it was made of, and the only one there is another.
TEST_F(BareMachine, TheOnlyProfileIsNotTakenForTheOneOfALink) {
  // The link is written into this folder before Start would create it.
  std::filesystem::create_directories(folder + "resources/Profiles");
  const BVFileSpecRef files[] = {
      BVName2FileSpec(BVNewFileSpecRef(), (folder + "resources/Profiles/link.icc").c_str()),
      BVName2FileSpec(BVNewFileSpecRef(), Put("source", ReadProfile("default_cmyk.icc")).c_str()),
      BVName2FileSpec(BVNewFileSpecRef(), Put("press", ReadProfile("ps_cmyk.icc")).c_str())};
  EXPECT_EQ(BVLinkProfiles(files[0], files[1], files[2], 5, 1, 0, nullptr, nullptr), 0);
  for (const BVFileSpecRef file : files) BVFreeFileSpecRef(file);
  Start({});
  Put("cmyk.pdf", MakePage("0.5 0.4 0.4 0 k 0 0 9 9 re f"));
  Put("rgb.pdf", MakePage("1 0 0 rg 0 0 9 9 re f"));
  ASSERT_EQ(SetUp("Type=2|DLProfile=link.icc"), 0);
  EXPECT_EQ(Convert("cmyk.pdf", "out.pdf"), 0);
  // Kept as the measure for Type=1 below. The same inks must come out there, which shows that they
  // passed the link as often as here.
  const std::string page = ReadPage(folder + "out.pdf");
  ASSERT_EQ(SetUp("Type=1|DLProfile=link.icc"), 0);
  EXPECT_EQ(Convert("rgb.pdf", "out.pdf"), 0);
  // The link takes CMYK, so it has no use for red light. The conversion still succeeds, but the
  // report must say that colours were left and which profile they would need.
  EXPECT_NE(Text("report.txt").find("ColorsNotConverted"), std::string::npos);
  EXPECT_NE(Text("report.txt").find("RGB: Artifex PS CMYK Profile, to which link"),
            std::string::npos);
  EXPECT_EQ(Convert("cmyk.pdf", "out.pdf"), 0);
  EXPECT_EQ(ReadPage(folder + "out.pdf"), page) << "it was applied twice";

  // Once its press is there, the link serves for all colours.
  Put("resources/Profiles/press.icc", ReadProfile("ps_cmyk.icc"));
  ASSERT_EQ(SetUp("Type=2|DLProfile=link.icc"), 0);
  EXPECT_EQ(Convert("rgb.pdf", "out.pdf"), 0);
  EXPECT_NE(ReadPage(folder + "out.pdf").find(" k"), std::string::npos);
}

// Only the profile of the source is here: the result is of another kind than that.
TEST_F(BareMachine, LinksTellTheKindOfTheirResultWithoutItsProfile) {
  const std::string screen = ReadProfile("srgb.icc"), press = ReadProfile("default_cmyk.icc");
  Put("screen", screen);
  Put("press", press);
  BVPixMapTiff picture;
  picture.Create(1, 1, kColorRGB);
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  // The graphics state G switches overprinting on with mode 1, in which an ink of 0 leaves what
  // lies beneath. The magenta square thus lets the cyan one show through, which a result in RGB
  // cannot express. The last square brings an RGB colour, so that links from either kind find
  // something to convert.
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R"
                         "/Resources<</ExtGState<</G<</OP true/op true/OPM 1>>>>>>>>",
                         MakeStreamObject("",
                                          "/G gs 1 0 0 0 k 0 0 9 9 re f 0 1 0 0 k 0 0 5 5 re "
                                          "f 1 0 0 rg 1 1 1 1 re f")}));
  for (const bool endsInInks : {true, false}) {
    SCOPED_TRACE(endsInInks);
    // Each round makes the link anew under the same name, first from screen to press and then the
    // other way round, while Start installs the profile of its source alone.
    std::filesystem::create_directories(folder + "resources/Profiles");
    const BVFileSpecRef files[] = {
        BVName2FileSpec(BVNewFileSpecRef(), (folder + "resources/Profiles/link.icc").c_str()),
        BVName2FileSpec(BVNewFileSpecRef(), (folder + (endsInInks ? "screen" : "press")).c_str()),
        BVName2FileSpec(BVNewFileSpecRef(), (folder + (endsInInks ? "press" : "screen")).c_str())};
    EXPECT_EQ(BVLinkProfiles(files[0], files[1], files[2], 5, 1, 0, nullptr, nullptr), 0);
    for (const BVFileSpecRef file : files) BVFreeFileSpecRef(file);
    Start({{"source.icc", endsInInks ? screen : press}});
    ASSERT_EQ(SetUp("Type=2|DLProfile=link.icc"), 0);
    EXPECT_EQ(Convert("in.pdf", "out.pdf"), 0);
    // The warning must be absent when the result is in inks and present when it is in RGB, so
    // being absent is compared with endsInInks.
    EXPECT_EQ(Text("report.txt").find("OverprintHidesColors") == std::string::npos, endsInInks)
        << Text("report.txt");
    if (!endsInInks) continue;
    // A black pixel takes ink, but nobody knows how much it would take elsewhere.
    EXPECT_EQ(Convert("in.tif", "out.tif", {{"CalcInkAmount", "1"}}), 0);
    const std::string report = Text("report.txt");
    EXPECT_NE(report.find("Ink amount (after)"), std::string::npos) << report;
    // The picture comes in as RGB and has no inks yet, so an amount before the conversion would
    // have to be made up.
    EXPECT_EQ(report.find("Ink amount (before)"), std::string::npos) << report;
    // The next round calls Start, which initialises the library again. The last round leaves by
    // the continue above, and there the fixture shuts the library down.
    EXPECT_EQ(BVDeInitFileConversion(), 0);
  }
}

// Two profiles that Ghostscript brings bear one description.
TEST_F(BareMachine, ResultsHaveTheVeryProfileThatTheirLinkLeadsTo) {
  const std::string press = ReadProfile("ps_cmyk.icc");
  // The profile gray_to_k.icc is there to be mistaken for ps_cmyk.icc: a search by description
  // could return either.
  Start({{"gray_to_k.icc", ReadProfile("gray_to_k.icc")},
         {"ps_cmyk.icc", press},
         {"source.icc", ReadProfile("default_cmyk.icc")}});
  const std::string profiles = folder + "resources/Profiles/";
  const BVFileSpecRef files[] = {
      BVName2FileSpec(BVNewFileSpecRef(), (profiles + "link.icc").c_str()),
      BVName2FileSpec(BVNewFileSpecRef(), (profiles + "source.icc").c_str()),
      BVName2FileSpec(BVNewFileSpecRef(), (profiles + "ps_cmyk.icc").c_str())};
  EXPECT_EQ(BVLinkProfiles(files[0], files[1], files[2], 5, 1, 0, nullptr, nullptr), 0);
  for (const BVFileSpecRef file : files) BVFreeFileSpecRef(file);
  BVPixMapTiff picture;
  picture.Create(1, 1, kColorCMYK);
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  const auto getProfile = [this] {
    BVPixMapTiff result;
    result.Read(BVFileSpec((folder + "out.tif").c_str()));
    const BVBuffer* const bytes = result.GetProfileData();
    // The string copies the bytes while the picture that they were read with still exists.
    return std::string(reinterpret_cast<const char*>(bytes->GetData()), bytes->GetSize());
  };
  ASSERT_EQ(SetUp("Type=2|DLProfile=link.icc"), 0);
  EXPECT_EQ(Convert("in.tif", "out.tif"), 0);
  // Compares the whole profile byte by byte, as the description could not tell the two apart.
  // EXPECT_EQ would print both binary profiles on failure.
  EXPECT_TRUE(getProfile() == press);

  // The same as a correction behind the conversion.
  ASSERT_EQ(SetUp("Type=0|DocumentColorSpaceProfile=source.icc"), 0);
  // The link starts at source.icc, where the conversion ends, so it can follow as a correction.
  // The result must then bear the profile at the end of the link and not that of the set-up.
  EXPECT_EQ(Convert("in.tif", "out.tif",
                    {{"CorrectionMode", "1"},
                     {"CorrectionDLProfile", "link.icc"},
                     {"EmbedCorrectionDstProfile", "1"}}),
            0);
  EXPECT_TRUE(getProfile() == press);
}

// Nothing converts its colours, but its transparency goes.
TEST_F(BareMachine, TransparentPicturesKeepTheirSpotInks) {
  Start({{"screen.icc", ReadProfile("srgb.icc")}});
  ASSERT_EQ(SetUp("Type=0|DocumentColorSpaceProfile=screen.icc"), 0);
  BVInkColorSpace channels = BVInkColorSpace::MakeCMYK();
  channels.AddChannel("Transparency");
  channels.AddChannel("Gold");
  BVPixMapPSD picture, result;
  picture.Create(1, 1, channels.GetColorType());
  // Cyan, magenta and yellow are 0, black is 100, the transparency 127 and gold 200. The length is
  // given because the text begins with zero bytes.
  std::copy_n("\0\0\0\x64\x7F\xC8", 6, picture.LockWrite());
  picture.SetChannelNames(channels);
  picture.Write(BVFileSpec((folder + "in.psd").c_str()));
  ASSERT_EQ(Convert("in.psd", "out.psd"), 0);
  result.Read(BVFileSpec((folder + "out.psd").c_str()));
  ASSERT_EQ(result.GetChannelCount(), 5);
  // Black was weakened by the transparency, 100 * 127 / 255 = 49.8 or 50, which is 0x32. Gold
  // keeps its 200, and the transparency channel is gone, so five of the six channels remain.
  EXPECT_EQ(std::memcmp(result.LockRead(), "\0\0\0\x32\xC8", 5), 0);
  EXPECT_STREQ(BVString::Join(result.GetImageResources()->GetChannelNames(), "|").CStr(), "Gold");
}

// ---- Pictures in many spaces

using Samples = std::vector<u16>;
using Color = std::array<double, 3>;

// The white belongs to the primaries, because Little CMS needs it to adapt them to the D50 white
// of the connection space when it builds the profile.
struct Primaries {
  cmsCIExyY white;
  cmsCIExyYTRIPLE colors;
};
constexpr cmsCIExyY kD65 = {0.3127, 0.329, 1}, kD50 = {0.3457, 0.3585, 1};
constexpr Primaries kDisplayP3 = {kD65, {{0.68, 0.32, 1}, {0.265, 0.69, 1}, {0.15, 0.06, 1}}},
                    kProPhoto = {kD50,
                                 {{0.7347, 0.2653, 1}, {0.1596, 0.8404, 1}, {0.0366, 0.0001, 1}}};

std::string MakeMatrixProfile(const Primaries& primaries, double gamma) {
  cmsToneCurve* const curve = cmsBuildGamma(nullptr, gamma);
  // One curve serves all three channels. The profile gets copies of it, so it is freed once after
  // the profile is made. A gamma of 1 gives a linear space.
  cmsToneCurve* const curves[] = {curve, curve, curve};
  const LittleProfile profile(cmsCreateRGBProfile(&primaries.white, &primaries.colors, curves));
  cmsFreeToneCurve(curve);
  return profile.GetBytes();
}

// As Macs write them for cameras: the white is daylight, to which the primaries are adapted.
std::string MakeDaylightProfile(cmsProfileClassSignature deviceClass) {
  const LittleProfile profile(MakeMatrixProfile(kDisplayP3, 1.8));
  const cmsCIEXYZ daylight = {0.9505, 1, 1.0891};
  cmsSetProfileVersion(profile.handle, 2.4);
  cmsSetDeviceClass(profile.handle, deviceClass);
  // Replaces the tag for the white alone. The primaries stay adapted as MakeMatrixProfile left
  // them, so equal codes still lead to the neutral axis; adapting the colours once more by this
  // tag would tint them.
  cmsWriteTag(profile.handle, cmsSigMediaWhitePointTag, &daylight);
  return profile.GetBytes();
}

// A profile with nothing but a table from its codes to the colours of sRGB, from 0 to 1. In front
// of it the codes are multiplied by those of white.
std::string MakeTableProfile(const std::function<Color(const Color&)>& decode,
                             const Color& white = {1, 1, 1}) {
  // The callback gets a single pointer, so the function and the transform travel together. The
  // reference to the function has to last only for the sampling, which ends before
  // MakeTableProfile returns.
  struct Sampler {
    const std::function<Color(const Color&)>& decode;
    cmsHTRANSFORM trafo;
  };
  const LittleProfile screen(cmsCreate_sRGBProfile()), lab(cmsCreateLab4Profile(nullptr));
  Sampler sampler{decode, cmsCreateTransform(screen.handle, TYPE_RGB_DBL, lab.handle, TYPE_LabV2_16,
                                             INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_NOOPTIMIZE)};
  const auto sample = [](const u16* in, u16* out, void* user) -> i32 {
    const Sampler& own = *static_cast<Sampler*>(user);
    Color color = own.decode({in[0] / 65535.0, in[1] / 65535.0, in[2] / 65535.0});
    // Many codes lie outside sRGB and are cut at its edge: a YCC code of 1 1 1 gives a red of
    // 1.698, which becomes 1. The table is therefore exact only for colours that sRGB has, which
    // are those ChooseColors picks.
    for (double& value : color) value = std::clamp(value, 0.0, 1.0);
    cmsDoTransform(own.trafo, color.data(), out, 1);
    return 1;
  };
  // With 52 nodes a channel there are 51 steps between them, and 255 / 51 = 5, so a node falls on
  // each fifth 8-bit code.
  cmsStage* const table = cmsStageAllocCLut16bit(nullptr, 52, 3, 3, nullptr);
  cmsStageSampleCLut16bit(table, sample, &sampler, 0);
  cmsDeleteTransform(sampler.trafo);
  const double matrix[] = {white[0], 0, 0, 0, white[1], 0, 0, 0, white[2]};
  cmsPipeline* const pipeline = cmsPipelineAlloc(nullptr, 3, 3);
  // The stages run in the order in which they are added, so the matrix has to go in before the
  // table. The pipeline owns both afterwards and frees them.
  cmsPipelineInsertStage(pipeline, cmsAT_END, cmsStageAllocMatrix(nullptr, 3, 3, matrix, nullptr));
  cmsPipelineInsertStage(pipeline, cmsAT_END, table);
  const LittleProfile profile(cmsCreateProfilePlaceholder(nullptr));
  cmsSetProfileVersion(profile.handle, 2.4);
  cmsSetDeviceClass(profile.handle, cmsSigDisplayClass);
  cmsSetColorSpace(profile.handle, cmsSigRgbData);
  cmsSetPCS(profile.handle, cmsSigLabData);
  cmsWriteTag(profile.handle, cmsSigMediaWhitePointTag, cmsD50_XYZ());
  cmsWriteTag(profile.handle, cmsSigAToB0Tag, pipeline);
  cmsPipelineFree(pipeline);
  return profile.GetBytes();
}

Color DecodeYCC(const Color& code) {
  // The code 128 / 255 stands for no difference of colour. A code of 0.5 with 128 / 255 twice thus
  // gives the gray 0.5 0.5 0.5.
  const double blue = code[1] - 128.0 / 255, red = code[2] - 128.0 / 255;
  return {code[0] + 1.402 * red, code[0] - 0.344136 * blue - 0.714136 * red,
          code[0] + 1.772 * blue};
}

// Some programs balance a camera in front of its table.
constexpr Color kBalance = {0.8, 1, 0.6};
// Undoes the matrix that MakeTableProfile puts in front when it gets kBalance as the white: the
// code 1 1 1 becomes 0.8 1 0.6 there, and the division here makes it 1 1 1 again.
Color DecodeBalanced(const Color& code) {
  return {code[0] / kBalance[0], code[1] / kBalance[1], code[2] / kBalance[2]};
}

// The codes of jpegli, which follow the light that eyes take up.
Color DecodeXYB(const Color& code) {
  constexpr double kBias = 0.0037930732552754493, kRoot = 0.15595420054924863;
  const double x = code[0] / 22.995788804 - 0.015386134, y = code[1] / 1.183000077,
               b = code[2] / 1.502141333 - 0.27770459;
  // Undoes a cube root with an offset. The bias is the cube of kRoot, so 0 gives 0 and black stays
  // black.
  const auto cube = [](double value) { return std::pow(value + kRoot, 3) - kBias; };
  const double l = cube(y + x), m = cube(y - x), s = cube(b + y);
  // The factors of each row add up to 1, so equal values of l, m and s give a gray of the same
  // light.
  const Color light = {11.031566901960783 * l - 9.866943921568629 * m - 0.16462299647058826 * s,
                       -3.254147380392157 * l + 4.418770392156863 * m - 0.16462299647058826 * s,
                       -3.6588512862745097 * l + 2.7129230470588235 * m + 1.9459282392156863 * s};
  Color color;
  // Turns linear light into sRGB codes. Negative light takes the straight branch, so the power is
  // not given a negative number; the table cuts such values to 0 later.
  std::transform(light.begin(), light.end(), color.begin(), [](double value) {
    return value <= 0.0031308 ? 12.92 * value : 1.055 * std::pow(value, 1 / 2.4) - 0.055;
  });
  return color;
}

// The same colours in a space and in sRGB: such as both have, with many dark ones among them.
struct SameColors {
  // Three codes make a colour, and a colour stands at the same place in both lists.
  Samples own, screen;
};
SameColors ChooseColors(const std::string& space, i32 count) {
  const LittleProfile from(space), to(cmsCreate_sRGBProfile());
  const cmsHTRANSFORM trafo =
      cmsCreateTransform(from.handle, TYPE_RGB_DBL, to.handle, TYPE_RGB_DBL,
                         INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE);
  SameColors colors;
  // The fixed seed gives the same colours in each run, so a failure can be repeated.
  std::mt19937 random(1);
  // Counts the colours that were accepted and not the attempts, so the space must share some
  // colours with sRGB for the loop to end.
  for (i32 found = 0; found < count;) {
    u16 code[3];
    double own[3], screen[3];
    // An exponent of 1, 2 or 3 for the whole colour: a draw of 0.5 becomes 0.5, 0.25 or 0.125,
    // which makes dark colours frequent.
    const double darkness = 1 + random() % 3;
    for (i32 i = 0; i < 3; ++i) {
      code[i] = static_cast<u16>(65535 * std::pow(random() / 4294967295.0, darkness));
      // Derived from the rounded code and not from the draw, so that both lists describe exactly
      // the same colour.
      own[i] = code[i] / 65535.0;
    }
    cmsDoTransform(trafo, own, screen, 1);
    // Colours outside sRGB leave the range from 0 to 1, or end at its edge where a table has cut
    // them. The small margin drops both kinds, since they would not be the same colour in the two
    // spaces.
    if (!std::all_of(screen, screen + 3, [](double v) { return v > 0.001 && v < 0.999; })) continue;
    for (i32 i = 0; i < 3; ++i) {
      colors.own.push_back(code[i]);
      colors.screen.push_back(static_cast<u16>(std::lround(screen[i] * 65535)));
    }
    ++found;
  }
  cmsDeleteTransform(trafo);
  return colors;
}

class PicturesInManySpaces : public BareMachine {
 protected:
  // What a picture becomes, as Lab: by itself, and as an image of a document.
  std::vector<BVMatrix> Show(const Samples& samples, const std::string& profile,
                             const std::string& destination) {
    const i32 count = static_cast<i32>(samples.size() / 3);
    BVPixMapTiff picture;
    picture.Create(count, 1, kColorRGB, BVPixMap::k16Bits);
    std::memcpy(picture.LockWrite(), samples.data(), samples.size() * 2);
    picture.SetProfileData(profile.data(), profile.size());
    picture.Write(BVFileSpec((folder + "in.tif").c_str()));
    std::string bytes;
    // Samples in a PDF have the high byte first: 0x1234 is written as 0x12 0x34. The picture above
    // takes them in the order of the machine's memory instead.
    for (const u16 sample : samples)
      bytes += {static_cast<char>(sample >> 8), static_cast<char>(sample)};
    // The image has one row with the same codes as the picture, and object 6 is the same profile,
    // so the two inputs differ in their format alone.
    Put("in.pdf",
        MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                 "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R/Resources<</XObject"
                 "<</I 5 0 R>>>>>>",
                 MakeStreamObject("", "9 0 0 9 0 0 cm /I Do"),
                 MakeStreamObject("/Subtype/Image/Height 1/BitsPerComponent 16/Width " +
                                      std::to_string(count) + "/ColorSpace[/ICCBased 6 0 R]",
                                  bytes),
                 MakeStreamObject("/N 3", profile)}));

    EXPECT_EQ(Convert("in.tif", "out.tif"), 0);
    EXPECT_EQ(Convert("in.pdf", "out.pdf"), 0);
    picture.Read(BVFileSpec((folder + "out.tif").c_str()));
    const size_t channels = static_cast<size_t>(picture.GetChannelCount());
    // Reads the result as 16-bit samples, so the conversion must have kept the depth of in.tif.
    const u16* const values = reinterpret_cast<const u16*>(picture.LockRead());
    const Samples alone(values, values + count * channels);
    const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
    document->Open(BVNew<BVFile>(BVFileSpec((folder + "out.pdf").c_str()), BVFile::kRead));
    const PDFObj image = GetPDFPages(document.Get())[0]
                             .DictGet("Resources"_pdf)
                             .DictGet("XObject"_pdf)
                             .DictValueAt(0);
    const std::string data = ReadData(image);
    Samples inside;
    // Bytes for each sample, found from the length of the data, as the document may come back with
    // 8 or 16 bits.
    const size_t size = data.size() / (count * channels);
    for (size_t i = 0; i < data.size(); i += size) {
      // With two bytes these are the high and the low one. With one byte both are the same, so
      // 0x80 becomes 0x8080 and 0xFF becomes 0xFFFF, which stretches 8 bits to the full 16-bit
      // range.
      const u16 high = static_cast<u8>(data[i]), low = static_cast<u8>(data[i + size - 1]);
      inside.push_back(static_cast<u16>(high << 8 | low));
    }
    // The picture comes first and the document second; the tests use 0 and 1 as positions.
    return {ToLab(alone, destination), ToLab(inside, destination)};
  }

 private:
  static BVMatrix ToLab(const Samples& samples, const std::string& profile) {
    const LittleProfile from(profile), to(cmsCreateLab4Profile(nullptr));
    // Decides between four and three samples a colour, both for the format of the transform and
    // for the count below. The samples must already be in the space of this profile.
    const bool isPress = cmsGetColorSpace(from.handle) == cmsSigCmykData;
    const cmsHTRANSFORM trafo = cmsCreateTransform(
        from.handle, isPress ? TYPE_CMYK_16 : TYPE_RGB_16, to.handle, TYPE_Lab_DBL,
        INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE);
    const i32 count = static_cast<i32>(samples.size() / (isPress ? 4 : 3));
    std::vector<double> lab(static_cast<size_t>(3 * count));
    cmsDoTransform(trafo, samples.data(), lab.data(), static_cast<u32>(count));
    cmsDeleteTransform(trafo);
    // Holds one colour in each column, so column i of two results belongs to the same input colour
    // and they can be compared pair by pair.
    BVMatrix result(3, count, kColorLab);
    for (i32 i = 0; i < count; ++i)
      result.SetColumn(i, BVVector(3, kColorLab, lab[3 * i], lab[3 * i + 1], lab[3 * i + 2]));
    return result;
  }
};

// A colour looks alike whatever the space of its picture is.
TEST_F(PicturesInManySpaces, LookLikeThoseInSRGB) {
  const std::string screen = LittleProfile(cmsCreate_sRGBProfile()).GetBytes();
  const std::map<std::string, std::string> spaces = {
      {"YCC", MakeTableProfile(DecodeYCC)},
      {"XYB", MakeTableProfile(DecodeXYB)},
      {"linear Display P3", MakeMatrixProfile(kDisplayP3, 1)},
      {"ProPhoto", MakeMatrixProfile(kProPhoto, 1.8)},
      {"linear ProPhoto", MakeMatrixProfile(kProPhoto, 1)},
      {"balanced camera", MakeTableProfile(DecodeBalanced, kBalance)},
      {"camera", MakeDaylightProfile(cmsSigInputClass)},
      {"working space", MakeDaylightProfile(cmsSigColorSpaceClass)},
  };
  const std::map<std::string, std::string> destinations = {
      {"sRGB.icc", screen},
      {"other.icc", MakeMatrixProfile(kDisplayP3, 2.2)},
      {"press.icc", ReadProfile("default_cmyk.icc")},
  };
  Start(destinations);
  for (const auto& [file, destination] : destinations) {
    ASSERT_EQ(SetUp("Type=0|DocumentColorSpaceProfile=" + file), 0);
    for (const auto& [name, space] : spaces) {
      const SameColors colors = ChooseColors(space, 1000);
      // The expected colours take the same conversion, but start from sRGB. What the destination
      // does to a colour is thus in both results, and the difference shows what the source space
      // adds.
      const std::vector<BVMatrix> expected = Show(colors.screen, screen, destination),
                                  shown = Show(colors.own, space, destination);
      for (const i32 inDocument : {0, 1}) {
        const BVVector differences =
            BVColorDifference(kDeltaE2000).CalcDeltas(expected[inDocument], shown[inDocument]);
        SCOPED_TRACE(name + (inDocument ? " in a document to " : " to ") + file);
        // The mean catches a shift of all colours, while the limit for the largest difference
        // catches single ones that go astray.
        EXPECT_LT(differences.GetSum() / differences.GetDim(), 0.5);
        EXPECT_LT(differences.GetMax(),
                  file == "press.icc" ? 8 : 4);  // the press has a gamut of its own
      }
    }
  }
}

// A document takes the same way to a screen as a picture, also for colours that no screen shows.
TEST_F(PicturesInManySpaces, StrongColorsAreAlikeInADocument) {
  const std::string screen = LittleProfile(cmsCreate_sRGBProfile()).GetBytes();
  Start({{"sRGB.icc", screen}});
  ASSERT_EQ(SetUp("Type=0|DocumentColorSpaceProfile=sRGB.icc"), 0);
  // These are 1000 colours of three samples each.
  Samples colors(3000);
  std::mt19937 random(1);
  // Takes the codes over the whole range without the choice that ChooseColors makes, so many lie
  // outside sRGB.
  for (u16& sample : colors) sample = static_cast<u16>(random());
  const std::vector<BVMatrix> shown = Show(colors, MakeMatrixProfile(kProPhoto, 1.8), screen);
  // There is no expected colour here, as sRGB cannot show many of them. The picture is compared
  // with the document, so both may cut a colour but have to do it alike.
  const BVVector differences = BVColorDifference(kDeltaE2000).CalcDeltas(shown[0], shown[1]);
  EXPECT_LT(differences.GetSum() / differences.GetDim(), 0.5);
  EXPECT_LT(differences.GetMax(), 4);
}

}  // namespace
