// Takes the noise out of a measured chart: each value moves to where those of similar patches say
// it should be.
#pragma once

#include "math/linear/Matrix.h"

class BVProgress;

struct BVSmoothing {
  enum Method : i32 {
    kBetweenPatches = 0,  // a mean of all patches, the near ones counting most; also -1
    kByNeighbours = 1,    // what the patches around say; corners of the device space stay
    kModelResiduals = 2,  // what neighbours and patch miss of a model of the device
    kModel = 3,           // what that model says
  };

  explicit BVSmoothing(i32 method) : method(method) {}

  // Measured and device values of a patch stand in the same column. Error 3 for another method.
  BVMatrix Smooth(const BVMatrix& measured, const BVMatrix& device,
                  BVProgress* progress = nullptr) const;

  i32 method;
  double amount = 0;      // of method 0: where patches count half, in units of the device; 0 is off
  double maxShift = 1e6;  // how far methods 0 and 1 may move a value
};

// Short columns count most; error 3 without columns.
BVVector WeightedColumnMean(const BVMatrix& columns);
