// The base of transforms between colour types: their dimensions follow from the types that they
// name in GetSrcType and GetDstType.
#pragma once

#include "color/space/ColorTypes.h"
#include "math/trafo/Trafo.h"

class BVColorTypeTrafo : public BVTrafo {
 public:
  i32 GetSrcDim() const override;
  i32 GetDstDim(i32 srcDim) const override;
};
