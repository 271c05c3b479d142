/*
 * Turns the settings of a job that links two devices into options for the profiler, and reads such
 * settings back from presets and from profilers. Values enter one shared Job through LoadPreset or
 * ReadFromProfiler, Complete brings them into a normal form, and BuildProfilerOptions writes them
 * out. Normalizing depends on the colour types of both profiles, so the profiles have to be set
 * before a job is loaded. The ink limits of the destination's profile are taken when that profile
 * is set, if the job asks for them at that moment. While options are built, later steps overwrite
 * keys of earlier ones, so their order counts.
 */
#include "profiler/calc/LumeqDLSettings.h"

#include <algorithm>

#include "base/core/Error.h"
#include "base/platform/System.h"
#include "color/cie/ICCIntent.h"
#include "color/separation/ColorSeparation.h"
#include "color/space/Colors.h"
#include "device/inverse/AutoSeparation.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileListMgr.h"
#include "link/DeviceLink.h"
#include "link/ExceptionFlags.h"
#include "profiler/calc/Profiler.h"

namespace {

// The word at its end lets TakeDstProfileInkLimits put the inks of the destination in place of the
// four numbers.
constexpr char kInksOfProfile[] = "100 100 100 100 Profile";

// How inks are generated for each mode of multicolour: a number of the profiler's option.
constexpr i32 kGenerations[] = {4, 4, 4, 5, 1, 260, 260, 6};
// The values are positions in kGenerations, and kOwnLink is the last of them.
enum MultiColorMode : i32 { kBlackOnlyForGray = 2, kProcessInksOnly = 3, kOwnLink = 7 };

// Lists the channels whose bits are set, counted from 0: a mask of 11 with four channels gives 0,
// 1 and 3. The mask of all channels gives an empty text instead, and bits from `count` upwards are
// ignored.
BVString FormatChannels(u32 mask, i32 count) {
  if (mask == BVTNRProfiler::kAllChannels) return BVString();
  BVArray<i32> channels;
  for (i32 i = 0; i < count; ++i) {
    if (mask >> i & 1) channels.Add(i);
  }
  return BVString::IntArrayToString(channels).TrimChars();
}

// Shares the ink that is left beside black among the others, where the text asks for it.
BVString ShareInks(const BVString& text, i32 limit) {
  // The numbers stand before the word that asks for sharing. "Auto" is also found at the start of
  // longer words such as "AutoCMY". A text without such a word, or with nothing before it, comes
  // back unchanged.
  i32 end = text.Find("Auto");
  if (end < 0) end = text.Find("BalanceCMY");
  if (end <= 0) return text;
  const i32 mode = GetBlackPointMode(text, -1);
  BVArray<i32> inks(text.Mid(0, end));
  while (inks.GetCount() < 4) inks.Add(0);
  i32 others = inks[3];
  for (i32 i = 4; i < inks.GetCount(); ++i) {
    // In this mode the inks beyond the first four are dropped before they count. Otherwise they
    // keep their amounts and, like black, leave less for the first three.
    if (mode == kBlackPointAuto) inks[i] = 0;
    others += inks[i];
  }
  // Without a limit the inks keep the total they have, up to 400, and it is merely spread anew
  // over the first three.
  if (limit < 1) limit = inks[0] + inks[1] + inks[2] + others;
  limit = std::min(limit, 400);
  // The first two are rounded up and the third takes the rest, so that the total is met: a limit
  // of 300 beside 100 of black gives 67, 67 and 66. Where the cap of 100 applies, the sum stays
  // below the limit.
  inks[0] = inks[1] = std::min((limit - others + 2) / 3, 100);
  inks[2] = std::min(limit - inks[0] - inks[1] - others, 100);
  return BVString::IntArrayToString(inks).TrimChars() + " " + GetBlackPointModeName(mode);
}

// A text that already reads as the value stays as it was written, so "300" does not turn into
// "300.000000" when a job is normalized.
void UpdateNumber(BVString& text, double value) {
  if (text.ToDouble() != value) text = BVString::Format("%f", value);
}

}  // namespace

