// Additive RGB with a tone curve for each channel in front of the matrix: working spaces, displays,
// and the profiles that describe them.
#pragma once

#include "color/curve/VectorLinearization.h"
#include "color/space/RGBXYZTrafo.h"

class BVRGBXYZCurveTrafo : public BVRGBXYZMatrixTrafo {
 public:
  // With a gamma of 2.
  explicit BVRGBXYZCurveTrafo(u32 srcType = 0, u32 dstType = 0);

  BVVector RGB2XYZ(const BVVector& rgb) override;
  BVVector XYZ2RGB(const BVVector& xyz) override;

  // From RGB as it is stored to linear RGB.
  const BVColorLinearization& GetCurves() const { return curves_; }
  void SetCurves(const BVColorLinearization& curves) { curves_ = curves; }
  void SetCurve(const BVCurveLinearization& curve);  // for all channels

  // Powers through the middle: from the colour of a device value of one half, or from its linear
  // value.
  void SetGammaFromGray(const BVVector& color);
  void SetMidGamma(double value);
  // Curves through measured colours, one per column, in the order of rising values. The primaries,
  // black and white stay.
  void FitCurves(const BVMatrix& rgbPoints, const BVMatrix& points);

 private:
  BVColorLinearization curves_;
};

// A working space, with the white of D50 and a black of 0.
class BVStandardRGBTrafo : public BVRGBXYZCurveTrafo {
 public:
  enum Space : i32 {
    kPlainRGB = 0,  // the RGB of BVColorTrafo
    kECIRGB18 = 1,  // the primaries of eciRGB, with a gamma of 1.8
    kAdobeRGB = 2,
    kSRGB = 3,
    kECIRGB = 4,  // with the lightness of CIELAB
    kBetaRGB = 5,
  };

  // Another space is error 3.
  BVStandardRGBTrafo(u32 srcType, u32 dstType, i32 space);
  void SetStandardSpace(i32 space);
};
