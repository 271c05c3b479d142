// A polynomial fit that chooses its own order: the highest that the number of points bears and that
// is better than a linear fit.
#pragma once

#include "math/fit/MinSqrTrafo.h"

class BVColorMinSqrTrafo : public BVMinSqrTrafo {
 public:
  void SetMaxOrder(i32 order) { maxOrder_ = order; }  // 5 at first; below 2 the fit is linear

  void Calc(const BVMatrix& src, const BVMatrix& dst, const BVMatrix& weights = BVMatrix(),
            BVProgress* progress = nullptr) override;

 private:
  i32 FindStartOrder(i32 channels, i32 points) const;

  i32 maxOrder_ = 5;
};
