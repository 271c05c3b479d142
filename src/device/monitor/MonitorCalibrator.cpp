/*
 * Turns a calibration target into one curve per channel for a display. The target gives a white
 * and a black, which are limited to what the display model can reach, and together with tone curve
 * and primaries they make up an aim transform. Grays sent through the aim and back through the
 * inverse of the display model tell which channel values the display needs, and smooth curves are
 * fitted to these. The last methods exchange curves with the display's ramp and share gamma_,
 * which also knows the display they work on.
 */
#include "device/monitor/MonitorCalibrator.h"

#include <algorithm>
#include <cmath>

#include "chart/model/ToneValueCurves.h"
#include "color/cie/RealColorTrafo.h"
#include "color/cie/Spectra.h"
#include "color/cie/ToneValue.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"
#include "color/space/RGBXYZCurveTrafo.h"
#include "math/fit/Minimize.h"
#include "math/linear/CompressionCurve.h"

namespace {

constexpr char kSource[] = "MonitorCalibration";
constexpr i32 kTableSize = 256;

// Scales all three components, so the tint stays: from Y 80 to 100 each grows by 1.25. A colour
// without luminance comes back as it is, which avoids a division by zero.
BVVector ScaleToLuminance(const BVVector& color, double luminance) {
  return color[1] > 0 ? color * (luminance / color[1]) : color;
}

// The projection of a colour onto the direction of another: its tint at this luminance.
BVVector Project(const BVVector& color, const BVVector& direction) {
  // The direction must not be zero. Example: (0.2, 0.3, 0.4) onto (1, 1, 1) is 0.9 / 3, thus (0.3,
  // 0.3, 0.3).
  return direction * (Dot(color, direction) / Dot(direction, direction));
}

}  // namespace

MonitorCalibrationTarget::MonitorCalibrationTarget()
    : customWhite(BVColors::GetD50White()), targetBlack(BVColors::GetXYZBlack()) {}

// Kept as XYZ, since later code reads component 1 as the luminance.
void MonitorCalibrationTarget::SetCustomWhite(const BVVector& color) {
  customWhite = ConvertColor(kColorXYZ, color);
}

void MonitorCalibrationTarget::SetTargetBlack(const BVVector& color) {
  targetBlack = ConvertColor(kColorXYZ, color);
}

// The two luminance settings exclude each other: a valid one sets the other to 0, which means
// unused. Zero, negative numbers and NaN change nothing, and 0.05 is raised to 0.1.
void MonitorCalibrationTarget::SetRelativeLuminance(double factor) {
  if (!(factor > 0)) return;
  relativeLuminance = std::clamp(factor, 0.1, 1.0);
  absoluteLuminance = 0;
}

void MonitorCalibrationTarget::SetAbsoluteLuminance(double luminance) {
  if (!(luminance > 0)) return;
  absoluteLuminance = std::max(luminance, 10.0);
  relativeLuminance = 0;
}

// A negative mode stands for the custom white, which keeps its own luminance. For the native white
// D50 only holds the place until a measured colour is known, and other modes are colour
// temperatures.
BVVector MonitorCalibrationTarget::GetTargetWhite() const {
  if (whiteMode < 0) return customWhite;
  if (whiteMode == kNativeWhite) return BVColors::GetD50White();
  const BVVector white = CalcWhiteFromTemperature(whiteMode, GetObserver2Table());
  return absoluteLuminance > 0 ? ScaleToLuminance(white, absoluteLuminance) : white;
}

// A measured CIE colour supplies the luminance, and for the native mode the tint as well; without
// one the white of the target stands. A relative factor goes before an absolute luminance: a
// measured Y of 200 with factor 0.8 gives 160.
BVVector MonitorCalibrator::CalcTargetWhite(const BVVector& measured,
                                            const MonitorCalibrationTarget& target) {
  BVVector white = target.GetTargetWhite();
  if (BVColors::IsCIEType(measured.GetType())) {
    const BVVector native = ConvertColor(kColorXYZ, measured);
    white = target.whiteMode == MonitorCalibrationTarget::kNativeWhite
                ? native
                : ScaleToLuminance(white, native[1]);
  }
  if (target.relativeLuminance > 0) return white * target.relativeLuminance;
  return target.absoluteLuminance > 0 ? ScaleToLuminance(white, target.absoluteLuminance) : white;
}

