/*
 * Converts the answer of each transform to the chosen type before weighting and adding, so that
 * the sum runs over like channels.
 */
#include "color/space/MergeColorTrafo.h"

#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

i32 BVMergeColorTrafo::GetDstDim(i32 srcDim) const {
  return type_ ? BVColors::GetChannelCount(type_) : BVMergeTrafo::GetDstDim(srcDim);
}

u32 BVMergeColorTrafo::GetDstType(u32 srcType) const {
  return type_ ? type_ : BVMergeTrafo::GetDstType(srcType);
}

BVVector BVMergeColorTrafo::Apply(const BVVector& in) {
  double weights[2] = {};
  GetWeights(in, weights[0], weights[1]);
  BVTrafo* const trafos[] = {GetFirstTrafo(), GetSecondTrafo()};
  BVVector out;
  for (i32 i = 0; i < 2; ++i) {
    // A missing transform adds nothing, and the weight of the other is not raised to make up for
    // it. Without both the result is empty.
    if (!trafos[i]) continue;
    const BVVector color = weights[i] * ConvertColor(type_, trafos[i]->Apply(in));
    out = out.GetDim() > 0 ? out + color : color;
  }
  return out;
}
