#include "base/core/AskHost.h"

#include <gtest/gtest.h>
#include <vector>

#include "base/core/Progress.h"
#include "base/platform/Ticks.h"

namespace {

// Whoever tells knows only its own part of the work, and the host hears where that lies.
TEST(AskHost, PartsLieWithinEachOther) {
  struct Host : BVProgress {
    void SetProgress(double fraction) override {
      fractions.push_back(fraction);
      AskHost(0.9);  // what the host does itself has no host
    }
    std::vector<double> fractions;
  } host;
  GetTicks();  // its clock begins with the first question
  const auto tell = [](double fraction) {
    SleepTicks(110);
    AskHost(fraction);
  };
  {
    const BVHostScope job(&host);
    tell(0.5);  // nobody knows of what
    const BVHostScope saving(&host, 0.5, 1);
    tell(0.5);
    {
      const BVHostScope object(0.5, 1);
      tell(0.5);
      tell(-1);
    }
    tell(1);
    for (i32 i = 0; i < 1000; ++i) AskHost(1);  // the host has other things to do
  }
  tell(0.5);
  EXPECT_GE(host.fractions.size(), 5u);
  host.fractions.resize(5);
  EXPECT_EQ(host.fractions, std::vector<double>({-1, 0.75, 0.875, -1, 1}));
}

}  // namespace
