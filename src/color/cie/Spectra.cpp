/*
 * Makes the light spectra and observer tables that colours are calculated with, and turns
 * reflectances into densities. The observers come first: each is weighted with daylight calculated
 * from its own raw table, and the fixed illuminants are then scaled with the finished first
 * observer. Temperatures lead either to the daylight table or to the formula for a hot body, and
 * both end in NormalizeSpectrum. The density mode is the one setting that can change; each density
 * calculation reads it once.
 */
#include "color/cie/Spectra.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "color/cie/SpectraTables.h"
#include "color/space/Colors.h"

namespace {

std::atomic<i32> densityMode{kStatusE};

// Weights the rows so that daylight of 5000 K has the white of D50.
BVMatrix MakeObserver(const double (&table)[3][kSpectrumSize]) {
  BVMatrix observer(3, kSpectrumSize);
  double* values = observer.GetBuffer();
  std::copy_n(table[0], 3 * kSpectrumSize, values);
  // Passes on the observer that is still being made. Asking GetObserver2Table here would enter its
  // static again before that is finished.
  const BVVector white = CalcWhiteFromTemperature(5000, observer);
  const BVVector d50 = BVColors::GetD50White();
  for (i32 row = 0; row < 3; ++row) {
    const double factor = d50[row] / white[row];
    for (i32 i = 0; i < kSpectrumSize; ++i) values[row * kSpectrumSize + i] *= factor;
  }
  return observer;
}

BVVector CalcDaylight(double kelvin) {
  // Finds the first entry that is not below the temperature. Starting at 1 leaves an entry before
  // it, and the limit keeps the index inside the table; the caller has checked the range.
  i32 next = 1;
  while (next < kDaylightFactorCount - 1 && kDaylightFactors[next].kelvin < kelvin) ++next;
  const BVDaylightFactors &a = kDaylightFactors[next - 1], &b = kDaylightFactors[next];
  const double part = (kelvin - a.kelvin) / (b.kelvin - a.kelvin);
  const double m1 = a.m1 + part * (b.m1 - a.m1), m2 = a.m2 + part * (b.m2 - a.m2);
  BVVector spectrum(kSpectrumSize, kColorEmission);
  double* values = spectrum.GetBuffer();
  for (i32 i = 0; i < kSpectrumSize; ++i) {
    values[i] =
        kDaylightComponents[0][i] + m1 * kDaylightComponents[1][i] + m2 * kDaylightComponents[2][i];
  }
  return spectrum;
}

double CalcDensity(double reflectance) {
  // The lower limit turns a reflectance of 0 into density 10 instead of infinity.
  return 0 - std::log10(std::clamp(reflectance, 1e-10, 1e10));  // 0 for white, not -0
}

double ApplyFilter(const BVStatusFilter& filter, const double* reflectance) {
  double sum = 0;
  for (i32 i = filter.first; i < kSpectrumSize; ++i) {
    // The weights are stored from the first sample of the filter on, so their index is shifted.
    sum += filter.weights[i - filter.first] * reflectance[i];
  }
  return CalcDensity(sum);
}

}  // namespace

const BVMatrix& GetObserver2Table() {
  static const BVMatrix table = MakeObserver(kObserver2);
  return table;
}

const BVMatrix& GetObserver10Table() {
  static const BVMatrix table = MakeObserver(kObserver10);
  return table;
}

const BVVector& GetD50Spectrum() {
  static const BVVector spectrum = CalcTemperatureSpectrum(5000, GetObserver2Table());
  return spectrum;
}

const BVVector& GetDaylight6500Spectrum() {
  static const BVVector spectrum = CalcTemperatureSpectrum(6500, GetObserver2Table());
  return spectrum;
}

const BVVector& GetIlluminantASpectrum() {
  static const BVVector spectrum = CalcPlanckSpectrum(2850, GetObserver2Table());
  return spectrum;
}

const BVVector& GetEqualEnergySpectrum() {
  static const BVVector spectrum =
      NormalizeSpectrum(MakeConstantSpectrum(kColorEmission, 1), GetObserver2Table(), 100);
  return spectrum;
}

const BVVector& GetZeroSpectrum() {
  static const BVVector spectrum(kSpectrumSize, kColorEmission);
  return spectrum;
}

BVVector GetFluorescentSpectrum(i32 number) {
  if (number < 1 || number > 12) BVRaise(BVError::IndexError, "Spectra", __LINE__);
  // Lamps count from 1, rows from 0. The values are handed out as stored, not scaled to Y = 100.
  return BVVector(kSpectrumSize, kColorEmission, kFluorescent[number - 1]);
}

BVVector MakeConstantSpectrum(u32 type, double value) {
  BVVector spectrum(kSpectrumSize, type);
  spectrum.Fill(value);
  return spectrum;
}

