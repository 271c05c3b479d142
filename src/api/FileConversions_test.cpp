#include <algorithm>
#include <ctime>
#include <thread>
#include <utility>
#include <vector>
#include <zlib.h>

#include "base/core/Debug.h"
#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "base/platform/Platform_test.h"
#include "base/settings/GlobalSettings.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/profile/ICCProfileLink.h"
#include "icc/profile/ProfileListMgr.h"
#include "image/codec/PixMapPSD.h"
#include "image/codec/PixMapTiff.h"
#include "pdf/document/PageTree.h"
#include "pdf/object/Doc_test.h"
#include "spot/SpotColorsMgr.h"
#include "TintoraProfiler.h"

namespace {

const std::string kProfiles = "/usr/share/color/icc/ghostscript/";

// A host with folders of its own.
class FileConversions : public TestFolder {
 protected:
  FileConversions() : data_("XDG_DATA_HOME", folder + "user"), shared_("XDG_DATA_DIRS", folder) {
    std::filesystem::create_directories(folder + "resources/Profiles");
    std::filesystem::copy_file(kProfiles + "default_cmyk.icc",
                               folder + "resources/Profiles/ISOcoated_v2_eci.icc");
    std::filesystem::copy_file(kProfiles + "srgb.icc",
                               folder + "resources/Profiles/sRGB Profile.icc");
    Start();
  }
  ~FileConversions() override {
    EXPECT_EQ(BVDeInitFileConversion(), 0);
    for (const u32 place : {5, 9, 14}) BVFileSpec::SetSpecialFolderPath(place, "");
    BVFileSpec::SetCompanyFolderName("");
    BVProfileListMgr::GetInstance().SetFolders({});
    BVProfileListMgr::GetInstance().SetNeedsUpdate();
  }
  void Start() const {
    EXPECT_EQ(BVInitFileConversion((folder + "work").c_str(), (folder + "resources").c_str()), 0);
  }

  static std::string List(const char* kind, const char* filter = nullptr) {
    std::string names;
    const auto add = [](const char* name, const char*, void* user) -> int32_t {
      *static_cast<std::string*>(user) += std::string(name) + ";";
      return 0;
    };
    const int32_t code = BVEnumInfo(kind, filter, add, &names);
    return code ? std::to_string(code) : names;
  }
  static int32_t SetUp(const char* name, std::initializer_list<const char*> choices) {
    const BVAutoSetupRef setup = BVNewAutoSetupRef();
    for (auto choice = choices.begin(); choice != choices.end(); choice += 2) {
      EXPECT_EQ(BVAutoSetupSetOption(setup, choice[0], choice[1]), 0);
    }
    const int32_t code = BVAutoSetup(name, setup);
    BVFreeAutoSetupRef(setup);
    return code;
  }
  static std::string Get(BVFileConversionRef conversion, const char* key, i32 size = 500) {
    char text[500];
    const int32_t code = BVFileConversionGetOption(conversion, key, text, size);
    return code ? std::to_string(code) : text;
  }
  // What becomes of a picture of one colour.
  BVVector Print(const char* configuration, const BVVector& color) const {
    const std::string in = folder + "in.tif", out = folder + "out.tif";
    BVPixMapTiff picture;
    picture.Create(1, 1, color.GetType());
    picture.SetPixel(0, 0, color);
    picture.Write(BVFileSpec(in.c_str()));
    const BVFileConversionRef conversion = BVNewFileConversionRef();
    EXPECT_EQ(BVFileConversionLoadConfig(conversion, configuration), 0);
    const BVFileSpecRef from = BVName2FileSpec(BVNewFileSpecRef(), in.c_str());
    const BVFileSpecRef to = BVName2FileSpec(BVNewFileSpecRef(), out.c_str());
    EXPECT_EQ(BVConvertFile(conversion, from, to, nullptr, nullptr, nullptr), 0);
    BVFreeFileSpecRef(from);
    BVFreeFileSpecRef(to);
    BVFreeFileConversionRef(conversion);
    picture.Read(BVFileSpec(out.c_str()));
    return picture.GetPixel(0, 0);
  }

