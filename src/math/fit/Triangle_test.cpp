/*
 * Checks distances and line crossings on one right triangle in the plane z = 0, and the support
 * hull on a unit square, where the results can be worked out by hand.
 */
#include "math/fit/Triangle.h"

#include <cmath>

#include "base/core/Error_test.h"
#include "math/fit/SupportHull.h"

namespace {

BVVector Point(double x, double y, double z) {
  return BVVector::Of(x, y, z);
}

TEST(Triangle, DistanceAndRay) {
  BVTriangle triangle;
  SetTriangle(triangle, Point(0, 0, 0), Point(1, 0, 0), Point(0, 1, 0));
  // The cases are a foot inside, then points beyond the long side, the side at x = 0 and the side
  // at y = 0, and last one beyond the origin, where two shares are negative.
  const struct {
    BVVector point, nearest;
  } kCases[] = {
      {Point(0.25, 0.25, 1), Point(0.25, 0.25, 0)}, {Point(2, 0, 0), Point(1, 0, 0)},
      {Point(1, 1, 1), Point(0.5, 0.5, 0)},         {Point(-1, 0.5, 0), Point(0, 0.5, 0)},
      {Point(0.5, -2, 0), Point(0.5, 0, 0)},        {Point(-1, -1, 0), Point(0, 0, 0)},
  };
  for (const auto& [point, nearest] : kCases) {
    BVVector found;
    EXPECT_NEAR(DistanceToTriangle(triangle, point, &found), Distance(point, nearest), 1e-12);
    EXPECT_LT(MaxDistance(found, nearest), 1e-12);
  }
  BVVector hit;
  EXPECT_TRUE(IntersectRayTriangle(triangle, Point(0.25, 0.25, 1), Point(0, 0, 1), &hit));
  EXPECT_LT(MaxDistance(hit, Point(0.25, 0.25, 0)), 1e-12);
  // The shares 1 and 0.25 add up to 1.25, so the triangle is missed, yet the place in the plane is
  // still reported.
  EXPECT_FALSE(IntersectRayTriangle(triangle, Point(1, 0.25, 1), Point(0, 0, 2), &hit));
  EXPECT_LT(MaxDistance(hit, Point(1, 0.25, 0)), 1e-12);
  // This direction is parallel to the plane, and the hit of the call before has to be cleared.
  EXPECT_FALSE(IntersectRayTriangle(triangle, Point(0, 0, 1), Point(1, 1, 0), &hit));
  EXPECT_EQ(hit.GetDim(), 0);
}

TEST(SupportHull, OfACube) {
  BVSupportHull hull;
  FillHullDirections(hull.directions, 2, 3);
  EXPECT_EQ(hull.directions.GetCols(), 8);
  EXPECT_LT(MaxDistance(hull.directions.GetColumn(0), BVVector::Of(-M_SQRT1_2, -M_SQRT1_2)), 1e-15);
  // The last coordinate changes fastest: grid point 3 is (0.5, 0), seen from the centre (0, -1).
  EXPECT_EQ(hull.directions.GetColumn(3), BVVector::Of(0, -1));

  BVMatrix points(2, 6, 9);  // the centre, the corners, one of them again
  points.SetValues(2, 6, 0.5, 0, 1, 0, 1, 1, 0.5, 0, 0, 1, 1, 1);
  const BVArray<i32> extreme = BuildSupportHull(hull, points);
  // Ordered by direction: column 1 is farthest in the first two, 3 in the next, then 2 and 4.
  // Column 5 repeats 4 and only equals its reach, and the centre is never farthest.
  EXPECT_EQ(std::vector<i32>(extreme.begin(), extreme.end()), (std::vector<i32>{1, 3, 2, 4}));
  EXPECT_NEAR(FindHullExcess(hull, points.GetColumn(4)).excess, 0, 1e-15);
  // The centre is 0.5 from each side and farther from the corners, so a side comes closest.
  EXPECT_EQ(FindHullExcess(hull, points.GetColumn(0)).excess, -0.5);
  EXPECT_EQ(FindHullExcess(hull, BVVector::Of(1.5, 0.5)).excess, 0.5);
}

}  // namespace
