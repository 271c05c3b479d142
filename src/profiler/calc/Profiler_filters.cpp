// What happens to the tables of every finished profile, as options want it: smoothing, limits for
// tones and inks, deeper blacks.
#include <algorithm>

#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/curve/LinearizationTools.h"
#include "color/separation/PressInks.h"
#include "color/space/Colors.h"
#include "device/profile/FilterICCProfile.h"
#include "link/ExceptionFlags.h"
#include "link/FilterLabGrayToPureBlack.h"
#include "profiler/calc/LinkOptions.h"
#include "profiler/calc/Profiler.h"

namespace {

// Raises inks to the least amount that the press holds.
class BVTNRFilterICCProfile : public BVFilterICCProfile {
 public:
  // The modes exclude each other and are compared as values, not as bits.
  enum Mode : u32 {
    kEverywhere = 0,
    kNotOnPaper = 1,
    kPrintedInks = 2,  // only inks that the colour has, before or after the table
  };

  // The minimum is in percent of ink, not in the 0 to 1 of the options. If it has fewer values
  // than there are inks, the last one holds for the rest.
  void SetMinimum(const BVVector& minimum, u32 mode) {
    minimum_ = minimum;
    mode_ = mode;
  }
  // For each ink of a device link the channel of the source that has the same, or -1.
  void SetInksOfSource(const BVArray<i32>& inks) { inksOfSource_ = inks; }

 protected:
  // Gets the colour that goes into the table and the inks that come out, and returns the inks,
  // raised where needed. Without a minimum they stay as they are.
  BVVector FilterColor(const BVVector& color, const BVVector& result) override {
    if (minimum_.GetDim() == 0 || (mode_ == kNotOnPaper && IsPaper(color, result))) return result;
    BVVector raised = result;
    for (i32 i = 0; i < result.GetDim(); ++i) {
      // Without a list each ink is compared with the source channel of the same number. A -1 means
      // that the source has no such ink, so only the result decides whether it is printed.
      const i32 source = i < inksOfSource_.GetCount() ? inksOfSource_.GetAt(i) : i;
      const bool isInSource = source >= 0 && source < color.GetDim() && color[source] > 0;
      const bool isPrinted = result[i] > 0 || isInSource;
      if (mode_ == kPrintedInks && !isPrinted) continue;
      // A minimum of 3 5 on four inks acts as 3 5 5 5. An ink that is already above its minimum is
      // not lowered.
      raised[i] = std::max(result[i], minimum_[std::min(i, minimum_.GetDim() - 1)]);
    }
    return raised;
  }

 private:
  // A colorimetric colour is that of the paper where no ink is printed for it.
  static bool IsPaper(const BVVector& color, const BVVector& result) {
    constexpr double kTolerance = 0.1;
    // In a device link the colour that goes in tells whether this is paper. In a table from
    // colours to inks only the result can tell.
    const bool isDevice = BVColors::IsDeviceType(color.GetType());
    return GetColorFlags(isDevice ? color : result, kTolerance) & BVColorFlags::Paper;
  }

  BVVector minimum_;
  u32 mode_ = kEverywhere;
  BVArray<i32> inksOfSource_;
};

struct ClipLimits {
  ClipLimits(BVTNRProfiler& profiler, const char* minKey, const char* maxKey, const char* modeKey)
      : mode(static_cast<u32>(profiler.GetIntOption(modeKey))) {
    lower.FromText(profiler.GetOption(minKey));
    upper.FromText(profiler.GetOption(maxKey));
  }
  // The mode alone changes nothing: at least one limit must be given. An empty option leaves its
  // vector without channels.
  bool IsSet() const { return lower.GetDim() > 0 || upper.GetDim() > 0; }