 private:
  const TestVariable data_, shared_;
};

// A picture with all tones of red and green.
void WritePicture(const std::string& path) {
  BVPixMapTiff picture;
  picture.Create(64, 64, kColorRGB);
  u8* const pixels = picture.LockWrite();
  for (i32 i = 0; i < 64 * 64; ++i) {
    pixels[3 * i] = static_cast<u8>(i % 64 * 4);
    pixels[3 * i + 1] = static_cast<u8>(i / 64 * 4);
  }
  picture.Write(BVFileSpec(path.c_str()));
}

TEST_F(FileConversions, ConfigurationsOutliveTheProcess) {
  EXPECT_EQ(SetUp("Press", {"DstProfile", "x"}), 9);  // no type
  EXPECT_EQ(List("Configurations"), "");
  EXPECT_EQ(SetUp("Press", {"Type", "0", "DocumentColorSpaceProfile", "sRGB Profile.icc"}), 0);
  EXPECT_EQ(SetUp("PRESS", {"Type", "0", "DocumentColorSpaceProfile", "sRGB Profile.icc"}), 0);
  EXPECT_EQ(List("Configurations"), "PRESS;");

  // A choice that cannot be met leaves no half configuration, neither a new one nor the old one's.
  EXPECT_EQ(SetUp("New", {"Type", "0", "DocumentColorSpaceProfile", "none.icc"}), 7);
  EXPECT_EQ(SetUp("PRESS", {"Type", "0", "DocumentColorSpaceProfile", "none.icc"}), 7);
  EXPECT_EQ(List("Configurations"), "PRESS;");
  // Whoever overlooks "Mode" is told which choice counts.
  EXPECT_EQ(SetUp("New", {"Type", "2", "DstProfile", "sRGB Profile.icc"}), 7);
  char text[500] = "";
  EXPECT_EQ(BVTintoraGetInfo("LastErrorString", text, sizeof text), 0);
  EXPECT_NE(std::string(text).find("no DLProfile"), std::string::npos) << text;

  BVFileConversionRef conversion = BVNewFileConversionRef();
  EXPECT_EQ(BVFileConversionLoadConfig(conversion, "Press"), 9);
  EXPECT_EQ(BVFileConversionLoadConfig(conversion, "PRESS"), 0);
  EXPECT_EQ(Get(conversion, "DocumentColorSpace"), folder + "resources/Profiles/sRGB Profile.icc");
  EXPECT_EQ(Get(conversion, "Version", 1), "6");
  EXPECT_EQ(Get(conversion, "Version", 2), "5");
  EXPECT_EQ(BVFileConversionSetOption(conversion, "ReadOnly", "1"), 0);
  EXPECT_EQ(BVFileConversionSetOption(conversion, "Name", "Second"), 0);
  EXPECT_EQ(BVFileConversionSaveConfig(conversion), 0);
  EXPECT_EQ(SetUp("Second", {"Type", "0", "DocumentColorSpaceProfile", "sRGB Profile.icc"}), 77);
  BVFreeFileConversionRef(conversion);
  EXPECT_EQ(BVDeInitFileConversion(), 0);
  EXPECT_EQ(BVNewFileConversionRef(), nullptr);
  EXPECT_EQ(List("Configurations"), "81");

  Start();
  EXPECT_EQ(List("Configurations"), "Second;");
  EXPECT_EQ(BVInitFileConversion("elsewhere", nullptr), 0);
  EXPECT_EQ(List("Configurations"), "Second;");
}

TEST_F(FileConversions, DaemonsLeaveTheirFolderAfterTheStart) {
  EXPECT_EQ(BVDeInitFileConversion(), 0);
  const std::filesystem::path here = std::filesystem::current_path();
  std::filesystem::current_path(folder);
  EXPECT_EQ(BVInitFileConversion((folder + "work").c_str(), "resources"), 0);
  EXPECT_EQ(BVTintoraSetOption("LogFile", "calls.txt"), 0);
  Put("curves.txt", "");
  EXPECT_EQ(SetUp("Curves", {"Type", "4", "GradationsMode", "0", "GradationsFile", "curves.txt"}),
            0);
  std::filesystem::current_path("/");
  EXPECT_EQ(SetUp("Press", {"Type", "0", "DocumentColorSpaceProfile", "sRGB Profile.icc"}), 0);
  EXPECT_EQ(BVTintoraSetOption("LogFile", ""), 0);
  std::filesystem::current_path(here);
  const BVFileConversionRef conversion = BVNewFileConversionRef();
  EXPECT_EQ(BVFileConversionLoadConfig(conversion, "Press"), 0);
  EXPECT_EQ(Get(conversion, "DocumentColorSpace"), folder + "resources/Profiles/sRGB Profile.icc");
  EXPECT_EQ(BVFileConversionLoadConfig(conversion, "Curves"), 0);
  EXPECT_EQ(Get(conversion, "GradationsFile"), folder + "curves.txt");
  BVFreeFileConversionRef(conversion);
  EXPECT_NE(Text("calls.txt"), "");
}

// Texts name files, which are those of another customer when the process is asked.
TEST_F(FileConversions, EachJobTellsItsOwnError) {
  const BVFileConversionRef jobs[] = {BVNewFileConversionRef(), BVNewFileConversionRef()};
  const BVFileSpecRef files[] = {BVNewFileSpecRef(), BVNewFileSpecRef(), BVNewFileSpecRef()};
  BVName2FileSpec(files[0], (folder + "first.tif").c_str());
  BVName2FileSpec(files[1], (folder + "second.tif").c_str());
  BVName2FileSpec(files[2], (folder + "out.tif").c_str());
  EXPECT_EQ(Get(jobs[0], "LastErrorString"), "No Error");
  for (i32 i = 0; i < 2; ++i) {
    EXPECT_EQ(BVConvertFile(jobs[i], files[i], files[2], nullptr, nullptr, nullptr), 12);
  }
  EXPECT_NE(Get(jobs[0], "LastErrorString").find("first.tif"), std::string::npos);
  EXPECT_NE(Get(jobs[1], "LastErrorString").find("second.tif"), std::string::npos);
  WritePicture(folder + "first.tif");
  EXPECT_EQ(BVConvertFile(jobs[0], files[0], files[2], nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(Get(jobs[0], "LastErrorString"), "No Error");
  EXPECT_EQ(BVConvertFile(jobs[0], files[0], nullptr, nullptr, nullptr, nullptr), 11);
  EXPECT_NE(Get(jobs[0], "LastErrorString").find("destination"), std::string::npos);
  for (const BVFileSpecRef file : files) BVFreeFileSpecRef(file);
  for (const BVFileConversionRef job : jobs) BVFreeFileConversionRef(job);
}

// Such a key is kept all the same: it may belong to another program.
TEST_F(FileConversions, TheLogWarnsOfKeysThatNobodyKnows) {
  const auto findWarning = [this](const char* key) {
    BVFile log(BVFileSpec((folder + "log").c_str()), BVFile::kRead);
    return log.ReadString().Find((BVString("Warning: \"") + key + "\"").CStr()) >= 0;
  };
  BVDebug::SetLogFile((folder + "log").c_str());
  EXPECT_EQ(SetUp("Press", {"Type", "0", "DocumentColorSpaceProfile", "sRGB Profile.icc"}), 0);
  BVFileConversionRef conversion = BVNewFileConversionRef();
  EXPECT_EQ(BVFileConversionLoadConfig(conversion, "Press"), 0);
  for (const char* key : {"ImageCompressionQuality", "ImageCompresionQuality"}) {
    EXPECT_EQ(BVFileConversionSetOption(conversion, key, "50"), 0);
    EXPECT_EQ(Get(conversion, key), "50");
  }
  EXPECT_FALSE(findWarning("ImageCompressionQuality"));
  EXPECT_TRUE(findWarning("ImageCompresionQuality"));

  // Configurations that are stored are looked through at the start.
  EXPECT_EQ(BVFileConversionSaveConfig(conversion), 0);
  BVFreeFileConversionRef(conversion);
  EXPECT_EQ(BVDeInitFileConversion(), 0);
  std::filesystem::remove(folder + "log");
  Start();
  EXPECT_FALSE(findWarning("ImageCompressionQuality"));
  EXPECT_TRUE(findWarning("ImageCompresionQuality"));
  BVDebug::SetLogFile("");
}

// Without its file the server stays, and the host can try again.
TEST_F(FileConversions, ConfigurationsThatCannotBeSavedAreKept) {
  const std::string file = BVFileSpec("Presets.txt", BVFileSpec::kDataFolder).GetPath().CStr();
  std::ofstream(file) << "garbage {{{";
  EXPECT_EQ(BVDeInitFileConversion(), 0) << "nothing is lost";
  Start();
  EXPECT_EQ(SetUp("Press", {"Type", "0", "DocumentColorSpaceProfile", "sRGB Profile.icc"}), 0);
  EXPECT_EQ(BVDeInitFileConversion(), 17);
  EXPECT_EQ(List("Configurations"), "Press;");
  std::filesystem::remove(file);
  EXPECT_EQ(BVDeInitFileConversion(), 0);
  Start();
  EXPECT_EQ(List("Configurations"), "Press;");
}

// A server may be ended by force after months.
TEST_F(FileConversions, ConfigurationsAreInTheirFileAtOnce) {
  const auto count = [] {
    BVDataBase saved;
    saved.Load(BVFileSpec("Presets.txt", BVFileSpec::kDataFolder));
    return saved.FindSubDataBase("ConfigPresets2")->GetCount();
  };
  EXPECT_EQ(SetUp("Press", {"Type", "0", "DocumentColorSpaceProfile", "sRGB Profile.icc"}), 0);
  EXPECT_EQ(count(), 1);
  const BVFileConversionRef conversion = BVNewFileConversionRef();
  EXPECT_EQ(BVFileConversionSetOption(conversion, "Name", "Second"), 0);
  EXPECT_EQ(BVFileConversionSaveConfig(conversion), 0);
  BVFreeFileConversionRef(conversion);
  EXPECT_EQ(count(), 2);
}

TEST_F(FileConversions, LibrariesOfSpotColorsAreImported) {
  const std::string file = Put("House.ccf",
                               "CCFType = SpotColorsLib\nSpotColorsLib =\n{\n  0 =\n  {\n"
                               "    Name = \"House Red\"\n  }\n}\n");
  EXPECT_EQ(List("SpotColors", file.c_str()), "House Red;");
  std::string events;
  const auto add = [](const char* event, const char* text, void* user) {
    *static_cast<std::string*>(user) += std::string(event) + " " + text + ";";
  };
  EXPECT_EQ(BVImport(file.c_str(), add, &events), 0);
  EXPECT_EQ(events, "SpotColorLibImported House;");
  EXPECT_EQ(List("SpotColorLibraries"), "House;");
  EXPECT_EQ(List("SpotColors", "House"), "House Red;");
  EXPECT_EQ(List("SpotColors"), "3");
  EXPECT_EQ(BVImport((folder + "missing.ccf").c_str(), add, &events), 12);
}

// Swatches of a design program, and a list of colours; the chart of a press is none.
TEST_F(FileConversions, ListsOfNamedColorsAreImported) {
  const std::string swatches(
      "ASEF\0\1\0\0\0\0\0\1\0\1\0\0\0\x1C\0\4\0R\0e\0d\0\0LAB \x3F\0\0\0"
      "\x42\x48\0\0\x42\x20\0\0\0\0",
      46);
  const std::string list =
      "CGATS.17\nNUMBER_OF_FIELDS 5\nBEGIN_DATA_FORMAT\nSAMPLE_ID SAMPLE_NAME LAB_L LAB_A LAB_B\n"
      "END_DATA_FORMAT\nNUMBER_OF_SETS 2\nBEGIN_DATA\n1 \"Red\" 50 60 40\n2 \"Deep Blue\" 20 10 "
      "-50\n"
      "END_DATA\n";
  const std::string chart =
      "CGATS.17\nNUMBER_OF_FIELDS 7\nBEGIN_DATA_FORMAT\nSAMPLE_NAME CMYK_C CMYK_M CMYK_Y CMYK_K "
      "LAB_L LAB_A LAB_B\nEND_DATA_FORMAT\nNUMBER_OF_SETS 1\nBEGIN_DATA\nA1 0 100 0 0 50 70 0\n"
      "END_DATA\n";
  EXPECT_EQ(BVImport(Put("Swatches.ase", swatches).c_str(), nullptr, nullptr), 0);
  EXPECT_EQ(BVImport(Put("List.cgats", list).c_str(), nullptr, nullptr), 0);
  EXPECT_EQ(BVImport(Put("Chart.txt", chart).c_str(), nullptr, nullptr), 19);
  EXPECT_EQ(List("SpotColorLibraries"), "Swatches;List.cgats;");
  EXPECT_EQ(List("SpotColors", "Swatches"), "Red;");
  EXPECT_EQ(List("SpotColors", "List.cgats"), "Red;Deep Blue;");
}

TEST_F(FileConversions, ColorsAreListedInEachFormatTheyAreWrittenIn) {
  const BVCorrectionRef colors = BVNewBVCorrectionRef();
  EXPECT_EQ(BVDoCorrection(colors, "AddFile", TINTORA_SOURCE_DIR "/tests/data/swatches/groups.ase",
                           nullptr, nullptr),
            0);
  for (const char* name : {"a.ase", "a.aco", "a.cxf", "a.xml", "a.txt"}) {
    const std::string file = folder + name;
    EXPECT_EQ(BVDoCorrection(colors, "SaveFile", file.c_str(), nullptr, nullptr), 0) << name;
    EXPECT_EQ(List("SpotColors", file.c_str()), "Rot;Cyan;Grün;Magenta;Blau;Gelb;") << name;
  }
  BVFreeBVCorrectionRef(colors);
}

TEST_F(FileConversions, LibrariesWithoutColorsReplaceNone) {
  const auto import = [this](const char* name, const char* colors) {
    const std::string text = std::string("CCFType = SpotColorsLib\nSpotColorsLib =\n{\n") + colors;
    return BVImport(Put(name, text + "}\n").c_str(), nullptr, nullptr);
  };
  EXPECT_EQ(import("House.ccf", "0 =\n{\nName = Red\n}\n"), 0);
  EXPECT_EQ(import("House.ccf", ""), 59);
  EXPECT_EQ(import("House.ccf", "0 =\n{\nName = \"Bl"), 19);
  EXPECT_EQ(List("SpotColors", "House"), "Red;");

  // The file in which a system keeps a library can be carried to another.
  const std::string kept = folder + "Carried.ccf";
  std::filesystem::copy_file(
      BVFileSpec("SpotColors/House.spot.txt", BVFileSpec::kDataFolder).GetPath().CStr(), kept);
  EXPECT_EQ(BVDeInitFileConversion(), 0);
  std::filesystem::remove_all(BVFileSpec("SpotColors", BVFileSpec::kDataFolder).GetPath().CStr());
  Start();
  EXPECT_EQ(List("SpotColorLibraries"), "");
  EXPECT_EQ(BVImport(kept.c_str(), nullptr, nullptr), 0);
  EXPECT_EQ(List("SpotColors", "House"), "Red;");
}

// A host must be able to begin, whatever became of the files.
TEST_F(FileConversions, DamagedLibrariesStopNothing) {
  const std::string file = Put("House.ccf",
                               "CCFType = SpotColorsLib\nSpotColorsLib =\n{\n0 =\n{\n"
                               "Name = Red\n}\n}\n");
  EXPECT_EQ(BVImport(file.c_str(), nullptr, nullptr), 0);
  const std::string index =
      BVFileSpec("SpotColors/SpotColorsMgr.txt", BVFileSpec::kDataFolder).GetPath().CStr();
  EXPECT_EQ(BVDeInitFileConversion(), 0);
  std::filesystem::resize_file(index, std::filesystem::file_size(index) / 2);
  Start();
  EXPECT_EQ(List("SpotColors", "House"), "Red;");
}

// Exchange files tell of one condition both in spectra and in Lab values.
TEST_F(FileConversions, EachConditionOfMeasurementIsALibrary) {
  const auto color = [](const char* name, const std::string& values) {
    return std::string("<Object Name='") + name + "'><ColorValues>" + values +
           "</ColorValues></Object>";
  };
  const std::string lab =
      "<ColorCIELab ColorSpecification='a'><L>50</L><A>1</A><B>2</B></ColorCIELab>";
  const std::string spectrum =
      "<ReflectanceSpectrum ColorSpecification='a'>0.1 0.2 0.3</ReflectanceSpectrum>";
  const std::string file = Put(
      "House.cxf",
      "<?xml version='1.0'?><CxF><Resources><ObjectCollection>" + color("Red", lab + spectrum) +
          color("Blue", lab) +
          "</ObjectCollection><ColorSpecificationCollection><ColorSpecification Id='a'>"
          "<MeasurementSpec><Device><DeviceIllumination>M1_Daylight</DeviceIllumination></Device>"
          "</MeasurementSpec></ColorSpecification></ColorSpecificationCollection></Resources>"
          "</CxF>");
  EXPECT_EQ(BVImport(file.c_str(), nullptr, nullptr), 0);
  EXPECT_EQ(List("SpotColorLibraries"), "House-M1;");
  EXPECT_EQ(List("SpotColors", "House-M1"), "Red;Blue;");
  const BVPtr<BVSpotColor> red = BVSpotColorsMgr::Get()->FindSpotColor("Red", "House-M1");
  EXPECT_EQ(red->GetColor().GetType(), kColorReflectance);
}

// Inks keep their names, whatever kind of colour stands in for them.
TEST_F(FileConversions, SpotColorsOfADocument) {
  const std::string file =
      Put("spots.pdf",
          MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                   "<</Type/Page/Parent 2 0 R/Resources<</ColorSpace<<"
                   "/A[/Separation/Amber/DeviceCMYK"
                   "<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[0 1 1 0]/N 1>>]"
                   "/B[/Separation/Blue[/Lab<<>>]"
                   "<</FunctionType 2/Domain[0 1]/C0[100 0 0]/C1[30 9 -50]/N 1>>]>>>>>>"}));
  EXPECT_EQ(List("SpotColors", file.c_str()), "Amber;Blue;");
}

TEST_F(FileConversions, ImportedGradationsOutliveTheProcess) {
  // The curve of cyan, which goes up to one half.
  const char* const curves =
      "4B-?0DKBE$E^OtiG%FT`F?Ufi+<VdL+<Vdh<,uDbF(T!(6ZmEmAKW*<+<XToE+*cqFD5Z24X*7=@;[83+<VdoF`MY:"
      "4X)R&0H`(m0J54,00VKO<,uDbF(T!(6ZmEmAQ*/^4o";
  const std::string file = Put("Set.ccf", std::string(R"#(CCFType = Configurations
Configs =
{
  Key =
  {
    Name = Curves
    ApplyGradationsImages = 1
    Grad.0 = "Cyan;Cyan (curves.xml);1"
  }
}
Gradations =
{
  "Cyan (curves.xml)" = C:/Curves/curves.xml
}
Files =
{
  curves.xml = ")#") + curves + "\"\n}\n");
  EXPECT_EQ(BVImport(file.c_str(), nullptr, nullptr), 0);
  EXPECT_EQ(BVDeInitFileConversion(), 0);
  Start();
  const BVVector printed = Print("Curves", BVVector(4, kColorCMYK, 100, 100, 0, 0));
  EXPECT_NEAR(printed[0], 50, 0.5);
  EXPECT_NEAR(printed[1], 100, 0.5);
}

// Nothing would be converted any more.
TEST_F(FileConversions, AGradationFileThatCannotServeIsLeftOut) {
  EXPECT_EQ(BVDeInitFileConversion(), 0);
  Put(("user" + folder + "work/Povrel2.prefs").c_str(),
      "Gradations =\n{\n\tFiles =\n\t{\n\t\t0 = " + kProfiles + "srgb.icc\n\t}\n}\n");
  Start();
}

// Printers measure their press while the server runs.
TEST_F(FileConversions, NewToneCurvesCountAtOnce) {
  const auto install = [this](const char* name, double gamma) {
    BVColorLinearization tones(kColorGray);
    tones.GetCurve(0).SetGamma(gamma);
    BVICCDeviceProfileLink link;
    SetDeviceLinkLut(link, &tones, 256, 256, 5, false);
    // As another program does it, which tells nobody.
    const std::string file = folder + name;
    link.WriteFile(BVFileSpec(file.c_str()));
    BVProfileListMgr::GetInstance().Update();
    std::filesystem::rename(file, folder + "resources/Profiles/" + name);
  };
  const auto printHalf = [this] { return Print("Tones", BVVector(4, kColorCMYK, 50, 0, 0, 0))[0]; };
  install("one.icc", 2);
  EXPECT_EQ(SetUp("Tones", {"Type", "4", "CyanGradation", "one.icc"}), 0);
  EXPECT_NEAR(printHalf(), 25, 0.5);
  install("one.icc", 1);
  EXPECT_NEAR(printHalf(), 50, 0.5);
  install("two.icc", 3);
  EXPECT_EQ(SetUp("Tones", {"Type", "4", "CyanGradation", "two.icc"}), 0);
  EXPECT_NEAR(printHalf(), 12.5, 0.5);
}

TEST_F(FileConversions, PicturesAreConverted) {
  WritePicture(folder + "in.tif");
  ASSERT_EQ(
      SetUp("Press", {"Type", "2", "Mode", "1", "DocumentColorSpaceProfile", "sRGB Profile.icc",
                      "DstProfile", "ISOcoated_v2_eci.icc", "RenderingIntent",
                      "Relative Colorimetric", "TrivoLinkMethod", "TraditionalPrint"}),
      0);
  BVFileConversionRef conversion = BVNewFileConversionRef();
  ASSERT_EQ(BVFileConversionLoadConfig(conversion, "Press"), 0);
  for (const char* key : {"DocumentConversionTrivoLink", "TrivoCMMRGBImage"}) {
    EXPECT_EQ(BVFileConversionSetOption(conversion, key, "0"), 0);
  }
  BVFileSpecRef source = BVNewFileSpecRef(), destination = BVNewFileSpecRef(),
                report = BVNewFileSpecRef();
  BVName2FileSpec(source, (folder + "in.tif").c_str());
  BVName2FileSpec(destination, (folder + "out.tif").c_str());
  BVName2FileSpec(report, (folder + "report.txt").c_str());
  EXPECT_EQ(BVConvertFile(conversion, source, destination, report, nullptr, nullptr), 0);
  EXPECT_NE(Text("report.txt").find("Configuration = Press"), std::string::npos);
  BVPixMapTiff picture;
  picture.Read(BVFileSpec((folder + "out.tif").c_str()));
  EXPECT_EQ(picture.GetColorType(), kColorCMYK);
  EXPECT_NE(picture.GetProfile(true), nullptr);

  // Photoshop documents keep their layers when they are told to.
  BVName2FileSpec(source, TINTORA_SOURCE_DIR "/tests/data/image/layers.psd");
  BVName2FileSpec(destination, (folder + "out.psd").c_str());
  EXPECT_EQ(BVFileConversionSetOption(conversion, "PSLayersOption", "1"), 0);
  EXPECT_EQ(BVConvertFile(conversion, source, destination, nullptr, nullptr, nullptr), 0);
  BVPixMapPSD document;
  document.codec.readsLayers = true;
  document.Read(BVFileSpec((folder + "out.psd").c_str()));
  EXPECT_EQ(document.GetColorType(), kColorCMYK);
  ASSERT_TRUE(document.GetLayers());
  EXPECT_EQ(document.GetLayers()->GetColorType(), kColorCMYK);
  BVName2FileSpec(source, (folder + "in.tif").c_str());
  BVName2FileSpec(destination, (folder + "out.tif").c_str());

  // The same as a transform.
  BVTrafoRef trafo = nullptr;
  ASSERT_EQ(BVFileConversionGetTrafo(conversion, kColorRGB, nullptr, nullptr, 0, &trafo), 0);
  const double red[] = {252, 0, 0};
  double inks[4];
  ASSERT_EQ(BVDoTrafo(trafo, red, inks), 0);
  const BVVector pixel = picture.GetPixel(63, 0);
  for (i32 i = 0; i < 4; ++i) EXPECT_NEAR(pixel[i], inks[i], 1.5);
  BVFreeBVTrafoRef(trafo);

  // A job that fails takes away what it began, but no file of the user's.
  EXPECT_EQ(BVFileConversionSetOption(conversion, "ConfigurationType", "5"), 0);
  EXPECT_EQ(BVConvertFile(conversion, source, destination, nullptr, nullptr, nullptr), 3);
  EXPECT_TRUE(Exists("out.tif"));
  for (BVFileSpecRef file : {source, destination, report}) BVFreeFileSpecRef(file);
  BVFreeFileConversionRef(conversion);
}

int32_t Convert(const std::string& from, const std::string& to, BVProgressCallback progress,
                void* user, const char* name = "Press") {
  const BVFileConversionRef conversion = BVNewFileConversionRef();
  BVFileSpecRef files[] = {BVName2FileSpec(BVNewFileSpecRef(), from.c_str()),
                           BVName2FileSpec(BVNewFileSpecRef(), to.c_str())};
  int32_t code = BVFileConversionLoadConfig(conversion, name);
  if (!code) code = BVConvertFile(conversion, files[0], files[1], nullptr, progress, user);
  for (const BVFileSpecRef file : files) BVFreeFileSpecRef(file);
  BVFreeFileConversionRef(conversion);
  return code;
}

std::string MakePage(const std::string& content) {
  return MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                  "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>>",
                  MakeStreamObject("", content)});
}

