#include "base/platform/Parallel.h"

#include <atomic>
#include <set>
#include <stdexcept>
#include <thread>
#include <vector>

#include "base/core/AskHost.h"
#include "base/core/Error_test.h"
#include "base/core/Progress.h"
#include "base/platform/SideThread.h"
#include "base/platform/Ticks.h"

namespace {

class Parallel : public testing::TestWithParam<i32> {
 protected:
  void SetUp() override { SetWorkerLimit(GetParam()); }
  void TearDown() override { SetWorkerLimit(0); }
};
INSTANTIATE_TEST_SUITE_P(Workers, Parallel, testing::Values(1, 2, 8));

TEST_P(Parallel, DoesEachItemOnce) {
  for (const i64 count : {0, 1, 7, 1000}) {
    for (const i64 piece : {1, 3, 5000}) {
      std::vector<std::atomic<i32>> done(static_cast<u64>(count));
      std::atomic<i32> overlaps = 0;
      std::atomic<bool> busy[8] = {};
      ParallelFor(count, piece, [&](i64 first, i64 end, i32 worker) {
        if (busy[worker].exchange(true)) ++overlaps;
        EXPECT_EQ(GetWorkerCount(), 1);
        for (i64 i = first; i < end; ++i) ++done[static_cast<u64>(i)];
        busy[worker] = false;
      });
      for (const auto& times : done) ASSERT_EQ(times, 1);
      EXPECT_EQ(overlaps, 0);
    }
  }
}

TEST_P(Parallel, RaisesTheErrorOfTheLowestItem) {
  for (i32 run = 0; run < 50; ++run) {
    std::atomic<i64> last = 0;
    EXPECT_ERROR(100 + 37, ParallelFor(100000, 1, [&](i64 first, i64, i32) {
                   last = std::max<i64>(last, first);
                   if (first % 10 == 7 && first > 30) {
                     BVRaise(static_cast<i32>(100 + first), "test", 0, nullptr,
                             BVError::kNotLogged);
                   }
                 }));
    EXPECT_LT(last, 99999);
  }
}

TEST_P(Parallel, ReportsAndIsCancelledOnTheCallingThread) {
  const auto self = std::this_thread::get_id();
  std::atomic<i64> reported = 0;
  // The others wait for the calling thread, which a busy machine may forget for long.
  const auto sleep = [&](i64, i64, i32 worker) {
    do SleepTicks(1);
    while (worker > 0 && reported == 0);
  };
  ParallelFor(100, 1, GetWorkerCount(), sleep, [&](i64 done) {
    EXPECT_EQ(std::this_thread::get_id(), self);
    EXPECT_GE(done, reported);
    reported = done;
  });
  EXPECT_GT(reported, 0);

  std::atomic<i32> begun = 0;
  const auto count = [&](i64, i64, i32) {
    ++begun;
    SleepTicks(1);
  };
  EXPECT_ERROR(BVError::Cancel, ParallelFor(100000, 1, GetWorkerCount(), count, [&](i64 done) {
                 if (done > 20) BVRaise(BVError::Cancel, "test", 0);
               }));
  EXPECT_LT(begun, 100000);
}

// Work that asks the host itself ends in its middle on all threads, also where it passes over
// errors, and the host is asked on the thread that called.
TEST_P(Parallel, TheHostEndsTheWorkInItsMiddle) {
  struct Host : BVProgress {
    void SetProgress(double) override {
      if (std::this_thread::get_id() != self) isElsewhere = true;
      if (++calls > 2) BVRaise(99, "test", 0);
    }
    const std::thread::id self = std::this_thread::get_id();
    std::atomic<bool> isElsewhere = false;
    i32 calls = 0;
  } host;
  const auto work = [] {
    for (;;) {  // until the host ends it
      SleepTicks(1);
      AskHost();
    }
  };
  const BVHostScope scope(&host);
  // A loop may stand behind a lock that the host needs: by itself it asks nobody.
  ParallelFor(8, 1, [](i64, i64, i32) { SleepTicks(150); });
  EXPECT_EQ(host.calls, 0);
  EXPECT_ERROR(99, ParallelFor(8, 1, [&](i64, i64, i32) { work(); }));
  EXPECT_ERROR(99, ParallelFor(8, 1, [&](i64, i64, i32) {
                 try {
                   work();
                 } catch (const BVError&) {
                 }
               }));
  BVSideThread side;
  EXPECT_ERROR(99, {
    side.Start(work);
    side.Wait();
  });
  EXPECT_FALSE(host.isElsewhere);
}

TEST(ParallelWorkers, ThreadsTakeWhatIsLeftOfTheCores) {
  SetWorkerLimit(4);
  std::atomic<i32> most = 0;
  std::atomic<i32> running = 0;
  const auto loop = [&] {
    ParallelFor(200, 1, [&](i64, i64, i32) {
      i32 now = ++running;
      for (i32 old = most; now > old && !most.compare_exchange_weak(old, now);) {
      }
      do SleepTicks(1);
      while (most < 4);  // until the first loop has all of its threads
      --running;
    });
  };
  std::thread first(loop);
  while (most < 4) SleepTicks(1);
  std::thread second(loop);
  first.join();
  second.join();
  SetWorkerLimit(0);
  EXPECT_GE(most, 4);
  EXPECT_LE(most, 5);
}

}  // namespace
