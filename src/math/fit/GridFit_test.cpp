/*
 * Checks that the fit brings a grid nearer to scattered places than sampling at the grid points
 * does, that it respects fixed points and a limited range, and that it refuses sizes that do not
 * match. Fitted values are put into a lookup table, whose interpolation between the grid points is
 * then measured against what was wanted.
 */
#include "math/fit/GridFit.h"

#include <algorithm>
#include <cmath>

#include "base/core/Error_test.h"
#include "math/grid/TrafoLutTrafo.h"
#include "math/linear/Statistics.h"

namespace {

constexpr i32 kSize = 9;

// Bends within the cells of a grid.
class Curved : public BVTrafo {
 public:
  i32 GetSrcDim() const override { return 3; }
  i32 GetDstDim(i32) const override { return 2; }
  BVVector Apply(const BVVector& in) override {
    const double z = in[2] - 0.5;
    return BVVector(2, 0, 100 * std::pow(in[0], 4) + 20 * in[1],
                    50 * std::exp(-20 * z * z) * in[1]);
  }
};

TEST(GridFit, WhatLiesBetweenThePointsIsMet) {
  constexpr i32 kPlaces = 5000;
  BVMatrix places(3, kPlaces);
  for (i32 i = 0; i < kPlaces; ++i) {
    // Multiples of these fractions modulo 1 spread evenly and are the same in each run. Halving
    // the first input leaves the grid beyond 0.5 without places.
    places.At(0, i) = std::fmod(i * 0.7548776662, 1) / 2;  // one half of the grid
    places.At(1, i) = std::fmod(i * 0.5698402910, 1);
    places.At(2, i) = std::fmod(i * 0.3819660113, 1);
  }
  const BVPtr<Curved> curved = BVNew<Curved>();
  const BVMatrix wanted = curved->ApplyMatrix(places);
  // Programs interpolate in one of these ways.
  for (const u32 scheme : {BVHyperSquareWeights::kMultilinear, BVHyperSquareWeights::kSimplex}) {
    BVTrafoLutTrafo table(scheme);
    table.SetTrafo(curved, BVArray<i32>(3, kSize), BVTrafoLutTrafo::kPrecomputed);
    // This has to be measured first, as the fitted values overwrite those of the same table below.
    const double before = ColumnDistances(table.ApplyMatrix(places), wanted).GetMean();
    // The fixed index is 2 * 81 + 40 = 202, the grid point (2, 4, 4) or (0.25, 0.5, 0.5). It lies
    // amid the places, so the fit would be free to move it if it were not fixed.
    const i32 count = kSize * kSize * kSize, fixed = 2 * kSize * kSize + 40;
    BVMatrix values(2, count);
    for (i32 i = 0; i < count; ++i) values.SetColumn(i, table.GetGridValue(i));
    const BVMatrix fitted = FitGridValues(kSize, values, places, wanted, BVArray<i32>(1, fixed));
    for (i32 i = 0; i < count; ++i) table.SetGridValue(i, fitted.GetColumn(i));
    EXPECT_LT(ColumnDistances(table.ApplyMatrix(places), wanted).GetMean(), 0.6 * before);
    EXPECT_EQ(fitted.GetColumn(fixed), values.GetColumn(fixed));
    // The last grid point is (1, 1, 1), far from the places. Only the wish for even changes
    // reaches it, so it may move a little but not much.
    EXPECT_LT(MaxDistance(fitted.GetColumn(count - 1), values.GetColumn(count - 1)), 0.2);
  }
}

// A value that comes in between two points of the grid begins below 0 at the first of them.
TEST(GridFit, EdgesAreMetWhereTheRestIsCutOff) {
  constexpr i32 kPlaces = 3000;
  BVMatrix places(3, kPlaces), wanted(1, kPlaces);
  for (i32 i = 0; i < kPlaces; ++i) {
    places.At(0, i) = std::fmod(i * 0.7548776662, 1);
    places.At(1, i) = std::fmod(i * 0.5698402910, 1);
    places.At(2, i) = std::fmod(i * 0.3819660113, 1);
    // The ramp starts between the grid points 0.5 and 0.625. To follow it from there a straight
    // line needs about -3 at 0.5, since 100 * (0.5 - 0.53) = -3.
    wanted.At(0, i) = std::max(0.0, 100 * (places.Get(0, i) - 0.53));
  }
  const auto getMiss = [&](GridRange range) {
    const BVMatrix fitted =
        FitGridValues(kSize, BVMatrix(1, kSize * kSize * kSize), places, wanted, {}, range);
    BVTrafoLutTrafo table(BVHyperSquareWeights::kMultilinear);
    // The transform only gives the table its dimensions here, since each grid value is replaced.
    // It has two outputs, so the one fitted channel is filled up with a 0.
    table.SetTrafo(BVNew<Curved>(), BVArray<i32>(3, kSize), BVTrafoLutTrafo::kPrecomputed);
    for (i32 i = 0; i < fitted.GetCols(); ++i) {
      table.SetGridValue(i, BVVector(2, 0, fitted.Get(0, i), 0.0));
    }
    double most = 0;
    for (i32 i = 0; i < kPlaces; ++i) {
      // Cutting off below 0 is what makes negative grid values harmless, so it belongs to the
      // measurement.
      const double value = std::max(0.0, table.Apply(places.GetColumn(i))[0]);
      most = std::max(most, std::fabs(value - wanted.Get(0, i)));
    }
    return most;
  };
  // With the low end at 0, places that want 0 no longer pull up values below it, and the fit takes
  // three rounds instead of one. The high end plays no part, as the ramp ends near 47.
  EXPECT_LT(getMiss({.low = 0, .high = 100}), 0.8 * getMiss({}));
}

TEST(GridFit, Refuses) {
  const BVMatrix values(2, 27), places(3, 4), wanted(2, 4);
  // Having no places at all is allowed, as long as the sizes agree.
  EXPECT_NO_THROW(FitGridValues(3, values, BVMatrix(3, 0), BVMatrix(2, 0), {}));
  // In turn: 27 values where a grid of 2 needs 8, places with two inputs, five wanted values for
  // four places, and three channels against two.
  EXPECT_ERROR(23, FitGridValues(2, values, places, wanted, {}));
  EXPECT_ERROR(23, FitGridValues(3, values, BVMatrix(2, 4), wanted, {}));
  EXPECT_ERROR(23, FitGridValues(3, values, places, BVMatrix(2, 5), {}));
  EXPECT_ERROR(23, FitGridValues(3, values, places, BVMatrix(3, 4), {}));
}

}  // namespace
