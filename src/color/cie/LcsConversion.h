// Lcs, the system's own perceptual colour space: lightness (white is 100) and two opponent
// coordinates, built from the cone responses of CIECAM02. Nothing changes after construction:
// threads share the conversions.
#pragma once

#include "color/cie/HueCorrectionTrafo.h"
#include "math/linear/Vector.h"

// The plain model. Colours are three numbers; result and source may be in one place.
class BVLcsBaseConversion {
 public:
  virtual ~BVLcsBaseConversion() = default;
  virtual void Forward(const double* xyz, const double* white, double* lcs) const;
  virtual void Inverse(const double* lcs, const double* white, double* xyz) const;
};

// Compresses high chroma and bends hues on top.
class BVLcsConversion : public BVLcsBaseConversion {
 public:
  void Forward(const double* xyz, const double* white, double* lcs) const override;
  void Inverse(const double* lcs, const double* white, double* xyz) const override;
};

const BVLcsBaseConversion& GetSharedLcsBaseConversion();
const BVLcsConversion& GetSharedLcsConversion();

BVVector XYZ2Lcs(const BVVector& xyz, const BVVector& white);
BVVector Lcs2XYZ(const BVVector& lcs, const BVVector& white);
BVVector XYZ2LcsBase(const BVVector& xyz, const BVVector& white);
BVVector LcsBase2XYZ(const BVVector& lcs, const BVVector& white);

// How much a colour that cannot be printed should keep its hue, by its two opponent coordinates: 1,
// and less near yellow, down to 0. Yellow would need cyan for that, which is seen sooner.
double GetWeightOfHue(double c, double s);
