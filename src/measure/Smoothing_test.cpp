/*
 * Runs the smoothing methods on a chart with known exact colours, so that success means coming
 * closer to them than the noisy measurements did. Methods with an effect must cut the mean error
 * by at least a tenth. They must also give identical results with one worker and with many, which
 * guards the rule that patches are computed from the original values alone. Further cases fix what
 * must stay untouched and which calls fail.
 */
#include "measure/Smoothing.h"

#include "base/core/Error_test.h"
#include "base/core/Random.h"
#include "base/platform/Parallel.h"
#include "chart/model/ColorSet.h"
#include "color/space/ColorTrafo.h"
#include "math/linear/Statistics.h"

namespace {

// A chart of a smooth device, and the same measured with some noise.
struct Chart {
  Chart() : device(MakeGridPatches(kColorCMY, 6)), exact(3, device.GetCols(), kColorLab) {
    for (i32 i = 0; i < device.GetCols(); ++i) {
      const double c = device.Get(0, i) / 100, m = device.Get(1, i) / 100,
                   y = device.Get(2, i) / 100;
      // Linear in the inks but for the product of c and m, so neighbouring patches really do
      // predict each other.
      exact.SetColumn(i, BVVector::Of(95 - 40 * c - 45 * m - 8 * y + 12 * c * m, 72 * m - 36 * c,
                                      88 * y - 48 * c - 6 * m));
    }
    measured = exact;
    BVRandom random;
    for (i32 i = 0; i < 3 * device.GetCols(); ++i) {
      // Spreads every value evenly by up to 1.5 either way.
      measured.GetBuffer()[i] += 3 * random.NextFraction() - 1.5;
    }
  }
  double GetError(const BVMatrix& colors) const { return ColumnDistances(colors, exact).GetMean(); }
  // The constructor sizes `exact` by `device`, and members are initialised in this order, so
  // `device` has to come first.
  BVMatrix device, exact, measured;
};

TEST(Smoothing, TakesNoiseAway) {
  const Chart chart;
  BVSmoothing between(BVSmoothing::kBetweenPatches), neighbours(BVSmoothing::kByNeighbours);
  EXPECT_EQ(between.Smooth(chart.measured, chart.device), chart.measured);  // no amount
  between.amount = 12;
  const double before = chart.GetError(chart.measured);
  for (BVSmoothing* smoothing : {&between, &neighbours}) {
    const BVMatrix result = smoothing->Smooth(chart.measured, chart.device);
    EXPECT_EQ(result.GetType(), kColorLab);
    EXPECT_LT(chart.GetError(result), 0.9 * before) << smoothing->method;
    SetWorkerLimit(1);
    // Exact equality is meant: sharing the work among threads must not change a single bit.
    EXPECT_EQ(smoothing->Smooth(chart.measured, chart.device), result);
    SetWorkerLimit(0);
    smoothing->maxShift = 0.5;
    const BVMatrix limited = smoothing->Smooth(chart.measured, chart.device);
    // Tests both sides of the limit: no patch moves farther than 0.5, and at least one wanted to
    // and was stopped there.
    EXPECT_NEAR(ColumnDistances(limited, chart.measured).GetMax(), 0.5, 1e-12);
  }
  EXPECT_ERROR(3, BVSmoothing(4).Smooth(chart.measured, chart.device));
}

TEST(Smoothing, NeighboursLeavePaperAndSolidsAlone) {
  const Chart chart;
  const BVMatrix result = BVSmoothing(1).Smooth(chart.measured, chart.device);
  i32 kept = 0;
  for (i32 i = 0; i < chart.device.GetCols(); ++i) {
    const bool isCorner =
        GetColorFlags(chart.device.GetColumn(i), 0.01) & BVColorFlags::AllAtLimits;
    // Compares in both directions: corners must be unchanged, and every other patch must have
    // moved.
    EXPECT_EQ(result.GetColumn(i) == chart.measured.GetColumn(i), isCorner) << i;
    kept += isCorner;
  }
  // Three inks, each at none or full, make 2 * 2 * 2 corners.
  EXPECT_EQ(kept, 8);
  // Nothing can be said of a patch without neighbours.
  BVMatrix alone(3, 1, kColorCMY), color(3, 1, kColorLab);
  // At 50 the patch is no corner, so it is the failed interpolation that has to keep its value.
  alone.Fill(50);
  color.Fill(40);
  EXPECT_EQ(BVSmoothing(1).Smooth(color, alone), color);
}

TEST(Smoothing, ByAModel) {
  const Chart chart;
  for (const i32 method : {2, 3}) {
    const BVSmoothing smoothing(method);
    const BVMatrix result = smoothing.Smooth(chart.measured, chart.device);
    EXPECT_LT(chart.GetError(result), 0.9 * chart.GetError(chart.measured)) << method;
    SetWorkerLimit(1);
    EXPECT_EQ(smoothing.Smooth(chart.measured, chart.device), result) << method;
    SetWorkerLimit(0);
  }
  // What the model misses everywhere alike is no noise.
  EXPECT_EQ(BVSmoothing(2).Smooth(chart.exact, chart.device), chart.exact);
  // XYZ goes in and Lab comes out, as the model of residuals works in Lab; the small tolerance
  // leaves room for the conversion there and back.
  const BVMatrix lab = BVSmoothing(2).Smooth(ConvertColors(kColorXYZ, chart.exact), chart.device);
  EXPECT_EQ(lab.GetType(), kColorLab);
  EXPECT_LT(chart.GetError(lab), 1e-6);
}

TEST(Smoothing, WeightedColumnMean) {
  BVMatrix columns(1, 2);
  columns.SetValues(1, 2, 0, 3);
  // The lengths 0 and 3 weigh 1 and 0.25, so the mean is 0.75 / 1.25 = 0.6 instead of 1.5.
  EXPECT_DOUBLE_EQ(WeightedColumnMean(columns)[0], 0.6);
  EXPECT_ERROR(3, WeightedColumnMean(BVMatrix()));
}

}  // namespace
