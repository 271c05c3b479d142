// What black generation cannot tell from inks alone, answered with a model of the device: which
// device value prints a colour with less ink, which darkest colour a separation should end in, and
// which black generation suits the device.
//
// Each question searches with the model and changes nothing here, so that threads may share an
// object that is set up as far as they may share the model.
#pragma once

#include "color/separation/ColorSeparation.h"
#include "math/trafo/TrafoList.h"

class BVGamut;
class BVICCProfile;
class BVInvColorTrafo;

// How the darkest colour is found. Options and settings hold the names.
#define BV_BLACK_POINT_MODES(X)                               \
  X(kBlackPointAuto, "Auto")                                  \
  X(kBlackPointLock, "Lock") /* only within the ink limit */  \
  X(kBlackPointBalanceCMY, "BalanceCMY")                      \
  X(kBlackPointAutoCMY, "AutoCMY") /* black stays as it is */ \
  X(kBlackPointEqualCMY, "EqualCMY")                          \
  X(kBlackPointProfile, "Profile") /* what the profile has */ \
  X(kBlackPointAdobeBPC, "AdobeBPC")                          \
  X(kBlackPointAutoProfile, "AutoProfile") /* Auto within its inks */

enum BVBlackPointMode : i32 {
#define BV_BLACK_POINT_MODE(constant, name) constant,
  BV_BLACK_POINT_MODES(BV_BLACK_POINT_MODE)
#undef BV_BLACK_POINT_MODE
};

BVString GetBlackPointModeName(i32 mode);  // "Auto" for what is no mode
// The mode whose name stands somewhere in the text.
i32 GetBlackPointMode(const BVString& text, i32 otherwise);
// Of the black ink, which stands at that place, in the inks of a darkest colour ("InkMax"). Where
// these come from a profile, its black is only what a limit of all inks has left of it: then 100.
double GetMostBlack(const BVString& darkest, i32 black);

class BVAutoSeparation {
 public:
  static constexpr double kAutoWhite = -100;

  BVAutoSeparation();
  virtual ~BVAutoSeparation() = default;

  // From device values to colours; null for no model, without which colours come back as they are.
  // A type other than 0 is that of the colours that will be asked about. `paperWhite` says how far
  // the paper counts as white, from 0 to 1; kAutoWhite lets the device's black decide.
  void SetTrafo(BVTrafo* trafo, u32 type = 0, double paperWhite = 0);
  void SetInkTotalMinimum(double percent) { inkTotalMinimum_ = percent; }

  // The same colour with less ink. The aim is a colour, or empty for the darkest.
  virtual BVVector SaveInk(const BVVector& device, const BVVector& aim = BVVector());
  virtual BVVector OptimizeColor(const BVVector& device, const BVVector& aim);  // one round of it

  // Brings the darkest colour and the sum of all inks in line with each other and with the device.
  // The profile's own modes are error 3 without a profile.
  virtual void AdjustBlackPoint(BVVector& black, double& inkTotal, i32 mode, double extraInk = 0);
  virtual void AdjustBlackPointForTrafo(BVTrafo* trafo, BVVector& black, double& inkTotal, i32 mode,
                                        double extraInk = 0);
  virtual void AdjustBlackPointForProfile(const BVICCProfile& profile, BVVector& black,
                                          double& inkTotal, i32 mode, double extraInk = 0);

  // The steps of that.
  virtual BVVector CalcAutoBlackPoint(const BVVector& black);
  virtual BVVector CalcAutoCMYBlackPoint(const BVVector& black);
  virtual BVVector CalcColorBlackPoint(const BVVector& black);  // keeps its tint
  virtual BVVector CalcNeutralBlack(const BVVector& cmyk);      // no more black than darkens
  virtual BVVector CalcDarkestCMY(const BVVector& device);
  virtual BVVector CalcDarkestNeutral(const BVVector& device);

  // Puts the name of a black generation in place of "Auto".
  virtual BVString ResolveSeparationName(const BVString& name, const BVVector& inkLimits,
                                         double blackStart, double blackWidth, double inkTotal);
  virtual bool PreferSecondSeparation(BVTrafo* first, BVTrafo* second);
  // How far the gray axis leaves the gamut that a separation gives; 0 is best.
  virtual double CalcSeparationScore(BVTrafo* separation);
  virtual double CalcGrayAxisScore(const BVGamut& gamut, const BVVector& center);

 private:
  class DarkColorSearch;

  bool HasModel() const { return model_->GetCount() > 0; }
  BVVector GetLab(const BVVector& device);
  BVVector LimitBlack(const BVVector& black);
  BVVector RaiseToMinimum(const BVVector& device) const;
  BVVector OptimizeDarkColor(const BVVector& device, const BVVector& current, const BVVector& aim,
                             BVInvColorTrafo& inverse);
  void TryWithoutBlack(BVVector& black, double inkTotal);

  BVPtr<BVTrafoList> model_;  // never null
  double inkTotalMinimum_ = 0;
};
