#include "base/core/JobMemory.h"

#include <functional>
#include <gtest/gtest.h>
#include <memory>
#include <new>
#include <vector>

#include "base/core/AskHost.h"
#include "base/core/Error_test.h"
#include "base/core/Progress.h"
#include "base/io/Stream.h"
#include "base/platform/SideThread.h"

namespace {

constexpr i64 kMegabyte = 1 << 20;

std::function<void()> Hold(i32 megabytes) {
  return [megabytes] {
    std::vector<std::vector<u8>> held;
    for (i32 i = 0; i < megabytes; ++i) held.emplace_back(kMegabyte);
    AskHost();
  };
}

TEST(JobMemory, WhoeverHoldsTooMuchIsToldSoUntilTheJobEnds) {
  {
    const BVJobMemory::Scope job(std::make_shared<BVJobMemory>(16 * kMegabyte));
    for (i32 i = 0; i < 10; ++i) EXPECT_NO_THROW(Hold(12)());  // one after the other
    EXPECT_ERROR(BVError::MemFullErr, Hold(20)());
    EXPECT_ERROR(BVError::MemFullErr, AskHost());
    const BVJobMemory::Scope others(nullptr);
    EXPECT_NO_THROW(Hold(20)());
  }
  EXPECT_NO_THROW(Hold(20)());
}

TEST(JobMemory, JobsGoOnThatCanDoWithoutWhatTookTooMuch) {
  const BVJobMemory::Scope job(std::make_shared<BVJobMemory>(16 * kMegabyte));
  EXPECT_ERROR(BVError::MemFullErr, Hold(20)());
  EXPECT_TRUE(BVJobMemory::Recover());
  EXPECT_NO_THROW(AskHost());
  const std::vector<u8> kept(20 * kMegabyte);
  EXPECT_FALSE(BVJobMemory::Recover());
  EXPECT_ERROR(BVError::MemFullErr, AskHost());
}

// What each way of taking memory gives back is what it took, or long jobs would seem to grow.
TEST(JobMemory, AllThatIsGivenBackCounts) {
  struct Part {
    virtual ~Part() = default;
  };
  struct Whole : Part {
    u8 bytes[1000];
  };
  static constexpr char kText[] =
      "longer than what a string has room for in itself, or so it was once";
  const std::function<void()> ways[] = {
      [] { const std::unique_ptr<Part> object = std::make_unique<Whole>(); },
      [] { const std::unique_ptr<u8[]> plain(new u8[1000]); },
      [] { const std::unique_ptr<std::vector<u8>[]> others(new std::vector<u8>[40]); },
      [] { const std::string text = std::string(kText) + "."; },
      [] { const BVString text = BVString(kText) + "."; },
      [] { const BVError error(BVError::ArgErr, kText, "", 0); },
      [] {
        BVBuffer grown;
        for (i32 i = 0; i < 100; ++i) grown.Write("0123456789", 10);
      },
      [] {
        BVArray<i32> grown;
        for (i32 i = 0; i < 250; ++i) grown.Add(i);
      },
  };
  for (const std::function<void()>& way : ways) {
    const auto account = std::make_shared<BVJobMemory>(64 * kMegabyte);
    const BVJobMemory::Scope job(account);
    for (i32 i = 0; i < 20'000; ++i) way();
    const BVJobMemory::Scope end(nullptr);
    EXPECT_NEAR(account->GetHeld(), 0, 10'000) << "way " << &way - ways;
  }
}

TEST(JobMemory, WorkThatNeverAsksGetsNoMore) {
  const BVJobMemory::Scope job(std::make_shared<BVJobMemory>(16 * kMegabyte));
  std::vector<std::unique_ptr<u8[]>> held;
  EXPECT_THROW(while (held.size() < 1000) held.emplace_back(new u8[kMegabyte]), std::bad_alloc);
  EXPECT_LT(held.size(), 100u);
  EXPECT_NO_THROW(std::vector<u8>(10 * kMegabyte));  // for what ends the job
}

TEST(JobMemory, ThreadsCountForTheJobThatStartedThem) {
  const BVJobMemory::Scope job(std::make_shared<BVJobMemory>(16 * kMegabyte));
  BVSideThread thread;
  thread.Start(Hold(20));
  EXPECT_ERROR(BVError::MemFullErr, thread.Wait());
}

}  // namespace
