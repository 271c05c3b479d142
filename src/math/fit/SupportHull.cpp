#include "math/fit/SupportHull.h"

#include <cmath>

#include "math/linear/PointSet.h"

void FillHullDirections(BVMatrix& directions, i32 dim, i32 steps) {
  if (dim < 1 || steps < 2) return;
  i64 count = 1, inside = 1;
  for (i32 i = 0; i < dim; ++i) {
    count *= steps;
    inside *= steps - 2;
    if (count > INT32_MAX) BVRaise(BVError::ArgErr, "BVSupportHull", __LINE__);
  }
  i32 col = directions.GetCols();
  directions.Resize(dim, static_cast<i32>(col + count - inside));
  for (i32 i = 0; i < count; ++i) {
    const BVVector point = CalcGridPoint(i, dim, steps);
    if (point.GetMin() > 0 && point.GetMax() < 1) continue;
    BVVector direction = point;
    direction -= 0.5;
    direction /= direction.Length();
    directions.SetColumn(col++, direction);
  }
}

BVVector ProjectOnDirections(const BVMatrix& directions, const BVVector& point) {
  return point * directions;
}

BVVector CalcSupport(const BVMatrix& directions, const BVMatrix& points, BVArray<i32>& columns) {
  BVVector support;
  columns = BVArray<i32>();
  for (i32 col = 0; col < points.GetCols(); ++col) {
    const BVVector reach = ProjectOnDirections(directions, points.GetColumn(col));
    if (col == 0) {
      support = reach;
      columns.SetSize(reach.GetDim());
      continue;
    }
    double* farthest = support.GetBuffer();
    i32* column = columns.GetBuffer();
    for (i32 i = 0; i < reach.GetDim(); ++i) {
      if (!(reach.UncheckedGet(i) > farthest[i])) continue;
      farthest[i] = reach.UncheckedGet(i);
      column[i] = col;
    }
  }
  return support;
}

BVArray<i32> BuildSupportHull(BVSupportHull& hull, const BVMatrix& points) {
  hull.directions.SetType(points.GetType());
  BVArray<i32> columns, result;
  hull.support = CalcSupport(hull.directions, points, columns);
  BVArray<u8> isKnown(points.GetCols());
  u8* known = isKnown.GetBuffer();
  for (const i32 col : columns) {
    if (!known[col]) result.Add(col);
    known[col] = 1;
  }
  return result;
}

double HullExcess(const BVSupportHull& hull, const BVVector& point) {
  return (ProjectOnDirections(hull.directions, point) - hull.support).GetMax();
}

BVVector PullToHullSurface(const BVSupportHull& hull, const BVVector& point) {
  BVVector x = point;
  for (i32 i = 0; i < 100; ++i) {
    const BVVector excess = ProjectOnDirections(hull.directions, x) - hull.support;
    const i32 farthest = excess.GetMaxIndex();
    if (std::fabs(excess[farthest]) <= 1e-6) break;
    const BVVector direction = hull.directions.GetColumn(farthest);
    const double sum = direction.GetSumAbs();
    if (sum > 0) x = x - direction * (excess[farthest] / sum);
  }
  return x;
}
