// One image on another, patches as an image, and colours taken out of one.
#include <algorithm>
#include <cstring>
#include <utility>

#include "color/space/Colors.h"
#include "image/PixMap.h"
#include "image/PixMapColors.h"
#include "image/PixMapTools.h"

namespace {

// Whether higher samples of a channel are darker.
bool IsDarkerAbove(u32 colorType) {
  return BVColors::IsInkType(colorType);
}

template <class Sample>
void KeepDarkest(Sample* to, const Sample* from, i64 count, bool isInk) {
  for (i64 i = 0; i < count; ++i) {
    to[i] = isInk ? std::max(to[i], from[i]) : std::min(to[i], from[i]);
  }
}

}  // namespace

void BVPixMap::Draw(const BVPixMap& image, i32 x, i32 y, i32 mode) {
  if (mode != kReplace && mode != kDarkest) BVRaise(BVError::ArgErr, "BVPixMap", __LINE__);
  if (image.colorType_ != colorType_ || image.dataType_ != dataType_) {
    BVPixMap converted;
    converted.CopyFrom(image);
    converted.ConvertDataType(dataType_);
    converted.ConvertColorType(colorType_);
    Draw(converted, x, y, mode);
    return;
  }
  const i32 left = std::max(-x, 0), top = std::max(-y, 0);
  const i32 width = static_cast<i32>(std::min(i64{image.width_}, i64{width_} - x)) - left;
  const i32 height = static_cast<i32>(std::min(i64{image.height_}, i64{height_} - y)) - top;
  if (width <= 0 || height <= 0) return;
  const u64 pixel = static_cast<u64>(channels_) * dataType_, size = pixel * width;
  for (i32 row = top; row < top + height; ++row) {
    const u8* from = image.GetRow(row) + pixel * left;
    u8* to = LockWrite(GetRowOffset(y + row) + pixel * (x + left), size);
    if (mode == kReplace) {
      std::memcpy(to, from, size);
    } else if (dataType_ == k8Bits) {
      KeepDarkest(to, from, static_cast<i64>(size), IsDarkerAbove(colorType_));
    } else {
      KeepDarkest(reinterpret_cast<u16*>(to), reinterpret_cast<const u16*>(from),
                  static_cast<i64>(size / 2), IsDarkerAbove(colorType_));
    }
  }
}

void BVPixMap::TurnUpright() {
  const i32 orientation = orientation_;
  orientation_ = 1;
  if (orientation < 2 || orientation > 8) return;
  // Where the first new pixel comes from, and those beside and below it.
  const bool isLying = orientation > 4;
  const bool fromRight = orientation == 2 || orientation == 3 || orientation > 6;
  const bool fromBottom =
      orientation == 3 || orientation == 4 || orientation == 6 || orientation == 7;
  const i64 right = fromRight ? -1 : 1, down = fromBottom ? -i64{width_} : i64{width_};
  const i64 first =
      (fromRight ? width_ - 1 : 0) + (fromBottom ? i64{width_} * (height_ - 1) : i64{0});
  const i64 nextColumn = isLying ? down : right, nextRow = isLying ? right : down;

  const u8* const from = LockRead();
  const BVPtr<BVPixMapData> held = data_;
  const i64 pixel = i64{channels_} * dataType_;
  if (isLying) std::swap(resolutionX_, resolutionY_);
  SetFormat(isLying ? height_ : width_, isLying ? width_ : height_, colorType_, dataType_);
  AllocatePixels();
  for (i32 y = 0; y < height_; ++y) {
    u8* to = LockWrite(GetRowOffset(y), GetRowSize());
    const u8* source = from + (first + y * nextRow) * pixel;
    for (i32 x = 0; x < width_; ++x, to += pixel, source += nextColumn * pixel) {
      std::memcpy(to, source, static_cast<size_t>(pixel));
    }
  }
  UnlockData();
  ForgetPreview();
}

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

}  // namespace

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
