/*
 * Checks the curve calculators on a printing chart with known tone values and on a made-up device
 * whose answers can be worked out by hand. The chart serves for tone values, for ramps with too
 * few patches and for ink limits. The power device returns device values as its measurements, so
 * with kDeltaRaw the expected curves are plain powers. Each test sets up a calculator, chooses a
 * delta method where it needs one, calls Calc and reads the curves at a few tones.
 */
#include "color/curve/CalcColorLinearization.h"

#include <cmath>
#include <gtest/gtest.h>
#include <iterator>

#include "color/curve/LinearizationTools.h"
#include "color/space/Colors.h"

namespace {

struct Chart {
  BVMatrix device, measured;
};

// Single inks and the three together, from the published characterisation data of FOGRA39L (coated
// paper, tone value increase of the curves A and B of ISO 12647-2).
Chart GetPress() {
  // Each row holds the four inks in percent, then the measured X, Y and Z.
  static constexpr double kPatches[][7] = {
      {0, 0, 0, 0, 84.48, 87.62, 74.57},   {20, 0, 0, 0, 66.20, 71.39, 71.35},
      {40, 0, 0, 0, 49.39, 56.18, 67.19},  {70, 0, 0, 0, 28.34, 36.45, 60.10},
      {100, 0, 0, 0, 15.02, 22.93, 52.85}, {0, 20, 0, 0, 71.44, 68.34, 61.53},
      {0, 40, 0, 0, 58.85, 50.57, 47.38},  {0, 70, 0, 0, 42.93, 29.06, 27.82},
      {0, 100, 0, 0, 33.03, 16.79, 15.01}, {0, 0, 20, 0, 80.53, 84.39, 55.96},
      {0, 0, 40, 0, 76.49, 81.13, 38.69},  {0, 0, 70, 0, 72.03, 77.05, 18.17},
      {0, 0, 100, 0, 69.17, 74.16, 7.04},  {0, 0, 0, 20, 59.56, 61.77, 52.49},
      {0, 0, 0, 40, 38.31, 39.73, 33.69},  {0, 0, 0, 70, 14.39, 14.92, 12.57},
      {0, 0, 0, 100, 2.02, 2.10, 1.73},
  };
  const i32 count = static_cast<i32>(std::size(kPatches));
  Chart chart{BVMatrix(4, count, kColorCMYK), BVMatrix(3, count, kColorXYZ)};
  for (i32 i = 0; i < count; ++i) {
    // Charts come in any order.
    const double* patch = kPatches[i * 7 % count];
    for (i32 c = 0; c < 4; ++c) chart.device.At(c, i) = patch[c];
    for (i32 c = 0; c < 3; ++c) chart.measured.At(c, i) = patch[4 + c];
  }
  return chart;
}

// A device of any type whose channels follow a power; the ramps of NewLinearizationRamps.
class PowerTrafo : public BVTrafo {
 public:
  PowerTrafo(u32 type, double gamma) : type_(type), gamma_(gamma) {}
  u32 GetSrcType() const override { return type_; }
  BVVector Apply(const BVVector& in) override {
    BVVector out = in;
    for (i32 i = 0; i < in.GetDim(); ++i) {
      const double max = BVColors::GetChannelMax(type_, i);
      // Works on the share of the channel's maximum, so one gamma suits each type: with gamma 2,
      // 50 of 100 becomes 25.
      out[i] = max * std::pow(in[i] / max, gamma_);
    }
    return out;
  }

