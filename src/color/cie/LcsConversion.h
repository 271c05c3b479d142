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

// The opponent coordinates of a colour in Lcs, without the bends along which violet would turn
// pink.
struct BVStraightHue {
  double c, s;
};
BVStraightHue StraightenHue(const BVVector& lcs);
// What is hue in the difference of two colours: 0 where one is the other with less chroma.
double CalcHueDifference(const BVStraightHue& a, const BVStraightHue& b);

// How far a hue is from yellow, by its two opponent coordinates: 1 is as far as can be, and greens
// are above 0. Colours that cannot be printed keep their hue the more, the farther it is: yellow
// would need cyan for that, which is seen sooner.
double GetTurnFromYellow(double c, double s);
