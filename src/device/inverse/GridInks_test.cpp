/*
 * Fits, repairs and pulls ink grids for a test press, then checks the colours printed or the inks
 * themselves. Each grid keeps one column of inks per point, at (a * size + b) * size + c for
 * indices a, b and c, so a step along the first input is size * size columns. For ramps, two
 * functions take turns: FindDarkerRamps answers the places that should change and MoveGridInks
 * moves the inks towards them, until no places are left or the passes run out.
 */
#include "device/inverse/GridInks.h"

#include <gtest/gtest.h>

#include "device/model/Press_test.h"
#include "math/grid/TrafoLutTrafo.h"
#include "math/linear/Statistics.h"

namespace {

// Grays and pastels, from places in a grid.
BVMatrix GetColors(const BVMatrix& places) {
  // For places from 0 to 1, L runs from 45 to 75, and a and b from -15 to 15. The place (0.5, 0.5,
  // 0.5) gives L 60 with a and b 0.
  BVMatrix colors(3, places.GetCols(), kColorLab);
  for (i32 i = 0; i < places.GetCols(); ++i) {
    colors.At(0, i) = 45 + 30 * places.Get(0, i);
    for (const i32 row : {1, 2}) colors.At(row, i) = 30 * places.Get(row, i) - 15;
  }
  return colors;
}

TEST(GridInks, PrintColorsAtThePointsAndBetweenThem) {
  constexpr i32 kSize = 9, kFixed = 100, kOthers = 500;
  BVMatrix others(3, kOthers);
  for (i32 i = 0; i < kOthers; ++i) {
    // The fractional parts of these multiples spread the places through the grid, mostly between
    // its points, and are the same in each run.
    others.At(0, i) = std::fmod(i * 0.7548776662, 1);
    others.At(1, i) = std::fmod(i * 0.5698402910, 1);
    others.At(2, i) = std::fmod(i * 0.3819660113, 1);
  }
  for (const i32 inks : {4, 6}) {
    TestPress press(inks);
    BVTrafoLutTrafo table(BVHyperSquareWeights::kMultilinear);
    table.SetupTable(3, inks, 0, press.GetSrcType(), BVArray<i32>(3, kSize),
                     BVTrafoLutTrafo::kPrecomputed);
    const i32 count = kSize * kSize * kSize;
    BVMatrix places(3, count), start(inks, count, press.GetSrcType());
    start.Fill(20);
    for (i32 i = 0; i < count; ++i) places.SetColumn(i, table.GetGridPoint(i));
    // No colours are given as surely printable, so the wanted ones steer the fit alone. With 1000
    // as the farthest miss, far beyond Lab distances here, none of them is left out.
    const BVMatrix found = FitGridInks(kSize, start, GridAims(), {places, GetColors(places)}, 1000,
                                       {kFixed}, false, press);
    EXPECT_EQ(found.GetColumn(kFixed), start.GetColumn(kFixed));
    for (i32 i = 0; i < count; ++i) table.SetGridValue(i, found.GetColumn(i));
    BVMatrix printed = table.ApplyMatrix(others);
    // The table may lead to amounts below 0 or above 100 percent, which a press can't print, so
    // they are cut off before the colours are compared.
    printed.Clamp(0, 100);
    printed = press.ApplyMatrix(printed);
    EXPECT_LT(ColumnDistances(printed, GetColors(others)).GetMean(), 1) << inks;
  }
}

// No ink is less than none: others must not grow to make up for it.
TEST(GridInks, ColorsLighterThanTheirInksGetNoSpots) {
  constexpr i32 kSize = 3, kCount = kSize * kSize * kSize;
  const struct {
    double gain;
    BVVector inks, more;
  } cases[] = {{0.6, BVVector::Of(2, 2, 0, 0), BVVector::Of(4, 0, 0)},
               {0.6, BVVector::Of(2, 2, 3, 0), BVVector::Of(4, 0, -8)},
               {0.8, BVVector::Of(2, 2, 3, 2), BVVector::Of(2, -8, 0)}};
  for (const auto& [gain, inks, more] : cases) {
    TestPress press(4, gain);
    // The aim lies exactly more.Length() from what the starting inks print. For (4, 0, -8) that is
    // about 8.9, well within the limit of 18 below, so the colour still counts.
    const BVVector color = press.Apply(inks) + more;
    BVMatrix places(3, kCount), colors(3, kCount, kColorLab), start(4, kCount, kColorCMYK);
    for (i32 i = 0; i < kCount; ++i) {
      // The last input runs fastest: point 14 has the indices 1, 1 and 2, and so the place (0.5,
      // 0.5, 1).
      places.SetColumn(i, BVVector::Of(i / 9, i / 3 % 3, i % 3) * 0.5);
      colors.SetColumn(i, color);
      start.SetColumn(i, inks);
    }
    BVMatrix found =
        FitGridInks(kSize, start, GridAims(), {places, colors}, 18, BVArray<i32>(), false, press);
    found.Clamp(0, 100);
    // The starting inks miss by more.Length(), so the fit has to end nearer than it began, even
    // after amounts below zero are cut off.
    EXPECT_LT(Distance(press.Apply(found.GetColumn(0)), color), more.Length());
  }
}

TEST(GridInks, RampsGetDarkerAllTheWay) {
  constexpr i32 kSize = 9, kMiddle = kSize / 2, kSteps = 33, kPasses = 5;
  TestPress press;
  BVMatrix inks(4, kSize * kSize * kSize, press.GetSrcType());
  // Only one ink is set, from 80 percent where the first input is 0 down to 0 where it is 1.
  for (i32 i = 0; i < inks.GetCols(); ++i) inks.At(3, i) = 80 - 10 * (i / kSize / kSize);
  const i32 spot = (kMiddle + 1) * kSize * kSize - 1;  // at an edge of the grid, half way down
  // This point had 40 percent and its lighter neighbour on the ramp has 30, so with 20 the ramp
  // gets lighter again on its way down.
  inks.At(3, spot) = 20;
  BVMatrix ramp(3, kSteps), held(3, kSteps);
  for (i32 i = 0; i < kSteps; ++i) {
    ramp.SetColumn(i, BVVector::Of(1 - i / (kSteps - 1.0), 1, 1));
    // The held places run parallel to the ramp but through the inside of the grid, away from the
    // edge that is repaired.
    held.SetColumn(i, BVVector::Of(1 - i / (kSteps - 1.0), .6, .5));
  }
  const BVMatrix start = inks;
  i32 pass = 0;
  for (; pass < kPasses; ++pass) {
    const GridAims aims = FindDarkerRamps(kSize, inks, ramp, kSteps, -1, press).aims;
    if (aims.places.GetCols() == 0) break;
    inks = MoveGridInks(kSize, inks, aims, held, {}, press);
  }
  // At least one pass shows that the fault was found; fewer than kPasses shows that the loop ended
  // because no places were left.
  EXPECT_GT(pass, 0);
  EXPECT_LT(pass, kPasses);
  for (i32 i = 0; i < inks.GetCols(); i += kSize * kSize) {
    // The point with index 4 in both other inputs, right beside the held line, which lies at 4.8
    // and 4 there.
    const i32 beside = i + kSize * kMiddle + kMiddle;
    EXPECT_NEAR(inks.Get(3, beside), start.Get(3, beside), 0.5) << i;
  }
}

// One part of a gradient has less black than what is lighter, and other inks in its place.
TEST(GridInks, BlackNeverRunsBackWhereOthersCanTakeItsPlace) {
  constexpr i32 kSize = 9, kInks = 6, kBlack = 3, kSteps = 65, kPasses = 5, kLess = 20;
  TestPress press(kInks);
  BVMatrix inks(kInks, kSize * kSize * kSize, press.GetSrcType());
  for (i32 i = 0; i < inks.GetCols(); ++i) {
    // Depth counts from light to dark, 0 where the first input is 1. At depth 5 black is 50 - 20 =
    // 30, less than the 40 at depth 4, while the first three inks have 40 + 12 = 52 each.
    const i32 depth = kSize - 1 - i / kSize / kSize;
    const bool hasLess = depth == 5;
    for (i32 ink = 0; ink < 3; ++ink) inks.At(ink, i) = 8 * depth + (hasLess ? 12 : 0);
    inks.At(kBlack, i) = 10 * depth - (hasLess ? kLess : 0);
  }
  BVMatrix ramp(3, kSteps);
  for (i32 i = 0; i < kSteps; ++i) {
    ramp.SetColumn(i, BVVector::Of(1 - i / (kSteps - 1.0), 0.5, 0.5));
  }
  // Taken before the inks move, as the last check compares the repaired ramp with it.
  const BVMatrix colors = PrintGridInks(kSize, inks, ramp, press);
  for (i32 pass = 0; pass < kPasses; ++pass) {
    const GridAims aims = FindDarkerRamps(kSize, inks, ramp, kSteps, kBlack, press).aims;
    if (aims.places.GetCols() == 0) break;
    // The ramp is its own held set: black may change places with other inks, but the printed
    // colours should stay.
    inks = MoveGridInks(kSize, inks, aims, ramp, {}, press);
  }
  // Offset of the point half way along both other inputs, where the ramp runs, within a layer of
  // the first input.
  const i32 middle = kSize * (kSize / 2) + kSize / 2;
  for (i32 i = 1; i < kSize; ++i) {
    const i32 darker = (i - 1) * kSize * kSize + middle, lighter = i * kSize * kSize + middle;
    // Black may fall by less than 1.5 percent towards the dark; the start falls by 10.
    EXPECT_GT(inks.Get(kBlack, darker), inks.Get(kBlack, lighter) - 1.5) << i;
  }
  EXPECT_LT(ColumnDistances(PrintGridInks(kSize, inks, ramp, press), colors).GetMax(), 1.5);
}

TEST(GridInks, FindsThePointsAroundAPlace) {
  const BVVector place = BVVector::Of(0.3, 0.99, 1);
  // With 9 points a side the first input lies at 0.3 * 8 = 2.4, between 2 and 3. With 65 it lies
  // at 19.2, and as every second point is searched, between 18 and 20.
  for (const auto& [size, step] : {std::pair{9, 1}, {65, 2}}) {
    BVArray<i32> points;
    AddPointsAround(points, size, BVMatrix(place));
    ASSERT_EQ(points.GetCount(), 8);
    const i32 strides[] = {size * size, size, 1};
    for (i32 axis = 0; axis < 3; ++axis) {
      // Lambdas can't capture structured bindings before C++20, so the size is copied into a
      // variable of its own.
      const auto getIndex = [&, size = size](i32 point) { return point / strides[axis] % size; };
      i32 first = size, last = 0;
      for (const i32 point : points) {
        first = std::min(first, getIndex(point));
        last = std::max(last, getIndex(point));
      }
      // The place at 1 has no point beyond it, so the last cell must serve: 7 and 8 of 9 points,
      // not 8 and 9.
      EXPECT_EQ(last, first + step);
      EXPECT_LE(first, place[axis] * (size - 1));
      EXPECT_GE(last, place[axis] * (size - 1));
    }
  }
}

TEST(GridInks, ArePulledTowardsThoseOfAPlace) {
  constexpr double kStart = 30, kWanted = 100;
  for (const i32 size : {9, 65}) {
    const BVMatrix place(BVVector::Of(0.3, 0.52, 0.9));
    BVMatrix inks(6, size * size * size, BVColors::GetDeviceColorType(6)), wanted(6, 1);
    inks.Fill(kStart);
    wanted.Fill(kWanted);
    BVArray<i32> around;
    AddPointsAround(around, size, place);
    // One corner of the cell around the place is fixed, so the other seven have to do the pulling;
    // the loop below therefore starts at 1.
    const i32 fixed = around.GetAt(0);
    const BVMatrix pulled = PullGridInks(size, inks, place, wanted, {fixed});
    EXPECT_EQ(pulled.GetColumn(fixed), inks.GetColumn(fixed));
    for (i32 i = 1; i < around.GetCount(); ++i) {
      EXPECT_GT(pulled.Get(0, around.GetAt(i)), kStart) << size;
      EXPECT_LT(pulled.Get(0, around.GetAt(i)), kWanted) << size;
    }
    // The corner of the grid at index 0 lies far from the place, so the pull must have faded
    // there.
    EXPECT_NEAR(pulled.Get(0, 0), kStart, 1);
  }
}

}  // namespace