BVVector CalcTemperatureSpectrum(double kelvin, const BVMatrix& observer) {
  const bool isDaylight = kelvin >= kDaylightFactors[0].kelvin &&
                          kelvin <= kDaylightFactors[kDaylightFactorCount - 1].kelvin;
  return isDaylight ? NormalizeSpectrum(CalcDaylight(kelvin), observer, 100)
                    : CalcPlanckSpectrum(kelvin, observer);
}

BVVector CalcTemperatureSpectrumNoUV(double kelvin, const BVMatrix& observer) {
  BVVector spectrum = CalcTemperatureSpectrum(kelvin, observer);
  // NormalizeSpectrum would raise an error for a spectrum without light.
  if (spectrum == GetZeroSpectrum()) return spectrum;
  double* values = spectrum.GetBuffer();
  // Dims the samples from 380 to 420 nm by 0, 0.008, 0.064, 0.216 and 0.512; the cube would reach
  // 1 at 430 nm. This costs some Y, so the spectrum is scaled again.
  for (i32 i = 0; i < 5; ++i) values[i] *= i * i * i / 125.0;
  return NormalizeSpectrum(spectrum, observer, 100);
}

BVVector CalcPlanckSpectrum(double kelvin, const BVMatrix& observer) {
  const auto radiate = [kelvin](double wavelength) {
    return 1 / (std::expm1(14387929.43 / (kelvin * wavelength)) * std::pow(wavelength, 5));
  };
  // Below some 40 K nothing is left that a number can hold.
  const double reference = kelvin > 0 ? radiate(560) : 0;
  // At 10 K the exponential overflows to infinity and its reciprocal is 0. Written as a negation,
  // the test catches NaN too.
  if (!(reference > 0)) return GetZeroSpectrum();
  BVVector spectrum(kSpectrumSize, kColorEmission);
  double* values = spectrum.GetBuffer();
  for (i32 i = 0; i < kSpectrumSize; ++i) {
    // Dividing by the value at 560 nm first brings very small radiances into a handy range; the
    // final scaling cancels the choice of wavelength.
    values[i] = 100 * (radiate(GetWavelength(i)) / reference);
  }
  return NormalizeSpectrum(spectrum, observer, 100);
}

BVVector CalcWhiteFromTemperature(double kelvin, const BVMatrix& observer) {
  BVVector white = observer * CalcTemperatureSpectrum(kelvin, observer);
  white.SetType(kColorXYZ);
  return white;
}

BVVector NormalizeSpectrum(const BVVector& spectrum, const BVMatrix& observer, double y) {
  const double unscaled = (observer * spectrum).Get(1);
  // The negated comparison also rejects NaN, which would otherwise spread into every sample.
  if (!(unscaled > 0) || !std::isfinite(unscaled)) {
    BVRaise(BVError::ArgErr, "Spectra", __LINE__, "The spectrum has no light");
  }
  return spectrum * (y / unscaled);
}

i32 GetDensityMode() {
  return densityMode.load(std::memory_order_relaxed);
}

void SetDensityMode(i32 mode) {
  // Takes any number; a wrong one is dealt with where it is used. Relaxed order is enough, as no
  // other data depends on the mode.
  densityMode.store(mode, std::memory_order_relaxed);
}

const char* GetDensityModeName(i32 mode) {
  static constexpr const char* kNames[] = {"Status-A", "Status-E", "Status-I",
                                           "Status-T", "Status-M", "Maximum-Density"};
  return mode >= 0 && mode < kDensityModeCount ? kNames[mode] : "Unknown";
}

BVVector Refl2StatusDensity(const BVVector& reflectance) {
  if (reflectance.GetDim() != kSpectrumSize) BVRaise(BVError::DimMismatch, "Spectra", __LINE__);
  const double* values = reflectance.GetData();
  // Read once, so all four densities belong to one mode even if another thread changes it
  // meanwhile.
  const i32 mode = GetDensityMode();
  if (mode == kMaximumDensity) {
    const auto findMaximum = [values](i32 first, i32 last) {
      // Both ends of a band count: 560 to 650 nm are samples 18 to 27. The lowest reflectance in
      // the band gives the highest density.
      const i32 from = (first - 380) / 10, to = (last - 380) / 10;
      return CalcDensity(*std::min_element(values + from, values + to + 1));
    };
    return BVVector(4, kColorCMYKDensity, findMaximum(560, 650), findMaximum(510, 610),
                    findMaximum(420, 480), findMaximum(420, 650));
  }
  const auto& filters = kStatusFilters[mode >= 0 && mode < kStatusCount ? mode : kStatusE];
  return BVVector(4, kColorCMYKDensity, ApplyFilter(filters[0], values),
                  ApplyFilter(filters[1], values), ApplyFilter(filters[2], values),
                  ApplyFilter(kVisualFilter, values));
}
