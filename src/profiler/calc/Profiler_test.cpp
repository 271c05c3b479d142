#include "profiler/calc/Profiler.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"

namespace {

TEST(Profiler, OptionsAreCheckedAndStored) {
  const struct {
    const char *key, *value;
    i32 code;
    const char* storedKey = nullptr;
    const char* storedValue = nullptr;
  } kCases[] = {
      {"InkTotal", "300", 0},
      {"LinearizationTVIChannel7", "x", 0},
      {"inktotal", "300", 3},
      {"ProfileType", "Printer", 0},
      {"ProfileType", "printer", 3},
      {"ProfileType", "Adaption", 0, "ProfileType", "Adaptation"},
      {"Adaption", "1", 3, "Adaptation", "1"},
      {"AdaptionType", "CAT02", 0, "AdaptationType", "CAT02"},
      {"DLOptimizationMode", "2", 0, "OOGMethod", "2"},
      {"DLSaveInk", "1", 0, "DLReplaceCMY", "1"},
      {"BlackGeneration", "GCR", 0},
      {"BlackGeneration", "-2,5", 0},
      {"BlackGeneration", "RefProfile", 0},
      {"BlackGeneration", "0", 3},
      {"BlackGeneration", "gcr", 3},
      {"ChannelInfo12", "Orange", 0},
      {"DstChannelInfo0", "Orange", 0},
      {"SmoothAmount", "5", 3},
  };
  for (const auto& c : kCases) {
    BVTNRProfiler profiler;
    EXPECT_EQ(profiler.SetOption(c.key, c.value), c.code) << c.key;
    const char* key = c.storedKey ? c.storedKey : c.key;
    EXPECT_STREQ(profiler.GetOption(key).CStr(), c.storedValue ? c.storedValue : c.value);
  }
}

TEST(Profiler, Defaults) {
  BVTNRProfiler profiler;
  EXPECT_STREQ(profiler.GetOption("InkTotal", "400").CStr(), "400");
  EXPECT_STREQ(profiler.GetOption("InkTotal").CStr(), "");
  EXPECT_STREQ(profiler.GetOption("InkTotal", "300", true).CStr(), "300");
  EXPECT_STREQ(profiler.GetOption("InkTotal", "400").CStr(), "300");
  profiler.SetOption("InkTotal", "");
  EXPECT_STREQ(profiler.GetOption("InkTotal", "400").CStr(), "400");
  // An old name reads what its new one holds.
  profiler.SetOption("OptimizationMode", "2");
  EXPECT_STREQ(profiler.GetOption("OptimizationMode").CStr(), "2");
  EXPECT_STREQ(profiler.GetOption("OOGMethod").CStr(), "2");
  EXPECT_STREQ(profiler.GetOption("DLSaveInk").CStr(), "");
}

TEST(Profiler, HoldsProfiles) {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  BVTNRProfiler profiler;
  EXPECT_EQ(profiler.SetOptionProfile("TargetProfile", profile.Get()), 3);
  EXPECT_EQ(profiler.SetOptionProfile("SrcProfile", profile.Get()), 0);
  EXPECT_EQ(profiler.SetOptionProfile("SrcProfile", profile.Get()), 0);
  EXPECT_STREQ(profiler.GetOption("SrcProfile").CStr(), "BVICCProfileRef");
}

TEST(Profiler, UnknownTypes) {
  BVTNRProfiler profiler;
  profiler.SetOption("ProfileType", "Nothing");
  EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile());
  // What is not built yet says so.
  profiler.SetOption("ProfileType", "editPROFILE");
  EXPECT_ERROR(BVError::UndefProc, profiler.CalcProfile());
}

}  // namespace
