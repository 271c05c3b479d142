/*
 * Describes points by their shares of the two sides of a triangle. SetTriangle prepares the
 * inverse that DistanceToTriangle uses for each point, so it has to come first;
 * IntersectRayTriangle uses only the corners and inverts a basis of its own.
 */
#include "math/fit/Triangle.h"

#include <algorithm>

#include "math/fit/Spline.h"
#include "math/linear/Algebra.h"

void SetTriangle(BVTriangle& triangle, const BVVector& origin, const BVVector& a,
                 const BVVector& b) {
  BVMatrix basis(origin.GetDim(), 2);
  basis.SetColumn(0, a - origin);
  basis.SetColumn(1, b - origin);
  // Two columns in a larger space have no plain inverse. The pseudo-inverse gives the shares of
  // the nearest point in the plane instead.
  triangle = {PseudoInverse(basis, kNormalEquations, 1e-6), origin, a, b};
}

double DistanceToTriangle(const BVTriangle& triangle, const BVVector& point, BVVector* nearest) {
  const BVVector &o = triangle.origin, &a = triangle.cornerA, &b = triangle.cornerB;
  const auto project = [&point](const BVVector& from, const BVVector& to) {
    // Beyond an end of the side the nearest point is its corner, hence the limits.
    const double share = std::clamp(ProjectOntoLine(from, to, point), 0.0, 1.0);
    return share * to + (1 - share) * from;
  };
  const BVVector shares = triangle.inverseBasis * (point - o);
  // The three shares add up to 1. A negative one means that the foot lies beyond the side opposite
  // its corner.
  const double s = shares[0], t = shares[1], w = 1 - s - t;
  const BVVector foot = w < 0   ? project(a, b)
                        : s < 0 ? project(o, b)
                        : t < 0 ? project(o, a)
                                : t * b + s * a + w * o;
  if (nearest) *nearest = foot;
  return Distance(point, foot);
}

bool IntersectRayTriangle(const BVTriangle& triangle, const BVVector& point,
                          const BVVector& direction, BVVector* hit) {
  const BVVector& o = triangle.origin;
  BVMatrix basis(o.GetDim(), 3);
  basis.SetColumn(0, triangle.cornerA - o);
  basis.SetColumn(1, triangle.cornerB - o);
  basis.SetColumn(2, direction);
  const BVMatrix inverse = Invert(basis, kInvertOrEmpty);
  if (inverse.IsEmpty()) {
    if (hit) *hit = BVVector();
    return false;
  }
  // Solves point - o = s (a - o) + t (b - o) + r direction. Going back by r directions leads to
  // the plane, whatever the sign of r or the length of the direction.
  const BVVector shares = inverse * (point - o);
  if (hit) *hit = point - shares[2] * direction;
  return shares[0] >= 0 && shares[1] >= 0 && shares[0] + shares[1] <= 1;
}
