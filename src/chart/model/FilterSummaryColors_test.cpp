/*
 * Runs the summary over a small CMYK chart with known Lab values and checks which patches it picks
 * and what it reports about them. Each test starts from the same chart, adds a reference,
 * measurement sets or neither, and calls Compute before it reads records. Patch numbers in the
 * expectations are positions in kPatches, so a row inserted there shifts them.
 */
#include "chart/model/FilterSummaryColors.h"

#include <cmath>
#include <gtest/gtest.h>

#include "color/space/Colors.h"

namespace {

struct Patch {
  double device[4];
  double lab[3];
};
// Near misses stand beside the expected picks: 0.5 and 1 % next to the 2 % highlight, 60 % next to
// the 50 % midtone, and 50, 40, 70 next to the neutral 50, 40, 40.
constexpr Patch kPatches[] = {
    {{0, 0, 0, 0}, {95, 0, 0}},        {{100, 0, 0, 0}, {55, -37, -50}},
    {{0, 100, 0, 0}, {48, 74, -3}},    {{1, 0, 0, 0}, {94.5, 0, -1}},
    {{2, 0, 0, 0}, {94, -1, -1}},      {{0.5, 0, 0, 0}, {94.7, 0, 0}},
    {{50, 0, 0, 0}, {75, -18, -25}},   {{60, 0, 0, 0}, {71, -22, -30}},
    {{100, 100, 0, 0}, {24, 22, -46}}, {{50, 40, 40, 0}, {60, 0, 1}},
    {{50, 40, 70, 0}, {60, 0, 30}},    {{100, 100, 100, 0}, {23, 0, 0}},
    {{100, 100, 100, 100}, {9, 0, 0}}, {{0, 0, 0, 100}, {16, 0, 0}},
};

BVFilterSummaryColors MakeChart() {
  constexpr i32 kCount = sizeof kPatches / sizeof kPatches[0];
  BVMatrix device(4, kCount, kColorCMYK), lab(3, kCount, kColorLab);
  for (i32 i = 0; i < kCount; ++i) {
    device.SetColumn(i, BVVector(4, kColorCMYK, kPatches[i].device));
    lab.SetColumn(i, BVVector(3, kColorLab, kPatches[i].lab));
  }
  BVFilterSummaryColors chart;
  // Assignment replaces the chart part alone; a reference or sets already held would stay.
  chart = BVColorChart(device, lab);
  return chart;
}

// Each record is followed by a space, so the expected text ends in one too.
BVString ListRecords(const BVFilterSummaryColors& chart) {
  BVString text;
  for (i32 i = 0; i < chart.GetCount(); ++i) {
    text += BVString::Format("%d:%d ", chart.GetClass(i), chart.GetPatchIndex(i));
  }
  return text;
}

TEST(FilterSummaryColors, ChoosesOnePatchForEachClassAndInk) {
  BVFilterSummaryColors chart = MakeChart();
  chart.Compute();
  EXPECT_EQ(ListRecords(chart), "1:0 3:1 3:2 3:13 4:8 7:4 8:6 9:9 10:11 11:12 ");
  EXPECT_EQ(chart.GetRecords()[0].className, "Substrate");
  EXPECT_TRUE(std::isnan(chart.GetDifference(0, kDeltaE76)));
  EXPECT_EQ(chart.GetPatchIndex(99), -1);
  EXPECT_EQ(chart.GetColor(99, kColorLab).GetDim(), 0);
}

TEST(FilterSummaryColors, ShowsWhatDiffersMost) {
  BVFilterSummaryColors chart = MakeChart();
  BVMatrix reference = chart.GetData(kColorLab);
  reference.At(0, 10) += 5;  // a mixture of three inks
  // A change of 3 in a, smaller than the 5 in L of patch 10, which therefore has to win. Its L is
  // 60 against 65, and the expected -5 shows the sign: chart minus reference.
  reference.At(1, 2) -= 3;
  chart.SetReference(reference);
  chart.Compute();
  ASSERT_EQ(chart.GetClass(1), 2);
  EXPECT_EQ(chart.GetPatchIndex(1), 10);
  EXPECT_DOUBLE_EQ(chart.GetDifference(1, kDeltaE76), 5);
  EXPECT_DOUBLE_EQ(chart.GetDifference(1, kDeltaL), -5);
}

TEST(FilterSummaryColors, RepeatedMeasurements) {
  BVFilterSummaryColors chart = MakeChart();
  BVMatrix lighter = chart.GetData(kColorLab), darker = lighter;
  // The sets get L 76 and 72 against the chart's 75, distances of 1 and 3. The larger one is the
  // expected difference, and 1 is their spread about the mean of 2.
  lighter.At(0, 6) += 1;
  darker.At(0, 6) -= 3;
  chart.SetMeasurementSets({lighter, darker});
  chart.Compute();
  i32 midtone = 0;
  while (chart.GetClass(midtone) != BVFilterSummaryColors::kMidtone) ++midtone;
  EXPECT_EQ(chart.GetPatchIndex(midtone), 6);
  EXPECT_DOUBLE_EQ(chart.GetDifference(midtone, kDeltaE76), 3);
  EXPECT_DOUBLE_EQ(chart.GetStatistic(midtone, BVFilterSummaryColors::kDifferenceDeviation), 1);
  EXPECT_GT(chart.GetStatistic(midtone, BVFilterSummaryColors::kDensity), 0.1);
  // A solid of which only the colour was measured is dense, but not without end.
  i32 solid = 0;
  while (chart.GetClass(solid) != BVFilterSummaryColors::kFullPrimary) ++solid;
  EXPECT_GT(chart.GetStatistic(solid, BVFilterSummaryColors::kDensity), 0.5);
  EXPECT_LT(chart.GetStatistic(solid, BVFilterSummaryColors::kDensity), 2.5);
  const double toneValue = chart.GetStatistic(midtone, BVFilterSummaryColors::kToneValue);
  EXPECT_GT(toneValue, 0.4);
  EXPECT_LT(toneValue, 0.8);
}

}  // namespace
