/*
 * Checks the colour conversions against reference values, by round trips and with input that must
 * be refused. Most tests go through ConvertCIEColor and its fixed defaults. Those that set a
 * white, an illuminant or an observer build a BVCIETrafo of their own, since the shared one must
 * stay as constructed. Tolerances differ from check to check, down to exact equality where a
 * result must not depend on rounding.
 */
#include "color/cie/CIETrafo.h"

#include <cmath>
#include <limits>
#include <random>

#include "base/core/Error_test.h"
#include "color/cie/CIEFormulas.h"
#include "color/cie/Spectra.h"
#include "color/space/Colors.h"

namespace {

// The type fixes the number of channels, so callers may leave out trailing zeros: a neutral Lab
// colour is just its lightness.
BVVector Color(u32 type, double a, double b = 0, double c = 0, double d = 0) {
  return BVVector(BVColors::GetChannelCount(type), type, a, b, c, d);
}

// These types keep enough of a colour to lead back to its XYZ. A colour temperature does not, so
// kColorKelvin appears only in tests that go one way.
constexpr u32 kAllTypes[] = {
    kColorXYZ,  kColorXYZNorm,  kColorYxy,         kColorYuv,          kColorLab,    kColorLabX,
    kColorLCh,  kColorLuv,      kColorLChuv,       kColorJCh,          kColorJab,    kColorLcs,
    kColorLcsh, kColorEmission, kColorReflectance, kColorTransmission, kColorDensity};

TEST(CIEFormulas, CubeRootIsExactToTheLastBits) {
  std::mt19937_64 random(3);
  // The exponent is drawn evenly, not the number, so tiny values are tested as often as huge ones.
  std::uniform_real_distribution<double> exponent(-12, 12);
  for (i32 i = 0; i < 100000; ++i) {
    const double x = std::pow(10, exponent(random)), root = CubeRoot(x);
    // The quotient makes the bound relative, which suits values from 1e-12 to 1e12. 7e-16 is about
    // three times the spacing of doubles at 1.
    ASSERT_NEAR(static_cast<double>(std::cbrt(static_cast<long double>(x)) / root), 1, 7e-16) << x;
  }
  // Lab needs this exactly: white has the ratio 1 in each channel, and 116 * 1 - 16 gives the
  // lightness 100 that KnownColours expects with a tolerance of 0.
  EXPECT_EQ(CubeRoot(1), 1);
}

// The Lab values agree with lcms2, the others follow from the definitions of CIE 15.
TEST(CIETrafo, KnownColours) {
  // Black has no chromaticity of its own and must answer 1/3, 1/3 instead of dividing zero by
  // zero. A tenth of the white gives density 1 in all four channels, as -log10(0.1) = 1.
  const struct {
    BVVector from, to;
    double tolerance;
  } cases[] = {
      {BVColors::GetD50White(), Color(kColorLab, 100), 0},
      {Color(kColorXYZ, 19.01, 20, 21.78), Color(kColorLab, 51.8372, -1.3915, -11.3458), 1e-4},
      {Color(kColorXYZ, 0, 0, 0), Color(kColorYxy, 0, 1.0 / 3, 1.0 / 3), 1e-12},
      {Color(kColorXYZ, 0, 0, 0), Color(kColorYuv, 0, 1.0 / 3, 1.0 / 3), 1e-12},
      {Color(kColorXYZ, 0, 0, 0), Color(kColorLuv, 0), 1e-12},
      {Color(kColorXYZ, 0, 0, 0), Color(kColorKelvin, 0), 0},
      {BVColors::GetD65White(), Color(kColorKelvin, 6503), 1.5},
      {BVColors::GetD65White(), Color(kColorYuv, 100, 0.1978, 0.4683), 1e-4},
      {BVColors::GetAWhite(), Color(kColorKelvin, 2856), 2},
      {Color(kColorLab, 50, 3, -4), Color(kColorLCh, 50, 5, 306.8699), 1e-4},
      {Color(kColorLab, 50, 3, -4), Color(kColorLabX, 50, 3, -4, 0), 0},
      {Color(kColorLabX, 50, 3, -4, 70), Color(kColorLab, 50, 3, -4), 0},
      {Color(kColorKelvin, 5000), Color(kColorLab, 100), 1e-9},
      {BVColors::GetD50White() * 0.1, Color(kColorCMYKDensity, 1, 1, 1, 1), 1e-12},
  };
  for (const auto& c : cases) {
    const BVVector result = ConvertCIEColor(c.to.GetType(), c.from);
    EXPECT_EQ(result.GetType(), c.to.GetType());
    // A tolerance of 0 asks for equality, so the comparison has to include the bound.
    EXPECT_LE(MaxDistance(result, c.to), c.tolerance)
        << BVColors::ColorToString(c.from, nullptr, 1).CStr() << " to "
        << BVColors::ColorToString(result, nullptr, 1).CStr();
  }
}

TEST(CIETrafo, EveryTypeLeadsToEveryOther) {
  const BVVector xyz = Color(kColorXYZ, 30, 25, 15);
  for (u32 from : kAllTypes) {
    const BVVector color = ConvertCIEColor(from, xyz);
    EXPECT_EQ(color.GetType(), from);
    EXPECT_EQ(color.GetDim(), BVColors::GetChannelCount(from));
    for (u32 to : kAllTypes) {
      // Only XYZ is compared at the end, because many spectra share one XYZ and the way through a
      // spectrum need not restore the first one.
      const BVVector back = ConvertCIEColor(kColorXYZ, ConvertCIEColor(to, color));
      EXPECT_LT(MaxDistance(back, xyz), 5e-3)
          << BVColors::GetTypeName(from).CStr() << " to " << BVColors::GetTypeName(to).CStr();
    }
  }
}

TEST(CIETrafo, NegativeValuesFindBack) {
  const BVVector xyz = Color(kColorXYZ, -5, -3, 120);
  // Lightness must go below zero with Y. A clamp there would lose the -3 on the way back.
  EXPECT_LT(ConvertCIEColor(kColorLab, xyz)[0], 0);
  for (u32 type : {kColorLab, kColorXYZNorm, kColorLcs, kColorLCh}) {
    EXPECT_LT(MaxDistance(ConvertCIEColor(kColorXYZ, ConvertCIEColor(type, xyz)), xyz), 1e-9);
  }
}

TEST(CIETrafo, TypesWithoutARoadAreErrors) {
  const BVVector spectrum = GetD50Spectrum();
  const struct {
    BVVector from;
    u32 to;
    i32 code, line;
  } cases[] = {
      {Color(kColorRGB, 1, 2, 3), kColorLab, BVError::WrongDataType, 2779},
      {Color(kColorLab, 1, 2, 3), kColorRGB, BVError::WrongDataType, 2715},
      {Color(kColorKelvin, 5000), kColorCMYK, BVError::WrongDataType, 2612},
      {spectrum, kColorRGB, BVError::WrongDataType, 2660},
      {MakeConstantSpectrum(kColorReflectance, 1), kColorRGB, BVError::WrongDataType, 2636},
      {MakeConstantSpectrum(kColorTransmission, 1), kColorRGB, BVError::WrongDataType, 2684},
      {BVVector(2, kColorLab), kColorXYZ, BVError::IndexError, 0},
      {BVVector(31, kColorReflectance), kColorXYZ, BVError::DimMismatch, 0},
  };
  // The six types that cannot be reached each expect a number of their own, which tells apart the
  // places that raise the same code. A 0 leaves the place unchecked.
  for (const auto& c : cases) {
    try {
      ConvertCIEColor(c.to, c.from);
      // Without this a conversion that raises nothing would pass unnoticed.
      ADD_FAILURE() << "no error for line " << c.line;
    } catch (const BVError& error) {
      EXPECT_EQ(error.GetCode(), c.code);
      if (c.line) {
        EXPECT_EQ(error.GetLine(), c.line);
      }
    }
  }
  // Asking for the type that a colour already has is no error, even for a type with no road to
  // XYZ.
  const BVVector rgb = Color(kColorRGB, 1, 2, 3);
  EXPECT_TRUE(ConvertCIEColor(kColorRGB, rgb) == rgb);
}

TEST(CIETrafo, WhiteFollowsIlluminantAndObserver) {
  BVCIETrafo trafo(kColorReflectance, kColorLab);
  // Paper that reflects everything has the colour of the light itself, so it must come out as L
  // 100 without chroma under whatever illuminant is set.
  const BVVector paper = MakeConstantSpectrum(kColorReflectance, 1);
  const BVVector neutral = Color(kColorLab, 100);
  trafo.SetIlluminant(GetFluorescentSpectrum(11), 100);
  EXPECT_NEAR(trafo.GetWhite()[1], 100, 1e-9);
  EXPECT_LT(MaxDistance(trafo.Apply(paper), neutral), 1e-9);
  // The new observer sees the same lamp differently. If the white were not computed again, the
  // paper would be measured against the old one and look tinted.
  trafo.SetObserver(GetObserver10Table());
  EXPECT_LT(MaxDistance(trafo.Apply(paper), neutral), 1e-9);
  trafo.SetWhite(BVColors::GetD65White());
  EXPECT_TRUE(trafo.GetWhite() == BVColors::GetD65White());
  // The paper is now seen under an illuminant derived from the white, hence the wider tolerance.
  EXPECT_LT(MaxDistance(trafo.Apply(paper), neutral), 1e-2);

  // What fails leaves the object as it was.
  const BVVector white = trafo.GetWhite();
  EXPECT_ERROR(BVError::ArgErr, trafo.SetIlluminant(GetZeroSpectrum(), 100));
  EXPECT_ERROR(BVError::ArgErr, trafo.SetIlluminant(GetZeroSpectrum()));
  EXPECT_ERROR(BVError::WrongDataType, trafo.SetIlluminant(paper));
  EXPECT_ERROR(BVError::WrongDataType, trafo.SetWhite(neutral));
  EXPECT_ERROR(BVError::ArgErr, trafo.SetObserver(BVMatrix(3, 31)));
  // One comparison after all five refused calls is enough, as a change by any of them would still
  // show.
  EXPECT_TRUE(trafo.GetWhite() == white);
}

TEST(CIETrafo, MatricesConvertColumnByColumn) {
  BVMatrix colors(3, 5, kColorXYZ);
  // The integer division gives X values of 10, 10, 11, 11 and 12, so equal neighbours and changes
  // between columns both occur.
  for (i32 i = 0; i < 5; ++i) colors.SetColumn(i, Color(kColorXYZ, 10 + i / 2, 20, 30));
  const BVMatrix lab = ConvertCIEColors(kColorLab, colors);
  ASSERT_EQ(lab.GetCols(), 5);
  EXPECT_EQ(lab.GetType(), kColorLab);
  for (i32 i = 0; i < 5; ++i) {
    EXPECT_TRUE(lab.GetColumn(i) == ConvertCIEColor(kColorLab, colors.GetColumn(i)));
  }
  // A matrix without columns must still take on the type that was asked for.
  const BVMatrix none = ConvertCIEColors(kColorLab, BVMatrix(3, 0, kColorXYZ));
  EXPECT_TRUE(none.IsEmpty());
  EXPECT_EQ(none.GetType(), kColorLab);
}

// The red of sRGB under D65, as colour calculators print it.
TEST(CIETrafo, OwnWhite) {
  BVCIETrafo trafo;
  trafo.SetWhite(Color(kColorXYZ, 95.047, 100, 108.883));
  const BVVector red = Color(kColorXYZ, 41.24564, 21.26729, 1.93339);
  for (const BVVector& expected :
       {Color(kColorLab, 53.2408, 80.0925, 67.2032), Color(kColorLuv, 53.2408, 175.0151, 37.7564),
        Color(kColorLChuv, 53.2408, 179.0415, 12.1740)}) {
    EXPECT_LT(MaxDistance(trafo.Convert(expected.GetType(), red), expected), 2e-3)
        << BVColors::GetTypeName(expected.GetType()).CStr();
  }
}

TEST(CIETrafo, BlackIsNoWhite) {
  BVCIETrafo trafo;
  const BVVector gray = Color(kColorXYZ, 40, 50, 60), lab = trafo.Convert(kColorLab, gray);
  // Infinity is tried as well, because a check for Y above zero alone would let it through.
  for (const double y : {0.0, -1.0, std::numeric_limits<double>::infinity()}) {
    EXPECT_ERROR(BVError::ArgErr, trafo.SetWhite(Color(kColorXYZ, 90, y, 90)));
  }
  EXPECT_EQ(trafo.Convert(kColorLab, gray), lab);
}

TEST(CIETrafo, DIN99) {
  const BVVector din = Lab2DIN99(Color(kColorLab, 41.52787529, 52.63858304, 26.92317922));
  EXPECT_LT(MaxDistance(din, Color(kColorLab, 53.22821988, 28.41634656, 3.89839552)), 1e-3);
  EXPECT_LT(MaxDistance(XYZ2DIN99d(BVColors::GetD50White(), BVColors::GetD50White()),
                        Color(kColorLab, 100)),
            1e-9);
  EXPECT_NEAR(Y2LStar(LStar2Y(37)), 37, 1e-12);
  // ((50 + 16) / 116) cubed is 0.184187, on a scale where white has Y 100.
  EXPECT_NEAR(LStar2Y(50), 18.4187, 1e-4);
}

TEST(CIETrafo, ScreensDarkenAsLightSpreads) {
  const BVVector black = MakeConstantSpectrum(kColorReflectance, 0);
  const BVVector white = MakeConstantSpectrum(kColorReflectance, 1);
  EXPECT_NEAR(MixReflectances(black, white, 0.5, 1)[7], 0.5, 1e-12);
  // With exponent 2 the mean is taken of square roots: (0.5 * 0 + 0.5 * 1) squared is 0.25, where
  // the plain mean gives 0.5.
  EXPECT_NEAR(MixReflectances(black, white, 0.5, 2)[7], 0.25, 1e-12);
  // At both ends the result must equal the pure colour exactly, without traces of the powers.
  EXPECT_TRUE(MixReflectances(black, white, 0, 2) == white);
  EXPECT_TRUE(MixReflectances(black, white, 1, 2) == black);
  EXPECT_EQ(MixReflectances(BVColors::GetLabWhite(), black, 0.3, 2).GetType(), kColorReflectance);
}

}  // namespace
