// One calculation from its options to the finished profile.
#include "base/core/Error.h"
#include "base/core/Version.h"
#include "base/platform/Ticks.h"
#include "chart/model/ColorChart.h"
#include "chart/model/ColorSet.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/profile/DefaultProfiles.h"
#include "device/profile/SaveProfile.h"
#include "icc/display/MonitorMgr.h"
#include "icc/profile/ProfileSettings.h"
#include "measure/PatchPairs.h"
#include "profiler/calc/Profiler.h"
#include "profiler/quality/ICCProfileTest.h"

namespace {

// Takes a calculation from the settings to a finished profile and writes that to a file.
// PrepareData starts a fresh run from the settings and reads the charts, then the type picks the
// calculation from a table, and tables, settings and events are completed in this order. What
// belongs to one calculation lives in run_, while the settings, the event log and the last result
// outlast it. SaveProfile writes that last result, so a calculation has to come first.
constexpr char kSource[] = "BVTNRProfiler";

// The colours of a class, or what else there is.
BVMatrix GetColors(const BVColorChart& chart, u32 typeClass) {
  // The fallback may be of the wrong kind; CheckMeasurements tells by the type.
  const BVMatrix colors = chart.GetData(typeClass);
  return colors.IsEmpty() ? chart.GetData(0) : colors;
}

// What some calculation has told of itself. The settings of a profile hold it too, and come back
// with them. Names of options are single words.
bool IsFinding(const BVString& key) {
  // Examples are "ChannelOrder(Auto)", ".LastInkTotal" and "ProfilingTime". If they stayed, the
  // next profile would carry the findings of another one as its own.
  return key.Find(" ") >= 0 || key.Find("(") >= 0 || key.Find(".Last") == 0 ||
         key.Find("-Auto") >= 0 || key == "ProfilingTime" || key == "CalcBestMatch";
}

}  // namespace

void BVTNRProfiler::PrepareData() {
  // Replaces the whole state of the previous calculation, even of one that was broken off. It must
  // come before the charts are read into it.
  run_ = Run(settings_);
  // Backwards, since a removal moves the entries behind it.
  for (i32 i = run_.options.GetCount() - 1; i >= 0; --i) {
    if (IsFinding(run_.options.GetKeyAt(i))) run_.options.RemoveAt(i);
  }
  ReadCharts(run_.device, run_.measured);
}

void BVTNRProfiler::CalcProfile(BVProgress* progress) {
  // Profiles tell of their own making alone, and of the settings that were read for them.
  for (; pastEvents_ > 0; --pastEvents_) events_.RemoveFirst();
  // Counts the events on every way out, errors included. If 5 were there at the end and reading
  // settings adds 2, the next calculation removes the first 5 and keeps the 2.
  const struct EndOfEvents {
    ~EndOfEvents() { past = log.GetEvents().GetCount(); }
    const BVEventLog& log;
    i32& past;
  } end{events_, pastEvents_};

  PrepareData();
  // Only now, as PrepareData replaces run_ and would lose the pointer.
  run_.host = progress;
  // The progress belongs to the caller and may be gone after the call, so the pointer is cleared
  // even when an error is raised.
  const struct EndOfWork {
    ~EndOfWork() { run.host = nullptr; }
    Run& run;
  } endOfWork{run_};
  const BVString type = GetOption("ProfileType", "Printer", true);
  const u32 start = GetTicks();
  // The old result is dropped before the work starts; after an error it does not come back.
  result_ = BVNew<BVICCProfile>();
  constexpr i32 kVersions = BVICCProfile::kVersion2 | BVICCProfile::kVersion4;
  // Version 4 is made only if it is asked for alone; with both bits or neither, the new profile
  // stays as it was made.
  if ((GetOption("ProfileFormat", "2", true).ToInt() & kVersions) == BVICCProfile::kVersion4) {
    result_->UpdateDescriptionTags(BVICCProfile::kVersion4);
  }

  // The list of types is a macro that pairs each name with its method, so a new type is added
  // there and not here.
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
  // The search ignores case, and an unknown name is an error rather than a printer profile.
  if (row == std::end(kTypes)) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, "no such type of profile");
  }
  (this->*row->calculate)(progress);

  FilterProfileTables();
  // Noted before the settings are written, or the profile would lack it.
  NoteOption("ProfilingTime", BVString::Format("%.2f", GetTicksSince(start) * 0.001));
  SetProfilerInfo(*result_);
  // The events come last, so that those of the steps above are included.
  if (GetOption("SaveProfilerEvents", "1", true).ToInt() != 0 && !events_.GetEvents().IsEmpty()) {
    result_->SetTextTag(FourCC("evts"), events_.GetEventsText());
  }
}

