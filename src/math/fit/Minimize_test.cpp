/*
 * Checks the minimizers for the place and the error they return and for the number of evaluations
 * they spend. Function wraps a lambda that returns residuals as the BVErrorFunc that a search
 * calls, and counts the calls. The lambdas get the parameters by reference, so some of them clip
 * what they are given, and the searches have to go on with the changed values.
 */
#include "math/fit/Minimize.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "base/core/Error_test.h"

namespace {

// The squared length of what a function answers.
class Function : public BVErrorFunc {
 public:
  explicit Function(std::function<BVVector(BVVector&)> calc) : calc_(std::move(calc)) {}
  double CalcError(BVVector& residuals, BVVector& x) override {
    ++calls;
    // Runs before the length is taken, and may change x for the caller too.
    residuals = calc_(x);
    return residuals.SquaredLength();
  }
  i32 calls = 0;

 private:
  std::function<BVVector(BVVector&)> calc_;
};

TEST(Minimize, KnownTestFunctions) {
  const struct {
    const char* name;
    BVVector start, solution;
    std::function<BVVector(BVVector&)> calc;
  } kCases[] = {
      {"Rosenbrock", BVVector::Of(-1.2, 1), BVVector::Of(1, 1),
       [](BVVector& x) { return BVVector::Of(10 * (x[1] - x[0] * x[0]), 1 - x[0]); }},
      {"Powell", BVVector::Of(3, -1, 0, 1), BVVector(4),
       [](BVVector& x) {
         return BVVector::Of(x[0] + 10 * x[1], std::sqrt(5.0) * (x[2] - x[3]),
                             std::pow(x[1] - 2 * x[2], 2),
                             std::sqrt(10.0) * std::pow(x[0] - x[3], 2));
       }},
      {"Helical valley", BVVector(3, 0, -1), BVVector(3, 0, 1),
       [](BVVector& x) {
         // The angle in turns, moved to the range from -0.25 to 0.75. The start (-1, 0, 0) lies at
         // half a turn, which makes the first residual 10 * (0 - 5) = -50; at the solution (1, 0,
         // 0) it is 0.
         const double turn = std::atan2(x[1], x[0]) / 6.283185307179586;
         return BVVector::Of(10 * (x[2] - 10 * (turn < -0.25 ? turn + 1 : turn)),
                             10 * (std::hypot(x[0], x[1]) - 1), x[2]);
       }},
  };
  BVMinimizeHookeEx hookeEx;
  BVMinimizeHookePlus hookePlus;
  // Both objects run through all the cases, so anything a search leaves behind would show in the
  // next one.
  for (BVMinimize* minimize : std::initializer_list<BVMinimize*>{&hookeEx, &hookePlus}) {
    for (const auto& [name, start, solution, calc] : kCases) {
      Function function(calc);
      minimize->SetErrorLimit(1e-10);
      minimize->SetPrecision(1e-9);
      minimize->SetMaxIterations(20000);
      BVVector x = start;
      const double error = minimize->Minimize(function, x);
      EXPECT_LE(error, 1e-8) << name;
      // Exact equality: the error has to belong to the very place that is returned, not to one
      // tried before or after it.
      EXPECT_EQ(error, calc(x).SquaredLength()) << name;
      // Looser than the error, because two residuals of Powell are squares: an error of 1e-8 still
      // lets x[1] - 2 * x[2] be off by 0.01.
      EXPECT_LT(MaxDistance(x, solution), 0.02) << name;
    }
  }
}

// A narrow valley across both channels: neither alone leads on.
TEST(Minimize, CornersWhereChannelsDoNotHelp) {
  // From (0, 0) the residual is 8. A step of 0.1 in one channel makes it 7.9 + 10, but the same
  // step in both makes it 7.8.
  Function function([](BVVector& x) {
    return BVVector::Of(std::fabs(x[0] + x[1] - 8) + 100 * std::fabs(x[0] - x[1]));
  });
  BVVector x(2, 7);
  // This search stays at the start, whose error is 8 squared. The next one sets out from the same
  // x.
  EXPECT_EQ(BVMinimizeHookeEx().Minimize(function, x), 64);
  BVMinimizeHookePlus minimize;
  EXPECT_LE(minimize.Minimize(function, x), 0.01);
  EXPECT_LT(MaxDistance(x, BVVector::Of(4, 4)), 0.1);
  // The type given at the start has to survive the way through the matrices of corners.
  EXPECT_EQ(x.GetType(), 7u);
}

TEST(Minimize, StopsInTime) {
  Function linear([](BVVector& x) { return BVVector::Of(3 * x[0] - 7.5); });
  BVMinimizeHookeEx minimize;
  BVVector x(1);
  EXPECT_LT(minimize.Minimize(linear, x), 1e-20);  // by the probe along the first move
  EXPECT_EQ(linear.calls, 6);
  EXPECT_EQ(minimize.GetIterations(), 1u);
  // x still holds the solution near 2.5 from the first search.
  minimize.Minimize(linear, x);  // good enough from the start
  EXPECT_EQ(minimize.GetIterations(), 0u);
  x = BVVector(1);
  minimize.SetMaxIterations(0);
  // Without iterations the start comes back with its own error, 7.5 squared.
  EXPECT_EQ(minimize.Minimize(linear, x), 56.25);
  EXPECT_EQ(x[0], 0);
}

// Parameters that the error function clips stay inside, also those that come back.
TEST(Minimize, KeepsToClippedParameters) {
  Function function([](BVVector& x) {
    x.Clip(0, 1);
    return BVVector::Of(x[0] - 3, x[1] - 0.25);
  });
  BVMinimizeHookeEx minimize;
  BVVector x = BVVector::Of(0.5, 0.5);
  // The first parameter wants to be 3 but stops at 1, which leaves a residual of -2 and so an
  // error of 4.
  EXPECT_NEAR(minimize.Minimize(function, x), 4, 1e-3);
  EXPECT_EQ(x[0], 1);
  EXPECT_NEAR(x[1], 0.25, 0.02);
}

// Where residuals vanish it takes few tries; where a limit is in the way, the best place on that.
TEST(Minimize, NewtonNeedsFewTries) {
  const BVVector inside(3, 0, 0.3, 0.8, 0.5), outside(3, 0, 0.3, 1.4, 0.5);
  for (const BVVector& solution : {inside, outside}) {
    Function function([&solution](BVVector& x) {
      x.Clip(0, 1);
      const BVVector way = x - solution;
      return BVVector(3, 0, way[0] + 0.3 * way[1] * way[1], way[1] - 0.2 * way[0],
                      way[2] + 0.1 * way[0] + 0.2 * way[1]);
    });
    BVMinimizeNewton minimize;
    minimize.SetStartStep(0.1);
    minimize.SetPrecision(0.001);
    minimize.SetErrorLimit(1e-8);
    BVVector x(3, 0, 0.5, 0.5, 0.9);
    const double error = minimize.Minimize(function, x);
    // Clipping to a box changes one parameter without moving the others, so no bend is reported.
    EXPECT_FALSE(minimize.HasMetBends());
    const bool isInside = solution == inside;
    // Stands before the checks of the neighbours, which call the function themselves and would add
    // to the count.
    EXPECT_LT(function.calls, isInside ? 25 : 150);
    // No neighbour is better.
    for (i32 i = 0; i < 3; ++i) {
      for (const double step : {-0.003, 0.003}) {
        BVVector near = x, residuals;
        near[i] += step;
        // The small addend allows for rounding. A neighbour beyond the limit is clipped back
        // before it is judged.
        EXPECT_GE(function.CalcError(residuals, near) + 1e-12, error) << i << " " << isInside;
      }
    }
    EXPECT_LT(std::fabs(x[1] - std::min(solution[1], 1.0)), 1e-3);
  }
  // A limit on a sum binds parameters to each other.
  Function sum([](BVVector& x) {
    const double much = x.GetSum() - 1;
    // Spreads the excess over both: from (0.5, 0.5), a step of 0.1 in the first gives (0.55,
    // 0.45), so the second moves too.
    if (much > 0) x -= much / 2;
    return x - BVVector(2, 0, 2, 0.5);
  });
  BVMinimizeNewton minimize;
  BVVector x(2, 0, 0.5, 0.5);
  minimize.Minimize(sum, x);
  EXPECT_TRUE(minimize.HasMetBends());
}

TEST(Minimize, GridSearch) {
  const BVVector lowest(2, 0, 1, 10), highest(2, 0, 3, 30);
  Function far([](BVVector& x) { return x - BVVector::Of(2.1, 31); });
  // Three values per channel make the grid 1, 2, 3 by 10, 20, 30. The target lies beyond it, so
  // all 9 places are tried and the nearest wins.
  EXPECT_EQ(BVMinimize::GridSearch(far, lowest, highest, 3), BVVector::Of(2, 30));
  EXPECT_EQ(far.calls, 9);
  Function hit([](BVVector& x) { return x - BVVector::Of(1, 20); });
  EXPECT_EQ(BVMinimize::GridSearch(hit, lowest, highest, 3), BVVector::Of(1, 20));
  // An error of 0 ends the search: (1, 10) comes first, then (1, 20) hits.
  EXPECT_EQ(hit.calls, 2);  // the last coordinate runs fastest
  EXPECT_ERROR(3, BVMinimize::GridSearch(hit, lowest, highest, 1));
}

}  // namespace
