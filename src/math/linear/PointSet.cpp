/*
 * Searches, compares and rearranges matrices whose columns are points. Questions about equal
 * columns are answered by sorting: columns are rounded to a grid, put in order and walked once, so
 * that equal ones meet without a comparison of all pairs. Where two matrices are walked together,
 * both must have the same order and tolerance. Sorted places are turned back into column numbers
 * before they leave, and SelectColumns makes a matrix of such numbers. The search for the nearest
 * column does not sort; it compares squared distances.
 */
#include "math/linear/PointSet.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

#include "math/linear/SortColumns.h"

namespace {

[[noreturn]] void Raise(i32 code, i32 line) {
  BVRaise(code, "BVMath", line);
}

// The columns of a matrix in their order, each one in one piece.
class SortedColumns {
 public:
  // The tolerance is a grid step, not a distance: with 1, the values 0.4 and 0.6 become 0 and 1
  // and differ, though they are close.
  SortedColumns(const BVMatrix& matrix, double tolerance)
      : SortedColumns(tolerance == 0 ? matrix : QuantizeMatrix(matrix, tolerance)) {}

  i32 GetCount() const { return order_.GetCount(); }
  i32 GetIndex(i32 place) const { return order_.GetData()[place]; }
  // Negative, 0 or positive. A NaN equals nothing.
  i32 Compare(i32 place, const SortedColumns& other, i32 otherPlace) const {
    const double *x = GetColumn(place), *y = other.GetColumn(otherPlace);
    // The matrix is transposed, so its column count is the number of channels.
    for (i32 row = 0; row < columns_.GetCols(); ++row) {
      if (x[row] < y[row]) return -1;
      // Written as a negation so that a NaN also ends here. A column with a NaN therefore differs
      // even from itself.
      if (!(x[row] == y[row])) return 1;
    }
    return 0;
  }

 private:
  explicit SortedColumns(const BVMatrix& matrix)
      : columns_(Transposed(matrix)), order_(InitSortedColumnIndex(matrix)) {}
  const double* GetColumn(i32 place) const {
    return columns_.GetData() + i64{GetIndex(place)} * columns_.GetCols();
  }

  BVMatrix columns_;
  BVArray<i32> order_;
};

}  // namespace

// With candidates the result is a place in that list, not a column number. It is -1 when the
// dimensions differ, and then distance is not written. Of equally near columns the first wins, as
// only a smaller sum replaces the best; a NaN sum never does.
i32 FindNearestColumn(const BVMatrix& a, const BVVector& point, double* distance,
                      const BVArray<i32>* candidates) {
  const i32 rows = a.GetRows(), cols = a.GetCols();
  if (rows != point.GetDim()) return -1;
  const double *data = a.GetData(), *x = point.GetData();
  double best = DBL_MAX;
  i32 bestPlace = -1;
  if (candidates) {
    // An exact hit ends the search, so candidates after it are not checked for their range.
    for (i32 i = 0; i < candidates->GetCount() && best > 0; ++i) {
      const i32 col = candidates->GetData()[i];
      if (col < 0 || col >= cols) Raise(BVError::IndexError, __LINE__);
      double sum = 0;
      for (i32 row = 0; row < rows; ++row) {
        const double difference = data[i64{row} * cols + col] - x[row];
        sum += difference * difference;
      }
      if (sum < best) {
        best = sum;
        bestPlace = i;
      }
    }
  } else {
    // Many columns at once along the rows, then one look for the smallest.
    constexpr i32 kBlock = 128;
    double sums[kBlock];
    for (i32 begin = 0; begin < cols && best > 0; begin += kBlock) {
      const i32 count = std::min(kBlock, cols - begin);
      // The sums start anew for each block; the last block may use only some of them.
      std::fill(sums, sums + kBlock, 0.0);
      for (i32 row = 0; row < rows; ++row) {
        const double* from = data + i64{row} * cols + begin;
        const double value = x[row];
        for (i32 i = 0; i < count; ++i) sums[i] += (from[i] - value) * (from[i] - value);
      }
      for (i32 i = 0; i < count; ++i) {
        if (sums[i] < best) {
          best = sums[i];
          bestPlace = begin + i;
        }
      }
    }
  }
  if (distance) *distance = std::sqrt(best);
  return bestPlace;
}

BVMatrix SelectColumns(const BVMatrix& a, const BVArray<i32>& columns) {
  const i32 cols = a.GetCols();
  // All numbers are checked before anything is copied. They may repeat and stand in any order: 2,
  // 0, 2 on the row 1 2 3 gives 3 1 3.
  for (const i32 column : columns) {
    if (column < 0 || column >= cols) Raise(BVError::IndexError, __LINE__);
  }
  BVMatrix result(a.GetRows(), columns.GetCount(), a.GetType());
  if (result.IsEmpty()) return result;
  double* to = result.GetBuffer();
  for (i32 row = 0; row < a.GetRows(); ++row) {
    const double* from = a.GetData() + i64{row} * cols;
    for (const i32 column : columns) *to++ = from[column];
  }
  return result;
}

BVMatrix ConcatColumns(const BVMatrix& a, const BVMatrix& b) {
  // A side without columns drops out before the rows are compared, so its row count and type do
  // not matter.
  if (b.GetCols() < 1) return a;
  if (a.GetCols() < 1) return b;
  if (a.GetRows() != b.GetRows()) Raise(BVError::IndexError, __LINE__);
  // Added in 64 bits, so that the sum cannot wrap before CheckedIntCast sees it.
  BVMatrix result(a.GetRows(), CheckedIntCast(i64{a.GetCols()} + b.GetCols()), a.GetType());
  if (result.IsEmpty()) return result;
  const double *x = a.GetData(), *y = b.GetData();
  double* to = result.GetBuffer();
  for (i32 row = 0; row < a.GetRows(); ++row, x += a.GetCols(), y += b.GetCols()) {
    to = std::copy(x, x + a.GetCols(), to);
    to = std::copy(y, y + b.GetCols(), to);
  }
  return result;
}

