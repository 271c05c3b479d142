// Printer profiles made of others: brought to how the press prints now, with more inks, with other
// tables, or as a preview of what a profile does.
#include "base/core/Error.h"
#include "base/core/Progress.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/curve/CalcColorLinearization.h"
#include "color/space/Colors.h"
#include "device/ink/SubtractiveInkTrafo.h"
#include "device/model/ColorInterpolation.h"
#include "device/profile/DefaultProfiles.h"
#include "device/profile/FilterICCProfile.h"
#include "icc/tag/ICC4LutTag.h"
#include "icc/tag/ICCLutTag.h"
#include "profiler/calc/Profiler.h"

namespace {

constexpr char kSource[] = "BVTNRProfiler";

// A copy: whoever handed the profile over keeps it as it was, and may calculate again.
BVPtr<BVICCProfile> CopyProfile(BVTNRProfiler& profiler, const char* key) {
  const BVPtr<BVICCProfile> profile = profiler.GetProfileRef(key);
  if (!profile) BVRaise(BVError::ArgErr, kSource, __LINE__, "there is no profile to start from");
  return BVNew<BVICCProfile>(*profile);
}

// Whether there is such a table. One that cannot be changed is an error: better than a profile of
// which a part is new.
bool CheckTable(const BVICCProfile& profile, u32 signature) {
  const BVICCTag* tag = profile.FindTag(signature);
  if (tag && !BVCast<BVICCLutTag>(tag) && !BVCast<BVICC4LutTag>(tag)) {
    BVRaise(BVError::UndefProc, kSource, __LINE__, "tables of this kind cannot be changed");
  }
  // A missing table is no error here: the caller decides whether it can do without.
  return tag;
}

// A change leads from the colours on a side of a table to others of their kind.
void CheckChannels(const BVTrafo& change, u32 type) {
  const i32 channels = BVColors::GetChannelCount(type);
  // Both ends must fit, because the values stay on the same side of the table. For CMYK a change
  // with 4 channels in and 4 out passes, while a model from CMYK to Lab, with 4 in and 3 out, does
  // not.
  if (change.GetSrcDim() == channels && change.GetDstDim(channels) == channels) return;
  BVRaise(BVError::ArgErr, kSource, __LINE__,
          "the new data have other channels than the side of the table that they are to change");
}

// The version stays: it tells what the tables mean.
void SetHeaderOfTables(BVTNRProfiler& profiler, BVICCProfile& profile) {
  // SetHeaderAndTags works on the whole header, so the version is taken out before and put back
  // after it.
  const u32 version = profile.GetHeader().version;
  profiler.SetHeaderAndTags(profile);
  profile.GetHeader().version = version;
}

}  // namespace