BVVector MonitorCalibrator::CalcTargetBlack(const BVVector& measured,
                                            const MonitorCalibrationTarget& target) {
  const BVVector native = ConvertColor(kColorXYZ, measured);
  const BVVector& black = target.targetBlack;
  // A negative Y in the target asks for the black of the display as it is.
  if (black.Get(1) < 0) return native;
  if (native[1] <= black[1]) return black;
  // The display cannot get as dark as wanted, so its black keeps about its own light but takes the
  // tint of the target. A target of zero has no tint, and that of the white serves instead.
  if (black[1] > 0) return Project(native, black);
  const BVVector white = target.GetTargetWhite();
  return white[1] > 0 ? Project(native, white) : native;
}

namespace {

// How far the tint of an RGB colour is from a white. One channel of the colour is always full.
class BVWhiteRGBErrorFunc : public BVErrorFunc {
 public:
  BVWhiteRGBErrorFunc(BVMonitorTrafo& monitor, const BVVector& white)
      : monitor_(monitor), white_(white) {}

  // Shifts all channels equally until the greatest is 255: (200, 100, -80) becomes (255, 155, -25)
  // and is clipped to (255, 155, 0). Brightness is thus no longer free in the search.
  static void Normalize(BVVector& rgb) {
    rgb += 255 - rgb.GetMax();
    rgb.Clip(0, 255);
  }

  // Changes the caller's values too. Both colours are compared at the same luminance, so only the
  // tint counts.
  double CalcError(BVVector& residuals, BVVector& rgb) override {
    Normalize(rgb);
    residuals = white_ - ScaleToLuminance(monitor_.RGB2XYZ(rgb), white_[1]);
    return residuals.Length();
  }

 private:
  BVMonitorTrafo& monitor_;
  const BVVector white_;
};

}  // namespace

BVVector MonitorCalibrator::CalcReachableWhite(BVMonitorTrafo& monitor,
                                               const MonitorCalibrationTarget& target) {
  BVVector rgb = BVColors::GetRGBWhite();
  if (target.whiteMode != MonitorCalibrationTarget::kNativeWhite) {
    BVWhiteRGBErrorFunc function(monitor, ConvertColor(kColorXYZ, target.GetTargetWhite()));
    BVMinimizeHookePlus minimizer;
    minimizer.SetStartStep(25);
    minimizer.SetPrecision(0.25);
    minimizer.Minimize(function, rgb);
    // Keeps one channel full at whatever point the search has ended.
    BVWhiteRGBErrorFunc::Normalize(rgb);
  }
  const BVVector white = monitor.RGB2XYZ(rgb);
  if (target.relativeLuminance > 0) return white * target.relativeLuminance;
  const double luminance = target.absoluteLuminance;
  // An absolute luminance can only dim: with 120 wanted, a white of 180 goes down to 120 and one
  // of 90 stays.
  return luminance > 0 && white[1] > luminance ? ScaleToLuminance(white, luminance) : white;
}

