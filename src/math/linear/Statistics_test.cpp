/*
 * Checks statistics, column sorting, curve tools and plane geometry on small inputs whose results
 * can be worked out by hand. Exact comparison is used where the arithmetic comes out exactly, and
 * a tolerance where roots or smoothing round. Several cases reuse an object that already holds
 * data, to show that a new call replaces the old contents.
 */
#include "math/linear/Statistics.h"

#include <cmath>
#include <vector>

#include "base/core/Error_test.h"
#include "math/linear/CurveTools.h"
#include "math/linear/Geometry.h"
#include "math/linear/SortColumns.h"

namespace {

using List = std::vector<double>;

BVVector Make(const List& values) {
  return BVVector(static_cast<i32>(values.size()), 0, values.data());
}
List Values(const BVVector& v) {
  return {v.begin(), v.end()};
}

TEST(Statistics, OfRunningNumbers) {
  RunningStatistics statistics;
  EXPECT_EQ(statistics.GetMean() + statistics.GetStdDev() + statistics.GetRMS(), 0);
  EXPECT_EQ(statistics.GetMaxIndex(), -1);
  // The sum is 2 and the squares add up to 44: mean 0.5, mean square 11, variance 11 - 0.25. The
  // number 3 occurs twice, and index 0 is the first of them.
  for (const double x : {3, 1, 3, -5}) statistics.Add(x);
  EXPECT_EQ(statistics.GetMean(), 0.5);
  EXPECT_EQ(statistics.GetMax(), 3);
  EXPECT_EQ(statistics.GetMaxIndex(), 0);
  EXPECT_EQ(statistics.GetMin(), -5);
  EXPECT_EQ(statistics.GetMinIndex(), 3);
  EXPECT_EQ(statistics.GetRMS(), std::sqrt(11));
  EXPECT_NEAR(statistics.GetStdDev(), std::sqrt(10.75), 1e-15);

  BVMatrix a(2, 2), b(2, 3);
  // The columns of b are (3, 4), (0, 1) and (9, 9). Against the two zero columns of a the
  // distances are 5 and 1; the third column has no partner and is ignored.
  b.SetValues(2, 3, 3, 0, 9, 4, 1, 9);
  CalcDistanceStatistics(statistics, a, b);
  // The four numbers added above are gone, otherwise this would be 6.
  EXPECT_EQ(statistics.GetCount(), 2);
  EXPECT_EQ(statistics.GetMax(), 5);
  EXPECT_EQ(statistics.GetMin(), 1);
  // With the arguments exchanged the first matrix has a column without a partner.
  EXPECT_ERROR(BVError::IndexError, ColumnDistances(b, a));
}

TEST(Statistics, MediansAndTrimmedMeans) {
  EXPECT_EQ(Median(Make({4, 1, 3, 2})), 2.5);
  EXPECT_EQ(Median(Make({9, 1, 3})), 3);
  // One value goes at each end, 1 and 100, so the outlier has no influence on the mean of 2, 3 and
  // 4.
  EXPECT_EQ(TrimmedMean(Make({100, 2, 3, 4, 1})), 3);
  EXPECT_EQ(TrimmedMean(Make({1, 5})), 3);
  EXPECT_EQ(Median(BVVector()) + TrimmedMean(BVVector()) + CalcDeviation(Make({4})), 0);
  EXPECT_EQ(CalcDeviation(Make({1, 3, 1, 3})), 2);
}

TEST(Statistics, CombinesElementByElement) {
  // The 7 lies beyond the dimension of the first vector and is left out.
  const BVArray<BVVector> vectors = {Make({1, 10}), Make({2, 20, 7}), Make({30, 60})};
  EXPECT_EQ(Values(CombineVectors(kCombineMean, vectors)), (List{11, 30}));
  EXPECT_EQ(Values(CombineVectors(kCombineMedian, vectors)), (List{2, 20}));
  // Of three values one is dropped at each end, so the trimmed mean equals the median here.
  EXPECT_EQ(Values(CombineVectors(kCombineDefault, vectors)), (List{2, 20}));
  EXPECT_ERROR(BVError::UndefProc, CombineVectors(5, vectors));
  // Element 1 is missing from the second vector, which shows only when the loop gets there.
  EXPECT_ERROR(BVError::IndexError, CombineVectors(1, {Make({1, 2}), Make({1})}));
  // Without vectors the method is not looked at, so even an unknown one gives an empty result.
  EXPECT_EQ(CombineVectors(5, {}).GetDim(), 0);
  const BVArray<BVMatrix> matrices = {BVMatrix(vectors[0]), BVMatrix(vectors[2])};
  EXPECT_EQ(CombineMatrices(kCombineMean, matrices).GetColumn(0), Make({15.5, 35}));

  BVMatrix a;
  a.SetValues(2, 3, 1, 5, 3, -1, 0, 4);
  EXPECT_EQ(RowMeans(a), Make({3, 1}));
  EXPECT_EQ(RowMaxima(a), Make({5, 4}));
  EXPECT_EQ(RowMinima(a), Make({1, -1}));
}

TEST(SortColumns, MovesWhatBelongsTogether) {
  BVVector keys = Make({3, 1, 2}), companion = Make({30, 10, 20});
  BVSortRefVector(&keys, &companion).ShellSort();
  EXPECT_EQ(companion, Make({10, 20, 30}));

  BVMatrix a;
  a.SetValues(2, 3, 3, 0, 1, 4, 2, 1);
  BVSortMatrixColsByLength(&a).ShellSort();
  // The columns (3, 4), (0, 2) and (1, 1) have the lengths 5, 2 and the root of 2, so their order
  // is reversed.
  EXPECT_EQ(a.GetRow(0), Make({1, 0, 3}));

  a.SetValues(2, 4, 2, 1, 2, 1, 5, 9, 4, 9);
  BVArray<i32> index = {0, 1, 2, 3};
  BVSortMatrixColsIndex(&a, &index).ShellSort();
  // Columns 1 and 3 are both (1, 9) and may come in either order from ShellSort, so only the last
  // two places are checked. InitSortedColumnIndex fixes that order, and its whole result is
  // compared.
  EXPECT_EQ(index[2], 2);
  EXPECT_EQ(index[3], 0);
  const BVArray<i32> sorted = InitSortedColumnIndex(a);
  EXPECT_EQ(std::vector<i32>(sorted.begin(), sorted.end()), (std::vector<i32>{1, 3, 2, 0}));
  // The NaN at position 2 goes last, and the equal values at 0 and 3 keep their order.
  const BVArray<i32> rising = SortedIndexArray(Make({2, 1, std::nan(""), 2, 0}));
  EXPECT_EQ(std::vector<i32>(rising.begin(), rising.end()), (std::vector<i32>{4, 1, 0, 3, 2}));
}

TEST(CurveTools, SmoothsOnlyWhereTheDirectionChanges) {
  List straight;
  for (i32 i = 0; i <= 20; ++i) straight.push_back(i / 20.0);
  EXPECT_EQ(Values(SmoothMonotone(Make(straight))), straight);

  List bump = straight;
  // The neighbours are 0.45 and 0.55, so the curve now falls after position 10 and needs
  // smoothing.
  bump[10] = 0.9;
  const BVVector smooth = SmoothMonotone(Make(bump));
  for (i32 i = 1; i <= 20; ++i) EXPECT_GE(smooth[i], smooth[i - 1]) << i;
  EXPECT_NEAR(smooth[10], 0.5, 0.1);

  // Plateaus at the ends stay.
  List steps = {0, 0, 0, 0.6, 0.3, 0.8, 1, 1};
  const BVVector ends = SmoothMonotone(Make(steps));
  for (const i32 i : {0, 1, 2, 6, 7}) EXPECT_EQ(ends[i], steps[static_cast<u32>(i)]);
  EXPECT_EQ(SmoothMonotone(Make({1, 1, 1, 1})), Make({1, 1, 1, 1}));
  EXPECT_EQ(LimitByNeighbours(0, 1, 9, 3, 4), 2);
}

TEST(CurveTools, ScalesPeaksAndSpreadsValues) {
  EXPECT_EQ(ScalePeakTo(Make({0, 2, 4, 2, 0}), 8), Make({0, 4, 8, 4, 0}));
  // The peak is the last value here: it stays 4 while the middle one is doubled.
  EXPECT_EQ(ScalePeakTo(Make({0, 2, 4}), 8), Make({0, 4, 4}));
  // Halfway between the ends 0 and 10 lies 5, and 3 is the value nearest to it.
  EXPECT_EQ(SelectSpreadValues(Make({0, 1, 2, 3, 10}), 3), Make({0, 3, 10}));
  EXPECT_EQ(SelectSpreadValues(Make({0, 1, 2, 3, 4, 5, 6, 7, 8}), 5), Make({0, 2, 4, 6, 8}));
  EXPECT_EQ(SelectSpreadValues(Make({4, 5}), 1), Make({4}));
  EXPECT_EQ(SelectSpreadValues(Make({4, 5}), 3), Make({4, 5}));
  EXPECT_EQ(SelectSpreadValues(Make({4, 5}), 0).GetDim(), 0);
}

TEST(CurveTools, NarrowsBounds) {
  BVVector lower, upper;
  // The eigenvalues of (2, 1; 1, 2) are 1 and 3.
  const BVVector two = Make({2}), one = Make({1});
  NarrowChannelBounds(lower, upper, two, two, two, two, one);
  EXPECT_EQ(lower, Make({1}));
  EXPECT_EQ(upper, Make({3}));
  // A limit 2 below d lifts the lower bound to d - a^2 / 2.
  NarrowChannelBounds(lower, upper, Make({0}), two, two, two, one);
  EXPECT_EQ(lower, Make({1.5}));
  // A limit 4 above c pushes the upper bound down to c + a^2 / 4.
  NarrowChannelBounds(lower, upper, two, two, two, Make({6}), one);
  EXPECT_EQ(upper, Make({2.25}));
}

TEST(Geometry, AnglesAndPerpendiculars) {
  EXPECT_NEAR(CosineOfAngle(Make({1, 0}), Make({2, 2})), std::sqrt(0.5), 1e-15);
  EXPECT_EQ(CosineOfAngle(Make({1, 0}), Make({0, 0})), 0);
  EXPECT_EQ(Cross2DSign(1, 0, 0, 1), 1);
  EXPECT_EQ(Cross2DSign(1, 0, 0, -1), -1);
  EXPECT_EQ(Cross2DSign(1, 2, 2, 4), 0);
  // The foot lies beyond the second point, so the line is meant and not just the piece between the
  // points.
  EXPECT_EQ(PerpendicularFoot(Make({0, 0}), Make({2, 0}), Make({5, 7})), Make({5, 0}));
  // Two equal points give no direction; the answer is then that point.
  EXPECT_EQ(PerpendicularFoot(Make({1, 2}), Make({1, 2}), Make({5, 7})), Make({1, 2}));
}

}  // namespace
