/*
 * Builds a k-d tree in flat arrays and answers its queries by walking index ranges. SetPoints
 * drops columns with NaN, merges equal points, lets Split order the rest and copies their
 * coordinates in that order. The queries find the tree again by arithmetic alone, so Split,
 * Search::Run and FindInBox must agree on the middle of a range and on the next axis. Nearest
 * queries share Search::Run and differ in what they keep and when they skip a cell.
 */
#include "math/fit/KDVectorTree.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

constexpr i32 kMaxOrthantDim = 16;

// Where a query found nothing yet, any distance is nearer.
struct Best {
  double distance = std::numeric_limits<double>::infinity();
  i32 column = -1;

  // Equal distances go to the lower column, so the answer does not depend on the order of the
  // walk. A distance that overflowed to infinity is not taken: it is not less, and no column lies
  // below -1.
  void Take(double other, i32 otherColumn) {
    if (other < distance || (other == distance && otherColumn < column)) {
      distance = other;
      column = otherColumn;
    }
  }
};

// Puts the middle of each range where its points are split along the axis of this depth.
void Split(const BVMatrix& points, i32* first, i32* end, i32 axis) {
  // Only the front half recurses while the loop goes on with the back half. Halving keeps the
  // depth near the logarithm of the count, even for sorted input.
  while (end - first > 1) {
    i32* middle = first + (end - first) / 2;
    const double* row = points.GetData() + i64{axis} * points.GetCols();
    // Points level with the middle may land on either side of it, so queries must look at both
    // sides when they meet the splitting value exactly.
    std::nth_element(first, middle, end, [row](i32 a, i32 b) { return row[a] < row[b]; });
    axis = (axis + 1) % points.GetRows();
    Split(points, first, middle, axis);
    first = middle + 1;
  }
}

}  // namespace

// State of one walk. Members are initialised in the order of their declaration: `query` must stand
// before `q`, and `dim` before `offset`. The pointers lead into the tree's arrays, which must not
// change meanwhile.
struct BVKDVectorTree::Search {
  Search(const BVKDVectorTree& owner, const BVVector& target)
      : columns(owner.columns_.GetData()),
        coordinates(owner.coordinates_.GetData()),
        query(target),
        q(query.GetData()),
        dim(owner.points_.GetRows()),
        offset(dim) {
    away = offset.GetBuffer();
  }

  // A lower bound for the squared distance from the query to any point of the current cell.
  double GetSquaredOffset() const {
    double sum = 0;
    for (i32 i = 0; i < dim; ++i) sum += away[i] * away[i];
    return sum;
  }

  // `visit` sees a point with its column; `reaches` says whether the cell at the offset may still
  // hold something better.
  template <class Visit, class Reaches>
  void Run(i32 first, i32 end, i32 axis, const Visit& visit, const Reaches& reaches) {
    if (first >= end) return;
    const i32 middle = first + (end - first) / 2, next = axis + 1 < dim ? axis + 1 : 0;
    const double* point = coordinates + i64{middle} * dim;
    visit(point, columns[middle]);
    // The sign tells on which side the query lies. For a query at 3 and a split at 5, side is -2:
    // the left half is walked first, and the right one is at least 4 away in squares.
    const double side = q[axis] - point[axis], before = away[axis];
    const bool left = side < 0;
    Run(left ? first : middle + 1, left ? middle : end, next, visit, reaches);
    // Replaces the older offset on this axis instead of adding to it, as the new plane bounds the
    // far half more tightly. `reaches` is asked only after the near half, when the best distances
    // have already shrunk.
    away[axis] = side;
    if (reaches()) Run(left ? middle + 1 : first, left ? end : middle, next, visit, reaches);
    // The callers still have their own far halves to judge and need their offset back.
    away[axis] = before;
  }

  const i32* const columns;
  const double* const coordinates;
  const BVVector query;
  const double* const q;
  const i32 dim;
  BVVector offset;  // from the nearest place of the current cell to the query
  double* away;
};

i32 BVKDVectorTree::SetPoints(const BVMatrix& points) {
  points_ = points;
  // Cleared before the early return, so an empty matrix leaves a tree in which queries find
  // nothing.
  results_.RemoveAll();
  columns_.RemoveAll();
  coordinates_.RemoveAll();
  const i32 dim = points.GetRows(), count = points.GetCols();
  if (points.IsEmpty()) return count;

  BVArray<i32> columns;
  columns.Reserve(count);
  for (i32 col = 0; col < count; ++col) {
    bool valid = true;
    // NaN has to go before sorting, since it would break the strict order that std::sort demands.
    for (i32 row = 0; row < dim; ++row) valid &= !std::isnan(points.UncheckedGet(row, col));
    if (valid) columns.Add(col);
  }
  const auto compare = [&](i32 a, i32 b) {
    for (i32 row = 0; row < dim; ++row) {
      const double x = points.UncheckedGet(row, a), y = points.UncheckedGet(row, b);
      if (x != y) return x < y ? -1 : 1;
    }
    return 0;
  };
  i32* const first = columns.GetBuffer();
  i32* end = first + columns.GetCount();
  // Among equal points the lowest column comes first, and std::unique keeps the first of a run: of
  // equal columns 2 and 5, 2 remains.
  std::sort(first, end, [&](i32 a, i32 b) {
    const i32 order = compare(a, b);
    return order ? order < 0 : a < b;
  });
  end = std::unique(first, end, [&](i32 a, i32 b) { return compare(a, b) == 0; });
  columns.SetSize(static_cast<i32>(end - first));
  Split(points, columns.GetBuffer(), columns.GetBuffer() + columns.GetCount(), 0);

  // Point k of the tree order begins at k * dim, which is how the queries address it.
  coordinates_.Reserve(columns.GetCount() * dim);
  for (const i32 col : columns) {
    for (i32 row = 0; row < dim; ++row) coordinates_.Add(points.UncheckedGet(row, col));
  }
  columns_ = columns;
  return count;
}

