/*
 * Swaps very dark, nearly neutral colours for a black, and limits colours to their range. The swap
 * is decided by the reference vector, so that must be set before Apply; an empty reference or
 * black point lets the colour through.
 */
#include "color/space/ClipTrafo.h"

#include <cmath>

#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

BVClipBlackTrafo::BVClipBlackTrafo(const BVVector& blackPoint, const BVVector& deviceBlack)
    : blackPoint_(blackPoint.GetDim() ? ConvertColor(kColorLab, blackPoint) : blackPoint),
      deviceBlack_(deviceBlack) {}

BVVector BVClipBlackTrafo::ClipToBlack(const BVVector& reference, const BVVector& color) const {
  if (reference.GetDim() == 0 || blackPoint_.GetDim() == 0) return color;
  // A narrow cone: the darker the colour, the more chroma it may have.
  const BVVector delta = ConvertColor(kColorLab, reference) - blackPoint_;
  const double chroma = std::hypot(delta.Get(1), delta.Get(2));
  // At 0.1 below the black point's lightness, chroma must stay under 1.1.
  if (delta.Get(0) > 0 || chroma + delta.Get(0) >= 1) return color;
  // The black is converted so that the result keeps the input's type.
  return deviceBlack_.GetDim() ? ConvertColor(color.GetType(), deviceBlack_)
                               : BVColors::GetBlack(color.GetType(), BVColors::kFourInks);
}

BVPtr<BVTrafo> BVClipBlackTrafo::CloneForThread() {
  return BVNew<BVClipBlackTrafo>(*this);
}

BVVector BVClipColorTrafo::Apply(const BVVector& in) {
  BVVector color = in;
  BVColors::ClipColor(color, tolerance_);
  return color;
}

BVPtr<BVTrafo> BVClipColorTrafo::CloneForThread() {
  return BVPtr<BVTrafo>(this, false);
}
