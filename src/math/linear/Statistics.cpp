/*
 * Computes statistics of numbers, and applies them element by element to lists of vectors or
 * matrices and to rows and columns. RunningStatistics keeps only sums and extremes, so its results
 * are available at any time without the numbers themselves. The combining functions gather the
 * values of one place into a vector and hand it to a single function that picks the method.
 * Medians and trimmed means sort a copy and leave their input alone.
 */
#include "math/linear/Statistics.h"

#include <algorithm>
#include <cmath>

namespace {

[[noreturn]] void Raise(i32 code, i32 line) {
  BVRaise(code, "BVMath", line);
}

double Combine(i32 method, const BVVector& values) {
  switch (method) {
    case kCombineMean:
      return values.GetMean();
    case kCombineMedian:
      return Median(values);
    case kCombineDefault:
    case kCombineTrimmedMean:
      return TrimmedMean(values);
  }
  // A number outside the enumeration ends here. It is noticed only when there is an element to
  // combine, so empty input passes with any method.
  Raise(BVError::UndefProc, __LINE__);
}

}  // namespace

void RunningStatistics::Add(double value) {
  // The first number sets both extremes, whatever its sign. Later ones must be strictly beyond
  // them, which keeps the index of the first of equals; count_ is that index until it is raised at
  // the end.
  if (count_ == 0 || value > max_) {
    max_ = value;
    maxIndex_ = count_;
  }
  if (count_ == 0 || value < min_) {
    min_ = value;
    minIndex_ = count_;
  }
  sum_ += value;
  sumSquares_ += value * value;
  ++count_;
}

void RunningStatistics::StatisticsOfVector(const BVVector& values) {
  Reset();
  for (const double value : values) Add(value);
}

double RunningStatistics::GetStdDev() const {
  if (count_ < 1) return 0;
  // The mean of the squares minus the square of the mean. For 3, 1, 3, -5 that is 44 / 4 - 4 / 16
  // = 10.75. Rounding can push it slightly below 0 when all numbers are alike, hence the test
  // before the root.
  const double n = count_, variance = sumSquares_ / n - sum_ * sum_ / (n * n);
  return variance > 0 ? std::sqrt(variance) : 0;
}

double RunningStatistics::GetRMS() const {
  return count_ < 1 || sumSquares_ <= 0 ? 0 : std::sqrt(sumSquares_ / count_);
}

double Median(const BVVector& values) {
  const i32 count = values.GetDim();
  if (count < 1) return 0;
  if (count <= 2) return values.GetMean();
  BVVector sorted = values;
  sorted.Sort();
  const i32 middle = count / 2;
  // Four values give middle 2 and the mean of positions 1 and 2; three give position 1 alone.
  return count % 2 ? sorted[middle] : sorted.GetMean(middle - 1, middle);
}

double TrimmedMean(const BVVector& values) {
  const i32 count = values.GetDim();
  if (count < 1) return 0;
  if (count <= 2) return values.GetMean();
  BVVector sorted = values;
  sorted.Sort();
  // Of 10 sorted values 2 go at each end and positions 2 to 7 remain; of 3 values only the middle
  // one does.
  const i32 dropped = std::max(count / 5, 1);
  return sorted.GetMean(dropped, count - dropped - 1);
}

BVVector CombineVectors(i32 method, const BVArray<BVVector>& vectors) {
  if (vectors.IsEmpty()) return BVVector();
  // The copy of the first vector sets dimension and type; its elements are all overwritten.
  BVVector result = vectors[0], values(vectors.GetCount());
  for (i32 i = 0; i < result.GetDim(); ++i) {
    for (i32 k = 0; k < vectors.GetCount(); ++k) values[k] = vectors[k][i];
    result[i] = Combine(method, values);
  }
  return result;
}

BVMatrix CombineMatrices(i32 method, const BVArray<BVMatrix>& matrices) {
  if (matrices.IsEmpty()) return BVMatrix();
  BVMatrix result = matrices[0];
  BVVector values(matrices.GetCount());
  for (i32 row = 0; row < result.GetRows(); ++row) {
    for (i32 col = 0; col < result.GetCols(); ++col) {
      for (i32 k = 0; k < matrices.GetCount(); ++k) values[k] = matrices[k].Get(row, col);
      result.At(row, col) = Combine(method, values);
    }
  }
  return result;
}

double CalcDeviation(const BVVector& values) {
  if (values.GetDim() < 2) return 0;
  BVVector rest = values;
  rest -= values.GetMean();
  // The sum of squares is not divided by the count: 1, 3, 1, 3 lie 1 away from their mean, which
  // gives the root of 4.
  return rest.Length();
}

BVVector RowMeans(const BVMatrix& a) {
  BVVector result(a.GetRows(), a.GetType());
  for (i32 row = 0; row < a.GetRows(); ++row) result[row] = a.GetRow(row).GetMean();
  return result;
}

BVVector RowMaxima(const BVMatrix& a) {
  BVVector result(a.GetRows(), a.GetType());
  for (i32 row = 0; row < a.GetRows(); ++row) result[row] = a.GetRow(row).GetMax();
  return result;
}

BVVector RowMinima(const BVMatrix& a) {
  BVVector result(a.GetRows(), a.GetType());
  for (i32 row = 0; row < a.GetRows(); ++row) result[row] = a.GetRow(row).GetMin();
  return result;
}

BVVector ColumnDistances(const BVMatrix& a, const BVMatrix& b) {
  const i32 cols = a.GetCols();
  BVVector result(cols);
  if (cols < 1) return result;
  if (b.GetCols() < cols) Raise(BVError::IndexError, __LINE__);
  if (b.GetRows() != a.GetRows()) Raise(BVError::DimMismatch, __LINE__);
  // The sums start from the zeros that the constructor wrote. Going row by row follows the memory
  // layout instead of jumping through it once per column.
  double* sums = result.GetBuffer();
  for (i32 row = 0; row < a.GetRows(); ++row) {
    const double* x = a.GetData() + i64{row} * cols;
    // b may be wider than a, so its rows have their own stride.
    const double* y = b.GetData() + i64{row} * b.GetCols();
    for (i32 col = 0; col < cols; ++col) sums[col] += (x[col] - y[col]) * (x[col] - y[col]);
  }
  for (i32 col = 0; col < cols; ++col) sums[col] = std::sqrt(sums[col]);
  return result;
}

void CalcDistanceStatistics(RunningStatistics& statistics, const BVMatrix& a, const BVMatrix& b) {
  statistics.StatisticsOfVector(ColumnDistances(a, b));
}
