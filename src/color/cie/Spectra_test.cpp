/*
 * Compares the spectra with published whites and checks the rules at the borders of the
 * temperature ranges, the densities of simple reflectances, and the way back from XYZ to a
 * spectrum. Exact comparisons are used where two calls must take the same path through the code,
 * tolerances where tables or a search are involved. The density test changes a setting of the
 * whole process and therefore restores it.
 */
#include "color/cie/Spectra.h"

#include <cmath>

#include "base/core/Error_test.h"
#include "color/cie/XYZ2Emission.h"
#include "color/space/Colors.h"

namespace {

BVVector CalcXYZ(const BVVector& spectrum) {
  return GetObserver2Table() * spectrum;
}

// Whites of CIE 15. Our A is that of 2850 K and the F lights are averaged over 10 nm, which moves
// their whites a little.
TEST(Spectra, IlluminantsHaveTheirPublishedWhites) {
  struct {
    const char* name;
    BVVector spectrum;
    double x, z, tolerance;
  } const cases[] = {
      {"D50", GetD50Spectrum(), 96.42, 82.49, 1e-9},
      {"D65", GetDaylight6500Spectrum(), 95.04, 108.88, 0.02},
      {"A", GetIlluminantASpectrum(), 109.92, 35.43, 0.01},
      {"A, 2855.5 K", CalcPlanckSpectrum(2855.5, GetObserver2Table()), 109.85, 35.58, 0.01},
      {"E", GetEqualEnergySpectrum(), 100, 100, 0.15},
      {"F2", GetFluorescentSpectrum(2), 99.19, 67.39, 0.6},
      {"F7", GetFluorescentSpectrum(7), 95.04, 108.75, 0.8},
      {"F11", GetFluorescentSpectrum(11), 100.96, 64.35, 0.6},
  };
  for (const auto& c : cases) {
    const BVVector xyz = CalcXYZ(c.spectrum);
    // Lamps of the F series are not scaled to Y = 100, so each white is brought there before
    // comparing. That is also why the check of Y below skips them.
    const double scale = 100 / xyz[1];
    EXPECT_NEAR(xyz[0] * scale, c.x, c.tolerance) << c.name;
    EXPECT_NEAR(xyz[2] * scale, c.z, c.tolerance) << c.name;
    if (c.name[0] != 'F') {
      EXPECT_NEAR(xyz[1], 100, 1e-9) << c.name;
    }
  }
}

TEST(Spectra, LightOfATemperature) {
  const BVMatrix& observer = GetObserver2Table();
  const auto isPlanck = [&observer](double kelvin) {
    // Exact equality works here, as outside the daylight range the first function just returns the
    // result of the second.
    return CalcTemperatureSpectrum(kelvin, observer) == CalcPlanckSpectrum(kelvin, observer);
  };
  // One kelvin to either side of the limits shows that 4000 and 25000 themselves are still
  // daylight.
  EXPECT_TRUE(isPlanck(3999));
  EXPECT_FALSE(isPlanck(4000));
  EXPECT_FALSE(isPlanck(25000));
  EXPECT_TRUE(isPlanck(25001));
  for (double kelvin : {-1.0, 0.0, 10.0}) {
    EXPECT_TRUE(CalcTemperatureSpectrum(kelvin, observer) == GetZeroSpectrum()) << kelvin;
    EXPECT_TRUE(CalcTemperatureSpectrumNoUV(kelvin, observer) == GetZeroSpectrum()) << kelvin;
  }
  const BVVector noUV = CalcTemperatureSpectrumNoUV(5000, observer);
  EXPECT_EQ(noUV[0], 0);
  // Sample 2 is weakened by 8 / 125 = 0.064 and sample 10 not at all. Their ratio does not depend
  // on the scaling to Y = 100 that follows.
  EXPECT_NEAR(noUV[2] / noUV[10], 0.064 * GetD50Spectrum()[2] / GetD50Spectrum()[10], 1e-12);
  EXPECT_NEAR(CalcXYZ(noUV)[1], 100, 1e-9);
  EXPECT_ERROR(BVError::ArgErr, NormalizeSpectrum(GetZeroSpectrum(), observer, 100));
}

// Remembers the mode when it is made and puts it back when it goes out of scope, also when a test
// returns early, so that later tests find the setting unchanged.
struct DensityModeGuard {
  i32 mode = GetDensityMode();
  ~DensityModeGuard() { SetDensityMode(mode); }
};

TEST(Spectra, Densities) {
  const DensityModeGuard guard;
  BVVector ramp(kSpectrumSize, kColorReflectance);
  // Each sample has a value of its own, so a density tells which sample it came from: 0.25 is
  // sample 24, at 620 nm.
  for (i32 i = 0; i < kSpectrumSize; ++i) ramp.At(i) = (i + 1) / 100.0;
  const BVVector gray = MakeConstantSpectrum(kColorReflectance, 0.1);
  const BVVector black = MakeConstantSpectrum(kColorReflectance, 0);
  for (i32 mode = 0; mode < kDensityModeCount; ++mode) {
    SetDensityMode(mode);
    for (i32 i = 0; i < 4; ++i) {
      // Filters add up to 1 within 0.0002.
      EXPECT_NEAR(Refl2StatusDensity(gray).Get(i), 1, 1e-4) << GetDensityModeName(mode) << i;
      // Zero reflectance is raised to 1e-10, whose density is 10.
      EXPECT_EQ(Refl2StatusDensity(black).Get(i), 10) << GetDensityModeName(mode) << i;
    }
  }
  SetDensityMode(kStatusI);  // sees 620, 530 and 430 nm alone
  EXPECT_NEAR(Refl2StatusDensity(ramp).Get(0), -std::log10(0.25), 1e-12);
  EXPECT_NEAR(Refl2StatusDensity(ramp).Get(1), -std::log10(0.16), 1e-12);
  EXPECT_NEAR(Refl2StatusDensity(ramp).Get(2), -std::log10(0.06), 1e-12);
  SetDensityMode(kMaximumDensity);
  // The ramp rises, so the darkest sample between 560 and 650 nm is the first, number 18 with
  // 0.19.
  EXPECT_NEAR(Refl2StatusDensity(ramp).Get(0), -std::log10(0.19), 1e-12);
  SetDensityMode(7);
  // Mode 7 does not exist and must give the same densities as Status-E, which is set next for
  // comparison.
  const BVVector unknown = Refl2StatusDensity(ramp);
  EXPECT_STREQ(GetDensityModeName(7), "Unknown");
  SetDensityMode(kStatusE);
  EXPECT_TRUE(Refl2StatusDensity(ramp) == unknown);
}

TEST(XYZ2Emission, SpectraHaveTheColourThatWasAskedFor) {
  for (const BVMatrix* observer : {&GetObserver2Table(), &GetObserver10Table()}) {
    // Besides whites and plain colours the list has black, where the spectrum must be dark, and a
    // white of double brightness that no paper would reflect.
    for (const BVVector& xyz :
         {BVColors::GetD50White(), BVColors::GetXYZBlack(), BVColors::GetD65White() * 0.5,
          BVColors::GetD50White() * 2, BVVector(3, kColorXYZ, 30, 20, 10),
          BVVector(3, kColorXYZ, 20, 30, 8), BVVector(3, kColorXYZ, 15, 12, 40)}) {
      const BVVector spectrum = XYZ2Emis(xyz, *observer);
      ASSERT_EQ(spectrum.GetDim(), kSpectrumSize);
      EXPECT_GE(spectrum.GetMin(), 0);
      EXPECT_LT(Distance(*observer * spectrum, xyz), 2e-3) << xyz[0] << " " << xyz[1];
    }
  }
  EXPECT_LT(MaxDistance(XYZ2Emis(BVColors::GetD50White(), GetObserver2Table()), GetD50Spectrum()),
            1e-3);
  // A spectral green lies outside of what a surface can reflect.
  const BVVector green = XYZ2Emis(BVVector(3, kColorXYZ, 5, 60, 5), GetObserver2Table());
  // The colour asked for cannot be reached, so a clear distance must remain, while no sample may
  // exceed the light of D50.
  EXPECT_GT(Distance(CalcXYZ(green), BVVector(3, kColorXYZ, 5, 60, 5)), 1);
  for (i32 i = 0; i < kSpectrumSize; ++i) EXPECT_LE(green[i], GetD50Spectrum()[i]);
}

TEST(XYZ2Emission, StartsFromAGivenSpectrum) {
  const BVVector start = GetFluorescentSpectrum(11) * 500;
  const BVVector xyz(3, kColorXYZ, 50, 50, 30);
  const BVVector spectrum = BVXYZ2Emission().Convert(xyz, start);
  EXPECT_LT(Distance(CalcXYZ(spectrum), xyz), 2e-3);
  // Samples 16 and 18 are 540 and 560 nm. A smooth spectrum of the same colour would not differ
  // this much between them, so the shape of the start must have survived.
  EXPECT_GT(spectrum[16], 5 * spectrum[18]);  // the line at 540 nm is still there
}

}  // namespace