void BVTNRProfiler::ReadCharts(BVMatrix& device, BVMatrix& measured) {
  const BVString deviceText = GetOption("DCSData"), text = GetOption("PCSData");
  // One text for both halves is parsed once.
  const BVColorChart deviceChart(deviceText),
      chart = text == deviceText ? deviceChart : BVColorChart(text);
  // Without a text, the matrices keep what the run already holds.
  if (!deviceText.IsEmpty()) device = GetColors(deviceChart, kClassDevice);
  if (!text.IsEmpty()) measured = GetColors(chart, kClassCIE);
  const bool areHalves = deviceChart.FindColorType(kClassDevice) && chart.FindColorType(kClassCIE);
  // Halves from different texts may list their patches differently, so they are matched first.
  // Within one text they belong together already.
  if (areHalves && !(text == deviceText)) {
    const BVPatchPairs pairs = FindPatchPairs(deviceChart, chart);
    // If 96 of 100 device patches find a partner, both sides shrink to these 96. Without any pair,
    // both stay as they were read.
    const bool isComplete = pairs.first.GetCount() == device.GetCols();
    // Lists of named colours must keep their names.
    if (isComplete ||
        (pairs.first.GetCount() > 0 && !(GetOption("ProfileType") == "NamedColors"))) {
      device = SelectPatches(device, pairs.first);
      measured = SelectPatches(measured, pairs.second);
    }
  }
  ApplyDataType(device);
}

void BVTNRProfiler::ApplyDataType(BVMatrix& device) {
  const BVString type = GetOption("DCSDataType");
  if (device.GetType() == kColorCMY && type == "RGB") {
    // The first case converts the values, the second only changes the type and leaves the amounts
    // alone.
    device = ConvertColors(kColorRGB, device);
  } else if (device.GetType() == FourCC("4CLR") && type == "CMYK") {
    device.SetType(kColorCMYK);
  }
}

// Empty halves pass, since some calculations need only one of them or none. The counts are
// compared only where both are there.
void BVTNRProfiler::CheckMeasurements() const {
  if (run_.device.GetCols() > 0 && !BVColors::IsDeviceType(run_.device.GetType())) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, "the measurements have no device values");
  }
  if (run_.measured.GetCols() > 0 && !BVColors::IsCIEType(run_.measured.GetType())) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, "there are device values, but no measurements");
  }
  const i32 count = run_.device.GetCols(), measuredCount = run_.measured.GetCols();
  if (count > 0 && measuredCount > 0 && count != measuredCount) {
    BVRaise(
        BVError::ArgErr, kSource, __LINE__,
        BVString::Format("%d patches were printed, but %d measured", count, measuredCount).CStr());
  }
}

void BVTNRProfiler::SetHeaderAndTags(BVICCProfile& profile) {
  BVICCHeader& header = profile.GetHeader();
  // An empty text gives 0, which means not set in an ICC header.
  const auto getSignature = [this](const char* key, const char* defaultValue) {
    const BVString text = GetOption(key, defaultValue);
    return text.IsEmpty() ? 0 : text.ToSignature();
  };
  // Read with 64 bits, because a value with the top bit set, such as 2147483648, does not fit a
  // signed 32-bit number.
  const auto getBits = [this](const char* key) {
    return static_cast<u32>(GetOption(key, "0").ToInt64());
  };
  // The profile may be another one than the result, so it takes over the version chosen in
  // CalcProfile.
  header.version = result_->GetHeader().version;
  profile.SetCopyright(GetOption("Copyright", GetProfileCopyright()));
  profile.SetDescription(GetOption("Description", "Untitled.icc"));
  header.creator = getSignature("Creator", "Bnvt");
  header.manufacturer = getSignature("Manufacturer", "");
  header.flags = getBits("Flags");
  // Without the option, the model in the header stays. The manufacturer above is overwritten with
  // 0 in that case.
  if (!GetOption("Model").IsEmpty()) header.model = getSignature("Model", "");
  header.attributes[0] = getBits("Attributes0");
  header.attributes[1] = getBits("Attributes1");
  if (!GetOption("Rendering").IsEmpty()) profile.SetRenderingIntent(GetRendering(0));
  const BVString info = GetOption("ProfileInfo");
  if (!info.IsEmpty()) profile.SetTextTag(FourCC("info"), info);
  SetMeasurementTags(profile, run_.device, run_.measured, kOwnData);
}

