/*
 * Gives columns that lie at the same place one common point and value, written back over the
 * originals. The groups come as one list of column numbers and are combined one after another. A
 * pair may instead be settled by an interpolation through the other points, which is built for the
 * first such pair and kept for later ones.
 */
#include "math/fit/CheckPoints.h"

#include <algorithm>

#include "math/fit/InterpolationPointSet.h"
#include "math/linear/PointSet.h"
#include "math/linear/Statistics.h"

namespace {

// Of two values at one point the one that fits the others better, unless they are closer to each
// other than to what these say.
BVVector Choose(const BVInterpolationPointSet& others, const BVVector& point, const BVVector& a,
                const BVVector& b, const BVVector& otherwise) {
  // If the others say 50, then 50.5 and 80 are 0.5 and 30 away and 29.5 apart, so the first is
  // taken. For 60 and 62 the gap of 2 is smaller than either distance, so the combined value
  // stays.
  BVVector estimate;
  if (!others.Interpolate(point, estimate)) return otherwise;
  const double toA = Distance(estimate, a), toB = Distance(estimate, b), between = Distance(a, b);
  if (toB > toA && between > toA) return a;
  if (toB < toA && toB < between) return b;
  return otherwise;
}

void AddDifferences(const BVArray<BVVector>& values, RunningStatistics& differences) {
  for (i32 i = 0; i < values.GetCount(); ++i) {
    for (i32 j = i + 1; j < values.GetCount(); ++j) differences.Add(Distance(values[i], values[j]));
  }
}

}  // namespace

void CheckPointsByInterpolation(BVMatrix& points, BVMatrix& values, double tolerance, i32 method,
                                BVRepeatStatistics* statistics) {
  if (statistics) *statistics = {};
  if (points.GetCols() < 1 || values.GetCols() < 1) return;
  const BVArray<i32> duplicates = FindDuplicateColumns(points, tolerance);
  BVPtr<BVInterpolationPointSet> others;  // but for those at the point in question
  RunningStatistics differences;
  i32 groups = 0, count = 0;
  for (i32 begin = 0, end; begin < duplicates.GetCount(); begin = end + 1) {
    // A -1 parts two groups, and the last group ends with the list: {0, 2, -1, 4, 5} gives places
    // 0 to 1 and 3 to 4.
    end = duplicates.Find(-1, begin);
    if (end < 0) end = duplicates.GetCount();
    BVArray<BVVector> places, measured;
    for (i32 i = begin; i < end; ++i) {
      places.Add(points.GetColumn(duplicates[i]));
      measured.Add(values.GetColumn(duplicates[i]));
    }
    const BVVector place = CombineVectors(method, places);
    BVVector value = CombineVectors(method, measured);
    if (end - begin == 2 && (method == kCombineDefault || method == kCombineTrimmedMean)) {
      if (!others) {
        // The minimum distance lies just above the tolerance, which keeps the pair itself out of
        // its own estimate.
        others = BVNew<BVInterpolationPointSet>(
            BVNew<BVGeneralExtrapolation>(0.001, 100U),
            BVNew<BVAutoFindPoints>(tolerance, tolerance + 1e-8, 0.0));
        others->SetPoints(points, values);
      }
      value = Choose(*others, place, measured.GetAt(0), measured.GetAt(1), value);
    }
    ++groups;
    count += end - begin;
    if (statistics) AddDifferences(measured, differences);
    for (i32 i = begin; i < end; ++i) {
      points.SetColumn(duplicates[i], place);
      values.SetColumn(duplicates[i], value);
    }
  }
  if (statistics) *statistics = {groups, count, differences.GetMean(), differences.GetMax()};
}
