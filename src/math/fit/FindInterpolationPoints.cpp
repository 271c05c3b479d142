/*
 * Picks the columns of a point matrix that an interpolation at one input should use, by distance,
 * by direction or by shared borders. The searches answer column numbers, and the same numbers
 * select from the source and the value matrix, so points and values stay paired. The matrix
 * getters use the selection kept by FindPoints, so that has to run first; Find alone leaves it as
 * it was. The automatic search tries the sectors and falls back on the hidden-point test where
 * they leave gaps.
 */
#include "math/fit/FindInterpolationPoints.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

#include "math/fit/PointWeights.h"
#include "math/linear/PointSet.h"

namespace {

// A distance exactly at a limit still counts as within.
bool IsWithin(double distance, double minimum, double maximum) {
  return !(minimum > 0 && distance < minimum) && !(maximum > 0 && distance > maximum);
}

// A bit for each channel in which a point lies below the input, and 16 bits higher one for each in
// which it lies beside it.
std::vector<u32> FindSides(const BVMatrix& points, const BVVector& in, double epsilon) {
  // The matrix holds one channel after another, so the pointer moves on by the number of points
  // per channel. For the input (50, 50) and epsilon 0.01, the point (40, 50) gets bit 0 for below
  // and bit 17 for beside, together 0x20001.
  const u32 count = static_cast<u32>(points.GetCols());
  std::vector<u32> sides(count);
  u32* const side = sides.data();
  const double* point = points.GetData();
  for (i32 channel = 0; channel < points.GetRows(); ++channel, point += count) {
    const double value = in.UncheckedGet(channel);
    const u32 below = 1U << channel, beside = below << 16;
    for (u32 i = 0; i < count; ++i) {
      const double difference = point[i] - value;
      side[i] |= difference < -epsilon ? below : 0;
      side[i] |= std::fabs(difference) < epsilon ? beside : 0;
    }
  }
  return sides;
}

}  // namespace

BVMatrix BVFindInterpolationPoints::GetPointMatrix() const {
  return SelectColumns(src_, selection_);
}

BVMatrix BVFindInterpolationPoints::GetDstPointMatrix() const {
  return SelectColumns(dst_, selection_);
}

BVArray<i32> BVFindNearestPoints::Find(const BVVector& in) const {
  const BVVector distances = CalcDistances(in);
  const i32 limit = static_cast<i32>(std::min(count_, static_cast<u32>(distances.GetDim())));
  BVArray<i32> chosen;
  // With a limit of 0 the empty list would count as full, and the loop would read a farthest entry
  // that does not exist.
  if (limit < 1) return chosen;
  chosen.Reserve(limit);
  i32 farthest = 0;  // its place among the chosen
  const auto isNearer = [&](i32 a, i32 b) {
    return distances.UncheckedGet(a) < distances.UncheckedGet(b);
  };
  for (i32 i = 0; i < distances.GetDim(); ++i) {
    const bool isFull = chosen.GetCount() == limit;
    // A tie keeps the earlier column. With a limit of 2 and distances 5, 3, 4 the third point
    // replaces the first, leaving columns 2 and 1; the result is not sorted by distance.
    if (isFull && !isNearer(i, chosen.GetData()[farthest])) continue;
    if (!IsWithin(distances.UncheckedGet(i), minDistance_, maxDistance_)) continue;
    if (isFull) {
      chosen[farthest] = i;
    } else {
      chosen.Add(i);
    }
    const i32* const first = chosen.GetData();
    // Has to be found anew after every change, since the replaced entry was the farthest one.
    farthest = static_cast<i32>(std::max_element(first, chosen.end(), isNearer) - first);
  }
  return chosen;
}

BVVector BVFindNearestPoints::CalcDistances(const BVVector& in) const {
  return Pow(CalcSquaredDistances(GetSrcPoints(), in), 0.5);
}

