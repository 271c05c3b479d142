// A smooth function through scattered measurements, which follows them as closely as their noise
// deserves. How far a point reaches and how noisy it is come from the points themselves: they are
// what makes all of them together most likely, seen as a Gaussian process. Single points that are
// far off from what the others tell of their place hardly count.
//
// The channels of the source should run over 0 to 1, and count alike. Values are Lab colours, or
// numbers of that size. Fitted by one thread, which uses all cores; threads may share the result.
#pragma once

#include "math/trafo/Trafo.h"

class BVProgress;

class BVSmoothFit : public BVTrafo {
 public:
  BV_CLASS_NAME(BVSmoothFit, BVTrafo)

  static constexpr i32 kMostPoints = 1500;  // that the fit consists of, half for few channels

  i32 GetSrcDim() const override { return points_.GetRows(); }
  i32 GetDstDim(i32) const override { return weights_.GetRows(); }
  u32 GetSrcType() const override { return points_.GetType(); }
  u32 GetDstType(u32) const override { return weights_.GetType(); }
  BVVector Apply(const BVVector& in) override { return ApplyColumns(BVMatrix(in)).GetColumn(0); }
  BVMatrix ApplyColumns(const BVMatrix& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  // A point in each column. All of them count, but the fit consists of no more than `mostPoints`
  // places among them. Error 3 for none, and for no numbers.
  void Fit(const BVMatrix& src, const BVMatrix& dst, i32 mostPoints = kMostPoints,
           BVProgress* progress = nullptr);

 private:
  BVMatrix points_, weights_;  // what each place adds to the values around it
  BVVector mean_;
  BVMatrix rises_, falls_;  // e^x and e^-x of the points' channels, measured by the reach
  double reach_ = 1;
};
