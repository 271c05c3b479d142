// What a minimiser makes small.
#pragma once

#include "math/linear/Vector.h"

class BVErrorFunc {
 public:
  virtual ~BVErrorFunc() = default;
  // Answers the error of the parameters, 0 being perfect, and fills the residuals it is made of.
  // Parameters outside their range are clipped in place: the search goes on from what they became.
  virtual double CalcError(BVVector& residuals, BVVector& parameters) = 0;
};
