/*
 * Reads one record of every known space and writes the colour back, expecting the same record, and
 * then tries an unknown space, a foreign colour type and values out of range.
 */
#include "color/space/PhotoShopColor.h"

#include <gtest/gtest.h>

#include "color/space/Colors.h"

namespace {

TEST(PhotoShopColor, EveryColorSpace) {
  const struct {
    PhotoShopColor record;
    BVVector color;
  } kCases[] = {
      {{0, {65535, 257, 0, 0}}, BVVector(3, kColorRGB, 255, 1, 0)},
      {{1, {65535, 65535, 0, 0}}, BVVector(3, kColorHSV, 360, 100, 0)},
      {{2, {0, 65535, 32767, 0}}, BVVector(4, kColorCMYK, 100, 0, 50.0008, 100)},
      {{7, {5000, 2000, 62536, 0}}, BVVector(3, kColorLab, 50, 20, -30)},
      {{8, {2550, 0, 0, 0}}, BVVector(1, kColorGray, 25.5)},
  };
  for (const auto& [record, color] : kCases) {
    const BVVector read = ColorFromPhotoShopColor(record);
    ASSERT_EQ(read.GetType(), color.GetType());
    for (i32 i = 0; i < color.GetDim(); ++i) EXPECT_NEAR(read[i], color[i], 1e-4) << record.space;
    const PhotoShopColor written = PhotoShopColorFromColor(color);
    EXPECT_EQ(written.space, record.space);
    // All four numbers must match, so the unused ones have to be 0. The rounded 50.0008 gives
    // 32766.98 and still returns to 32767.
    for (i32 i = 0; i < 4; ++i) EXPECT_EQ(written.values[i], record.values[i]) << record.space;
  }
  EXPECT_EQ(ColorFromPhotoShopColor({3, {}}).GetDim(), 0);
  // Written as Lab, where lightness 100 is 100 * 100 steps.
  EXPECT_EQ(PhotoShopColorFromColor(BVColors::GetD50White()).values[0], 10000);
  // 300 * 257 = 77100 does not fit into 16 bits and is clamped.
  EXPECT_EQ(PhotoShopColorFromColor(BVVector(3, kColorRGB, 300, -1, 0)).values[0], 65535);
}

}  // namespace
