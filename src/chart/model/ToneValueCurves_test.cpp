/*
 * Tests the tone value curves on simulated prints whose growth is known from a formula, and the
 * gamma estimate on a display with known exponents. The measurements are computed from the device
 * values, so the expected numbers follow from the same formula and no chart file is needed.
 */
#include "chart/model/ToneValueCurves.h"

#include <cmath>

#include "base/core/Error_test.h"
#include "color/space/Colors.h"
#include "math/trafo/Trafo.h"

namespace {

// A print in which every tint looks like more ink, by Murray and Davies.
double GetSeenInk(double nominal) {
  // Paper and solid stay 0 and 1; the middle grows most, from 0.5 to 0.65.
  return nominal + 0.6 * nominal * (1 - nominal);
}

TEST(ToneValueCurves, FindWhatWasPrinted) {
  constexpr i32 kSteps = 6;
  BVMatrix device(4, 4 * kSteps, kColorCMYK), measured(4, 4 * kSteps, kColorCMYKDensity);
  for (i32 i = 0; i < 4 * kSteps; ++i) {
    const i32 channel = i / kSteps;
    // The yellow ramp has no paper of its own, and no patch with the full ink.
    const double tint = channel == 2 ? 0.9 * (i % kSteps) / 5.0 : (i % kSteps) / 5.0;
    device.At(channel, i) = 100 * tint;
    // The solid reflects 10^-1.5 of the light, which is density 1.5, and paper has density 0.
    const double reflectance = 1 - GetSeenInk(tint) * (1 - std::pow(10, -1.5));
    measured.At(channel, i) = -std::log10(reflectance);
  }
  BVToneValueCurves curves;
  curves.Calculate(device, measured);
  ASSERT_TRUE(curves.HasData());
  for (const i32 channel : {0, 1, 3}) {
    // Four patches are plain paper, but a ramp takes one of them: index 2 is the tint of 40 and
    // index 5 the solid.
    EXPECT_NEAR(curves.GetToneValueIncreases(channel)[2], 100 * (GetSeenInk(0.4) - 0.4), 1e-9);
    // No patch has 50, so the curve interpolates between 40 and 60, hence the wide tolerance.
    EXPECT_NEAR(curves.GetToneValueIncrease(channel, 50), 15, 0.3);
    EXPECT_NEAR(curves.GetDensities(channel)[5], 1.5, 1e-9);
  }
  EXPECT_EQ(curves.GetNominalValues(2).GetDim(), 0);
  EXPECT_EQ(curves.GetToneValue(2, 40), 40);
  EXPECT_ERROR(BVError::IndexError, curves.GetToneValue(4, 40));

  curves.Clear();
  curves.SetChannel(5, BVVector::Of(0, 50, 100), BVVector::Of(0, 18, 0));
  EXPECT_TRUE(curves.HasData());
  EXPECT_NEAR(curves.GetToneValue(5, 50), 68, 1e-9);
  // Empty input also drops the channel set by hand.
  curves.Calculate(BVMatrix(), BVMatrix());
  EXPECT_FALSE(curves.HasData());
}

TEST(ToneValueCurves, GrayOfRGBIsBlackInk) {
  BVMatrix device(3, 5, kColorRGB), measured(3, 5, kColorXYZ);
  for (i32 i = 0; i < 5; ++i) {
    const double light = i / 4.0;
    device.SetColumn(i, BVVector(3, kColorRGB, 255 * light, 255 * light, 255 * light));
    measured.SetColumn(i, BVColors::GetD50White() * light);
  }
  BVToneValueCurves curves;
  curves.Calculate(device, measured);
  EXPECT_EQ(curves.GetNominalValues(0).GetDim(), 0);
  ASSERT_EQ(curves.GetNominalValues(3).GetDim(), 5);
  // Half the light between white and a black of 0 is a tone value of 50, so there is no increase.
  EXPECT_NEAR(curves.GetToneValue(3, 50), 50, 1e-6);
}

class Display : public BVTrafo {
 public:
  BVVector Apply(const BVVector& in) override {
    BVVector result = BVColors::GetD50White();
    // X depends on red alone, Y on green and Z on blue, so each exponent can be found by itself.
    // As black is 0, every gray level gives the same one.
    for (i32 i = 0; i < 3; ++i) result[i] *= std::pow(in[i] / 255, 1.8 + 0.2 * i);
    return result;
  }
};

TEST(ToneValueCurves, GammaOfADisplay) {
  Display display;
  const BVVector gamma = EstimateGamma(&display);
  for (i32 i = 0; i < 3; ++i) EXPECT_NEAR(gamma[i], 1.8 + 0.2 * i, 1e-9);
  BVTrafo identity;  // RGB taken as it is: white is lighter than black in all channels
  EXPECT_EQ(EstimateGamma(&identity).GetDim(), 3);
}

}  // namespace