// Compares how the profile says the press printed with how it prints now, and puts the difference
// as one curve per ink in front of the tables from the device and behind those to it. The colours
// inside the tables are left as they are.
void BVTNRProfiler::CalcLinearizePrtrProfile(BVProgress*) {
  const BVPtr<BVICCProfile> profile = CopyProfile(*this, "RefProfile");
  if (profile->GetColorSpace() != run_.device.GetType()) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, "the measurements are of another device");
  }
  bool hasTables = false;
  // The operator |= does not stop at the first table that is found, so each of them is checked
  // before anything is changed.
  for (const u32 signature : kTablesFromDevice) hasTables |= CheckTable(*profile, signature);
  for (const u32 signature : kTablesToDevice) hasTables |= CheckTable(*profile, signature);
  if (!hasTables) BVRaise(BVError::ArgErr, kSource, __LINE__, "the profile has no tables");
  BVMatrix device = run_.device, measured = run_.measured, adaptation;
  ProcessDataOptions(device, measured, adaptation, nullptr);
  SetMeasurementTags(*profile, device, measured, kProcessedData);
  // Absolute, because the measurements include the paper, too. It has to describe the press as it
  // was, so it is taken before the filter touches the tables.
  const BVPtr<BVTrafo> press = profile->GetForwardTrafo(kIntentAbsolute);
  if (!press) BVRaise(BVError::PtrInvalid, kSource, __LINE__, "the profile is no device's");

  // Both lead from even tones to what the device needs for them.
  BVColorLinearization then(device.GetType()), now(device.GetType());
  // Both calculations use the same device values and differ in the colours alone, so a press that
  // did not change gives curves that cancel out.
  BVCalcColorLinearization(device, press->ApplyMatrix(device), 0).Calc(&then);
  BVCalcColorLinearization(device, measured, 0).Calc(&now);
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(then);
  // Inverted, the old curves lead from old device values to even tones, and the new ones lead on
  // to what is needed now. If a tone of 50 took 40 then and takes 45 now, a 40 from the table
  // becomes 50 and then 45.
  curves->InvertCurves();
  curves->ConcatCurves(&now);

  BVVector black, white;
  CalcBlackAndWhitePoint(device, measured, black, white, 0);
  profile->SetXYZTag(FourCC("wtpt"), white);
  BVFilterICCProfile filter;
  filter.SetProfile(profile.Get(), false);
  filter.SetTrafo(curves.Get(), false);
  for (const u32 signature : kTablesToDevice) filter.FilterLutTag(signature, false);
  // The filter works with this same object, so the tables to the device have to be finished before
  // it is inverted. Tables from the device need the opposite way: today's 45 has to be looked up
  // as the 40 of old.
  curves->InvertCurves();
  for (const u32 signature : kTablesFromDevice) filter.FilterLutTag(signature, true);

  SetHeaderOfTables(*this, *profile);
  CalcColorants(*profile, kSrcColorants, nullptr, profile.Get());  // the inks keep their names
  *result_ = *profile;
}

void BVTNRProfiler::CalcMergePrtrProfile(BVProgress* progress) {
  const BVPtr<BVTrafo> press = NewProfileDataTrafo("RefProfile", kIntentAbsolute);
  if (!press) BVRaise(BVError::ArgErr, kSource, __LINE__, "there is no profile of the press");
  CheckMeasurements();
  // The merged model takes the place of the measurements' press in run_, and the usual calculation
  // of a printer profile does the rest. The profile therefore has the channels of the new
  // measurements.
  run_.trafo = mergedPress_ = NewMergedPress(press);
  CalcPrtrProfile(progress);
}

BVPtr<BVTrafo> BVTNRProfiler::NewMergedPress(const BVPtr<BVTrafo>& press) {
  constexpr i32 kAllInks = -1;
  const auto getInt = [this](const char* key) {
    return static_cast<u32>(GetOption(key, "0", true).ToInt());
  };
  BVMatrix device = run_.device, measured = run_.measured, adaptation;
  ProcessDataOptions(device, measured, adaptation, nullptr);
  // More inks than the press has are welcome, fewer are not: a press with 4 needs at least 4 rows
  // of device values.
  if (press && device.GetRows() < press->GetSrcDim()) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, "the measurements have fewer inks than the press");
  }
  const BVPtr<BVMergeInk2ColorTrafo> model = NewMergeInks(press, device, measured);
  // The fit comes before the options are applied, so these adjust the fitted model and do not
  // influence the fit.
  model->Fit(device, measured,
             BVSubtractiveInkTrafo::kFitToneCurves | BVSubtractiveInkTrafo::kFitOpacity |
                 BVSubtractiveInkTrafo::kFitScatter | BVSubtractiveInkTrafo::kFitOrder);
  model->SetSubstrateMode(kAllInks, getInt("MixInkMode"));
  model->SetInkOpacity(kAllInks, 0.01 * GetNumberOption("MixInkOpacity", "0", true));
  model->SetInkMode(kAllInks, getInt("MixInkCurveType"));
  // The correction is 0 while CalcToneCurve runs for a press that got further inks. The wanted one
  // follows as a fraction, 50 becoming 0.5, and so has no part in that calculation.
  model->SetCurveCorrection(kAllInks, 0);
  if (press && device.GetRows() > press->GetSrcDim()) model->CalcToneCurve(nullptr, -1, -1);
  model->SetCurveCorrection(kAllInks, 0.01 * GetNumberOption("MixInkCurveCorrection", "0", true));
  return model;
}

