/*
 * Runs the grouping on small one-channel sets whose results can be worked out by hand, first with
 * a plain mean and then with the default method, which asks the neighbours.
 */
#include "math/fit/CheckPoints.h"

#include "base/core/Error_test.h"
#include "math/linear/Statistics.h"

namespace {

TEST(CheckPoints, GroupsBecomeOneValue) {
  BVMatrix points(1, 4), values(1, 4);
  points.SetValues(1, 4, 5, 1, 5, 5);
  values.SetValues(1, 4, 10, 7, 20, 30);
  BVRepeatStatistics statistics;
  // Columns 0, 2 and 3 share the point 5. Their values differ by 10, 20 and 10, which makes a mean
  // of 40 / 3.
  CheckPointsByInterpolation(points, values, 0.1, kCombineMean, &statistics);
  EXPECT_EQ(values.GetRow(0), BVVector::Of(20, 7, 20, 20));
  EXPECT_EQ(statistics.groups, 1);
  EXPECT_EQ(statistics.duplicates, 3);
  EXPECT_DOUBLE_EQ(statistics.meanDifference, 40.0 / 3);
  EXPECT_EQ(statistics.largestDifference, 20);
  EXPECT_ERROR(1, CheckPointsByInterpolation(points, values, 0.1, 4));
}

TEST(CheckPoints, NeighboursDecideBetweenTwo) {
  const struct {
    const char* name;
    double first, second, expected;
  } kCases[] = {
      {"the second is wrong", 50.5, 80, 50.5},
      {"the first is wrong", 0, 49, 49},
      {"both agree with each other", 60, 62, 61},
  };
  for (const auto& [name, first, second, expected] : kCases) {
    BVMatrix points(1, 5), values(1, 5);
    // 50 and 50.01 are one place within the tolerance of 0.1. At the other three points the value
    // equals the point, so they speak for about 50.
    points.SetValues(1, 5, 0, 25, 50, 50.01, 75);
    values.SetValues(1, 5, 0, 25, first, second, 75);
    CheckPointsByInterpolation(points, values, 0.1);
    EXPECT_DOUBLE_EQ(values.Get(0, 2), expected) << name;
    EXPECT_EQ(values.Get(0, 3), values.Get(0, 2)) << name;
    EXPECT_EQ(points.Get(0, 3), points.Get(0, 2)) << name;
    EXPECT_EQ(values.Get(0, 4), 75) << name;
  }
  // Without neighbours nothing speaks for the darker one.
  BVMatrix points(1, 2), values(1, 2);
  values.SetValues(1, 2, 10, 30);
  // Both columns form one group and no other point is left to estimate from, so the mean stays.
  CheckPointsByInterpolation(points, values, 0.1);
  EXPECT_EQ(values.GetRow(0), BVVector::Of(20, 20));
}

}  // namespace
