// Works out tone curves from measured ramps: for each channel of a device it finds the patches on
// the way from paper to solid, and how far each has travelled as it is seen. Make a calculator,
// call Calc once, drop it. The subclasses differ in the curves that they draw through these points.
//
// A channel with fewer than three patches, or without differences between them, gets the identity.
#pragma once

#include "color/cie/ColorDifference.h"
#include "color/curve/VectorLinearization.h"

// From the wanted tone to the device value that prints it.
class BVCalcColorLinearization {
 public:
  enum Flags : u32 {
    kGrayRamp = 1,          // the first three channels together, in place of each on its own
    kWithoutInverse = 256,  // for gray balances: as interpolated, without a search
  };
  explicit BVCalcColorLinearization(u32 flags) : flags_(flags) {}
  // A column is a patch; the device values say their colour type.
  BVCalcColorLinearization(const BVMatrix& device, const BVMatrix& measured, u32 flags)
      : device_(device), measured_(measured), flags_(flags) {}
  // Measures the ramps of NewLinearizationRamps with a transform, which may be null.
  BVCalcColorLinearization(BVTrafo* trafo, u32 flags);
  virtual ~BVCalcColorLinearization() = default;

  // How colours are compared; a negative one changes nothing. With kDeltaDensity a patch counts by
  // its tone value, with kDeltaRaw its measured values are values of the device.
  void SetDeltaMethod(i32 method);
  void SetData(const BVMatrix& device, const BVMatrix& measured);

  // Gives the curves the type and the channels of the device. Null is nothing to do.
  virtual void Calc(BVColorLinearization* result);

 protected:
  struct Patches {
    BVMatrix device, measured;
  };
  // Those on the ramp of a channel, from its beginning on.
  Patches SelectChannelPatches(i32 channel, const BVMatrix& device, const BVMatrix& measured) const;
  void Reset(BVColorLinearization& result) const;

  // The points of a ramp: where a patch lies on the device, and where it is seen, in percent.
  virtual void SetChannelCurve(i32 channel, const BVVector& x, const BVVector& y,
                               BVColorLinearization& result);
  virtual void FitChannelCurve(i32 channel, const BVVector& inputs, const BVVector& outputs,
                               BVColorLinearization& result);
  virtual BVVector MakeMonotone(const BVVector& values, double lowestSlope) const;

  BVMatrix device_, measured_;
  BVColorDifference difference_;
  double lowestSlope_ = 0.0001;
  u32 flags_;

 private:
  void CalcChannelPoints(i32 channel, const Patches& patches, BVVector& x, BVVector& y) const;
};

// From the device value to the tone that it prints.
class BVCalcLinearizationCurves : public BVCalcColorLinearization {
 public:
  using BVCalcColorLinearization::BVCalcColorLinearization;

 protected:
  void SetChannelCurve(i32 channel, const BVVector& x, const BVVector& y,
                       BVColorLinearization& result) override;
};

// The curves end at a limit for each channel, in the units of the device. Limits of another colour
// type change nothing; a channel without one ends shortly above its tone of 95 %.
class BVCalcInkLimitColorLinearization : public BVCalcColorLinearization {
 public:
  BVCalcInkLimitColorLinearization(const BVMatrix& device, const BVMatrix& measured,
                                   const BVVector& inkLimits, u32 flags)
      : BVCalcColorLinearization(device, measured, flags), inkLimits_(inkLimits) {}
  BVCalcInkLimitColorLinearization(BVTrafo* trafo, const BVVector& inkLimits, u32 flags)
      : BVCalcColorLinearization(trafo, flags), inkLimits_(inkLimits) {}

 protected:
  void SetChannelCurve(i32 channel, const BVVector& x, const BVVector& y,
                       BVColorLinearization& result) override;

 private:
  BVVector inkLimits_;
};

// From the device value of a reference to the own one that is seen as far from paper.
class BVCalcRefColorLinearization : public BVCalcColorLinearization {
 public:
  BVCalcRefColorLinearization(const BVMatrix& device, const BVMatrix& measured,
                              const BVMatrix& refDevice, const BVMatrix& refMeasured, u32 flags)
      : BVCalcColorLinearization(device, measured, flags),
        refDevice_(refDevice),
        refMeasured_(refMeasured) {}

  void Calc(BVColorLinearization* result) override;

 protected:
  void SetChannelCurve(i32 channel, const BVVector& x, const BVVector& y,
                       BVColorLinearization& result) override;

 private:
  struct Ramp {
    BVVector positions, differences;  // both added up from patch to patch
  };
  Ramp MeasureRamp(const Patches& patches) const;

  BVMatrix refDevice_, refMeasured_;
};
