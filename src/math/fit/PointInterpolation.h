// Transforms through a cloud of points: the result is a weighted sum of the values that stand at
// them. The columns of one matrix are the points, those of another one the values. The classes
// differ in how they weigh the points; InterpolationPointSet.h chooses few of many before that.
//
// Weighing depends on the points given and changes nothing, so threads may share everything here
// that CloneForThread answers itself for.
#pragma once

#include "math/grid/WeightInterpolation.h"

class BVPointInterpolation : public BVWeightInterpolation {
 public:
  i32 GetSrcDim() const override { return src_.GetRows(); }
  i32 GetDstDim(i32) const override { return dst_.GetRows(); }
  u32 GetSrcType() const override { return src_.GetType(); }
  u32 GetDstType(u32) const override { return dst_.GetType(); }
  BVVector Apply(const BVVector& in) override { return Interpolate(in); }
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  BVVector GetSrcPoint(i32 index, i32) override { return src_.GetColumn(index); }
  BVVector GetDstPoint(i32 index, i32) override { return dst_.GetColumn(index); }
  BVVector CalcWeights(const BVVector& in, i32&) override { return WeighPoints(src_, in); }
  // A weight for each column of `points`, whatever points this transform holds.
  virtual BVVector WeighPoints(const BVMatrix& points, const BVVector& in) const = 0;

  void SetPoints(const BVMatrix& src, const BVMatrix& dst) { src_ = src, dst_ = dst; }
  void SetSrcPoints(const BVMatrix& points) { src_ = points; }
  void SetDstPoints(const BVMatrix& points) { dst_ = points; }
  const BVMatrix& GetSrcPoints() const { return src_; }
  const BVMatrix& GetDstPoints() const { return dst_; }
  BVVector SumSrcPoints(const BVVector& weights) const { return src_ * weights; }
  BVVector SumDstPoints(const BVVector& weights) const { return dst_ * weights; }

 private:
  BVMatrix src_, dst_;
};

// Near points count most. A point at the input itself counts alone, in the first mode.
class BVShepardInterpolation : public BVPointInterpolation {
 public:
  enum Mode : u32 {
    kInverseDistance = 0,  // 1 / distance^power
    kExponential = 1,      // exp (power x distance), for a negative power
    kGaussian = 2,         // exp (power x distance^2), for a negative power
  };

  explicit BVShepardInterpolation(double power = 2, u32 mode = kInverseDistance)
      : power_(power), mode_(mode) {}

  void SetParameters(double power, u32 mode) { power_ = power, mode_ = mode; }
  BVVector WeighPoints(const BVMatrix& points, const BVVector& in) const override;

 private:
  double power_;
  u32 mode_;
};

// A mean of all points, in which those at the distance `width` count half as much as one at the
// input itself. It smooths: points are not met exactly.
class BVSmoothInterpolation : public BVPointInterpolation {
 public:
  explicit BVSmoothInterpolation(double width) : width_(width) {}

  void SetWidth(double width) { width_ = width; }
  BVVector WeighPoints(const BVMatrix& points, const BVVector& in) const override;

 private:
  double width_;
};

// Weights whose sum of points comes closest to the input. Beyond the points some are negative.
class BVLinearPointExtrapolation : public BVPointInterpolation {
 public:
  BVVector WeighPoints(const BVMatrix& points, const BVVector& in) const override;
};

// The same without the negative ones.
class BVLinearPointInterpolation : public BVLinearPointExtrapolation {
 public:
  BVVector WeighPoints(const BVMatrix& points, const BVVector& in) const override;
};

// Searches weights between 0 and 1 whose sum of points is the input, as far as the points reach
// around it. It does so step by step, until the distance that remains lies below a tolerance.
class BVGeneralInterpolation : public BVPointInterpolation {
 public:
  BVGeneralInterpolation(double tolerance, u32 iterationLimit)
      : BVGeneralInterpolation(tolerance, iterationLimit, false) {}

  void SetSmoothing(double tolerance) { tolerance_ = tolerance; }
  void SetMode(u32 iterationLimit) { iterationLimit_ = iterationLimit; }

  BVVector WeighPoints(const BVMatrix& points, const BVVector& in) const override;
  // Keeps how the search ended, which WeighPoints does not.
  BVVector CalcWeights(const BVVector& in, i32& base) override;
  u32 GetIterationCount() const { return iterationCount_; }
  double GetLastError() const { return lastError_; }  // the distance that remained
  BVPtr<BVTrafo> CloneForThread() override;

 protected:
  BVGeneralInterpolation(double tolerance, u32 iterationLimit, bool extrapolates)
      : tolerance_(tolerance), iterationLimit_(iterationLimit), extrapolates_(extrapolates) {}

 private:
  double tolerance_, lastError_ = 0;
  u32 iterationLimit_, iterationCount_ = 0;
  const bool extrapolates_;
};

// The same with weights that may be negative or above 1, to reach beyond the points.
class BVGeneralExtrapolation : public BVGeneralInterpolation {
 public:
  BVGeneralExtrapolation(double tolerance, u32 iterationLimit)
      : BVGeneralInterpolation(tolerance, iterationLimit, true) {}
};
