#include "link/PurifyColor.h"

#include <algorithm>

#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

using namespace BVExceptionFlags;

// Which inks make up a colour, from the least to the most.
struct InkOrder {
  i32 least, middle, most;
};

InkOrder OrderThreeInks(const BVVector& source, const BVVector& color) {
  const double c = source[0], m = source[1], y = source[2];
  i32 least = c < m && c < y ? 0 : m < c && m < y ? 1 : y < c && y < m ? 2 : -1;
  i32 most = c > m && c > y ? 0 : m > c && m > y ? 1 : y > c && y > m ? 2 : -1;
  if (least < 0) least = color.GetMinIndex(0, 2);
  if (most < 0) most = color.GetMaxIndex(0, 2);
  if (least == most) most = (least + 1) % 3;
  return {least, 3 - least - most, most};
}

InkOrder OrderAllInks(const BVVector& source, const BVVector& color) {
  const auto order = [](const BVVector& inks) {
    const i32 most = FindStrongestInk(inks), middle = FindStrongestInk(inks, most);
    return InkOrder{FindStrongestInk(inks, most, middle), middle, most};
  };
  if (source.GetDim() != color.GetDim()) return order(color);
  // Where the source has as much of two inks, the colour decides.
  auto [least, middle, most] = order(source);
  if (source[most] == source[middle]) {
    most = FindStrongestInk(color);
    middle = FindStrongestInk(color, most);
  }
  if (source[middle] == source[least]) {
    middle = FindStrongestInk(color, most);
    least = FindStrongestInk(color, most, middle);
  }
  return {least, middle, most};
}

double GetInk(const BVVector& color, i32 channel) {
  return channel < color.GetDim() ? color[channel] : 0;
}

void KeepInks(BVVector& color, const BVVector& source, u32 mask, u32 multiColorOptions) {
  const i32 channels = color.GetDim();
  const BVVector inks = source.GetType() == kColorRGB ? ConvertColor(kColorCMY, source)
                        : source.GetDim() < 3 || !BVColors::IsDeviceType(source.GetType()) ? color
                                                                                           : source;
  const auto [least, middle, most] = channels > 4 && multiColorOptions & kExtraInksArePrimaries
                                         ? OrderAllInks(inks, color)
                                         : OrderThreeInks(inks, color);
  const double strongest = color[most];
  // The conversion may have dropped an ink that the source has: some of it comes back.
  const double share = channels > 4 ? std::max(0.25 - 0.01 * color.GetMax(4), 0.0) : 0.25;
  const double second = std::max(color[middle], share * GetInk(inks, middle));
  const double first = std::max(strongest, share * GetInk(inks, most));

  constexpr u32 kPrimaries[] = {PureC, PureM, PureY}, kSecondaries[] = {PureMY, PureCY, PureCM};
  const u32 primary = most < 3 ? kPrimaries[most] : 0;
  if (mask & (PurePrimaries | primary)) {
    color.Fill(0);
    color[most] = strongest;
  }
  if (mask & PureSecondaries) {
    color.Fill(0, 0, 2);
    color[middle] = second;
    color[most] = first;
    const double little = 0.1 * color.GetMax(0, 2) + 2;
    for (i32 i = 3; i < channels; ++i) {
      if (color[i] <= little) color[i] = 0;
    }
  }
  const u32 secondary = least < 3 ? kSecondaries[least] : 0;
  if (mask & secondary) {
    color.Fill(0);
    color[middle] = second;
    color[most] = first;
  }
  if (channels > 3 && mask & PreserveZeroBlack) color[3] = 0;
}

}  // namespace

i32 FindStrongestInk(const BVVector& inks, i32 taken, i32 alsoTaken) {
  i32 strongest = -1;
  for (i32 i = 0; i < inks.GetDim(); ++i) {
    if (i == 3 || i == taken || i == alsoTaken) continue;
    if (strongest < 0 || inks[i] > inks[strongest]) strongest = i;
  }
  return std::max(strongest, 0);
}

BVVector PurifyColor(const BVVector& color, const BVVector& source, u32 mask,
                     u32 multiColorOptions) {
  const i32 channels = color.GetDim();
  if (channels < 3 || (!mask && !multiColorOptions)) return color;
  const bool isRGB = color.GetType() == kColorRGB;
  BVVector result = isRGB ? ConvertColor(kColorCMY, color) : color;
  if (mask & (AllPrimaries | AllSecondaries | PurePrimaries | PureSecondaries)) {
    KeepInks(result, source, mask, multiColorOptions);
  }
  if (mask & MaxCMY) {
    const double black = channels > 3 ? result[3] : 0;
    if (channels > 3) result[3] = 0;
    const double most = result.GetMax();
    if (most > 0) result *= 100 / most;
    if (channels > 3) result[3] = black;
  }
  BVColors::ClipColor(result);
  if (isRGB) result = ConvertColor(kColorRGB, result);
  if (mask & ClipToEdge) {
    const double low = isRGB ? 2 : 1, high = isRGB ? 253 : 98, full = isRGB ? 255 : 100;
    double* values = result.GetBuffer();
    for (i32 i = 0; i < channels; ++i) {
      values[i] = values[i] <= low ? 0 : values[i] >= high ? full : values[i];
    }
  }
  return result;
}
