#include "color/space/RGBXYZCurveTrafo.h"

#include <cmath>

#include "base/core/Error_test.h"
#include "color/space/Colors.h"

namespace {

BVVector XYZ(double x, double y, double z) {
  return BVVector(3, kColorXYZ, x, y, z);
}
BVVector RGB(double r, double g, double b) {
  return BVVector(3, kColorRGB, r, g, b);
}

// What transicc of Little CMS 2.14 makes of profiles of these spaces. Profiles
// round their gamma, and their primaries differ in the last digit.
TEST(StandardRGBTrafo, AgreesWithProfiles) {
  using Space = BVStandardRGBTrafo;
  const struct {
    i32 space;
    BVVector rgb, xyz;
  } cases[] = {
      {Space::kECIRGB18, RGB(200, 100, 50), XYZ(46.0170, 32.2612, 5.2900)},
      {Space::kECIRGB18, RGB(3, 200, 250), XYZ(24.6343, 46.3850, 77.4364)},
      {Space::kECIRGB, RGB(200, 100, 50), XYZ(37.3924, 23.9954, 2.9213)},
      {Space::kECIRGB, RGB(10, 10, 10), XYZ(0.4186, 0.4341, 0.3581)},
      {Space::kBetaRGB, RGB(200, 100, 50), XYZ(41.8902, 26.3283, 2.6956)},
      {Space::kAdobeRGB, RGB(200, 100, 50), XYZ(38.7704, 26.3944, 3.9871)},
      {Space::kAdobeRGB, RGB(3, 200, 250), XYZ(26.3172, 42.7237, 74.8512)},
      {Space::kSRGB, RGB(200, 100, 50), XYZ(30.5410, 22.1757, 4.3187)},
      {Space::kSRGB, RGB(10, 10, 10), XYZ(0.2926, 0.3035, 0.2504)},
      {Space::kSRGB, RGB(128, 128, 128), XYZ(20.8137, 21.5868, 17.8065)},
  };
  for (const auto& c : cases) {
    BVStandardRGBTrafo trafo(0, 0, c.space);
    EXPECT_LT(MaxDistance(trafo.Apply(c.rgb), c.xyz), 0.02) << c.space;
  }
}

TEST(StandardRGBTrafo, AllSpacesGoThereAndBack) {
  for (i32 space = 0; space <= 5; ++space) {
    BVStandardRGBTrafo trafo(0, 0, space);
    EXPECT_LT(MaxDistance(trafo.Apply(RGB(255, 255, 255)), BVColors::GetD50White()), 1e-12);
    EXPECT_EQ(trafo.Apply(RGB(0, 0, 0)), BVColors::GetXYZBlack());
    // The two halves of the sRGB curve are inverse only as far as their constants have digits.
    for (const BVVector& color : {RGB(1, 2, 3), RGB(200, 100, 50), RGB(0, 255, 130)}) {
      EXPECT_LT(MaxDistance(trafo.Apply(trafo.Apply(color)), color), 1e-3) << space;
    }
  }
  EXPECT_ERROR(BVError::ArgErr, BVStandardRGBTrafo(0, 0, 6));
  EXPECT_ERROR(BVError::ArgErr, BVStandardRGBTrafo(0, 0, -1));
}

// A device with another gamma on each channel is found again from measurements of its grays.
TEST(RGBXYZCurveTrafo, LearnsItsCurves) {
  BVRGBXYZCurveTrafo device;
  const double gammas[] = {1.7, 2.2, 2.6};
  BVColorLinearization curves(kColorRGB);
  for (i32 i = 0; i < 3; ++i) curves.GetCurve(i).SetGamma(gammas[i]);
  device.SetCurves(curves);
  BVMatrix rgb(3, 18, kColorRGB);
  for (i32 i = 0; i < 18; ++i) rgb.SetColumn(i, RGB(15 * i, 15 * i, 15 * i));
  const BVMatrix lab = device.ConvertMatrix(kColorLab, rgb);
  const BVVector color = RGB(40, 200, 130), expected = device.Apply(color);

  BVRGBXYZCurveTrafo fitted, powered;
  fitted.FitCurves(rgb, lab);
  EXPECT_LT(MaxDistance(fitted.Apply(color), expected), 0.01);
  powered.SetGammaFromGray(device.Apply(RGB(127.5, 127.5, 127.5)));
  EXPECT_LT(MaxDistance(powered.Apply(color), expected), 1e-11);
  powered.SetMidGamma(std::pow(0.5, 1.8));
  EXPECT_NEAR(powered.GetCurves().GetCurve(2).GetValues().Get(0), 1.8, 1e-12);
}

}  // namespace
