// A job that saves ink: a link from a CMYK profile to itself, which prints black in place of the
// gray that the other inks make.
#pragma once

#include "profiler/calc/ProfilerSettings.h"

class LumeqInkSaveSettings : public ProfilerSettings {
 public:
  // Reads the profile. It tells how much ink there is, where the settings leave that to it.
  void SetSrcProfile(const BVFileSpec& file);

  void LoadPreset(const BVDataBase& preset) override;
  void ReadFromProfiler(BVTNRProfiler& profiler) override;
  BVDataBase BuildProfilerOptions() override;

 private:
  enum Options : u32 {
    kProtectMore = 1,       // mixtures of two inks too
    kProtectSkinTones = 2,  // and other browns
    kLockLowTotals = 4,     // an ink total below 200 % holds for all colours
  };
  enum Mode : i32 { kByStrength = 0, kByTolerance = 1, kOldStrong = 2, kOldMaximum = 3 };
  struct Job {
    i32 mode = kByStrength, options = 0;
    double replaceCMY = 1, tolerance = 0;
    i32 blackStart = 0, blackWidth = 100;
    BVString inkTotal;  // a number and the name of a black-point mode
    i32 hasOwnExceptions = 0;
    BVString exceptions;  // lines with a name, a colour and whether it counts, and tabs between
  };

  template <class GetValue>
  void ReadFields(GetValue getValue);
  void UpdateInkSaveMode();
  void TakeInkTotalOfProfile();
  BVString GetExceptionList() const;
  BVString GetCustomExceptions() const;
  void SetInkLimits(BVDataBase& options) const;

  BVFileSpec profile_;
  BVVector profileBlack_;
  double profileTotal_ = 0;
  Job job_;
};