std::string ReadPage(const std::string& path) {
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  document->Open(BVNew<BVFile>(BVFileSpec(path.c_str()), BVFile::kRead));
  return ReadData(GetPDFPages(document.Get())[0].DictGet("Contents"_pdf));
}

// A link that makes cyan lighter; it tells its devices only when it is asked to.
void WriteLink(const std::string& path, const BVICCProfile* press) {
  BVColorLinearization curves(kColorCMYK);
  curves.GetCurve(0).SetGamma(2);
  BVICCDeviceProfileLink link;
  link.SetDescription("link");
  link.SetSequenceDescription();
  link.SetSequenceIdentifiers(press, nullptr, press);
  SetDeviceLinkLut(link, &curves, 256, 256, 5, false);
  link.WriteFile(BVFileSpec(path.c_str()));
}

// Black text is what people make device links for.
TEST_F(FileConversions, LinksTakeColorsAsTheyAre) {
  BVICCProfile press;
  press.ReadFile(BVFileSpec((folder + "resources/Profiles/ISOcoated_v2_eci.icc").c_str()));
  WriteLink(folder + "resources/Profiles/link.icc", &press);
  BVPixMapTiff picture;
  picture.Create(2, 1, kColorCMYK);
  const u8 pixels[] = {0, 0, 0, 255, 128, 0, 0, 51};
  std::copy_n(pixels, sizeof pixels, picture.LockWrite());
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  Put("in.pdf", MakePage("0 0 0 1 k 0 0 3 9 re f 0.5 0 0 0.2 k 3 0 3 9 re f 0.6 g 6 0 3 9 re f"));
  std::string expected;
  for (const char* type : {"2", "1", "3", "5"}) {
    ASSERT_EQ(SetUp("Press", {"Type", type, "DLProfile", "link.icc"}), 0);
    ASSERT_EQ(Convert(folder + "in.tif", folder + "out.tif", nullptr, nullptr), 0);
    picture.Read(BVFileSpec((folder + "out.tif").c_str()));
    EXPECT_EQ(picture.GetPixel(0, 0), BVVector(4, kColorCMYK, 0, 0, 0, 100)) << type;
    EXPECT_NEAR(picture.GetPixel(1, 0)[0], 25, 0.5) << type;
    EXPECT_EQ(picture.GetPixel(1, 0)[3], 20) << type;
    ASSERT_EQ(Convert(folder + "in.pdf", folder + "out.pdf", nullptr, nullptr), 0);
    const std::string page = ReadPage(folder + "out.pdf");
    if (expected.empty()) expected = page;
    EXPECT_EQ(page, expected) << type;
    EXPECT_NE(page.find("0 0 0 1 k"), std::string::npos) << page;
  }
}

