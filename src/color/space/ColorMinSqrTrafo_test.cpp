#include "color/space/ColorMinSqrTrafo.h"

#include <cmath>
#include <gtest/gtest.h>
#include <random>

namespace {

TEST(ColorMinSqrTrafo, ChoosesTheOrderByThePoints) {
  const struct {
    i32 channels, points, maxOrder, terms;
  } cases[] = {
      {3, 15, 5, 4},    // too few for more than a line
      {3, 100, 5, 20},  // order 2 has ten terms, and the next one is tried
      {3, 1000, 5, 56}, {3, 1000, 2, 10},
      {3, 1000, 0, 4},  {36, 400, 5, 37},  // order 2 would have 703
  };
  for (const auto& c : cases) {
    std::mt19937 random(2);
    std::uniform_real_distribution<double> value(0, 1);
    BVMatrix src(c.channels, c.points), dst(1, c.points);
    for (i32 i = 0; i < c.points; ++i) {
      for (i32 row = 0; row < c.channels; ++row) src.At(row, i) = value(random);
      dst.At(0, i) = std::exp(src.Get(0, i) + src.Get(1, i));
    }
    BVColorMinSqrTrafo trafo;
    trafo.SetMaxOrder(c.maxOrder);
    trafo.Calc(src, dst);
    EXPECT_EQ(trafo.GetCoefficients().GetCols(), c.terms) << c.channels << ", " << c.points;
  }
}

// The fit finds a formula that its order reaches.
TEST(ColorMinSqrTrafo, FitsWhatIsThere) {
  std::mt19937 random(2);
  std::uniform_real_distribution<double> value(0, 1);
  BVMatrix src(2, 300), dst(1, 300);
  for (i32 i = 0; i < 300; ++i) {
    const double x = src.At(0, i) = value(random), y = src.At(1, i) = value(random);
    dst.At(0, i) = x * y * y + 1;
  }
  BVColorMinSqrTrafo trafo;
  trafo.Calc(src, dst);
  EXPECT_NEAR(trafo.Apply(BVVector::Of(0.5, 0.4)).Get(0), 1.08, 1e-9);
}

}  // namespace
