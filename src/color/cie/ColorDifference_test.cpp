/*
 * Checks the colour differences against published values, against each other and at the edges of
 * their input. Fixed tables pin single formulas, while loops over the method codes from 0 to
 * kDeltaMethodCount test what has to hold for a new method as well: finite results, zero for equal
 * colours, and names that lead back to their code. Most tests go through the two small helpers,
 * which build Lab colours and a fresh BVColorDifference for a single comparison. The last test
 * turns to FindBestMatchFactor and uses a difference as its yardstick.
 */
#include "color/cie/ColorDifference.h"

#include <cmath>
#include <random>

#include "base/core/Error_test.h"
#include "color/cie/Spectra.h"
#include "color/space/ColorTrafo.h"

namespace {

BVVector Lab(double l, double a, double b) {
  return BVVector(3, kColorLab, l, a, b);
}

double CalcDelta(i32 method, const BVVector& a, const BVVector& b) {
  return BVColorDifference(method).CalcDelta(a, b);
}

// The pairs of Sharma, Wu and Dalal, "The CIEDE2000 color-difference formula: implementation notes,
// supplementary test data, and mathematical observations", 2005.
TEST(ColorDifference, CIEDE2000AsPublished) {
  // Each row holds L, a, b of the first colour, the same of the second, and the expected
  // difference. Some rows differ by 0.0001 in one coordinate, yet the result jumps from 7.1792 to
  // 7.2195: there the hues lie opposite each other, and the mean hue changes sides.
  constexpr double kPairs[][7] = {
      {50, 2.6772, -79.7751, 50, 0, -82.7485, 2.0425},
      {50, 3.1571, -77.2803, 50, 0, -82.7485, 2.8615},
      {50, 2.8361, -74.0200, 50, 0, -82.7485, 3.4412},
      {50, -1.3802, -84.2814, 50, 0, -82.7485, 1.0000},
      {50, -1.1848, -84.8006, 50, 0, -82.7485, 1.0000},
      {50, -0.9009, -85.5211, 50, 0, -82.7485, 1.0000},
      {50, 0, 0, 50, -1, 2, 2.3669},
      {50, -1, 2, 50, 0, 0, 2.3669},
      {50, 2.4900, -0.0010, 50, -2.4900, 0.0009, 7.1792},
      {50, 2.4900, -0.0010, 50, -2.4900, 0.0010, 7.1792},
      {50, 2.4900, -0.0010, 50, -2.4900, 0.0011, 7.2195},
      {50, 2.4900, -0.0010, 50, -2.4900, 0.0012, 7.2195},
      {50, -0.0010, 2.4900, 50, 0.0009, -2.4900, 4.8045},
      {50, -0.0010, 2.4900, 50, 0.0010, -2.4900, 4.8045},
      {50, -0.0010, 2.4900, 50, 0.0011, -2.4900, 4.7461},
      {50, 2.5, 0, 50, 0, -2.5, 4.3065},
      {50, 2.5, 0, 73, 25, -18, 27.1492},
      {50, 2.5, 0, 61, -5, 29, 22.8977},
      {50, 2.5, 0, 56, -27, -3, 31.9030},
      {50, 2.5, 0, 58, 24, 15, 19.4535},
      {50, 2.5, 0, 50, 3.1736, 0.5854, 1.0000},
      {50, 2.5, 0, 50, 3.2972, 0, 1.0000},
      {50, 2.5, 0, 50, 1.8634, 0.5757, 1.0000},
      {50, 2.5, 0, 50, 3.2592, 0.3350, 1.0000},
      {60.2574, -34.0099, 36.2677, 60.4626, -34.1751, 39.4387, 1.2644},
      {63.0109, -31.0961, -5.8663, 62.8187, -29.7946, -4.0864, 1.2630},
      {61.2901, 3.7196, -5.3901, 61.4292, 2.2480, -4.9620, 1.8731},
      {35.0831, -44.1164, 3.7933, 35.0232, -40.0716, 1.5901, 1.8645},
      {22.7233, 20.0904, -46.6940, 23.0331, 14.9730, -42.5619, 2.0373},
      {36.4612, 47.8580, 18.3852, 36.2715, 50.5065, 21.2231, 1.4146},
      {90.8027, -2.0831, 1.4410, 91.1528, -1.6435, 0.0447, 1.4441},
      {90.9257, -0.5406, -0.9208, 88.6381, -0.8985, -0.7239, 1.5381},
      {6.7747, -0.2908, -2.4247, 5.8714, -0.0985, -2.2286, 0.6377},
      {2.0776, 0.0795, -1.1350, 0.9033, -0.0636, -0.5514, 0.9082},
  };
  // The table has four decimals, so 5e-5 is half a unit of its last digit.
  for (const auto& p : kPairs) {
    EXPECT_NEAR(CalcDelta(kDeltaE2000, Lab(p[0], p[1], p[2]), Lab(p[3], p[4], p[5])), p[6], 5e-5);
  }
}

// Strong colours, as other published implementations have them.
TEST(ColorDifference, OtherFormulas) {
  // The first case can be followed by hand: L is equal, a differs by 405.107 and b by 199.832, and
  // the root of the summed squares is 451.713.
  const BVVector a = Lab(100, 21.57210357, 272.22819350), b = Lab(100, 426.67945353, 72.39590835);
  const struct {
    i32 method;
    double expected;
  } cases[] = {{kDeltaE76, 451.71330197}, {kDeltaCMC21, 172.70477129}, {kDeltaDIN99, 66.1119282}};
  for (const auto& c : cases) EXPECT_NEAR(CalcDelta(c.method, a, b), c.expected, 1e-6) << c.method;
}

// Several methods only share out the same distance in other parts.
TEST(ColorDifference, PartsOfOneDistance) {
  // The fixed seed gives the same colours on each run, so a failure can be repeated.
  std::mt19937 random(5);
  std::uniform_real_distribution<double> value(-90, 90);
  for (i32 i = 0; i < 200; ++i) {
    // Halving the value keeps L between 5 and 95, while a and b use the full range of -90 to 90.
    const BVVector a = Lab(50 + value(random) / 2, value(random), value(random));
    // For i = 0, 20, 40 and so on the second colour is a neutral gray. It has no chroma and hence
    // no defined hue, which is where a formula with angles or divisions by chroma could yield NaN.
    const BVVector b =
        i % 20 ? Lab(50 + value(random) / 2, value(random), value(random)) : Lab(30, 0, 0);
    EXPECT_NEAR(CalcDelta(kDeltaLCh, a, b), CalcDelta(kDeltaE76, a, b), 1e-9);
    EXPECT_NEAR(CalcDelta(kDeltaLcsh, a, b), CalcDelta(kDeltaLcs, a, b), 1e-9);
    // The codes have no gaps, so a method that is added to the list is tested here at once. It
    // must be symmetric or join the exceptions below.
    for (i32 method = 0; method < kDeltaMethodCount; ++method) {
      const BVColorDifference difference(method);
      const double delta = difference.CalcDelta(a, b);
      ASSERT_TRUE(std::isfinite(delta)) << method;
      ASSERT_NEAR(difference.CalcDelta(a, a), 0, 1e-12) << method;
      // CMC weights by the first colour, the standard.
      if (method == kDeltaCMC11 || method == kDeltaCMC21) continue;
      ASSERT_NEAR(difference.CalcDelta(b, a), delta, 1e-7) << method;
    }
  }
}

TEST(ColorDifference, SignsTellTheDirection) {
  // The first colour is lighter by 10 and has more chroma, 40 against 22.4. Its hue angle is 0
  // degrees against 26.6. First minus second thus gives the signs plus, plus, minus, and swapping
  // the colours must turn all three round.
  const BVVector a = Lab(60, 40, 0), b = Lab(50, 20, 10);
  for (const i32 method : {kDeltaLCh, kDeltaE94, kDeltaE2000, kDeltaCMC11, kDeltaLcsh,
                           kDeltaOutOfGamut, kDeltaPerceptual, kDeltaSaturation, kDeltaSpot}) {
    const BVColorDifference difference(method);
    const BVVector there = difference.CalcDeltaVector(a, b),
                   back = difference.CalcDeltaVector(b, a);
    EXPECT_GT(there.Get(0), 0) << method;
    EXPECT_GT(there.Get(1), 0) << method;
    EXPECT_LT(there.Get(2), 0) << method;
    EXPECT_LT(back.Get(0), 0) << method;
    EXPECT_LT(back.Get(1), 0) << method;
    EXPECT_GT(back.Get(2), 0) << method;
  }
}

TEST(ColorDifference, ColoursOfAnyType) {
  // No ink on paper and full RGB are both white. The comparison asks for exactly 0, so even a
  // rounding error left by the conversion would fail.
  const BVVector paper(4, kColorCMYK, 0.0, 0, 0, 0), white(3, kColorRGB, 255, 255, 255);
  EXPECT_EQ(CalcDelta(kDeltaAuto, paper, white), 0);
  EXPECT_EQ(CalcDelta(kDeltaAuto, white, paper), 0);
  EXPECT_EQ(CalcDelta(kDeltaRaw, BVVector::Of(3, 4), BVVector::Of(0, 0)), 5);
  // The sum adds the channels, 2 + 3 = 5, where the length of the same vector would be 3.6.
  EXPECT_EQ(CalcDelta(kDeltaSum, BVVector::Of(3, 4), BVVector::Of(1, 1)), 5);
  // A density D absorbs 1 - 10^-D of the light, which makes 0.5 of log10(2) and 0.9 of 1. The
  // expected 0.9 is the larger of the two, not their combined length of 1.03.
  const BVVector half(4, kColorCMYKDensity, 0.0, 0, std::log10(2.0), 1);
  EXPECT_NEAR(CalcDelta(kDeltaDensity, half, BVVector(4, kColorCMYKDensity, 0.0, 0, 0, 0)), 0.9,
              1e-12);
  // Under the lamp the same spectrum stays the same colour; another one with the same colour in
  // daylight does not.
  const BVVector gray = MakeConstantSpectrum(kColorReflectance, 0.5);
  // Going to XYZ and back yields a spectrum for the same colour that need not equal the gray in
  // each band, hence a bound of 0.5 instead of 0.
  const BVVector twin = ConvertColor(kColorReflectance, ConvertColor(kColorXYZ, gray));
  EXPECT_EQ(CalcDelta(kDeltaMetamerism, gray, gray), 0);
  BVVector red = gray;
  for (i32 i = 25; i < kSpectrumSize; ++i) red[i] = 0.9;
  EXPECT_GT(CalcDelta(kDeltaMetamerism, gray, red), 1);
  EXPECT_LT(CalcDelta(kDeltaMetamerism, gray, twin), 0.5);
}

TEST(ColorDifference, Matrices) {
  // The matrices differ in type on purpose: the batch methods must convert each side as the
  // comparison of single colours does.
  BVMatrix a(3, 3, kColorXYZ), b(3, 3, kColorLab);
  for (i32 i = 0; i < 3; ++i) {
    a.SetColumn(i, BVVector(3, kColorXYZ, 10 + 20 * i, 30, 25 - 9 * i));
    b.SetColumn(i, Lab(40 + i, 5 * i, -7));
  }
  for (i32 method = 0; method < kDeltaMethodCount; ++method) {
    const BVColorDifference difference(method);
    const BVVector deltas = difference.CalcDeltas(a, b);
    const BVMatrix vectors = difference.CalcDeltaVectors(a, b);
    for (i32 i = 0; i < 3; ++i) {
      const BVVector first = a.GetColumn(i), second = b.GetColumn(i);
      EXPECT_NEAR(deltas.Get(i), difference.CalcDelta(first, second), 1e-12) << method;
      EXPECT_LT(MaxDistance(vectors.GetColumn(i), difference.CalcDeltaVector(first, second)),
                1e-12);
    }
  }
  // Empty input gives an empty result, but matrices that do not fit each other are an error.
  EXPECT_EQ(BVColorDifference(2).CalcDeltas(BVMatrix(), BVMatrix()).GetDim(), 0);
  EXPECT_ERROR(BVError::IndexError, BVColorDifference(2).CalcDeltas(a, BVMatrix(3, 1, kColorXYZ)));
}

TEST(ColorDifference, Names) {
  for (i32 method = 0; method < kDeltaMethodCount; ++method) {
    EXPECT_EQ(BVColorDifference::GetMethodFromName(BVColorDifference::GetMethodName(method)),
              method);
    EXPECT_EQ(BVColorDifference::GetMethodFromName(BVColorDifference::GetMethodShortName(method)),
              method);
  }
  // The largest code is 35, so "36" fails, as does a number too large for i32. Text after a number
  // is ignored, and case matters in names. "0" is refused although the code exists; Auto is
  // reached by name.
  const struct {
    const char* name;
    i32 method;
  } cases[] = {{"dE2000", 8},      {"8", 8},    {"35 or so", 35},
               {"36", -1},         {"0", -1},   {"99999999999", -1},
               {"deltae-76", -1},  {"Auto", 0}, {"CIECAM02", 5},
               {"Perceptual", 21}, {"", -1},    {nullptr, -1}};
  for (const auto& c : cases) {
    EXPECT_EQ(BVColorDifference::GetMethodFromName(c.name), c.method) << (c.name ? c.name : "null");
  }
  EXPECT_STREQ(BVColorDifference::GetMethodName(-1), "Undefined");
  EXPECT_STREQ(BVColorDifference::GetMethodName(36), "Unknown");
  // This fallback is also the short name of kDeltaAuto, so a short name written for an unknown
  // code reads back as 0.
  EXPECT_STREQ(BVColorDifference::GetMethodShortName(36), "Delta");
  // Density is the method whose two types are both set but differ: callers get the type to keep
  // colours in, not the one the formula works on.
  EXPECT_EQ(BVColorDifference(kDeltaDensity).GetWorkingType(0), kColorDensity);
  EXPECT_EQ(BVColorDifference(kDeltaRaw).GetWorkingType(kColorCMYK), kColorCMYK);
  EXPECT_ERROR(BVError::ArgErr, CalcDelta(36, Lab(1, 2, 3), Lab(1, 2, 3)));
  EXPECT_ERROR(BVError::ArgErr, CalcDelta(-1, Lab(1, 2, 3), Lab(1, 2, 3)));
}

// A solid that was printed too thinly is found again at the amount that it was thinned by.
TEST(BestMatch, FindsTheAmountOfInk) {
  const BVVector paper = MakeConstantSpectrum(kColorReflectance, 0.9);
  BVVector solid = paper;
  // Below index 10 the ink reflects as much as the paper, so only the bands from there on tell the
  // amount.
  for (i32 i = 10; i < kSpectrumSize; ++i) solid[i] = 0.1;
  const BVColorDifference difference(kDeltaE2000);
  BVVector best;
  // The amounts cover a thinned solid, the solid itself and one beyond it, where paper is taken
  // away.
  for (const double amount : {0.8, 1.0, 1.1}) {
    const BVVector target = MixReflectances(solid, paper, amount, 2);
    // EXPECT_DOUBLE_EQ allows four units in the last place, so a search that stops merely near the
    // amount fails. The call also fills `best`, which the next line needs.
    EXPECT_DOUBLE_EQ(FindBestMatchFactor(target, solid, paper, best, difference), amount);
    EXPECT_LT(difference.CalcDelta(target, best), 1e-6);
  }
}

}  // namespace
