// The base of every transform that interpolates between support points: the result is a weighted
// sum of their values. For tables the support points are the corners of the grid cell around the
// input, and `base` is the grid point where that cell begins; scattered points ignore it.
#pragma once

#include "math/trafo/Trafo.h"

class BVWeightInterpolation : public BVTrafo {
 public:
  virtual BVVector GetSrcPoint(i32 index, i32 base) = 0;
  virtual BVVector GetDstPoint(i32 index, i32 base) = 0;
  // A weight for each support point; `base` is written for tables only.
  virtual BVVector CalcWeights(const BVVector& in, i32& base) = 0;
  // The weights that are not 0, and the points that they belong to.
  virtual BVVector GetWeights(const BVVector& in, BVArray<i32>& indices);
  virtual BVVector InterpolateSrc(const BVVector& in);
  virtual BVVector Interpolate(const BVVector& in);
};
