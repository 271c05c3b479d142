/*
 * Supplies the comparisons and swaps for sorting vectors and matrix columns, either in place or
 * through a list of positions. The class methods are callbacks for ShellSort and take positions in
 * whatever is being sorted; the free functions fill or reorder index arrays with std::sort. Both
 * ways share one three-way comparison of numbers.
 */
#include "math/linear/SortColumns.h"

#include <algorithm>

namespace {

// A NaN comes after all numbers: an order without a place for it would let a sort run astray.
i32 CompareNumbers(double a, double b) {
  if (a < b) return -1;
  if (a > b) return 1;
  // Reached by equal numbers and by pairs with a NaN. NaN against 5 gives 1 - 0 = 1, and two NaNs
  // give 0, so they count as equal.
  return (a != a) - (b != b);
}

}  // namespace

i32 BVSortRefVector::Compare(i32 a, i32 b) const {
  return CompareNumbers(keys_->Get(a), keys_->Get(b));
}

void BVSortRefVector::Swap(i32 a, i32 b) {
  std::swap(keys_->At(a), keys_->At(b));
  std::swap(companion_->At(a), companion_->At(b));
}

i32 BVSortMatrixColsByLength::Compare(i32 a, i32 b) const {
  // Lengths are computed anew for each comparison, so nothing has to be kept in step when columns
  // move.
  return CompareNumbers(matrix_->GetColumn(a).Length(), matrix_->GetColumn(b).Length());
}

void BVSortMatrixColsByLength::Swap(i32 a, i32 b) {
  for (i32 row = 0; row < matrix_->GetRows(); ++row) {
    std::swap(matrix_->At(row, a), matrix_->At(row, b));
  }
}

i32 BVSortMatrixColsIndex::Compare(i32 a, i32 b) const {
  // a and b are positions in the index, not columns. Swap therefore exchanges index entries alone,
  // and the next comparison sees the new order.
  const i32 colA = index_->GetAt(a), colB = index_->GetAt(b);
  for (i32 row = 0; row < matrix_->GetRows(); ++row) {
    const i32 order = CompareNumbers(matrix_->Get(row, colA), matrix_->Get(row, colB));
    if (order) return order;
  }
  return 0;
}

void BVSortMatrixColsIndex::Swap(i32 a, i32 b) {
  std::swap(index_->ElementAt(a), index_->ElementAt(b));
}

BVArray<i32> InitSortedColumnIndex(const BVMatrix& matrix) {
  BVArray<i32> result(matrix.GetCols());
  i32* index = result.GetBuffer();
  for (i32 i = 0; i < matrix.GetCols(); ++i) index[i] = i;
  if (matrix.IsEmpty()) return result;
  // Columns that lie together in memory compare much faster.
  const BVMatrix columns = Transposed(matrix);
  const double* data = columns.GetData();
  const i32 rows = matrix.GetRows();
  std::sort(index, index + matrix.GetCols(), [=](i32 a, i32 b) {
    // After the transposition each column is a run of `rows` numbers. The 64-bit product keeps the
    // offset of a late column from overflowing.
    const double *x = data + i64{a} * rows, *y = data + i64{b} * rows;
    for (i32 row = 0; row < rows; ++row) {
      const i32 order = CompareNumbers(x[row], y[row]);
      if (order) return order < 0;
    }
    // std::sort may reorder equal items, so the position decides between equal columns.
    return a < b;
  });
  return result;
}

void SortIndicesByValue(const double* values, i32* indices, i32 count) {
  if (count < 2) return;
  std::sort(indices, indices + count, [=](i32 a, i32 b) {
    const i32 order = CompareNumbers(values[a], values[b]);
    return order ? order < 0 : a < b;
  });
}

BVArray<i32> SortedIndexArray(const BVVector& values) {
  BVArray<i32> result(values.GetDim());
  i32* index = result.GetBuffer();
  for (i32 i = 0; i < values.GetDim(); ++i) index[i] = i;
  SortIndicesByValue(values.GetData(), index, values.GetDim());
  return result;
}
