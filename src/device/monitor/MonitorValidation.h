// What an existing display profile was made for, and how well it still fits the display.
#pragma once

#include "math/linear/Matrix.h"

class BVDataBase;
class BVICCProfile;

// The aim of the calibration, from the settings in the profile or else from its tags. Colours are
// XYZ with the luminance in cd/m2; the adaptation is a method of BVWhiteXYZTrafo.
struct MonitorAim {
  BVVector white, black;
  double gamma = 0;
  i32 adaptation = 0;
};
MonitorAim ReadCalibrationTarget(const BVICCProfile& profile);

// Compares the profile with new readings, a column for each colour, and writes the result as keys
// such as "AverageDeltaE". There must be grays among them, else it ends with error 23.
void ValidateMonitorProfile(const BVICCProfile& profile, const BVMatrix& rgbPoints,
                            const BVMatrix& xyzPoints, BVDataBase& results);