namespace {

template <class Function>
BVCurveLinearization MakeTable(Function function) {
  BVVector values(kTableSize);
  // Divides by 255, so that the first entry is the function at 0 and the last at 1.
  for (i32 i = 0; i < kTableSize; ++i) values[i] = function(i / (kTableSize - 1.0));
  BVCurveLinearization curve;
  curve.SetValues(values);
  return curve;
}

// The light of broadcast video, whose values follow ITU-R BT.709.
double DecodeVideo(double x) {
  // The straight part and the power meet at 0.081, where both give about 0.018.
  return x < 0.081 ? x / 4.5 : std::pow((x + 0.099) / 1.099, 1 / 0.45);
}

// Steps that an eye tells apart equally well, as medical displays have them.
BVCurveLinearization MakeGrayscaleCurve(double black, double white) {
  // Written so that NaN is refused as well; equal luminances would make the divisor below zero.
  if (!(white > black)) BVRaise(BVError::DivZero, kSource, __LINE__);
  const double first = LuminanceToJND(black), last = LuminanceToJND(white);
  // Converted back from the indices instead of using black and white directly, so that rounding in
  // the conversions does not move the ends away from 0 and 1.
  const double lowest = JNDToLuminance(first), highest = JNDToLuminance(last);
  return MakeTable([=](double x) {
    return (JNDToLuminance(first + x * (last - first)) - lowest) / (highest - lowest);
  });
}

// Equal steps of lightness in a surround: its F, c and Nc.
BVCurveLinearization MakeLightnessCurve(double f, double c, double nc) {
  constexpr double kAdapting = 4, kBackground = 20;
  const double conditions[] = {kAdapting, kBackground, f, c, nc};
  const BVPtr<BVCIETrafo> trafo = BVNew<BVCIETrafo>(kColorJab, kColorXYZ);
  trafo->SetWhite(BVVector(3, kColorXYZ, 100, 100, 100));
  trafo->SetViewingConditions(BVVector(5, 0, conditions));
  BVCurveLinearization curve;
  curve.CalcFromTrafo(trafo.Get(), BVVector(3, kColorJab), BVVector(3, kColorJab, 100.0),
                      BVCurveLinearization::kSmooth, kTableSize);
  return curve;
}

// The codes count in steps of two, so that numbers read from a text are safe.
BVCurveLinearization MakeToneCurve(double gamma, BVMonitorTrafo& monitor, const BVVector& black,
                                   const BVVector& white) {
  BVCurveLinearization curve;
  // Rounds negative codes to the nearest integer: -21.9 becomes -22.4 and is cut to -22. Positive
  // gammas never reach a case, as 2.2 gives 1. The clamp keeps the cast within range.
  switch (static_cast<i32>(std::clamp(gamma, -1e6, 1e6) - 0.5)) {
    case -22:
      curve.SetGamma(BVCurveLinearization::kLightnessToLuminance);
      break;
    case -20:
    case -14:
      return MakeTable(DecodeVideo);
    case -18:
    case -16:
      curve.SetGamma(1 / 0.45);
      break;
    case -12:
      // Depends on the real luminances of the display, and raises an error if white is not above
      // black.
      return MakeGrayscaleCurve(black[1], white[1]);
    case -10:  // dark
      return MakeLightnessCurve(0.8, 0.525, 0.8);
    case -8:  // dim
      return MakeLightnessCurve(0.9, 0.59, 0.95);
    case -6:  // average
      return MakeLightnessCurve(1, 0.69, 1);
    case -1: {  // that of the display
      // Rounded to one decimal, so 2.17 becomes 2.2.
      const double native = std::floor(10 * EstimateGamma(&monitor).GetMean() + 0.5) / 10;
      curve.SetGamma(std::clamp(native, 1.0, 3.0));
      break;
    }
    default:
      curve.SetGamma(gamma);
  }
  return curve;
}

// Replaces the primaries by those of a text, adapted to the white; other texts change nothing.
void ReadPrimaries(const BVString& text, const BVVector& white, BVVector (&primaries)[3]) {
  BVArray<BVString> parts = text.SplitAt('\t');
  if (parts.GetCount() < 7) parts = text.SplitAt(' ');
  // Find answers -1 for a missing label, which makes start 0. Eight numbers must follow: x and y
  // of red, green, blue and white.
  const i32 start = parts.Find("RGBWxy") + 1;
  if (start == 0 || start + 8 > parts.GetCount()) return;
  BVVector colors[4];
  for (i32 i = 0; i < 4; ++i) {
    const double x = parts[start + 2 * i].ToDouble(), y = parts[start + 2 * i + 1].ToDouble();
    // With Y at 100 times y, the sum of X, Y and Z is 100: x 0.64 and y 0.33 give 64, 33 and 3.
    colors[i] = ConvertColor(kColorXYZ, BVVector(3, kColorYxy, i < 3 ? 100 * y : 100, x, y));
  }
  AdjustPrimariesToWhite(colors[0], colors[1], colors[2], colors[3]);
  // Runs after the primaries are matched to the white of the text, and moves them along with that
  // white to the one wanted here.
  BVWhiteXYZTrafo adaptation(colors[3], white, BVWhiteXYZTrafo::kBradford);
  for (i32 i = 0; i < 3; ++i) primaries[i] = adaptation.Apply(colors[i]);
}

}  // namespace

