// Transforms made of measured points: for each input a finder chooses few of them, and an
// interpolation makes a value of theirs. Applying changes nothing, also in the two, so threads may
// share a set; setting points while others apply it is the caller's business.
#pragma once

#include "math/fit/FindInterpolationPoints.h"
#include "math/fit/PointInterpolation.h"

class BVInterpolationPointSet : public BVTrafo {
 public:
  // Error 3 when one of them is missing.
  BVInterpolationPointSet(BVPtr<BVPointInterpolation> interpolation,
                          BVPtr<BVFindInterpolationPoints> finder);

  i32 GetSrcDim() const override { return finder_->GetSrcPoints().GetRows(); }
  i32 GetDstDim(i32) const override { return finder_->GetDstPoints().GetRows(); }
  u32 GetSrcType() const override { return finder_->GetSrcPoints().GetType(); }
  u32 GetDstType(u32) const override { return finder_->GetDstPoints().GetType(); }
  // Zeros where no point is found.
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }
  // The same, but answers whether there was a point. In derived classes, too, between the points'
  // own values.
  bool Interpolate(const BVVector& in, BVVector& result) const;

  void SetPoints(const BVMatrix& src, const BVMatrix& dst);
  void SetSrcPoints(const BVMatrix& points) { SetPoints(points, finder_->GetDstPoints()); }
  void SetDstPoints(const BVMatrix& points) { SetPoints(finder_->GetSrcPoints(), points); }

 protected:
  virtual void PointsChanged() {}
  // With the columns of another matrix as the values of the points.
  bool Interpolate(const BVVector& in, const BVMatrix& values, BVVector& result) const;

  const BVPtr<BVPointInterpolation> interpolation_;
  const BVPtr<BVFindInterpolationPoints> finder_;
};

// Another transform, corrected by what it misses at the points nearby. That is worked out when the
// points are set: set them again after a change of the other transform.
class BVCombinedInterpolationPointSet : public BVInterpolationPointSet {
 public:
  BVCombinedInterpolationPointSet(BVPtr<BVPointInterpolation> interpolation,
                                  BVPtr<BVFindInterpolationPoints> finder, BVPtr<BVTrafo> base);

  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override;

 protected:
  void PointsChanged() override;

 private:
  const BVPtr<BVTrafo> base_;
  BVMatrix misses_;
};

// The usual interpolation of measured points. It meets them to a thousandth of what their sources
// span.
BVPtr<BVInterpolationPointSet> NewPointSetInterpolation(const BVMatrix& src, const BVMatrix& dst);
