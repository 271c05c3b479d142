// Profiles of displays: a model of the display is fitted to its measurements, calibrated towards an
// aim, and written with the ramp that the video card has to load. Or an existing profile is checked
// against new measurements.
#include "base/core/Error.h"
#include "chart/model/ColorChart.h"
#include "chart/model/ColorSet.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"
#include "device/model/ChartFit.h"
#include "device/monitor/MonitorCalibrator.h"
#include "device/monitor/MonitorValidation.h"
#include "device/profile/ICCProfileMntr.h"
#include "icc/tag/ICCTag.h"
#include "math/linear/PointSet.h"
#include "profiler/calc/Profiler.h"

namespace {

// Turns measurements of a display into a profile with a matrix, curves and a video card ramp.
// CalcMntrTables prepares the patches and branches on MntrMode: Test checks the source profile and
// adds the findings to it, Init writes an unfitted model, Profile fits the display as it is, and
// other modes calibrate too, with Auto taking its aim from the source profile. For a calibration
// the model is fitted twice, first to the smoothed chart and then to the colours predicted behind
// the new curves. WriteProfile comes last, when model and calibration belong together.
constexpr char kSource[] = "BVTNRProfiler";
// Values of MntrFormat: the first changes the model before writing, the second adds tables to the
// matrix and curves.
enum MonitorFormat : i32 { kOptimizedPrimaries = 1, kWithTables = 2 };

BVVector ReadNumbers(const BVString& text) {
  BVVector numbers;
  numbers.FromText(text);
  return numbers;
}

void SetTargetWhite(MonitorCalibrationTarget& target, const BVString& text) {
  if (text.IsEmpty() || text.CompareNoCase("native") >= 0) {  // "Native white" as well
    target.whiteMode = MonitorCalibrationTarget::kNativeWhite;
    return;
  }
  const BVVector numbers = ReadNumbers(text);
  // A single number is the code of a white mode, three are XYZ with a positive Y. Anything else,
  // such as two numbers, leaves the target's default.
  if (numbers.GetDim() == 1) {
    target.whiteMode = static_cast<i32>(numbers[0]);
  } else if (numbers.GetDim() >= 3 && numbers[1] > 0) {
    target.whiteMode = MonitorCalibrationTarget::kCustomWhite;
    target.SetCustomWhite(BVVector(3, kColorXYZ, numbers[0], numbers[1], numbers[2]));
  }
}

MonitorCalibrationTarget ReadTarget(BVTNRProfiler& profiler) {
  MonitorCalibrationTarget target;
  target.gamma = profiler.GetNumberOption("MntrCurve", "1.8", true);
  SetTargetWhite(target, profiler.GetOption("MntrWhite"));
  // The brightness always has a value. It must not hide a luminance that somebody asks for.
  target.SetRelativeLuminance(0.01 * profiler.GetIntOption("MntrBrightness", 100));
  target.SetAbsoluteLuminance(profiler.GetNumberOption("MntrLuminance"));
  BVVector black = ReadNumbers(profiler.GetOption("MntrBlackXYZ"));
  if (black.GetDim() > 0) {
    black.SetDim(3);
    black.SetType(kColorXYZ);
    target.SetTargetBlack(black);
  }
  return target;
}

MonitorCalibrationTarget GetTargetOfProfile(const BVICCProfile& profile) {
  const MonitorAim aim = ReadCalibrationTarget(profile);
  MonitorCalibrationTarget target;
  target.whiteMode = MonitorCalibrationTarget::kCustomWhite;
  target.SetCustomWhite(aim.white);
  // The white of the aim also says how bright the display is meant to be, through its Y.
  target.SetAbsoluteLuminance(aim.white[1]);
  target.SetTargetBlack(aim.black);
  target.gamma = aim.gamma;
  return target;
}

// Some programs write white as 100, and beside it how much light that was.
BVMatrix RestoreLuminance(const BVMatrix& measured, const BVColorChart& chart) {
  const BVVector white = ReadNumbers(chart.GetInfoValue("LUMINANCE_XYZ_CDM2"));
  const bool isRelative = chart.GetInfoValue("NORMALIZED_TO_Y_100") == "YES";
  if (!isRelative || measured.GetType() != kColorXYZ) return measured;
  // A white of 120 turns a patch of 50 into 60. Without a usable luminance the relative values
  // stay.
  return white.GetDim() == 3 && white[1] > 0 ? measured * (white[1] / 100) : measured;
}

// The calibration that the measurements came with; null when there is none.
BVPtr<BVColorLinearization> NewMeasuredRamp(const BVColorChart& chart) {
  const BVVector numbers = ReadNumbers(chart.GetInfoValue(BVChartInfo::kCalibration));
  const i32 levels = numbers.GetDim() / 4;
  if (levels < 2) return nullptr;
  BVMatrix ramp(4, levels);
  // The numbers come in groups of four, the input level followed by its red, green and blue.
  // Number 5 lands in row 1 of column 1; an incomplete last group is dropped by the division
  // above.
  for (i32 i = 0; i < 4 * levels; ++i) ramp.At(i % 4, i / 4) = numbers[i];
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(kColorRGB);
  for (i32 i = 0; i < 3; ++i) {
    curves->GetCurve(i).SetComposed(ramp.GetRow(0), ramp.GetRow(i + 1), BVGamma::kSize);
  }
  return curves;
}

// What the video card did while the display was measured; null when nobody knows.
BVPtr<BVColorLinearization> ReadRamp(BVTNRProfiler& profiler, const BVICCProfile* source) {
  BVGamma ramp;
  // With a source profile just its own ramp counts: if it has none the answer is null, and the
  // display is not asked.
  if (source) {
    const BVICCTag* tag = source->FindTag(FourCC("vcgt"));
    if (!tag) return nullptr;
    ramp.SetFromVcgt(tag->GetData());
  } else {
    const BVString monitor = profiler.GetOption("MntrID");
    if (monitor.IsEmpty()) return nullptr;
    ramp.SetDisplayIndex(monitor.ToInt());
    ramp.ReadFromDisplay();
  }
  return NewLinearizationFromGamma(&ramp);
}

// What a chart says of the whole display, without the noise of its patches: colours from everywhere
// and many grays take their place.
void SmoothChart(BVMatrix& device, BVMatrix& colors) {
  constexpr i32 kGrid = 9, kGrays = 256;
  if (device.GetType() != kColorRGB) return;
  const double brightest = colors.GetRow(1).GetMax();
  if (!(brightest > 0)) return;
  // The fit works on Lab relative to a brightest patch of 100, and the scale is put back at the
  // end: with 200 the colours are halved first and doubled afterwards.
  const BVPtr<BVTrafo> display =
      NewLightFit(device, ConvertColors(kColorLab, colors * (100 / brightest)));
  device =
      ConcatColumns(MakeGridPatches(kColorRGB, kGrid),
                    MakeRampPatches(BVColors::GetRGBBlack(), BVColors::GetRGBWhite(), kGrays, 0));
  colors = ConvertColors(kColorXYZ, display->ApplyMatrix(device)) * (brightest / 100);
}

void WriteProfile(BVICCProfile& profile, BVMonitorTrafo& model, const BVColorLinearization& ramp,
                  u32 adaptation, i32 format) {
  constexpr i32 kTableGrid = 9;
  constexpr u32 kCurveTags[] = {FourCC("rTRC"), FourCC("gTRC"), FourCC("bTRC")};
  BVGamma gamma;
  BVColorLinearization curves = ramp;
  gamma.SetFromTrafo(&curves);
  SetVcgtTag(profile, gamma);
  SetMonitorMatrixTags(profile, model, adaptation, true);
  // The test looks at the first curve alone, so the three channels are expected to have curves of
  // one kind.
  if (model.GetCurves().GetCurve(0).IsGamma()) {
    for (i32 i = 0; i < 3; ++i) {
      profile.SetCurveTag(kCurveTags[i], model.GetCurves().GetCurve(i).GetValues());
    }
  } else {
    SetMonitorLightTags(profile, model, adaptation);
  }
  if (format == kWithTables) SetMonitorLutTags(profile, model, kTableGrid, adaptation);
}

// Adds the result to what earlier checks found.
void TestMonitorProfile(BVICCProfile& profile, const BVMatrix& device, const BVMatrix& measured) {
  constexpr u32 kHistory = FourCC("test");
  const BVPtr<BVDataBase> record = BVNew<BVDataBase>();
  ValidateMonitorProfile(profile, device, measured, *record);
  BVDataBase history;
  if (profile.FindTag(kHistory)) history.Parse(profile.GetText(kHistory));
  // The count doubles as the key of the new record: with two checks on file the third is stored
  // under 2 and Count becomes 3.
  const i32 count = history.GetInt("Count");
  history.SetInt("Count", count + 1);
  history.SetSubDataBase(BVString().FromInt(count), record.Get());
  profile.SetTextTag(kHistory, history.ToText());
}

}  // namespace

