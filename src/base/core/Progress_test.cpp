/*
 * Checks how progress reports travel from nested parts up to a receiver at the top. Each test
 * hangs a BVSubProgress or BVFilterProgress on a Recorder, which stores what reaches it, and
 * compares the stored lists with the expected ones. Parts report fractions of their own range, so
 * the lists show the values after mapping.
 */
#include "base/core/Progress.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "base/core/Error_test.h"

namespace {

class Recorder : public BVProgress {
 public:
  void SetProgress(double fraction) override {
    // Raises before storing, so a cancelled report leaves no entry in the list.
    if (fraction == cancelAt) BVRaise(BVError::Cancel, "Recorder", __LINE__);
    fractions.push_back(fraction);
  }
  void SetStatusText(const BVString& text) override { texts.push_back(text.CStr()); }

  std::vector<double> fractions;
  std::vector<std::string> texts;
  // -2 equals neither a fraction from 0 to 1 nor the -1 of a mere cancel check, so nothing is
  // cancelled until a test sets this.
  double cancelAt = -2;
};

using Fractions = std::vector<double>;

TEST(Progress, PartsMapOntoTheWhole) {
  Recorder top;
  // quarter covers the upper half of 0 to 0.5, so its 0 arrives as 0.25 and its 1 as 0.5.
  BVSubProgress half(&top, 0, 0.5), quarter(&half, 0.5, 1);
  quarter.SetProgress(0);
  quarter.SetProgress(1);
  quarter.SetProgress(-1);  // only asks whether to cancel
  quarter.SetStatusText("Rasterizing...");
  EXPECT_EQ(top.fractions, Fractions({0.25, 0.5, -1}));
  EXPECT_EQ(top.texts, std::vector<std::string>{"Rasterizing..."});
  EXPECT_EQ(half.MapValue(), 0.5);
  top.cancelAt = 0.25;
  EXPECT_ERROR(BVError::Cancel, quarter.SetProgress(0));
}

TEST(Progress, StepToStartsWhereTheWorkStands) {
  Recorder top;
  BVSubProgress work(&top, 0, 1);
  work.StepTo(0.5);
  work.SetProgress(1);
  work.StepTo(0.75);
  EXPECT_EQ(top.fractions, Fractions({0, 0.5, 0.5}));
  double start, end;
  work.StepTo(1);  // the part before reported nothing
  work.GetRange(start, end);
  EXPECT_EQ(start, 0.5);
  EXPECT_EQ(end, 1);
}

TEST(Progress, WeightedStepsShareTheWhole) {
  Recorder top;
  BVSubProgress work(&top, 0, 1);
  // Weights 1, 1 and 2 out of 4 give the ranges 0 to 0.25, 0.25 to 0.5 and 0.5 to 1, with middles
  // at 0.125, 0.375 and 0.75.
  for (double weight : {1, 1, 2}) work.AddStep(weight);
  work.NormalizeSteps();
  EXPECT_EQ(work.GetStepCount(), 3);
  work.SetStep(0);
  // The fourth round runs behind the last step, where a report arrives as 1.
  for (i32 i = 0; i < 4; ++i) {
    work.SetProgress(0.5);
    work.NextStep();
  }
  EXPECT_EQ(top.fractions, Fractions({0.125, 0.375, 0.75, 1}));
  EXPECT_ERROR(BVError::IndexError, work.SetStep(3));
}

TEST(Progress, TimedProgressNeverGoesBack) {
  Recorder top;
  BVSubProgress work(&top, 0, 1);
  work.SetProgress(0.1);
  work.SetProgressTimed(0.3, 40);
  work.SetProgressTimed(0.2, 40);
  EXPECT_EQ(top.fractions, Fractions({0.1, 0.3}));
  // A longer time must bring at least one report between 0.3 and 0.9.
  work.SetProgressTimed(0.9, 120);
  EXPECT_GE(top.fractions.size(), 4u);
  EXPECT_TRUE(std::is_sorted(top.fractions.begin(), top.fractions.end()));
  EXPECT_EQ(top.fractions.back(), 0.9);
}

TEST(Progress, BlockedReportsMayStillCancel) {
  Recorder top;
  BVFilterProgress filter(&top);
  filter.SetProgress(0.5);
  filter.SetStatusText("a");
  filter.SetBlockProgress(true);
  filter.SetBlockStatusText(true);
  // A blocked fraction arrives as -1, so the receiver still gets its chance to cancel.
  filter.SetProgress(0.6);
  filter.SetReportBlocked(true);
  filter.SetProgress(0.7);
  filter.SetStatusText("b");
  EXPECT_EQ(top.fractions, Fractions({0.5, -1, -1}));
  EXPECT_EQ(top.texts, std::vector<std::string>{"a"});
}

}  // namespace