// LoadPreset and ReadFromProfiler walk these tables and skip a key that is not there. A new whole
// number therefore needs a member of Job and a row here to be read, but BuildProfilerOptions has
// to write it by itself.
const LumeqDLSettings::Field<i32> LumeqDLSettings::kNumbers[] = {
    {&Job::rendering, "Rendering", nullptr, false},
    {&Job::rendering2, "Rendering2", "PerceptualCompression2", false},
    {&Job::mergeFactor, "RenderingMergeFactor", "PerceptualCompressionMergeFactor", false},
    {&Job::multiColorMode, "MultiColorMode", nullptr, true},
    {&Job::firstDot, "FirstPrintingDot", nullptr, false},
    {&Job::firstDotMode, "FirstPrintingDotMode", nullptr, false},
    {&Job::colorCorrection, "ColorCorrection", nullptr, true},
    {&Job::colorCorrectionMode, "ColorCorrectionMode", nullptr, true},
    {&Job::grayCorrection, "GrayCorrection", nullptr, false},
    {&Job::linkType, "DLType", nullptr, false},
    {&Job::blackStart, "BlackStart", nullptr, false},
    {&Job::blackWidth, "BlackWidth", nullptr, false},
    {&Job::compensateTAC, "CompensateTAC", nullptr, false},
};
// ReadFromProfiler takes the word "Auto" for -1 in these, while LoadPreset reads plain numbers.
const LumeqDLSettings::Field<double> LumeqDLSettings::kParts[] = {
    {&Job::replaceCMY, "DLReplaceCMY", nullptr, false},
    {&Job::addBlack, "DLAddBlack", nullptr, false},
    {&Job::addCMY, "DLAddCMY", nullptr, false},
    {&Job::bypassBlack, "DLBypassBlack", nullptr, false},
    {&Job::exceptionRange, "DLExceptionRange", nullptr, false},
    {&Job::inkRange, "DLOptimizeInkRange", nullptr, false},
};
// These stay texts because a word may follow the numbers. NormalizeInkMax parses the first three.
const LumeqDLSettings::Field<BVString> LumeqDLSettings::kTexts[] = {
    {&Job::inkMax, "InkMax", nullptr, false},
    {&Job::inkTotal, "InkTotal", nullptr, false},
    {&Job::blackTAC, "BlackTAC", nullptr, true},
    {&Job::blackGeneration, "BlackGeneration", nullptr, false},
};

// The header is enough, as it holds the colour space. CalcExceptionFlags needs that type when a
// job is normalized.
void LumeqDLSettings::SetSrcProfile(const BVFileSpec& file) {
  BVICCProfile profile;
  profile.ReadFile(file, BVICCProfile::kHeader);
  srcType_ = profile.GetColorSpace();
  source_ = file;
}

void LumeqDLSettings::SetDstProfile(const BVFileSpec& file) {
  BVICCProfile profile;
  profile.ReadFile(file, BVICCProfile::kHeader);
  dstType_ = profile.GetColorSpace();
  destination_ = file;
  // Comes last, because it reads the profile that destination_ names and compares its black with
  // dstType_.
  TakeDstProfileInkLimits();
}

void LumeqDLSettings::TakeDstProfileInkLimits() {
  // "AutoProfile" contains the word too, so it also asks for the inks of the profile.
  if (job_.inkMax.Find("Profile") < 0) return;
  BVICCProfile profile;
  // Reads the whole profile, since the header alone does not give a black point.
  profile.ReadFile(destination_);
  double total = 400;
  BVVector black = profile.CalcDeviceBlack(kIntentPerceptual, &total);
  LimitInkTotal(black, total, true, job_.channelsActive);
  // A black of another type does not fit the inks of this job, so the limits it had stay.
  if (black.GetType() != dstType_) return;
  job_.inkMax = FormatInks(black, "Profile");
  job_.inkTotal = BVString::Format("%f", total);
  // NormalizeInkMax would keep an earlier limit of black that is larger than the new one, so it is
  // cleared first. A black of 300 with a total of 320 then gives 300 for black and 320 for all
  // inks.
  job_.blackTAC = "";
  NormalizeInkMax();
}