  BVVector lower, upper;  // of 0 to 1, for each channel
  u32 mode;
};

void ClipInput(BVICCProfile& profile, const ClipLimits& limits) {
  BVFilterICCProfile filter;
  filter.SetProfile(&profile, false);
  filter.SetTrafo(
      NewToneLimitLinearization(profile.GetColorSpace(), limits.lower, limits.upper, limits.mode)
          .Get(),
      false);
  const bool isLink = profile.GetDeviceClass() == FourCC("link");
  for (const u32 table : kTablesFromDevice) {
    filter.FilterLutTag(table, true);
    // A link has only the first of these tables, A2B0.
    if (isLink) break;
  }
}

// The channels of CMYK, then the others.
BVArray<i32> OrderInks(BVTNRProfiler& profiler, const char* key) {
  const LinkEnd end(profiler, key, kIntentRelative);
  const u32 type = end.GetType();
  BVArray<i32> inks{0, 1, 2, 3};
  // CMYK has its inks in the known places. For other sets of inks the profile is asked where cyan,
  // magenta, yellow and black stand.
  if (BVColors::IsNColorType(type)) {
    inks = end.FindInks().GetFour();
  }
  // Adds the channels that are not among the four, in rising order. Six inks with black first give
  // 1 2 3 0 4 5.
  for (i32 i = 0; i < BVColors::GetChannelCount(type); ++i) {
    if (inks.Find(i) < 0) inks.Add(i);
  }
  return inks;
}

// Matches the inks of both devices by their rank in OrderInks(). From CMYK to a press with black
// first, the ranks 0 1 2 3 and 1 2 3 0 give 3 0 1 2: channel 0 of the press belongs to channel 3
// of the source. Inks without a partner keep -1.
BVArray<i32> FindInksOfSource(BVTNRProfiler& profiler) {
  const BVArray<i32> source = OrderInks(profiler, "SrcProfile"),
                     destination = OrderInks(profiler, "DstProfile");
  BVArray<i32> found(destination.GetCount(), -1);
  for (i32 i = 0; i < std::min(source.GetCount(), destination.GetCount()); ++i) {
    if (destination[i] >= 0) found[destination[i]] = source[i];
  }
  return found;
}

// Works in three steps whose order matters: the least dots are raised, then the tones are limited,
// and the total of ink comes last, because raised dots add to it.
void ClipOutput(BVTNRProfiler& profiler, BVICCProfile& profile, const ClipLimits& limits,
                double inkTotal) {
  // Bits of the mode option that are handled here. The mode is also passed on to the
  // linearization.
  enum : u32 { kHalfMinimum = 1, kPrintedInks = 16, kNotOnPaper = 256 };
  const bool isLink = profile.GetDeviceClass() == FourCC("link");
  // The inks that a link prints are in the field of the connection space, while its colour space
  // is that of the source.
  const u32 inks = profile.GetColorSpace(), type = isLink ? profile.GetPCS() : inks;
  const BVArray<u32> tables =
      isLink ? BVArray<u32>{FourCC("A2B0")} : BVArray<u32>(kTablesToDevice, 3);

  BVTNRFilterICCProfile filter;
  filter.SetProfile(&profile, false);
  u32 mode = limits.mode;
  if ((mode & (kPrintedInks | kNotOnPaper)) && limits.lower.GetDim() > 0 &&
      limits.lower.GetMax() > 0 && BVColors::IsInkType(inks) && BVColors::IsInkType(type)) {
    const bool isByInk = isLink && (mode & kPrintedInks);
    if (isByInk) filter.SetInksOfSource(FindInksOfSource(profiler));
    // A limit of 0.05 becomes 5 percent, or 2.5 with the half minimum. A mode that asks for
    // printed inks needs a source to compare with, so for profiles other than links only the paper
    // is spared.
    filter.SetMinimum(
        limits.lower * (mode & kHalfMinimum ? 50 : 100),
        isByInk ? BVTNRFilterICCProfile::kPrintedInks : BVTNRFilterICCProfile::kNotOnPaper);
    for (const u32 table : tables) filter.FilterLutTagValues(table, true);
  }
  // Bare paper is the lightest value for inks but the other end of the scale for RGB, so the end
  // that has to be kept depends on the type.
  if (mode & kNotOnPaper) mode |= type == kColorRGB ? kKeepDarkest : kKeepLightest;
  filter.SetTrafo(NewToneLimitLinearization(type, limits.lower, limits.upper, mode).Get(), false);
  for (const u32 table : tables) filter.FilterLutTag(table, false);
  if (inkTotal <= 0) return;
  for (const u32 table : tables) ApplyInkLimit(profile, table, inkTotal);
}

// Read by HasTableFilters() as well as FilterProfileTables(), so a table added here is both
// detected and smoothed.
const struct {
  const char* key;
  u32 signature;
} kSmoothing[] = {
    {"SmoothA2B0", kTablesFromDevice[0]}, {"SmoothA2B1", kTablesFromDevice[1]},
    {"SmoothA2B2", kTablesFromDevice[2]}, {"SmoothB2A0", kTablesToDevice[0]},
    {"SmoothB2A1", kTablesToDevice[1]},   {"SmoothB2A2", kTablesToDevice[2]},
};

}  // namespace

bool BVTNRProfiler::HasTableFilters() {
  for (const auto& row : kSmoothing) {
    if (GetIntOption(row.key) > 0) return true;
  }
  // It counts that an option is set, not what it says: a BPCCorrection of 0 also gives true.
  for (const char* key : {"ClipMinInValues", "ClipMaxInValues", "ClipMinOutValues",
                          "ClipMaxOutValues", "BPCCorrection"}) {
    if (!GetOption(key).IsEmpty()) return true;
  }
  return false;
}

// Changes the finished profile in result_ in place, so it has to run after the calculation.
// Smoothing comes first, as it would blur the limits if it came after them.
void BVTNRProfiler::FilterProfileTables() {
  BVICCProfile& profile = *result_;
  for (const auto& [key, signature] : kSmoothing) {
    if (GetIntOption(key) > 0) SmoothLutTag(profile, signature);
  }
  const ClipLimits input(*this, "ClipMinInValues", "ClipMaxInValues", "ClipInValuesMode");
  if (input.IsSet()) ClipInput(profile, input);
  const ClipLimits output(*this, "ClipMinOutValues", "ClipMaxOutValues", "ClipOutValuesMode");
  // The total of ink is applied here only along with a limit for the output tones.
  if (output.IsSet()) ClipOutput(*this, profile, output, GetNumberOption("InkTotal"));

  enum : i32 { kPerceptualBlack = 1, kSaturationBlack = 4 };
  // The bits can be combined: 5 corrects both the perceptual and the saturation tables, and 4 only
  // the latter.
  const i32 corrected = GetIntOption("BPCCorrection");
  if (corrected & kPerceptualBlack) ApplyBlackPointCorrection(profile, kIntentPerceptual);
  if (corrected & kSaturationBlack) ApplyBlackPointCorrection(profile, kIntentSaturation);

  constexpr u32 kNeutral = u32{BVExceptionFlags::PureBlack} | BVExceptionFlags::LinearizeGray;
  const u32 exceptions = static_cast<u32>(GetIntOption("Exceptions"));
  // An empty ProfileType counts as Printer. The filter runs only if one of the two exceptions for
  // neutral colours is on.
  if (GetOption("ProfileType", "Printer", true) == "Printer" && (exceptions & kNeutral)) {
    BVFilterLabGrayToPureBlack filter;
    filter.SetProfile(&profile, false);
    filter.Apply(exceptions);
  }
}