TEST_F(FileConversions, ColorsThatALinkCannotTakeStay) {
  WriteLink(folder + "resources/Profiles/link.icc", nullptr);
  Put("in.pdf", MakePage("0 0 0 1 k 0 0 3 9 re f 1 0.5 0 rg 3 0 3 9 re f"));
  ASSERT_EQ(SetUp("Press", {"Type", "2", "DLProfile", "link.icc"}), 0);
  const BVFileConversionRef conversion = BVNewFileConversionRef();
  EXPECT_EQ(BVFileConversionLoadConfig(conversion, "Press"), 0);
  BVFileSpecRef files[3];
  for (i32 i = 0; i < 3; ++i) {
    const std::string path = folder + (i == 0 ? "in.pdf" : i == 1 ? "out.pdf" : "report.txt");
    files[i] = BVName2FileSpec(BVNewFileSpecRef(), path.c_str());
  }
  EXPECT_EQ(BVConvertFile(conversion, files[0], files[1], files[2], nullptr, nullptr), 0);
  EXPECT_NE(ReadPage(folder + "out.pdf").find("1 0.5 0 rg"), std::string::npos);
  const std::string report = Text("report.txt");
  EXPECT_NE(report.find("ColorsNotConverted"), std::string::npos) << report;
  EXPECT_NE(report.find("RGB: link"), std::string::npos) << report;

  // A report takes no file's place.
  const std::string before = Text("in.pdf");
  for (const i32 taken : {0, 1}) {
    EXPECT_EQ(BVConvertFile(conversion, files[0], files[1], files[taken], nullptr, nullptr), 3);
  }
  // Without its report a job has failed, also at the very end.
  std::filesystem::remove(folder + "out.pdf");
  std::filesystem::create_directory(folder + "taken");
  BVName2FileSpec(files[2], (folder + "taken").c_str());
  const auto countFiles = [this] {
    return std::distance(std::filesystem::directory_iterator(folder), {});
  };
  const auto count = countFiles();
  for (const i32 output : {0, 1}) {
    EXPECT_EQ(BVConvertFile(conversion, files[0], files[output], files[2], nullptr, nullptr), 68);
  }
  EXPECT_EQ(countFiles(), count);
  EXPECT_EQ(Text("in.pdf"), before);
  // What fails leaves no handle behind.
  BVTrafoRef trafo = reinterpret_cast<BVTrafoRef>(&files);
  EXPECT_EQ(BVFileConversionSetOption(conversion, "DLProfile", "missing.icc"), 0);
  EXPECT_NE(BVFileConversionGetTrafo(conversion, kColorCMYK, nullptr, nullptr, 0, &trafo), 0);
  EXPECT_EQ(trafo, nullptr);
  for (const BVFileSpecRef file : files) BVFreeFileSpecRef(file);
  BVFreeFileConversionRef(conversion);
}

// A window handles its events while a link is calculated: the user may start the same once more, in
// this thread or in another one, and stop it.
TEST_F(FileConversions, JobsBeginAndEndWhileAnotherOneCalculates) {
  WritePicture(folder + "in.tif");
  ASSERT_EQ(SetUp("Press", {"Type", "0", "DocumentColorSpaceProfile", "ISOcoated_v2_eci.icc"}), 0);
  struct Host {
    std::string folder;
    int calls = 0;
    int32_t inner = -1, waiting = -1;
  } host{folder};
  const auto work = [](int32_t, int32_t, void* user) -> int32_t {
    Host& host = *static_cast<Host*>(user);
    if (++host.calls != 5) return 0;
    const auto stop = [](int32_t, int32_t, void* calls) -> int32_t {
      return ++*static_cast<int*>(calls) < 4 ? 0 : 7;
    };
    std::thread([&] {
      int calls = 0;
      host.waiting = Convert(host.folder + "in.tif", host.folder + "waiting.tif", stop, &calls);
    }).join();
    host.inner = Convert(host.folder + "in.tif", host.folder + "inner.tif", nullptr, nullptr);
    return 0;
  };
  EXPECT_EQ(Convert(folder + "in.tif", folder + "out.tif", work, &host), 0);
  EXPECT_EQ(host.waiting, 7);
  EXPECT_EQ(host.inner, 0);
  EXPECT_EQ(Text("inner.tif"), Text("out.tif"));
}

// Only the press is the host's to bring.
TEST_F(FileConversions, ColorsWithoutAProfileNeedNoInstalledOne) {
  std::filesystem::remove(folder + "resources/Profiles/sRGB Profile.icc");
  BVProfileListMgr::GetInstance().SetNeedsUpdate();
  WritePicture(folder + "in.tif");
  ASSERT_EQ(SetUp("Press", {"Type", "0", "DocumentColorSpaceProfile", "ISOcoated_v2_eci.icc"}), 0);
  EXPECT_EQ(Convert(folder + "in.tif", folder + "out.tif", nullptr, nullptr), 0);
  BVPixMapTiff picture;
  picture.Read(BVFileSpec((folder + "out.tif").c_str()));
  EXPECT_EQ(picture.GetColorType(), kColorCMYK);

  // Nor do those that are wanted in the usual colours of screens.
  ASSERT_EQ(SetUp("Press", {"Type", "0", "DocumentColorSpaceProfile", "sRGB"}), 0);
  EXPECT_EQ(BVDeInitFileConversion(), 0);
  Start();
  EXPECT_EQ(Convert(folder + "out.tif", folder + "back.tif", nullptr, nullptr), 0);
  picture.Read(BVFileSpec((folder + "back.tif").c_str()));
  ASSERT_EQ(picture.GetColorType(), kColorRGB);
  ASSERT_NE(picture.GetProfile(true), nullptr);
  EXPECT_EQ(picture.GetProfile(true)->GetName(), BVString("sRGB"));
}

