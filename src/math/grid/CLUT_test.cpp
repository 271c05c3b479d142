/*
 * Checks BVCLUT and ExtendGridCorrectionWeights on small tables in local arrays. The cases cover
 * the numbering of points, the conversion of samples in both directions, the refusal of points and
 * buffers that do not fit, and the spreading of weights.
 */
#include "math/grid/CLUT.h"

#include <cmath>

#include "base/core/Error_test.h"

namespace {

TEST(CLUT, NumbersItsPoints) {
  BVCLUT table;
  EXPECT_EQ(table.GetGridPointCount(), 0);
  table.SetInputChannelCount(3);
  EXPECT_EQ(table.GetGridPointCount(), 8);
  table.SetGridSize(2, 5);
  table.SetInputChannelCount(4);
  // The new fourth channel copies the 5 just given to the third.
  EXPECT_EQ(table.GetGridSize(3), 5);

  table.SetGridSizes(BVArray<i32>{3, 5, 1});
  for (i32 point = 0; point < 15; ++point) {
    const BVArray<i32> position = table.GetGridPosition(point);
    EXPECT_TRUE(table.IsValidPosition(position));
    // The last channel has size 1 and adds nothing, so only the first two count.
    EXPECT_EQ(position[0] * 5 + position[1], point);
    EXPECT_EQ(table.GetGridIndex(position), point);
  }
  // Point 7 has the position 1, 2, 0, which gives 1 / 2 and 2 / 4.
  EXPECT_EQ(table.GetPointCoordinates(7), BVVector::Of(0.5, 0.5, 0));
  EXPECT_FALSE(table.IsValidPosition(BVArray<i32>{2, 5, 0}));
  EXPECT_FALSE(table.IsValidPosition(BVArray<i32>{2, 4}));
  table.SetGridSizes(BVArray<i32>{3, 5});
  // Corner 2 is binary 10, one step in the first channel: 1 * 5 + 0 on top of base 4.
  EXPECT_EQ(table.GetCornerIndex(2, 4), 9);
  EXPECT_EQ(table.GetCornerIndex(3, 4), 10);

  table.SetGridSizes(12, 65);  // more than 64 bits hold
  EXPECT_EQ(table.GetGridPointCount(), INT64_MAX);
  table.SetGridSize(1, 0);
  EXPECT_EQ(table.GetGridPointCount(), 0);
  // Working back from the last channel, the division meets the size 0 in channel 1.
  EXPECT_ERROR(BVError::IndexError, table.GetGridPosition(0));
}

// Writing cuts off, so a quotient that came back a trace too small would lose a whole step. That
// is why all 65536 and all 256 values make the trip.
TEST(CLUT, SamplesSurviveBeingReadAndWritten) {
  u16 samples[65536], copy[65536] = {};
  u8 bytes[256], byteCopy[256] = {};
  for (i32 i = 0; i < 65536; ++i) samples[i] = static_cast<u16>(i);
  for (i32 i = 0; i < 256; ++i) bytes[i] = static_cast<u8>(i);
  BVCLUT from, to;
  auto copyAll = [&](i32 width, void* src, void* dst, i32 size, i32 points) {
    for (BVCLUT* table : {&from, &to}) {
      table->SetGridSizes(1, points);
      table->SetChannelCount(4);
      table->SetBytesPerSample(width);
      table->SetData(table == &from ? src : dst, size);
    }
    for (i32 i = 0; i < points; ++i) to.SetNormalized(i, from.GetNormalized(i));
  };
  // 16384 points of 4 channels hold exactly the 65536 samples.
  copyAll(2, samples, copy, sizeof samples, 16384);
  EXPECT_EQ(std::memcmp(samples, copy, sizeof copy), 0);
  EXPECT_EQ(from.GetNormalized(16383)[3], 1);
  copyAll(1, bytes, byteCopy, sizeof bytes, 64);
  EXPECT_EQ(std::memcmp(bytes, byteCopy, sizeof bytes), 0);

  // to still views byteCopy with one byte for each sample; the comparison above had to come first.
  to.SetNormalized(0, BVVector::Of(1.2, 0.5, -3, NAN));
  BVArray<u8> values(4);
  to.GetValues8(0, values);
  EXPECT_EQ(values[0], 255);
  EXPECT_EQ(values[1], 127);  // cut off, not rounded
  EXPECT_EQ(values[2] + values[3], 0);
}

TEST(CLUT, NeverReachesBehindItsSamples) {
  u16 samples[12] = {};
  BVCLUT table;
  table.SetGridSizes(2, 2);
  table.SetChannelCount(3);
  table.SetBytesPerSample(2);
  // Four points of 3 * 2 bytes need 24. Point 2 ends at byte 18 and can be written, point 3
  // cannot.
  table.SetData(samples, 23);  // the last sample is cut
  BVArray<u16> values(3);
  table.SetValues16(2, values);
  EXPECT_ERROR(BVError::IndexError, table.GetValues16(3, values));
  EXPECT_ERROR(BVError::IndexError, table.SetNormalized(3, BVVector(3)));
  EXPECT_ERROR(BVError::IndexError, table.GetNormalized(-1));
  // The stated size now has room for point 4, so it is the grid of 2 * 2 points that must refuse
  // it.
  table.SetData(samples, 1000);
  EXPECT_ERROR(BVError::IndexError, table.GetNormalized(4));
  EXPECT_ERROR(BVError::IndexError, table.SetNormalized(0, BVVector(2)));
  EXPECT_ERROR(BVError::IndexError, table.SetValues16(0, BVArray<u16>(2)));
  // Large enough for the three channels, so that only the width can be wrong.
  BVArray<u8> bytes(3);
  EXPECT_ERROR(BVError::ArgErr, table.GetValues8(0, bytes));
}

TEST(CLUT, CorrectionsSpreadToThePointsBeyond) {
  BVArray<i32> indices{1, 3, 2};
  BVVector weights = BVVector::Of(0.5, 0, 0.5);
  ExtendGridCorrectionWeights(BVArray<i32>{4}, indices, weights);
  // Point 3 goes because of its weight 0. Points 1 and 2 stay and add the images 2 * 1 - 2 = 0 and
  // 2 * 2 - 1 = 3.
  ASSERT_EQ(indices.GetCount(), 4);
  EXPECT_EQ(indices[2], 0);
  EXPECT_EQ(indices[3], 3);
  // The share is 0.5 * 0.5 * 0.5 = 0.125; each point gains one and loses half of the other.
  const double half = 0.5 + 0.125 - 0.0625;
  EXPECT_EQ(weights, BVVector::Of(half, half, -0.0625, -0.0625));
  // No points outside the grid.
  indices = BVArray<i32>{0, 1};
  weights = BVVector::Of(0.5, 0.5);
  // The images would be -1 and 2, both outside a channel of size 2.
  ExtendGridCorrectionWeights(BVArray<i32>{2}, indices, weights);
  EXPECT_EQ(indices.GetCount(), 2);
  EXPECT_EQ(weights.GetSum(), 1);
}

}  // namespace