void BVTNRProfiler::CalcMntrProfile(BVProgress* progress) {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfileMntr>();
  SetHeaderAndTags(*profile);
  CalcMntrTables(*profile, progress);
  *result_ = *profile;
}

void BVTNRProfiler::CalcMntrTables(BVICCProfile& profile, BVProgress* progress) {
  CheckMeasurements();
  const BVString mode = GetOption("MntrMode", "0");
  const BVColorChart chart(GetOption("PCSData"));
  const BVPtr<BVColorLinearization> measuredRamp = NewMeasuredRamp(chart);
  BVMatrix device = run_.device, measured = RestoreLuminance(run_.measured, chart), ofProfile;
  ProcessDataOptions(device, measured, ofProfile, progress);
  RemoveDuplicateColumns(device, measured, 0.1);  // charts repeat their white
  const BVPtr<BVICCProfile> source = GetProfileRef("SrcProfile");
  if (!source && (mode == "Test" || mode == "Auto")) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, "there is no profile of the display");
  }
  if (mode == "Test") {
    TestMonitorProfile(*source, device, measured);
    profile = *source;
    return SetMeasurementTags(profile, device, measured, kProcessedData);
  }

  const u32 adaptation = GetAdaptationMethod("AdaptationType", BVWhiteXYZTrafo::kBradford);
  const i32 format = GetIntOption("MntrFormat");
  BVMonitorTrafo model;
  BVColorLinearization calibration(kColorRGB);
  SetMeasurementTags(profile, device, measured, kProcessedData);
  // Init fits nothing: the model and the calibration are written as they were constructed.
  if (!(mode == "Init")) {
    BVMatrix colors = ConvertColors(kColorXYZ, measured);
    SmoothChart(device, colors);
    model.SetFromMeasurements(device, colors);
    model.FitCurves(device, colors);
    model.CalcLutCorrection(device, colors);
    if (!(mode == "Profile")) {
      const MonitorCalibrationTarget target =
          mode == "Auto" ? GetTargetOfProfile(*source) : ReadTarget(*this);
      constexpr i32 kGrays = 11;
      calibration = MonitorCalibrator::CalcCalibrationCurves(model, target, kGrays);
      model.SetPreLinearization(calibration);
      // The model now includes the calibration, so it predicts the calibrated colours of the
      // patches. They must be read before Reset, since the second fit is made from them.
      colors = model.ConvertMatrix(kColorXYZ, device);
      // From here on it is the calibrated display.
      model.Reset();
      model.SetFromMeasurements(device, colors);
      if (target.gamma > 0) {
        model.SetGamma(target.gamma);
      } else {  // the code of a curve
        model.FitCurves(device, colors);
      }
      // The calibration was worked out on top of the ramp that was active during measuring, so
      // that ramp is joined in. What the chart recorded has precedence, and the profile or display
      // is asked just when the chart has nothing.
      if (!measuredRamp) calibration.ConcatCurves(ReadRamp(*this, source.GetOrNull()).GetOrNull());
    }
    calibration.ConcatCurves(measuredRamp.GetOrNull());
    if (format == kOptimizedPrimaries) model.OptimizePrimaries(device, colors, false);
    // The correction depends on the curves and primaries, which the steps above may have changed
    // since the first one.
    model.CalcLutCorrection(device, colors);
  }
  WriteProfile(profile, model, calibration, adaptation, format);
}
