/*
 * Tests the ramp without a display: what formulas make of it, what goes into a 'vcgt' tag and
 * comes back, and which contents are refused. The tags are put together by hand from numbers of 16
 * bits, with the rest of the array left at zero. One object reads the good tags and then the bad
 * ones, so that the last good ramp shows whether a refusal changed anything.
 */
#include "icc/display/Gamma.h"

#include <cmath>
#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "icc/tag/TagData.h"

namespace {

BVVector Three(double value) {
  return BVVector::Of(value, value, value);
}

// Numbers of 16 bits, or of 32 bits each.
BVArray<u8> Data(i32 size, std::initializer_list<u16> numbers) {
  BVArray<u8> data(size);
  i32 position = 0;
  for (const u16 number : numbers) {
    WriteU16(data.GetBuffer() + position, number);
    position += 2;
  }
  return data;
}

TEST(Gamma, Formulas) {
  BVGamma gamma;
  // i % 3 spreads the check of a new ramp over all three channels.
  for (i32 i = 0; i < 256; ++i) EXPECT_EQ(gamma.GetValue(i % 3, i), i * 257);
  gamma.SetFromFormula(Three(0), Three(255), Three(2.2));
  EXPECT_EQ(gamma.GetValue(1, 128), std::floor(65535 * std::pow(128 / 255.0, 2.2) + 0.5));
  EXPECT_NEAR(gamma.GetChannelCurve(2)[128], std::pow(128 / 255.0, 2.2), 1e-5);
  EXPECT_ERROR(BVError::InvalidGammaTable, gamma.SetFromFormula(Three(9), Three(9), Three(1)));
  // White is 257 in each channel, so the contrast is at most 771 and stays below the limit of
  // 1000.
  EXPECT_ERROR(BVError::InvalidGammaTable, gamma.SetFromFormula(Three(0), Three(1), Three(-1)));
  EXPECT_ERROR(BVError::IndexError, gamma.GetValue(3, 0));
  EXPECT_ERROR(BVError::IndexError, gamma.SetValue(0, 256, 0));
}

TEST(Gamma, TagsOfProfiles) {
  BVGamma gamma, read;
  // Each channel has its own gamma, so that channels that change places would be noticed.
  gamma.SetFromFormula(Three(3), Three(250), BVVector::Of(1.8, 2.2, 2.4));
  read.SetFromVcgt(gamma.GetVcgtData());
  for (i32 i = 0; i < 768; ++i) {
    ASSERT_EQ(read.GetValue(i / 256, i % 256), gamma.GetValue(i / 256, i % 256));
  }

  BVArray<u8> bytes = Data(778, {0, 0, 3, 256, 1});
  bytes[10 + 255] = 255;
  bytes[10 + 1] = 1;
  read.SetFromVcgt(bytes);
  EXPECT_EQ(read.GetValue(0, 255), 65535);
  EXPECT_EQ(read.GetValue(0, 1), 257);

  // Gamma, minimum and maximum of each channel, as fixed-point numbers.
  read.SetFromVcgt(Data(40, {0, 1, 1, 0, 0, 0, 1, 0, 2, 0, 0, 0, 1, 0, 1, 0, 0, 0, 0, 32768}));
  // 51 / 255 is 0.2. Red has gamma 1 and keeps it, green has gamma 2 and gets 0.04, and the
  // maximum of blue is 32768 / 65536 = 0.5.
  EXPECT_EQ(read.GetValue(0, 51), 51 * 257);
  EXPECT_EQ(read.GetValue(1, 51), std::floor(65535 * 0.04 + 0.5));
  EXPECT_EQ(read.GetValue(2, 255), 32768);

  // Each breaks one rule: too short for any type, four channels, 1024 values, three bytes for a
  // value, one byte missing from each kind of table, an unknown type, a formula cut short and a
  // gamma of -1.
  const BVArray<u8> kBad[] = {Data(8, {0, 0, 3, 256}),
                              Data(1546, {0, 0, 4, 256, 2}),
                              Data(1546, {0, 0, 3, 1024, 2}),
                              Data(2500, {0, 0, 3, 256, 3}),
                              Data(1545, {0, 0, 3, 256, 2}),
                              Data(777, {0, 0, 3, 256, 1}),
                              Data(1546, {0, 2, 3, 256, 2}),
                              Data(39, {0, 1, 1, 0, 0, 0, 1, 0}),
                              Data(40, {0, 1, 0xFFFF, 0, 0, 0, 1, 0, 1, 0, 0, 0, 1, 0, 1})};
  for (const BVArray<u8>& bad : kBad) EXPECT_ERROR(BVError::FormatErr, read.SetFromVcgt(bad));
  // Still the blue of the last good formula.
  EXPECT_EQ(read.GetValue(2, 255), 32768);
  EXPECT_ERROR(BVError::ArgErr, read.SetFromVcgt({}));
}

}  // namespace
