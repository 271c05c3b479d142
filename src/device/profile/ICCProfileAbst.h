// Abstract profiles: from the connection space to itself, for corrections between two devices.
#pragma once

#include "icc/profile/ICCProfile.h"

class BVProgress;

class BVICCProfileAbst : public BVICCProfile {
 public:
  BVICCProfileAbst();  // from XYZ to XYZ, without a table

  // `gridSize` may be a request of CalcGridPoints. Nothing happens for a null transform.
  void SetTrafo(BVTrafo* trafo, i32 gridSize, BVProgress* progress = nullptr);
  void SetMatrix(const BVMatrix& matrix);  // in XYZ, with numbers below 32768
};