// What is stored for one customer harms no other, and can be mended by the host.
TEST_F(FileConversions, BrokenConfigurationsAreAloneWithTheirFaults) {
  WritePicture(folder + "in.tif");
  const std::string damaged = Put("damaged.icc", "no profile");
  const struct {
    const char *key, *value, *proper, *reason;
  } cases[] = {{"DstProfile", damaged.c_str(), "ISOcoated_v2_eci.icc", "damaged.icc"},
               {"Grad.0", "", "Cyan;;0", "Grad.0"},
               {"Grad.0", "Cyan", "Cyan;;0", "Grad.0"},
               {"SpotColorRules", "xx{", "", "SpotColorRules"}};
  ASSERT_EQ(SetUp("Press", {"Type", "0", "DocumentColorSpaceProfile", "ISOcoated_v2_eci.icc"}), 0);
  for (const auto& test : cases) {
    EXPECT_EQ(
        SetUp("A/broken", {"Type", "2", "Mode", "1", "DocumentColorSpaceProfile",
                           "sRGB Profile.icc", "DstProfile", "ISOcoated_v2_eci.icc",
                           "RenderingIntent", "Perceptual", "TrivoLinkMethod", "TraditionalPrint"}),
        0);
    BVFileConversionRef conversion = BVNewFileConversionRef();
    EXPECT_EQ(BVFileConversionLoadConfig(conversion, "A/broken"), 0);
    EXPECT_EQ(BVFileConversionSetOption(conversion, "DocumentConversionTrivoLink", "0"), 0);
    EXPECT_EQ(BVFileConversionSetOption(conversion, "TrivoCMMRGBImage", "0"), 0);
    EXPECT_EQ(BVFileConversionSetOption(conversion, "SpotColorsConversion", "3"), 0);
    EXPECT_EQ(BVFileConversionSetOption(conversion, test.key, test.value), 0);
    EXPECT_EQ(BVFileConversionSaveConfig(conversion), 0);
    BVFreeFileConversionRef(conversion);
    EXPECT_EQ(BVDeInitFileConversion(), 0);
    Start();
    EXPECT_EQ(Convert(folder + "in.tif", folder + "out.tif", nullptr, nullptr), 0);
    EXPECT_NE(Convert(folder + "in.tif", folder + "bad.tif", nullptr, nullptr, "A/broken"), 0)
        << test.key << test.value;
    char text[500];
    EXPECT_EQ(BVTintoraGetInfo("LastErrorString", text, sizeof text), 0);
    EXPECT_NE(std::string(text).find(test.reason), std::string::npos) << text;

    conversion = BVNewFileConversionRef();
    EXPECT_EQ(BVFileConversionLoadConfig(conversion, "A/broken"), 0);
    EXPECT_EQ(BVFileConversionSetOption(conversion, test.key, test.proper), 0);
    EXPECT_EQ(BVFileConversionSaveConfig(conversion), 0);
    BVFreeFileConversionRef(conversion);
    EXPECT_EQ(Convert(folder + "in.tif", folder + "bad.tif", nullptr, nullptr, "A/broken"), 0);
  }
}

// Programs stand where their users may not write, and most bring no resources. What lies in the
// folder that a server was started in is nothing to it.
TEST_F(FileConversions, NeedNoResources) {
  Put("in.pdf", MakePage("1 0 0 rg 0 0 9 9 re f"));
  const std::filesystem::path here = std::filesystem::current_path();
  std::filesystem::current_path(folder + "resources");
  for (const std::string& resources : {folder + "in.pdf/resources", std::string()}) {
    EXPECT_EQ(BVDeInitFileConversion(), 0);
    EXPECT_EQ(BVInitFileConversion((folder + "work").c_str(), resources.c_str()), 0);
    EXPECT_EQ(List("ICCProfiles").find("Profiles/sRGB Profile.icc"), std::string::npos);
    ASSERT_EQ(SetUp("Report", {"Type", "6", "ConfigurationType", "1"}), 0);
    EXPECT_EQ(Convert(folder + "in.pdf", folder + "out.pdf", nullptr, nullptr, "Report"), 0);
  }
  std::filesystem::current_path(here);
}

TEST_F(FileConversions, ProgressGoesForwardToTheEnd) {
  WritePicture(folder + "in.tif");
  std::filesystem::copy_file(TINTORA_SOURCE_DIR "/tests/data/image/layers.psd", folder + "in.psd");
  Put("in.pdf", MakePage("1 0 0 rg 0 0 9 9 re f"));
  ASSERT_EQ(SetUp("Press", {"Type", "0", "DocumentColorSpaceProfile", "ISOcoated_v2_eci.icc"}), 0);
  const auto note = [](int32_t permille, int32_t, void* user) -> int32_t {
    if (permille >= 0) static_cast<std::vector<int32_t>*>(user)->push_back(permille);
    return 0;
  };
  for (const std::string type : {"tif", "psd", "pdf"}) {
    std::vector<int32_t> steps;
    EXPECT_EQ(Convert(folder + "in." + type, folder + "out." + type, note, &steps), 0);
    ASSERT_FALSE(steps.empty());
    EXPECT_TRUE(std::is_sorted(steps.begin(), steps.end())) << type;
    EXPECT_EQ(steps.back(), 1000) << type;
    EXPECT_LT(steps.front(), 1000) << type;
  }
}

// The text again and again, so many megabytes of it.
std::string PackAgain(const std::string& text, i32 megabytes) {
  std::string plain, packed(1 << 20, 0);
  while (plain.size() < 1 << 20) plain += text;
  z_stream state = {};
  deflateInit(&state, Z_BEST_SPEED);
  const auto pack = [&] {
    state.next_in = reinterpret_cast<u8*>(plain.data());
    state.avail_in = static_cast<u32>(plain.size());
    state.next_out = reinterpret_cast<u8*>(packed.data());
    state.avail_out = static_cast<u32>(packed.size());
    deflate(&state, Z_FULL_FLUSH);
    return packed.substr(0, packed.size() - state.avail_out);
  };
  std::string all = pack();
  const std::string next = pack();
  deflateEnd(&state);
  for (i32 i = 1; i < megabytes; ++i) all += next;
  return all;
}

// Gray all over, in hundreds of passes over the whole picture.
std::string MakeScans() {
  constexpr i32 kSide = 10000, kBlocks = kSide / 8 * (kSide / 8), kScans = 400;
  const auto marker = [](const char* name, const std::string& data) {
    return name + std::string(1, 0) + static_cast<char>(data.size() + 2) + data;
  };
  const std::string code = std::string(1, 1) + std::string(16, 0);  // one, of a single bit
  std::string file =
      "\xFF\xD8" + marker("\xFF\xDB", std::string(1, 0) + std::string(64, 1)) +
      marker("\xFF\xC2", std::string("\x08\x27\x10\x27\x10\3\1\x11\0\2\x11\0\3\x11\0", 15)) +
      marker("\xFF\xC4", std::string(1, 0) + code) + marker("\xFF\xC4", "\x10" + code) +
      marker("\xFF\xDA", std::string("\3\1\0\2\0\3\0\0\0\0", 10)) +
      std::string(3 * kBlocks / 8 + 1, 0);
  for (i32 i = 0; i < kScans; ++i) {
    file += marker("\xFF\xDA", std::string("\1\1\0\1\x3F\0", 6)) + std::string(4, 0);
  }
  return file + "\xFF\xD9";
}

// Gray as well: 6400 x 6400 pixels in one tile that has nothing but its packets.
std::string MakePackets() {
  const std::string side("\0\0\x19\0", 4), zero(4, 0), part("\7\1\1", 3);
  const std::string sizes = std::string(2, 0) + side + side + zero + zero + side + side + zero +
                            zero + std::string("\0\3", 2) + part + part + part;
  return "\xFF\x4F\xFF\x51" + std::string("\0\x2F", 2) + sizes +
         std::string("\xFF\x52\0\x0C\0\0\0\1\0\5\4\4\0\1", 14) +
         std::string(
             "\xFF\x5C\0\x13\x40\x40\x48\x48\x50\x48\x48\x50\x48\x48\x50\x48\x48\x50\x48\x48\x50",
             21) +
         std::string("\xFF\x90\0\x0A\0\0\0\0\0\0\0\1\xFF\x93", 14) + std::string(90, 0) +
         "\xFF\xD9";
}

