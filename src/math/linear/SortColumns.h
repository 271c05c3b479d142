// Orders over vectors and over the columns of matrices. The BVSort... classes are sorted with
// ShellSort; their order of equal items is not fixed. The functions below keep equal items in the
// order of their positions.
#pragma once

#include "base/core/Sort.h"
#include "math/linear/Matrix.h"

// Sorts the elements of a vector, and moves those of a second one along.
class BVSortRefVector : public BVSortClass {
 public:
  BVSortRefVector(BVVector* keys, BVVector* companion) : keys_(keys), companion_(companion) {}
  i32 GetCount() const override { return keys_->GetDim(); }
  i32 Compare(i32 a, i32 b) const override;
  void Swap(i32 a, i32 b) override;

 private:
  BVVector *keys_, *companion_;
};

// Sorts the columns of a matrix by their lengths.
class BVSortMatrixColsByLength : public BVSortClass {
 public:
  explicit BVSortMatrixColsByLength(BVMatrix* matrix) : matrix_(matrix) {}
  i32 GetCount() const override { return matrix_->GetCols(); }
  i32 Compare(i32 a, i32 b) const override;
  void Swap(i32 a, i32 b) override;

 private:
  BVMatrix* matrix_;
};

// Sorts the positions of columns by what the columns hold: the first row that differs decides. The
// matrix stays as it is.
class BVSortMatrixColsIndex : public BVSortClass {
 public:
  BVSortMatrixColsIndex(const BVMatrix* matrix, BVArray<i32>* index)
      : matrix_(matrix), index_(index) {}
  i32 GetCount() const override { return matrix_->GetCols(); }
  i32 Compare(i32 a, i32 b) const override;
  void Swap(i32 a, i32 b) override;

 private:
  const BVMatrix* matrix_;
  BVArray<i32>* index_;
};

// The positions of all columns in that order.
BVArray<i32> InitSortedColumnIndex(const BVMatrix& matrix);

// Orders positions in `values` so that the values there rise.
void SortIndicesByValue(const double* values, i32* indices, i32 count);
BVArray<i32> SortedIndexArray(const BVVector& values);
