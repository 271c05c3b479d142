/*
 * Checks which points the finders choose, by their indexes, on small sets whose answers can be
 * worked out by hand. Points are columns of a matrix; a shared helper gives them to a finder and
 * turns its answer into a plain list, so the order of the indexes is compared too. The sector
 * search is also run on random charts against a slow search written here.
 */
#include "math/fit/FindInterpolationPoints.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <random>
#include <vector>

#include "base/core/Error_test.h"

namespace {

// Element i goes to row i % dim of column i / dim, so with dim 2 the list {6, 0, 2, 0} gives the
// points (6, 0) and (2, 0). The number of elements must be a multiple of dim, since the columns
// are counted by a division that rounds down.
BVMatrix MakePoints(i32 dim, std::initializer_list<double> elements) {  // point after point
  BVMatrix points(dim, static_cast<i32>(elements.size()) / dim);
  i32 i = 0;
  for (const double x : elements) {
    points.At(i % dim, i / dim) = x;
    ++i;
  }
  return points;
}

using List = std::vector<i32>;

// The finder is taken by value, so a test can use a const one several times with other points.
template <class Finder>
List Find(Finder finder, const BVMatrix& points, const BVVector& in) {
  finder.SetSrcPoints(points);
  const BVArray<i32> found = finder.Find(in);
  return List(found.begin(), found.end());
}

TEST(FindInterpolationPoints, Nearest) {
  const BVMatrix line = MakePoints(1, {5, 1, 9, 2, 4, 2});
  const BVVector zero(1);
  // The smallest distances are 1, 2 and 2, at indexes 1, 3 and 5. The expected list is not sorted
  // by distance, so this also holds the finder to its order.
  EXPECT_EQ(Find(BVFindNearestPoints(3, 0, 0), line, zero), (List{5, 1, 3}));
  EXPECT_EQ(Find(BVFindNearestPoints(9, 0, 0), line, zero).size(), 6u);
  // The point at 1 lies below the lower limit of 1.5, which leaves the two at 2 as the nearest.
  EXPECT_EQ(Find(BVFindNearestPoints(2, 1.5, 4.5), line, zero), (List{3, 5}));
  EXPECT_EQ(Find(BVFindNearestPoints(0, 0, 0), line, zero).size(), 0u);

  // Of two dark colours the one that differs in cyan is nearer than that with less black.
  const BVMatrix dark = MakePoints(4, {40, 0, 0, 100, 0, 0, 0, 80, 0, 0, 0, 0});
  const BVVector black = BVVector::Of(0, 0, 0, 100);
  // Plain distances from black are 40, 20 and 100, so index 1 would win without the weight.
  EXPECT_EQ(Find(BVFindNearestPointsWeightBlack(1, 0, 0), dark, black), (List{0}));
  EXPECT_EQ(Find(BVFindNearestPoints(1, 0, 0), dark, black), (List{1}));
}

// The search point by point, with a comparison in each sector.
List FindInSectorsPlainly(const BVMatrix& points, const BVVector& in, double epsilon) {
  // Bit c of a sector's number is set for the side where coordinate c is smaller than the input's.
  const u32 sectors = 1U << points.GetRows();
  std::vector<i32> best(sectors, -1);
  std::vector<double> distances(sectors, DBL_MAX);
  for (i32 i = 0; i < points.GetCols(); ++i) {
    const BVVector way = points.GetColumn(i) - in;
    const double distance = way.Length();
    // A point this close ends the search alone, even if others were found before it.
    if (distance < epsilon) return {i};
    for (u32 sector = 0; sector < sectors; ++sector) {
      bool isThere = distance < distances[sector];
      for (i32 c = 0; c < in.GetDim(); ++c) {
        // A coordinate nearer than epsilon counts for both sides: with epsilon 0.1 a way of (-10,
        // 0) fits sectors 1 and 3. One point can therefore win several sectors, which is why the
        // result drops repeated indexes.
        if (std::fabs(way[c]) >= epsilon && (way[c] < 0) != (sector >> c & 1)) isThere = false;
      }
      if (isThere) best[sector] = i, distances[sector] = distance;
    }
  }
  List result;
  for (const i32 i : best) {
    if (i >= 0 && std::find(result.begin(), result.end(), i) == result.end()) result.push_back(i);
  }
  return result;
}

TEST(FindInterpolationPoints, Sectors) {
  std::mt19937 random(1);
  for (i32 run = 0; run < 200; ++run) {
    const i32 dim = 1 + run % 5;
    BVMatrix points(dim, 100);
    // Steps of 10, as charts have them, so that many lie beside the input or equally near.
    for (i32 i = 0; i < 100 * dim; ++i) points.GetBuffer()[i] = random() % 11 * 10;
    BVVector in(dim);
    // Inputs are multiples of 5, so a coordinate either meets a step of the chart or lies midway
    // between two, which makes equal distances frequent. On a tie the lower index has to win, as
    // the plain search replaces only on a smaller distance.
    for (i32 i = 0; i < dim; ++i) in[i] = random() % 21 * 5;
    EXPECT_EQ(Find(BVFindNextSectorPoints(0.1, 0, 0), points, in),
              FindInSectorsPlainly(points, in, 0.1))
        << run;
  }
  EXPECT_ERROR(6, Find(BVFindNextSectorPoints(0.1, 0, 0), BVMatrix(17, 1), BVVector(17)));
}

TEST(FindInterpolationPoints, HiddenPoints) {
  // Three on a ray, one aside, one behind the input.
  const BVMatrix points = MakePoints(2, {6, 0, 2, 0, 4, 0, 0, 5, -9, 0});
  EXPECT_EQ(Find(BVFindConvexHullPoints(0.1, 0, 0), points, BVVector(2)), (List{1, 3, 4}));
  // The limits work before the hiding: (2, 0) is too near and (-9, 0) too far, so (4, 0) is now
  // the first on its ray and hides (6, 0).
  EXPECT_EQ(Find(BVFindConvexHullPoints(0.1, 3, 8), points, BVVector(2)), (List{2, 3}));
  EXPECT_EQ(Find(BVFindConvexHullPoints(0.1, 0, 0), points, BVVector(2, 0, 4.05)), (List{2}));
}

TEST(FindInterpolationPoints, SectorsFirstThenWhatIsNotHidden) {
  const BVMatrix around = MakePoints(2, {1, 1, -1, 1, 1, -1, -1, -1, 0.5, 3});
  // The last point shares a sector with (1, 1) and is farther away, so it stays out.
  EXPECT_EQ(Find(BVAutoFindPoints(0.1, 0, 0), around, BVVector(2)).size(), 4u);
  const BVMatrix beside = MakePoints(2, {1, 2, 2, 1});  // both in one sector
  EXPECT_EQ(Find(BVAutoFindPoints(0.1, 0, 0), beside, BVVector(2)), (List{0, 1}));
  // The sector search refuses 17 dimensions already, so 36 must be handled without it.
  BVMatrix spectra(36, 3);
  spectra.Fill(1);
  for (i32 i = 0; i < 3; ++i) spectra.At(i, i) = -6;
  EXPECT_EQ(Find(BVAutoFindPoints(0.1, 0, 0), spectra, BVVector(36)).size(), 3u);
}

TEST(FindInterpolationPoints, Borders) {
  const BVMatrix points = MakePoints(2, {0, 0, 0, 50, 50, 50, 100, 100});
  const BVFindBorderPoints finder(BVVector(2), BVVector::Of(100, 100));
  EXPECT_EQ(Find(finder, points, BVVector::Of(20, 20)).size(), 4u);
  // An input on the border first == 0 may use only points on that border; (20, 20) touches none
  // and gets all four.
  EXPECT_EQ(Find(finder, points, BVVector::Of(0, 20)), (List{0, 1}));
  EXPECT_EQ(Find(finder, points, BVVector::Of(100, 100)), (List{3}));
}

}  // namespace
