#include "qrun/PixelMask.h"

PixelMask PixelMask::Grow(i32 distance) const {
  PixelMask wide(width, height), grown(width, height);
  const auto spread = [distance](const u8* from, u8* to, i32 count, i64 step) {
    i32 last = -distance - 1;  // the last chosen one
    for (i32 i = 0; i < count + distance; ++i) {
      if (i < count && from[i * step]) last = i;
      if (i >= distance) to[(i - distance) * step] = i - last <= 2 * distance;
    }
  };
  for (i32 y = 0; y < height; ++y) spread(GetRow(y), wide.GetRow(y), width, 1);
  for (i32 x = 0; x < width; ++x) {
    spread(wide.pixels.data() + x, grown.pixels.data() + x, height, width);
  }
  return grown;
}

PixelMask PixelMask::Shrink(i32 distance) const {
  PixelMask others = *this;
  for (u8& pixel : others.pixels) pixel = !pixel;
  others = others.Grow(distance);
  for (u8& pixel : others.pixels) pixel = !pixel;
  return others;
}
