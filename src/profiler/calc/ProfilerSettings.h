// What a job needs to know, in the terms of the job, and the profiler's options that follow from
// it. Hosts hand a profiler such settings as one text, under "DeviceLinkProfileSettings" or
// "SaveInkProfileSettings"; presets are kept in the same form. A record is made for one call, and
// owns nothing.
#pragma once

#include "base/io/FileSpec.h"
#include "base/settings/DataBase.h"
#include "math/linear/Vector.h"

class BVTNRProfiler;

class ProfilerSettings {
 public:
  virtual ~ProfilerSettings() = default;

  // Entries of the text; keys that are unknown are ignored.
  virtual void LoadPreset(const BVDataBase& preset) = 0;
  // Options that are missing leave the settings as they are.
  virtual void ReadFromProfiler(BVTNRProfiler& profiler) = 0;
  virtual BVDataBase BuildProfilerOptions() = 0;
  void ApplyToProfiler(BVTNRProfiler& profiler);

  // Grid points of the link, or a preset for them: -2 and below a "ProfileSize", -1 the smallest.
  i32 sizeCode = -2;
  u32 profileFormat = 0, saveProfiles = 0;
  BVString creator;

 protected:
  // False for an option that is not set. Some belong to the job and not to the profiler: they are
  // looked for under the job's name first.
  static bool GetProfilerValue(BVTNRProfiler& profiler, const char* key, BVString& value,
                               bool isOfJob = false);
  // What all links begin with.
  BVDataBase BeginOptions(const BVFileSpec& source, const BVFileSpec& destination) const;
  static void SetNumber(BVDataBase& options, const char* key, double value);

  // The part of black, in percent, that takes over when `replace` percent of the other inks go.
  static double CalcAddedBlack(double replace, double blackStart);
  // Inks as texts tell them, in front of the name of a black-point mode.
  static BVString FormatInks(const BVVector& inks, const BVString& mode);
};