BVVector BVFindNearestPointsWeightBlack::CalcDistances(const BVVector& in) const {
  const BVMatrix& points = GetSrcPoints();
  constexpr i32 kBlack = 3;
  // Without a fourth channel there is no black to weigh by, so the plain distance is used.
  if (points.GetRows() <= kBlack) return BVFindNearestPoints::CalcDistances(in);
  if (in.GetDim() != points.GetRows()) BVRaise(BVError::DimMismatch, "BVInterpolation", __LINE__);
  const i32 count = points.GetCols();
  const double black = in[kBlack];
  BVVector result(count);
  double* const sums = result.GetBuffer();
  const double* const blacks = points.GetData() + i64{kBlack} * count;
  for (i32 row = 0; row < points.GetRows(); ++row) {
    const double* from = points.GetData() + i64{row} * count;
    const double value = in[row];
    for (i32 i = 0; i < count; ++i) {
      // The smaller of the two blacks decides. If both are 100 the weight is 0.2, and a difference
      // of 10 in another ink counts as 2; if either is 0 it counts in full.
      const double weight = row == kBlack ? 1 : 1 - 0.008 * std::min(black, blacks[i]);
      const double difference = (from[i] - value) * weight;
      sums[i] += difference * difference;
    }
  }
  for (i32 i = 0; i < count; ++i) sums[i] = std::sqrt(sums[i]);
  return result;
}

BVArray<i32> BVFindNextSectorPoints::Find(const BVVector& in) const {
  BVArray<i32> selection;
  FindInSectors(in, selection);
  return selection;
}

bool BVFindNextSectorPoints::FindInSectors(const BVVector& in, BVArray<i32>& selection) const {
  const BVMatrix& points = GetSrcPoints();
  const i32 dim = points.GetRows(), count = points.GetCols();
  // The side masks keep 16 bits for below and 16 for beside, so more channels would not fit.
  if (dim > kMaxChannels) BVRaise(BVError::BufferTooSmall, "BVInterpolation", __LINE__);
  const BVVector squares = CalcSquaredDistances(points, in);
  const std::vector<u32> sides = FindSides(points, in, limits_.epsilon);

  struct Best {
    double square = DBL_MAX, distance = DBL_MAX;
    i32 point = -1;
  };
  constexpr u32 kInside = 16;
  Best inside[kInside];
  const u32 sectorCount = 1U << dim;
  // Up to four channels need at most 16 sectors and do with the local array.
  std::vector<Best> outside(sectorCount > kInside ? sectorCount : 0);
  Best* const best = sectorCount > kInside ? outside.data() : inside;
  for (i32 i = 0; i < count; ++i) {
    const double square = squares.UncheckedGet(i);
    const u32 side = sides[static_cast<u32>(i)], below = side & 0xFFFF, open = side >> 16;
    // A point in a single sector can be dropped by its square, before the root is taken. One
    // beside the input may still win another sector. A point closer than epsilon is beside it in
    // every channel, so this line never drops it.
    if (open == 0 && !(square < best[below].square)) continue;  // nearly all
    const double distance = std::sqrt(square);
    // The range is tested before epsilon, so a minimum distance also shuts out a point that
    // coincides with the input.
    if (!IsWithin(distance, limits_.minDistance, limits_.maxDistance)) continue;
    if (distance < limits_.epsilon) {
      selection = {i};
      return true;
    }
    // Subtracting 1 and masking steps through the subsets: for open = 5 the parts are 5, 4, 1 and
    // 0. The loop has to stop after 0, as the next step would start again at 5.
    for (u32 part = open;; part = (part - 1) & open) {  // all parts of the undecided channels
      Best& sector = best[below | part];
      if (distance < sector.distance) sector = {square, distance, i};
      if (part == 0) break;
    }
  }

  bool isComplete = true;
  selection.RemoveAll();
  // A point beside the input can be the best of several sectors but is listed once.
  std::vector<bool> isChosen(static_cast<u32>(count));
  for (u32 k = 0; k < sectorCount; ++k) {
    const i32 point = best[k].point;
    if (point < 0) {
      isComplete = false;
    } else if (!isChosen[static_cast<u32>(point)]) {
      isChosen[static_cast<u32>(point)] = true;
      selection.Add(point);
    }
  }
  return isComplete;
}

