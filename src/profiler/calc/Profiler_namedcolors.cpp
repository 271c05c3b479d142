// Profiles of named colours: what is missing of them is calculated by the profile of a device, or
// device values are improved by what was measured of them.
#include "base/core/Error.h"
#include "base/core/Progress.h"
#include "chart/model/ColorChart.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/inverse/InvColorTrafoBuilder.h"
#include "device/model/ColorInterpolation.h"
#include "device/profile/ICCProfileAuto.h"
#include "icc/tag/ICCColorTags.h"
#include "math/linear/PointSet.h"
#include "profiler/calc/LinkOptions.h"
#include "profiler/calc/Profiler.h"
#include "spot/SpotColorOptimizer.h"

namespace {

constexpr char kSource[] = "BVTNRProfiler";

i32 GetDeltaMethod(BVTNRProfiler& profiler) {
  return BVColorDifference::GetMethodFromName(profiler.GetOption("OOGMethod", "dE00", true).CStr());
}

BVTrafo& CheckTrafo(const BVPtr<BVTrafo>& trafo) {
  if (!trafo) BVRaise(BVError::PtrInvalid, kSource, __LINE__, "the profile is no device's");
  return *trafo;
}

BVMatrix OptimizeDeviceColors(BVTNRProfiler& profiler, const BVICCProfile& reference, i32 intent,
                              const BVMatrix& device, const BVMatrix& colors,
                              BVProgress* progress) {
  constexpr i32 kMostChannels = 3;
  SpotColorOptimizer optimizer;
  optimizer.SetProfile(&reference, intent);
  const i32 method = GetDeltaMethod(profiler);
  const double absolute = profiler.GetNumberOption("ClipAbsTolerance", "2", true);
  const double relative = profiler.GetNumberOption("ClipRelTolerance", "0.1", true);
  const i32 channels = profiler.GetIntOption("MaxChannels");
  optimizer.SetOptions(static_cast<u32>(profiler.GetIntOption("VariableChannels", -1)), method,
                       absolute, relative, channels > kMostChannels ? 0 : channels);
  return optimizer.OptimizeColors(colors, device, progress);
}

}  // namespace

void BVTNRProfiler::CalcNamedColorProfile(BVProgress* progress) {
  enum : i32 { kByProfile = 1, kOptimized = 2 };
  BVColorChart chart;
  BVMatrix device = run_.device, colors = run_.measured;
  const i32 mode = GetOption("CalculateDCSMode", "0", true).ToInt();
  const i32 intent = GetRendering(kIntentAbsolute);
  const BVString deviceText = GetOption("DCSData");
  const BVString text = deviceText.IsEmpty() ? GetOption("PCSData") : deviceText;
  if (!text.IsEmpty()) chart.ReadText(text);  // for the names

  const BVPtr<BVICCProfile> reference = GetProfileRef("RefProfile");
  const bool hasDevice = device.GetCols() > 0, hasColors = colors.GetCols() > 0;
  if (reference && hasDevice && !hasColors) {
    Log("CalcNamedColorProfile() calculate PCS data based on RefProfile");
    colors = CheckTrafo(reference->GetForwardTrafo(intent)).ApplyMatrix(device);
    run_.measured = colors;
  } else if (reference && hasColors && mode != 0 && (!hasDevice || mode == kOptimized)) {
    if (mode == kByProfile) {
      Log("CalcNamedColorProfile() calculate DCS data based on RefProfile");
      device = CheckTrafo(reference->GetInverseTrafo(intent)).ApplyMatrix(colors);
    } else if (mode == kOptimized) {
      Log("CalcNamedColorProfile() calculate optimized DCS data based on RefProfile");
      device = OptimizeDeviceColors(*this, *reference, intent, device, colors, progress);
    } else {
      BVRaise(BVError::ArgErr, kSource, __LINE__, "no such way to device values");
    }
    run_.device = device;
  }

  colors = ConvertColors(kColorLab, colors);
  constexpr u32 kReplace = BVColorChart::kReplaceClass | BVColorChart::kNameChannels;
  if (device.GetCols() > 0) chart.SetData(device, BVColorChart::kReplaceClass);
  if (colors.GetCols() > 0) chart.SetData(colors, kReplace);
  const BVPtr<BVICCProfileAuto> profile = BVNew<BVICCProfileAuto>();
  profile->SetNamedColors(chart);
  SetHeaderAndTags(*profile);
  BVPtr<BVTrafo> inks;
  if (BVColors::IsNColorType(device.GetType()) && colors.GetCols() > 0) {
    inks = NewColorInterpolationTrafo(device, colors, kInterpolatePoints);
  }
  CalcColorants(*profile, kSrcColorants, inks, reference.GetOrNull());
  *result_ = *profile;
}

