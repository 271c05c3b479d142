/*
 * Checks when a default is remembered, what a reset restores, and that threads can share the
 * options. These belong to the whole process, so each test begins with a Reset to be independent
 * of the others.
 */
#include "base/settings/GlobalSettings.h"

#include <gtest/gtest.h>
#include <thread>
#include <vector>

namespace {

TEST(GlobalSettings, KeepADefaultOnlyWhenAsked) {
  BVGlobalSettings::Reset();
  EXPECT_EQ(BVGlobalSettings::GetInt("Test/Number", 5), 5);
  EXPECT_EQ(BVGlobalSettings::GetInt("Test/Number", 6, true), 6);
  // The 5 was only returned, but the 6 was stored, so the default 7 no longer counts.
  EXPECT_EQ(BVGlobalSettings::GetInt("Test/Number", 7), 6);
  BVGlobalSettings::SetDouble("Test/Real", 0.5);
  BVGlobalSettings::SetString("Test/Text", "true");
  EXPECT_EQ(BVGlobalSettings::GetString("Test/Real"), "0.5");
  EXPECT_TRUE(BVGlobalSettings::GetBool("Test/Text"));
  BVGlobalSettings::Reset();
  EXPECT_EQ(BVGlobalSettings::GetDouble("Test/Real", 2), 2);
  // Reset brings back the starting values instead of leaving the store empty.
  EXPECT_EQ(BVGlobalSettings::GetDouble("gInvColorDefaultRho", -1), 0.7);
}

TEST(GlobalSettings, ThreadsShareThem) {
  BVGlobalSettings::Reset();
  std::vector<std::thread> threads;
  for (i32 t = 0; t < 8; ++t) {
    threads.emplace_back([t] {
      for (i32 i = 0; i < 2000; ++i) {
        const BVString key = "Test/" + BVString().FromInt(i % 50);
        BVGlobalSettings::SetInt(key, t);
        const i32 value = BVGlobalSettings::GetInt(key, -1);
        // Another thread may have overwritten the key, but only with 0 to 7; a -1 would mean that
        // it was lost.
        EXPECT_TRUE(value >= 0 && value < 8);
        BVGlobalSettings::GetString("Test/Shared", "same", true);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(BVGlobalSettings::GetString("Test/Shared"), "same");
  BVGlobalSettings::Reset();
}

}  // namespace
