#include "chart/model/ColorSet.h"

#include <algorithm>
#include <chrono>
#include <cmath>

#include "base/core/Progress.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ToneValue.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/linear/Numeric.h"
#include "math/linear/PointSet.h"

namespace {

using Flags = BVColorFlags;

// How many channels stand at their limits.
u32 GetLimitFlags(i32 atLimits, i32 channels) {
  return (atLimits == channels ? Flags::AllAtLimits : 0u) |
         (atLimits > 0 ? Flags::SomeAtLimits : 0u) |
         (atLimits + 1 >= channels ? Flags::AlmostAtLimits : 0u);
}

u32 GetInkFlags(const BVVector& color, double tolerance) {
  const i32 channels = color.GetDim();
  const double* value = color.GetData();
  i32 inks = 0, full = 0, last = -1;
  for (i32 i = 0; i < channels; ++i) {
    if (value[i] <= tolerance) continue;
    ++inks;
    last = i;
    if (100 - value[i] <= tolerance) ++full;
  }
  const u32 type = color.GetType();
  const double black = channels > 3 ? value[3] : 0;
  const bool hasBlack = black > tolerance;
  u32 flags = GetLimitFlags(channels - inks + full, channels);
  switch (inks) {
    case 0:
      flags |= Flags::Paper;
      break;
    case 1:
      flags |= Flags::OneInk;
      if (last < 3) flags |= Flags::OneCMYInk;
      if (full) flags |= Flags::FullPrimary;
      if (black >= 100 - tolerance) flags |= Flags::MaximumBlack;
      break;
    case 2:
      flags |= Flags::TwoInks | (hasBlack ? Flags::TwoInksWithBlack : Flags::TwoInksNoBlack);
      break;
    case 3:
      flags |= Flags::ThreeInks;
      if (hasBlack) flags |= Flags::ThreeInksWithBlack;
      if (type == kColorCMY && full == 3) flags |= Flags::MaximumBlack;
      break;
    case 4:
      flags |= Flags::FourInks;
      break;
    case 5:
      flags |= Flags::FiveInks;
      break;
  }
  if (inks < 3 && full && last < 3) flags |= Flags::FullCMYOverprint;
  if (channels >= 3 && last < 3) flags |= Flags::CMYOnly;
  if (channels >= 4 && last < 4) flags |= Flags::CMYKOnly;
  const bool isNeutral = type == kColorGray ||
                         (type == kColorCMY && color.GetMax() - color.GetMin() <= tolerance) ||
                         (type == kColorCMYK && color.GetMax(0, 2) <= tolerance);
  return isNeutral ? flags | Flags::Neutral : flags;
}

// An ink is where light is missing.
u32 GetRGBFlags(const BVVector& color, double tolerance) {
  i32 dark = 0, light = 0;
  for (const double value : color) {
    if (value <= tolerance) {
      ++dark;
    } else if (255 - value <= tolerance) {
      ++light;
    }
  }
  static constexpr u32 kByDarkChannels[] = {Flags::ThreeInks,
                                            Flags::TwoInks | Flags::TwoInksNoBlack,
                                            Flags::OneInk | Flags::OneCMYInk, Flags::MaximumBlack};
  u32 flags = GetLimitFlags(dark + light, color.GetDim()) | Flags::CMYOnly | Flags::CMYKOnly |
              kByDarkChannels[std::min(dark, 3)];
  if (dark == 2 && light == 1) flags |= Flags::FullPrimary;
  if (dark && light) flags |= Flags::FullCMYOverprint;
  if (light == 3) flags |= Flags::Paper;
  if (color.GetMax() - color.GetMin() <= tolerance) flags |= Flags::Neutral;
  return flags;
}

u32 GetOtherFlags(const BVVector& color, double tolerance) {
  const u32 type = color.GetType();
  const i32 channels = color.GetDim();
  const double* value = color.GetData();
  i32 atLimits = 0;
  for (i32 i = 0; i < channels; ++i) {
    if (std::abs(value[i] - BVColors::GetChannelMin(type, i)) <= tolerance ||
        std::abs(value[i] - BVColors::GetChannelMax(type, i)) <= tolerance) {
      ++atLimits;
    }
  }
  u32 flags = GetLimitFlags(atLimits, channels);
  if (channels < 3) return flags;
  const bool hasAxes =
      type == kColorLab || type == kColorLuv || type == kColorJab || type == kColorLcs;
  const bool hasChroma =
      type == kColorLCh || type == kColorLChuv || type == kColorJCh || type == kColorLcsh;
  if ((!hasAxes && !hasChroma) || std::abs(value[1]) > tolerance ||
      (hasAxes && std::abs(value[2]) > tolerance)) {
    return flags;
  }
  flags |= Flags::Neutral;
  if (std::abs(value[0]) <= tolerance) return flags | Flags::MaximumBlack | Flags::AllAtLimits;
  if (std::abs(100 - value[0]) <= tolerance) return flags | Flags::Paper | Flags::AllAtLimits;
  return flags;
}

template <class Test>
void KeepPatchesIf(const BVColorSetRef& set, const Test& test) {
  BVArray<i32> kept;
  for (i32 i = 0; i < set.primary.GetCols(); ++i) {
    if (test(i)) kept.Add(i);
  }
  KeepPatches(set, kept);
}

// The measured colour of the patch that is printed like this; empty when there is none.
BVVector FindMeasured(const BVMatrix& device, const BVMatrix& measured, const BVVector& color) {
  double distance = 0;
  const i32 patch = FindNearestColumn(device, color, &distance);
  return patch >= 0 && distance <= 0.1 ? measured.GetColumn(patch) : BVVector();
}

double GetDarkness(const BVVector& color) {
  const BVVector lch = ConvertColor(kColorLCh, color);
  return lch.Get(0) + 0.5 * lch.Get(1);
}

BVVector FindPrintedBlack(const BVMatrix& device, const BVMatrix& measured) {
  BVVector black;
  for (const i32 mode : {BVColors::kFourInks, BVColors::kBlackInk, BVColors::kThreeInks}) {
    if (mode != BVColors::kFourInks && device.GetRows() < 4) break;
    const BVVector found =
        FindMeasured(device, measured, BVColors::GetBlack(device.GetType(), mode));
    if (found.GetDim() && (!black.GetDim() || GetDarkness(found) < GetDarkness(black))) {
      black = found;
    }
  }
  return black;
}

// The paper as dark as the darkest patch.
BVVector MakeNeutralBlack(const BVMatrix& measured, const BVVector& white) {
  BVVector darkest, lightest;
  FindMediaWhite(measured, darkest, lightest, kBlackLeastY);
  const BVVector whiteXYZ = ConvertColor(kColorXYZ, white);
  if (whiteXYZ.Get(1) <= 0) return BVVector();
  const double factor = ConvertColor(kColorXYZ, darkest).Get(1) / whiteXYZ.Get(1);
  return BVColors::IsMeasurementType(measured.GetType())
             ? white * factor
             : ConvertColor(measured.GetType(), whiteXYZ * factor);
}

}  // namespace

