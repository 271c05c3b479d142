#include "color/curve/LinearizationTools.h"

#include "color/space/Colors.h"

BVPtr<BVColorLinearization> NewLinearizationFromTrafo(BVTrafo* trafo) {
  constexpr i32 kSamples = 256;
  const i32 dim = trafo ? trafo->GetSrcDim() : 0;
  if (dim < 1) return nullptr;
  const u32 type = trafo->GetSrcType();
  if (trafo->GetDstType(type) != type) {
    BVRaise(BVError::ArgErr, "BVColorLinearization", __LINE__);
  }
  const BVPtr<BVColorLinearization> result = BVNew<BVColorLinearization>(type);
  result->SetChannelCount(dim);
  const u32 scale = BVColors::IsKnownType(type) ? type : BVColors::GetNormColorType(dim);
  const BVVector lowest = BVColors::GetMinimumColor(scale);
  const BVVector span = BVColors::GetMaximumColor(scale) - lowest;

  BVMatrix colors(dim, dim * kSamples, type);
  for (i32 c = 0; c < dim; ++c) {
    for (i32 i = 0; i < dim * kSamples; ++i) {
      const i32 step = i / kSamples == c ? i % kSamples : 0;
      colors.At(c, i) = lowest[c] + span[c] * step / (kSamples - 1.0);
    }
  }
  colors = trafo->ApplyMatrix(colors);
  for (i32 c = 0; c < dim; ++c) {
    BVVector curve(kSamples);
    for (i32 i = 0; i < kSamples; ++i) {
      curve[i] = (colors.Get(c, c * kSamples + i) - lowest[c]) / span[c];
    }
    result->GetCurve(c).SetValues(curve);
  }
  return result;
}
