// What options ask to correct in measurements before anything is calculated from them.
#include <cmath>

#include "base/core/Error.h"
#include "base/core/Progress.h"
#include "chart/model/ColorSet.h"
#include "color/cie/PaperTrafo.h"
#include "color/cie/Spectra.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/model/ColorInterpolation.h"
#include "device/model/DeviceCompression.h"
#include "icc/tag/ICCNumberTags.h"
#include "math/fit/CheckPoints.h"
#include "measure/MeasCoTools.h"
#include "measure/MeasuredColors.h"
#include "measure/Smoothing.h"
#include "profiler/calc/Profiler.h"

namespace {

// Corrects measurements in place before a model is made from them. ProcessDataOptions() runs the
// steps in a fixed order, and a step whose option is missing or neutral leaves the data alone.
// Column i of `device` and column i of `measured` describe the same patch, so patches are removed
// from both at once. Later steps find paper and black again in what the earlier ones left.
// ProcessProfileData() wraps the sequence for a profile: it converts the result to Lab and stores
// the matrix of an adaptation as a tag.
constexpr char kSource[] = "BVTNRProfiler";

BVVector ReadNumbers(BVTNRProfiler& profiler, const char* key) {
  BVVector numbers;
  numbers.FromText(profiler.GetOption(key));
  return numbers;
}

// An empty list means that the option is not set. The largest absolute value alone is compared, so
// "0 0 0.2 0" differs from a plain 0.
bool HasOtherThan(const BVVector& limits, double plain) {
  return limits.GetDim() > 0 && limits.GetMaxAbs() != plain;
}

// Callers that need the black point as well pass a vector for it; for the others it goes into a
// local one.
BVVector GetPaper(const BVMatrix& device, const BVMatrix& measured, BVVector* black = nullptr) {
  BVVector darkest, white;
  CalcBlackAndWhitePoint(device, measured, black ? *black : darkest, white, 0);
  return white;
}

// An illuminant as XYZ with a Y of 100.
BVVector GetWhiteOf(const BVVector& illuminant) {
  // Illuminants may come in different scales. Dividing by Y makes two of them comparable, so that
  // an adaptation changes the tint and not the brightness.
  BVVector white = ConvertColor(kColorXYZ, illuminant);
  white *= 100;
  white /= white[1];
  return white;
}

}  // namespace

void BVTNRProfiler::MakeConsistent(BVMatrix& device, BVMatrix& measured) {
  // Hue angles jump at the full circle, so they become axes before ramps are corrected and points
  // are interpolated.
  measured = ConvertHuesToAxes(measured);
  if (BVColors::IsDeviceType(device.GetType()) && BVColors::IsCIEType(measured.GetType())) {
    measured = CorrectRampMeasurements(device, measured);
  }
  // The check compares patches with their neighbours, which needs a colour for each device value.
  if (device.GetCols() == measured.GetCols()) CheckPointsByInterpolation(device, measured, 0.1);
}

void BVTNRProfiler::ProcessDataOptions(BVMatrix& device, BVMatrix& measured, BVMatrix& adaptation,
                                       BVProgress* progress) {
  // An empty matrix on return tells the caller that there was no adaptation by a matrix.
  adaptation.Clear();
  // This is a function and not a stored flag because the steps in between may change the types of
  // both matrices.
  const auto isMeasuredDevice = [&] {
    return BVColors::IsDeviceType(device.GetType()) && BVColors::IsCIEType(measured.GetType());
  };
  MakeConsistent(device, measured);
  if (device.GetCols() == measured.GetCols() && BVColors::IsInkType(device.GetType())) {
    RemoveClippedPatches(device, measured);
  }
  if (isMeasuredDevice()) {
    ProcessBrightenerCorrection(device, measured);
    ProcessAdaptation(device, measured, adaptation);
  }
  if (BVColors::IsDeviceType(device.GetType())) {
    ProcessMeasurementCorrection(device, measured, progress);
  }
  // Emission becomes XYZ after the adaptation, which chooses its way by the type that was
  // measured.
  for (BVMatrix* colors : {&device, &measured}) {
    if (colors->GetType() == kColorEmission) *colors = ConvertColors(kColorXYZ, *colors);
  }
  if (isMeasuredDevice()) {
    ProcessWhiteCorrection(device, measured);
    ProcessGamutCompression(device, measured);
  }
}