// Mode 7 becomes 6, and lower modes stay as they are.
void LumeqDLSettings::LimitMultiColorMode() {
  job_.multiColorMode = std::min<i32>(job_.multiColorMode, kOwnLink - 1);
}

void LumeqDLSettings::LoadPreset(const BVDataBase& preset) {
  job_ = Job();
  // Stands in for "ColorCorrection", which overwrites it in the loop below where the preset has
  // that key.
  job_.colorCorrection = preset.GetInt("PerceptualChromaCompression");
  for (const auto& field : kNumbers) {
    if (preset.HasKey(field.key)) job_.*field.member = preset.GetString(field.key).ToInt();
  }
  for (const auto& field : kParts) {
    if (preset.HasKey(field.key)) job_.*field.member = preset.GetString(field.key).ToDouble();
  }
  for (const auto& field : kTexts) {
    if (preset.HasKey(field.key)) job_.*field.member = preset.GetString(field.key);
  }
  if (job_.inkMax.IsEmpty()) job_.inkMax = Job().inkMax;  // or there would be no black ink
  // Read with 64 bits, because flags with the highest bit set do not fit into a signed number of
  // 32 bits.
  const auto getBits = [&preset](const char* key, u32 otherwise) {
    return preset.HasKey(key) ? static_cast<u32>(preset.GetString(key).ToInt64()) : otherwise;
  };
  job_.channelsActive = getBits("ChannelsActive", job_.channelsActive);
  job_.exceptions = getBits("DLExceptions", job_.exceptions);
  const BVFileSpec correction(preset.GetString("CorrectionProfile"));
  // A file that does not exist is passed over without an error, and the new job stays without a
  // correction.
  if (correction.HasName() && BVSystem::FileExists(correction)) job_.correction = correction;
  Complete();
  Normalize();  // once more, for the inks that were shared out
}

// The job is not reset here: what the profiler does not tell keeps its value, apart from the
// exceptions and the active channels.
void LumeqDLSettings::ReadFromProfiler(BVTNRProfiler& profiler) {
  BVString value;
  const auto find = [&](const auto& field) {
    return GetProfilerValue(profiler, field.option ? field.option : field.key, value,
                            field.isOfJob);
  };
  // Comes before the table, so that a "MultiColorMode" wins over what is concluded here. Modes
  // that share a generation cannot be told apart by it: 4 gives mode 0, though modes 1 and 2 write
  // it too, and 260 gives 5 instead of 6. An unknown number leaves the mode alone.
  if (GetProfilerValue(profiler, "MultiColorGeneration", value, true)) {
    constexpr i32 kOldCircles = 2;
    const i32 generation = value.ToInt();
    const auto* mode = std::find(std::begin(kGenerations), std::end(kGenerations), generation);
    if (mode != std::end(kGenerations)) {
      job_.multiColorMode = static_cast<i32>(mode - kGenerations);
    } else if (generation == kOldCircles) {
      job_.multiColorMode = 1;
    }
  }
  for (const auto& field : kNumbers) {
    if (find(field)) job_.*field.member = value.ToInt();
  }
  for (const auto& field : kParts) {
    // BuildProfilerOptions writes "Auto" for a "DLBypassBlack" below 0, and here it becomes -1
    // again.
    if (find(field)) job_.*field.member = value == "Auto" ? -1 : value.ToDouble();
  }
  for (const auto& field : kTexts) {
    if (find(field)) job_.*field.member = value;
  }
  job_.channelsActive = profiler.GetChannelsActive();
  // Starts from zero, because the flags of both keys are joined. SetExceptionOptions divides them
  // between the two.
  job_.exceptions = 0;
  for (const char* key : {"DLExceptions", "DLOptimizeExceptions"}) {
    if (GetProfilerValue(profiler, key, value)) {
      job_.exceptions |= static_cast<u32>(value.ToInt64());
    }
  }
  for (const char* key : {"Dst2DstProfile", "AbstProfile"}) {
    if (GetProfilerValue(profiler, key, value)) job_.correction = BVFileSpec(value);
  }
  Complete();
}

