/*
 * Checks the point set functions against hand-worked matrices and, for the nearest column, against
 * a plain search over random points. Small matrices are written row by row, so a column's elements
 * stand apart in the lists: in a 2 by 6 matrix, column 1 is made of the second and the eighth
 * number. The random cases use a fixed seed and repeat from run to run. Error cases stand beside
 * the results they belong to.
 */
#include "math/linear/PointSet.h"

#include <cfloat>
#include <cmath>
#include <random>
#include <vector>

#include "base/core/Error_test.h"

namespace {

using Indices = std::vector<i32>;

BVMatrix Make(i32 rows, i32 cols, const std::vector<double>& values, u32 type = 0) {
  BVMatrix result(rows, cols, type);
  std::copy(values.begin(), values.end(), result.GetBuffer());
  return result;
}

// Turns the library's array into a standard vector, which the test macros can compare and print.
Indices Values(const BVArray<i32>& a) {
  return {a.begin(), a.end()};
}

// Points of a coarse grid, so that many are equal or equally far away.
BVMatrix RandomPoints(i32 rows, i32 cols, std::mt19937& random) {
  BVMatrix result(rows, cols);
  // The values are 0, 0.25, 0.5, 0.75 and 1. Their differences and squares are exact in binary, so
  // equal distances compare as equal and ties really occur.
  for (i32 i = 0; i < rows * cols; ++i) result.GetBuffer()[i] = random() % 5 / 4.0;
  return result;
}

TEST(PointSet, FindsTheNearestColumn) {
  std::mt19937 random(6);
  for (i32 run = 0; run < 200; ++run) {
    const i32 rows = 1 + random() % 5, cols = random() % 400;
    const BVMatrix a = RandomPoints(rows, cols, random);
    BVVector point = RandomPoints(rows, 1, random).GetColumn(0);
    // Every second run moves the point off the grid, so that exact hits and mere nearness are both
    // tried.
    if (run % 2) point += 0.1;
    BVArray<i32> candidates;
    i32 best = -1, bestCandidate = -1;
    double distance = DBL_MAX, candidateDistance = DBL_MAX;
    for (i32 i = 0; i < cols; ++i) {
      const double d = SquaredDistance(a.GetColumn(i), point);
      // The strict comparison keeps the first of equally close columns, as the function promises.
      if (d < distance) distance = d, best = i;
      if (random() % 3) continue;
      // The count is read before the column is added, so it is the position that this column is
      // about to get in the list.
      if (d < candidateDistance) candidateDistance = d, bestCandidate = candidates.GetCount();
      candidates.Add(i);
    }
    double found = 0;
    ASSERT_EQ(FindNearestColumn(a, point, &found), best);
    EXPECT_EQ(found, std::sqrt(distance));
    ASSERT_EQ(FindNearestColumn(a, point, &found, &candidates), bestCandidate);
    EXPECT_EQ(found, std::sqrt(candidateDistance));
  }
  const BVArray<i32> outside = {7};
  // A point of dimension 3 fits no column of 2 rows: that is "none", whereas a candidate outside
  // the matrix raises an error.
  EXPECT_EQ(FindNearestColumn(BVMatrix(2, 3), BVVector(3)), -1);
  EXPECT_ERROR(BVError::IndexError,
               FindNearestColumn(BVMatrix(2, 3), BVVector(2), nullptr, &outside));
}

TEST(PointSet, ConcatenatesAndQuantizes) {
  const BVMatrix a = Make(2, 1, {1, 2}, 5), b = Make(2, 2, {3, 4, 5, 6}, 6);
  EXPECT_EQ(ConcatColumns(a, b), Make(2, 3, {1, 3, 4, 2, 5, 6}));
  EXPECT_EQ(ConcatColumns(a, b).GetType(), 5u);
  EXPECT_EQ(ConcatColumns(BVMatrix(), b).GetType(), 6u);
  EXPECT_EQ(ConcatColumns(a, BVMatrix()), a);
  EXPECT_ERROR(BVError::IndexError, ConcatColumns(a, BVMatrix(3, 1)));
  // In steps of 0.5 the values are 1.48, 1.52 and -0.6, which round to 1, 2 and -1.
  EXPECT_EQ(QuantizeMatrix(Make(1, 3, {0.74, 0.76, -0.3}), 0.5), Make(1, 3, {0.5, 1, -0.5}));
  EXPECT_TRUE(MatricesEqualWithin(a, a + 0.25, 0.25));
  EXPECT_FALSE(MatricesEqualWithin(a, a + 0.25, 0.2));
}

TEST(PointSet, FindsAndRemovesDuplicates) {
  BVMatrix a = Make(2, 6, {1, 2, 1, 3, 2, 1, 1, 2, 1, 3, 2, 1});
  BVMatrix b = Make(1, 6, {10, 20, 30, 40, 50, 60});
  // The columns are 1, 2, 1, 3, 2, 1 in both rows. Column 3 has no twin and is missing from the
  // groups.
  EXPECT_EQ(Values(FindDuplicateColumns(a, 0)), (Indices{0, 2, 5, -1, 1, 4}));
  RemoveDuplicateColumns(a, b, 0);
  EXPECT_EQ(a, Make(2, 3, {1, 2, 3, 1, 2, 3}));
  EXPECT_EQ(b, Make(1, 3, {10, 20, 40}));

  // Values that the tolerance makes one; the kept column keeps its own.
  BVMatrix c = Make(1, 3, {0.74, 5, 0.6});
  // The same matrix goes in as both arguments, and its columns must still be dropped only once.
  // 0.74 and 0.6 both round to 0.5.
  RemoveDuplicateColumns(c, c, 0.5);
  EXPECT_EQ(c, Make(1, 2, {0.74, 5}));
}

TEST(PointSet, LooksUpColumns) {
  const BVMatrix keys = Make(2, 4, {3, 1, 2, 1, 0, 0, 0, 0});
  const BVMatrix values = Make(1, 4, {30, 10, 20, 11}, 7);
  const BVMatrix queries = Make(2, 5, {1, 3, 1, 1, 2, 0, 0, 0, 0, 0});
  const BVMatrix found = LookupColumnsByMatch(values, keys, queries, 0);
  // The key (1, 0) stands in columns 1 and 3, with the values 10 and 11. The first query for it
  // gets 10, the next two get 11.
  EXPECT_EQ(found, Make(1, 5, {10, 30, 11, 11, 20}));
  EXPECT_EQ(found.GetType(), 7u);
  EXPECT_TRUE(ContainsColumns(keys, queries, 0));
  EXPECT_FALSE(ContainsColumns(queries, keys + 0.1, 0));
  // With steps of 0.5 the added 0.1 rounds away: 3.1 becomes 3 and 0.1 becomes 0.
  EXPECT_TRUE(ContainsColumns(queries, keys + 0.1, 0.5));
  EXPECT_FALSE(ContainsColumns(keys, Make(1, 1, {1}), 0));
  EXPECT_ERROR(BVError::NotFound, LookupColumnsByMatch(values, keys, queries + 0.1, 0));
}

TEST(PointSet, GridPoints) {
  // 5 is 1 * 3 + 2, so the digits are 1 and 2; divided by the 2 gaps of a side they give 0.5 and
  // 1.
  EXPECT_EQ(CalcGridPoint(5, 2, 3), BVVector::Of(0.5, 1));
  EXPECT_EQ(CalcGridPoint(0, 3, 2), BVVector(3));
}

}  // namespace
