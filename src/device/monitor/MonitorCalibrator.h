// Calibration of displays: tone curves that make a measured display behave like a chosen aim on its
// grays, and the gamma ramp that loads them. A calibrator serves one thread.
#pragma once

#include "device/monitor/MonitorTrafo.h"
#include "icc/display/Gamma.h"

class BVRGBXYZCurveTrafo;

// What the display shall look like. Colours are XYZ.
struct MonitorCalibrationTarget {
  MonitorCalibrationTarget();

  enum WhiteMode : i32 { kCustomWhite = -1, kNativeWhite = 0 };  // else a temperature in kelvin
  i32 whiteMode = 5000;
  BVVector customWhite;
  BVVector targetBlack;  // with a negative Y the display's own
  // An exponent, or the code of a curve: see MonitorCalibrator.cpp.
  double gamma = 2;
  // Of the display's own white, from 0.1 to 1; or cd/m2, 10 at least. One of them is 0, which is
  // not set.
  double relativeLuminance = 1, absoluteLuminance = 0;
  bool usesPrimaries = false;
  BVString primaries;  // "RGBWxy" and eight chromaticities, separated by tabs or blanks

  void SetCustomWhite(const BVVector& color);
  void SetTargetBlack(const BVVector& color);
  // These change nothing for 0 and less.
  void SetRelativeLuminance(double factor);
  void SetAbsoluteLuminance(double luminance);

  // As it is asked for, whatever the display can do.
  BVVector GetTargetWhite() const;
};

class MonitorCalibrator {
 public:
  // The white to aim at, beside a measured one (or none), and the black.
  static BVVector CalcTargetWhite(const BVVector& measured, const MonitorCalibrationTarget& target);
  static BVVector CalcTargetBlack(const BVVector& measured, const MonitorCalibrationTarget& target);
  // The brightest white of the wanted tint that the display can show, as far as it may be as
  // bright.
  static BVVector CalcReachableWhite(BVMonitorTrafo& monitor,
                                     const MonitorCalibrationTarget& target);
  // The display as it should be.
  static void SetupAimTrafo(BVRGBXYZCurveTrafo& aim, BVMonitorTrafo& monitor,
                            const MonitorCalibrationTarget& target);
  // Curves through so many grays.
  static BVColorLinearization CalcCalibrationCurves(BVMonitorTrafo& monitor,
                                                    const MonitorCalibrationTarget& target,
                                                    i32 points);
  // Curves from RGB colours, the columns of a matrix, to others. Each channel is sorted by itself.
  // Error 22 for a channel that is always 0.
  static BVColorLinearization FitCurvesFromPoints(const BVMatrix& input, const BVMatrix& wanted);

  BVGamma& GetGamma() { return gamma_; }  // whose display is the calibrator's
  void ResetDisplayRamp();                // nothing for a display without a ramp
  void LoadCurvesFromTrafo(BVTrafo* trafo);
  BVColorLinearization ReadDisplayCurves();

 private:
  BVGamma gamma_;
};
