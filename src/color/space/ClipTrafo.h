// What ends a chain of transforms: colours are kept in range, and the darkest ones get the black
// that the device prints best.
#pragma once

#include "math/trafo/RefTrafo.h"

// Replaces a colour by the device's black when its reference vector, the colour before the device
// transform, is as dark as the black point or darker, and nearly neutral.
class BVClipBlackTrafo : public BVRefTrafo {
 public:
  // Without a device black it takes the darkest colour of the type, with four inks at most.
  BVClipBlackTrafo(const BVVector& blackPoint, const BVVector& deviceBlack);

  BVVector Apply(const BVVector& in) override { return ClipToBlack(refVector_, in); }
  virtual BVVector ClipToBlack(const BVVector& reference, const BVVector& color) const;
  // A copy: each thread has its own reference vector.
  BVPtr<BVTrafo> CloneForThread() override;

 private:
  BVVector blackPoint_, deviceBlack_;
};

// Keeps colours in the range of their type; see BVColors::ClipColor for the tolerance.
class BVClipColorTrafo : public BVTrafo {
 public:
  explicit BVClipColorTrafo(double tolerance = 0) : tolerance_(tolerance) {}

  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override;

 private:
  const double tolerance_;
};