void BVKDVectorTree::CheckQuery(const BVVector& query) const {
  if (!columns_.IsEmpty() && query.GetDim() != points_.GetRows()) {
    BVRaise(BVError::DimMismatch, "BVKDVectorTree", __LINE__);
  }
}

void BVKDVectorTree::FindNearest(const BVVector& query) {
  results_.RemoveAll();
  CheckQuery(query);
  if (columns_.IsEmpty()) return;
  Search search(*this, query);
  Best best;
  search.Run(
      0, columns_.GetCount(), 0,
      [&](const double* point, i32 column) {
        double distance = 0;
        for (i32 i = 0; i < search.dim; ++i) {
          const double difference = search.q[i] - point[i];
          distance += difference * difference;
        }
        best.Take(distance, column);
      },
      // Also at the same distance: a lower column may wait there.
      [&] { return search.GetSquaredOffset() <= best.distance; });
  if (best.column >= 0) results_.Add(best.column);
}

void BVKDVectorTree::FindNearestPerOrthant(const BVVector& query) {
  results_.RemoveAll();
  CheckQuery(query);
  if (columns_.IsEmpty()) return;
  if (points_.GetRows() > kMaxOrthantDim) {
    BVRaise(BVError::BufferTooSmall, "BVKDVectorTree", __LINE__);
  }
  Search search(*this, query);
  // One entry for each combination of sides, 2^dim of them; the limit above keeps this to 65536.
  BVArray<Best> orthants(1 << search.dim);
  Best* const best = orthants.GetBuffer();
  search.Run(
      0, columns_.GetCount(), 0,
      [&](const double* point, i32 column) {
        double distance = 0;
        u32 orthant = 0;
        for (i32 i = 0; i < search.dim; ++i) {
          const double difference = point[i] - search.q[i];
          distance += difference * difference;
          // Bit i is set where the point lies below the query on axis i. For the query (1, 1), the
          // point (0, 1) belongs to orthant 1.
          orthant |= static_cast<u32>(difference < 0) << i;
        }
        best[orthant].Take(distance, column);
      },
      [&] {
        // The cell reaches the orthants on its side of every axis that it does not touch.
        u32 fixed = 0, free = 0;
        // `away` is query minus cell, so a positive value means that the cell lies below and its
        // bit is set. With offsets (2, 0), fixed is 1 and free is 2: orthants 3 and 1 are checked.
        for (i32 i = 0; i < search.dim; ++i) {
          fixed |= static_cast<u32>(search.away[i] > 0) << i;
          free |= static_cast<u32>(search.away[i] == 0) << i;
        }
        const double distance = search.GetSquaredOffset();
        // Steps down through the subsets of `free`. The empty one must end the loop, because
        // subtracting 1 from it would wrap round to `free` again.
        for (u32 subset = free;; subset = (subset - 1) & free) {
          if (distance <= best[fixed | subset].distance) return true;
          if (subset == 0) return false;
        }
      });
  // Results stand in ascending order of orthant, beginning with the one where no coordinate is
  // below the query.
  for (const Best& found : orthants) {
    if (found.column >= 0) results_.Add(found.column);
  }
}

void BVKDVectorTree::FindInBox(const BVVector& lowest, const BVVector& highest) {
  results_.RemoveAll();
  if (columns_.IsEmpty()) return;
  const i32 dim = points_.GetRows();
  // Longer corners are accepted; their further elements are not read.
  if (lowest.GetDim() < dim || highest.GetDim() < dim) {
    BVRaise(BVError::IndexError, "BVKDVectorTree", __LINE__);
  }
  const double *lo = lowest.GetData(), *hi = highest.GetData();
  // Recurses to the left and loops to the right, with the middle and axis of Split. Results come
  // in tree order, not sorted by column.
  const auto find = [&](const auto& self, i32 first, i32 end, i32 axis) -> void {
    while (first < end) {
      const i32 middle = first + (end - first) / 2, next = axis + 1 < dim ? axis + 1 : 0;
      const double* point = coordinates_.GetData() + i64{middle} * dim;
      bool inside = true;
      for (i32 i = 0; i < dim; ++i) inside &= lo[i] <= point[i] && point[i] <= hi[i];
      if (inside) results_.Add(columns_.GetData()[middle]);
      // The left half holds values up to the split, the right half values from it on. With a box
      // from 2 to 4 and a split at 5, the left is searched and the right is skipped.
      if (lo[axis] <= point[axis]) self(self, first, middle, next);
      if (hi[axis] < point[axis]) return;
      first = middle + 1;
      axis = next;
    }
  };
  find(find, 0, columns_.GetCount(), 0);
}
