/*
 * Builds directions from a grid on a cube, records the farthest reach of a set of points along
 * each, and measures other points against that record. The directions must be filled first, as
 * BuildSupportHull only reads them and sets their type. FindHullExcess then needs a support with
 * exactly one entry for each direction.
 */
#include "math/fit/SupportHull.h"

#include <algorithm>

#include "math/linear/PointSet.h"

void FillHullDirections(BVMatrix& directions, i32 dim, i32 steps) {
  if (dim < 1 || steps < 2) return;
  // The surface has steps^dim - (steps - 2)^dim grid points: 9 - 1 = 8 for 2 dimensions and 3
  // steps.
  i64 count = 1, inside = 1;
  for (i32 i = 0; i < dim; ++i) {
    count *= steps;
    inside *= steps - 2;
    // Checked in each turn, while the product of two 32-bit numbers still fits into 64 bits.
    if (count > INT32_MAX) BVRaise(BVError::ArgErr, "BVSupportHull", __LINE__);
  }
  i32 col = directions.GetCols();
  directions.Resize(dim, static_cast<i32>(col + count - inside));
  for (i32 i = 0; i < count; ++i) {
    const BVVector point = CalcGridPoint(i, dim, steps);
    // Drops the inner points. The number kept has to match count - inside, for which the columns
    // were made.
    if (point.GetMin() > 0 && point.GetMax() < 1) continue;
    BVVector direction = point;
    direction -= 0.5;
    // At least one coordinate is 0.5 or -0.5 here, so the length is never 0.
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
    // The first point supplies the start, not 0, because all reaches along a direction may be
    // negative. The code counts on the new entries of `columns` being 0, the number of this point.
    if (col == 0) {
      support = reach;
      columns.SetSize(reach.GetDim());
      continue;
    }
    double* farthest = support.GetBuffer();
    i32* column = columns.GetBuffer();
    for (i32 i = 0; i < reach.GetDim(); ++i) {
      // Only a greater reach replaces the old one, so the first of several equal points stays.
      if (!(reach.UncheckedGet(i) > farthest[i])) continue;
      farthest[i] = reach.UncheckedGet(i);
      column[i] = col;
    }
  }
  return support;
}

// The answer is in the order of the directions, not of the columns. Without points the support
// stays empty, and FindHullExcess raises an error for such a hull.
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

// Gamuts ask this many times for each colour. Four directions at a time keep the processor busy, as
// none of them waits for another.
BVHullExcess FindHullExcess(const BVSupportHull& hull, const BVVector& point) {
  constexpr i32 kLanes = 4;
  const i32 rows = hull.directions.GetRows(), count = hull.directions.GetCols();
  if (point.GetDim() != rows || hull.support.GetDim() != count || count < 1) {
    BVRaise(BVError::DimMismatch, "BVSupportHull", __LINE__);
  }
  const double *directions = hull.directions.GetData(), *support = hull.support.GetData();
  const double* x = point.GetData();
  const auto getExcess = [&](i32 i) {
    double reach = 0;
    for (i32 row = 0; row < rows; ++row) reach += x[row] * directions[i64{row} * count + i];
    return reach - support[i];
  };
  BVHullExcess lanes[kLanes];
  for (i32 lane = 0; lane < kLanes; ++lane) {
    // With fewer than four directions the spare lanes repeat direction 0, which changes no result.
    const i32 first = lane < count ? lane : 0;
    lanes[lane] = {first, getExcess(first)};
  }
  i32 i = kLanes;
  // Ten directions are handled as 0 to 3 above, 4 to 7 here, and 8 and 9 in the loop at the end.
  for (; i + kLanes <= count; i += kLanes) {
    double reach[kLanes] = {};
    for (i32 row = 0; row < rows; ++row) {
      const double* direction = directions + i64{row} * count + i;
      for (i32 lane = 0; lane < kLanes; ++lane) reach[lane] += x[row] * direction[lane];
    }
    for (i32 lane = 0; lane < kLanes; ++lane) {
      const double excess = reach[lane] - support[i + lane];
      const bool isFarther = excess > lanes[lane].excess;
      lanes[lane].excess = isFarther ? excess : lanes[lane].excess;
      lanes[lane].direction = isFarther ? i + lane : lanes[lane].direction;
    }
  }
  BVHullExcess best = lanes[0];
  const auto compare = [&best](const BVHullExcess& other) {
    // The lanes don't hold the directions in order: if 2 and 5 are equal, lane 1 offers 5 before
    // lane 2 offers 2. Taking the lower number gives the same answer as going through them one by
    // one.
    if (other.excess > best.excess ||
        (other.excess == best.excess && other.direction < best.direction)) {
      best = other;
    }
  };
  for (const BVHullExcess& lane : lanes) compare(lane);
  for (; i < count; ++i) compare({i, getExcess(i)});
  return best;
}