void LumeqDLSettings::Complete() {
  Normalize();
  // Needs the numbers that Normalize has just settled. The smaller of the two limits is shared
  // out, so that the inks keep to both.
  job_.inkMax = ShareInks(job_.inkMax, std::min(job_.blackTAC.ToInt(), job_.inkTotal.ToInt()));
}

void LumeqDLSettings::Normalize() {
  // Has to precede NormalizeInkMax, as it may replace the inks and the total which that one works
  // on.
  NormalizeLinkType();
  NormalizeExceptions();
  if (job_.correction.HasName()) {
    job_.correction = BVProfileListMgr::GetInstance().ResolveFileSpec(job_.correction);
  }
  NormalizeInkMax();
  if (job_.firstDotMode < 0) {
    // A dot of -5 becomes mode 2 with a dot of 5, and a dot of 5 becomes mode 1. The mode is not
    // negative afterwards, so a second run changes neither.
    job_.firstDotMode = job_.firstDot > 0 ? 1 : job_.firstDot < 0 ? 2 : 0;
    job_.firstDot = std::abs(job_.firstDot);
  }
}

// Some types are names of old for others.
void LumeqDLSettings::NormalizeLinkType() {
  // After this switch, kLinkInkControl, kLinkSaveInk and kLinkOverlay no longer occur in the job.
  switch (job_.linkType) {
    case kLinkByProfile:
      // For kColor4CLR, SetLinkTypeOptions turns the type into a kept separation, so the job's own
      // ink limits still count there.
      if (dstType_ != kColor4CLR || job_.multiColorMode == kProcessInksOnly) {
        job_.inkMax = kInksOfProfile;
        job_.inkTotal = "0";
      }
      break;
    case kLinkNewSeparation:
      if (job_.blackGeneration.CompareNoCase("MaxK") == 0) job_.linkType = kLinkMaxBlack;
      break;
    case kLinkInkControl:
      if (job_.replaceCMY > 0) {
        job_.linkType = kLinkOverlaySeparation;
        job_.compensateTAC = 0;
      } else {
        job_.linkType = kLinkKeepSeparation;
        if (job_.addBlack > 0) job_.compensateTAC |= 1;
      }
      break;
    case kLinkSaveInk:
    case kLinkOverlay:
      job_.linkType = kLinkOverlaySeparation;
      job_.compensateTAC = 0;
      break;
    case kLinkNormalizedSeparation:
      // SetLinkTypeOptions writes a kept separation with compensation in this form, with a start
      // of 20 and a width of 0. Read back from a profiler, it becomes the kept separation again.
      if (job_.compensateTAC != 0 && job_.blackWidth < 10 && job_.blackStart > 10) {
        job_.linkType = kLinkKeepSeparation;
      }
      break;
    default:
      break;
  }
}

void LumeqDLSettings::NormalizeExceptions() {
  using namespace BVExceptionFlags;
  // A reference, so each change below goes straight into the job.
  u32& flags = job_.exceptions;
  if (flags != 0) {
    // Purify itself is cleared below. Beside pure secondaries or Triplex it first leaves both pure
    // primaries and pure secondaries behind.
    if (flags & Purify && flags & (PureSecondaries | Triplex)) {
      flags |= PureSecondaries | PurePrimaries;
    }
    flags = (flags & ~u32{Purify}) | FilterExceptions;
  }
  flags = CalcExceptionFlags(flags, srcType_, dstType_, job_.rendering, flags);
  // Grey cannot be linearized and ignored at once, and linearizing wins.
  if (flags & LinearizeGray) flags &= ~u32{IgnoreGray};
}

