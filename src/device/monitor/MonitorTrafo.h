// A display as it was measured: the RGB of pixels becomes XYZ. The model is a matrix behind tone
// curves; a small table corrects what these leave, and calibration curves may stand in front of
// all. It is built in steps: Reset, SetFromMeasurements, FitCurves, CalcLutCorrection.
//
// Measurements are two matrices with a column for each colour. Threads share a finished model
// through CloneForThread.
#pragma once

#include "color/curve/VectorLinearization.h"
#include "color/space/RGBXYZTrafo.h"
#include "device/inverse/InvColorTrafo.h"

class BVMonitorTrafo : public BVColorTrafo {
 public:
  BVMonitorTrafo();  // as after Reset

  BVVector RGB2XYZ(const BVVector& rgb) override;
  BVVector XYZ2RGB(const BVVector& xyz) override;
  BVPtr<BVTrafo> CloneForThread() override;

  // Back to the primaries of the plain RGB with the white of D50 and no black, without curves.
  void Reset();
  // Primaries, white and black, from the measurements nearest to them.
  void SetFromMeasurements(const BVMatrix& rgbPoints, const BVMatrix& xyzPoints);
  // Tone curves through the grays; error 23 without any.
  void FitCurves(const BVMatrix& rgbPoints, const BVMatrix& xyzPoints);
  // Needs 30 colours; with fewer there is no correction.
  void CalcLutCorrection(const BVMatrix& rgbPoints, const BVMatrix& xyzPoints);
  // Moves the primaries so that all colours are met as well as a matrix can. White and black stay,
  // or black becomes 0.
  void OptimizePrimaries(const BVMatrix& rgbPoints, const BVMatrix& xyzPoints, bool zeroBlack);
  void SetGamma(double gamma) { curves_.SetGamma(gamma); }
  void SetPreLinearization(const BVColorLinearization& curves) { preLinearization_ = curves; }

  BVRGBXYZMatrixTrafo& GetMatrixTrafo() { return matrix_; }
  const BVColorLinearization& GetCurves() const { return curves_; }
  const BVColorLinearization& GetPreLinearization() const { return preLinearization_; }
  // The table that corrects the model, and its inverse; null without one.
  BVTrafo* GetLut() const { return correction_.GetOrNull(); }
  BVInvColorTrafo* GetInverseLut() const { return inverse_.GetOrNull(); }

 private:
  BVRGBXYZMatrixTrafo matrix_;
  BVColorLinearization curves_, preLinearization_;
  BVPtr<BVTrafo> correction_;
  BVPtr<BVInvColorTrafo> inverse_;
};

// A table through measured tones: a smooth one through many, a gamma at each of fewer than ten.
void FitToneCurve(BVCurveLinearization& curve, const BVVector& x, const BVVector& y);
