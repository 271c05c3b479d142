/*
 * Compares cell weights and table interpolation with values worked out by hand, with slower ways
 * to the same sum and with another library's colours from a text file. The isPlain switch of
 * TestTable chooses between the quick sums and one call for each grid point, and both have to give
 * equal bits. The random generators have fixed seeds, so that a failure can be repeated. Further
 * tests cover the ends of the grid, threads, corrections, the identity and extended corners.
 */
#include "math/grid/LutTrafo.h"

#include <cmath>
#include <fstream>
#include <sstream>
#include <string>

#include "base/core/Error_test.h"
#include "base/platform/Parallel.h"
#include "math/grid/LutTrafo_test.h"
#include "math/grid/TableSums.h"

namespace {

// Colours inside, outside and on the lines of a grid, some with equal channels.
BVVector MakeColor(i32 dim, std::mt19937& random) {
  BVVector color(dim);
  const u32 kind = random() % 4;
  for (i32 i = 0; i < dim; ++i) {
    // Kind 0 takes quarters from -0.5 to 1.5, which often fall on grid lines or outside; the
    // others lie from 0 to just below 1.
    color[i] = kind == 0 ? static_cast<i32>(random() % 9) / 4.0 - 0.5 : random() / 4294967296.0;
    // Equal channels make ties, where the order of sorting could show.
    if (kind == 1 && i > 1) color[i] = color[0];
  }
  return color;
}

TEST(HyperSquareWeights, OfKnownPlaces) {
  auto weigh = [](u32 scheme, const BVVector& place) {
    return BVHyperSquareWeights(scheme).Apply(place);
  };
  const BVVector simplex = weigh(1, BVVector::Of(0.7, 0.2, 0.5));
  // Sorted, the fractions are 0.7, 0.5, 0.2, which leads over the corners 0, 4, 5 and 7. The
  // differences are written out because the comparison is exact: 0.3 need not have the same bits
  // as 1 - 0.7.
  const double expected[] = {1 - 0.7, 0, 0, 0, 0.7 - 0.5, 0.5 - 0.2, 0, 0.2};
  EXPECT_EQ(simplex, BVVector(8, 0, expected));
  // With three channels the three simplex schemes are the same.
  EXPECT_EQ(weigh(2, BVVector::Of(0.7, 0.2, 0.5)), simplex);
  EXPECT_EQ(weigh(3, BVVector::Of(0.7, 0.2, 0.5)), simplex);
  // The last channel is the lowest bit: corner 0 gets 0.75 * 0.5, corner 2 gets 0.25 * 0.5.
  EXPECT_EQ(weigh(0, BVVector::Of(0.25, 0.5)), BVVector::Of(0.375, 0.375, 0.125, 0.125));
  EXPECT_EQ(weigh(4, BVVector(2)), BVVector(4, 0, 1.0));
  const BVVector middle = weigh(5, BVVector::Of(0.5, 0.5, 0.5));
  // On the diagonal the two ends share the weight and the other corners get none.
  EXPECT_EQ(middle[0], 0.5);
  EXPECT_EQ(middle[7], 0.5);
  const BVVector face = weigh(5, BVVector::Of(1, 0.25, 0.5));  // between the corners 4 to 7
  EXPECT_EQ(face.SubVector(4), BVVector::Of(0.375, 0.375, 0.125, 0.125));
  // 6 is one past the last scheme, and 25 channels are one more than a cell may have.
  EXPECT_ERROR(BVError::UndefProc, weigh(6, BVVector(3)));
  EXPECT_ERROR(BVError::BufferTooSmall, weigh(0, BVVector(25)));
}

// Every scheme finds the place itself back as the mean of the corners.
TEST(HyperSquareWeights, BalanceAtThePlace) {
  std::mt19937 random(2);
  for (u32 scheme = 0; scheme < 6; ++scheme) {
    for (i32 dim = 1; dim < 7; ++dim) {
      // The corner values don't matter here; their number sets the dimension, and InterpolateSrc
      // sums the places of the corners.
      BVHyperSquareDataTrafo cell(scheme, BVMatrix(1, 1 << dim));
      for (i32 i = 0; i < 50; ++i) {
        BVVector place = MakeColor(dim, random);
        // The weights expect fractions, and kind 0 also gives numbers outside 0 to 1.
        place.Clip(0, 1);
        EXPECT_LT(Distance(cell.InterpolateSrc(place), place), 1e-14) << scheme << ", " << dim;
      }
    }
  }
}

// The quick way through a table and the plain sum over all corners: the same to the last bit.
TEST(LutTrafo, IsTheSumOverAllCorners) {
  // The sixth channel has a single point, so that a step along it can leave the table. Seven
  // channels have 128 corners, more than BVGridCells holds inside.
  const BVArray<i32> sizes{4, 3, 5, 2, 3, 1, 2};
  std::mt19937 random(3);
  for (u32 scheme = 0; scheme < 6; ++scheme) {
    for (i32 dim = 1; dim <= 7; ++dim) {
      // Spreads samples of 2, 1 and 8 bytes over the schemes, and 1 to 5 output channels over the
      // dimensions.
      const i32 width = scheme % 3 == 0 ? 2 : scheme % 3 == 1 ? 1 : 8, channels = 1 + dim % 5;
      TestTable table(scheme, BVArray<i32>(sizes.GetData(), dim), channels, width);
      // Odd dimensions are tested with limits, even ones without.
      if (dim % 2) {
        BVVector highest(dim);
        highest.Fill(1.5);
        table.SetSrcRange(BVVector(dim), highest);
      }
      BVMatrix colors(dim, 60);
      for (i32 i = 0; i < colors.GetCols(); ++i) {
        const BVVector color = MakeColor(dim, random);
        colors.SetColumn(i, color);
        table.isPlain = true;
        const BVVector quick = table.Apply(color);
        // Names the base class to get the sum over all corners instead of the override. Equal bits
        // also need the same order of adding, which is why the grid points come in rising order of
        // corners.
        EXPECT_EQ(quick, table.BVWeightInterpolation::Interpolate(color)) << scheme << ", " << dim;
        EXPECT_EQ(quick.GetType(), 5u);
        table.isPlain = false;
        EXPECT_EQ(quick, table.Apply(color));
        // The sparse form says the same.
        BVArray<i32> points;
        const BVVector weights = table.GetWeights(color, points);
        // No weight of 0 may be left in the sparse form.
        EXPECT_EQ(weights.GetMinAbs() == 0, false);
        EXPECT_EQ(table.SumGridValues(points, weights), quick);
      }
      // isPlain is still false from the loop, so this goes the base class's way; the second call
      // takes the quick one.
      const BVMatrix one = table.ApplyColumns(colors);
      table.isPlain = true;
      EXPECT_EQ(table.ApplyColumns(colors), one);
    }
  }
}

// Samples are scaled without a division, and yet exactly.
TEST(TableSums, ReadEverySampleExactly) {
  for (const i32 full : {255, 65535}) {
    BVArray<u16> samples(full + 1);
    u8* bytes = reinterpret_cast<u8*>(samples.GetBuffer());
    for (i32 i = 0; i <= full; ++i) {
      if (full == 255) {
        // The same memory serves as bytes for the narrow table, which then uses half of it.
        bytes[i] = static_cast<u8>(i);
      } else {
        samples[i] = static_cast<u16>(i);
      }
    }
    BVCLUT table;
    table.SetGridSizes(1, full + 1);
    table.SetChannelCount(1);
    table.SetBytesPerSample(full == 255 ? 1 : 2);
    table.SetData(bytes, 2 * samples.GetCount());
    const BVTableSums sums(table);
    for (i32 i = 0; i <= full; ++i) {
      const double weight = 1;
      double value = 0;
      // Grid point i holds the sample i, and with weight 1 the sum is that sample alone, scaled to
      // the range 0 to 1.
      sums.Sum(1, &i, &weight, &value);
      ASSERT_EQ(value, static_cast<double>(i) / full);
    }
  }
}

// The colours of another colour-management library, for the two schemes that profiles use most. Its
// arithmetic is good for about 15 bits.
TEST(LutTrafo, AgreesWithAnIndependentLibrary) {
  // 81 grid points with three output channels and 64 with four, both of 16-bit samples.
  TestTable cmyk(2, BVArray<i32>(4, 3), 3, 2), lab(0, BVArray<i32>(3, 4), 4, 2);
  for (TestTable* table : {&cmyk, &lab}) {
    const i32 points = static_cast<i32>(table->GetTable().GetGridPointCount());
    const i32 channels = table->GetTable().GetChannelCount();
    for (i32 point = 0; point < points; ++point) {
      BVArray<u16> samples(channels);
      for (i32 c = 0; c < channels; ++c) {
        // Scatters the samples so that neighbours differ widely. The colours in the text file
        // belong to these very values; with another formula they no longer fit.
        samples[c] = static_cast<u16>((point * channels + c) * 7919 % 65281);
      }
      // The channel that the other library takes linearly is the fourth one here.
      const i32 place = table == &cmyk ? point % 27 * 3 + point / 27 : point;
      // Moves the first of four base-3 digits to the end: point 28 is 1, 0, 0, 1 there and becomes
      // 0, 0, 1, 1 here, which is 4.
      table->GetTable().SetValues16(place, samples);
    }
  }
  std::ifstream file(TINTORA_SOURCE_DIR "/src/math/grid/LutTrafo_test.txt");
  i32 count = 0;
  for (std::string line; std::getline(file, line);) {
    if (line[0] == '#') continue;
    double x[7];
    std::istringstream numbers(line);
    for (double& number : x) numbers >> number;
    ASSERT_TRUE(numbers);
    // The first 30 lines have four inputs and three outputs, the others three inputs and four
    // outputs: seven numbers either way.
    const bool isCMYK = count++ < 30;
    const BVVector color =
        isCMYK ? cmyk.Apply(BVVector::Of(x[1], x[2], x[3], x[0])) : lab.Apply(BVVector(3, 0, x));
    // The expected outputs are the last numbers of the line.
    EXPECT_LT(MaxDistance(color, BVVector(color.GetDim(), 0, x + 7 - color.GetDim())), 5e-5)
        << line;
  }
  // Also notices a file that can't be opened, for which the loop above never runs.
  EXPECT_EQ(count, 60);
}

TEST(LutTrafo, EndsWhereTheGridEnds) {
  TestTable table(1, BVArray<i32>{3, 3}, 1, 8);
  const BVVector last = table.GetGridValue(8), first = table.GetGridValue(0);
  EXPECT_EQ(table.Apply(BVVector::Of(1, 1)), last);
  // Inputs past the upper end stay at the last point; negative ones and NaN stay at the first.
  EXPECT_EQ(table.Apply(BVVector::Of(7, INFINITY)), last);
  EXPECT_EQ(table.Apply(BVVector::Of(-1, NAN)), first);
  BVArray<i32> points;
  // 0.5 lies exactly on the middle line and 1 at the end, so that of the cell's corners just point
  // 1 * 3 + 2 = 5 has a weight.
  EXPECT_EQ(table.GetWeights(BVVector::Of(0.5, 1), points), BVVector::Of(1));
  EXPECT_EQ(points[0], 5);

  EXPECT_ERROR(BVError::IndexError, table.Apply(BVVector(3)));
  EXPECT_ERROR(BVError::IndexError, table.SumGridValues(BVArray<i32>{9}, BVVector(1)));
  // The second channel runs from 0 to 0, which leaves nothing to divide by.
  table.SetSrcRange(BVVector(2), BVVector::Of(1, 0));
  EXPECT_ERROR(BVError::DivZero, table.Apply(BVVector(2)));
  table.SetSrcRange(BVVector(2), BVVector::Of(10, 20));
  // Point 7 is in row 2, column 1: the place 1, 0.5, stretched by 10 and 20.
  EXPECT_EQ(table.GetGridPoint(7), BVVector::Of(10, 10));
  EXPECT_EQ(table.Apply(BVVector::Of(10, 10)), table.GetGridValue(7));

  // A table that is cut off answers as far as it reaches.
  table.GetTable().SetData(table.GetTable().GetData(), 8 * 8);
  // 8 of the 9 values are left. The first corner doesn't need the last one, the far end does.
  EXPECT_EQ(table.Apply(BVVector(2)), first);
  EXPECT_ERROR(BVError::IndexError, table.Apply(BVVector::Of(10, 20)));
}

TEST(LutTrafo, NumberOfThreadsChangesNothing) {
  TestTable table(2, BVArray<i32>(4, 5), 3, 2);
  BVMatrix colors(4, 100000);
  std::mt19937 random(4);
  for (i32 i = 0; i < 400000; ++i) colors.GetBuffer()[i] = random() / 4294967296.0;
  SetWorkerLimit(1);
  const BVMatrix alone = table.ApplyMatrix(colors);
  SetWorkerLimit(8);
  // Exact equality: how the columns are shared out must not show in a single bit.
  EXPECT_EQ(alone, table.ApplyMatrix(colors));
  SetWorkerLimit(0);
  for (i32 i = 0; i < 100000; i += 999) {
    EXPECT_EQ(alone.GetColumn(i), table.Apply(colors.GetColumn(i)));
  }
}

TEST(LutTrafo, IsCorrectedByPoints) {
  const BVVector place(2, 0, 0.3, 0.8), wanted(2, 0, 0.25, 0.75);
  const BVMatrix src(place), dst(wanted);
  // One point is met exactly, whatever the way.
  for (const u32 flags : {0x0u, 0x300u, 0x100u}) {
    TestTable table(0, BVArray<i32>{4, 3}, 2, 8);
    table.SetPoints(src, dst, flags);
    EXPECT_LT(Distance(table.Apply(place), wanted), 1e-15) << flags;
  }

  // Two points in one cell: each corner moves by the weighted mean of what they ask for.
  TestTable table(0, BVArray<i32>{2}, 1, 8);
  table.SetGridValue(0, BVVector(1));
  table.SetGridValue(1, BVVector(1));
  BVMatrix two(1, 2), values(1, 2);
  two.SetValues(1, 2, 0.25, 0.5);
  values.SetValues(1, 2, 1, 1);
  table.SetPoints(two, values, 0x300);
  // The factors of both places: 0.25 weighs the ends 0.75 and 0.25, with squares adding up to
  // 0.625; 0.5 weighs them equally and gives 1 and 1.
  const double a[] = {0.75 / 0.625, 0.25 / 0.625}, b[] = {1, 1};
  EXPECT_NEAR(table.GetGridValue(0)[0], (0.75 * a[0] + 0.5 * b[0]) / 1.25, 1e-15);
  EXPECT_NEAR(table.GetGridValue(1)[0], (0.25 * a[1] + 0.5 * b[1]) / 0.75, 1e-15);

  // What a failed pass gathered does not reach the next one.
  EXPECT_ERROR(BVError::IndexError, table.SetPoints(two, BVMatrix(BVVector(1)), 0x300));
  const BVVector before = table.GetGridValue(1);
  // Asks grid point 0 for the value it has. Any change of point 1 would come from the failed pass.
  table.SetPoints(BVMatrix(BVVector(1)), BVMatrix(table.GetGridValue(0)), 0x300);
  EXPECT_EQ(table.GetGridValue(1), before);
}

TEST(LutTrafo, KnowsTheIdentity) {
  TestTable table(0, BVArray<i32>{3, 2}, 2, 8);
  EXPECT_FALSE(table.IsIdentity());
  for (i32 i = 0; i < 6; ++i) table.SetGridValue(i, table.GetGridPoint(i));
  EXPECT_TRUE(table.IsIdentity());
  table.GetTable().SetGridSizes(BVArray<i32>());
  // Without grid sizes there is no point that could differ.
  EXPECT_TRUE(table.IsIdentity());

  BVMatrix points;
  points.SetValues(2, 3, 4, 2, 3, -1, 8, 0);
  table.SetSrcRangeFromPoints(points);
  table.GetTable().SetGridSizes(2, 2);
  // The rows run from 2 to 4 and from -1 to 8; the first and last of the four points lie at these
  // ends.
  EXPECT_EQ(table.GetGridPoint(0), BVVector::Of(2, -1));
  EXPECT_EQ(table.GetGridPoint(3), BVVector::Of(4, 8));
}

TEST(LutTrafo, ExtendedCornersReachBeyondTheCell) {
  TestTable table(0, BVArray<i32>{4}, 1, 8);
  const BVVector place = BVVector::Of(0.5);  // half way between the points 1 and 2
  for (const i32 point : {1, 2}) table.SetGridValue(point, BVVector(1));
  for (const i32 point : {0, 3}) table.SetGridValue(point, BVVector::Of(1));
  // Both points of the cell are 0, so the ones outside don't show yet.
  EXPECT_EQ(table.Apply(place)[0], 0);
  table.GetWeightsTrafo()->SetFlags(BVHyperSquareWeights::kExtendedCorners);
  // The two outer points together weigh -0.125.
  EXPECT_EQ(table.Apply(place)[0], -0.125);
  table.isPlain = false;
  EXPECT_EQ(table.Apply(place)[0], -0.125);
  // Interpolate keeps to the cell even with the flag set.
  EXPECT_EQ(table.Interpolate(place)[0], 0);
}

}  // namespace