namespace {

// The colours as they would look on the paper that was measured.
BVMatrix MoveToPaper(const BVVector& black, const BVVector& white, i32 intent,
                     const BVMatrix& device, const BVMatrix& measured, const BVMatrix& colors) {
  double distance = 0;
  const i32 patch = FindNearestColumn(device, BVColors::GetWhite(device.GetType()), &distance);
  const BVVector paper = patch >= 0 && distance < 1 ? measured.GetColumn(patch) : white;
  CheckMedium(black, white);
  CheckMedium(black, paper);
  const BVPtr<BVXYZTrafoBase> trafo =
      BVXYZTrafoBase::Create(intent, BVXYZTrafoBase::kChromaticBlacks);
  trafo->SetBlackAndWhite(black, white, black, paper);
  return ConvertColors(colors.GetType(), trafo->ApplyMatrix(colors));
}

// Replaces the colours of device values that were measured, and answers how many.
i32 TakeMeasured(const BVMatrix& device, const BVMatrix& measuredDevice,
                 const BVMatrix& measuredColors, BVMatrix& colors) {
  i32 count = 0;
  for (i32 i = 0; i < device.GetCols(); ++i) {
    double distance = 0;
    const i32 patch = FindNearestColumn(measuredDevice, device.GetColumn(i), &distance);
    if (patch < 0 || distance >= 1) continue;
    colors.SetColumn(i, ConvertColor(colors.GetType(), measuredColors.GetColumn(patch)));
    ++count;
  }
  return count;
}

}  // namespace

void BVTNRProfiler::CalcOptNamedColorProfile(BVProgress* progress) {
  BVSubProgress part(progress, 0, 1);
  const BVPtr<BVICCProfile> source = GetProfileRef("SrcProfile");
  const BVPtr<BVICCProfile> press = GetProfileRef("DstProfile");
  const BVPtr<BVTrafo> model = NewProfileDataTrafo("DstProfile", kIntentAbsolute);
  const i32 method = GetDeltaMethod(*this);
  const double limit = GetNumberOption("OptimizationLimit");
  const i32 intent = GetRendering(kIntentPerceptual);
  const auto* list =
      source ? BVCast<BVNamedColor2TypeTag>(source->FindTag(FourCC("ncl2"))) : nullptr;
  if (!model || !list || source->GetDeviceClass() != FourCC("nmcl")) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, "this takes named colours and a device");
  }
  BVColorChart chart = list->GetColorChart();
  const BVMatrix srcDevice = chart.GetData(kClassDevice), srcColors = chart.GetData(kClassCIE);
  if (srcDevice.IsEmpty() || srcColors.IsEmpty()) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, "the named colours are incomplete");
  }

  BVMatrix device = srcDevice, measured = srcColors;
  if (run_.device.GetCols() == 0 && run_.measured.GetCols() == srcColors.GetCols()) {
    Log("CalcOptNamedColorProfile() missing profiling DCS data, using SrcProfile DCS instead");
    measured = run_.measured;
  } else {
    Log("CalcOptNamedColorProfile() find matching DCS colors in SrcProfile and profiling data");
    const i32 count = TakeMeasured(device, run_.device, run_.measured, measured);
    Log(BVString::Format("CalcOptNamedColorProfile() found %d colors to optimize", count).CStr());
  }
  // Colours that the options take out of the measurements stay as the list has them.
  BVMatrix usedDevice = device, usedColors = measured, adaptation;
  ProcessDataOptions(usedDevice, usedColors, adaptation, nullptr);
  if (usedDevice.GetCols() == device.GetCols()) {
    device = usedDevice;
    measured = usedColors;
  }

  BVMatrix targets = srcColors, aims;
  if (intent != kIntentAbsolute && intent != kIntentBVAbsolute) {
    Log("CalcOptNamedColorProfile() handle rendering intent");
    const u32 type = model->GetSrcType();
    const BVVector black =
        press ? press->GetBlackPointTag(true) : model->Apply(BVColors::GetBlack(type));
    const BVVector white =
        press ? press->GetWhitePoint(true) : model->Apply(BVColors::GetWhite(type));
    targets = MoveToPaper(black, white, intent, device, measured, targets);
  }
  BVColorOptimizer optimizer(method, limit);
  optimizer.SetTrafoAndResetCache(model.Get(), false);
  chart.SetData(optimizer.InvertColorList(srcDevice, measured, targets, aims, &part),
                BVColorChart::kReplaceType | BVColorChart::kNameChannels);

  const BVPtr<BVICCProfileAuto> profile = BVNew<BVICCProfileAuto>();
  SetMeasurementTags(*profile, device, measured, kProcessedData);
  SetHeaderAndTags(*profile);
  profile->SetNamedColors(chart);
  CalcColorants(*profile, kSrcColorants, model, press.GetOrNull());
  *result_ = *profile;
}