void BVTNRProfiler::SetMeasurementTags(BVICCProfile& profile, const BVMatrix& device,
                                       const BVMatrix& measured, u32 mask) {
  // The mask limits the option to the data that the caller hands over.
  const u32 mode = static_cast<u32>(GetIntOption("SaveProfilerData")) & mask;
  const i32 count = device.GetCols(), measuredCount = measured.GetCols();
  if (!mode || (!count && !measuredCount)) return;
  // Patches that do not pair up cannot share one table, so no tag is written.
  if (count && measuredCount && count != measuredCount) return;
  // Two bits lead to each tag: a mode of 6 has 4 for the first and 2 for the second, and writes
  // both.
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

namespace {

// Measurements and profiles have tags of their own.
bool IsStoredElsewhere(const BVString& key) {
  // "DCSData" and "PCSData" lose their suffix here and so count as data. SaveProfilerData ends
  // alike, but is a plain option.
  const bool isData = !(key.RemoveSuffix("Data") == key) && !(key == "SaveProfilerData");
  return isData || key == "ProfileInfo" || key == "DLMergeProfile";
}

void WriteSettings(BVICCProfile& profile, const BVDataBase& options, bool withHidden) {
  BVDataBase info(options);
  info.SetString("ProfilerVersion", kVersionText);
  info.SortByKey();
  for (i32 i = info.GetCount() - 1; i >= 0; --i) {
    const BVString key = info.GetKeyAt(i);
    // An entry with a database below it has no text of its own and must not pass for empty.
    const bool isEmpty = !info.GetSubDataBaseAt(i) && info.GetValueAt(i).IsEmpty();
    const bool isHidden = key.GetAt(0) == '.' && !withHidden;
    if (isEmpty || isHidden || IsStoredElsewhere(key)) info.RemoveAt(i);
  }
  SetProfileSettings(profile, info, false);
}

}  // namespace

void BVTNRProfiler::SetProfilerInfo(BVICCProfile& profile) {
  enum : i32 { kNone = 0, kHiddenOptions = 2 };
  // 0 writes nothing and 1 leaves hidden options out, while the bit 2 adds them.
  const i32 mode = GetOption("SaveProfilerInfo", "1", true).ToInt();
  if (mode == kNone) return;
  const auto write = [&] { WriteSettings(profile, run_.options, mode & kHiddenOptions); };
  write();
  if (GetIntOption("CalcProfileStatistic") == 0) return;
  try {
    // The tests judge a profile by its settings.
    NoteStatistic(profile);
    // Written again, now with the test results. If a test fails with an error, the settings from
    // the first time remain.
    write();
  } catch (const BVError&) {
    // The profile is good without it.
  }
}

// How good the profile is, an option for each test.
void BVTNRProfiler::NoteStatistic(const BVICCProfile& profile) {
  // The tests get a copy, so they work apart from the profile that is being finished.
  BVICCProfileTest test(BVNew<BVICCProfile>(profile).Get(), false);
  test.RunTest(kTestStandard);
  BVDataBase results;
  test.GetResults(results);
  const BVDataBase* const tests = results.FindSubDataBase("Tests");
  // Without a list of tests, nothing is noted.
  for (i32 i = 0; tests && i < tests->GetCount(); ++i) {
    const BVDataBase* const entry = tests->GetSubDataBaseAt(i);
    if (entry) NoteOption(entry->GetString("Name"), entry->GetString("ResultText"));
  }
}

void BVTNRProfiler::SaveProfile(const BVFileSpec& file) {
  const u32 kind = file.GetFileKind();
  if (kind == BVFileSpec::kText || kind == BVFileSpec::kCurves) {
    // The leading colons are needed, since the method of the same name hides the free function.
    return ::SaveProfile(*result_, file, 0);
  }
  // Without the option, the profile is called after its file; this changes the result in memory
  // too.
  result_->SetDescription(GetOption("Description", file.GetName()));
  // In its own version: perceptual tables of version 4 count on another black.
  result_->WriteFile(file, BVICCProfile::kKeepVersion, true, true);
  // Only a monitor profile is assigned to a display, and only after the file has been written, as
  // the system is given the file.
  const BVString monitor = GetOption("MntrID");
  if (result_->GetDeviceClass() == FourCC("mntr") && !monitor.IsEmpty()) {
    SetMonitorProfile(file, monitor.ToInt());
  }
}
