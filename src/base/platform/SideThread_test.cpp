#include "base/platform/SideThread.h"

#include <gtest/gtest.h>
#include <stdexcept>
#include <string>

#include "base/platform/Parallel.h"
#include "base/platform/Ticks.h"

namespace {

TEST(SideThread, WorkIsDoneInItsOrderAndTellsItsErrorOnce) {
  for (const i32 cores : {1, 4}) {
    SetWorkerLimit(cores);
    std::string done;
    {
      BVSideThread side;
      EXPECT_NO_THROW(side.Wait());
      side.Start([&] {
        SleepTicks(1);
        done += 'a';
      });
      side.Start([&] {
        done += 'b';
        throw std::runtime_error("full");
      });
      EXPECT_THROW(side.Start([&] { done += 'x'; }), std::runtime_error) << cores;
      EXPECT_NO_THROW(side.Wait());
      side.Start([&] { done += 'c'; });
    }
    EXPECT_EQ(done, "abc");
  }
  SetWorkerLimit(0);
}

}  // namespace
