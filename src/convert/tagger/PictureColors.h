// The colours that pictures have once they were separated for a press: with the tables of its
// profile, or by the links that the library makes. Those of each way fill a curved space of three
// dimensions among all mixtures of four inks, and each press has its own. One thread at a time.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "icc/profile/ProfileSpec.h"
#include "math/linear/Matrix.h"

class BVPictureColors {
 public:
  explicit BVPictureColors(const BVProfileSpec& press) : press_(press) {}

  // The mean distance of CMYK samples from the nearest of these colours, in percent of ink, for the
  // way that suits them best. Looks for links only where tables do not explain the samples.
  double CalcDistance(const BVMatrix& samples);

 private:
  using Inks = std::array<float, 4>;
  using Way = std::vector<Inks>;  // a grid over the colours of sRGB

  BVProfileSpec press_;
  std::optional<std::vector<Way>> tables_, links_;  // from the first use on
};
