#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "icc/profile/ProfileListMgr.h"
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

 private:
  const TestVariable data_, shared_;
};

TEST_F(FileConversions, ConfigurationsOutliveTheProcess) {
  EXPECT_EQ(SetUp("Press", {"DstProfile", "x"}), 9);  // no type
  EXPECT_EQ(List("Configurations"), "");
  EXPECT_EQ(SetUp("Press", {"Type", "0", "DocumentColorSpaceProfile", "sRGB Profile.icc"}), 0);
  EXPECT_EQ(SetUp("PRESS", {"Type", "0", "DocumentColorSpaceProfile", "sRGB Profile.icc"}), 0);
  EXPECT_EQ(List("Configurations"), "PRESS;");

  BVFileConversionRef conversion = BVNewFileConversionRef();
  EXPECT_EQ(BVFileConversionLoadConfig(conversion, "Press"), 9);
  EXPECT_EQ(BVFileConversionLoadConfig(conversion, "PRESS"), 0);
  EXPECT_EQ(Get(conversion, "DocumentColorSpace"), folder + "resources/Profiles/sRGB Profile.icc");
  EXPECT_EQ(Get(conversion, "Version", 1), "6");
  EXPECT_EQ(Get(conversion, "Version", 2), "5");
  EXPECT_EQ(BVFileConversionSetOption(conversion, "Name", "Second"), 0);
  EXPECT_EQ(BVFileConversionSaveConfig(conversion), 0);
  BVFreeFileConversionRef(conversion);
  EXPECT_EQ(BVDeInitFileConversion(), 0);
  EXPECT_EQ(BVNewFileConversionRef(), nullptr);
  EXPECT_EQ(List("Configurations"), "81");

  Start();
  EXPECT_EQ(List("Configurations"), "Second;");
  EXPECT_EQ(BVInitFileConversion("elsewhere", nullptr), 0);
  EXPECT_EQ(List("Configurations"), "Second;");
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

}  // namespace
