// Interpolation within a grid cell, and the correction of its corners by measured points. The
// object that calculates the weights is shared with all copies. Corrections run on one thread;
// interpolation only reads.
#pragma once

#include "math/grid/HyperSquareWeights.h"
#include "math/grid/WeightInterpolation.h"

class BVHyperSquareTrafo : public BVWeightInterpolation {
 public:
  enum CorrectionFlags : u32 {
    kClipFactors = 1,         // correction factors stay within 0 and 1
    kNormalizeByLargest = 2,  // by the largest weight instead of the sum of squares
    // Tables collect the corrections of all points and move each grid point by their mean.
    kCollect = 0x100,
    kCollectWeighted = 0x200,
  };

  explicit BVHyperSquareTrafo(u32 scheme);
  BVHyperSquareTrafo(const BVHyperSquareTrafo&) = default;
  BVHyperSquareTrafo& operator=(const BVHyperSquareTrafo&) = default;

  BVVector Apply(const BVVector& in) override { return Interpolate(in); }

  // Error 1 here: only derived classes have points.
  BVVector GetSrcPoint(i32 corner, i32 base) override;
  BVVector GetDstPoint(i32 corner, i32 base) override;
  BVVector CalcWeights(const BVVector& in, i32& base) override;

  virtual void SetDstPoint(i32 corner, const BVVector& value, i32 base);
  // Corrects the corners so that the columns of `src` give those of `dst`, point by point.
  virtual void SetPoints(const BVMatrix& src, const BVMatrix& dst, u32 flags);
  virtual BVVector CalcDelta(const BVVector& current, const BVVector& wanted);
  virtual void CorrectPoint(const BVVector& in, const BVVector& wanted);
  virtual void AddToGridPoint(i32 corner, double weight, const BVVector& delta, i32 base);

  BVHyperSquareWeights* GetWeightsTrafo() const { return weights_.GetOrNull(); }

 protected:
  u32 flags_ = 0;  // those of the last SetPoints
  BVPtr<BVHyperSquareWeights> weights_;
};

// One cell whose corner values are the columns of a matrix.
class BVHyperSquareDataTrafo : public BVHyperSquareTrafo {
 public:
  BVHyperSquareDataTrafo(u32 scheme, const BVMatrix& corners)
      : BVHyperSquareTrafo(scheme), corners_(corners) {}

  i32 GetSrcDim() const override;
  i32 GetDstDim(i32 srcDim) const override { return corners_.GetRows(); }
  u32 GetDstType(u32 srcType) const override { return corners_.GetType(); }
  BVVector GetSrcPoint(i32 corner, i32 base) override;
  BVVector GetDstPoint(i32 corner, i32 base) override;
  BVPtr<BVTrafo> CloneForThread() override;

  virtual void SetCornerValues(const BVMatrix& corners) { corners_ = corners; }

 private:
  BVMatrix corners_;
};
