/*
 * Turns the settings for saving ink on one device into options for a link that leads from a
 * profile to itself. LoadPreset and ReadFromProfiler fill the shared job_ through ReadFields, and
 * BuildProfilerOptions writes it out together with the exceptions and the ink limits.
 * SetSrcProfile keeps the total and the black of the profile, so that a preset loaded later can
 * still take its ink total from there. Older modes are translated while reading, so the writing
 * code has just two modes to deal with.
 */
#include "profiler/calc/LumeqInkSaveSettings.h"

#include <algorithm>

#include "color/cie/ICCIntent.h"
#include "color/separation/ColorSeparation.h"
#include "color/space/Colors.h"
#include "color/space/InkLimitTrafo.h"
#include "device/inverse/AutoSeparation.h"
#include "icc/profile/ICCProfile.h"
#include "link/DeviceLinkParams.h"
#include "link/ExceptionFlags.h"
#include "profiler/calc/Profiler.h"

void LumeqInkSaveSettings::SetSrcProfile(const BVFileSpec& file) {
  BVICCProfile profile;
  profile.ReadFile(file);
  profile_ = file;
  profileTotal_ = 400;
  profileBlack_ = profile.CalcDeviceBlack(kIntentPerceptual, &profileTotal_);
  LimitInkTotal(profileBlack_, profileTotal_, true);
  TakeInkTotalOfProfile();
}

// The number is replaced but the word behind it stays, so that another profile can put in its own
// total later. A total with a different word, or with none, is left alone.
void LumeqInkSaveSettings::TakeInkTotalOfProfile() {
  const i32 mode = GetBlackPointMode(job_.inkTotal, -1);
  if (profileTotal_ <= 0 ||
      (mode != kBlackPointAuto && mode != kBlackPointProfile && mode != kBlackPointAutoProfile)) {
    return;
  }
  job_.inkTotal = BVString::Format("%3.0f ", profileTotal_) + GetBlackPointModeName(mode);
}

// Reads all that `getValue` finds.
template <class GetValue>
void LumeqInkSaveSettings::ReadFields(GetValue getValue) {
  // The rows refer to members of job_, so reading through the table writes straight into the job.
  // A key that is not found leaves its member unchanged.
  const struct {
    const char* key;
    i32& value;
    bool isOfJob;
  } kNumbers[] = {{"InkSaveMode", job_.mode, true},
                  {"InkSaveOptions", job_.options, true},
                  {"CustomExceptionState", job_.hasOwnExceptions, true},
                  {"BlackStart", job_.blackStart, false},
                  {"BlackWidth", job_.blackWidth, false}};
  BVString value;
  for (const auto& field : kNumbers) {
    if (getValue(field.key, value, field.isOfJob)) field.value = value.ToInt();
  }
  if (getValue("InkSaveTolerance", value, true)) job_.tolerance = value.ToDouble();
  if (getValue("DLReplaceCMY", value, false)) job_.replaceCMY = value.ToDouble();
  if (getValue("CustomExceptionList", value, true)) job_.exceptions = value;
  if (getValue("InkTotal", value, false)) job_.inkTotal = value;
  // Has to follow the reading, because an old mode overrides the tolerance and the replacement
  // that were just read.
  UpdateInkSaveMode();
}

void LumeqInkSaveSettings::LoadPreset(const BVDataBase& preset) {
  job_ = Job();
  ReadFields([&preset](const char* key, BVString& value, bool) {
    value = preset.GetString(key);
    return preset.HasKey(key);
  });
  // The new job has lost the total that SetSrcProfile filled in, so it is taken once more.
  TakeInkTotalOfProfile();
}

void LumeqInkSaveSettings::ReadFromProfiler(BVTNRProfiler& profiler) {
  ReadFields([&profiler](const char* key, BVString& value, bool isOfJob) {
    return GetProfilerValue(profiler, key, value, isOfJob);
  });
  BVString total;  // as it was before a low one was locked
  // For a locked total, SetInkLimits writes "200" as "InkTotal". ReadFields has taken that by now,
  // and this puts the text of the job back.
  if (GetProfilerValue(profiler, "InkSaveTAC", total)) job_.inkTotal = total;
}

void LumeqInkSaveSettings::UpdateInkSaveMode() {
  if (job_.mode == kOldStrong || job_.mode == kOldMaximum) {
    job_.replaceCMY = 100;
    job_.tolerance = job_.mode == kOldStrong ? 0.5 : 2;
  }
  // Whatever is not kByStrength ends as kByTolerance, the old modes included.
  if (job_.mode != kByStrength) job_.mode = kByTolerance;
}

// Each line has fields between tabs: the second holds four inks and the third is not 0 if the line
// counts. A second field of "0 50 60 0" gives two spots of these inks, one with "Border 10" and
// one with "Border Auto". Lines that do not fit are skipped.
BVString LumeqInkSaveSettings::GetCustomExceptions() const {
  constexpr i32 kMostLines = 1000;
  if (job_.hasOwnExceptions != 1) return BVString();
  BVString text;
  i32 count = 0;
  for (const BVString& line : job_.exceptions.ReplaceChar('\r', '\n').SplitAt('\n')) {
    // A line break of two characters leaves an empty line behind, which must not count towards the
    // limit.
    if (line.IsEmpty()) continue;
    if (++count > kMostLines) break;
    const BVArray<BVString> fields = line.SplitAt('\t');
    if (fields.GetCount() < 3 || fields.GetAt(2).ToInt() == 0) continue;
    BVVector inks;
    inks.FromText(fields.GetAt(1));
    if (inks.GetDim() != 4) continue;
    inks.Clip(0, 100);
    const BVString spot = BVString::Format("Spot CMYK %d %d %d %d", static_cast<i32>(inks[0]),
                                           static_cast<i32>(inks[1]), static_cast<i32>(inks[2]),
                                           static_cast<i32>(inks[3]));
    text += spot + " Border 10\n" + spot + " Border Auto\n";
  }
  return text;
}

