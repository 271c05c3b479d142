/*
 * Clips a copy of the colour to both limits at once.
 */
#include "math/trafo/LimitTrafo.h"

BVVector BVLimitTrafo::Apply(const BVVector& in) {
  BVVector out = in;
  out.ClipVector(lowest_, highest_);
  return out;
}
