/*
 * Turns the text of a job into profiler options. SetProfileSettings parses the text, picks a
 * settings class by the front part of the key and gives it the profiles that the profiler already
 * names. ApplyToProfiler then writes the built options back into the same profiler, so the profile
 * options must be set before the job.
 */
#include "profiler/calc/ProfilerSettings.h"

#include "base/core/Error.h"
#include "profiler/calc/LumeqDLSettings.h"
#include "profiler/calc/LumeqInkSaveSettings.h"
#include "profiler/calc/Profiler.h"

void ProfilerSettings::ApplyToProfiler(BVTNRProfiler& profiler) {
  const BVDataBase options = BuildProfilerOptions();
  for (i32 i = 0; i < options.GetCount(); ++i) {
    profiler.SetOption(options.GetKeyAt(i), options.GetValueAt(i));
  }
}

bool ProfilerSettings::GetProfilerValue(BVTNRProfiler& profiler, const char* key, BVString& value,
                                        bool isOfJob) {
  constexpr char kJobPrefix[] = "Config.";
  value = isOfJob ? profiler.GetOption(BVString(kJobPrefix) + key) : BVString();
  // An empty value counts as not set, so an empty "Config." entry falls back to the plain key.
  if (value.IsEmpty()) value = profiler.GetOption(key);
  return !value.IsEmpty();
}

BVDataBase ProfilerSettings::BeginOptions(const BVFileSpec& source,
                                          const BVFileSpec& destination) const {
  BVDataBase options;
  options.SetString("ProfileType", "DeviceLink");
  if (!creator.IsEmpty()) options.SetString("Creator", creator);
  options.SetString("ProfileFormat", BVString::Format("%u", profileFormat));
  // A code of -3 gives size 3, -1 gives 0, and 33 gives 1 together with a "GridA2B0" of 33.
  options.SetInt("ProfileSize", sizeCode < -1 ? -sizeCode : sizeCode == -1 ? 0 : 1);
  if (sizeCode > 0) options.SetInt("GridA2B0", sizeCode);
  options.SetString("SrcProfile", source.GetPath());
  options.SetString("DstProfile", destination.GetPath());
  options.SetString("SaveProfiles", BVString::Format("%u", saveProfiles));
  return options;
}

void ProfilerSettings::SetNumber(BVDataBase& options, const char* key, double value) {
  options.SetString(key, BVString::Format("%f", value));
}

double ProfilerSettings::CalcAddedBlack(double replace, double blackStart) {
  const double black = 0.0001 * replace * replace * replace;
  // Replacing 80 percent gives 51.2; with a start of 20 that becomes 31.2 * 100 / 80 = 39.
  // Replacing 50 gives 12.5, which is below that start, so 0. The test against 100 also keeps the
  // divisor from being zero.
  return black > blackStart && blackStart < 100 ? (black - blackStart) * 100 / (100 - blackStart)
                                                : 0;
}

BVString ProfilerSettings::FormatInks(const BVVector& inks, const BVString& mode) {
  return inks.ToText("%3.0f ").TrimChars(" ", false) + " " + mode;
}

void BVTNRProfiler::SetProfileSettings(const BVString& key, const BVString& value) {
  const BVString kind = key.RemoveSuffix("ProfileSettings");
  BVDataBase preset;
  preset.Parse(value);
  const auto getFile = [this](const char* option) {
    BVFileSpec file(GetOption(option));
    if (!file.HasName()) BVRaise(BVError::ArgErr, "Tintora/TintoraProfiler", __LINE__, option);
    return file;
  };
  if (kind == "DeviceLink") {
    const BVFileSpec source = getFile("SrcProfile"), destination = getFile("DstProfile");
    LumeqDLSettings settings;
    settings.SetSrcProfile(source);
    settings.SetDstProfile(destination);
    settings.LoadPreset(preset);
    settings.LimitMultiColorMode();
    settings.ApplyToProfiler(*this);
  } else if (kind == "SaveInk") {
    const BVFileSpec source = getFile("SrcProfile");
    LumeqInkSaveSettings settings;
    // The preset comes first here, because the profile supplies the ink total only where the
    // settings leave it open.
    settings.LoadPreset(preset);
    settings.SetSrcProfile(source);
    settings.ApplyToProfiler(*this);
  } else {
    BVRaise(BVError::UndefProc, "Tintora/TintoraProfiler", __LINE__, "no such kind of job");
  }
}