BVMatrix QuantizeMatrix(const BVMatrix& a, double step) {
  BVMatrix result = a;
  if (step == 0 || a.IsEmpty()) return result;
  // The copy shares its elements with a until this call detaches it.
  double* x = result.GetBuffer();
  const i64 count = i64{a.GetRows()} * a.GetCols();
  // To the nearest multiple, halves upwards: with step 0.5, 1.3 becomes floor(3.1) x 0.5 = 1.5.
  for (i64 i = 0; i < count; ++i) x[i] = std::floor(x[i] / step + 0.5) * step;
  return result;
}

bool MatricesEqualWithin(const BVMatrix& a, const BVMatrix& b, double tolerance) {
  if (a.GetRows() != b.GetRows() || a.GetCols() != b.GetCols()) return false;
  const double *x = a.GetData(), *y = b.GetData();
  const i64 count = a.IsEmpty() ? 0 : i64{a.GetRows()} * a.GetCols();
  for (i64 i = 0; i < count; ++i) {
    // The negation makes a NaN unequal, and also two equal infinities, whose difference is NaN.
    if (!(std::fabs(x[i] - y[i]) <= tolerance)) return false;
  }
  return true;
}

// Gives groups of equal columns with -1 between them. If columns 0 and 2 are alike and 1 and 3 are
// alike, the result has two pairs and one -1; columns without a twin do not appear.
BVArray<i32> FindDuplicateColumns(const BVMatrix& a, double tolerance) {
  const SortedColumns columns(a, tolerance);
  BVArray<i32> result;
  i32 head = 0;
  for (i32 i = 1; i < columns.GetCount(); ++i) {
    if (columns.Compare(head, columns, i) != 0) {
      head = i;
      continue;
    }
    // The head is added only with its first twin, after a separator if a group came before.
    if (i == head + 1) {
      if (!result.IsEmpty()) result.Add(-1);
      result.Add(columns.GetIndex(head));
    }
    result.Add(columns.GetIndex(i));
  }
  return result;
}

void RemoveDuplicateColumns(BVMatrix& a, BVMatrix& b, double tolerance) {
  if (a.GetCols() < 2) return;
  const BVArray<i32> duplicates = FindDuplicateColumns(a, tolerance);
  if (duplicates.IsEmpty()) return;
  std::vector<bool> isDropped(static_cast<u32>(a.GetCols()));
  bool isFirst = true;  // of its group, and as groups rise the lowest column
  for (const i32 col : duplicates) {
    if (col >= 0 && !isFirst) isDropped[static_cast<u32>(col)] = true;
    isFirst = col < 0;
  }
  BVArray<i32> kept, keptOfB;
  for (i32 col = 0; col < a.GetCols(); ++col) {
    if (isDropped[static_cast<u32>(col)]) continue;
    kept.Add(col);
    if (col < b.GetCols()) keptOfB.Add(col);
  }
  a = SelectColumns(a, kept);
  // If both names mean one matrix, it is already reduced, and the old column numbers no longer fit
  // it.
  if (&b != &a && b.GetCols() > 0) b = SelectColumns(b, keptOfB);
}

bool ContainsColumns(const BVMatrix& a, const BVMatrix& b, double tolerance) {
  if (a.GetRows() != b.GetRows()) return false;
  const SortedColumns all(a, tolerance), wanted(b, tolerance);
  // The place only moves forward, which the common order allows. It stays after a match, so one
  // column of a can answer several equal ones of b.
  i32 place = 0;
  for (i32 i = 0; i < wanted.GetCount(); ++i) {
    while (place < all.GetCount() && all.Compare(place, wanted, i) != 0) ++place;
    if (place == all.GetCount()) return false;
  }
  return true;
}

BVMatrix LookupColumnsByMatch(const BVMatrix& values, const BVMatrix& keys, const BVMatrix& queries,
                              double tolerance) {
  BVMatrix result(values.GetRows(), queries.GetCols(), values.GetType());
  if (queries.GetCols() < 1) return result;
  if (keys.GetRows() != queries.GetRows()) Raise(BVError::DimMismatch, __LINE__);
  const SortedColumns all(keys, tolerance), wanted(queries, tolerance);
  i32 place = 0;
  for (i32 i = 0; i < wanted.GetCount(); ++i) {
    while (place < all.GetCount() && all.Compare(place, wanted, i) != 0) ++place;
    if (place == all.GetCount()) Raise(BVError::NotFound, __LINE__);
    // Results stand in the order of the queries, not in sorted order. The column number of a key
    // must also exist in values.
    result.SetColumn(wanted.GetIndex(i), values.GetColumn(all.GetIndex(place)));
    // Equal queries take equal keys in turn and stay at the last: two such keys and three queries
    // give first, second, second.
    if (place + 1 < all.GetCount() && all.Compare(place + 1, wanted, i) == 0) ++place;
  }
  return result;
}

// Reads the index as a number in base steps, its last digit in the last channel. Index 5 with two
// channels and 3 steps has the digits 1 and 2, so the point is 0.5, 1. At least 2 steps are
// needed, as the digits are divided by steps - 1.
BVVector CalcGridPoint(i32 index, i32 dimension, i32 steps) {
  BVVector result(dimension);
  for (i32 i = dimension - 1; i >= 0; --i) {
    result[i] = index % steps / (steps - 1.0);
    index /= steps;
  }
  return result;
}
