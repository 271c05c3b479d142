#include <fstream>
#include <regex>

#include "base/core/Atomic.h"
#include "base/platform/Platform_test.h"
#include "profiler/quality/ICCProfileTest.h"
#include "TintoraProfiler.h"

namespace {

using ProfileChecks = TestFolder;

TEST_F(ProfileChecks, ReportProblemsOrNone) {
  const BVFileSpecRef file = BVName2FileSpec(BVNewFileSpecRef(),
                                             "/usr/share/color/icc/ghostscript/srgb.icc"),
                      report = BVName2FileSpec(BVNewFileSpecRef(), (folder + "report.txt").c_str());
  const BVICCProfileRef profile = BVNewICCProfileRef();
  ASSERT_EQ(BVReadProfile(profile, file), 0);
  uint32_t repaired = 7;
  EXPECT_EQ(BVCheckProfile(profile, "Test = Standart", &repaired, report), 0);
  EXPECT_EQ(repaired, 7u);  // nothing ran
  EXPECT_FALSE(Exists("report.txt"));
  EXPECT_EQ(BVCheckProfile(profile, nullptr, &repaired, report), 0);
  EXPECT_EQ(repaired, 0u);
  EXPECT_EQ(Text("report.txt"), "No problems found.\n");
  EXPECT_EQ(BVCheckProfile(profile, "Test=Standard\nFix=true\nRendering=0", nullptr, report), 0);
  EXPECT_EQ(BVCheckProfile(profile, "Test = \"Precision (PCS-to-DCS)\"", nullptr, report), 0);
  EXPECT_EQ(Text("report.txt"),
            "Precision (PCS-to-DCS) absolute colorimetric: No measurement data found.\n");
  EXPECT_EQ(BVCheckProfile(nullptr, nullptr, nullptr, nullptr), 3);
  BVFreeICCProfileRef(profile);
  BVFreeFileSpecRef(report);
  BVFreeFileSpecRef(file);
}

TEST_F(ProfileChecks, DamagedTablesOfAPressAreTold) {
  std::ifstream file("/usr/share/color/icc/ghostscript/default_cmyk.icc", std::ios::binary);
  std::string bytes{std::istreambuf_iterator<char>(file), {}};
  const BVFileSpecRef report = BVName2FileSpec(BVNewFileSpecRef(), (folder + "report.txt").c_str());
  const BVICCProfileRef profile = BVNewICCProfileRef();
  const auto check = [&](const char* options) {
    EXPECT_EQ(BVReadProfileFromMemory(profile, bytes.data(), static_cast<u32>(bytes.size())), 0);
    EXPECT_EQ(BVCheckProfile(profile, options, nullptr, report), 0);
    return Text("report.txt");
  };
  EXPECT_EQ(check(nullptr), "No problems found.\n");
  const size_t entry = bytes.find("B2A1", 128);
  const auto read = [&](size_t at) { return ReadU32(reinterpret_cast<u8*>(bytes.data()) + at); };
  const size_t begin = read(entry + 4), size = read(entry + 8);
  for (size_t i = begin + size / 3; i < begin + size * 2 / 3; i += 50) bytes[i] ^= 0x7F;
  for (const char* options : {"", "Test = Standard", "Fix = false"}) {
    EXPECT_NE(check(options).find("Integrity (DCS)"), std::string::npos) << options;
  }
  BVFreeICCProfileRef(profile);
  BVFreeFileSpecRef(report);
}

// Nobody can guess them.
TEST(ProfileTests, StandInTheDocumentation) {
  std::ifstream file(TINTORA_SOURCE_DIR "/docs/profiler.md");
  const std::string text{std::istreambuf_iterator<char>(file), {}};
  for (i32 test = 0; test < BVICCProfileTest::GetTestCount(); ++test) {
    const std::string name = BVICCProfileTest::GetTestDisplayName(test).CStr();
    EXPECT_TRUE(std::regex_search(
        text, std::regex("\\| (.*, )?" + std::regex_replace(name, std::regex("[()]"), "\\$&") +
                         "(,.*)? \\|")))
        << name;
  }
}

}  // namespace
