#include <fstream>
#include <regex>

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
