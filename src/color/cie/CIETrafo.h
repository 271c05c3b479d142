// Converts between all colorimetric, appearance and spectral colour types. Every road leads through
// XYZ. An object carries what these conversions depend on: the illuminant with its white, the
// observer, and the viewing conditions of the appearance model.
//
// Converting changes nothing in the object, so that threads may share it, as long as nobody sets
// anything at the same time. A colour that its type does not fit is error 7 (too few channels) or
// 23 (a spectrum of another size), a type that cannot be reached is error 10.
#pragma once

#include "color/space/ColorTypeTrafo.h"

class BVCIETrafo : public BVColorTypeTrafo {
 public:
  BV_CLASS_NAME(BVCIETrafo, BVColorTypeTrafo)

  // Starts with D50 and the observer of 2 degrees. A type of 0 is not fixed.
  explicit BVCIETrafo(u32 srcType = 0, u32 dstType = 0);

  u32 GetSrcType() const override { return srcType_; }
  u32 GetDstType(u32 srcType) const override { return dstType_ ? dstType_ : srcType; }
  virtual void SetSrcType(u32 type) { srcType_ = type; }
  virtual void SetDstType(u32 type) { dstType_ = type; }

  BVVector Apply(const BVVector& in) override;
  // Whatever the object's own types are, these answer colours of the type that is asked for.
  virtual BVVector Convert(u32 type, const BVVector& color);
  virtual BVMatrix ConvertMatrix(u32 type, const BVMatrix& colors);
  // A quick form of ConvertMatrix between XYZ and Lab, with the same results where Convert is not
  // overridden. Answers false for other types.
  bool ConvertLabColumns(u32 type, const BVMatrix& colors, BVMatrix& result) const;

  const BVVector& GetIlluminant() const { return illuminant_; }
  const BVVector& GetWhite() const { return white_; }

  // The white follows from the illuminant, and the illuminant from the white when that is set. With
  // a positive `y` the illuminant is scaled to that Y first; one without light is error 3.
  void SetIlluminant(const BVVector& spectrum, double y = 0);
  void SetWhite(const BVVector& xyz);
  void SetObserver(const BVMatrix& table);
  // Adapting luminance, background luminance, and the F, c and Nc of the surround; those that are
  // missing have their defaults.
  void SetViewingConditions(const BVVector& conditions) { viewingConditions_ = conditions; }

 private:
  struct Work;  // a colour on its way
  void Step(Work& work, u32 target) const;
  void StepFromXYZ(Work& work, u32 target) const;
  void StepFromSpectrum(Work& work, u32 target) const;
  void Illuminate(Work& work) const;

  BVVector illuminant_, white_, viewingConditions_;
  BVMatrix observer_;
  u32 srcType_, dstType_;
};

BVCIETrafo* GetSharedCIETrafo();  // as constructed; never change it
BVVector ConvertCIEColor(u32 type, const BVVector& color);
BVMatrix ConvertCIEColors(u32 type, const BVMatrix& colors);

double LStar2Y(double lightness);
double Y2LStar(double y);
// The even spaces behind some colour-difference formulas.
BVVector Lab2DIN99(const BVVector& lab);
BVVector XYZ2DIN99d(const BVVector& color, const BVVector& white);
// The reflectance of a screen of two colours, `part` (0 to 1) of it the first one. With an exponent
// above 1 light spreads in the paper, which darkens the mixture (Yule and Nielsen).
BVVector MixReflectances(const BVVector& a, const BVVector& b, double part, double exponent);
