/*
 * Checks single curves, sets of curves and their two stored forms against numbers worked out by
 * hand or by formula. The first tests cover one curve: its kinds, its points, chains and grid
 * sizes. The others take whole sets through colours, text and files in a test folder, and compare
 * what comes back within the precision of the form. Error cases stand beside the good ones.
 */
#include "color/curve/VectorLinearization.h"

#include <cmath>
#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "base/io/FileSpec.h"
#include "base/platform/Platform_test.h"
#include "color/space/Colors.h"

namespace {

// Positive numbers are exponents. The cases below show that 0, -3, -4 and -5 choose fixed
// functions instead.
BVCurveLinearization Gamma(double gamma) {
  BVCurveLinearization curve;
  curve.SetGamma(gamma);
  return curve;
}

TEST(CurveLinearization, EachKindAndItsInverse) {
  BVCurveLinearization table;
  // Four values lie at 0, 1/3, 2/3 and 1, so 0.5 is halfway between 0.2 and 0.9, which gives 0.55.
  table.SetValues(BVVector::Of(0, 0.2, 0.9, 1));
  const struct {
    const char* what;
    BVCurveLinearization curve;
    // The fixed functions come in pairs with x and y exchanged. Lightness 0.5 gives ((0.5 + 0.16)
    // / 1.16)^3 = 0.184, and decoding 0.5 gives ((0.5 + 0.055) / 1.055)^2.4 = 0.214. The negative
    // x shows that a gamma keeps the sign.
    double x, y;
  } kCases[] = {
      {"identity", BVCurveLinearization(), 0.3, 0.3},
      {"gamma", Gamma(2), -0.5, -0.25},
      {"gamma", Gamma(1.8), 0.5, std::pow(0.5, 1.8)},
      {"lightness", Gamma(0), 0.5, 0.18418651851244416},
      {"luminance", Gamma(-3), 0.18418651851244416, 0.5},
      {"decoding", Gamma(-4), 0.5, 0.21404114048223255},
      {"encoding", Gamma(-5), 0.21404114048223255, 0.5},
      {"table", table, 0.5, 0.55},
  };
  for (const auto& [what, curve, x, y] : kCases) {
    EXPECT_NEAR(curve.Apply(x), y, 1e-9) << what;
    EXPECT_NEAR(curve.ApplyInverse(y), x, 1e-9) << what;
    BVCurveLinearization inverse = curve;
    inverse.Invert();
    EXPECT_NEAR(inverse.Apply(y), x, 1e-4) << what;
  }
  EXPECT_ERROR(BVError::ArgErr, Gamma(-9).Apply(0.5));
  EXPECT_ERROR(BVError::ArgErr, Gamma(-9).Invert());
  EXPECT_ERROR(BVError::ArgErr, BVCurveLinearization().SetGammaFromMidValue(1));
}

TEST(CurveLinearization, FollowsItsPoints) {
  const BVVector x = BVVector::Of(0, 0.25, 0.5, 0.75, 1), y = BVVector::Of(0, 0.4, 0.65, 0.85, 1);
  BVCurveLinearization curve;
  for (i32 mode = 0; mode <= 5; ++mode) {
    // With 257 samples the points at 0.25, 0.5 and 0.75 fall exactly on samples 64, 128 and 192.
    curve.SetFromPoints(x, y, mode, 257);
    ASSERT_EQ(curve.GetValues().GetDim(), 257);
    // This mode only passes near its inner points, hence the wide tolerance.
    const double tolerance = mode == BVCurveLinearization::kBezierNear ? 0.05 : 1e-3;
    for (i32 i = 0; i < 5; ++i) EXPECT_NEAR(curve.Apply(x[i]), y[i], tolerance) << mode;
  }
  EXPECT_ERROR(BVError::ArgErr, curve.SetFromPoints(x, y, 6, 256));
  curve.SetFromPointsGamma(x, y, 257);
  EXPECT_NEAR(curve.Apply(0.5), 0.65, 1e-6);
  curve.SetFromPointsQuadratic(x, y, 257);
  EXPECT_NEAR(curve.Apply(0.25), 0.4, 1e-6);
  // Measured black, and nothing but black.
  curve.SetFromPointsGamma(x, BVVector::Of(0, 0, 0.65, 0.85, 1), 257);
  EXPECT_EQ(curve.Apply(0.25), 0);
  curve.SetFromPointsGamma(x, BVVector(5), 257);
  EXPECT_EQ(curve.Apply(0.5), 0);
}

TEST(CurveLinearization, ChainsOfCurves) {
  BVCurveLinearization curve;
  // A gamma behind an identity is still a plain gamma; the next one turns the chain into a table.
  curve.Concat(Gamma(2), 0);
  EXPECT_TRUE(curve.IsGamma());
  curve.Concat(Gamma(0.5), 0);
  EXPECT_EQ(curve.GetValues().GetDim(), 256);
  EXPECT_NEAR(curve.Apply(0.3), 0.3, 1e-3);
  curve = Gamma(2);
  // The curve is its own partner here, so Concat must cope with reading what it changes: 0.5
  // becomes 0.25 and then 0.0625.
  curve.Concat(curve, 1000);
  EXPECT_EQ(curve.GetValues().GetDim(), 1000);
  EXPECT_NEAR(curve.Apply(0.5), 0.0625, 1e-5);
}

TEST(CurveLinearization, GridSizes) {
  // Sizes are a power of two plus one, up to 65: 10 goes to 17 and 34 to 65. No points stay none.
  constexpr i32 kCases[][2] = {{0, 0}, {1, 2}, {3, 3}, {4, 5}, {10, 17}, {34, 65}, {1000, 65}};
  for (const auto& [count, size] : kCases) EXPECT_EQ(RoundUpGridPoints(count), size) << count;
}

TEST(ColorLinearization, WorksInTheRangeOfItsType) {
  BVColorLinearization curves(kColorCMYK);
  curves.SetGamma(2);
  const BVVector out = curves.Apply(BVVector(4, kColorCMYK, 50, 100, 0, 10));
  EXPECT_NEAR(out[0], 25, 1e-9);
  EXPECT_NEAR(out[3], 1, 1e-9);
  EXPECT_EQ(out.GetType(), kColorCMYK);
  EXPECT_EQ(curves.GetParam(BVTrafo::kChannelwise), 1u);
  // Three channels for four curves: the last curve finds no value.
  EXPECT_ERROR(BVError::IndexError, curves.Apply(BVVector(3, kColorRGB)));
}

TEST(VectorLinearization, TextWithCurvesOfEveryKind) {
  BVVectorLinearization curves(3), read;
  // The value of 10.5 goes beyond 0..1 and has more digits than its neighbours, which the equal
  // lengths of the pieces must allow for.
  curves.GetCurve(0).SetValues(BVVector::Of(0, 10.5, 1));
  curves.GetCurve(1).SetGamma(0);
  curves.GetCurve(2).SetGamma(1.5);
  read.FromText(curves.ToText());
  for (i32 i = 0; i < 3; ++i) {
    EXPECT_NEAR(read.GetCurve(i).Apply(0.4), curves.GetCurve(i).Apply(0.4), 1e-4) << i;
  }
  EXPECT_ERROR(BVError::ArgErr, read.FromText("x"));
  EXPECT_ERROR(BVError::ArgErr, BVVectorLinearization(10).ToText());
}

using CurveFiles = TestFolder;

TEST_F(CurveFiles, CurvesComeBack) {
  const BVFileSpec file((folder + "curves.acv").c_str());
  BVColorLinearization curves(kColorCMYK), read;
  curves.GetCurve(1).SetGamma(1.6);
  curves.SaveCurves(file);
  // Eight words: version 4, five curves for four channels, two points of the common curve, and 11
  // (octal 13) points for the first channel.
  EXPECT_EQ(Text("curves.acv").substr(0, 16),
            std::string("\0\4\0\5\0\2\0\0\0\0\0\xFF\0\xFF\0\13", 16));
  read.LoadCurves(file);
  EXPECT_EQ(read.GetColorType(), kColorCMYK);
  for (i32 i = 0; i <= 10; ++i) {
    // Points are kept in steps of 1 / 255, so about one step may be lost; the bent curve is
    // allowed half a step more.
    EXPECT_NEAR(read.GetCurve(0).Apply(i / 10.0), i / 10.0, 1.001 / 255) << i;
    EXPECT_NEAR(read.GetCurve(1).Apply(i / 10.0), std::pow(i / 10.0, 1.6), 1.5 / 255) << i;
  }
  EXPECT_ERROR(BVError::ArgErr, BVVectorLinearization(0).SaveCurves(file));
  EXPECT_ERROR(BVError::ArgErr, BVVectorLinearization(17).SaveCurves(file));
  const std::string good = Text("curves.acv");
  // In turn an odd length, a wrong version, 18 curves (octal 22) where 17 are the most, a last
  // word cut off, and an empty file.
  for (const std::string& bad : {std::string("\0\4\0", 3), std::string("\0\1", 2) + good.substr(2),
                                 std::string("\0\4\0\22", 4) + good.substr(4),
                                 good.substr(0, good.size() - 2), std::string()}) {
    EXPECT_ERROR(BVError::FormatErr, read.LoadCurves(BVFileSpec(Put("bad.acv", bad).c_str())));
  }
  // None of the failed loads has touched the four curves read before.
  EXPECT_EQ(read.GetChannelCount(), 4);
}

}  // namespace
