// The colours that pictures have once they were separated for a press: with the tables of its
// profile, or by the links that the library makes. Those of each way fill a curved space of three
// dimensions among all mixtures of four inks, and each press has its own. They take longer to make
// than most pictures to test: the latest stay for the next one.
#pragma once

#include "icc/profile/ProfileSpec.h"
#include "math/linear/Matrix.h"

class BVPictureColors {
 public:
  // `key` tells the contents of the press's profile from all others.
  BVPictureColors(const BVProfileSpec& press, const BVString& key);
  ~BVPictureColors();

  // The mean distance of CMYK samples from the nearest of these colours, in percent of ink, for the
  // way that suits them best. Looks for links only where tables do not explain the samples.
  double CalcDistance(const BVMatrix& samples);

 private:
  class Ways;

  BVProfileSpec press_;
  BVPtr<Ways> tables_, links_;
};
