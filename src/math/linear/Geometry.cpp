/*
 * Derives angles, turns and feet of perpendiculars from products of vectors.
 */
#include "math/linear/Geometry.h"

double CosineOfAngle(const BVVector& a, const BVVector& b) {
  const double product = Dot(a, b);
  // A vector without length also has product 0, so it never gets to the division.
  return product == 0 ? 0 : product / (a.Length() * b.Length());
}

i32 Cross2DSign(double x1, double y1, double x2, double y2) {
  const double product = x1 * y2 - y1 * x2;
  return product > 0 ? 1 : product < 0 ? -1 : 0;
}

BVVector PerpendicularFoot(const BVVector& p0, const BVVector& p1, const BVVector& q) {
  const BVVector line = p1 - p0;
  const double square = line.SquaredLength();
  // Two equal points make no line; the foot is then p0.
  return square == 0 ? p0 : p0 + Dot(q - p0, line) / square * line;
}
