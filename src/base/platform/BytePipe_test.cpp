/*
 * Sends blocks through a BVBytePipe and checks their order, their borders and where errors come
 * out. The results are read after Finish, when the thread no longer writes to them.
 */
#include "base/platform/BytePipe.h"

#include <gtest/gtest.h>
#include <stdexcept>
#include <string>

#include "base/platform/Parallel.h"

namespace {

TEST(BytePipeThread, KeepsBlocksAndTheirOrder) {
  for (const i32 cores : {1, 4}) {
    SetWorkerLimit(cores);
    for (const i32 count : {0, 3, 3000}) {
      std::string expected, used;
      BVBytePipe pipe([&](const u8* data, u64 size) {
        used += std::string(reinterpret_cast<const char*>(data), size) + '|';
      });
      for (i32 i = 0; i < count; ++i) {
        // Lengths run from 0 to 499, and the bar behind each block shows its border. 3000 blocks
        // make 748500 bytes, enough for several portions; 3 blocks are left to Finish.
        const std::string block(static_cast<size_t>(i % 500), static_cast<char>('a' + i % 26));
        pipe.Put(reinterpret_cast<const u8*>(block.data()), block.size());
        expected += block + '|';
      }
      pipe.Finish();
      EXPECT_TRUE(used == expected) << cores << " cores, " << count << " blocks";
    }
  }
  SetWorkerLimit(0);
}

TEST(BytePipeThread, RaisesTheErrorOnTheCallingThread) {
  SetWorkerLimit(4);
  const std::string block(50000, 'x');
  const auto run = [&](i32 count, i32 failing) {
    i32 used = 0;
    BVBytePipe pipe([&](const u8*, u64) {
      if (used++ == failing) throw std::runtime_error("full");
    });
    for (i32 i = 0; i < count; ++i) pipe.Put(reinterpret_cast<const u8*>(block.data()), 50000);
    pipe.Finish();
  };
  // Two blocks fill a portion, so number 99 fails in the fiftieth, the last one handed over.
  for (const i32 failing : {0, 5, 99}) EXPECT_THROW(run(100, failing), std::runtime_error);
  // One block stays below the portion size, so it fails within Finish on the calling thread.
  EXPECT_THROW(run(1, 0), std::runtime_error);
  EXPECT_NO_THROW(run(100, 100));
  SetWorkerLimit(0);
}

}  // namespace
