/*
 * Checks the channel transforms against values worked out by hand. Most cases build a transform,
 * pass one vector through Apply and compare the result; the type and paper transforms also run on
 * packed bytes through Convert8, since those fast paths compute separately from Apply. Error cases
 * expect the failure from Apply, as the constructors store their arguments unchecked.
 */
#include "color/space/ChannelTrafos.h"

#include "base/core/Error_test.h"
#include "color/space/Colors.h"

namespace {

TEST(ChannelTrafos, Operations) {
  const BVVector x = BVVector::Of(0.4);
  // Multiplying gives 0.8, and strength 0.5 goes half the way from 0.4, to 0.6.
  EXPECT_DOUBLE_EQ(BVApplyChannelTrafo(0.5, 1, 2).Apply(x)[0], 0.6);
  EXPECT_DOUBLE_EQ(BVApplyChannelTrafo(1, 3, 2).Apply(x)[0], 0.16);
  // At strength 0 the input comes back, even with an operation number that does not exist.
  EXPECT_DOUBLE_EQ(BVApplyChannelTrafo(0, 9, 2).Apply(x)[0], 0.4);
  EXPECT_ERROR(BVError::ArgErr, BVApplyChannelTrafo(1, 4, 2).Apply(x));
}

TEST(ChannelTrafos, Blends) {
  // a is the first layer and b the second. Several rows sit on limits: 0.3 + 0.8 stops at 1, 0 / 0
  // counts as 0 but 0.5 / 0 as 1, and hard mix flips between sums of 0.9 and 1.1. Sharpening with
  // threshold 0.1 ignores a difference of 0.05, adds 0.25 whole, and adds 0.1 for 0.15.
  const struct {
    u32 mode;
    double a, b, y;
  } cases[] = {
      {0, .3, .8, .8},    {1, .3, .8, .3},    {2, .3, .8, .8},    {3, .5, .8, .4},
      {4, 0, 0, 0},       {4, .5, 0, 1},      {5, .5, .8, .9},    {6, .3, .8, 1},
      {6, .3, .4, .5},    {7, .3, 0, 0},      {7, .6, .8, .5},    {8, .3, .8, 1},
      {9, .3, .8, 0},     {10, .6, .8, .4},   {11, .6, .8, .3},   {12, .1, .2, .8},
      {13, .75, .5, .75}, {14, .5, .75, .75}, {15, .25, .5, .25}, {15, .25, 1, .5},
      {16, .5, .5, .5},   {16, .25, .75, .5}, {17, .3, .8, .6},   {17, .3, .1, .2},
      {18, .3, .8, 1},    {18, .3, .6, 0},    {19, .6, .7, 1},    {20, .3, .8, .5},
      {21, .5, .5, .5},   {22, .5, .45, .5},  {22, .5, .25, .75}, {22, .5, .35, .6},
      {22, .5, .65, .4},
  };
  for (const auto& c : cases) {
    const double y = BVMergeChannelTrafo(1, c.mode, 0.1).Apply(BVVector::Of(c.a, c.b))[0];
    EXPECT_NEAR(y, c.y, 1e-12) << c.mode << " " << c.a << " " << c.b;
  }
  EXPECT_ERROR(BVError::ArgErr, BVMergeChannelTrafo(1, 23, 0).Apply(BVVector::Of(.5, .5)));
}

TEST(ChannelTrafos, MasksAndTypes) {
  const BVVector cmyk(4, kColorCMYK, 10, 20, 30, 40);
  EXPECT_EQ(BVChannelTrafo(0xFFFFFFFF).Apply(cmyk), cmyk);
  // 5 has bits 0 and 2 set, so channels 0 and 2 stay.
  EXPECT_EQ(BVChannelTrafo(5).Apply(cmyk), BVVector::Of(10, 0, 30, 0));
  EXPECT_EQ(BVSetColorTypeTrafo(kColorCMYK, kColorCMY).Apply(cmyk), BVVector::Of(10, 20, 30));
  EXPECT_EQ(BVGray2AnyTrafo(kColorCMYK).Apply(BVVector(1, kColorGray, 40)),
            BVVector::Of(0, 0, 0, 40));
  const BVVector seven = FilterMultiColor(7, 5).Apply(BVVector(5, 0, 1, 2, 3, 4));
  EXPECT_EQ(seven.GetDim(), 7);
  // Five channels end at index 4, so an extra ink at 5 has no place.
  EXPECT_ERROR(BVError::IndexError, FilterMultiColor(5, 5).Apply(BVVector(5)));

  const u8 rgb[] = {1, 2, 3, 4, 5, 6};
  // Filled with 9 to show that the fourth channel is really written as 0.
  u8 result[8] = {9, 9, 9, 9, 9, 9, 9, 9};
  BVSetColorTypeTrafo(kColorCMY, kColorCMYK).Convert8(2, 1, rgb, result, 0, 0);
  EXPECT_EQ(std::memcmp(result, "\1\2\3\0\4\5\6\0", 8), 0);
  // Pixels may become narrower where they are.
  u8 pixels[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
  // Pixel i is read from byte 4 * i and written to byte 3 * i, so going forward never overwrites a
  // pixel still to be read. The expected escapes are octal: \10\11\12 are 8, 9 and 10.
  BVSetColorTypeTrafo(kColorCMYK, kColorCMY).Convert8(3, 1, pixels, pixels, 0, 0);
  EXPECT_EQ(std::memcmp(pixels, "\0\1\2\4\5\6\10\11\12", 9), 0);
}

TEST(ChannelTrafos, TransparentPicturesLieOnPaper) {
  const BVInkColorSpace channels({"RGB_R", "Cyan", "RGB_B", "Transparency", "Gold"});
  // Paper is 255 for the RGB channels and 0 for the ink. With transparency 20, red becomes 0 * 0.8
  // + 255 * 0.2 = 51 and cyan 50 * 0.8 = 40.
  BVOnPaperTrafo trafo(channels, 3);
  EXPECT_LT(
      MaxDistance(trafo.Apply(BVVector::Of(0, 50, 55, 20, 70)), BVVector::Of(51, 40, 95, 20, 70)),
      1e-9);
  u8 pixel[] = {0, 100, 55, 51, 70};
  trafo.Convert8(1, 1, pixel, pixel, 0, 0);
  EXPECT_EQ(std::memcmp(pixel, "\x33\x50\x5F\x33\x46", 5), 0);
  BVOnPaperTrafo lab(BVInkColorSpace({"L", "a", "b", "Transparency"}), 3, true);
  EXPECT_LT(MaxDistance(lab.Apply(BVVector::Of(40, 30, -20, 50)), BVVector::Of(70, 15, -10, 50)),
            1e-9);
  // Paper for a and b is the neutral byte 128: 0xA0 is 32 above it and ends 16 above, at 0x90.
  u8 colors[] = {0x40, 0xA0, 0x30, 0x7F};
  lab.Convert8(1, 1, colors, colors, 0, 0);
  EXPECT_EQ(std::memcmp(colors, "\x9F\x90\x58\x7F", 4), 0);
}

TEST(ChannelTrafos, Levels) {
  // Eleven levels lie 10 apart, so 44 and 46 part ways. A single level is the middle for kNearest
  // but 0 for kLower.
  const struct {
    u32 levels, mode;
    double value, expected;
  } cases[] = {{256, 0, 50, 128 * 100 / 255.0},
               {11, 0, 44, 40},
               {11, 0, 46, 50},
               {3, 1, 60, 50},
               {3, 2, 60, 50},
               {3, 2, 49, 0},
               {1, 0, 7, 50},
               {1, 2, 7, 0}};
  for (const auto& c : cases) {
    const double y = BVLevelsTrafo(c.levels, c.mode).Apply(BVVector(1, kColorGray, c.value))[0];
    EXPECT_NEAR(y, c.expected, 1e-9) << c.levels << " " << c.mode << " " << c.value;
  }
}

}  // namespace
