/*
 * Measures simulated displays and checks that models, profiles and calibration curves made from
 * the readings behave like them. Display plays the hardware and Readings its measurement over an
 * RGB grid; the model tests fit a BVMonitorTrafo to these and compare colours in Lab. The
 * calibrator tests take a model from MakeModel and hold its curves against the aim; where grays
 * are shown, the display itself is the judge, not the model. Everything is computed, so no screen
 * or instrument is needed.
 */
#include "device/monitor/MonitorTrafo.h"

#include <algorithm>
#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/ToneValue.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"
#include "color/space/RGBXYZCurveTrafo.h"
#include "device/monitor/MonitorCalibrator.h"
#include "device/profile/ICCProfileMntr.h"

namespace {

// A display whose white is too blue, with a tone curve for each channel. Some light of each channel
// goes astray where `isReal`.
class Display : public BVRGBXYZCurveTrafo {
 public:
  // Red, green and blue get the exponents 2.0, 2.2 and 2.4, so a gray with equal channels shifts
  // in tint with its level and needs a curve for each channel.
  explicit Display(bool isReal = false) : isReal_(isReal) {
    BVColorLinearization curves(kColorRGB);
    for (i32 i = 0; i < 3; ++i) curves.GetCurve(i).SetGamma(2.0 + 0.2 * i);
    SetCurves(curves);
    SetWhitePoint(BVVector(3, kColorXYZ, 92, 100, 125));
    SetBlackPoint(BVVector(3, kColorXYZ, 0.2, 0.2, 0.3));
  }
  BVVector RGB2XYZ(const BVVector& rgb) override {
    BVVector astray = rgb;
    for (i32 i = 0; i < 3 && isReal_; ++i) {
      // A channel is lowered depending on the next one, blue on red, which a matrix behind single
      // curves cannot copy. At 128 for both it loses 0.0004 * 128 * 128 * (1 - 128 / 255), about
      // 3.3. At 0 and 255 it loses nothing, so primaries, white and black stay exact for
      // SetFromMeasurements.
      astray[i] -= 0.0004 * rgb.Get(i) * rgb.Get((i + 1) % 3) * (1 - rgb.Get(i) / 255);
    }
    return BVRGBXYZCurveTrafo::RGB2XYZ(astray);
  }