// Brings the most of each ink, of black and of all inks in line with each other.
void LumeqDLSettings::NormalizeInkMax() {
  // A text without a known word counts as kBlackPointAuto and is written back with the name of
  // that mode.
  const i32 mode = GetBlackPointMode(job_.inkMax, kBlackPointAuto);
  const double blackTAC = std::clamp(job_.blackTAC.ToDouble(), 0.0, 400.0);
  const double total = std::clamp(job_.inkTotal.ToDouble(), 0.0, 400.0);
  BVVector inks;
  inks.FromText(job_.inkMax);
  const i32 channels = BVColors::GetChannelCount(dstType_);
  // Too few inks are extended to the channels of the destination. Otherwise their own number
  // decides the type, even if the destination has fewer channels.
  if (inks.GetDim() < channels) {
    inks.SetDim(channels);
    inks.SetType(dstType_);
  } else {
    inks.SetType(BVColors::GetDeviceColorType(inks.GetDim()));
  }
  BVColors::ClipColor(inks);

  double sum = inks.GetSum();
  // Inks that are all zero give no sum, so the limit of black takes its place, and then the total.
  if (sum <= 0) sum = blackTAC;
  if (sum <= 0) sum = total;
  // Black plus 300 for the others is the most: with 80 of black, the sum ends at 380.
  if (inks.GetDim() > 3) sum = std::min(sum, inks[3] + 300);
  if (total > 0) sum = std::min(sum, total);  // who asks for less ink gets less
  // A total within its range stays, and a missing one becomes the sum. The limit of black may lie
  // between sum and total: inks of 280 with a black limit of 300 and a total of 320 keep both
  // numbers, but without a total both become 280.
  UpdateNumber(job_.inkTotal, std::max(sum, total));
  UpdateNumber(job_.blackTAC, std::max(sum, std::min(blackTAC, total)));
  inks = ReduceInkTotal(inks, sum);
  LimitInkTotal(inks, sum, true);
  job_.inkMax = FormatInks(inks, GetBlackPointModeName(mode));
}

// Whether there are inks to generate beside those of CMYK, or in their place.
bool LumeqDLSettings::HasExtraInks() const {
  // Four channels of another type count as extra inks too, as those of kColor4CLR do.
  return dstType_ != kColorCMYK && BVColors::GetChannelCount(dstType_) > 3;
}

// The general values come first. SetLinkTypeOptions then replaces some of them, "DLType" and
// "InkMax" among them, and SetMultiColorOptions has the last word.
BVDataBase LumeqDLSettings::BuildProfilerOptions() {
  BVDataBase options = BeginOptions(source_, destination_);
  if (BVProfileListMgr::GetInstance().IsReferenceProfileOf(source_, destination_)) {
    options.SetString("SrcProfileIsDstRefProfile", "1");
  }
  options.SetString("ChannelsActive",
                    FormatChannels(job_.channelsActive, BVColors::GetChannelCount(dstType_)));
  SetCorrectionOptions(options);
  options.SetInt("DLType", job_.linkType);
  if (dstType_ != kColorRGB) {
    BVVector inks;
    inks.FromText(job_.inkMax);
    options.SetString("InkMax", job_.inkMax);
    options.SetString("InkTotal", job_.inkTotal);
    // With 100 of black, for instance, the minimum is 275.
    SetNumber(options, "InkTotalMinimum", 175 + (inks.GetDim() > 3 ? inks[3] : 0));
  }
  SetNumber(options, "DLReplaceCMY", job_.replaceCMY);
  SetNumber(options, "DLAddBlack", job_.addBlack);
  SetNumber(options, "DLAddCMY", job_.addCMY);
  SetNumber(options, "DLBypassBlack", job_.bypassBlack);
  if (job_.bypassBlack < 0) options.SetString("DLBypassBlack", "Auto");
  SetExceptionOptions(options);
  SetNumber(options, "DLOptimizeInkRange", job_.inkRange);
  options.SetString("BlackGeneration", job_.blackGeneration);
  options.SetInt("BlackStart", job_.blackStart);
  options.SetInt("BlackWidth", job_.blackWidth);
  options.SetInt("CompensateTAC", job_.compensateTAC);
  SetFirstDotOptions(options);
  SetLinkTypeOptions(options);
  SetMultiColorOptions(options);
  return options;
}

