/*
 * Checks the ways to weigh points, first against weights worked out by hand, then for the
 * iterative search on random clouds, where a geometric bound tells how close any valid weights
 * could come. The last test combines point weights with a base transform. The tables use points on
 * a line in two channels, so the second channel is the same everywhere and must not disturb the
 * result.
 */
#include "math/fit/PointInterpolation.h"

#include <cmath>
#include <random>

#include "base/core/Error_test.h"
#include "math/fit/CombinedInterpolation.h"

namespace {

BVMatrix Points(std::initializer_list<double> line) {  // along the first of two channels
  BVMatrix points(2, static_cast<i32>(line.size()));
  i32 i = 0;
  for (const double x : line) points.At(0, i++) = x;
  return points;
}

TEST(PointInterpolation, Weights) {
  const BVShepardInterpolation inverse, near(-1, BVShepardInterpolation::kExponential),
      gaussian(-1, BVShepardInterpolation::kGaussian);
  const BVSmoothInterpolation smooth(1);
  const BVLinearPointExtrapolation outside;
  const BVLinearPointInterpolation inside;
  const BVGeneralInterpolation general(0.001, 100);
  // For distances 1 and 2 the exponential weights are exp(-1) and exp(-2), a ratio of e to 1. With
  // squared distances they are exp(-1) and exp(-4), a ratio of exp(3) to 1.
  const double e = std::exp(1.0), cube = std::exp(3.0);
  const struct {
    const char* name;
    const BVPointInterpolation& interpolation;
    BVMatrix points;
    double x;
    BVVector expected;
  } kCases[] = {
      {"by distance", inverse, Points({-1, 2}), 0, BVVector::Of(0.8, 0.2)},
      {"two points at the input", inverse, Points({0, 3, 0}), 0, BVVector::Of(0.5, 0, 0.5)},
      {"a point next to the input", inverse, Points({1e-200, 3}), 0, BVVector::Of(1, 0)},
      {"exponential", near, Points({1, 2}), 0, BVVector::Of(e / (e + 1), 1 / (e + 1))},
      {"gaussian", gaussian, Points({1, 2}), 0, BVVector::Of(cube / (cube + 1), 1 / (cube + 1))},
      {"half at the width", smooth, Points({0, 1}), 0, BVVector::Of(2.0 / 3, 1.0 / 3)},
      {"far from all", smooth, Points({0, 1}), 1e3, BVVector::Of(0, 1)},
      {"between two", inside, Points({0, 4}), 1, BVVector::Of(0.75, 0.25)},
      {"beyond two", outside, Points({0, 4}), -2, BVVector::Of(1.5, -0.5)},
      {"beyond two, clipped", inside, Points({0, 4}), -2, BVVector(2, 0, 1)},
      {"one point", general, Points({7}), 1, BVVector::Of(1)},
      {"all equal", general, Points({7, 7, 7, 7}), 1, BVVector::Of(0.25, 0.25, 0.25, 0.25)},
      {"no points", general, Points({}), 1, BVVector()},
  };
  for (const auto& [name, interpolation, points, x, expected] : kCases) {
    // Dimension 2, type 0 and a first value of x; the second channel is 0, as it is for the
    // points.
    const BVVector weights = interpolation.WeighPoints(points, BVVector(2, 0, x));
    // Stops here on a wrong count, since the difference below needs vectors of the same size.
    ASSERT_EQ(weights.GetDim(), expected.GetDim()) << name;
    EXPECT_LT((weights - expected).Length(), 1e-12) << name;
  }
  // Mode 3 does not exist, a width of 0 cannot be divided by, and three channels do not fit points
  // with two.
  EXPECT_ERROR(3, BVShepardInterpolation(2, 3).WeighPoints(Points({1}), BVVector(2)));
  EXPECT_ERROR(3, BVSmoothInterpolation(0).WeighPoints(Points({1}), BVVector(2)));
  EXPECT_ERROR(23, general.WeighPoints(Points({1, 2, 3, 4}), BVVector(3)));
}

// Clouds around the input, and beside it. No sum of points comes closer to the input than the
// nearest plane that has all points behind it.
TEST(PointInterpolation, GeneralWeightsComeAsCloseAsThePointsAllow) {
  // A fixed seed gives the same clouds in each run, so the counts at the end can be compared with
  // limits.
  std::mt19937 random(1);
  const auto next = [&random] { return random() / 4294967296.0; };
  i32 reached = 0, inside = 0;
  for (i32 run = 0; run < 300; ++run) {
    // 2 to 4 channels and 2 to 18 points, so both ways to start the search get their turn.
    const i32 dim = 2 + run % 3, count = 2 + run % 17;
    BVMatrix points(dim, count);
    for (i32 i = 0; i < dim * count; ++i) points.GetBuffer()[i] = 100 * next();
    BVVector in(dim);
    for (i32 i = 0; i < dim; ++i) in[i] = 100 * next();
    BVGeneralInterpolation interpolation(0.001, 100);
    // The points are their own values, so Apply returns the weighted sum of points and the miss
    // can be measured directly.
    interpolation.SetPoints(points, points);
    i32 base = 0;
    const BVVector weights = interpolation.CalcWeights(in, base);
    EXPECT_EQ(weights, interpolation.WeighPoints(points, in));
    EXPECT_GE(weights.GetMin(), 0);
    EXPECT_NEAR(weights.GetSum(), 1, 1e-12);
    const BVVector miss = in - interpolation.Apply(in);
    const double error = miss.Length();
    EXPECT_NEAR(interpolation.GetLastError(), error, 1e-9);
    EXPECT_LE(interpolation.GetIterationCount(), 100u);
    double bound = 0;
    if (error > 0.001) {
      bound = 1e9;
      for (i32 i = 0; i < count; ++i) {
        // How far the input is from each point along the direction of the miss. The smallest is a
        // lower bound for any weights between 0 and 1 with sum 1: with input 0, points 3 and 5 and
        // a result of 3, the values are 3 and 5, so an error of 3 is the best possible.
        bound = std::min(bound, Dot(miss, in - points.GetColumn(i)) / error);
      }
    }
    inside += error <= 0.001;
    // Counts a run as good if it met the tolerance or lies within 0.01 of the bound.
    reached += error <= 0.001 || error - bound < 0.01;
  }
  EXPECT_GT(inside, 40);
  // Up to 19 of the 300 runs may miss.
  EXPECT_GT(reached, 280);  // it may stop where steps no longer help enough
}

TEST(PointInterpolation, CombinedCorrectsTheBase) {
  class Square : public BVTrafo {
   public:
    BVVector Apply(const BVVector& in) override { return BVVector::Of(in[0] * in[0]); }
  };
  auto points = BVNew<BVLinearPointInterpolation>();
  BVMatrix src(1, 2), dst(1, 2, 5);
  src.SetValues(1, 2, 0, 2);
  // At 2 the base is right, so the corrections are 1 and 0.
  dst.SetValues(1, 2, 1, 4);  // the base misses the first by 1
  dst.SetType(5);
  points->SetPoints(src, dst);
  BVCombinedInterpolation combined(points, BVNew<Square>());
  const BVVector result = combined.Apply(BVVector::Of(1));
  // The base gives 1, and half of the correction of 1 is added, as the input lies midway.
  EXPECT_DOUBLE_EQ(result[0], 1.5);
  EXPECT_EQ(result.GetType(), 5u);
  // Without a base the points stand alone: the mean of 1 and 4.
  EXPECT_DOUBLE_EQ(BVCombinedInterpolation(points, nullptr).Apply(BVVector::Of(1))[0], 2.5);
  EXPECT_DOUBLE_EQ(BVCombinedInterpolation(nullptr, BVNew<Square>()).Apply(BVVector::Of(3))[0], 9);
  EXPECT_ERROR(2, BVCombinedInterpolation(nullptr, nullptr).Apply(BVVector(1)));
}

}  // namespace
