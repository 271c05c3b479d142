#include "base/core/Debug.h"

#include <gtest/gtest.h>
#include <thread>
#include <vector>

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "base/platform/Ticks.h"

namespace {

class Log : public TestFolder {
 protected:
  ~Log() override {
    BVDebug::SetLogFile("");
    BVDebug::SetChannelStream(-1, "");
  }
  BVString Path(const char* name) const { return BVString((folder + name).c_str()); }
};

TEST_F(Log, ChannelsAreOnOrOff) {
  EXPECT_TRUE(BVDebug::IsEnabled(BVDebug::kAlwaysOn));
  BVDebug::SetChannelEnabled(BVDebug::kAlwaysOff, true);
  EXPECT_FALSE(BVDebug::IsEnabled(BVDebug::kAlwaysOff));
  EXPECT_FALSE(BVDebug::IsEnabled(-1));
  EXPECT_FALSE(BVDebug::IsEnabled(1000000));
  const i32 channel = BVDebug::AddChannel("Mine", true);
  EXPECT_GE(channel, 33);
  EXPECT_TRUE(BVDebug::IsEnabled(channel));
}

TEST_F(Log, EachLineEndsOnceAndCarriesWhatIsAsked) {
  BVDebug::SetLogFile(Path("log"));
  BVDebug::Write(BVDebug::kGeneral, "one");
  BVDebug::Write(BVDebug::kGeneral, "two\n");
  BVDebug::Write(BVDebug::kCache, "nothing");
  EXPECT_EQ(Text("log"), "one\ntwo\n");
  BVDebug::SetShowThread(true);
  BVDebug::SetShowTime(true);
  BVDebug::Write(BVDebug::kGeneral, "three");
  BVDebug::SetShowThread(false);
  BVDebug::SetShowTime(false);
  EXPECT_TRUE(BVString::MatchWildcard("one\ntwo\n[T*][20*:*:*] three\n", Text("log").c_str()));
  BVDebug::Printf(BVDebug::kGeneral, "%s", std::string(5000, 'x').c_str());
  EXPECT_TRUE(Text("log").ends_with("three\n" + std::string(4093, 'x') + "\n"));
}

TEST_F(Log, ErrorsOfOtherThreadsAreNotLost) {
  BVDebug::SetLogFile(Path("log"));
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; ++t) {
    threads.emplace_back([] {
      for (int i = 0; i < 50; ++i) BVDebug::Write(i % 2 ? BVDebug::kError : BVDebug::kGeneral, "x");
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(Text("log").size(), 2u * 8 * 50);
}

TEST_F(Log, ALongFileKeepsItsEnd) {
  Put("AppLog.txt", std::string(2500, 'a') + std::string(500, 'b'));
  BVDebug::InitLogFile("App", Path(""), 2000, "7", false);
  const std::string text = Text("AppLog.txt");
  EXPECT_EQ(text.find("---"), 1000u);
  EXPECT_EQ(text.find('b'), 500u);
  EXPECT_NE(text.find("App, build 7, "), std::string::npos);

  // Also while a program runs for months.
  for (i32 i = 0; i < 1000; ++i) BVDebug::Printf(BVDebug::kGeneral, "line %04d", i);
  EXPECT_LE(Text("AppLog.txt").size(), 4000u);
  EXPECT_TRUE(Text("AppLog.txt").ends_with("line 0998\nline 0999\n"));
}

TEST_F(Log, NestedTimingsEndFromTheInside) {
  BVDebug::SetLogFile(Path("log"));
  {
    BVTimingStack timings("Load", BVDebug::kGeneral);
    SleepTicks(2);
    timings.Push("Part", BVDebug::kGeneral);
  }
  EXPECT_TRUE(BVString::MatchWildcard("Part: * ms\nLoad: * ms\n", Text("log").c_str()));
  BVTimingStack empty;
  EXPECT_ERROR(BVError::IndexError, empty.Pop());
}

}  // namespace
