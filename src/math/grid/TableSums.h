// Weighted sums of the samples of a table, read where they lie. It looks at the table, which must
// outlive it, and is quick to make.
#pragma once

#include "math/grid/CLUT.h"

class BVTableSums {
 public:
  explicit BVTableSums(const BVCLUT& table);

  // False when the samples of some grid point are missing; then nothing may be summed.
  bool IsComplete() const { return sum_; }
  // Writes a value for each channel of the table: first always the first point, then those whose
  // weight is not 0, in their order. Points must lie in the grid.
  void Sum(i32 count, const i32* points, const double* weights, double* values) const {
    sum_(data_, channels_, count, points, weights, values);
  }

 private:
  using Function = void (*)(const u8* data, i32 channels, i32 count, const i32* points,
                            const double* weights, double* values);
  template <class Sample>
  static Function Choose(i32 channels);

  const u8* data_;
  i32 channels_;
  Function sum_ = nullptr;
};