void BVTNRProfiler::ProcessProfileData(BVICCProfile& profile, BVMatrix& device, BVMatrix& measured,
                                       BVProgress* progress) {
  BVMatrix adaptation;
  ProcessDataOptions(device, measured, adaptation, progress);
  measured = ConvertColors(kColorLab, measured);
  // The spectral adaptation leaves no matrix, and then the profile gets no tag either.
  if (adaptation.GetRows() != 3 || adaptation.GetCols() != 3) return;
  const BVPtr<BVChromaticAdaptationTag> tag = BVNew<BVChromaticAdaptationTag>(FourCC("chad"));
  tag->SetMatrix(adaptation);
  profile.AddTag(tag);
}

// Where a device cuts tones off, it prints what charts do not expect.
void BVTNRProfiler::RemoveClippedPatches(BVMatrix& device, BVMatrix& measured) {
  // Limits are widened by half, as tones close to the cut suffer too: a lower limit of 0.2 removes
  // tones up to 0.3, and an upper limit of 0.75 becomes 1 - 1.5 * 0.25 = 0.625.
  constexpr double kBorder = 1.5;
  BVVector lower = ReadNumbers(*this, "ClipMinInValues");
  BVVector upper = ReadNumbers(*this, "ClipMaxInValues");
  if (HasOtherThan(lower, 0) || HasOtherThan(upper, 1)) {
    for (i32 i = 0; i < lower.GetDim(); ++i) lower[i] = kBorder * std::fabs(lower[i]);
    for (i32 i = 0; i < upper.GetDim(); ++i) upper[i] = 1 - kBorder * std::fabs(1 - upper[i]);
    Log("ProcessDataOptions() remove profiling data within clipping range");
    RemovePatchesInClipRanges({device, measured}, lower, upper);
  }
  // These limits are in percent and are taken as they stand, without the wider border.
  const BVVector highlights = ReadNumbers(*this, "MeasurementClipHighlights");
  if (HasOtherThan(highlights, 0)) {
    Log("ProcessDataOptions() remove profiling data highlights");
    RemovePatchesInClipRanges({device, measured}, highlights / 100, BVVector());
  }
}

void BVTNRProfiler::ProcessBrightenerCorrection(const BVMatrix& device, BVMatrix& measured) {
  const double amount = GetNumberOption("BrightenerCorrection");
  if (amount == 0) return;
  Log("ProcessBrightenerCorrection()");
  const BVPtr<BVBrightenerCorrectionTrafo> correction = BVNew<BVBrightenerCorrectionTrafo>();
  correction->Setup(GetPaper(device, measured), amount);
  measured = correction->ApplyMatrix(measured);
}

// Finds words anywhere in the name, in upper or lower case. The "wrong" von Kries is plain scaling
// of XYZ and is looked for inside the test for "kries". An empty or unknown name gives the
// default.
u32 BVTNRProfiler::GetAdaptationMethod(const BVString& key, u32 defaultMethod) {
  const BVString name = GetOption(key).ToLower();
  const auto has = [&name](const char* word) { return name.Find(word) >= 0; };
  if (has("kries")) {
    return has("wrong") ? BVWhiteXYZTrafo::kScaleXYZ : BVWhiteXYZTrafo::kVonKries;
  }
  if (has("cat02")) return BVWhiteXYZTrafo::kCAT02;
  if (has("bradford")) return BVWhiteXYZTrafo::kBradford;
  return has("lms") ? u32{BVWhiteXYZTrafo::kHuntPointerEstevez} : defaultMethod;
}