 private:
  u32 type_;
  double gamma_;
};

TEST(CalcColorLinearization, ToneValuesOfAPress) {
  const Chart press = GetPress();
  BVColorLinearization tones, inverse;
  BVCalcLinearizationCurves forward(press.device, press.measured, 0);
  forward.SetDeltaMethod(kDeltaDensity);
  // A negative method must leave kDeltaDensity in force; otherwise the gains below would not come
  // out.
  forward.SetDeltaMethod(-1);
  forward.Calc(&tones);
  BVCalcColorLinearization back(press.device, press.measured, 0);
  back.SetDeltaMethod(kDeltaDensity);
  back.Calc(&inverse);
  // How much darker than 40 % a tint of 40 % prints, in percent, for each ink: cyan prints as 54.
  const double kGain[] = {14.0, 12.3, 13.1, 16.0};
  for (i32 c = 0; c < 4; ++c) {
    EXPECT_NEAR(100 * tones.GetCurve(c).Apply(0.4) - 40, kGain[c], 0.06) << c;
    for (const double tone : {0.0, 0.1, 0.54, 0.9, 1.0}) {
      // One curve undoes the other. The tolerance allows for two curves that are fitted separately
      // through only five patches.
      EXPECT_NEAR(tones.GetCurve(c).Apply(inverse.GetCurve(c).Apply(tone)), tone, 0.003) << c;
    }
  }
  EXPECT_EQ(inverse.GetColorType(), kColorCMYK);
}

TEST(CalcColorLinearization, StraightensEveryKindOfDevice) {
  // By their own values, so that the curve is the inverse of the power.
  for (const u32 type : {kColorRGB, kColorCMYK, kColorCMY, kColorGray, FourCC("6CLR")}) {
    // All channels of this device follow the same power, so the gray ramp must give the same
    // curves as the single ones.
    for (const u32 flags : {0u, u32{BVCalcColorLinearization::kGrayRamp}}) {
      PowerTrafo device(type, 2);
      BVColorLinearization curves;
      BVCalcColorLinearization calculator(&device, flags);
      // The ramps are already measured by the constructor, but they are compared only in Calc, so
      // the method still counts.
      calculator.SetDeltaMethod(kDeltaRaw);
      calculator.Calc(&curves);
      ASSERT_EQ(curves.GetChannelCount(), BVColors::GetChannelCount(type));
      for (i32 c = 0; c < curves.GetChannelCount(); ++c) {
        for (const double tone : {0.0, 0.25, 0.64, 1.0}) {
          EXPECT_NEAR(curves.GetCurve(c).Apply(tone), std::sqrt(tone), 0.01) << type << " " << c;
        }
      }
    }
  }
}

TEST(CalcColorLinearization, WithoutARampThereIsNoCurve) {
  Chart press = GetPress();
  BVColorLinearization curves;
  // Paper and solid alone; a second measurement of the solid is no third point.
  BVMatrix device(4, 0, kColorCMYK), measured(3, 0, kColorXYZ);
  for (i32 i = 0; i < press.device.GetCols(); ++i) {
    const double cyan = press.device.Get(0, i);
    // Drops the tints of cyan but keeps paper, which the ramps of the other inks need as their
    // start.
    if (cyan > 0 && cyan < 100) continue;
    device.InsertColumn(-1, press.device.GetColumn(i));
    measured.InsertColumn(-1, press.measured.GetColumn(i));
  }
  BVCalcColorLinearization calculator(device, measured, 0);
  calculator.Calc(&curves);
  EXPECT_TRUE(curves.GetCurve(0).IsIdentity());
  EXPECT_FALSE(curves.GetCurve(1).IsIdentity());
  // Now cyan has three patches and passes the count in Calc. The second solid lies at the same
  // place as the first, though, so only two points remain, and these are too few for a curve.
  device.InsertColumn(-1, BVVector(4, kColorCMYK, 100.0));
  measured.InsertColumn(-1, BVVector(3, kColorXYZ, 15.0, 23.0, 53.0));
  calculator.SetData(device, measured);
  calculator.Calc(&curves);
  EXPECT_TRUE(curves.GetCurve(0).IsIdentity());

  // Ink that nobody sees.
  press.measured.Fill(50);
  for (const i32 method : {i32{kDeltaISO20654}, i32{kDeltaE2000}, i32{kDeltaDensity}}) {
    calculator.SetDeltaMethod(method);
    calculator.SetData(press.device, press.measured);
    calculator.Calc(&curves);
    EXPECT_TRUE(curves.IsIdentity()) << method;
  }
  // Only has to return without touching the null pointer.
  calculator.Calc(nullptr);
}

TEST(CalcColorLinearization, EndsAtInkLimits) {
  const Chart press = GetPress();
  BVColorLinearization full, limited;
  BVCalcColorLinearization(press.device, press.measured, 0).Calc(&full);
  // Yellow has a limit of zero and black lies behind the end of the vector: two ways of having
  // none.
  const BVVector limits(3, kColorCMYK, 80.0, 100.0, 0.0);  // none for yellow and black
  BVCalcInkLimitColorLinearization(press.device, press.measured, limits, 0).Calc(&limited);
  EXPECT_NEAR(limited.GetCurve(0).Apply(1), 0.8, 1e-4);
  // The limited curve is the full one with its input squeezed: its middle is the full curve at
  // half the tone that reaches 0.8.
  EXPECT_NEAR(limited.GetCurve(0).Apply(0.5),
              full.GetCurve(0).Apply(0.5 * full.GetCurve(0).ApplyInverse(0.8)), 1e-4);
  // A limit of 100 cuts nothing, so the table must be identical and not merely close.
  EXPECT_EQ(limited.GetCurve(1).GetValues(), full.GetCurve(1).GetValues());
  EXPECT_NEAR(limited.GetCurve(3).Apply(1), std::min(1.0, full.GetCurve(3).Apply(0.95) + 0.1),
              1e-4);
  // Also where the measurements give no curve.
  BVMatrix blank = press.measured;
  blank.Fill(50);
  BVCalcInkLimitColorLinearization(press.device, blank, limits, 0).Calc(&limited);
  // The base class sets the identity here, which reaches 0.8 at tone 0.8; the limit then cuts it
  // there.
  EXPECT_NEAR(limited.GetCurve(0).Apply(1), 0.8, 1e-9);
}

TEST(CalcColorLinearization, FollowsAReference) {
  // RGB is included because its ramps end at paper, so its differences are summed in the other
  // direction.
  for (const u32 type : {kColorCMYK, kColorRGB}) {
    PowerTrafo own(type, 2), reference(type, 1.5);
    const BVMatrix ramps = NewLinearizationRamps(type);
    BVColorLinearization curves;
    BVCalcRefColorLinearization calculator(ramps, own.ApplyMatrix(ramps), ramps,
                                           reference.ApplyMatrix(ramps), 0);
    calculator.SetDeltaMethod(kDeltaRaw);
    calculator.Calc(&curves);
    for (i32 c = 0; c < curves.GetChannelCount(); ++c) {
      for (const double tone : {0.0, 0.2, 0.5, 0.9, 1.0}) {
        // The own device squares its value and the reference raises it to 1.5, so both look alike
        // at tone ^ (1.5 / 2). For 0.5 the reference shows 0.354, and the own device needs 0.595
        // for that.
        EXPECT_NEAR(curves.GetCurve(c).Apply(tone), std::pow(tone, 0.75), 0.01) << type << " " << c;
      }
    }
  }
}

}  // namespace
