/*
 * Pins the exact results of the number rules at the places where they turn: halves, ends of
 * ranges, NaN, negative input and bit numbers past 31. The expected values are worked out by hand,
 * apart from a round trip through all 256 bytes.
 */
#include "math/linear/Numeric.h"

#include <gtest/gtest.h>
#include <vector>

namespace {

const double kNaN = std::nan("");

TEST(Numeric, RoundsAndInterpolates) {
  EXPECT_EQ(RoundHalfAway(-2.5), -3);
  EXPECT_EQ(RoundHalfAway(2.5), 3);
  EXPECT_EQ(RoundHalfAway(0.49), 0);
  EXPECT_EQ(SignedPow(-8, 1.0 / 3), -std::pow(8, 1.0 / 3));
  // Beyond the second point: 1.5 x 10 + 10.
  EXPECT_EQ(InterpolateLinear(1, 10, 3, 20, 4), 25);
  EXPECT_EQ(InterpolateLinear(1, 10, 1, 20, 5), 15);
}

TEST(Numeric, Pixels) {
  // 0.998 x 255 is 254.49 and rounds down, while 0.9981 x 255 is 254.52 and rounds up.
  EXPECT_EQ(DoubleToUInt8(0.998, 0, 1), 254);
  EXPECT_EQ(DoubleToUInt8(0.9981, 0, 1), 255);
  EXPECT_EQ(DoubleToUInt8(-0.1, 0, 1), 0);
  EXPECT_EQ(DoubleToUInt8(kNaN, 0, 1), 0);
  EXPECT_EQ(DoubleToUInt16(HUGE_VAL, 0, 1), 65535);
  EXPECT_EQ(DoubleToUInt16(0.5, 0, 1), 32768);
  for (i32 i = 0; i < 256; ++i) {
    EXPECT_EQ(DoubleToUInt8(UInt8ToDouble(static_cast<u8>(i), -5, 7), -5, 7), i);
  }
}

// Negative numbers are cut towards 0; profiles in use were written that way.
TEST(Numeric, FixedPoint) {
  EXPECT_EQ(DoubleToFixed8_8(2.2), 563);
  EXPECT_EQ(DoubleToFixed8_8(300), 32767);
  EXPECT_EQ(DoubleToFixed8_8(255), 65280);
  EXPECT_EQ(DoubleToFixed8_8(-300), -32767);
  // -76.8 + 0.5 is -76.3, cut to -76; rounding would give -77.
  EXPECT_EQ(DoubleToFixed8_8(-0.3), -76);
  EXPECT_EQ(DoubleToFixed8_8(kNaN), 0);
  EXPECT_EQ(DoubleToFixed16_16(0.9642), 63190);
  EXPECT_EQ(DoubleToFixed16_16(-1), -65535);
  EXPECT_EQ(DoubleToFixed16_16(1e9), INT32_MAX);
  EXPECT_EQ(DoubleToFixed16_16(-1e9), INT32_MIN);
  EXPECT_EQ(Fixed8_8ToDouble(563), 2.19921875);
  EXPECT_EQ(Fixed16_16ToDouble(-32768), -0.5);
}

TEST(Numeric, Bits) {
  // An empty mask counts as all set, because that test comes first.
  EXPECT_EQ(TestBitMask(5, 0), kAllBitsSet);
  EXPECT_EQ(TestBitMask(5, 6), kSomeBitsSet);
  EXPECT_EQ(TestBitMask(5, 2), kNoBitsSet);
  EXPECT_TRUE(IsBitSet(1u << 31, 31));
  // Bit numbers wrap at 32, so 33 means bit 1.
  EXPECT_TRUE(IsBitSet(2, 33));
  EXPECT_EQ(SetBit(5, 1, true), 7u);
  EXPECT_EQ(SetBit(5, 2, false), 1u);
}

TEST(Numeric, BlendsStayWithinTheirRange) {
  const std::vector<u16> a = {0, 1000, 65535}, b = {65535, 2000, 65535};
  std::vector<u16> dst(3);
  BlendUInt16(dst.data(), a.data(), b.data(), 3, 1, 4, 3);
  EXPECT_EQ(dst, (std::vector<u16>{16383, 1250, 65535}));
  // These products need more than 32 bits. The weights add up to 1.5, which takes the last value
  // past the limit.
  BlendUInt16(dst.data(), a.data(), b.data(), 3000000000, 3000000000, 4000000000, 3);
  EXPECT_EQ(dst, (std::vector<u16>{49151, 2250, 65535}));
  const u8 c[] = {10, 200}, d[] = {100, 250};
  u8 out[2];
  // 20 - 100 is cut off at 0, and 400 - 250 stays 150.
  BlendUInt8(out, c, d, 2, -1, 1, 2);
  EXPECT_EQ(out[0], 0);
  EXPECT_EQ(out[1], 150);
}

}  // namespace
