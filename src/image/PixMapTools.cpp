#include "image/PixMapTools.h"

#include <algorithm>
#include <cstdlib>

#include "color/space/Colors.h"
#include "image/PixMapColors.h"

namespace {

// The lightest of the pixels around a place, which is none of a printed dot or of dust.
struct Place {
  i32 x, y;
};

template <class Sample>
i64 GetSum(const BVPixMap& image, Place place) {
  const i32 channels = image.GetChannelCount();
  const Sample* pixel =
      reinterpret_cast<const Sample*>(image.GetRow(place.y)) + i64{place.x} * channels;
  i64 sum = 0;
  for (i32 i = 0; i < channels; ++i) sum += pixel[i];
  return sum;
}

Place FindSmallestSum(const BVPixMap& image, Place center) {
  auto getSum = [&](Place place) {
    return image.GetDataType() == BVPixMap::k8Bits ? GetSum<u8>(image, place)
                                                   : GetSum<u16>(image, place);
  };
  Place best = center;
  i64 smallest = getSum(center);
  for (i32 distance = -2; distance <= 2; ++distance) {
    for (const i32 side : {-1, 1}) {
      const Place place = {center.x + distance, center.y + side * distance};
      if (place.x < 0 || place.x >= image.GetWidth() || place.y < 0 ||
          place.y >= image.GetHeight()) {
        continue;
      }
      const i64 sum = getSum(place);
      if (sum >= smallest) continue;
      smallest = sum;
      best = place;
    }
  }
  return best;
}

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

void FillPatchImage(BVPixMap& image, const BVMatrix& colors, i32 patchesPerLine) {
  const i32 count = colors.GetCols();
  const u32 type = BVColors::IsDeviceType(colors.GetType()) || colors.GetType() == kColorLab
                       ? colors.GetType()
                       : BVColors::GetDeviceColorType(colors.GetRows());
  if (count < 1 || patchesPerLine < 1) {
    BVRaise(BVError::NoMeasurementData, "PixMapTools", __LINE__, "A chart without patches");
  }
  const i32 lines = (count + patchesPerLine - 1) / patchesPerLine;
  image.Create(patchesPerLine, lines, type);
  BVMatrix paper(colors.GetRows(), patchesPerLine * lines, type);
  const BVVector white = BVColors::GetWhite(type);
  for (i32 i = 0; i < paper.GetCols(); ++i) {
    paper.SetColumn(i, i < count ? colors.GetColumn(i) : white);
  }
  ColorsToPixels(paper, type, BVPixMap::k8Bits, image.LockWrite());
  image.UnlockData();
}

BVMatrix SamplePixMapColors(const BVPixMap& image, i32 mode, i32 across, i32 down,
                            const PixMapRegion& region) {
  const i32 width = region.width < 0 ? image.GetWidth() - region.x : region.width;
  const i32 height = region.height < 0 ? image.GetHeight() - region.y : region.height;
  if (across < 1 || down < 1 || width < 1 || height < 1 || region.x < 0 || region.y < 0 ||
      width > image.GetWidth() - region.x || height > image.GetHeight() - region.y) {
    BVRaise(BVError::IndexError, "PixMapTools", __LINE__);
  }
  const double stepX = static_cast<double>(width) / across,
               stepY = static_cast<double>(height) / down;
  const bool isSearching = mode == kSmallestSum && stepX >= 5 && stepY >= 5;
  const u64 size = static_cast<u64>(image.GetChannelCount()) * image.GetDataType();
  const i32 count = across * down;
  BVArray<u8> samples(static_cast<i32>(size * static_cast<u64>(count)));
  u8* to = samples.GetBuffer();
  for (i32 i = 0; i < count; ++i, to += size) {
    Place place = {region.x + static_cast<i32>((i % across + 0.5) * stepX),
                   region.y + static_cast<i32>((i / across + 0.5) * stepY)};
    if (isSearching) place = FindSmallestSum(image, place);
    image.ReadRows(place.x, place.y, 1, 1, to);
  }
  return PixelsToColors(samples.GetData(), count, image.GetColorType(), image.GetDataType());
}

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
