// Additive RGB: the colour of a pixel is the sum of what its three primaries give, each bent by a
// tone curve, above the light that a black screen still sends out. RGB runs from 0 to 255, XYZ to a
// white with Y = 100.
//
// Every change fits the model at once. Converting changes nothing, so that threads share a model as
// long as nobody changes it.
#pragma once

#include "color/space/ColorTrafo.h"

// The arithmetic between linear RGB and XYZ, made from five measured points.
class BVRGBXYZTrafo : public BVObject {
 public:
  // Both matrices have one colour per column; red, green, blue and black must be among them.
  virtual void InitFromPoints(const BVMatrix& rgbPoints, const BVMatrix& xyzPoints) = 0;
  // On three numbers, in place.
  virtual void RGB2XYZ(double* color) const = 0;
  virtual void XYZ2RGB(double* color) const = 0;
  virtual BVMatrix GetMatrix() const = 0;
  virtual BVMatrix GetInverseMatrix() const = 0;
};

// A matrix, and the black on top of it.
class BVRGBXYZMatrixOffsetTrafo : public BVRGBXYZTrafo {
 public:
  BVRGBXYZMatrixOffsetTrafo();
  void InitFromPoints(const BVMatrix& rgbPoints, const BVMatrix& xyzPoints) override;
  void RGB2XYZ(double* color) const override;
  void XYZ2RGB(double* color) const override;
  BVMatrix GetMatrix() const override { return matrix_; }
  BVMatrix GetInverseMatrix() const override { return inverse_; }

 protected:
  // What RGB of 0 gives in the matrix model, out of the measured black and white.
  virtual void SetBlack(const BVVector& black, const BVVector& white);

  BVMatrix matrix_, inverse_;
  double offset_[3] = {};
};

// The matrix works above a black with the tint of white. Only the darkest colours are moved to the
// real one, so that grays stay gray.
class BVRGBXYZMatrixBPCTrafo : public BVRGBXYZMatrixOffsetTrafo {
 public:
  void RGB2XYZ(double* color) const override;
  void XYZ2RGB(double* color) const override;

 protected:
  void SetBlack(const BVVector& black, const BVVector& white) override;

 private:
  double black_[3] = {}, white_[3] = {};
};

// A model without arithmetic of its own, which SetRGBXYZTrafo gives it; converting is error 1 until
// then. It starts with the primaries of the plain RGB and a black of 0. Each primary contains the
// black.
class BVRGBXYZBaseTrafo : public BVColorTrafo {
 public:
  explicit BVRGBXYZBaseTrafo(u32 srcType = 0, u32 dstType = 0);

  // For a type of 0, RGB becomes XYZ, and colorimetric colours become RGB.
  BVVector Convert(u32 type, const BVVector& color) override;
  BVVector RGB2XYZ(const BVVector& rgb) override;
  BVVector XYZ2RGB(const BVVector& xyz) override;
  BVPtr<BVTrafo> CloneForThread() override;

  void SetRGBXYZTrafo(BVPtr<BVRGBXYZTrafo> converter);
  void GetPrimaries(BVVector& red, BVVector& green, BVVector& blue) const;
  const BVVector& GetBlackPoint() const { return black_; }
  BVVector GetWhitePoint() const;

  // From what a colour transform makes of them, or from the measurements nearest to them.
  void SetFromTrafo(BVColorTrafo& trafo);
  void SetFromMeasurements(const BVMatrix& rgbPoints, const BVMatrix& xyzPoints);
  // The next ones take any colours, RGB through the model as it is. White is the sum of the
  // primaries: new ones change it, a new black does not, and a new white scales all others.
  void SetPrimaries(const BVVector& red, const BVVector& green, const BVVector& blue);
  void SetBlackPoint(const BVVector& color);
  void SetWhitePoint(const BVVector& color);
  void SetWhiteTemperature(double kelvin);
  // As the eye would see it: see BVWhiteXYZTrafo for the methods.
  void AdaptWhitePoint(const BVVector& color, u32 method);

  // Whether RGB is kept in 0..255 and XYZ in 0..200, as source and as result.
  void SetClipRGB(bool clips) { clipsRGB_ = clips; }
  void SetClipXYZ(bool clips) { clipsXYZ_ = clips; }

 private:
  void UpdateMatrix();
  // The primaries keep their tints, and add up to the white above the black.
  void ScalePrimaries(const BVVector& white, const BVVector& black);

  BVPtr<BVRGBXYZTrafo> converter_;
  BVVector red_, green_, blue_, black_;
  bool clipsRGB_ = false, clipsXYZ_ = false;
};

class BVRGBXYZMatrixTrafo : public BVRGBXYZBaseTrafo {
 public:
  explicit BVRGBXYZMatrixTrafo(u32 srcType = 0, u32 dstType = 0);
};

// Scales the primaries so that they add up to the white: they are then the columns of the matrix
// from RGB to XYZ. Each keeps its colour type. Error 24 when they lie on a line.
void CalcRGB2XYZMatrix(BVVector& red, BVVector& green, BVVector& blue, const BVVector& white);