// At most one of the two keys gets the file, depending on the class in its header. A file that the
// list does not know, or one of another class, leaves both empty.
void LumeqDLSettings::SetCorrectionOptions(BVDataBase& options) const {
  options.SetString("Dst2DstProfile", "");
  options.SetString("AbstProfile", "");
  if (job_.correction.HasName()) {
    BVProfileListMgr& list = BVProfileListMgr::GetInstance();
    // Held until the header is read, because the index counts only as long as the list does not
    // change.
    const BVMutexLock hold = list.Hold();
    const i32 index = list.FindByFileSpec(job_.correction);
    const u32 kind = index < 0 ? 0 : list.GetHeader(index).deviceClass;
    if (kind == FourCC("link")) options.SetString("Dst2DstProfile", job_.correction.GetPath());
    if (kind == FourCC("abst")) options.SetString("AbstProfile", job_.correction.GetPath());
  }

  options.SetInt("Rendering", job_.rendering);
  if (!IsICCIntent(job_.rendering) && job_.rendering2 != job_.rendering && job_.mergeFactor > 0) {
    options.SetInt("PerceptualCompression2", job_.rendering2);
    options.SetInt("PerceptualCompressionMergeFactor", job_.mergeFactor);
  }
  enum Mode : i32 { kChroma = 0, kBoth = 1, kLightness = 2 };
  const i32 mode = job_.colorCorrectionMode, correction = job_.colorCorrection;
  // When both are corrected, lightness gets the opposite sign: a correction of 20 gives 20 for
  // chroma and -20 for lightness. Corrected alone, lightness gets 20.
  if (mode == kChroma || mode == kBoth) options.SetInt("ChromaCompression", correction);
  if (mode == kBoth) options.SetInt("LightnessCorrection", -correction);
  if (mode == kLightness) options.SetInt("LightnessCorrection", correction);
  options.SetInt("GrayCorrection", job_.grayCorrection);
}

void LumeqDLSettings::SetExceptionOptions(BVDataBase& options) const {
  using namespace BVExceptionFlags;
  // A copy, so that a flag dropped here is still in the job if options are built again for another
  // link type.
  u32 flags = job_.exceptions;
  switch (job_.linkType) {
    case kLinkKeepSeparation:
    case kLinkSaveInk:
    case kLinkOverlay:
    case kLinkOverlaySeparation:
    case kLinkNormalizedSeparation:
      break;
    default:
      flags &= ~u32{PreserveZeroBlack};  // only these look at the source's black
  }
  const u32 optimized = GetDstExceptionFlags(flags);
  const auto setBits = [&options](const char* key, u32 bits) {
    options.SetString(key, BVString::Format("%u", bits));
  };
  // AutoOff goes into both numbers and AutoOn into the second at least. They are written unsigned,
  // so a set highest bit gives no minus sign.
  setBits("DLExceptions", (flags & ~optimized) | (job_.exceptions & AutoOff));
  setBits("DLOptimizeExceptions", optimized | (job_.exceptions & (AutoOn | AutoOff)));
  SetNumber(options, "DLExceptionRange", job_.exceptionRange);
}

// The lightest tone that a device holds. Nothing is lighter but paper.
void LumeqDLSettings::SetFirstDotOptions(BVDataBase& options) const {
  if (job_.firstDotMode <= 0 || job_.firstDot <= 0) return;
  constexpr struct {
    bool isSource, isInput;
    i32 rgbMode, inkMode;  // of the clipping filters
    i32 sign;
  } kModes[] = {{false, false, 33, 17, 1},
                {true, true, 32, 16, -1},
                {false, true, 33, 17, 1},
                {false, false, 257, 257, 1},
                {false, false, 1, 1, 1}};
  // Modes count from 1, so this has to come before the table is indexed.
  if (job_.firstDotMode > static_cast<i32>(std::size(kModes))) {
    BVRaise(BVError::ArgErr, "BVColor/BVProfilingTools", __LINE__, "no such mode of first dots");
  }
  const auto& mode = kModes[job_.firstDotMode - 1];
  options.SetInt("FirstPrintingDot", job_.firstDot);
  options.SetInt("FirstPrintingDotMode", job_.firstDotMode);
  const bool isRGB = (mode.isSource ? srcType_ : dstType_) == kColorRGB;
  // Percent become parts of 1. In mode 1, a dot of 3 gives inks a minimum of 0.03 and RGB, where
  // paper is 1, a maximum of 0.97. Mode 2 has the other sign and gives -0.03 and 1.03.
  const double dot = 0.01 * mode.sign * job_.firstDot;
  options.SetInt(mode.isInput ? "ClipInValuesMode" : "ClipOutValuesMode",
                 isRGB ? mode.rgbMode : mode.inkMode);
  if (isRGB) {
    SetNumber(options, mode.isInput ? "ClipMaxInValues" : "ClipMaxOutValues", 1 - dot);
  } else {
    SetNumber(options, mode.isInput ? "ClipMinInValues" : "ClipMinOutValues", dot);
  }
}

