// A triangle in a space of any dimension, one piece of the surface of a gamut. A plain record;
// reading it changes nothing.
#pragma once

#include "math/linear/Matrix.h"

struct BVTriangle {
  BVMatrix inverseBasis;  // from a point, seen from the origin, to its shares of both sides
  BVVector origin, cornerA, cornerB;
};

void SetTriangle(BVTriangle& triangle, const BVVector& origin, const BVVector& a,
                 const BVVector& b);
// Where the foot of the perpendicular lies outside, the nearest point is sought on the first side
// that it lies beyond. Past an obtuse corner another side may be nearer: on a closed surface that
// side belongs to a neighbour as well, which then is the nearest triangle.
double DistanceToTriangle(const BVTriangle& triangle, const BVVector& point,
                          BVVector* nearest = nullptr);
// Whether the line through a point meets the triangle, in front of or behind the point. `hit` is
// where it meets the plane, or empty for a parallel line. Points have three dimensions, or it is
// error 23.
bool IntersectRayTriangle(const BVTriangle& triangle, const BVVector& point,
                          const BVVector& direction, BVVector* hit = nullptr);
