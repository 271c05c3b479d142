// A convex set of points, such as a gamut, described by how far it reaches along a fixed set of
// directions. Plain records; reading them changes nothing.
#pragma once

#include "math/linear/Matrix.h"

struct BVSupportHull {
  BVMatrix directions;  // one unit vector in each column; its type is that of the points
  BVVector support;     // how far the set reaches along each of them
};

// Adds the directions from the centre of a cube to the grid points on its surface, with `steps` of
// them along each side. Fewer than 2 steps have no surface and add nothing.
void FillHullDirections(BVMatrix& directions, i32 dim, i32 steps);

BVVector ProjectOnDirections(const BVMatrix& directions, const BVVector& point);
// How far the points reach along each direction, and the first column that reaches as far.
BVVector CalcSupport(const BVMatrix& directions, const BVMatrix& points, BVArray<i32>& columns);

// From the points and the directions that the hull has. Answers the columns of those points that
// reach farthest in at least one direction, each once.
BVArray<i32> BuildSupportHull(BVSupportHull& hull, const BVMatrix& points);

// The direction in which a point passes the hull most, or comes closest to doing so.
struct BVHullExcess {
  i32 direction = 0;
  double excess = 0;  // above 0 outside the hull
};
BVHullExcess FindHullExcess(const BVSupportHull& hull, const BVVector& point);