u32 GetColorFlags(const BVVector& color, double tolerance) {
  if (color.GetDim() < 1) return 0;
  if (color.GetType() == kColorRGB) return GetRGBFlags(color, tolerance);
  return BVColors::IsInkType(color.GetType()) ? GetInkFlags(color, tolerance)
                                              : GetOtherFlags(color, tolerance);
}

u32 GetInkMask(const BVVector& color) {
  const BVVector inks = color.GetType() == kColorRGB ? ConvertColor(kColorCMY, color) : color;
  u32 mask = 0;
  for (i32 i = 0; i < inks.GetDim(); ++i) {
    if (inks[i] > 0.1) mask = SetBit(mask, i, true);
  }
  return mask;
}

BVMatrix SelectPatches(const BVMatrix& colors, const BVArray<i32>& patches) {
  return SelectColumns(colors, patches);
}

void KeepPatches(const BVColorSetRef& set, const BVArray<i32>& patches) {
  const auto select = [&](const BVMatrix& colors) {
    return colors.GetCols() ? SelectPatches(colors, patches) : colors;
  };
  // All of it is made before anything changes: a wrong position leaves the set whole.
  BVMatrix primary = select(set.primary), companion;
  const bool hasCompanion = &set.companion != &set.primary;
  if (hasCompanion) companion = select(set.companion);
  if (set.rows) {
    const BVSampleTable& old = *set.rows;
    BVSampleTable rows(patches.GetCount());
    BVArray<BVString>* row = rows.GetBuffer();
    for (const i32 patch : patches) *row++ = old.GetAt(patch);
    *set.rows = rows;
  }
  if (hasCompanion) set.companion = companion;
  set.primary = primary;
}

void KeepPatchesByChannelRange(const BVColorSetRef& set, i32 channel, double lowest,
                               double highest) {
  if (channel < 0 || channel >= set.primary.GetRows()) return;
  KeepPatchesIf(set, [&](i32 patch) {
    const double value = set.primary.Get(channel, patch);
    return value >= lowest && value <= highest;
  });
}

void KeepPatchesByInkSum(const BVColorSetRef& set, double lowest, double highest) {
  KeepPatchesIf(set, [&](i32 patch) {
    const double sum = set.primary.GetColumn(patch).GetSum();
    return sum >= lowest && sum <= highest;
  });
}

void KeepPatchesByColorFlags(const BVColorSetRef& set, u32 required, u32 excluded,
                             double tolerance) {
  KeepPatchesIf(set, [&](i32 patch) {
    const u32 flags = GetColorFlags(set.primary.GetColumn(patch), tolerance);
    return (!required || (flags & required)) && !(flags & excluded);
  });
}

