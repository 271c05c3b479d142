#include <algorithm>
#include <cstdlib>

#include "color/space/ColorTypes.h"
#include "image/PixMapTools.h"

namespace {

// The smallest difference between a pixel and those around its place; no search goes on below
// `enough`.
i32 FindDifference(const u8* pixel, const u8* other, i32 x, i32 y, i32 width, i32 height,
                   i32 channels, i32 radius, i32 enough) {
  i32 smallest = 255;
  for (i32 row = std::max(y - radius, 0); row <= std::min(y + radius, height - 1); ++row) {
    for (i32 column = std::max(x - radius, 0); column <= std::min(x + radius, width - 1);
         ++column) {
      const u8* near = other + (i64{row} * width + column) * channels;
      i32 largest = 0;
      for (i32 i = 0; i < channels; ++i) largest = std::max(largest, std::abs(pixel[i] - near[i]));
      smallest = std::min(smallest, largest);
      if (smallest <= enough) return smallest;
    }
  }
  return smallest;
}

}  // namespace

bool BVComparePixMaps::Compare(const BVPixMap& a, const BVPixMap& b, i32 radius, i32 tolerance,
                               BVPixMap* differences, BVArray<i32>* histogram) {
  const i32 width = a.GetWidth(), height = a.GetHeight(), channels = a.GetChannelCount();
  if (width != b.GetWidth() || height != b.GetHeight() || a.GetColorType() != b.GetColorType()) {
    return false;
  }
  if (a.GetDataType() != BVPixMap::k8Bits || b.GetDataType() != BVPixMap::k8Bits || radius < 0) {
    BVRaise(BVError::ArgErr, "BVComparePixMaps", __LINE__);
  }
  const u8 *pixel = a.LockRead(), *other = b.LockRead();
  u8* difference = nullptr;
  if (differences) {
    differences->Create(width, height, kColorGray);
    difference = differences->LockWrite();
  }
  if (histogram) *histogram = BVArray<i32>(256);
  i32* counts = histogram ? histogram->GetBuffer() : nullptr;
  const bool isMeasured = difference || counts;
  bool isEqual = true;
  for (i32 y = 0; y < height && (isEqual || isMeasured); ++y) {
    for (i32 x = 0; x < width; ++x, pixel += channels) {
      const i32 found = FindDifference(pixel, other, x, y, width, height, channels, radius,
                                       isMeasured ? 0 : tolerance);
      isEqual = isEqual && found <= tolerance;
      if (difference) *difference++ = static_cast<u8>(found);
      if (counts) ++counts[found];
    }
  }
  return isEqual;
}
