// Corrections that carry measured colours from one paper to another.
//
// Setting up and converting exclude each other; finished objects may be shared by threads.
#pragma once

#include "color/cie/XYZTrafoBase.h"
#include "color/space/ColorTypeTrafo.h"

// Takes away what the optical brighteners of a paper add to its blue. Light bluish colours change
// most, as the paper shows through them. Without Setup it adapts between the whites that are set,
// weighted in the same way.
class BVBrightenerCorrectionTrafo : public BVWhiteXYZTrafo {
 public:
  BVBrightenerCorrectionTrafo();

  // The paper as measured, best as reflectances, and how much of the correction to apply (0..1).
  // After a spectral paper, reflectances stay reflectances.
  void Setup(const BVVector& paper, double strength);

  i32 GetDstDim(i32 srcDim) const override;
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override;

 protected:
  void MapColor(double* xyz) const override;

 private:
  double CalcWeight(const double* xyz) const;

  BVVector factors_;  // of the reflectance at each wavelength, or empty
};

// Scales between black and white, but only colours that show much of the paper.
class BVPaperXYZTrafo : public BVXYZTrafoBase {
 public:
  enum Method : u32 {
    kNeutralOrLight = 0,
    kNeutral = 1,
  };
  explicit BVPaperXYZTrafo(u32 method) : method_(method) {}  // others are error 3 at the first use

 protected:
  void Prepare() override;
  void MapColor(double* xyz) const override;

 private:
  const u32 method_;
};

// Scales colours from the black and white of one medium to those of another, as far as these are
// set. It works on reflectances when the colour and all points are reflectances, else in XYZ.
class BVScaleCIETrafo : public BVColorTypeTrafo {
 public:
  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override;

  // A colour without type takes a point away.
  void SetSrcBlack(const BVVector& color) { srcBlack_.Set(color); }
  void SetSrcWhite(const BVVector& color) { srcWhite_.Set(color); }
  void SetDstBlack(const BVVector& color) { dstBlack_.Set(color); }
  void SetDstWhite(const BVVector& color) { dstWhite_.Set(color); }
  void SetBlackAndWhite(const BVVector& srcBlack, const BVVector& srcWhite,
                        const BVVector& dstBlack, const BVVector& dstWhite);

 private:
  struct Point {
    BVVector color, xyz;

    void Set(const BVVector& newColor);
    bool IsSet() const { return color.GetType() != 0; }
    bool IsSpectral() const;  // or not set
  };

  Point srcBlack_, srcWhite_, dstBlack_, dstWhite_;
};