void BVTNRProfiler::ProcessAdaptation(const BVMatrix& device, BVMatrix& measured,
                                      BVMatrix& adaptation) {
  const BVString from = GetOption("SrcIllumination"), to = GetOption("DstIllumination");
  if (from.IsEmpty() || to.IsEmpty()) return;
  const BVVector source = BVColors::ParseColor(kColorEmission, from);
  const BVVector destination = BVColors::ParseColor(kColorEmission, to);
  const BVString type = GetOption("AdaptationType").ToLower();
  const bool isAuto = type == "auto";
  // With spectra on both sides, colours can be calculated anew under the other light. This needs
  // no model of the eye and gives no matrix. Otherwise "auto" goes on to CIECAM02.
  if (isAuto && BVColors::IsMeasurementType(destination.GetType()) &&
      BVColors::IsMeasurementType(measured.GetType())) {
    Log("ProcessAdaptation() spectral adaptation");
    const BVPtr<BVCIETrafo> light = BVNew<BVCIETrafo>();
    light->SetIlluminant(destination);
    if (to.Find("10 Degrees") >= 0) {
      Log("ProcessAdaptation() 10 degrees observer");
      light->SetObserver(GetObserver10Table());
    }
    measured = light->ConvertMatrix(kColorLab, measured);
    return;
  }

  const BVVector sourceWhite = GetWhiteOf(source), destinationWhite = GetWhiteOf(destination);
  // Takes the destination white back to the source white, so that after the adaptation white is
  // where it was and the other colours keep their shift.
  const BVPtr<BVWhiteXYZTrafo> back =
      BVNew<BVWhiteXYZTrafo>(destinationWhite, sourceWhite, u32{BVWhiteXYZTrafo::kScaleXYZ});
  BVPtr<BVWhiteXYZTrafo> adapt;
  if (isAuto || type == "ciecam02") {
    Log("ProcessAdaptation() CIECAM02 adaptation");
    const BVVector paper = GetPaper(device, measured);
    const BVPtr<BVDefaultColorTrafo> appearance = BVNew<BVDefaultColorTrafo>();
    // The colours are described by their appearance under the source light, and then the colours
    // are found that look the same under the destination light. The white must be changed between
    // the two calls.
    appearance->SetWhite(sourceWhite);
    measured = appearance->ConvertMatrix(kColorJCh, measured);
    appearance->SetWhite(destinationWhite);
    measured = appearance->ConvertMatrix(kColorLab, measured);
    // The paper keeps the white that was measured.
    const BVPtr<BVWhiteXYZTrafo> keepPaper =
        BVNew<BVWhiteXYZTrafo>(GetPaper(device, measured), paper, u32{BVWhiteXYZTrafo::kScaleXYZ});
    measured = ConvertColors(kColorLab, keepPaper->ApplyMatrix(measured));
    // CIECAM02 is not linear and has no matrix of its own. The profile gets that of CAT02, the
    // adaptation which the model contains.
    adapt = BVNew<BVWhiteXYZTrafo>(sourceWhite, destinationWhite, u32{BVWhiteXYZTrafo::kCAT02});
  } else {
    const u32 method = GetAdaptationMethod("AdaptationType", BVWhiteXYZTrafo::kBradford);
    Log("ProcessAdaptation() XYZ adaptation");
    adapt = BVNew<BVWhiteXYZTrafo>(sourceWhite, destinationWhite, method);
    measured = back->ApplyMatrix(adapt->ApplyMatrix(measured));
  }
  // The factors stand in the order in which they act from right to left: adapt first, then back.
  adaptation = Multiply(back->GetMatrix(), adapt->GetMatrix());
}

namespace {

// Bits that may be added up in one entry of MeasurementCorrection; 3 asks for the correction of
// errors and for half smoothing.
enum Corrections : i32 {
  kErrors = 1,
  kHalfSmooth = 2,
  kLabRange = 4,
  kOverprint = 8,
  kSmooth = 16,
};

struct Step {
  i32 bit;
  const char* event;
  u32 kinds;           // of MeasCoCorrect, or 0
  const char* amount;  // of MeasCoSmooth
};

// The order of this table, not the value of the bits, decides what runs first. An entry of 12
// corrects overprints before the Lab range, and smoothing follows the corrections.
constexpr Step kSteps[] = {
    {kErrors, "ProcessMeasurementCorrection() correction", MeasCoCorrect::kErrors, nullptr},
    {kOverprint, "ProcessMeasurementCorrection() overprint correction", MeasCoCorrect::kOverprint,
     nullptr},
    {kLabRange, "ProcessMeasurementCorrection() Lab range correction", MeasCoCorrect::kLabRange,
     nullptr},
    {kHalfSmooth, "ProcessMeasurementCorrection() 50% smoothing", 0, "50"},
    {kSmooth, "ProcessMeasurementCorrection() 100% smoothing", 0, "100"},
};

// A step with `kinds` becomes a correcting tool; one without becomes a smoothing tool, which takes
// its strength from `amount`.
BVPtr<MeasCoTool> NewTool(const Step& step) {
  if (step.kinds) {
    const BVPtr<MeasCoCorrect> tool = BVNew<MeasCoCorrect>();
    tool->SetOption("CorrectMode", BVString().FromInt(static_cast<i32>(step.kinds)));
    return tool;
  }
  const BVPtr<MeasCoSmooth> tool = BVNew<MeasCoSmooth>();
  tool->SetOption("SmoothAmount", step.amount);
  return tool;
}

// Device values that were found for others are smoothed as they are.
BVMatrix CorrectDeviceValues(const Step& step, const BVMatrix& device, const BVMatrix& values) {
  const i32 method = step.kinds ? BVSmoothing::kModelResiduals : BVSmoothing::kModel;
  const BVMatrix smooth = BVSmoothing(method).Smooth(values, device);
  // Half smoothing is the mean of both: a value of 44 that is smoothed to 40 becomes 42.
  return step.bit == kHalfSmooth ? smooth * 0.5 + values * 0.5 : smooth;
}

}  // namespace

