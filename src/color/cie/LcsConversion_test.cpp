/*
 * Tests the conversions to Lcs and back, and the hue bend by itself. Fixed values pin down the
 * full conversion, random colours go there and back through both the plain and the full one, and
 * the bend is checked inside, on and outside its wedge.
 */
#include "color/cie/LcsConversion.h"

#include <cmath>
#include <gtest/gtest.h>
#include <random>

#include "color/cie/CIEFormulas.h"
#include "color/space/Colors.h"

namespace {

// The space has no published reference: these are the corners of sRGB as stored data count on them.
TEST(LcsConversion, CornersOfSRGB) {
  struct {
    BVVector xyz, lcs;
  } const cases[] = {
      {{3, kColorXYZ, 43.61, 22.25, 1.39}, {3, kColorLcs, 52.835, 82.287, 38.965}},
      {{3, kColorXYZ, 38.51, 71.69, 9.71}, {3, kColorLcs, 85.722, -65.679, 63.360}},
      {{3, kColorXYZ, 14.31, 6.06, 71.41}, {3, kColorLcs, 33.091, -21.963, -89.525}},
  };
  for (const auto& c : cases) {
    EXPECT_LT(MaxDistance(XYZ2Lcs(c.xyz, BVColors::GetD50White()), c.lcs), 1e-3) << c.lcs[0];
  }
}

TEST(LcsConversion, ColoursFindBack) {
  std::mt19937 random(2);
  // Reaches below 0 and above the white, so that negative responses are tried too.
  std::uniform_real_distribution<double> any(-5, 110);
  for (const BVVector& white : {BVColors::GetD50White(), BVColors::GetD65White() * 0.9}) {
    const BVVector lcs = XYZ2Lcs(white, white);
    EXPECT_NEAR(lcs[0], 100, 1e-9);
    EXPECT_LT(std::abs(lcs[1]) + std::abs(lcs[2]), 0.02);
    for (i32 i = 0; i < 10000; ++i) {
      const BVVector xyz(3, kColorXYZ, any(random), any(random), any(random));
      const BVVector plain = XYZ2LcsBase(xyz, white), full = XYZ2Lcs(xyz, white);
      // Exactly equal, because the full conversion runs the plain one first and then touches only
      // c and s.
      ASSERT_EQ(plain[0], full[0]);
      ASSERT_LT(MaxDistance(LcsBase2XYZ(plain, white), xyz), 1e-9) << xyz.ToText().CStr();
      // Less strict than for the plain model: undoing the compression takes a fourth power, which
      // magnifies rounding errors.
      ASSERT_LT(MaxDistance(Lcs2XYZ(full, white), xyz), 1e-7) << xyz.ToText().CStr();
    }
  }
}

TEST(HueBend, PushesInsideTheWedgeOnly) {
  const BVHueBend bend = {100, 0, 10 * kDegree};
  struct {
    // At half the reference chroma the push is 0.1745 * 0.5, and times 50 that moves b by 4.3633.
    // The colour (50, 50) lies on the edge of the wedge and stays.
    double a, b, bentB;
  } const cases[] = {{50, 0, 4.3633}, {0, 0, 0}, {100, 0, 0}, {50, 50, 50}, {50, 60, 60}};
  for (const auto& c : cases) {
    double a = c.a, b = c.b;
    bend.Bend(a, b);
    EXPECT_NEAR(a, c.a, 1e-12);
    EXPECT_NEAR(b, c.bentB, 1e-4);
  }
  // Also far beyond the reference, where a plain inverse would divide by 0.
  for (double a = 5; a < 2000; a *= 1.3) {
    // Without its limit the push would reach -1 at an a of about 673, and the divisor for negative
    // parts would be 0.
    for (double part = -0.95; part < 1; part += 0.1) {
      double x = a, y = part * a;
      bend.Bend(x, y);
      bend.Unbend(x, y);
      EXPECT_NEAR(x, a, 1e-9);
      EXPECT_NEAR(y, part * a, 1e-9 * a) << a;
    }
  }
}

}  // namespace
