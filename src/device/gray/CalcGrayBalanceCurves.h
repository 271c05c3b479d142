// Tone curves that bring a press to the gray balance and the black of a printing standard, found by
// searching with a model of the press. Make a calculator, choose the standard, call Calc. The
// curves lead from the tones that a well-balanced press would take to those that this press needs.
//
// One thread at a time, as the searches behind it.
#pragma once

#include "base/core/Templates.h"
#include "color/curve/VectorLinearization.h"
#include "device/gray/GrayBalanceCurve.h"

class BVInvColorTrafo;

class BVCalcGrayBalanceCurves {
 public:
  enum Standard : u32 { kG7 = 0, kTR015Legacy = 1, kTR015 = 2 };
  enum Flags : u32 {
    kTintOnly = 1,  // cyan stays, magenta and yellow give the gray its tint
    kOneCurve = 2,  // all three share a curve, which gives the gray its lightness
    kEachInk = 3,
    kGrayModes = 3,
    kBlack = 4,
    kExtraInks = 8,  // inks from the fifth on, evenly spaced
    kExtraInksByISO20654 = 16,
  };

  // From device values to colours.
  BVCalcGrayBalanceCurves(BVTrafo* source, bool takeOver) : source_(source, takeOver) {}
  virtual ~BVCalcGrayBalanceCurves() = default;

  virtual void SetSource(BVTrafo* source, bool takeOver) { source_.Set(source, takeOver); }
  // The tone from which on grays take the tint of the solid, or 0, and how much of each ink the
  // press prints at most, in percent.
  virtual void SetAimParameters(double shadowBlendStart, const BVVector& channelMaxima);
  virtual void SetCurveType(u32 standard);  // error 3 for another one

  // All of these need the source and the standard. Without flags, and for null, there is nothing to
  // do.
  virtual void Calc(BVColorLinearization* result, u32 flags);
  virtual void CalcAimDensities(BVColorLinearization* result);  // a tenth of them
  virtual BVVector GetAimColor(double tone, u32 type, bool isBlack);

  // A channel without a maximum gets 100.
  virtual void ResetChannelMaxima();
  // Sorts values and spreads them from 0 to the maximum.
  virtual BVVector NormalizeCurvePoints(const BVVector& values, double maximum) const;
  // What the press needs for a gray, or a black, of that tone.
  virtual BVVector CalcGrayDeviceByAB(double tone);
  virtual BVVector CalcGrayDevice(double tone, const BVVector& start);
  virtual BVVector CalcBlackDevice(double tone);

 private:
  // RGB devices are taken as CMY, so that tones always rise from paper.
  BVPtr<BVTrafo> GetModel() const;
  BVVector GetPaper() const;
  BVVector GetGraySolid() const;
  BVVector GetBlackSolid() const;
  BVVector GetNominalGray(u32 type, double tone) const;
  BVVector Invert(BVInvColorTrafo& inverse, const BVVector& start, const BVVector& aim) const;

  BVPtr<BVTrafo> source_;
  BVPtr<BVGrayBalanceCurve> aims_;
  double shadowBlendStart_ = 0;
  BVVector channelMaxima_;
};
