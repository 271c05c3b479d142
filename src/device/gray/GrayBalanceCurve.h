// What a well-balanced print looks like along its tones: how light its grays and its black are at
// each tone value, what tint they have, and how much magenta and yellow go with how much cyan.
// Printing standards differ in that; there is a class for each. Tones are percent, luminances the Y
// of measurements, 100 for white.
//
// There is no state: any thread may ask.
#pragma once

#include "base/core/Object.h"
#include "math/linear/Vector.h"

class BVGrayBalanceCurve : public BVObject {
 public:
  // Between the luminance of paper and that of the solid inks, or of solid black.
  virtual double CalcGrayLuminance(double tone, double solid, double paper) const = 0;
  virtual double CalcBlackLuminance(double tone, double solid, double paper) const = 0;
  // The magenta and the yellow that make a gray with that much cyan.
  virtual double CalcGrayRatio(double cyan) const = 0;
  virtual BVVector CalcGrayDeviceColor(double cyan) const;  // CMY

  virtual double CalcDensity(double luminance, double reference) const;
  // In Lab. From the tone of `blendStart` on grays take the tint of the solid; 0 chooses.
  virtual BVVector CalcGrayAim(double tone, const BVVector& solid, const BVVector& paper,
                               double blendStart) const;
  virtual BVVector CalcBlackAim(double tone, const BVVector& solid,
                                const BVVector& paper) const;  // in XYZ
  // A gray of that luminance, with as much of the paper's tint as belongs to it.
  virtual BVVector CalcAimColor(double luminance, double tone, const BVVector& solid,
                                const BVVector& paper) const = 0;
};

class BVG7Curve : public BVGrayBalanceCurve {
 public:
  double CalcGrayLuminance(double tone, double solid, double paper) const override;
  double CalcBlackLuminance(double tone, double solid, double paper) const override;
  double CalcGrayRatio(double cyan) const override;
  BVVector CalcAimColor(double luminance, double tone, const BVVector& solid,
                        const BVVector& paper) const override;
};

class BVTR015Curve : public BVGrayBalanceCurve {
 public:
  double CalcGrayLuminance(double tone, double solid, double paper) const override;
  double CalcBlackLuminance(double tone, double solid, double paper) const override;
  double CalcGrayRatio(double cyan) const override;
  BVVector CalcAimColor(double luminance, double tone, const BVVector& solid,
                        const BVVector& paper) const override;
};

// As it was done at first: with the tint of G7.
class BVTR015LegacyCurve : public BVTR015Curve {
 public:
  BVVector CalcAimColor(double luminance, double tone, const BVVector& solid,
                        const BVVector& paper) const override;
};
