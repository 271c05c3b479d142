// Angles and feet of perpendiculars.
#pragma once

#include "math/linear/Vector.h"

double CosineOfAngle(const BVVector& a, const BVVector& b);  // 0 when one of them has no length
// 1 when the second direction lies to the left of the first, -1 to the right, 0 along it.
i32 Cross2DSign(double x1, double y1, double x2, double y2);
// Where the perpendicular from q meets the line through two points, also beyond them.
BVVector PerpendicularFoot(const BVVector& p0, const BVVector& p1, const BVVector& q);
