// Gray balance from a measured chart, without an aim of a printing standard. The curves change
// cyan, magenta and yellow so that equal amounts of them print a gray; those of other channels stay
// as they are. They are used as the calculators they are built on: make one, call Calc once, drop
// it.
#pragma once

#include "color/curve/CalcColorLinearization.h"

// Makes the grays of the three inks neutral, each as light as it already is. Raises error 3 when
// the patches have no tones.
class BVGrayBalance : public BVCalcColorLinearization {
 public:
  using BVCalcColorLinearization::BVCalcColorLinearization;
  void Calc(BVColorLinearization* result) override;

 protected:
  void SetChannelCurve(i32 channel, const BVVector& x, const BVVector& y,
                       BVColorLinearization& result) override;
  // The patches without further inks, and solids where the chart lacks them. Device values have
  // three channels, measurements are Lab.
  Patches SelectCMYPatches() const;
  void PrepareCurves(BVColorLinearization& result) const;
  void SetCurves(const BVVector& tones, BVVector inks[3], BVColorLinearization& result);
};

// The same behind the curves that there are.
class BVOptimizeGrayBalance : public BVGrayBalance {
 public:
  using BVGrayBalance::BVGrayBalance;

 protected:
  void SetChannelCurve(i32 channel, const BVVector& x, const BVVector& y,
                       BVColorLinearization& result) override;
};

// Spaces the grays evenly in lightness, from paper to the three inks together, with the tint of the
// paper. kWithoutInverse takes the device values as they are interpolated, without a search.
class BVCIEGrayBalance : public BVGrayBalance {
 public:
  using BVGrayBalance::BVGrayBalance;
  void Calc(BVColorLinearization* result) override;
};
