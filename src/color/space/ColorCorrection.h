// Bends colours by hand-set amounts: chroma and lightness by their hue, and the grays.
//
// Applying changes nothing; threads share a correction as long as nobody sets anything.
#pragma once

#include "color/space/ColorTypes.h"
#include "math/trafo/Trafo.h"

// Scales chroma and shifts lightness in a colour space, which is also that of the result. An amount
// is one number, or a table whose values are spread evenly from hue 0 to hue 360.
class BVColorCorrection : public BVTrafo {
 public:
  // How the factor grows from 1 for neutral colours to its full strength at the chroma range.
  enum Mode : u32 { kEverywhere = 0, kFast = 1, kSmooth = 2, kSlow = 3 };

  void Reset();  // Lab, and no correction
  // A type with hue and chroma, or one that can be turned into such a one; others are error 10. The
  // correction of RGB works in HSV.
  void SetColorSpace(u32 type);
  void SetMode(u32 mode, bool clips) { mode_ = mode, clips_ = clips; }
  void SetChromaFactor(double factor) { SetChromaFactors(BVVector::Of(factor)); }
  void SetChromaFactors(const BVVector& factors) { chromaFactors_ = factors; }
  void SetChromaRange(double range) { SetChromaRanges(BVVector::Of(range)); }  // 100 at first
  void SetChromaRanges(const BVVector& ranges) { chromaRanges_ = ranges; }
  // Black and white never move, nor do neutral colours.
  void SetLightnessShift(double shift);

  i32 GetDstDim(i32 srcDim) const override { return srcDim; }
  u32 GetDstType(u32) const override { return space_; }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }
  virtual double GetFactor(double chroma, double hue) const;  // a mode that there is not is error 3

 private:
  u32 space_ = kColorLab, mode_ = kEverywhere;
  bool clips_ = false;
  BVVector chromaFactors_, chromaRanges_, lightnessShifts_;
};

// Pushes the colours near a line, such as the grays, in one direction: most in the middle of the
// line, not at all at its ends and far from it.
class BVCurveCorrectionTrafo : public BVTrafo {
 public:
  enum Mode : u32 { kForward = 0, kInverse = 1 };
  // Works in the type of `start`. The offset counts in its own type, from the middle of the line.
  void SetCorrection(const BVVector& start, const BVVector& end, const BVVector& offset, u32 mode);

  i32 GetDstDim(i32) const override { return shift_.GetDim(); }
  u32 GetDstType(u32) const override { return start_.GetType(); }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  double GetShift(const BVVector& color) const;  // the part of the full shift, 0 to 1
  BVVector ApplyShift(const BVVector& color, double part) const { return color + part * shift_; }

 private:
  BVVector start_, end_, shift_;
  double radius_ = 0;
  u32 mode_ = kForward;
};
