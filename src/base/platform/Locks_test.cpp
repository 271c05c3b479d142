/*
 * Checks the tick arithmetic and the guards against real threads and real time. The timed
 * expectations allow one tick less than was asked for: 19 after a sleep of 20, and 29 after a wait
 * of 30. The spin tests read the plain counter to see how many guards are counted in it, while the
 * mutex test has to ask a second thread, since the holder itself would get in again.
 */
#include "base/platform/Locks.h"

#include <chrono>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

#include "base/platform/Ticks.h"

namespace {

TEST(Ticks, SinceCopesWithANewStartOfTheCount) {
  EXPECT_EQ(GetTicksSince(50, 100), 50u);
  EXPECT_EQ(GetTicksSince(100, 50), 50u);
  EXPECT_EQ(GetTicksSince(100, 60), 0u);
  const u32 start = GetTicks();
  SleepTicks(20);
  EXPECT_GE(GetTicksSince(start), 19u);
}

// All threads must get in, also when there are more of them than processors.
TEST(SpinLock, ManyThreadsAllGetIn) {
  constexpr int kThreads = 16, kTurns = 200000;
  // Both are plain variables. An update lost because two threads were inside together would leave
  // guarded below 16 * 200000 = 3200000.
  i32 counter = 0;
  i64 guarded = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t) {
    threads.emplace_back([&] {
      for (int i = 0; i < kTurns; ++i) {
        BVSpinLock lock(&counter);
        ++guarded;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(guarded, i64{kThreads} * kTurns);
  EXPECT_EQ(counter, 0);
}

TEST(SpinLock, GivesUpWhenAskedTo) {
  i32 counter = 0;
  u8 abort = 1;
  {
    BVSpinLock holder(&counter);
    EXPECT_TRUE(holder.IsHeld());
    EXPECT_EQ(counter, 1);
    {
      // The flag is set beforehand, so this guard gives up, yet it stays counted beside the holder
      // until its scope ends.
      BVSpinLock aborted(&counter, 100, 0, &abort);
      EXPECT_FALSE(aborted.IsHeld());
      EXPECT_EQ(counter, 2);
    }
    const BVSpinLock late(&counter, 1, 20);
    EXPECT_FALSE(late.IsHeld());
  }
  EXPECT_EQ(counter, 0);
}

TEST(MutexLock, GivesBackWhatItHolds) {
  BVWaitObject* mutex = BVThreads::NewMutex();
  // Asks from a new thread, because the mutex would let its holder in again. What the thread gets
  // it gives back, so asking changes nothing.
  const auto isFree = [mutex] {
    bool free = false;
    std::thread([&] {
      free = BVThreads::WaitForObject(mutex, 0);
      if (free) BVThreads::ReleaseSemaphore(mutex);
    }).join();
    return free;
  };
  {
    BVMutexLock outer(mutex);
    {
      // With the extra Lock the mutex is now locked three times; the destructor of inner gives
      // back two and leaves the one of outer.
      BVMutexLock inner(mutex);
      inner.Lock();
      EXPECT_FALSE(isFree());
    }
    EXPECT_FALSE(isFree()) << "the outer guard still holds it";
    outer.Unlock();
    EXPECT_TRUE(isFree());
    // Nothing is left to give back here. The surplus call must not be counted, or the next Lock
    // would not be undone by the destructor.
    outer.Unlock();
    outer.Lock();
    EXPECT_FALSE(isFree());
  }
  EXPECT_TRUE(isFree());
  BVThreads::CloseHandle(mutex);
  BVMutexLock none(nullptr);
}

TEST(Semaphore, CountsAndTimesOut) {
  BVWaitObject* semaphore = BVThreads::NewSemaphore(2);
  EXPECT_TRUE(BVThreads::WaitForObject(semaphore, 0));
  EXPECT_TRUE(BVThreads::WaitForObject(semaphore, kWaitForever));
  const u32 start = GetTicks();
  EXPECT_FALSE(BVThreads::WaitForObject(semaphore, 30));
  EXPECT_GE(GetTicksSince(start), 29u);
  std::thread releaser([semaphore] {
    SleepTicks(10);
    BVThreads::ReleaseSemaphore(semaphore);
  });
  EXPECT_TRUE(BVThreads::WaitForObject(semaphore, kWaitForever));
  releaser.join();
  BVThreads::CloseHandle(semaphore);
}

}  // namespace