// Each of these would go on for long. The host ends it in its middle, and hears from it until then.
TEST_F(FileConversions, AHostIsHeardInTheMiddleOfAnyJob) {
  const auto putLong = [this](const std::string& name, const std::string& begin, u64 size) {
    Put(name, begin);
    std::filesystem::resize_file(folder + name, size);  // takes no room on the disk
  };
  const std::string page =
                        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R/Resources"
                        "<</XObject<</I 5 0 R>>>>>>",
                    catalog = "<</Type/Catalog/Pages 2 0 R>>",
                    pages = "<</Type/Pages/Kids[3 0 R]/Count 1>>";
  Put("content.pdf", MakePDF({catalog, pages, page,
                              MakeStreamObject("/Filter/FlateDecode", PackAgain("q Q\n", 600))}));
  Put("image.pdf",
      MakePDF({catalog, pages, page, MakeStreamObject("", "/I Do"),
               MakeStreamObject("/Subtype/Image/Width 40000/Height 30000/BitsPerComponent 8"
                                "/ColorSpace/DeviceRGB/Filter/FlateDecode",
                                PackAgain(std::string(1000, 0), 3434))}));
  putLong("rows.ppm", "P6 40000 40000 255\n", 19 + u64{4800000000});
  putLong("planes.psd",
          std::string("8BPS\0\1\0\0\0\0\0\0\0\3\0\0\x4E\x20\0\0\x4E\x20\0\10\0\3", 26),
          26 + 3 * 4 + 2 + u64{1200000000});
  Put("scans.jpg", MakeScans());
  Put("packets.j2k", MakePackets());
  const auto placed = [](const char* filter, const std::string& data, const char* size) {
    return MakeStreamObject(std::string("/Subtype/Image/BitsPerComponent 8/ColorSpace/DeviceRGB") +
                                size + "/Filter/" + filter,
                            data);
  };
  Put("scans.pdf", MakePDF({catalog, pages, page, MakeStreamObject("", "/I Do"),
                            placed("DCTDecode", MakeScans(), "/Width 10000/Height 10000")}));
  Put("packets.pdf", MakePDF({catalog, pages, page, MakeStreamObject("", "/I Do"),
                              placed("JPXDecode", MakePackets(), "/Width 6400/Height 6400")}));

  ASSERT_EQ(SetUp("Press", {"Type", "0", "DocumentColorSpaceProfile", "ISOcoated_v2_eci.icc"}), 0);
  struct Host {
    std::clock_t start = std::clock(), last = start, longest = 0, stopped = 0;
  };
  const auto listen = [](int32_t, int32_t, void* user) -> int32_t {
    constexpr std::clock_t kMiddle = CLOCKS_PER_SEC;
    Host& host = *static_cast<Host*>(user);
    const std::clock_t now = std::clock();
    host.longest = std::max(host.longest, now - std::exchange(host.last, now));
    if (now - host.start < kMiddle) return 0;
    host.stopped = now;
    return 56;
  };
  const struct {
    const char *input, *output, *converts;
  } cases[] = {{"content.pdf", "out.pdf", "1"}, {"image.pdf", "out.pdf", "1"},
               {"rows.ppm", "out.tif", "1"},    {"rows.ppm", "out.jpg", "1"},
               {"rows.ppm", "out.ppm", "0"},    {"planes.psd", "out.psd", "1"},
               {"planes.psd", "out.psd", "0"},  {"scans.jpg", "out.tif", "1"},
               {"packets.j2k", "out.tif", "1"}, {"scans.pdf", "out.pdf", "1"},
               {"packets.pdf", "out.pdf", "1"}};
  for (const auto& [input, output, converts] : cases) {
    const BVFileConversionRef conversion = BVNewFileConversionRef();
    ASSERT_EQ(BVFileConversionLoadConfig(conversion, "Press"), 0);
    BVFileConversionSetOption(conversion, "ConversionRGBImage", converts);
    const BVFileSpecRef files[] = {BVName2FileSpec(BVNewFileSpecRef(), (folder + input).c_str()),
                                   BVName2FileSpec(BVNewFileSpecRef(), (folder + output).c_str())};
    Host host;
    EXPECT_EQ(BVConvertFile(conversion, files[0], files[1], nullptr, listen, &host), 56) << input;
    // A job that asks nobody ends with 0. These are for its parts: they take 0.4 s at most, of all
    // cores together, and eight times as long under a sanitizer on a busy machine.
    constexpr std::clock_t kPatience = 20 * CLOCKS_PER_SEC;
    EXPECT_LT(std::clock() - host.stopped, kPatience) << input << " to " << output;
    EXPECT_LT(host.longest, kPatience) << input << " to " << output;
    EXPECT_FALSE(Exists(output));
    for (const BVFileSpecRef file : files) BVFreeFileSpecRef(file);
    BVFreeFileConversionRef(conversion);
  }
}

// The colours are known by then, and thousands of rows still to be written.
TEST_F(FileConversions, AHostIsHeardWhileAReportIsWritten) {
  constexpr i32 kColors = 6000;
  std::string spaces, content;
  for (i32 i = 0; i < kColors; ++i) {
    const std::string number = std::to_string(i);
    spaces += "/S" + number + "[/Separation/Ink" + number +
              "/DeviceCMYK<</FunctionType 2/N 1/Domain[0 1]/C0[0 0 0 0]/C1[1 1 1 0." + number +
              "]>>]";
    content += "/S" + number + " cs 1 scn 0 0 9 9 re f ";
  }
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R/Resources"
                         "<</ColorSpace<<" +
                             spaces + ">>>>>>",
                         MakeStreamObject("", content)}));
  ASSERT_EQ(SetUp("Press", {"Type", "0", "DocumentColorSpaceProfile", "ISOcoated_v2_eci.icc"}), 0);
  ASSERT_EQ(SetUp("Report", {"Type", "6", "ConfigurationType", "1"}), 0);
  const struct {
    const char *configuration, *key, *value;
  } options[] = {{"Press", "SpotColorsConversion", "3"},
                 {"Report", "Configurations", "Press"},
                 {"Report", "Format", "HTML"}};
  for (const auto& [configuration, key, value] : options) {
    const BVFileConversionRef conversion = BVNewFileConversionRef();
    EXPECT_EQ(BVFileConversionLoadConfig(conversion, configuration), 0);
    EXPECT_EQ(BVFileConversionSetOption(conversion, key, value), 0);
    EXPECT_EQ(BVFileConversionSaveConfig(conversion), 0);
    BVFreeFileConversionRef(conversion);
  }
  struct Host {
    int32_t stop;
    bool isDone = false, goesOn = false;
  };
  const auto listen = [](int32_t permille, int32_t, void* user) -> int32_t {
    Host& host = *static_cast<Host*>(user);
    host.goesOn = host.goesOn || (host.isDone && permille < 1000);
    host.isDone = host.isDone || permille == 1000;
    return permille >= host.stop && permille < 1000 ? 56 : 0;
  };
  Host patient{1000}, hasty{900};
  EXPECT_EQ(Convert(folder + "in.pdf", folder + "whole.html", listen, &patient, "Report"), 0);
  EXPECT_TRUE(patient.isDone && !patient.goesOn);
  EXPECT_EQ(Convert(folder + "in.pdf", folder + "out.html", listen, &hasty, "Report"), 56);
  EXPECT_FALSE(Exists("out.html"));
}

// Before the work, and not as a fault of the picture that came.
TEST_F(FileConversions, FormatsWithoutRoomForAPictureSaySoAtOnce) {
  ASSERT_EQ(SetUp("Press", {"Type", "0", "DocumentColorSpaceProfile", "ISOcoated_v2_eci.icc"}), 0);
  const struct {
    const char *begin, *output, *limit;
    u64 size;
    int32_t code;
  } cases[] = {{"P6 70000 2 255\n", "out.jpg", "65500", 420000, 51},
               {"P6 1 310000 255\n", "out.psd", "300000", 930000, 51},
               {"P6 1 310000 255\n", "out.tif", "", 930000, 0}};
  for (const auto& [begin, output, limit, size, code] : cases) {
    Put("in.ppm", begin);
    std::filesystem::resize_file(folder + "in.ppm", std::string(begin).size() + size);
    EXPECT_EQ(Convert(folder + "in.ppm", folder + output, nullptr, nullptr), code) << output;
    char text[500];
    EXPECT_EQ(BVTintoraGetInfo("LastErrorString", text, sizeof text), 0);
    EXPECT_NE(std::string(code ? text : "").find(limit), std::string::npos) << text;
  }
}

// A file from outside must not make a server run programs.
TEST_F(FileConversions, ImportedCommandLinesWaitForTheHost) {
  Put("in.tif", "text");
  const std::string file = Put("Set.ccf", R"(CCFType = Configurations
Configs =
{
  a\/b =
  {
    Name = Press
    ConfigurationType = 3
    CommandLine = "cp $Input $Output"
  }
  "" =
  {
    Info = nameless
  }
}
)");
  EXPECT_EQ(BVImport(file.c_str(), nullptr, nullptr), 0);
  EXPECT_EQ(Convert(folder + "in.tif", folder + "out.tif", nullptr, nullptr), 72);
  EXPECT_EQ(BVDeInitFileConversion(), 0);
  Start();
  EXPECT_EQ(Convert(folder + "in.tif", folder + "out.tif", nullptr, nullptr), 72);
  const BVFileConversionRef conversion = BVNewFileConversionRef();
  EXPECT_EQ(BVFileConversionLoadConfig(conversion, "Press"), 0);
  EXPECT_EQ(BVFileConversionSetOption(conversion, "CommandLine", "cp $Input $Output"), 0);
  EXPECT_EQ(BVFileConversionSaveConfig(conversion), 0);
  BVFreeFileConversionRef(conversion);
  EXPECT_EQ(Convert(folder + "in.tif", folder + "out.tif", nullptr, nullptr), 0);
  EXPECT_EQ(Text("out.tif"), "text");
}

