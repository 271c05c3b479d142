/*
 * Fits are made from points with known values and then asked about points they never saw. Both
 * come from seeded generators, so each run works on the same numbers. MakePoints and Measure
 * supply the fitted set, GetError a second one, and its mean distance is compared with a limit or
 * with the error of another fit. The cases add noise, misread values, many channels, repeated
 * points and unusable input.
 */
#include "math/fit/SmoothFit.h"

#include <cmath>
#include <gtest/gtest.h>
#include <limits>
#include <random>

#include "base/core/Error_test.h"
#include "math/linear/Statistics.h"

namespace {

// Dividing by the largest number that mt19937 yields gives 0 to 1, both included. Rows are filled
// one after the other, so with another count the second and third rows get other numbers even for
// the same seed.
BVMatrix MakePoints(i32 channels, i32 count, u32 seed) {
  std::mt19937 dice(seed);
  BVMatrix points(channels, count);
  for (i32 row = 0; row < channels; ++row) {
    for (i32 i = 0; i < count; ++i) points.At(row, i) = dice() / 4294967295.0;
  }
  return points;
}

BVMatrix Measure(const BVMatrix& points) {
  BVMatrix values(2, points.GetCols());
  for (i32 i = 0; i < points.GetCols(); ++i) {
    const BVVector x = points.GetColumn(i);
    values.At(0, i) = 50 * std::sin(2 * x[0] + x[1]) + 20 * x[2] * x[2];
    values.At(1, i) = 100 * std::exp(-x[0]) * (1 - 0.5 * x[2]);
  }
  return values;
}

// How far the fit is from what nobody measured.
double GetError(BVSmoothFit& fit) {
  // Seed 9 rather than the 1 of the fitted points, so that a fit can't do well by repeating what
  // it was given.
  const BVMatrix unseen = MakePoints(3, 200, 9);
  return ColumnDistances(fit.ApplyMatrix(unseen), Measure(unseen)).GetMean();
}

TEST(SmoothFit, FollowsPointsAsFarAsTheyAreRight) {
  const struct {
    i32 points;
    double noise, error;
  } kCases[] = {{30, 0, 1}, {300, 0, 0.02}, {300, 1, 0.6}, {300, 4, 1.7}, {700, 1, 0.35}};
  for (const auto& [count, noise, error] : kCases) {
    const BVMatrix points = MakePoints(3, count, 1);
    BVMatrix values = Measure(points);
    // Seeded anew for each case: the two cases of 300 points with noise 1 and 4 get the same
    // misses, four times as large in the second.
    std::mt19937 dice(5);
    const auto next = [&dice] { return dice() / 4294967295.0 - 0.5; };
    double sum = 0;
    for (i32 row = 0; row < 2; ++row) {
      for (i32 i = 0; i < count; ++i) {
        // A number spread evenly over a width of 1 has the variance 1/12. Three of them have 1/4,
        // thus a deviation of 0.5, and the factor 2 makes it 1.
        const double miss = noise * 2 * (next() + next() + next());  // a deviation of `noise`
        values.At(row, i) += miss;
        sum += miss * miss;
      }
    }
    // Without noise the sum is exactly 0, so a tolerance of 0 holds as well.
    EXPECT_NEAR(std::sqrt(sum / (2 * count)), noise, 0.1 * noise);
    BVSmoothFit fit;
    fit.Fit(points, values);
    EXPECT_LT(GetError(fit), error) << count << " points, noise " << noise;
  }
}

TEST(SmoothFit, MisreadPointsHardlyCount) {
  for (const double noise : {0.0, 0.5}) {
    const BVMatrix points = MakePoints(3, 300, 1);
    BVMatrix values = Measure(points);
    std::mt19937 dice(5);
    for (i32 i = 0; i < 300; ++i) values.At(0, i) += noise * (dice() / 4294967295.0 - 0.5);
    BVSmoothFit right, wrong;
    right.Fit(points, values);
    // The second channel runs from about 18 to 100, so 12 more need not stand out by its size,
    // only against the values around it.
    for (const i32 i : {17, 170, 205}) values.At(1, i) += 12;
    wrong.Fit(points, values);
    EXPECT_LT(GetError(wrong), GetError(right) + 0.02) << noise;
    // Column 170 is one of the three raised by 12. The fit has to ignore its value even at that
    // very point.
    EXPECT_NEAR(wrong.Apply(points.GetColumn(170))[1], right.Apply(points.GetColumn(170))[1], 0.2);
  }
}

// Most points of many channels have no other one near them. That alone doesn't make them wrong, and
// those that are wrong spoil nothing all the same.
TEST(SmoothFit, SoundPointsOfManyChannelsCountAndMisreadOnesDoNot) {
  // Four draws go to each column, as i / 4 stays the same for four turns. An ink drawn twice keeps
  // only the later amount, which is why there may be fewer than four.
  const auto makeMixtures = [](i32 inks, i32 count, u32 seed) {  // of four inks at most
    std::mt19937 dice(seed);
    BVMatrix points(inks, count);
    for (i32 i = 0; i < 4 * count; ++i) {
      const i32 ink = static_cast<i32>(dice() % static_cast<u32>(inks));
      points.At(ink, i / 4) = dice() / 4294967295.0;
    }
    return points;
  };
  const auto print = [](const BVMatrix& points) {  // each ink takes a share of the light
    BVMatrix values(3, points.GetCols());
    for (i32 row = 0; row < 3; ++row) {
      for (i32 i = 0; i < points.GetCols(); ++i) {
        double& light = values.At(row, i) = 100;
        for (i32 ink = 0; ink < points.GetRows(); ++ink) {
          // The shares are 0.95, 0.65 and 0.35 in turn. Ink 0 in full leaves 5 of 100 in row 0, 35
          // in row 1 and 65 in row 2.
          light *= 1 - points.Get(ink, i) * (0.95 - 0.3 * ((ink + row) % 3));
        }
      }
    }
    return values;
  };
  const struct {
    i32 inks, points;
    double wrong, error;
  } kCases[] = {{8, 1000, 0, 0.2}, {7, 500, 20, 0.4}};
  for (const auto& [inks, count, wrong, error] : kCases) {
    const BVMatrix points = makeMixtures(inks, count, 1), unseen = makeMixtures(inks, 500, 9);
    BVMatrix values = print(points);
    // Five columns are changed: 5, 65, 125, 185 and 245. In the case with `wrong` 0 this does
    // nothing.
    for (i32 i = 5; i < 300; i += 60) values.At(1, i) += wrong;
    BVSmoothFit fit;
    fit.Fit(points, values);
    EXPECT_LT(ColumnDistances(fit.ApplyMatrix(unseen), print(unseen)).GetMean(), error) << inks;
  }
}

// The noise is told from some of the points, whatever their number.
TEST(SmoothFit, EachNumberOfPointsIsAsGood) {
  const auto fit = [](i32 count) {
    const BVMatrix points = MakePoints(3, count, 1);
    BVMatrix values = Measure(points);
    std::mt19937 dice(5);
    for (i32 i = 0; i < count; ++i) values.At(0, i) += dice() / 4294967295.0 - 0.5;
    BVSmoothFit fit;
    fit.Fit(points, values);
    return GetError(fit);
  };
  // 7919 is a prime and 7920 has many divisors, so a choice of points that depends on how the
  // count divides would show here. The margin allows for the two sets being different points.
  EXPECT_LT(fit(7919), 1.1 * fit(7920));
}

TEST(SmoothFit, ManyColorsAreLikeSingleOnes) {
  const BVMatrix points = MakePoints(3, 50, 1);
  BVSmoothFit fit;
  fit.Fit(points, Measure(points));
  // A grid of four steps along each of three channels. The divisions by 16 and 4 are whole ones: i
  // = 27 gives 1, 2 and 3, thus the point (1/3, 2/3, 1).
  BVMatrix grid(3, 64);
  for (i32 i = 0; i < 64; ++i)
    grid.SetColumn(i, BVVector::Of(i / 16 / 3.0, i / 4 % 4 / 3.0, i % 4 / 3.0));
  const BVMatrix together = fit.ApplyColumns(grid);
  for (i32 i = 0; i < 64; ++i) EXPECT_EQ(together.GetColumn(i), fit.Apply(grid.GetColumn(i))) << i;
}

TEST(SmoothFit, OddPoints) {
  // The same patch, measured twice with two results, and values that never change.
  BVMatrix points = MakePoints(3, 20, 1);
  points.SetColumn(1, points.GetColumn(0));
  BVMatrix values = Measure(points);
  values.At(0, 0) += 1;
  for (i32 i = 0; i < 20; ++i) values.At(1, i) = 7;
  BVSmoothFit fit;
  fit.Fit(points, values);
  const BVVector at = fit.Apply(points.GetColumn(0));
  // The two results are 1 apart, and any answer from one to the other will do.
  EXPECT_NEAR(at[0], values.Get(0, 1) + 0.5, 0.5);
  EXPECT_NEAR(at[1], 7, 1e-6);
  // The same object is fitted again, now to a single point, whose value has to hold everywhere.
  fit.Fit(points.SubMatrix(0, 0, 3, 1), values.SubMatrix(0, 0, 2, 1));
  EXPECT_NEAR(fit.Apply(points.GetColumn(5))[1], 7, 1e-6);

  EXPECT_ERROR(BVError::ArgErr, fit.Fit(BVMatrix(), BVMatrix()));
  EXPECT_ERROR(BVError::ArgErr, fit.Fit(points, values.SubMatrix(0, 0, 2, 19)));
  values.At(0, 3) = std::numeric_limits<double>::quiet_NaN();
  EXPECT_ERROR(BVError::ArgErr, fit.Fit(points, values));
}

}  // namespace
