// One calculation from its options to the finished profile.
#include "base/core/Error.h"
#include "base/core/Version.h"
#include "base/platform/Ticks.h"
#include "chart/model/ColorChart.h"
#include "color/space/ColorTrafo.h"
#include "device/profile/DefaultProfiles.h"
#include "device/profile/SaveProfile.h"
#include "icc/display/MonitorMgr.h"
#include "icc/profile/ProfileSettings.h"
#include "profiler/calc/Profiler.h"
#include "profiler/quality/ICCProfileTest.h"

namespace {

constexpr char kSource[] = "BVTNRProfiler";

// Takes measurements out of a text, of the class or what else there is.
void ReadChart(const BVString& text, u32 typeClass, BVMatrix& colors) {
  if (text.IsEmpty()) return;
  const BVColorChart chart(text);
  colors = chart.GetData(typeClass);
  if (colors.IsEmpty()) colors = chart.GetData(0);
}

}  // namespace

void BVTNRProfiler::CalcProfile(BVProgress* progress) {
  PrepareData();
  const BVString type = GetOption("ProfileType", "Printer", true);
  const u32 start = GetTicks();
  result_ = BVNew<BVICCProfile>();
  constexpr i32 kVersions = BVICCProfile::kVersion2 | BVICCProfile::kVersion4;
  if ((GetOption("ProfileFormat", "2", true).ToInt() & kVersions) == BVICCProfile::kVersion4) {
    result_->UpdateDescriptionTags(BVICCProfile::kVersion4);
  }

  const struct {
    const char* name;
    void (BVTNRProfiler::*calculate)(BVProgress*);
  } kTypes[] = {
#define BV_PROFILE_TYPE(name, Calculate) {name, &BVTNRProfiler::Calculate},
      BV_PROFILE_TYPES(BV_PROFILE_TYPE)
#undef BV_PROFILE_TYPE
  };
  const auto* row = std::begin(kTypes);
  while (row != std::end(kTypes) && type.CompareNoCase(row->name) != 0) ++row;
  if (row == std::end(kTypes)) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, "no such type of profile");
  }
  (this->*row->calculate)(progress);

  FilterProfileTables();
  SetOption("ProfilingTime", BVString::Format("%.2f", GetTicksSince(start) * 0.001));
  SetProfilerInfo(*result_);
  if (GetOption("SaveProfilerEvents", "1", true).ToInt() != 0 && !events_.GetEvents().IsEmpty()) {
    result_->SetTextTag(FourCC("evts"), events_.GetEventsText());
  }
}

void BVTNRProfiler::PrepareData() {
  ReadChart(GetOption("DCSData"), kClassDevice, device_);
  ReadChart(GetOption("PCSData"), kClassCIE, measured_);
  const BVString type = GetOption("DCSDataType");
  if (device_.GetType() == kColorCMY && type == "RGB") {
    device_ = ConvertColors(kColorRGB, device_);
  } else if (device_.GetType() == FourCC("4CLR") && type == "CMYK") {
    device_.SetType(kColorCMYK);
  }
}

void BVTNRProfiler::SetHeaderAndTags(BVICCProfile& profile) {
  BVICCHeader& header = profile.GetHeader();
  const auto getSignature = [this](const char* key, const char* defaultValue) {
    const BVString text = GetOption(key, defaultValue);
    return text.IsEmpty() ? 0 : text.ToSignature();
  };
  const auto getBits = [this](const char* key) {
    return static_cast<u32>(GetOption(key, "0").ToInt64());
  };
  header.version = result_->GetHeader().version;
  profile.SetCopyright(GetOption("Copyright", GetProfileCopyright()));
  profile.SetDescription(GetOption("Description", "Untitled.icc"));
  header.creator = getSignature("Creator", "Bnvt");
  header.manufacturer = getSignature("Manufacturer", "");
  header.flags = getBits("Flags");
  if (!GetOption("Model").IsEmpty()) header.model = getSignature("Model", "");
  header.attributes[0] = getBits("Attributes0");
  header.attributes[1] = getBits("Attributes1");
  if (!GetOption("Rendering").IsEmpty()) profile.SetRenderingIntent(GetRendering(0));
  const BVString info = GetOption("ProfileInfo");
  if (!info.IsEmpty()) profile.SetTextTag(FourCC("info"), info);
  SetMeasurementTags(profile, device_, measured_, kOwnData);
}