// Whoever brings a configuration would get any document of the server in the margin of his result.
TEST_F(FileConversions, ImportedConfigurationsShowNoFilesOfThisMachine) {
  const std::string page =
      MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
               "<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 400]/Contents 4 0 R/Resources<<>>>>",
               MakeStreamObject("", "0 0 9 9 re f")});
  Put("in.pdf", page);
  BVDataBase secret, label, within;
  secret.SetString("0/Spec", Put("secret.pdf", page).c_str());
  label.SetString("0/Text", "House");
  for (BVDataBase* const wedges : {&secret, &label}) wedges->SetString("0/Active", "1");
  within.SetString("MediaWedges", secret.ToText());
  const struct {
    const char* key;
    BVString value;
    i32 code;
  } kCases[] = {{"MediaWedges", label.ToText(), 0},
                {"MediaWedges", secret.ToText(), 72},
                {"TR_PreprocessingOption.MediaWedges", secret.ToText(), 72},
                {"AdditionalOptions", within.ToText(), 72},
                {"SpotColorReportLogo", "/srv/plan.tif", 72}};
  for (const auto& [key, value, code] : kCases) {
    BVDataBase file;
    file.SetString("CCFType", "Configurations");
    file.SetString("Configs/A/Name", "Press");
    file.SetString(("Configs/A/" + std::string(key)).c_str(), value);
    const BVFileSpec set((folder + "Set.ccf").c_str());
    file.Save(set);
    EXPECT_EQ(BVImport(set.GetPath().CStr(), nullptr, nullptr), 0);
    EXPECT_EQ(Convert(folder + "in.pdf", folder + "out.pdf", nullptr, nullptr), code) << key;
    // The host may want that.
    const BVFileConversionRef conversion = BVNewFileConversionRef();
    EXPECT_EQ(BVFileConversionLoadConfig(conversion, "Press"), 0);
    EXPECT_EQ(BVFileConversionSetOption(conversion, key, value.CStr()), 0);
    EXPECT_EQ(BVFileConversionSaveConfig(conversion), 0);
    BVFreeFileConversionRef(conversion);
    EXPECT_EQ(Convert(folder + "in.pdf", folder + "out.pdf", nullptr, nullptr), 0) << key;
  }
}

// The profiles that stand for colours without one are the shop's, or those of the library.
TEST_F(FileConversions, ImportsReplaceNoDefaults) {
  const std::string profiles = folder + "resources/Profiles/";
  const auto encode = [](const std::string& bytes) {  // as ASCII85, without its short forms
    std::string text;
    for (size_t i = 0; i < bytes.size(); i += 4) {
      u32 word = ReadU32(reinterpret_cast<const u8*>(bytes.data()) + i);
      char group[6] = "";
      for (int digit = 4; digit >= 0; --digit, word /= 85) group[digit] = char('!' + word % 85);
      text += group;
    }
    return text;
  };
  std::string events;
  const auto import = [&](const char* name, const char* source) {
    BVDataBase file;
    file.SetString("CCFType", "Configurations");
    file.SetString("Configs/A/Name", "Foreign");
    file.SetString("Configs/A/DstProfile", name);
    std::filesystem::copy_file(kProfiles + source, folder + "bytes",
                               std::filesystem::copy_options::overwrite_existing);
    file.GetSubDataBase("Profiles", true)->Append(name, encode(Text("bytes")).c_str());
    const BVFileSpec set((folder + "Set.ccf").c_str());
    file.Save(set);
    const auto add = [](const char* event, const char* text, void* user) {
      *static_cast<std::string*>(user) += std::string(event) + " " + text + ";";
    };
    events.clear();
    return BVImport(set.GetPath().CStr(), add, &events);
  };
  const auto getOption = [](const char* name, const char* key) {
    const BVFileConversionRef conversion = BVNewFileConversionRef();
    EXPECT_EQ(BVFileConversionLoadConfig(conversion, name), 0);
    const std::string value = Get(conversion, key);
    BVFreeFileConversionRef(conversion);
    return value;
  };
  const auto getDefault = [&] {
    EXPECT_EQ(SetUp("Own", {"Type", "0", "DocumentColorSpaceProfile", "default_cmyk.icc"}), 0);
    return getOption("Own", "SrcProfileRGBImage");
  };
  std::filesystem::rename(profiles + "ISOcoated_v2_eci.icc", profiles + "default_cmyk.icc");
  std::filesystem::rename(profiles + "sRGB Profile.icc", profiles + "srgb.icc");
  EXPECT_EQ(BVDeInitFileConversion(), 0);
  Start();
  ASSERT_EQ(getDefault(), "sRGB");
  ASSERT_EQ(import("sRGB Profile.icc", "rommrgb.icc"), 0);
  EXPECT_EQ(getDefault(), "sRGB");
  const std::string own = getOption("Foreign", "DstProfile");
  EXPECT_EQ(own.substr(own.rfind('/') + 1), "Imported sRGB Profile.icc");

  // But a shop gets its press that way.
  const auto getPress = [&] {
    EXPECT_EQ(SetUp("Screen", {"Type", "0", "DocumentColorSpaceProfile", "srgb.icc"}), 0);
    return getOption("Screen", "SrcProfileCMYKImage");
  };
  EXPECT_EQ(getPress(), "ISOcoated_v2_eci.icc");  // which is missing
  EXPECT_EQ(import("ISOcoated.icc", "default_cmyk.icc"), 0);
  EXPECT_NE(events.find("InstalledICCProfile ISOcoated.icc;"), std::string::npos);
  EXPECT_EQ(getPress(), folder + "user/icc/ISOcoated.icc");

  // A profile that the host itself imports may replace one, and says so.
  const auto importProfile = [&](const char* source) {
    std::filesystem::copy_file(kProfiles + source, folder + "House.icc",
                               std::filesystem::copy_options::overwrite_existing);
    events.clear();
    const auto add = [](const char* event, const char*, void* user) {
      *static_cast<std::string*>(user) += std::string(event) + ";";
    };
    EXPECT_EQ(BVImport((folder + "House.icc").c_str(), add, &events), 0);
    return events;
  };
  EXPECT_EQ(importProfile("srgb.icc"), "InstalledICCProfile;");
  EXPECT_EQ(importProfile("srgb.icc"), "InstalledICCProfile;");
  EXPECT_EQ(importProfile("a98.icc"), "InstalledICCProfile;ReplacedICCProfile;");
}

TEST_F(FileConversions, ImportsThatReplaceCanBeReplaced) {
  const auto import = [this](const std::string& keys) {
    const std::string text = "CCFType = Configurations\nConfigs =\n{\nA =\n{\nName = Press\n";
    return BVImport(Put("Set.ccf", text + keys + "}\n}\n").c_str(), nullptr, nullptr);
  };
  EXPECT_EQ(import("Info = ours\n"), 0);
  EXPECT_EQ(import("Info = foreign\nReadOnly = 1\n"), 0);
  EXPECT_EQ(import("Info = ours\n"), 0);
}

// Such as "Presets.txt" of another machine: no event would be the only sign.
TEST_F(FileConversions, WhatCannotBeImportedIsRefused) {
  for (const char* name : {"Presets.txt", "page.pdf", "colors.ase", "list.it8", "other.ccf", "x"}) {
    EXPECT_EQ(BVImport(Put(name, "Name = Press\n").c_str(), nullptr, nullptr), 19) << name;
  }
}

TEST_F(FileConversions, LabelsTellWhatConverted) {
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 400]>>"}));
  ASSERT_EQ(SetUp("Press", {"Type", "0", "DocumentColorSpaceProfile", "ISOcoated_v2_eci.icc"}), 0);
  const BVFileConversionRef conversion = BVNewFileConversionRef();
  EXPECT_EQ(BVFileConversionLoadConfig(conversion, "Press"), 0);
  EXPECT_EQ(BVFileConversionSetOption(conversion, "MediaWedges",
                                      "0 =\n{\n  Text = House\n  Active = 1\n}\n"),
            0);
  EXPECT_EQ(BVFileConversionSaveConfig(conversion), 0);
  BVFreeFileConversionRef(conversion);
  ASSERT_EQ(Convert(folder + "in.pdf", folder + "out.pdf", nullptr, nullptr), 0);
  ASSERT_EQ(std::system(("pdftotext " + folder + "out.pdf " + folder + "out.txt").c_str()), 0);
  char version[100];
  ASSERT_EQ(BVTintoraGetInfo("Version", version, sizeof version), 0);
  const std::string line = std::string("Converted with: ") + version + " / Press";
  EXPECT_NE(Text("out.txt").find(line), std::string::npos) << Text("out.txt");
}

