/*
 * Packs matrices of two inks and checks that the same bytes, columns and type come back, whether
 * or not the tints lie on a line.
 */
#include "spot/InkTints.h"

#include <cmath>
#include <cstring>
#include <gtest/gtest.h>

namespace {

TEST(InkTints, ComeBackToTheLastBit) {
  using Look = double (*)(double part);
  const Look looks[] = {
      [](double part) { return 100 * (0.1 + part * 0.3); },  // as documents have them
      [](double part) { return 100 * (1 - part * 0.7); },
      [](double part) { return 0.3 * part * 100 + 1e-13 * std::sin(1000 * part); },
      [](double part) { return 90 * std::pow(part, 1.7); },
      [](double part) { return part < 0.5 ? -0.0 : 40; },
      [](double part) { return part == 0.5 ? NAN : 7.0; },
      [](double) { return 0.0; },
  };
  for (const i32 steps : {0, 1, 2, 3, 101}) {
    for (const Look first : looks) {
      // Each pair makes two rows, so a row on a line also meets one that is not, which keeps both
      // whole.
      for (const Look second : looks) {
        BVMatrix tints(2, steps, 5);
        for (i32 i = 0; i < steps; ++i) {
          tints.SetColumn(i, BVVector::Of(first(i / 100.0), second(i / 100.0)));
        }
        const BVMatrix again = BVInkTints(tints).GetTints();
        ASSERT_EQ(again.GetCols(), steps);
        EXPECT_EQ(again.GetType(), tints.GetType());
        const size_t size = sizeof(double) * 2 * static_cast<size_t>(steps);
        // Bytes are compared because -0.0 equals 0.0 and NaN does not equal itself; without
        // columns there is nothing to compare.
        EXPECT_TRUE(!size || std::memcmp(again.GetData(), tints.GetData(), size) == 0) << steps;
      }
    }
  }
}

}  // namespace
