// How much ink a tint seems to have when it is printed: the tone values and densities of each
// channel's ramp in a measured chart. Also the gamma that a display seems to have.
#pragma once

#include "color/curve/CurveLinearization.h"
#include "math/linear/Matrix.h"

class BVToneValueCurves {
 public:
  // A channel counts when its ramp runs from paper to the solid ink; others are left without points
  // and have the identity as their curve.
  void Calculate(const BVMatrix& device, const BVMatrix& measured);
  void SetChannel(i32 channel, const BVVector& nominal, const BVVector& increases);

  // In percent. A channel beyond the last one is error 7.
  double GetToneValue(i32 channel, double nominal) const;
  double GetToneValueIncrease(i32 channel, double nominal) const {
    return GetToneValue(channel, nominal) - nominal;
  }
  // Patch by patch of the ramp.
  const BVVector& GetNominalValues(i32 channel) const { return nominal_.GetAt(channel); }
  const BVVector& GetToneValueIncreases(i32 channel) const { return increases_.GetAt(channel); }
  const BVVector& GetDensities(i32 channel) const { return densities_.GetAt(channel); }
  bool HasData() const { return !nominal_.IsEmpty(); }
  void Clear() { *this = BVToneValueCurves(); }

 private:
  BVArray<BVVector> nominal_, increases_, densities_;
  BVArray<BVCurveLinearization> toneCurves_;
};

class BVTrafo;
// A gamma for each channel of a transform from RGB, seen along its grays; 2 where that fails.
BVVector EstimateGamma(BVTrafo* display);