// Many hosts' threads at once, and a host that stops a job wherever it is asked.
TEST_F(FileConversions, ManyAtOnceAndStoppedOnes) {
  WritePicture(folder + "in.tif");
  Put("in.pdf", MakePage("1 0 0 rg 0 0 9 9 re f 0 0 1 RG 0 0 m 9 9 l S"));
  ASSERT_EQ(
      SetUp("Press", {"Type", "2", "Mode", "1", "DocumentColorSpaceProfile", "sRGB Profile.icc",
                      "DstProfile", "ISOcoated_v2_eci.icc", "RenderingIntent",
                      "Relative Colorimetric", "TrivoLinkMethod", "TraditionalPrint"}),
      0);
  std::vector<std::thread> threads;
  std::vector<int32_t> codes(16);
  for (size_t i = 0; i < codes.size(); ++i) {
    threads.emplace_back([&, i] {
      const std::string type = i % 2 ? ".pdf" : ".tif";
      codes[i] = Convert(folder + "in" + type, folder + std::to_string(i) + type, nullptr, nullptr);
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(codes, std::vector<int32_t>(16));
  ASSERT_EQ(Convert(folder + "in.tif", folder + "one.tif", nullptr, nullptr), 0);
  ASSERT_EQ(Convert(folder + "in.pdf", folder + "one.pdf", nullptr, nullptr), 0);
  for (int i = 0; i < 16; i += 2) EXPECT_EQ(Text(std::to_string(i) + ".tif"), Text("one.tif"));
  const std::string page = ReadPage(folder + "one.pdf");
  EXPECT_NE(page.find(" k"), std::string::npos) << page;
  for (int i = 1; i < 16; i += 2) EXPECT_EQ(ReadPage(folder + std::to_string(i) + ".pdf"), page);

  struct Host {
    int stopAt, calls;
  };
  const auto stop = [](int32_t, int32_t, void* user) -> int32_t {
    Host& host = *static_cast<Host*>(user);
    return ++host.calls == host.stopAt ? 56 : 0;
  };
  const auto countFiles = [this] {
    return std::distance(std::filesystem::directory_iterator(folder), {});
  };
  for (const std::string type : {".tif", ".pdf"}) {
    const auto files = countFiles();
    Host host{0, 0};
    do {
      host = {host.stopAt + 1, 0};
      const int32_t code = Convert(folder + "in" + type, folder + "stopped" + type, stop, &host);
      if (host.calls < host.stopAt) {
        EXPECT_EQ(code, 0);
        break;
      }
      EXPECT_EQ(code, 56) << type << ", call " << host.stopAt;
      EXPECT_EQ(countFiles(), files) << type << ", call " << host.stopAt;
    } while (host.stopAt < 1000);
    EXPECT_GT(host.stopAt, 1);
  }

  // Two conversions that are to be compared, on a machine without the program that draws pages.
  const BVFileConversionRef both = BVNewFileConversionRef();
  for (const auto& [key, value] : {std::pair{"ConfigurationType", "7"},
                                   {"Configuration1", "Press"},
                                   {"Configuration2", "Press"}}) {
    EXPECT_EQ(BVFileConversionSetOption(both, key, value), 0);
  }
  const auto files = countFiles();
  BVGlobalSettings::SetString("qrun", "/no/such/program");
  BVFileSpecRef from = BVName2FileSpec(BVNewFileSpecRef(), (folder + "in.pdf").c_str()),
                to = BVName2FileSpec(BVNewFileSpecRef(), (folder + "both.pdf").c_str());
  EXPECT_EQ(BVConvertFile(both, from, to, nullptr, nullptr, nullptr), 68);
  BVGlobalSettings::SetString("qrun", "");
  EXPECT_EQ(countFiles(), files);
  for (const BVFileSpecRef file : {from, to}) BVFreeFileSpecRef(file);
  BVFreeFileConversionRef(both);
}

// CMYK with a spot channel, that only the picture itself knows the colour of.
TEST_F(FileConversions, SpotChannelsOfPictures) {
  const BVVector orange(4, kColorCMYK, 0, 60, 100, 0);
  BVPhotoShopImageResource resources;
  resources.SetChannelNames({"House Orange"});
  resources.SetDisplayInfo({{PhotoShopColorFromColor(orange), 100, PhotoShopDisplayInfo::kSpot}});
  BVPixMapTiff picture;
  picture.Create(3, 1, FourCC("5CLR"));
  picture.SetImageResources(&resources);
  picture.SetPixel(0, 0, BVVector(5, FourCC("5CLR")));
  for (i32 i = 0; i < 2; ++i) {
    BVVector pixel(5, FourCC("5CLR"));
    pixel[i ? 4 : 0] = 100;
    picture.SetPixel(i + 1, 0, pixel);
  }
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  std::string spots;
  const auto stop = [](const char* name, const char*, void* user) -> int32_t {
    *static_cast<std::string*>(user) += name;
    return 5;
  };
  EXPECT_EQ(BVEnumInfo("SpotColors", (folder + "in.tif").c_str(), stop, &spots), 0);
  EXPECT_EQ(spots, "House Orange");

  ASSERT_EQ(SetUp("Screen",
                  {"Type", "2", "Mode", "1", "DocumentColorSpaceProfile", "ISOcoated_v2_eci.icc",
                   "DstProfile", "sRGB Profile.icc", "RenderingIntent", "Relative Colorimetric"}),
            0);
  BVFileConversionRef conversion = BVNewFileConversionRef();
  ASSERT_EQ(BVFileConversionLoadConfig(conversion, "Screen"), 0);
  for (const char* key :
       {"DocumentConversionTrivoLink", "TrivoCMMCMYKImage", "BlackPointCompensation"}) {
    EXPECT_EQ(BVFileConversionSetOption(conversion, key, "0"), 0);
  }
  BVFileSpecRef source = BVNewFileSpecRef(), destination = BVNewFileSpecRef(),
                report = BVNewFileSpecRef();
  BVName2FileSpec(source, (folder + "in.tif").c_str());
  BVName2FileSpec(destination, (folder + "out.tif").c_str());
  BVName2FileSpec(report, (folder + "report.txt").c_str());
  EXPECT_EQ(BVConvertFile(conversion, source, destination, report, nullptr, nullptr), 0);
  EXPECT_NE(Text("report.txt").find("Name = \"House Orange\""), std::string::npos);
  BVPixMapTiff result;
  result.Read(BVFileSpec((folder + "out.tif").c_str()));
  // The ink looks like the process inks that it is shown by.
  BVTrafoRef trafo = nullptr;
  ASSERT_EQ(BVFileConversionGetTrafo(conversion, kColorCMYK, nullptr, nullptr, 0, &trafo), 0);
  BVVector shown(3, kColorRGB);
  EXPECT_EQ(BVDoTrafo(trafo, orange.GetData(), shown.GetBuffer()), 0);
  BVFreeBVTrafoRef(trafo);
  EXPECT_LT(MaxDistance(result.GetPixel(0, 0), BVColors::GetRGBWhite()), 1);
  EXPECT_LT(result.GetPixel(1, 0)[0], 20);
  EXPECT_LT(MaxDistance(result.GetPixel(2, 0), shown), 8);
  for (BVFileSpecRef file : {source, destination, report}) BVFreeFileSpecRef(file);
  BVFreeFileConversionRef(conversion);
}

// 0 and 2 both leave spot colours alone, for colours of hosts as for files.
TEST_F(FileConversions, InksThatStayHaveATransform) {
  EXPECT_EQ(SetUp("Press", {"Type", "0", "DocumentColorSpaceProfile", "ISOcoated_v2_eci.icc"}), 0);
  BVFileConversionRef conversion = BVNewFileConversionRef();
  EXPECT_EQ(BVFileConversionLoadConfig(conversion, "Press"), 0);
  BVColorSpaceRef inks = BVNewColorSpaceRef(), result = BVNewColorSpaceRef();
  const char* const names = "5CLR Cyan Magenta Yellow Black Gold";
  EXPECT_EQ(BVColorSpaceSetString(inks, names), 0);
  for (const char* choice : {"0", "2"}) {
    EXPECT_EQ(BVFileConversionSetOption(conversion, "SpotColorsConversion", choice), 0);
    BVTrafoRef trafo = nullptr;
    EXPECT_EQ(BVFileConversionGetTrafo(conversion, FourCC("5CLR"), inks, result, 0, &trafo), 0);
    EXPECT_NE(trafo, nullptr) << choice;
    char text[100] = "";
    EXPECT_EQ(BVColorSpaceGetString(result, text, sizeof text), 0);
    EXPECT_STREQ(text, names) << choice;
    BVFreeBVTrafoRef(trafo);
  }
  for (BVColorSpaceRef space : {inks, result}) BVFreeColorSpaceRef(space);
  BVFreeFileConversionRef(conversion);
}

// A configuration that tells what another one does with the spot colours of a document.
TEST_F(FileConversions, ReportsOnSpotColors) {
  ASSERT_EQ(
      SetUp("Press", {"Type", "2", "Mode", "1", "DocumentColorSpaceProfile", "sRGB Profile.icc",
                      "DstProfile", "ISOcoated_v2_eci.icc", "RenderingIntent",
                      "Relative Colorimetric", "TrivoLinkMethod", "TraditionalPrint"}),
      0);
  BVFileConversionRef conversion = BVNewFileConversionRef();
  ASSERT_EQ(BVFileConversionLoadConfig(conversion, "Press"), 0);
  EXPECT_EQ(BVFileConversionSetOption(conversion, "SpotColorsConversion", "3"), 0);
  for (const char* key : {"TrivoCMMRGBImage", "TrivoCMMRGBVector"}) {
    EXPECT_EQ(BVFileConversionSetOption(conversion, key, "0"), 0);
  }
  EXPECT_EQ(BVFileConversionSaveConfig(conversion), 0);
  for (const auto& [key, value] : {std::pair{"ConfigurationType", "1"},
                                   {"Configurations", "Press"},
                                   {"Format", "Text"},
                                   {"SpotColorReportFlags", "5"}}) {
    EXPECT_EQ(BVFileConversionSetOption(conversion, key, value), 0);
  }
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R/Resources<<"
                         "/ColorSpace<</G[/Separation/Gold/DeviceCMYK<</FunctionType 2/Domain[0 1]"
                         "/C0[0 0 0 0]/C1[0 0.2 0.6 0]/N 1>>]>>>>>>",
                         MakeStreamObject("", "/G cs 0.5 scn 0 0 9 9 re f")}));
  BVFileSpecRef source = BVNewFileSpecRef(), destination = BVNewFileSpecRef();
  BVName2FileSpec(source, (folder + "in.pdf").c_str());
  BVName2FileSpec(destination, (folder + "spots.txt").c_str());
  EXPECT_EQ(BVConvertFile(conversion, source, destination, nullptr, nullptr, nullptr), 0);
  EXPECT_NE(Text("spots.txt").find("\nGold "), std::string::npos) << Text("spots.txt");
  // Hosts clean up before they ask what went wrong.
  EXPECT_EQ(BVFileConversionLoadConfig(conversion, "Nothing of this name"), 9);
  BVFreeFileConversionRef(nullptr);
  BVFreeColorSpaceRef(nullptr);
  char text[1000];
  EXPECT_EQ(BVTintoraGetInfo("LastErrorString", text, sizeof text), 0);
  EXPECT_NE(std::strstr(text, "Nothing of this name"), nullptr) << text;
  for (BVFileSpecRef file : {source, destination}) BVFreeFileSpecRef(file);
  BVFreeFileConversionRef(conversion);
}

}  // namespace