void BVTNRProfiler::CalcEditProfile(BVProgress* progress) {
  // Bits that can be combined: a mode of 5 changes the input curves and the colours of the table,
  // and 0 leaves the table alone.
  enum : i32 { kInputCurves = 1, kOutputCurves = 2, kColors = 4 };
  BVSubProgress part(progress, 0, 1);
  const BVPtr<BVICCProfile> profile = CopyProfile(*this, "SrcProfile");
  BVPtr<BVTrafo> change = GetModel();
  // A transform that was set comes first, then measurements, then RefProfile. If there is none of
  // them, change stays null and the channel checks below are skipped.
  if (!change && run_.device.GetCols() == 0) {
    change = NewProfileDataTrafo("RefProfile", kIntentAbsolute);
  } else if (!change) {
    BVMatrix device = run_.device, measured = run_.measured, adaptation;
    ProcessDataOptions(device, measured, adaptation, nullptr);
    change = NewColorInterpolationTrafo(device, measured, kCoarseModel, 0, &part);
    SetMeasurementTags(*profile, device, measured, kProcessedData);
  }
  BVFilterICCProfile filter;
  filter.SetProfile(profile.Get(), false);
  filter.SetTrafo(change.GetOrNull(), false);
  const struct {
    u32 signature;
    const char* key;
  } kTables[] = {
      {FourCC("A2B0"), "A2B0EditMode"}, {FourCC("A2B1"), "A2B1EditMode"},
      {FourCC("A2B2"), "A2B2EditMode"}, {FourCC("B2A0"), "B2A0EditMode"},
      {FourCC("B2A1"), "B2A1EditMode"}, {FourCC("B2A2"), "B2A2EditMode"},
  };
  for (const auto& [signature, key] : kTables) {
    const i32 mode = GetIntOption(key);
    if (mode != 0 && CheckTable(*profile, signature) && change) {
      // The first letter of the signature is its highest byte, so A2B0 counts as leading from the
      // device and B2A0 as leading to it.
      const bool fromDevice = signature >> 24 == 'A';
      const u32 device = profile->GetColorSpace(), colors = profile->GetPCS();
      if (mode & kInputCurves) CheckChannels(*change, fromDevice ? device : colors);
      // Output curves and table colours both act on the output side, so either bit asks for this
      // check. With B2A0 of a CMYK profile the change must lead from 4 channels to 4.
      if (mode & ~kInputCurves) CheckChannels(*change, fromDevice ? colors : device);
    }
    if (mode & kInputCurves) filter.FilterLutTag(signature, true);
    if (mode & kOutputCurves) filter.FilterLutTag(signature, false);
    if (mode & kColors) filter.FilterLutTagValues(signature, true);
  }
  *result_ = *profile;
}

void BVTNRProfiler::CalcPreviewProfile(BVProgress* progress) {
  // No copy is needed here: the source is just read, and the simulation is a profile of its own.
  const BVPtr<BVICCProfile> source = GetProfileRef("SrcProfile");
  if (!source) BVRaise(BVError::ArgErr, kSource, __LINE__, "there is no profile to preview");
  if (source->GetDeviceClass() == FourCC("nmcl")) {
    BVRaise(BVError::PtrInvalid, kSource, __LINE__, "named colours have no preview");
  }
  const BVPtr<BVICCProfile> profile = MakeSimulationProfile(*source, progress);
  SetHeaderOfTables(*this, *profile);
  *result_ = *profile;
}
