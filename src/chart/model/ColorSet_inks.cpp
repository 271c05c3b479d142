/*
 * Picks, counts, reduces and joins colour sets by the inks in their patches, and blends single
 * colours. The functions that shrink a set scan the device matrix patch by patch, collect the
 * positions to keep, and apply that one list to device and companion through SelectPatches, which
 * keeps the two in step. If both names refer to the same matrix, only the device result is
 * assigned. Blending mixes all channels first and then corrects the gray part of ink colours.
 */
#include <algorithm>
#include <cmath>

#include "chart/model/ColorSet.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/linear/PointSet.h"

namespace {

// The largest amount of an ink that still counts as none.
constexpr double kNoInk = 0.01;
constexpr const char* kSource = "BVColorSet";

// The largest magnitude of a patch's channels from `first` on, but for one.
double GetMaxInk(const BVMatrix& device, i32 patch, i32 first, i32 except = -1) {
  double result = 0;
  for (i32 row = first; row < device.GetRows(); ++row) {
    if (row != except) result = std::max(result, std::abs(device.UncheckedGet(row, patch)));
  }
  return result;
}

bool IsGray(const BVVector& color) {
  return color.GetMax() - color.GetMin() <= kNoInk;
}

// How dark the gray part of a colour is: what cyan, magenta and yellow share, and black.
double GetGrayDarkness(const BVVector& color) {
  // Multiplies the light that both parts leave over: a shared 20 with black 50 gives 100 - 80 *
  // 0.01 * 50 = 60. Needs four channels.
  return 100 - (100 - color.GetMin(0, 2)) * 0.01 * (100 - color.Get(3));
}

// All curves lead from 0 to 0 and from 1 to 1. At 0.25 they give 0.125 (smooth), 0.0625 (slow
// start) and 0.4375 (slow end).
double ShapeBlend(double t, u32 curve) {
  switch (curve) {
    case kBlendSmooth:
      return t <= 0.5 ? 2 * t * t : 1 - 2 * (1 - t) * (1 - t);
    case kBlendSlowStart:
      return t * t;
    case kBlendSlowEnd:
      return 1 - (1 - t) * (1 - t);
    default:
      return t;
  }
}

}  // namespace

BVArray<i32> FindChannelRamp(const BVMatrix& device, i32 channel, bool unique) {
  BVArray<i32> ramp;
  if (device.GetCols() < 1) return ramp;
  const BVVector values = device.GetRow(channel);
  for (i32 i = 0; i < device.GetCols(); ++i) {
    if (GetMaxInk(device, i, 0, channel) > kNoInk) continue;
    const double value = values[i];
    // Keeps the ramp sorted while it grows; equal values stay in the order of the set. Values 50,
    // 0, 50, 100 give patches 1, 0, 2, 3, or 1, 0, 3 with `unique`, which compares exactly.
    const i32* place = std::upper_bound(ramp.begin(), ramp.end(), value,
                                        [&](double v, i32 patch) { return v < values[patch]; });
    if (unique && place > ramp.begin() && values[place[-1]] == value) continue;
    ramp.InsertAt(static_cast<i32>(place - ramp.begin()), i);
  }
  return ramp;
}

// Surface and inner add up to all patches, while single is counted besides them. Paper is not
// single, as all its channels are empty. The limits of the first channel serve for all.
void CountPatchKinds(const BVMatrix& device, i32& single, i32& surface, i32& inner) {
  single = surface = inner = 0;
  const double lowest = BVColors::GetChannelMin(device.GetType(), 0);
  const double highest = BVColors::GetChannelMax(device.GetType(), 0);
  for (i32 i = 0; i < device.GetCols(); ++i) {
    i32 empty = 0, full = 0;
    for (i32 row = 0; row < device.GetRows(); ++row) {
      const double value = device.UncheckedGet(row, i);
      if (std::abs(value - lowest) <= 0.01) ++empty;
      if (std::abs(value - highest) <= 0.01) ++full;
    }
    if (empty == device.GetRows() - 1) ++single;
    ++(empty || full ? surface : inner);
  }
}

i32 CountPatchesOfClass(const BVMatrix& device, u32 flags, double tolerance) {
  i32 count = 0;
  for (i32 i = 0; i < device.GetCols(); ++i) {
    // One common flag is enough, so a patch with several of them still counts once.
    if (GetColorFlags(device.GetColumn(i), tolerance) & flags) ++count;
  }
  return count;
}