void LumeqDLSettings::SetLinkTypeOptions(BVDataBase& options) const {
  // This holds for whatever type the job has, and the rest of the method is passed over.
  if (dstType_ == kColor4CLR && job_.multiColorMode != kProcessInksOnly) {
    options.SetString("BlackGeneration", "None");
    options.SetInt("DLType", kLinkKeepSeparation);
    return;
  }
  switch (job_.linkType) {
    case kLinkByProfile: {
      options.SetString("InkMax", kInksOfProfile);
      options.SetString("InkTotal", "400");
      // The factor is the percentage of the second intent: 14 and 16 with a factor of 50 give 15.
      // Fractions are cut off.
      const i32 mixed =
          (job_.rendering2 * job_.mergeFactor + (100 - job_.mergeFactor) * job_.rendering) / 100;
      // No table of the profile renders as the other intents do.
      if (!IsICCIntent(job_.rendering) && mixed != kIntentBlackCompensation) {
        options.SetString("BlackGeneration", "Profile");
        options.SetInt("DLType", kLinkNewSeparation);
      }
      break;
    }
    case kLinkKeepSeparation:
      options.SetString("DLReplaceCMY", "0");
      // The kept separation is then passed on as a normalized one. NormalizeLinkType knows it
      // again by the start and the width, so these have to stay above 10 and below 10.
      if (job_.compensateTAC > 0 && BVColors::GetChannelCount(dstType_) > 3) {
        options.SetInt("DLType", kLinkNormalizedSeparation);
        options.SetString("BlackGeneration", "-3");
        options.SetString("BlackStart", "20");
        options.SetString("BlackWidth", "0");
      }
      break;
    case kLinkOverlaySeparation:
      // Replaces the job's own added black, which BuildProfilerOptions has written before.
      SetNumber(options, "DLAddBlack", CalcAddedBlack(job_.replaceCMY, job_.blackStart));
      break;
    default:
      break;
  }
}

void LumeqDLSettings::SetMultiColorOptions(BVDataBase& options) const {
  if (!HasExtraInks()) return;
  const i32 mode = job_.multiColorMode;
  // Guards the index into kGenerations; a mode outside of it gives generation 0.
  const bool isKnown = mode >= 0 && mode < static_cast<i32>(std::size(kGenerations));
  options.SetString("MultiColorStart", "-1");
  options.SetString("PreservePrimaries", "-1");
  options.SetInt("MultiColorGeneration", isKnown ? kGenerations[mode] : 0);
  // Modes 0 and 5 share their generations with other modes, and this method sets them apart.
  if (mode == 0 || mode == 5) options.SetString("OOGMethod", "Delta-Saturation");
  if (mode != kBlackOnlyForGray) return;
  // Black for grey alone needs a fixed set of options, so these replace what the job says about
  // link type and black.
  for (const auto& [key, value] : {std::pair{"DLType", "6"},
                                   {"DLBypassBlack", "100"},
                                   {"BlackGeneration", "MaxK"},
                                   {"BlackStart", "0"},
                                   {"BlackWidth", "100"},
                                   {"MultiColorStart", "0"},
                                   {"PreservePrimaries", "0"}}) {
    options.SetString(key, value);
  }
}
