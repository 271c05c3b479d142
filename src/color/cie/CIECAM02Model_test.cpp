/*
 * Compares the appearance model with published examples and then sends a grid of colours forward
 * and back. The first test fixes the forward numbers, the second shows that the inverse belongs to
 * them.
 */
#include "color/cie/CIECAM02Model.h"

#include <cmath>
#include <gtest/gtest.h>

#include "color/space/Colors.h"

namespace {

// Examples of CIE 159 and of M. D. Fairchild, Color Appearance Models.
TEST(CIECAM02Model, PublishedExamples) {
  struct {
    BVVector xyz, white;
    double la, j, c, h;
  } const cases[] = {
      {{3, kColorXYZ, 19.01, 20, 21.78},
       {3, kColorXYZ, 95.05, 100, 108.88},
       318.31,
       41.73,
       0.1047,
       219.0},
      {{3, kColorXYZ, 57.06, 43.06, 31.96},
       {3, kColorXYZ, 95.05, 100, 108.88},
       31.83,
       65.96,
       48.57,
       19.6},
      {{3, kColorXYZ, 3.53, 6.56, 2.14},
       {3, kColorXYZ, 109.85, 100, 35.58},
       318.31,
       21.79,
       46.94,
       177.1},
      {{3, kColorXYZ, 19.01, 20, 21.78},
       {3, kColorXYZ, 109.85, 100, 35.58},
       31.83,
       42.53,
       51.92,
       248.9},
  };
  for (const auto& c : cases) {
    const BVCIECAM02Model model(c.white, c.la, 20, 1, 0.69, 1);
    const BVVector jch = model.Forward(c.xyz);
    // Just over half a unit of the last printed digit, as the examples are rounded; the hue has
    // one decimal and so a wider limit.
    EXPECT_NEAR(jch[0], c.j, 0.006);
    EXPECT_NEAR(jch[1], c.c, 0.006);
    EXPECT_NEAR(jch[2], c.h, 0.06);
  }
}

TEST(CIECAM02Model, ColoursFindBack) {
  const BVVector white = BVColors::GetD50White();
  // The white is divided by its own achromatic response, so its lightness is 100 under any
  // conditions.
  EXPECT_NEAR(XYZ2JCh(white, white, BVVector())[0], 100, 1e-9);
  for (double x = 1; x < 100; x += 12) {
    for (double y = 1; y < 100; y += 12) {
      for (double z = 1; z < 90; z += 12) {
        // The test for chroma below is negated so that NaN is skipped as well.
        const BVVector xyz(3, kColorXYZ, x, y, z), jch = XYZ2JCh(xyz, white, BVVector());
        // Far from real colours the model's chroma turns negative and the way back is lost.
        if (!(jch[1] >= 0) || std::abs(x - y) > 25 || std::abs(y - z) > 40) continue;
        EXPECT_LT(MaxDistance(JCh2XYZ(jch, white, BVVector()), xyz), 1e-8)
            << x << " " << y << " " << z;
      }
    }
  }
}

}  // namespace