void MonitorCalibrator::SetupAimTrafo(BVRGBXYZCurveTrafo& aim, BVMonitorTrafo& monitor,
                                      const MonitorCalibrationTarget& target) {
  // White and black come first, because the tone curve may depend on their luminances and the
  // primaries are adapted to the white.
  const BVVector white = CalcReachableWhite(monitor, target);
  const BVVector black = CalcTargetBlack(monitor.RGB2XYZ(BVColors::GetRGBBlack()), target);
  BVVector primaries[] = {BVColors::GetRGBRed(), BVColors::GetRGBGreen(), BVColors::GetRGBBlue()};
  if (target.usesPrimaries) ReadPrimaries(target.primaries, white, primaries);
  aim.SetCurve(MakeToneCurve(target.gamma, monitor, black, white));
  aim.SetPrimaries(primaries[0], primaries[1], primaries[2]);
  aim.SetWhitePoint(white);
  aim.SetBlackPoint(black);
}

namespace {

void FitCurve(BVCurveLinearization& curve, const BVVector& x, const BVVector& y) {
  FitToneCurve(curve, x, y);
  const BVVector& values = curve.GetValues();
  const double step = 1.0 / values.GetDim();
  // Neighbours may differ by a tenth to ten times an even step, which prevents flat stretches and
  // jumps. For 100 values that is 0.001 to 0.1.
  curve.SetValues(LimitSlope(values, 0.1 * step, 10 * step));
}

}  // namespace

// Needs at least two points, as the spacing divides by points - 1.
BVColorLinearization MonitorCalibrator::CalcCalibrationCurves(
    BVMonitorTrafo& monitor, const MonitorCalibrationTarget& target, i32 points) {
  BVRGBXYZCurveTrafo aim;
  SetupAimTrafo(aim, monitor, target);
  BVVector x(points), y[3] = {x, x, x};
  for (i32 i = 0; i < points; ++i) {
    x[i] = i / (points - 1.0);
    const double gray = 255 * x[i];
    // The aim says which colour a gray should have, and the inverse display model which RGB shows
    // it.
    const BVVector rgb = monitor.XYZ2RGB(aim.RGB2XYZ(BVVector(3, kColorRGB, gray, gray, gray)));
    for (i32 channel = 0; channel < 3; ++channel) y[channel][i] = rgb[channel] / 255;
  }
  BVColorLinearization curves(kColorRGB);
  for (i32 channel = 0; channel < 3; ++channel) FitCurve(curves.GetCurve(channel), x, y[channel]);
  return curves;
}

BVColorLinearization MonitorCalibrator::FitCurvesFromPoints(const BVMatrix& input,
                                                            const BVMatrix& wanted) {
  BVColorLinearization curves(kColorRGB);
  for (i32 channel = 0; channel < 3; ++channel) {
    BVVector x = input.GetRow(channel), y = wanted.GetRow(channel) / 255;
    // Sorting both sides separately pairs them by rank, so the curve can only rise and stray
    // points do not bend it back.
    x.Sort();
    y.Sort();
    // Inputs are relative to their own greatest value, unlike the wanted ones, which are relative
    // to 255. Each channel needs an input above 0.
    x /= x.GetMax();
    x.Clip(0, 1);
    y.Clip(0, 1);
    FitCurve(curves.GetCurve(channel), x, y);
  }
  return curves;
}

// Works on a separate object, so gamma_ keeps its curves. A display without a ramp has nothing to
// reset, and only that error is ignored.
void MonitorCalibrator::ResetDisplayRamp() {
  BVGamma identity;
  identity.SetDisplayIndex(gamma_.GetDisplayIndex());
  try {
    identity.WriteToDisplay();
  } catch (const BVError& error) {
    if (error.GetCode() != BVError::VideocardHasNoGammaTable) throw;
  }
}

// Here a display without a ramp is an error for the caller; gamma_ has taken the new curves by
// then.
void MonitorCalibrator::LoadCurvesFromTrafo(BVTrafo* trafo) {
  gamma_.SetFromTrafo(trafo);
  gamma_.WriteToDisplay();
}

// Replaces what gamma_ held by the ramp now in the display.
BVColorLinearization MonitorCalibrator::ReadDisplayCurves() {
  gamma_.ReadFromDisplay();
  return *NewLinearizationFromGamma(&gamma_);
}
