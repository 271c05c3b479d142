/*
 * Checks which blocks the cache hands out again, and that threads sharing it never hold the same
 * block at once. The first test sends two blocks through a single slot, so there is no chance in
 * which one is replaced.
 */
#include "base/core/MemoryCache.h"

#include <atomic>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

namespace {

TEST(MemoryCache, GivesBackWhatFits) {
  BVMemoryCache<i32> cache(1);
  EXPECT_EQ(cache.Get(0), nullptr);
  i32* block = cache.Get(100);
  cache.Put(block, 100);
  u64 size = 99;
  i32* fresh = cache.Get(50, &size);
  EXPECT_EQ(size, 50u) << "100 is above the bound";
  size = 100;
  // The bound is inclusive: a block of 100 fits a limit of 100.
  EXPECT_EQ(cache.Get(50, &size), block);
  EXPECT_EQ(size, 100u);
  cache.Put(block, 100);
  cache.Put(fresh, 50);  // drives the other one out
  EXPECT_EQ(cache.Get(50), fresh);
  cache.SetSlotCount(0);
  cache.Put(fresh, 50);  // is freed
}

TEST(MemoryCache, NeverHandsABlockToTwoThreads) {
  BVMemoryCache<u32> cache(10);
  std::vector<std::thread> threads;
  std::atomic<i32> wrong = 0;
  for (u32 t = 0; t < 8; ++t) {
    threads.emplace_back([&cache, &wrong, t] {
      for (i32 i = 0; i < 20000; ++i) {
        u64 size = 40;
        u32* block = cache.Get(20, &size);
        for (u32 k = 0; k < 20; ++k) block[k] = t;
        // Had another thread been given this block too, its number could show up here.
        for (u32 k = 0; k < 20; ++k) wrong += block[k] != t;
        cache.Put(block, size);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

}  // namespace
