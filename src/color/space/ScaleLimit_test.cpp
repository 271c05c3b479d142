#include "color/space/ScaleLimit.h"

#include <gtest/gtest.h>

#include "color/space/ClipTrafo.h"
#include "color/space/ColorTypes.h"

namespace {

// RGB from 100 up along a direction with its largest part 2: the first channel leaves at 77.5.
TEST(ScaleLimit, WhereTheFirstChannelEnds) {
  BVClipColorTrafo trafo;
  const BVVector base(3, kColorRGB, 100, 100, 100), direction(3, kColorRGB, 2, 1, 0.5);
  BVVector input, output;
  const double limit = FindScaleLimit(trafo, base, direction, input, output);
  EXPECT_NEAR(limit, 77, 1e-3);  // a step of 8 bits below the end
  EXPECT_EQ(input, base + limit * direction);
  EXPECT_EQ(output, trafo.Apply(input));
  EXPECT_NEAR(FindScaleLimit(trafo, base, direction, input, output, 0.1), 77.5 - 12.75, 1e-3);
}

}  // namespace