void BVTNRProfiler::SetMeasurementTags(BVICCProfile& profile, const BVMatrix& device,
                                       const BVMatrix& measured, u32 mask) {
  const u32 mode = static_cast<u32>(GetIntOption("SaveProfilerData")) & mask;
  const i32 count = device.GetCols(), measuredCount = measured.GetCols();
  if (!mode || (!count && !measuredCount)) return;
  if (count && measuredCount && count != measuredCount) return;
  constexpr struct {
    u32 bits, signature;
  } kTags[] = {{1 | 4, FourCC("targ")}, {2 | 8, FourCC("trg2")}};
  try {
    const BVString text = BVColorChart(device, measured).WriteIT8();
    for (const auto& [bits, signature] : kTags) {
      if (mode & bits) profile.SetTextTag(signature, text);
    }
  } catch (const BVError&) {
    // The profile is good without them.
  }
}

void BVTNRProfiler::SetProfilerInfo(BVICCProfile& profile) {
  enum : i32 { kNone = 0, kHiddenOptions = 2 };
  const i32 mode = GetOption("SaveProfilerInfo", "1", true).ToInt();
  if (mode == kNone) return;
  if (GetIntOption("CalcProfileStatistic") != 0) {
    try {
      SetStatistic(profile);
    } catch (const BVError&) {
      // The profile is good without it.
    }
  }
  BVDataBase info(options_);
  info.SetString("ProfilerVersion", kVersionText);
  // Measurements and profiles have tags of their own.
  for (const char* key :
       {"ProfileInfo", "DCSData", "PCSData", "SrcProfileData", "DstProfileData", "RefProfileData",
        "Dst2DstProfileData", "AbstProfileData", "DLMergeProfile"}) {
    info.Remove(key);
  }
  info.SortByKey();
  for (i32 i = info.GetCount() - 1; i >= 0; --i) {
    const bool isEmpty = !info.GetSubDataBaseAt(i) && info.GetValueAt(i).IsEmpty();
    const bool isHidden = info.GetKeyAt(i).GetAt(0) == '.' && !(mode & kHiddenOptions);
    if (isEmpty || isHidden) info.RemoveAt(i);
  }
  ::SetProfileSettings(profile, info, false);
}

// How good the profile is, an option for each test.
void BVTNRProfiler::SetStatistic(const BVICCProfile& profile) {
  BVICCProfileTest test(BVNew<BVICCProfile>(profile).Get(), false);
  test.RunTest(kTestStandard);
  BVDataBase results;
  test.GetResults(results);
  const BVDataBase* const tests = results.FindSubDataBase("Tests");
  for (i32 i = 0; tests && i < tests->GetCount(); ++i) {
    const BVDataBase* const entry = tests->GetSubDataBaseAt(i);
    if (entry) options_.SetString(entry->GetString("Name"), entry->GetString("ResultText"));
  }
}

void BVTNRProfiler::SaveProfile(const BVFileSpec& file) {
  const u32 kind = file.GetFileKind();
  if (kind == BVFileSpec::kText || kind == BVFileSpec::kCurves) {
    return ::SaveProfile(*result_, file, 0);
  }
  result_->SetDescription(GetOption("Description", file.GetName()));
  // In its own version: perceptual tables of version 4 count on another black.
  result_->WriteFile(file, BVICCProfile::kKeepVersion, true, true);
  const BVString monitor = GetOption("MntrID");
  if (result_->GetDeviceClass() == FourCC("mntr") && !monitor.IsEmpty()) {
    SetMonitorProfile(file, monitor.ToInt());
  }
}
