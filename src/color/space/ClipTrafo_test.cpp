/*
 * Checks when a colour gives way to black, first by calling ClipToBlack with explicit references,
 * then through a chain whose first member stores the reference that its last one reads. A short
 * test covers range clipping.
 */
#include "color/space/ClipTrafo.h"

#include <gtest/gtest.h>

#include "color/space/Colors.h"
#include "math/trafo/TrafoList.h"

namespace {

BVVector Lab(double l, double a, double b) {
  return BVVector(3, kColorLab, l, a, b);
}

TEST(ClipBlack, OnlyBelowTheBlackPoint) {
  const BVVector color(4, kColorCMYK, 70, 60, 50, 90), black(4, kColorCMYK, 60, 50, 50, 100);
  const BVClipBlackTrafo trafo(Lab(2, 0, 0), black);
  // With the black point at lightness 2, Lab(1.9, 1, 0) scores 1 - 0.1 = 0.9, below the limit of
  // 1, while chroma 1.2 scores 1.1 and stays. An empty reference changes nothing.
  const struct {
    BVVector reference;
    bool isBlack;
  } cases[] = {{Lab(1.5, 0.2, 0.1), true}, {Lab(2.5, 0, 0), false}, {Lab(1.9, 1, 0), true},
               {Lab(1.9, 1.2, 0), false},  {BVVector(), false},     {Lab(-5, 0, 7), true}};
  for (const auto& c : cases) {
    EXPECT_EQ(trafo.ClipToBlack(c.reference, color), c.isBlack ? black : color);
  }
  EXPECT_EQ(BVClipBlackTrafo(Lab(2, 0, 0), BVVector()).ClipToBlack(Lab(1, 0, 0), color),
            BVColors::GetBlack(kColorCMYK, BVColors::kFourInks));
}

// The colour at the head of a chain decides at its end, also when threads share the work.
TEST(ClipBlack, InAChain) {
  const BVVector black(3, kColorLab, 3, 0, 0);
  const BVPtr<BVTrafo> clip = BVNew<BVClipBlackTrafo>(Lab(10, 0, 0), black);
  BVTrafoList chain;
  chain.Append(BVNew<BVSetRefVectorTrafo>(clip));
  chain.Append(clip);
  BVMatrix colors(3, 5000, kColorLab);
  // Lightness runs through 0 to 20; 0 to 10, the black point included, must become 3.
  for (i32 i = 0; i < 5000; ++i) colors.SetColumn(i, Lab(i % 21, 0, 0));
  const BVMatrix result = chain.ApplyMatrix(colors, nullptr);
  for (i32 i = 0; i < 5000; ++i) {
    ASSERT_EQ(result.Get(0, i), i % 21 <= 10 ? 3 : i % 21) << i;
  }
}

TEST(ClipColor, KeepsTheRange) {
  BVClipColorTrafo trafo;
  EXPECT_EQ(trafo.Apply(BVVector(4, kColorCMYK, -1, 101, 50, 0)),
            BVVector(4, kColorCMYK, 0.0, 100, 50, 0));
}

}  // namespace
