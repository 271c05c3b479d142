#include "icc/trafo/GrayTRCTrafo.h"

#include <algorithm>

#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

i32 BVGrayTRCTrafo::GetSrcDim() const {
  return BVColors::GetChannelCount(srcType_);
}

i32 BVGrayTRCTrafo::GetDstDim(i32) const {
  return BVColors::GetChannelCount(dstType_);
}

BVVector BVGrayTRCTrafo::Apply(const BVVector& in) {
  const bool isKnown = BVColors::IsKnownType(in.GetType());
  const BVVector color = NormalizeColor(isKnown ? ConvertColor(srcType_, in) : in);
  // Our gray counts ink, that of profiles light.
  const BVCurveLinearization& curve = curve_.GetCurve(0);
  if (srcType_ == kColorGray) {
    const double y = curve.Apply(1 - color[0]);
    return (dstType_ == kColorXYZ ? BVColors::GetD50White() : BVColors::GetLabWhite()) * y;
  }
  // The luminance of white is half the range of XYZ.
  const double y = srcType_ == kColorXYZ ? 2 * color[1] : color[0];
  // Black point compensation may ask for more than black.
  const double ink = std::clamp(1 - curve.ApplyInverse(y), 0.0, 1.0);
  return DenormalizeColor(BVVector(1, BVColors::GetNormColorType(1), ink), kColorGray);
}
