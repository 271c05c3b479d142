/*
 * Sets dimension and type on a copy of the colour.
 */
#include "math/trafo/SetDimTypeTrafo.h"

BVVector BVSetDimTypeTrafo::Apply(const BVVector& in) {
  BVVector out = in;
  out.SetDim(dim_);
  out.SetType(type_);
  return out;
}

u32 BVSetDimTypeTrafo::GetParam(u32 index) {
  // Unless set before, this becomes 1 when first asked for.
  if (index == kChannelwise && BVTrafo::GetParam(index) == kNotSet) SetParam(index, 1);
  return BVTrafo::GetParam(index);
}