BVString LumeqInkSaveSettings::GetExceptionList() const {
  BVString text;
  if (job_.options & kProtectSkinTones) {
    // Eleven spots along a ramp, from 0 10 15 0 to 20 80 85 0.
    for (i32 i = 0; i <= 10; ++i) {
      text += BVString::Format("Spot CMYK %d %d %d 0 Border Auto Radius 15\n", 2 * i, 10 + 7 * i,
                               15 + 7 * i);
    }
  }
  return text + GetCustomExceptions();
}

BVDataBase LumeqInkSaveSettings::BuildProfilerOptions() {
  using namespace BVExceptionFlags;
  BVDataBase options = BeginOptions(profile_, profile_);
  const BVString list = GetExceptionList();
  if (!list.IsEmpty()) options.SetString("DLExceptionList", list);
  options.SetInt("DLType", kLinkOverlaySeparation);
  SetNumber(options, "DLReplaceCMY", job_.replaceCMY);
  SetNumber(options, "DLAddBlack", CalcAddedBlack(job_.replaceCMY, job_.blackStart));

  // The first set goes into "DLExceptions" and the second into "DLOptimizeExceptions". The
  // branches below may still add to either, so both are written at the end.
  u32 flags = PureBlack | IgnoreGray | FullCMY | PurePrimaries | PureWhite | LimitPrimaries;
  u32 optimized = Duplex | Triplex | FilterExceptions;
  if (job_.options & kProtectMore) optimized |= PreserveZeroBlack;
  if (job_.mode == kByStrength) {
    options.SetString("BlackGeneration", "-1");
    options.SetString("BlackStart", "0");
    options.SetString("BlackWidth", "100");
    options.SetString("DLOptimizeInkRange", "0.5");
    options.SetString("DLOptimizeInkRangeBorder", "0");
  } else {
    options.SetString("BlackGeneration", "MaxK");
    options.SetInt("BlackStart", job_.blackStart);
    options.SetInt("BlackWidth", job_.blackWidth);
    SetNumber(options, "DLOptimizeInkRange", job_.tolerance);
    // A small tolerance puts these colours among the plain exceptions, without a border. From 1
    // upwards they are optimized too, with a border of half the tolerance: 2 gives 1.
    if (job_.tolerance < 1) {
      flags |= FullRGB | PureSecondaries;
      options.SetString("DLOptimizeInkRangeBorder", "0");
    } else {
      optimized |= FullRGB | PureSecondaries;
      SetNumber(options, "DLOptimizeInkRangeBorder", 0.5 * job_.tolerance);
    }
  }
  SetInkLimits(options);
  options.SetInt("Rendering", kIntentRelative);
  options.SetString("DLBypassBlack", "100");
  options.SetString("DLExceptions", BVString::Format("%u", flags));
  options.SetString("DLOptimizeExceptions", BVString::Format("%u", optimized));
  options.SetString("DLExceptionRange", list.IsEmpty() ? "20" : "40");
  return options;
}

void LumeqInkSaveSettings::SetInkLimits(BVDataBase& options) const {
  constexpr double kLowTotal = 200;
  const i32 mode = GetBlackPointMode(job_.inkTotal, -1);
  double total = job_.inkTotal.ToDouble();
  if (total < kLowTotal && job_.options & kLockLowTotals) {
    // A locked total does not go below 100, so black alone can still be printed in full.
    total = std::max(total, 100.0);
    const bool isOfProfile =
        mode == kBlackPointProfile && profileBlack_.GetDim() >= 4 && job_.tolerance > 1;
    BVVector black = ClampInkTotal(isOfProfile ? profileBlack_ : BVColors::GetBlack(kColorCMYK),
                                   total, true, BVVector());
    LimitInkTotal(black, total, true);
    // The low total is carried by the inks of black, while "InkTotal" itself says 200. The job's
    // own text goes into "InkSaveTAC", from which ReadFromProfiler restores it.
    options.SetString("InkMax", FormatInks(black, "Lock"));
    options.SetString("InkTotal", "200");
    options.SetString("PreferBlackTAC", "1");
    options.SetString("InkSaveTAC", job_.inkTotal);
    return;
  }
  // Up to a tolerance of 1 the profile's black is asked for as it is, and above that by
  // "AutoProfile". A total without one of the three words leads to "AutoCMY".
  const bool takesProfile = mode == kBlackPointProfile && job_.tolerance <= 1;
  const bool adjustsProfile =
      mode == kBlackPointAuto || mode == kBlackPointProfile || mode == kBlackPointAutoProfile;
  options.SetString("InkMax", takesProfile     ? "100 100 100 100 Profile"
                              : adjustsProfile ? "100 100 100 100 AutoProfile"
                                               : "100 100 100 100 AutoCMY");
  options.SetString("InkTotal", job_.inkTotal);
}
