/*
 * Checks the generator by the number of patches, the ink they carry and the values on their axes.
 * Most tests run a table of cases through one call and compare counts that can be worked out by
 * hand. Where the hue of an extra ink matters, MakeSevenInks supplies a generator with eight
 * measured patches; the other generators have no measurements and work from their settings alone.
 */
#include "chart/generate/PatchSetGenerator.h"

#include <algorithm>

#include "base/core/Error_test.h"
#include "chart/model/ColorSet.h"
#include "color/space/Colors.h"
#include "math/linear/PointSet.h"

namespace {

// Paper and solids of a press with cyan, magenta, yellow, black, orange, green and violet.
BVPatchSetGenerator MakeSevenInks() {
  const double lab[8][3] = {{95, 0, 0}, {55, -37, -50}, {48, 74, -3}, {89, -5, 93},
                            {16, 0, 0}, {67, 62, 80},   {62, -75, 5}, {28, 40, -60}};
  const u32 type = BVColors::GetNColorType(7);
  BVMatrix device(7, 8, type), measured(3, 8, kColorLab);
  for (i32 i = 0; i < 8; ++i) {
    // Column 0 stays without ink for the paper, and column i has channel i - 1 at 100, so row i of
    // the table above is the solid of that channel.
    if (i > 0) device.At(i - 1, i) = 100;
    measured.SetColumn(i, BVVector(3, kColorLab, lab[i]));
  }
  return BVPatchSetGenerator(device, measured);
}

TEST(PatchSetGenerator, Steps) {
  // Five steps with a first one of 5 put it among the thirds: 0, 33, 67, 100. With three steps, or
  // when the first would lie beyond 33, the values stay even.
  const struct {
    i32 count;
    double first;
    const char* values;
  } cases[] = {{0, 0, ""},
               {1, 0, "0"},
               {3, 5, "0 50 100"},
               {5, 0, "0 25 50 75 100"},
               {5, 5, "0 5 33 67 100"},
               {4, 40, "0 33 67 100"}};
  for (const auto& c : cases) {
    EXPECT_EQ(MakeStepValues(c.count, c.first).ToText("%.0f", " "), c.values) << c.count;
  }
  const auto getGrids = [](i32 target) {
    BVString text;
    for (const i32 steps : CalcBlackLevelGrids(target, 0)) text += BVString::Format("%d ", steps);
    return text;
  };
  // Each number is a grid of three inks at one level of black, and the cubes must stay within the
  // target: 512 + 216 + 125 + 64 + 27 = 944. For 16 it is 8 + 8, and 15 cannot hold two levels.
  EXPECT_EQ(getGrids(1000), "8 6 5 4 3 ");
  EXPECT_EQ(getGrids(100), "4 3 2 ");
  EXPECT_EQ(getGrids(16), "2 2 ");
  EXPECT_EQ(getGrids(15), "");
}

TEST(PatchSetGenerator, ChartsKeepToTheirCount) {
  BVPatchSetGenerator plain, steep;
  steep.SetInkTotal(300);
  steep.SetFirstStep(3);
  steep.SetJitter(0.3);
  const BVPatchSetGenerator seven = MakeSevenInks();
  // The generator is held by reference so that the loop below can tell `steep` by its address.
  // Equal minimum and maximum ask for an exact count, and a maximum of 0 for an empty chart that
  // still has its type.
  const struct {
    const BVPatchSetGenerator& generator;
    u32 type;
    i32 minimum, maximum, atLeast;
  } cases[] = {
      {plain, kColorRGB, 0, 729, 500},
      {plain, kColorCMY, 0, 100, 55},
      {plain, kColorCMYK, 0, 1500, 1200},
      {steep, kColorCMYK, 0, 1500, 1200},
      {plain, kColorCMYK, 0, 20, 10},
      {plain, kColorCMYK, 210, 210, 210},
      {plain, kColorCMYK, 1, 1, 1},
      {plain, kColorGray, 0, 21, 10},
      {seven, BVColors::GetNColorType(7), 0, 2500, 1500},
      {plain, BVColors::GetNColorType(6), 900, 900, 900},
      {plain, kColorCMYK, 0, 0, 0},
  };
  for (const auto& c : cases) {
    const BVMatrix chart = c.generator.MakeProfilingPatches(c.type, c.minimum, c.maximum);
    EXPECT_LE(chart.GetCols(), c.maximum) << c.type;
    EXPECT_GE(chart.GetCols(), c.atLeast) << c.type << " " << c.maximum;
    EXPECT_EQ(chart.GetType(), c.type);
    EXPECT_TRUE(FindDuplicateColumns(chart, 0).IsEmpty());
    for (i32 i = 0; &c.generator == &steep && i < chart.GetCols(); ++i) {
      EXPECT_LT(chart.GetColumn(i).GetSum(), 301.5);  // 8 bits round up
    }
  }
}

TEST(PatchSetGenerator, ExtraInks) {
  const BVPatchSetGenerator seven = MakeSevenInks();
  EXPECT_EQ(seven.FindPartnerChannel(4), 0);
  EXPECT_EQ(seven.FindPartnerChannel(5), 1);
  EXPECT_EQ(seven.FindPartnerChannel(6), 2);
  EXPECT_EQ(BVPatchSetGenerator().FindPartnerChannel(4), -1);

  const u32 type = BVColors::GetNColorType(7);
  // Three steps on four axes are 81 patches, less 27 without the extra ink. Two steps leave 8, of
  // which the partner loses 2. With black the levels have 54, 8 and 8 patches, and 2 of them
  // exceed 400 %.
  const struct {
    i32 steps, partner, black, second, count;
  } cases[] = {{1, -1, -1, -1, 0}, {3, -1, -1, -1, 54}, {2, 0, -1, -1, 6}, {3, -1, 3, -1, 68}};
  for (const auto& c : cases) {
    const BVMatrix patches = seven.MakeExtraInkPatches(type, c.steps, c.partner, c.black, 5,
                                                       c.second, BVVector(), BVVector());
    EXPECT_EQ(patches.GetCols(), c.count) << c.steps << " " << c.partner << " " << c.black;
    for (i32 i = 0; i < patches.GetCols(); ++i) EXPECT_GT(patches.Get(5, i), 0);
  }
  // Two extra inks share a place: no patch has more than 400 %, and each is printed alone.
  const BVMatrix shared = seven.MakeExtraInkPatches(type, 3, 0, 3, 4, 5, BVVector(), BVVector());
  i32 alone[2] = {0, 0};
  for (i32 i = 0; i < shared.GetCols(); ++i) {
    const BVVector patch = shared.GetColumn(i);
    EXPECT_LE(patch.GetSum(), 400);
    // The sum equals one ink only if the others are 0. Three steps leave the amounts 50 and 100
    // for each ink, hence 2 below.
    alone[0] += patch[4] == patch.GetSum();
    alone[1] += patch[5] == patch.GetSum();
  }
  EXPECT_EQ(alone[0], 2);
  EXPECT_EQ(alone[1], 2);
}

TEST(PatchSetGenerator, InkSplittingAndLinearization) {
  const BVPatchSetGenerator plain;
  const BVMatrix pairs = MakeInkPairRamps(kColorCMYK, 3, 400);
  EXPECT_EQ(pairs.GetCols(), 12);
  EXPECT_EQ(pairs.GetMax(), 75);
  const BVMatrix splitting = plain.MakeInkSplittingPatches(kColorCMYK, 80, 80);
  EXPECT_EQ(splitting.GetCols(), 80);
  const BVMatrix ramps = plain.MakeLinearizationPatches(kColorCMYK, 0, 60);
  EXPECT_GE(ramps.GetCols(), 50);
  for (i32 i = 0; i < ramps.GetCols(); ++i) {
    // The largest ink equals the sum only when no second one is printed, so this proves that each
    // ramp has a single ink.
    EXPECT_EQ(ramps.GetColumn(i).GetMax(), ramps.GetColumn(i).GetSum());
  }
}

// What is printed counts: no patch has more ink than it may, but for the rounding to 8 bits.
TEST(PatchSetGenerator, ManyInksStayWithinTheTotal) {
  const struct {
    i32 inks, count;
    double total;
  } kCases[] = {{8, 3000, 300}, {8, 3000, 250}, {7, 5000, 280}, {9, 4000, 300}};
  for (const auto& c : kCases) {
    BVPatchSetGenerator generator;
    generator.SetInkTotal(c.total);
    const BVMatrix patches =
        generator.MakeProfilingPatches(BVColors::GetNColorType(c.inks), 0, c.count);
    // A low total must not be met by dropping most of the chart.
    EXPECT_GT(patches.GetCols(), c.count / 2);
    double most = 0;
    for (i32 i = 0; i < patches.GetCols(); ++i) {
      most = std::max(most, patches.GetColumn(i).GetSum());
    }
    EXPECT_LT(most, c.total + 1) << c.inks << " " << c.total;
  }
}

}  // namespace