void RemovePatchesInClipRanges(const BVColorSetRef& set, const BVVector& lowLimits,
                               const BVVector& highLimits) {
  const u32 type = set.primary.GetType();
  const i32 channels = set.primary.GetRows(), count = set.primary.GetCols();
  BVArray<u8> isRemoved(count);
  u8* removed = isRemoved.GetBuffer();
  double low = 0, high = 1;
  for (i32 channel = 0; channel < channels && count; ++channel) {
    if (channel < lowLimits.GetDim()) low = std::abs(lowLimits[channel]);
    if (channel < highLimits.GetDim()) high = std::abs(highLimits[channel]);
    const double lowest = BVColors::GetChannelMin(type, channel);
    const double range = BVColors::GetChannelMax(type, channel) - lowest;
    const double* values = set.primary.GetData() + i64{channel} * count;
    for (i32 i = 0; i < count; ++i) {
      const double x = range > 0 ? (values[i] - lowest) / range : values[i];
      if ((x > 0 && x < low) || (x > high && x < 1)) removed[i] = 1;
    }
  }
  KeepPatchesIf(set, [&](i32 patch) { return !removed[patch]; });
}

void ThinOutColorSet(const BVColorSetRef& set, double minimum, i32 differenceMethod,
                     BVProgress* progress) {
  using Clock = std::chrono::steady_clock;
  const BVColorDifference difference(differenceMethod);
  const BVMatrix& colors = set.primary;
  minimum = std::min(minimum, BVColors::GetValueRange(colors.GetType()));
  // Each colour is converted once, not for each comparison.
  const BVMatrix working = colors.IsEmpty()
                               ? colors
                               : ConvertColors(difference.GetWorkingType(colors.GetType()), colors);
  BVArray<i32> kept;
  BVArray<BVVector> keptColors;
  Clock::time_point lastReport = Clock::now();
  const i32 count = colors.GetCols();
  for (i32 i = 0; i < count; ++i) {
    const BVVector color = working.GetColumn(i);
    // Neighbours in a chart are alike: the last ones most often decide at once.
    const BVVector *first = keptColors.begin(), *other = keptColors.end();
    while (other > first && difference.CalcDelta(color, other[-1]) >= minimum) --other;
    if (other == first) {
      kept.Add(i);
      keptColors.Add(color);
    }
    if (progress && Clock::now() - lastReport >= std::chrono::milliseconds(200)) {
      lastReport = Clock::now();
      progress->SetProgress(i / std::max(count - 1.0, 1.0));
    }
  }
  if (progress) progress->SetProgress(1);
  KeepPatches(set, kept);
}

bool HasAllGridCorners(const BVMatrix& points) {
  const u32 type = points.GetType();
  const i32 channels = BVColors::GetChannelCount(type), count = points.GetCols();
  if (channels < 1 || channels != points.GetRows()) return false;
  if (channels > 30 || i64{1} << channels > count) return false;
  // A point can only be near the corner that its channels are closest to.
  BVArray<u8> isFound(1 << channels);
  u8* found = isFound.GetBuffer();
  i32 missing = isFound.GetCount();
  for (i32 i = 0; i < count && missing; ++i) {
    i32 corner = 0;
    double distance = 0;
    for (i32 channel = 0; channel < channels; ++channel) {
      const double value = points.UncheckedGet(channel, i);
      const double low = std::abs(value - BVColors::GetChannelMin(type, channel));
      const double high = std::abs(value - BVColors::GetChannelMax(type, channel));
      corner = corner << 1 | (high < low);
      distance += std::min(low, high) * std::min(low, high);
    }
    if (std::sqrt(distance) < 0.1 && !found[corner]) {
      found[corner] = 1;
      --missing;
    }
  }
  return missing == 0;
}

void CalcBlackAndWhitePoint(const BVMatrix& device, const BVMatrix& measured, BVVector& black,
                            BVVector& white, u32 mode) {
  black = white = BVVector();
  if (measured.IsEmpty()) return;
  const u32 blackMode = mode & 0xF;
  if (!device.IsEmpty()) {
    if (blackMode == kBlackLeastLab) black = FindPrintedBlack(device, measured);
    if ((mode & 0xF0) == kWhiteMostXYZ) {
      white = FindMeasured(device, measured, BVColors::GetWhite(device.GetType()));
    }
  }
  if (blackMode == kBlackNeutral && white.GetDim()) black = MakeNeutralBlack(measured, white);
  if (black.GetDim() && white.GetDim()) return;
  BVVector darkest, lightest;
  FindMediaWhite(measured, darkest, lightest, mode);
  if (!black.GetDim()) black = darkest;
  if (!white.GetDim()) white = lightest;
}

double GetRelativeMaxLuminance(const BVMatrix& device, const BVMatrix& measured) {
  if (measured.IsEmpty()) return 0;
  const BVMatrix xyz = ConvertColors(kColorXYZ, measured);
  BVVector black, white;
  CalcBlackAndWhitePoint(device, xyz, black, white, 0);
  const double highest = xyz.GetRow(1).GetMax();
  return white.Get(1) > 0 ? highest * 100 / white.Get(1) : highest;
}