 private:
  bool isReal_;
};

struct Readings {
  explicit Readings(BVRGBXYZCurveTrafo& display, i32 steps = 6)
      : rgb(MakeGridPatches(kColorRGB, steps)), xyz(3, rgb.GetCols(), kColorXYZ) {
    for (i32 i = 0; i < rgb.GetCols(); ++i) xyz.SetColumn(i, display.RGB2XYZ(rgb.GetColumn(i)));
  }
  // xyz is sized by rgb.GetCols() in the constructor, so rgb must stay declared first.
  BVMatrix rgb, xyz;
};

double GetMeanDeltaE(BVMonitorTrafo& model, const Readings& readings) {
  double sum = 0;
  for (i32 i = 0; i < readings.rgb.GetCols(); ++i) {
    sum += Distance(ConvertColor(kColorLab, model.RGB2XYZ(readings.rgb.GetColumn(i))),
                    ConvertColor(kColorLab, readings.xyz.GetColumn(i)));
  }
  return sum / readings.rgb.GetCols();
}

TEST(MonitorTrafo, EachStepFitsBetter) {
  Display display(true);
  // The model is fitted to 6 * 6 * 6 = 216 colours but judged on 512, so errors between the fitted
  // points count too.
  const Readings readings(display), finer(display, 8);
  BVMonitorTrafo model;
  EXPECT_LT(Distance(model.RGB2XYZ(BVColors::GetRGBWhite()), BVColors::GetD50White()), 1e-9);
  const double before = GetMeanDeltaE(model, finer);
  model.SetFromMeasurements(readings.rgb, readings.xyz);
  EXPECT_LT(Distance(model.RGB2XYZ(BVColors::GetRGBBlack()), display.GetBlackPoint()), 1e-6);
  const double withPrimaries = GetMeanDeltaE(model, finer);
  model.FitCurves(readings.rgb, readings.xyz);
  const double withCurves = GetMeanDeltaE(model, finer);
  model.CalcLutCorrection(readings.rgb, readings.xyz);
  const double withTable = GetMeanDeltaE(model, finer);
  EXPECT_LT(withPrimaries, before);
  EXPECT_LT(withCurves, withPrimaries);
  EXPECT_LT(withTable, 0.6 * withCurves);
  EXPECT_LT(withTable, 1);

  const BVPtr<BVTrafo> copy = model.CloneForThread();
  for (const double level : {60.0, 128.0, 220.0}) {
    const BVVector rgb(3, kColorRGB, level, 255 - level, 100);
    EXPECT_LT(Distance(model.XYZ2RGB(model.RGB2XYZ(rgb)), rgb), 1) << level;
    EXPECT_EQ(copy->Apply(rgb), model.Apply(rgb));
  }
  // 29 columns are one short of the 30 needed. The table of the earlier call must go, not stay;
  // the columns of xyz beyond the 29th are not read.
  model.CalcLutCorrection(readings.rgb.SubMatrix(0, 0, 3, 29), readings.xyz);
  EXPECT_EQ(model.GetInverseLut(), nullptr);
  model.Reset();
  EXPECT_EQ(GetMeanDeltaE(model, finer), before);
}

// The tables of a profile do what the model does, for a white of D50.
TEST(MonitorTrafo, TablesOfAProfile) {
  Display display(true);
  const Readings readings(display);
  BVMonitorTrafo model;
  model.SetFromMeasurements(readings.rgb, readings.xyz);
  model.FitCurves(readings.rgb, readings.xyz);
  model.CalcLutCorrection(readings.rgb, readings.xyz);
  const u32 method = BVWhiteXYZTrafo::kBradford;
  // Profile colours refer to D50, so the readings are moved there from the display's white, with
  // the same method the tags are written with.
  BVWhiteXYZTrafo adapt(display.GetWhitePoint(), BVColors::GetD50White(), method);
  for (const u32 version : {0x02400000u, 0x04200000u}) {
    BVICCProfileMntr profile;
    profile.GetHeader().version = version;
    SetMonitorMatrixTags(profile, model, method, true);
    SetTRCTags(profile, model.GetCurves());
    SetMonitorLutTags(profile, model, 17, method);
    const BVPtr<BVTrafo> toPCS = profile.GetForwardTrafo(kIntentRelative);
    const BVPtr<BVTrafo> toDevice = profile.GetInverseTrafo(kIntentRelative);
    const BVPtr<BVTrafo> perceptual = profile.GetForwardTrafo(kIntentPerceptual);
    const BVPtr<BVTrafo> back = profile.GetInverseTrafo(kIntentPerceptual);
    // Every seventh of the 216 columns gives 31 colours; as 7 and 6 share no factor, the levels of
    // all channels vary.
    for (i32 i = 0; i < readings.rgb.GetCols(); i += 7) {
      const BVVector rgb = readings.rgb.GetColumn(i);
      const BVVector xyz = adapt.Apply(readings.xyz.GetColumn(i));
      EXPECT_LT(Distance(ConvertColor(kColorLab, toPCS->Apply(rgb)), ConvertColor(kColorLab, xyz)),
                2)
          << rgb.ToText().CStr();
      EXPECT_LT(Distance(ConvertColor(kColorRGB, toDevice->Apply(xyz)), rgb), 8)
          << rgb.ToText().CStr();
      EXPECT_LT(Distance(back->Apply(perceptual->Apply(rgb)), rgb), 8) << rgb.ToText().CStr();
    }
    EXPECT_LT(Distance(perceptual->Apply(BVColors::GetRGBBlack()), BVColors::GetXYZBlack()), 0.05);
  }
}

TEST(MonitorTrafo, CurvesNeedGrays) {
  BVMonitorTrafo model;
  BVMatrix rgb(3, 1, kColorRGB), xyz(3, 1, kColorXYZ);
  rgb.At(0, 0) = 255;
  EXPECT_ERROR(BVError::DimMismatch, model.FitCurves(rgb, xyz));
}

TEST(MonitorTrafo, PrimariesForAllColors) {
  Display display;
  const Readings readings(display, 3);
  BVMonitorTrafo model;
  model.SetFromMeasurements(readings.rgb, readings.xyz);
  // The display's curves stand in front and the model's own stay the identity, so a matrix can
  // meet the readings and the error left comes from the primaries.
  model.SetPreLinearization(display.GetCurves());
  BVRGBXYZMatrixTrafo& matrix = model.GetMatrixTrafo();
  BVVector red, green, blue;
  matrix.GetPrimaries(red, green, blue);
  // Red gets 4 too much Y. The white is set again after it, because the search keeps the white it
  // finds and is meant to mend the primaries alone.
  matrix.SetPrimaries(red + BVVector(3, kColorXYZ, 0, 4, 0), green, blue);  // badly measured
  matrix.SetWhitePoint(display.GetWhitePoint());
  const double before = GetMeanDeltaE(model, readings);
  model.OptimizePrimaries(readings.rgb, readings.xyz, false);
  EXPECT_LT(GetMeanDeltaE(model, readings), 0.2 * before);
  model.OptimizePrimaries(readings.rgb, readings.xyz, true);
  EXPECT_LT(model.RGB2XYZ(BVColors::GetRGBBlack()).Length(), 1e-9);
}

TEST(MonitorCalibrator, WhiteAndBlackOfTheAim) {
  using Calibrator = MonitorCalibrator;
  MonitorCalibrationTarget target;
  const BVVector measured(3, kColorXYZ, 92, 100, 125);
  target.SetRelativeLuminance(0.8);
  target.whiteMode = MonitorCalibrationTarget::kNativeWhite;
  EXPECT_EQ(Calibrator::CalcTargetWhite(measured, target), measured * 0.8);
  target.whiteMode = 6500;
  target.SetAbsoluteLuminance(120);
  EXPECT_NEAR(target.GetTargetWhite()[1], 120, 1e-9);
  target.SetRelativeLuminance(0.05);
  // 0.05 lies below the lowest factor and is raised to 0.1; likewise 5 cd/m2 becomes 10, and
  // setting that returns the factor to 0.
  EXPECT_EQ(target.relativeLuminance, 0.1);
  target.SetAbsoluteLuminance(5);
  EXPECT_EQ(target.absoluteLuminance, 10);
  EXPECT_EQ(target.relativeLuminance, 0);

  const BVVector black(3, kColorXYZ, 0.2, 0.2, 0.3);
  target.SetTargetBlack(BVVector(3, kColorXYZ, 1, 1, 1));
  EXPECT_EQ(Calibrator::CalcTargetBlack(black, target), target.targetBlack);
  target.SetTargetBlack(BVVector(3, kColorXYZ, 0.1, 0.1, 0.1));
  const BVVector reachable = Calibrator::CalcTargetBlack(black, target);
  // A black darker than the display's cannot be had. The wanted neutral tint is kept, at the mean
  // of the measured 0.2, 0.2 and 0.3, about 0.233.
  EXPECT_NEAR(reachable[0], 0.7 / 3, 1e-9);
  EXPECT_NEAR(reachable[0], reachable[2], 1e-9);
  target.targetBlack[1] = -1;
  EXPECT_EQ(Calibrator::CalcTargetBlack(black, target), black);
}

BVMonitorTrafo MakeModel(Display& display) {
  // 11 steps give 11 grays, so FitToneCurve lays a smooth table through them; the 6 of the default
  // grid would only get a gamma.
  const Readings readings(display, 11);
  BVMonitorTrafo model;
  model.SetFromMeasurements(readings.rgb, readings.xyz);
  model.FitCurves(readings.rgb, readings.xyz);
  return model;
}

// The display behind its calibration shows grays as the aim has them.
TEST(MonitorCalibrator, GraysMeetTheAim) {
  Display display;
  BVMonitorTrafo model = MakeModel(display);
  for (const double gamma : {1.8, 2.2, -1.0, -8.0, -10.0, -12.0, -14.0, -16.0, -22.0}) {
    MonitorCalibrationTarget target;
    target.whiteMode = 5500;
    target.gamma = gamma;
    const BVColorLinearization curves = MonitorCalibrator::CalcCalibrationCurves(model, target, 21);
    BVRGBXYZCurveTrafo aim;
    MonitorCalibrator::SetupAimTrafo(aim, model, target);
    const BVVector white = aim.GetWhitePoint();
    BVCIETrafo toLab;
    toLab.SetWhite(white);
    for (i32 i = 51; i < 256; i += 51) {
      const BVVector gray(3, kColorRGB, i, i, i);
      // The calibration curves go in front of the display, while the aim takes the gray as it is;
      // Lab is relative to the aim's white.
      const BVVector shown = toLab.Convert(kColorLab, display.RGB2XYZ(curves.ApplyCurves(gray)));
      const BVVector wanted = toLab.Convert(kColorLab, aim.RGB2XYZ(gray));
      EXPECT_LT(Distance(shown, wanted), 1.5) << gamma << " " << i;
    }
    // The brightest white of that tint: a channel is full.
    const BVVector linear = display.BVRGBXYZMatrixTrafo::XYZ2RGB(target.GetTargetWhite());
    // The largest linear channel tells how far a white of luminance 100 must be dimmed to fit: 300
    // would give 100 * 255 / 300 = 85.
    EXPECT_NEAR(white.Get(1), 100 * 255 / linear.GetMax(), 0.5);
  }
}

TEST(MonitorCalibrator, ProfilesKeepTheCalibration) {
  Display display;
  BVMonitorTrafo model = MakeModel(display);
  BVColorLinearization curves = MonitorCalibrator::CalcCalibrationCurves(model, {}, 11);
  BVGamma gamma;
  gamma.SetFromTrafo(&curves);
  BVICCProfileMntr profile;
  SetVcgtTag(profile, gamma);
  BVGamma read;
  read.SetFromVcgt(profile.FindTag(FourCC("vcgt"))->GetData());
  const BVPtr<BVColorLinearization> again = NewLinearizationFromGamma(&read);
  const BVVector gray(3, kColorRGB, 100, 100, 100);
  EXPECT_LT(Distance(again->ApplyCurves(gray), curves.ApplyCurves(gray)), 0.01);
  EXPECT_FALSE(NewLinearizationFromGamma(nullptr));
}

TEST(MonitorCalibrator, CurvesOfAims) {
  Display display;
  BVMonitorTrafo model = MakeModel(display);
  MonitorCalibrationTarget target;
  const auto getCurve = [&](double gamma) {
    target.gamma = gamma;
    BVRGBXYZCurveTrafo aim;
    MonitorCalibrator::SetupAimTrafo(aim, model, target);
    return aim.GetCurves().GetCurve(0);
  };
  EXPECT_EQ(getCurve(2.2).GetValues()[0], 2.2);
  EXPECT_NEAR(getCurve(-1).GetValues()[0], 2.2, 0.11);  // as the display, in tenths
  EXPECT_NEAR(getCurve(-14).Apply(0.0810), 0.018, 2e-4);
  EXPECT_NEAR(getCurve(-14).Apply(0.5), 0.2597, 1e-3);
  const BVCurveLinearization steps = getCurve(-12);
  const BVVector white = MonitorCalibrator::CalcReachableWhite(model, target);
  const double black = MonitorCalibrator::CalcTargetBlack(display.GetBlackPoint(), target)[1];
  // The middle is taken between JND numbers, not luminances. Its luminance is then scaled to the
  // range of the curve: 12 between a black of 0.2 and a white of 80 would be 11.8 / 79.8, about
  // 0.148.
  const double middle = (LuminanceToJND(black) + LuminanceToJND(white.Get(1))) / 2;
  EXPECT_NEAR(steps.Apply(0.5), (JNDToLuminance(middle) - black) / (white.Get(1) - black), 1e-3);

  // Any place in the text will do.
  target.usesPrimaries = true;
  target.primaries = "a name RGBWxy 0.64 0.33 0.30 0.60 0.15 0.06 0.3127 0.3290";
  BVRGBXYZCurveTrafo aim;
  target.whiteMode = 6504;
  MonitorCalibrator::SetupAimTrafo(aim, model, target);
  BVVector red, green, blue;
  aim.GetPrimaries(red, green, blue);
  // The primaries contain the black of the aim, which would pull the chromaticity towards it, so
  // it is subtracted first.
  const BVVector chromaticity = ConvertColor(kColorYxy, red - aim.GetBlackPoint());
  EXPECT_NEAR(chromaticity[1], 0.64, 0.005);
  EXPECT_NEAR(chromaticity[2], 0.33, 0.005);
}

}  // namespace