BVArray<i32> BVFindConvexHullPoints::Find(const BVVector& in) const {
  const BVMatrix& points = GetSrcPoints();
  const i32 dim = points.GetRows(), count = points.GetCols();
  const BVVector squares = CalcSquaredDistances(points, in);
  const double *const data = points.GetData(), *const x = in.GetData();

  constexpr i32 kMost = 100;
  struct Chosen {
    i32 point;
    double square;  // of the distance and epsilon
  } chosen[kMost];
  i32 chosenCount = 0;
  // The extra row at the end holds the way to the point being tested, until it is accepted and
  // copied among the others.
  std::vector<double> ways(
      static_cast<u32>((kMost + 1) * dim));  // to each of them, and to the next
  double* const way = ways.data() + kMost * dim;

  for (i32 i = 0; i < count; ++i) {
    const double distance = std::sqrt(squares.UncheckedGet(i));
    if (!IsWithin(distance, limits_.minDistance, limits_.maxDistance)) continue;
    if (distance < limits_.epsilon) return {i};
    for (i32 row = 0; row < dim; ++row) way[row] = data[i64{row} * count + i] - x[row];
    const double square = (distance + limits_.epsilon) * (distance + limits_.epsilon);

    // One point hides another when it lies within the sphere between that one and the input.
    bool isHidden = false;
    for (i32 k = 0; k < chosenCount && !isHidden;) {
      double* const other = ways.data() + k * dim;
      double product = 0;
      for (i32 row = 0; row < dim; ++row) product += other[row] * way[row];
      // With epsilon 0 and the input at the origin, (10, 0) hides (20, 5), as the product 200
      // exceeds 100. It does not hide (5, 20), where the product is only 50.
      if (product > chosen[k].square) {
        isHidden = true;
      } else if (product > square) {
        // The new point hides this older one. The last entry fills the gap, and k stays so that
        // the moved entry is tested too.
        --chosenCount;
        chosen[k] = chosen[chosenCount];
        std::copy_n(ways.data() + chosenCount * dim, dim, other);
      } else {
        ++k;
      }
    }
    // Once the list is full, a new point gets in only if it has just pushed out an older one, so
    // the order of the columns can matter.
    if (isHidden || chosenCount == kMost) continue;
    std::copy_n(way, dim, ways.data() + chosenCount * dim);
    chosen[chosenCount++] = {i, square};
  }

  BVArray<i32> selection(chosenCount);
  for (i32 k = 0; k < chosenCount; ++k) selection[k] = chosen[k].point;
  return selection;
}

BVArray<i32> BVAutoFindPoints::Find(const BVVector& in) const {
  BVArray<i32> selection;
  const bool hasSectors = GetSrcPoints().GetRows() <= kMaxChannels;
  // If a sector is empty, the selection still holds the points found in the others, and the hull
  // points are added to them.
  if (hasSectors && FindInSectors(in, selection)) return selection;
  BVFindConvexHullPoints hull(limits_);
  hull.SetSrcPoints(GetSrcPoints());
  for (const i32 point : hull.Find(in)) {
    // Both searches can find the same point, and a selection must not name it twice.
    if (selection.Find(point) < 0) selection.Add(point);
  }
  return selection;
}

BVArray<i32> BVFindBorderPoints::Find(const BVVector& in) const {
  constexpr double kTolerance = 1e-6;
  const BVMatrix& points = GetSrcPoints();
  BVArray<i32> selection(points.GetCols());
  i32* const chosen = selection.GetBuffer();
  i32 count = points.GetCols();
  for (i32 i = 0; i < count; ++i) chosen[i] = i;
  for (i32 row = 0; row < points.GetRows(); ++row) {
    const double lowest = minimum_[row] + kTolerance, highest = maximum_[row] - kTolerance;
    const bool isLow = in[row]<lowest, isHigh = in[row]> highest;
    // A channel in which the input is away from both borders sets no condition, so an input inside
    // the space keeps all points.
    if (!isLow && !isHigh) continue;
    // With a range of 0 to 100 and an input of 0 in this channel, only points up to 0.000001 stay.
    // Each channel narrows what the earlier ones left, and only the first count entries remain
    // valid.
    i32* const end = std::remove_if(chosen, chosen + count, [&](i32 i) {
      const double value = points.UncheckedGet(row, i);
      return (isLow && !(value <= lowest)) || (isHigh && !(value >= highest));
    });
    count = static_cast<i32>(end - chosen);
  }
  selection.SetSize(count);
  return selection;
}
