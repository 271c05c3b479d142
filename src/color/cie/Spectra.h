// Observers, illuminants and densities. A spectrum is a vector of 36 samples from 380 to 730 nm; an
// observer is a matrix of three rows, and the product of the two is XYZ. The tables are made once
// and lent for good; any thread may call everything.
#pragma once

#include "color/space/ColorTypes.h"
#include "math/linear/Matrix.h"

// The observers of 1931 (2 degrees) and 1964 (10 degrees), weighted so that daylight of 5000 K has
// the white of D50 exactly.
const BVMatrix& GetObserver2Table();
const BVMatrix& GetObserver10Table();

// Illuminants, with Y = 100 for the first observer.
const BVVector& GetD50Spectrum();
const BVVector& GetDaylight6500Spectrum();
const BVVector& GetIlluminantASpectrum();
const BVVector& GetEqualEnergySpectrum();
const BVVector& GetZeroSpectrum();
BVVector GetFluorescentSpectrum(i32 number);  // F1 to F12 as published; another number is error 7
BVVector MakeConstantSpectrum(u32 type, double value);

// The light of a colour temperature with Y = 100: daylight from 4000 to 25000 K, else that of a hot
// body. 0 K and below are dark.
BVVector CalcTemperatureSpectrum(double kelvin, const BVMatrix& observer);
BVVector CalcTemperatureSpectrumNoUV(double kelvin, const BVMatrix& observer);  // weak below 430 nm
BVVector CalcPlanckSpectrum(double kelvin, const BVMatrix& observer);
BVVector CalcWhiteFromTemperature(double kelvin, const BVMatrix& observer);
// Scales a spectrum to a given Y. One without light is error 3.
BVVector NormalizeSpectrum(const BVVector& spectrum, const BVMatrix& observer, double y);

// Which filters densities are measured with; one setting for the whole process.
enum BVDensityMode : i32 {
  kStatusA = 0,
  kStatusE = 1,  // at first, and for every number without a mode
  kStatusI = 2,
  kStatusT = 3,
  kStatusM = 4,
  kMaximumDensity = 5,
  kDensityModeCount = 6,
};
i32 GetDensityMode();
void SetDensityMode(i32 mode);
const char* GetDensityModeName(i32 mode);  // "Unknown" for a number without a mode
// Densities of cyan, magenta, yellow and black.
BVVector Refl2StatusDensity(const BVVector& reflectance);
