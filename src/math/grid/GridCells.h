// Finds the grid points of a table that a colour lies between, and how much each of them counts.
// It looks at the table, which must outlive it, and is quick to make: one for a single colour or
// for a loop, on the stack. Tables of up to six channels need no memory.
#pragma once

#include "math/grid/CLUT.h"
#include "math/grid/CornerWeights.h"

class BVGridCells {
 public:
  // The limits are the ends of the input channels; without one for each they run from 0 to 1.
  BVGridCells(const BVCLUT& table, u32 scheme, const BVVector& lowest, const BVVector& highest);
  BVGridCells(const BVGridCells&) = delete;
  BVGridCells& operator=(const BVGridCells&) = delete;

  i32 GetDim() const { return dim_; }

  // Answers the first grid point of the cell and writes where the colour lies within it.
  i32 FindCell(const double* color, double* fractions) const;

  // Answers how many grid points may count, in rising order of their corners. Some of the weights
  // may be 0.
  i32 FindPoints(const double* color);
  const i32* GetPoints() const { return points_; }
  const double* GetWeights() const { return weights_; }

 private:
  static constexpr i32 kInside = 64;

  void FindSimplexPoints(i32 base, const double* fractions);
  void FindLongSimplexPoints(i32 base, const double* fractions);
  void FindAllPoints(i32 base, const double* fractions);

  const i32* sizes_;
  const double *lowest_ = nullptr, *highest_ = nullptr;  // null without limits
  u32 scheme_;
  i32 dim_, count_ = 0;
  i32 steps_[kMaxCellChannels];  // from a grid point to the next one of each channel
  double* weights_ = weightsInside_;
  i32* points_ = pointsInside_;
  BVArray<double> weightsOutside_;
  BVArray<i32> pointsOutside_;
  double weightsInside_[kInside];
  i32 pointsInside_[kInside];
};
