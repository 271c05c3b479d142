// One image on another, and pictures that were taken upside down or sideways.
#include <algorithm>
#include <cstring>
#include <utility>

#include "base/core/AskHost.h"
#include "base/platform/Parallel.h"
#include "color/space/Colors.h"
#include "image/PixMap.h"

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
  if (resources_) resources_->Turn({fromRight, fromBottom, isLying}, width_, height_);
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
  // In bands and blocks, as pixels that stand one below the other share neither pages nor caches.
  constexpr i32 kBand = 1024, kBlock = 64;
  for (i32 top = 0, rows = 0; top < height_; top += rows) {
    AskHost();  // other threads may be quicker with all of a band
    rows = std::min(kBand, height_ - top);
    u8* const band = LockWrite(GetRowOffset(top), GetRowOffset(rows));
    const u8* const source = from + (first + top * nextRow) * pixel;
    const auto copyBlock = [&](i32 left, i32 upper) {
      const i32 endX = std::min(left + kBlock, width_), endY = std::min(upper + kBlock, rows);
      for (i32 y = upper; y < endY; ++y) {
        u8* to = band + GetRowOffset(y) + left * pixel;
        const u8* next = source + (y * nextRow + left * nextColumn) * pixel;
        for (i32 x = left; x < endX; ++x, to += pixel, next += nextColumn * pixel) {
          std::memcpy(to, next, static_cast<size_t>(pixel));
        }
      }
    };
    const auto copyColumns = [&](i64 begin, i64 end, i32) {
      for (i64 i = begin; i < end; ++i) {
        for (i32 y = 0; y < rows; y += kBlock) copyBlock(static_cast<i32>(i) * kBlock, y);
      }
    };
    ParallelFor((i64{width_} + kBlock - 1) / kBlock, 4, GetWorkerCount(), copyColumns,
                [](i64) { AskHost(); });
    held->Unlock(GetRowOffset(rows));
    UnlockData();
  }
  ForgetPreview();
}
