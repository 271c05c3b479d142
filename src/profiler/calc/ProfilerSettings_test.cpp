// What jobs come to as options, and what they read back.
#include "profiler/calc/ProfilerSettings.h"

#include <vector>

#include "base/core/Error_test.h"
#include "link/Profiles_test.h"
#include "profiler/calc/Profiler.h"

namespace {

const char* const kLink = "DeviceLinkProfileSettings";
const char* const kInk = "SaveInkProfileSettings";

// Serves both ways: as an entry of the job's text that goes in, and as an option that must come
// out.
struct Expected {
  const char *key, *value;
};
struct Case {
  const char* name;
  const char* job;
  const BVFileSpec &source, &destination;
  std::vector<Expected> preset;
  // Only the options listed are compared, and as exact text: "0.5" and "0.500000" are different
  // results, and the blanks that pad ink values count too.
  std::vector<Expected> options;
};

TEST(ProfilerSettings, JobsBecomeOptions) {
  if (!HasProfiles()) GTEST_SKIP();
  // Several rows can be checked by hand. With a total of 300 and black at 95, the other inks share
  // 205 as 69, 69 and 67; with 330 and black at 100 they share 230 as 77, 77 and 76. A first dot
  // of 3 becomes 0.03, or 1 - 0.03 = 0.97 towards the screen profile. "ChannelsActive" 11 is 1 + 2
  // + 8, hence channels 0, 1 and 3. Of the protected colours only row a yields lines, with 101.5,
  // -3 and 50.9 turned into 100, 0 and 50; b has its flag at 0 and c has three numbers.
  const Case kCases[] = {
      {"defaults",
       kLink,
       kPressFile,
       kPressFile,
       {},
       {{"ProfileType", "DeviceLink"},
        {"ProfileSize", "2"},
        {"DLType", "6"},
        {"BlackGeneration", "Profile"},
        {"InkMax", "100 100 100 100 Profile"},
        {"InkTotal", "400"},
        {"PerceptualCompression2", ""},
        {kLink, ""}}},
      {"correction of colours",
       kLink,
       kPressFile,
       kPressFile,
       {{"ColorCorrection", "20"}},
       {{"ChromaCompression", "20"}, {"LightnessCorrection", "-20"}}},
      {"inks replaced",
       kLink,
       kPressFile,
       kPressFile,
       {{"DLType", "7"}, {"DLReplaceCMY", "100"}, {"BlackStart", "20"}},
       {{"DLType", "13"}, {"CompensateTAC", "0"}, {"DLAddBlack", "100.000000"}}},
      {"most black",
       kLink,
       kPressFile,
       kPressFile,
       {{"DLType", "6"}, {"BlackGeneration", "MaxK"}},
       {{"DLType", "2"}}},
      {"black added",
       kLink,
       kPressFile,
       kPressFile,
       {{"DLType", "7"}, {"DLReplaceCMY", "0"}, {"DLAddBlack", "0.1"}},
       {{"DLType", "14"}, {"CompensateTAC", "1"}, {"BlackGeneration", "-3"}}},
      {"shared ink",
       kLink,
       kPressFile,
       kPressFile,
       {{"DLType", "1"}, {"InkMax", "95 95 95 95 Auto"}, {"BlackTAC", "300"}, {"InkTotal", "300"}},
       {{"InkMax", " 69  69  67  95 Auto"}, {"InkTotal", "300"}}},
      {"no limit of each ink",
       kLink,
       kPressFile,
       kPressFile,
       {{"DLType", "1"}, {"InkMax", ""}, {"InkTotal", "330"}},
       {{"InkMax", " 77  77  76 100 Auto"}, {"InkTotal", "330"}}},
      {"first dot",
       kLink,
       kPressFile,
       kPressFile,
       {{"FirstPrintingDot", "3"}, {"FirstPrintingDotMode", "1"}},
       {{"ClipOutValuesMode", "17"}, {"ClipMinOutValues", "0.030000"}}},
      {"first dot of RGB",
       kLink,
       kPressFile,
       kScreenFile,
       {{"FirstPrintingDot", "3"}, {"FirstPrintingDotMode", "1"}},
       {{"ClipOutValuesMode", "33"}, {"ClipMaxOutValues", "0.970000"}}},
      {"first dot with a sign",
       kLink,
       kPressFile,
       kPressFile,
       {{"FirstPrintingDot", "-5"}, {"FirstPrintingDotMode", "-1"}},
       {{"FirstPrintingDot", "5"}, {"ClipInValuesMode", "16"}, {"ClipMinInValues", "-0.050000"}}},
      {"automatic bypass",
       kLink,
       kPressFile,
       kPressFile,
       {{"DLBypassBlack", "-1"}, {"ChannelsActive", "11"}, {"DLExceptions", "805322752"}},
       {{"DLBypassBlack", "Auto"},
        {"ChannelsActive", "0 1 3"},
        {"DLOptimizeExceptions", "805830656"},
        {"DLExceptions", "805306368"}}},
      {"save by strength",
       kInk,
       kPressFile,
       kPressFile,
       {},
       {{"DLType", "13"},
        {"BlackGeneration", "-1"},
        {"DLOptimizeInkRange", "0.5"},
        {"DLExceptions", "8377"},
        {"DLExceptionRange", "20"}}},
      {"save, old form",
       kInk,
       kPressFile,
       kPressFile,
       {{"InkSaveMode", "2"}},
       {{"DLReplaceCMY", "100.000000"},
        {"DLOptimizeInkRange", "0.500000"},
        {"DLOptimizeInkRangeBorder", "0"},
        {"DLExceptions", "12537"}}},
      {"save most",
       kInk,
       kPressFile,
       kPressFile,
       {{"InkSaveMode", "3"}, {"InkSaveOptions", "1"}},
       {{"DLOptimizeInkRangeBorder", "1.000000"}, {"DLOptimizeExceptions", "545600"}}},
      {"save within a low total",
       kInk,
       kPressFile,
       kPressFile,
       {{"InkSaveOptions", "4"}, {"InkTotal", "180 Lock"}},
       {{"InkMax", " 32  24  24 100 Lock"}, {"InkTotal", "200"}, {"InkSaveTAC", "180 Lock"}}},
      {"protected colours",
       kInk,
       kPressFile,
       kPressFile,
       {{"CustomExceptionState", "1"},
        {"CustomExceptionList", "a\t101.5 -3 50.9 0\t1\nb\t1 2 3 4\t0\nc\t1 2 3\t1"}},
       {{"DLExceptionList", "Spot CMYK 100 0 50 0 Border 10\nSpot CMYK 100 0 50 0 Border Auto\n"},
        {"DLExceptionRange", "40"}}},
  };
  for (const Case& test : kCases) {
    // A new profiler for each row, so that options left by one job can't satisfy the next.
    BVTNRProfiler profiler;
    // Both profiles have to be named before the job is set, since setting it applies it at once
    // and a link job raises an error without them.
    profiler.SetOption("SrcProfile", test.source.GetPath());
    profiler.SetOption("DstProfile", test.destination.GetPath());
    BVDataBase preset;
    for (const auto& [key, value] : test.preset) preset.SetString(key, value);
    EXPECT_EQ(profiler.SetOption(test.job, preset.ToText()), 0);
    for (const auto& [key, value] : test.options) {
      // An unset option reads as empty text, so an expected "" means that the job left nothing
      // there. The row of defaults uses this to show that the job's own text is not kept under its
      // key.
      EXPECT_STREQ(profiler.GetOption(key).CStr(), value) << test.name << ": " << key;
    }
  }
}

// Error 3 stands for a profile option without a file name, error 1 for a key whose front part
// names no known kind of job. The last key has the words in the wrong order, so removing the
// suffix doesn't leave "DeviceLink".
TEST(ProfilerSettings, JobsNeedTheirProfiles) {
  BVTNRProfiler profiler;
  EXPECT_ERROR(3, profiler.SetOption(kLink, ""));
  EXPECT_ERROR(3, profiler.SetOption(kInk, ""));
  EXPECT_ERROR(1, profiler.SetOption("OutputProfileSettings", ""));
  EXPECT_ERROR(1, profiler.SetOption("ProfileSettingsDeviceLink", ""));
  // The errors are raised before ApplyToProfiler is reached, so a failed job leaves not even the
  // profile type behind.
  EXPECT_EQ(profiler.GetOption("ProfileType"), "");
}

}  // namespace
