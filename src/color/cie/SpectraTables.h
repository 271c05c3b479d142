// Published tables behind Spectra.h, from 380 to 730 nm in steps of 10 nm.
#pragma once

#include "color/space/ColorTypes.h"

// CIE 1931 and 1964, weighted for sums in place of integrals; rows X, Y, Z.
extern const double kObserver2[3][kSpectrumSize];
extern const double kObserver10[3][kSpectrumSize];

// CIE 15: daylight is S0 + m1 S1 + m2 S2.
extern const double kDaylightComponents[3][kSpectrumSize];
struct BVDaylightFactors {
  double kelvin, m1, m2;
};
inline constexpr i32 kDaylightFactorCount = 61;
extern const BVDaylightFactors kDaylightFactors[kDaylightFactorCount];

// F1 to F12 of CIE 15, averaged over 10 nm and divided by 100.
extern const double kFluorescent[12][kSpectrumSize];

// Weights of the filters for cyan, magenta and yellow, from sample `first` on; 0 elsewhere. The
// visual one, for black, is the same in all of them.
struct BVStatusFilter {
  i32 first;
  double weights[kSpectrumSize];
};
inline constexpr i32 kStatusCount = 5;
extern const BVStatusFilter kStatusFilters[kStatusCount][3];
extern const BVStatusFilter kVisualFilter;

// Robertson's lines of equal colour temperature in CIE 1960 u, v.
struct BVIsotemperatureLine {
  double megakelvin, u, v, slope;  // the first is the reciprocal of the temperature
};
inline constexpr i32 kIsotemperatureLineCount = 31;
extern const BVIsotemperatureLine kIsotemperatureLines[kIsotemperatureLineCount];
