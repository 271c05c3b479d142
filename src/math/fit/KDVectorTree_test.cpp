/*
 * Compares the tree with a plain scan over random points, then tries unusual input: no points,
 * sorted points, a NaN and wrong dimensions. The scan follows the same rules for ties and for
 * points level with the query, so the column numbers themselves can be compared.
 */
#include "math/fit/KDVectorTree.h"

#include <algorithm>
#include <limits>
#include <vector>

#include "base/core/Error_test.h"
#include "base/core/Random.h"

namespace {

using List = std::vector<i32>;

List Sorted(const BVArray<i32>& results) {
  List list(results.begin(), results.end());
  std::sort(list.begin(), list.end());
  return list;
}

// Against a look at every point. Coordinates on a coarse grid make equal points and equal
// distances.
TEST(KDVectorTree, FindsWhatAScanFinds) {
  BVRandom random;
  for (const i32 dim : {1, 2, 3, 4}) {
    BVMatrix points(dim, 600);
    for (i32 i = 0; i < dim * 600; ++i) points.GetBuffer()[i] = random.NextInt(0, 8);
    // Every third point leaves the grid on its first axis, so the sets mix repeated coordinates
    // with scattered ones.
    for (i32 i = 0; i < 600; i += 3) points.At(0, i) += random.NextFraction();
    std::vector<BVVector> columns;
    std::vector<bool> isNew;
    for (i32 i = 0; i < 600; ++i) {
      const BVVector point = points.GetColumn(i);
      // Searched before the point itself is added, so only the first of equal columns counts as
      // new.
      isNew.push_back(std::find(columns.begin(), columns.end(), point) == columns.end());
      columns.push_back(point);
    }
    BVKDVectorTree tree;
    EXPECT_EQ(tree.SetPoints(points), 600);
    for (i32 round = 0; round < 100; ++round) {
      BVVector query(dim), highest(dim);
      for (i32 i = 0; i < dim; ++i) {
        // Half steps put queries level with grid points, midway between them and outside the set.
        query[i] = random.NextInt(-2, 20) / 2.0;
        highest[i] = query[i] + random.NextInt(0, 4);
      }
      i32 nearest = -1;
      // Room for 2^4 orthants, the most that these dimensions need.
      std::vector<i32> orthants(16, -1);
      List inside;
      const auto distance = [&](i32 col) {
        return SquaredDistance(columns[static_cast<u32>(col)], query);
      };
      for (i32 col = 0; col < 600; ++col) {
        const BVVector& point = columns[static_cast<u32>(col)];
        i32 orthant = 0;
        bool isInside = true;
        for (i32 i = 0; i < dim; ++i) {
          orthant |= (point[i] < query[i]) << i;
          isInside &= query[i] <= point[i] && point[i] <= highest[i];
        }
        if (isInside && isNew[static_cast<u32>(col)]) inside.push_back(col);
        // The strict comparison keeps the lowest column at equal distance, as Best::Take does.
        // Repeated points therefore need no check here, unlike those in the box.
        if (nearest < 0 || distance(col) < distance(nearest)) nearest = col;
        i32& best = orthants[static_cast<u32>(orthant)];
        if (best < 0 || distance(col) < distance(best)) best = col;
      }
      tree.FindNearest(query);
      EXPECT_EQ(Sorted(tree.GetResults()), List{nearest});
      tree.FindInBox(query, highest);
      EXPECT_EQ(Sorted(tree.GetResults()), inside);
      tree.FindNearestPerOrthant(query);
      // What remains is in ascending order of orthant, as the tree answers it, so this comparison
      // goes without sorting.
      std::erase(orthants, -1);
      EXPECT_EQ(List(tree.GetResults().begin(), tree.GetResults().end()), orthants);
    }
  }
}

TEST(KDVectorTree, OddSets) {
  BVKDVectorTree tree;
  tree.FindNearest(BVVector(3));
  EXPECT_TRUE(tree.GetResults().IsEmpty());
  BVMatrix ramp(1, 50000);  // in order, and long
  for (i32 i = 0; i < 50000; ++i) ramp.At(0, i) = i;
  // Column 7 would be nearest to 7.4. Without it, 8 at a distance of 0.6 wins over 6 at 1.4.
  ramp.At(0, 7) = std::numeric_limits<double>::quiet_NaN();
  tree.SetPoints(ramp);
  tree.FindNearest(BVVector::Of(7.4));
  EXPECT_EQ(Sorted(tree.GetResults()), List{8});
  EXPECT_ERROR(23, tree.FindNearest(BVVector(2)));
  EXPECT_ERROR(23, tree.FindNearestPerOrthant(BVVector(2)));
  EXPECT_ERROR(7, tree.FindInBox(BVVector(1), BVVector()));
  tree.SetPoints(BVMatrix(36, 4));
  // The query has the right dimension, so that the limit on orthants raises the error and not
  // CheckQuery.
  EXPECT_ERROR(6, tree.FindNearestPerOrthant(BVVector(36)));
}

}  // namespace
