// Black generation for printer profiles and device links: a curve that says how black grows with
// the gray of a colour, the largest amount of each ink, and a limit for their sum.
#pragma once

#include "color/separation/ColorSeparation.h"
#include "color/space/InkLimitTrafo.h"

class BVColorSeparation : public BVColorSeparationBase {};

class BVInkLimitSeparation : public BVColorSeparation {
 public:
  // In percent; a total of 0, or of 400 and more, sets no limit.
  BVInkLimitSeparation(const BVVector& inkMaximum, double inkTotal);

  double CalcBlack(const BVVector& cmy) override;
  double CalcMaxBlack(const BVVector& cmy) override;
  double CalcGrayBlack(const BVVector& cmy) override;
  BVVector AddBlack(const BVVector& cmy, double black) override;
  BVVector RemoveBlack(const BVVector& cmyk) override;
  BVVector GetInkLimits(double* total = nullptr) override;
  BVVector CMY2CMYK(const BVVector& cmy) override;
  BVVector CMYK2CMY(const BVVector& cmyk) override;

 protected:
  double GetMaxBlackInk() const { return inkMaximum_[3]; }

 private:
  BVVector BalanceGray(const BVVector& cmy) const;

  BVVector inkMaximum_;   // CMYK
  BVVector grayBalance_;  // what the maximum amounts to in CMY
  double inkTotal_;
  BVPtr<BVInkLimitTrafo>
      inkLimit_;  // null without a limit; fitted to CMYK, so that threads share it
};

class BVLinearKSeparation : public BVInkLimitSeparation {
 public:
  BVLinearKSeparation(const BVVector& inkMaximum, double blackStart, double blackWidth,
                      double inkTotal)
      : BVInkLimitSeparation(inkMaximum, inkTotal),
        blackStart_(blackStart),
        blackWidth_(blackWidth) {}
  double CalcBlack(const BVVector& cmy) override;

 private:
  double blackStart_, blackWidth_;
};

class BVGCRSeparation : public BVInkLimitSeparation {
 public:
  // Black begins where the gray reaches `blackStart`. A higher exponent gives less of it in light
  // colours, a smaller width less in colourful ones.
  BVGCRSeparation(const BVVector& inkMaximum, double curve, double blackStart, double blackWidth,
                  double inkTotal)
      : BVInkLimitSeparation(inkMaximum, inkTotal),
        curve_(curve),
        blackStart_(blackStart),
        blackWidth_(blackWidth) {}
  double CalcBlack(const BVVector& cmy) override { return CalcCurveBlack(cmy, false); }

  virtual void SetCurve(double curve) { curve_ = curve; }
  virtual void SetBlackStart(double start) { blackStart_ = start; }
  virtual void SetBlackWidth(double width) { blackWidth_ = width; }
  virtual double GetCurve() const { return curve_; }
  virtual double GetBlackStart() const { return blackStart_; }
  virtual double GetBlackWidth() const { return blackWidth_; }

 protected:
  double CalcCurveBlack(const BVVector& cmy, bool isSmooth);

 private:
  double curve_, blackStart_, blackWidth_;
};

class BVSmoothSeparation : public BVGCRSeparation {
 public:
  using BVGCRSeparation::BVGCRSeparation;
  double CalcBlack(const BVVector& cmy) override { return CalcCurveBlack(cmy, true); }
};

// Black only in dark neutral colours.
class BVMinKSeparation : public BVSmoothSeparation {
 public:
  BVMinKSeparation(const BVVector& inkMaximum, double inkTotal);
};

class BVMaxKSeparation : public BVSmoothSeparation {
 public:
  BVMaxKSeparation(const BVVector& inkMaximum, double inkTotal, double blackStart)
      : BVSmoothSeparation(inkMaximum, 0, blackStart, 100, inkTotal) {}
  double CalcBlack(const BVVector& cmy) override;
};

class BVMuchKSeparation : public BVSmoothSeparation {
 public:
  BVMuchKSeparation(const BVVector& inkMaximum, double inkTotal, double blackStart)
      : BVSmoothSeparation(inkMaximum, 0, blackStart, 100, inkTotal) {}
  double CalcBlack(const BVVector& cmy) override;
};

// Leads 1 to the limit and leaves low values as they are; all in 0..1.
double SoftLimit(double x, double offset, double limit);
