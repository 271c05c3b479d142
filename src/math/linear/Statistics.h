// Means, deviations and medians of numbers, vectors and matrices. Empty input gives 0 or an empty
// result.
#pragma once

#include "math/linear/Matrix.h"

// Gathers numbers one by one.
class RunningStatistics {
 public:
  void Reset() { *this = RunningStatistics(); }
  void Add(double value);
  void StatisticsOfVector(const BVVector& values);  // begins anew

  i32 GetCount() const { return count_; }
  double GetMean() const { return count_ < 1 ? 0 : sum_ / count_; }
  double GetStdDev() const;  // of all numbers, not of a sample
  double GetRMS() const;
  double GetMax() const { return max_; }
  double GetMin() const { return min_; }
  // Which number it was, counted from 0; the first of equal ones, or -1.
  i32 GetMaxIndex() const { return maxIndex_; }
  i32 GetMinIndex() const { return minIndex_; }

 private:
  i32 count_ = 0, maxIndex_ = -1, minIndex_ = -1;
  double sum_ = 0, sumSquares_ = 0, max_ = 0, min_ = 0;
};

// How several measurements of one thing become one. Settings store the number.
enum CombineMethod : i32 {
  kCombineDefault = 0,  // the trimmed mean
  kCombineMean = 1,
  kCombineMedian = 2,
  kCombineTrimmedMean = 3,
};
double Median(const BVVector& values);
double TrimmedMean(const BVVector& values);  // without the fifth at each end, at least one value
// Element by element, over the size of the first; smaller ones are error 7, other methods error 1.
BVVector CombineVectors(i32 method, const BVArray<BVVector>& vectors);
BVMatrix CombineMatrices(i32 method, const BVArray<BVMatrix>& matrices);

// The length of what remains when the mean is taken away.
double CalcDeviation(const BVVector& values);

BVVector RowMeans(const BVMatrix& a);
BVVector RowMaxima(const BVMatrix& a);
BVVector RowMinima(const BVMatrix& a);

// From each column of a to the one at the same place of b, which may have more of them.
BVVector ColumnDistances(const BVMatrix& a, const BVMatrix& b);
void CalcDistanceStatistics(RunningStatistics& statistics, const BVMatrix& a, const BVMatrix& b);
