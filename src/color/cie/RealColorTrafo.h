// Real are the colours that a surface can have: light lies within the spectral locus, and so does
// what is missing to the white of D50.
//
// No state: threads may share an object.
#pragma once

#include "color/space/ColorTypeTrafo.h"

// Pulls impossible colours towards a gray until they are real.
class BVRealColorTrafo : public BVColorTypeTrafo {
 public:
  BVVector Apply(const BVVector& in) override { return MakeRealColor(in); }
  BVPtr<BVTrafo> CloneForThread() override;

  static bool IsRealColor(const BVVector& color);
  static bool IsLight(const BVVector& color);  // also that of papers that glow, whatever they lack
  static BVVector MakeRealColor(const BVVector& color);  // in the type of the colour
};

// Makes three measured primaries fit a white: none is brighter than it in any channel, and their
// sum reaches it. Each keeps its colour type.
void AdjustPrimariesToWhite(BVVector& red, BVVector& green, BVVector& blue, const BVVector& white);
