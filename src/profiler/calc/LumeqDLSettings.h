// A job that links two devices: how colours are rendered, what becomes of black, how much ink is
// printed, and which colours keep rules of their own.
#pragma once

#include "profiler/calc/ProfilerSettings.h"

class LumeqDLSettings : public ProfilerSettings {
 public:
  // They read the profiles. That of the destination gives the inks, where the settings want them
  // from it.
  void SetSrcProfile(const BVFileSpec& file);
  void SetDstProfile(const BVFileSpec& file);
  // Custom generations of inks are files, which settings in a text cannot name.
  void LimitMultiColorMode();

  void LoadPreset(const BVDataBase& preset) override;
  void ReadFromProfiler(BVTNRProfiler& profiler) override;
  BVDataBase BuildProfilerOptions() override;

 private:
  // All that a preset sets anew.
  struct Job {
    BVString inkMax = "100 100 100 100 Auto", blackTAC, inkTotal, blackGeneration = "GCRSmooth";
    i32 linkType = 0;
    i32 rendering = 14, rendering2 = 16, mergeFactor = 0;  // intents, and percent of the second
    i32 colorCorrectionMode = 1, colorCorrection = 0, grayCorrection = 0;
    i32 blackStart = 0, blackWidth = 100, compensateTAC = 0;
    i32 multiColorMode = 1;
    i32 firstDotMode = -1, firstDot = 0;  // below 0 an old form, with the mode in the dot's sign
    u32 exceptions = 0x30000000, channelsActive = 0xFFFF;
    double exceptionRange = 0, inkRange = 0.2;
    double replaceCMY = 1, addBlack = 0, addCMY = 0;
    double bypassBlack = 100;  // below 0 the link finds out
    BVFileSpec correction;     // a device link behind the destination, or an abstract profile
  };
  // A setting, its key in presets, and the profiler's name for it where that differs.
  template <class T>
  struct Field {
    T Job::*member;
    const char *key, *option;
    bool isOfJob;
  };
  static const Field<i32> kNumbers[];
  static const Field<double> kParts[];
  static const Field<BVString> kTexts[];

  void Complete();
  void Normalize();
  void NormalizeLinkType();
  void NormalizeExceptions();
  void NormalizeInkMax();
  void TakeDstProfileInkLimits();
  bool HasExtraInks() const;
  void SetCorrectionOptions(BVDataBase& options) const;
  void SetExceptionOptions(BVDataBase& options) const;
  void SetFirstDotOptions(BVDataBase& options) const;
  void SetLinkTypeOptions(BVDataBase& options) const;
  void SetMultiColorOptions(BVDataBase& options) const;

  BVFileSpec source_, destination_;
  u32 srcType_ = 0, dstType_ = 0;
  Job job_;
};