void BVTNRProfiler::ProcessMeasurementCorrection(const BVMatrix& device, BVMatrix& measured,
                                                 BVProgress* progress) {
  // The option is a list, and its entries run one after another on the result of the one before:
  // "1 16" makes two passes, "17" does both in one. The default entry of 0 has no bits and changes
  // nothing.
  const BVArray<i32> entries(GetOption("MeasurementCorrection", "0"));
  const bool isMeasured = BVColors::IsCIEType(measured.GetType());
  BVSubProgress part(progress, 0, 0);
  for (i32 i = 0; i < entries.GetCount(); ++i) {
    part.StepTo((i + 1.0) / entries.GetCount());
    for (const Step& step : kSteps) {
      if (!(entries.GetAt(i) & step.bit)) continue;
      if (isMeasured) {
        Log(step.event);
        measured = NewTool(step)
                       ->ProcessChart(BVColorChart(device, measured), progress ? &part : nullptr)
                       .GetData(kClassCIE);
      } else if (step.bit != kOverprint && step.bit != kLabRange) {
        Log(step.event);
        measured = CorrectDeviceValues(step, device, measured);
      }
    }
  }
}

// An empty option means no scaling by a standard; a text that names neither of the two numbers
// raises an error.
bool BVTNRProfiler::IsScaledByStandard() {
  const BVString scaling = GetOption("MeasurementScaling");
  if (scaling.IsEmpty()) return false;
  if (scaling.Find("13655") < 0 && scaling.Find("15339") < 0) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, "no such scaling of measurements");
  }
  return true;
}

void BVTNRProfiler::ProcessWhiteCorrection(const BVMatrix& device, BVMatrix& measured) {
  const BVString text = GetOption("WhiteXYZCorrection");
  if (text.IsEmpty()) return;
  BVVector black;
  const BVVector paper = GetPaper(device, measured, &black);
  const BVVector white =
      BVColors::ParseColor(text.Find("Lab") >= 0 ? u32{kColorLab} : u32{kColorXYZ}, text);
  BVPtr<BVXYZTrafoBase> correction;
  // Scaling by the standard keeps the black point and moves the paper to the new white. The
  // relative way multiplies dark colours as well: if Y of the paper goes from 80 to 84, a black of
  // 2 becomes 2.1.
  if (IsScaledByStandard()) {
    Log("ProcessWhiteCorrection() ISO 13655/15339 white correction");
    correction = BVNew<BVXYZTrafoBase>();
    correction->SetBlackAndWhite(black, paper, black, white);
  } else {
    Log("ProcessWhiteCorrection() relative white correction");
    correction = BVNew<BVWhiteXYZTrafo>(paper, white, u32{BVWhiteXYZTrafo::kScaleXYZ});
  }
  measured = correction->ApplyMatrix(measured);
}

// The device values are moved towards gray and a smooth model of the same chart tells how they
// would print. The patches keep their device values but get these duller colours, which are in Lcs
// afterwards. Devices with fewer than three channels are left alone.
void BVTNRProfiler::ProcessGamutCompression(const BVMatrix& device, BVMatrix& measured) {
  const double amount = GetNumberOption("MeasurementCompression") / 100;
  if (amount == 0 || device.GetRows() < 3) return;
  Log("ProcessGamutCompression()");
  const BVMatrix colors = ConvertColors(kColorLcs, measured);
  const BVPtr<BVTrafo> model = NewColorInterpolationTrafo(device, colors, kSmoothModel);
  const u32 type = device.GetType();
  const BVPtr<BVColorCompressionTrafo> compress = BVNew<BVColorCompressionTrafo>(type, type);
  compress->SetCompression(amount, BVColorCompressionTrafo::kToGray);
  const BVPtr<BVExtrapolationTrafo> print = BVNew<BVExtrapolationTrafo>();
  print->SetTrafo(model.Get(), false);
  print->SetMode(BVExtrapolationTrafo::kStraight);
  measured = print->ApplyMatrix(compress->ApplyMatrix(device));
}
