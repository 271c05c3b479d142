// A transform corrected by what it misses at support points: their weights come from an
// interpolation, of scattered points or of a table. Each colour runs the base transform once more
// for every point with a weight; for many points use a BVCombinedInterpolationPointSet.
#pragma once

#include "math/grid/WeightInterpolation.h"

class BVCombinedInterpolation : public BVTrafo {
 public:
  // One of the two may be null: then the other one works alone.
  BVCombinedInterpolation(BVPtr<BVWeightInterpolation> points, BVPtr<BVTrafo> base)
      : points_(points), base_(base) {}

  i32 GetSrcDim() const override;
  i32 GetDstDim(i32 srcDim) const override;
  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override;  // error 2 without either
  BVPtr<BVTrafo> CloneForThread() override;

 private:
  const BVTrafo* GetSome() const;  // what answers for dimensions and types

  const BVPtr<BVWeightInterpolation> points_;
  const BVPtr<BVTrafo> base_;
};