void ReduceToColorType(BVMatrix& device, BVMatrix& companion, u32 type) {
  const u32 oldType = device.GetType();
  // Types that match need no other numbers, only the new label.
  if (BVColors::AreTypesCompatible(type, oldType)) {
    device.SetType(type);
    return;
  }
  const i32 channels = BVColors::GetChannelCount(type);
  const bool areInks = BVColors::IsInkType(type) && BVColors::IsInkType(oldType);
  if (device.GetRows() <= channels || !(areInks || (type == kColorGray && oldType == kColorRGB))) {
    BVRaise(BVError::ArgErr, kSource, __LINE__);
  }
  const bool isMixed = oldType == kColorCMY || oldType == kColorRGB;
  BVArray<i32> kept;
  for (i32 i = 0; i < device.GetCols(); ++i) {
    // A smaller ink type keeps patches whose channels beyond its own are empty: for CMY, 10 20 30
    // 0 stays and 10 20 30 5 goes. For gray, CMY and RGB need equal channels, and other types
    // nothing but the fourth channel, which becomes the gray one below.
    const bool isKept = type != kColorGray ? GetMaxInk(device, i, channels) <= kNoInk
                        : isMixed          ? IsGray(device.GetColumn(i))
                                           : GetMaxInk(device, i, 0, 3) <= kNoInk;
    if (isKept) kept.Add(i);
  }
  BVMatrix result = SelectPatches(device, kept);
  if (type != kColorGray) {
    result = result.SubMatrix(0, 0, channels, result.GetCols());
  } else if (isMixed) {
    // An empty selection gets its single row here and never reaches the conversion.
    result = result.IsEmpty() ? BVMatrix(1, 0) : ConvertColors(kColorGray, result);
  } else {
    result = result.SubMatrix(3, 0, 1, result.GetCols());
  }
  result.SetType(type);
  if (&companion != &device) companion = SelectPatches(companion, kept);
  device = result;
}

void RemoveMaskedChannels(BVMatrix& device, BVMatrix& companion, const BVVector& mask) {
  BVArray<i32> kept;
  for (i32 i = 0; i < device.GetCols(); ++i) {
    // For inks that are not negative, the sum is 0 only if the patch uses no masked channel. There
    // is no tolerance: a trace of such an ink removes the patch.
    if (Dot(device.GetColumn(i), mask) == 0) kept.Add(i);
  }
  BVMatrix result = SelectPatches(device, kept);
  // Goes from the last row up, so that a removal does not shift the rows still to be tested
  // against the mask.
  for (i32 row = device.GetRows() - 1; row >= 0; --row) {
    if (mask.Get(row) != 0) result.RemoveRow(row);
  }
  result.SetType(BVColors::GetDeviceColorType(result.GetRows()));
  if (&companion != &device) companion = SelectPatches(companion, kept);
  device = result;
}

BVMatrix ChannelHistogram(const BVMatrix& colors, i32 bins) {
  if (bins < 1) BVRaise(BVError::ArgErr, kSource, __LINE__);
  BVMatrix result(colors.GetRows(), bins);
  if (colors.IsEmpty()) return result;
  const u32 type = colors.GetType();
  const bool isKnown = BVColors::IsKnownType(type);
  for (i32 row = 0; row < colors.GetRows(); ++row) {
    const BVVector values = colors.GetRow(row);
    const double lowest = isKnown ? BVColors::GetChannelMin(type, row) : values.GetMin();
    const double highest = isKnown ? BVColors::GetChannelMax(type, row) : values.GetMax();
    for (double value : values) {
      // The test avoids dividing by zero when a channel of an unknown type has one value
      // throughout.
      if (highest > lowest) value = (value - lowest) * bins / (highest - lowest);
      // With 10 bins for 0 to 100, 35 falls into bin 3. The highest value would get bin 10 and is
      // put into the last one; values outside the range go to the first or last bin.
      const i32 bin = value >= bins ? bins - 1 : value > 0 ? static_cast<i32>(value) : 0;
      result.At(row, bin) += 1;
    }
  }
  return result;
}

void AppendColorSets(BVMatrix& deviceA, BVMatrix& measuredA, const BVMatrix& deviceB,
                     const BVMatrix& measuredB) {
  // Joined in a local and assigned last, so if converting the measurements ends in an error,
  // deviceA still has its old patches.
  const BVMatrix device = ConcatColumns(deviceA, deviceB);
  if (measuredA.GetType() == measuredB.GetType()) {
    measuredA = ConcatColumns(measuredA, measuredB);
  } else if (measuredB.GetCols() > 0) {
    // Only two filled sets of different types are converted. An empty one takes over the
    // measurements of the other along with their type.
    measuredA = measuredA.GetCols() > 0 ? ConcatColumns(ConvertColors(kColorLab, measuredA),
                                                        ConvertColors(kColorLab, measuredB))
                                        : measuredB;
  }
  deviceA = device;
}

BVVector BlendColors(const BVVector& a, const BVVector& b, double t, u32 curve) {
  const BVVector end = ConvertColor(a.GetType(), b);
  t = ShapeBlend(t, curve);
  BVVector result = a + (end - a) * t;
  if (a.GetDim() < 4 || !BVColors::IsInkType(a.GetType())) return result;
  const double darkness = GetGrayDarkness(result);
  if (darkness <= 0) return result;
  const double from = GetGrayDarkness(a), to = GetGrayDarkness(end);
  // Mixing channels evenly makes the gray too dark: halfway from no ink to four full inks each
  // channel is 50 and the darkness 75, where 50 is wanted. The factor is then 2/3. A darkness of 0
  // has returned above, before this division.
  const double factor = (from + t * (to - from)) / darkness;
  const double shift = (factor - 1) * result.GetMin(0, 2);
  // Cyan, magenta and yellow move by the same amount, which keeps their differences and so the
  // colour; black is scaled. In that example all four go from 50 to about 33. Inks after black
  // keep their plain mixture.
  for (i32 i = 0; i < 3; ++i) result[i] += shift;
  result[3] *= factor;
  result.Clip(0, 100, 0, 3);
  return result;
}

bool IsSameChannelName(const BVString& a, const BVString& b, bool loose) {
  return BVString::IsSimilar(a, b, true, true, true, loose);
}
