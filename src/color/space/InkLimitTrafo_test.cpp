/*
 * Checks how ink amounts are cut to a total and to limits of single channels. The clamping
 * functions are tried first, on percentages and on raw pixel samples, and then the two transforms
 * that limit whole colours. Fixed cases pin exact numbers, while loops over grids and corners of
 * the ink cube look for broken rules. Some tests keep one transform for many colours and change
 * its settings in between, so that anything left over from earlier colours would show.
 */
#include "color/space/InkLimitTrafo.h"

#include "base/core/Error_test.h"
#include "color/space/Colors.h"

namespace {

BVVector CMYK(double c, double m, double y, double k) {
  return BVVector(4, kColorCMYK, c, m, y, k);
}

// Black is kept and the other inks share what is left: 300 - 90 = 210 for the 220 of the first
// case. In the second, black alone has 95 against a total of 90, so the others drop to 0 and the
// sum stays above the total. In the last two, 100 each become 80 each by plain scaling, but 84, 78
// and 78 with balance; both add up to 240.
TEST(InkLimitTrafo, ClampsTheSum) {
  const BVVector full = BVVector::Of(100, 100, 100, 100);
  const struct {
    BVVector color;
    double total;
    bool balance;
    BVVector expected;
  } cases[] = {
      {CMYK(80, 70, 70, 90), 300, true, CMYK(76.669, 66.666, 66.666, 90)},
      {CMYK(50, 40, 30, 95), 90, true, CMYK(0, 0, 0, 95)},
      {CMYK(50, 40, 30, 95), 215, true, CMYK(50, 40, 30, 95)},
      {BVVector(3, kColorCMY, 100, 100, 100), 240, false, BVVector(3, kColorCMY, 80, 80, 80)},
      {BVVector(3, kColorCMY, 100, 100, 100), 240, true, BVVector(3, kColorCMY, 84, 78, 78)},
  };
  for (const auto& c : cases) {
    const BVVector result = ClampInkTotal(c.color, c.total, c.balance, full);
    EXPECT_LT(MaxDistance(result, c.expected), 1e-3) << result.ToText().CStr();
    EXPECT_EQ(result.GetType(), c.color.GetType());
  }
}

TEST(InkLimitTrafo, Pixels) {
  u8 cmyk[] = {200, 200, 200, 100};
  // The total is in sample units, 255 being full ink. Black takes 100 of the 500, so the other
  // inks are scaled by 400 / 600, and 200 becomes 133.
  ClampInkTotal8(cmyk, 4, 500);
  EXPECT_EQ(cmyk[0], 133);
  EXPECT_EQ(cmyk[3], 100);
  u16 deep[] = {65535, 65535, 65535, 65535};  // 300 %: the products need more than 32 bits
  // 196605 is 3 * 65535. Black uses a third of it, which leaves 131070 for three full inks, so
  // each ends at two thirds: 43690.
  ClampInkTotal16(deep, 4, 196605);
  EXPECT_EQ(deep[2], 43690);
  // Black that fills the limit leaves no room.
  u8 full[] = {255, 255, 255, 255, 255};
  // Black is channel 3 in a pixel of five inks too, and the ink behind it is cut like the first
  // three.
  ClampInkTotal8(full, 5, 255);
  EXPECT_EQ(full[0] + full[1] + full[2] + full[4], 0);
  EXPECT_EQ(full[3], 255);
}

// Whatever the limits: the total holds, no ink is negative, black goes last, and colours within the
// limits stay as they are.
TEST(InkLimitTrafo, KeepsItsPromisesForAllColors) {
  const struct {
    double total;
    BVVector limits;
  } cases[] = {
      {300, CMYK(100, 100, 100, 100)}, {300, CMYK(100, 100, 100, 99)},
      {300, CMYK(100, 100, 100, 95)},  {280, CMYK(100, 100, 100, 99)},
      {260, CMYK(50, 100, 100, 100)},  {320, CMYK(90, 80, 80, 95)},
  };
  for (const auto& c : cases) {
    BVInkLimitTrafo trafo(c.total, c.limits);
    trafo.Apply(c.limits);
    EXPECT_GE(trafo.GetChannelLimits().GetMin(), 0);
    EXPECT_NEAR(trafo.GetChannelLimits()[3], c.limits[3], 1e-9);
    i32 over = 0, negative = 0, changed = 0, withoutBlack = 0;
    // The digits of i in base 11 are the four inks in steps of 10. For i = 1342 = 1331 + 11,
    // magenta and black are 10, cyan and yellow 0.
    for (i32 i = 0; i < 11 * 11 * 11 * 11; ++i) {
      const BVVector color = CMYK(i % 11 * 10, i / 11 % 11 * 10, i / 121 % 11 * 10, i / 1331 * 10);
      const BVVector result = trafo.Apply(color);
      over += result.GetSum() > c.total + 1e-6;
      negative += result.GetMin() < 0;
      const bool isWithin = color.GetSum() <= c.total && (color - c.limits).GetMax() <= 0;
      changed += isWithin && MaxDistance(color, result) > 1e-9;
      // At its limit, or as much below as the limit is below 100.
      withoutBlack += result[3] < std::min(color[3], c.limits[3]) * c.limits[3] * 0.01 - 1e-6;
    }
    const BVString what = c.limits.ToText();
    EXPECT_EQ(over + negative, 0) << c.total << " " << what.CStr();
    EXPECT_EQ(changed, 0) << c.total << " " << what.CStr();
    // With a black limit of 95, a colour with 100 black must keep at least 95 * 0.95 = 90.25, and
    // one with 50 black at least 47.5.
    EXPECT_EQ(withoutBlack, 0) << c.total << " " << what.CStr();
  }
}

TEST(InkLimitTrafo, ManyInksStayWithinTheTotal) {
  for (const i32 channels : {5, 7, 8, 9}) {
    const u32 type = BVColors::GetDeviceColorType(channels);
    for (const double total : {250.0, 280.0, 300.0}) {
      BVInkLimitTrafo trafo(total);
      // Each bit of the number switches one ink fully on: 9 = 1 + 8 sets channels 0 and 3 to 100.
      for (i32 corner = 0; corner < 1 << channels; ++corner) {
        BVVector color(channels, type);
        for (i32 i = 0; i < channels; ++i) color[i] = corner >> i & 1 ? 100 : 0;
        const BVVector result = trafo.Apply(color);
        ASSERT_GE(result.GetMin(), 0) << result.ToText().CStr();
        ASSERT_LE(result.GetSum(), total + 1e-6) << result.ToText().CStr();
      }
    }
  }
}

TEST(InkLimitTrafo, SettingsStayWhenColorsWereLimited) {
  BVInkLimitTrafo trafo(200), fresh(350);
  const BVVector full = CMYK(100, 100, 100, 100);
  trafo.Apply(full);
  trafo.SetInkTotal(350);
  // What was worked out for a total of 200 must not linger: after the change the object has to
  // answer exactly like one built with 350.
  EXPECT_EQ(trafo.Apply(full), fresh.Apply(full));
  EXPECT_NEAR(trafo.Apply(full).GetSum(), 350, 1e-9);
}

TEST(InkLimitTrafo, FitsItselfToEachType) {
  BVInkLimitTrafo trafo(400);
  const BVVector dark = CMYK(90, 80, 80, 100);
  // The inks add up to 350, which a total of 400 leaves alone and the 300 set next does not.
  EXPECT_EQ(trafo.Apply(dark), dark);
  trafo.SetInkTotal(300);
  EXPECT_NEAR(trafo.Apply(dark).GetSum(), 300, 1e-9);
  // Together these limits make up the total: black keeps 100, and the other three share the
  // remaining 200.
  EXPECT_LT(MaxDistance(trafo.GetChannelLimits(), CMYK(72.222, 63.889, 63.889, 100)), 1e-3);
  const BVVector rgb = trafo.Apply(BVVector(3, kColorRGB, 0, 0, 0));
  EXPECT_EQ(rgb.GetType(), kColorRGB);
  const BVVector lab(3, kColorLab, 50, 10, 10);
  // A Lab colour passes through unchanged, although naming Lab as the type to be limited is an
  // error.
  EXPECT_EQ(trafo.Apply(lab), lab);
  EXPECT_ERROR(BVError::WrongDataType, trafo.SetColorType(kColorLab));
  // Zero and negative totals give 200, and 50 is raised to 100.
  const struct { double set, total; } totals[] = {{0, 200}, {-5, 200}, {50, 100}, {320, 320}};
  for (const auto& t : totals) {
    trafo.SetInkTotal(t.set);
    EXPECT_EQ(trafo.GetInkTotal(), t.total);
  }
}

TEST(InkLimitTrafo, BlackLimitSparesDarkColorsWithGray) {
  BVInkLimitTrafo trafo(400, CMYK(100, 100, 100, 80));
  // How far black is cut depends on the other inks. With 10 of each, 95 stays although the limit
  // is 80; with about 60 it falls to 90, and only beside full inks does it reach 80.
  EXPECT_EQ(trafo.Apply(CMYK(10, 10, 10, 95))[3], 95);
  EXPECT_EQ(trafo.Apply(CMYK(60, 70, 60, 95))[3], 90);
  EXPECT_EQ(trafo.Apply(CMYK(100, 100, 100, 95))[3], 80);
}

TEST(ScaledInkLimitTrafo, RunsBetweenLimitedCorners) {
  BVScaledInkLimitTrafo trafo(280);
  const BVVector full = trafo.Apply(CMYK(100, 100, 100, 100));
  EXPECT_LT(full.GetSum(), 280.001);
  // No jumps, and never more ink for less.
  double before = 0;
  // All four inks rise together, so the input grows by 20 per step. The output may not shrink, and
  // may grow by less than 25.
  for (double x = 0; x <= 100; x += 5) {
    const double sum = trafo.Apply(CMYK(x, x, x, x)).GetSum();
    EXPECT_GT(sum, before - 1e-9);
    EXPECT_LT(sum - before, 25);
    before = sum;
  }
  EXPECT_EQ(trafo.Apply(CMYK(100, 0, 0, 0)), CMYK(100, 0, 0, 0));
}

}  // namespace
