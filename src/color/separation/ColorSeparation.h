// Black generation: which part of the gray in a CMY colour is printed with black ink, and back from
// CMYK to the CMY colour that prints the same. The base has the plain model; strategies override
// the steps, and NewColorSeparation makes them by name. Inks run from 0 to 100 percent.
//
// A separation that nobody changes may be used by several threads.
#pragma once

#include "color/space/ColorTrafo.h"

class BVColorSeparationBase : public BVColorTrafo {
 public:
  explicit BVColorSeparationBase(u32 srcType = 0, u32 dstType = kColorCMYK)
      : BVColorTrafo(srcType, dstType) {}

  virtual double CalcBlack(const BVVector& cmy);  // what this strategy puts under the colour
  // The least black at which no ink has to be more than full.
  virtual double CalcMaxBlack(const BVVector& cmy);
  virtual double CalcGrayBlack(const BVVector& cmy);  // what the gray part amounts to
  // The CMYK colour with this black that prints like the CMY colour, and back.
  virtual BVVector AddBlack(const BVVector& cmy, double black);
  virtual BVVector RemoveBlack(const BVVector& cmyk);
  // The largest amount of each ink; `total` gets the limit of their sum.
  virtual BVVector GetInkLimits(double* total = nullptr);
  // The most black that somebody allows. The limits above may leave less of it where all inks meet,
  // and still allow full black alone.
  void SetMostBlack(double percent) { mostBlack_ = percent; }
  double GetMostBlack() const { return mostBlack_; }

  BVVector CMY2CMYK(const BVVector& cmy) override { return AddBlack(cmy, CalcBlack(cmy)); }
  BVVector CMYK2CMY(const BVVector& cmyk) override { return RemoveBlack(cmyk); }
  BVVector CMY2NColor(const BVVector& color, u32 type) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  double mostBlack_ = 100;
};

// How two amounts of ink add up. With a gamma, amounts above the threshold blend towards a solid.
struct BVInkCombineParams {
  double gamma = 0;
  double threshold = 100;
};
// `value` with `amount` more ink (or less, below 0) over it.
double CombineInk(const BVInkCombineParams& params, double value, double amount, double base);
BVVector CombineInks(const BVInkCombineParams& params, const BVVector& color,
                     const BVVector& amounts);  // channel by channel
// How much of the gray in a colour is black ink, from 0 to 1. What `extra` exceeds the gray by
// counts as black, below 0 as the other inks.
double BlackShare(const BVVector& cmyk, double extra);

class BVNoKSeparation : public BVColorSeparationBase {
 public:
  double CalcMaxBlack(const BVVector& cmy) override { return 0; }
  double CalcGrayBlack(const BVVector& cmy) override { return 0; }
  BVVector AddBlack(const BVVector& cmy, double black) override;
  BVVector RemoveBlack(const BVVector& cmyk) override;
};

// All gray is black ink.
class BVFullUCRSeparation : public BVColorSeparationBase {
 public:
  using BVColorSeparationBase::BVColorSeparationBase;
  double CalcMaxBlack(const BVVector& cmy) override { return CalcGrayBlack(cmy); }
  double CalcGrayBlack(const BVVector& cmy) override;
  BVVector AddBlack(const BVVector& cmy, double black) override;
  BVVector RemoveBlack(const BVVector& cmyk) override;
};

// Puts the three channels into those of CMYK that are chosen, one after the other.
class BVSelectSeparation : public BVColorSeparationBase {
 public:
  static constexpr u32 kByInkLimits = 0xFFFFFFFF;  // the channels with a limit above 0
  BVSelectSeparation(const BVVector& inkLimits, u32 mask);
  BVVector AddBlack(const BVVector& cmy, double black) override;
  BVVector RemoveBlack(const BVVector& cmyk) override;

 private:
  u32 mask_;
};

// Transforms of the caller's, both ways; where one is null the base stands in.
class BVCustomSeparation : public BVColorSeparationBase {
 public:
  BVCustomSeparation(BVTrafo* toCMYK, BVTrafo* toCMY, bool takeOver) {
    BVCustomSeparation::SetTrafos(toCMYK, toCMY, takeOver);
  }
  // With `takeOver` the caller's references pass over.
  virtual void SetTrafos(BVTrafo* toCMYK, BVTrafo* toCMY, bool takeOver);
  BVVector CMY2CMYK(const BVVector& cmy) override;
  BVVector CMYK2CMY(const BVVector& cmyk) override;
  BVPtr<BVTrafo> CloneForThread() override;

 private:
  BVPtr<BVTrafo> toCMYK_, toCMY_;
};

// For devices that take RGB: dark colours are raised towards the device's black.
class BVRGBSeparation : public BVColorSeparationBase {
 public:
  explicit BVRGBSeparation(const BVVector& black) : BVColorSeparationBase(0, kColorRGB) {
    SetBlackColor(black);
  }
  void SetBlackColor(const BVVector& color);
  BVVector Apply(const BVVector& in) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override { return BVTrafo::ApplyColumns(in); }
  BVVector GetInkLimits(double* total = nullptr) override;

 private:
  BVVector black_;
};

// A strategy by its name, or by a number for the strength of its curve. "None" and an empty name
// give null, what is neither name nor number error 3.
BVPtr<BVColorSeparationBase> NewColorSeparation(const BVString& name, const BVVector& inkLimits,
                                                double blackStart, double blackWidth,
                                                double inkTotal);

// The colour with its sum brought to a limit; black gives way last. Inks whose bit is not set in
// the mask are left out.
BVVector ReduceInkTotal(const BVVector& color, double limit, u32 mask = 0xFFFF);
// Only when the sum exceeds the limit; 0 stands for none and is replaced. Rounding gives whole
// percents and keeps the sum.
void LimitInkTotal(BVVector& color, double& limit, bool round, u32 mask = 0xFFFF);
