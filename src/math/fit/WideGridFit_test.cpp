/*
 * Checks the fit on a table of six inputs with three points each, and the refusal of sizes that do
 * not match. The first test samples a curved function at the grid points, measures the mean error
 * between them, fits the values and measures again with the same interpolation.
 */
#include "math/fit/WideGridFit.h"

#include <cmath>

#include "base/core/Error_test.h"
#include "math/grid/TrafoLutTrafo.h"
#include "math/linear/Statistics.h"

namespace {

constexpr i32 kInputs = 6, kSize = 3;

// Light that passes one ink after the other.
class Inks : public BVTrafo {
 public:
  i32 GetSrcDim() const override { return kInputs; }
  i32 GetDstDim(i32) const override { return 1; }
  BVVector Apply(const BVVector& in) override {
    // The exponential is convex, so linear interpolation between sampled points comes out too
    // high. Without ink the result is 100, the value expected at grid point 0 below.
    return BVVector(1, 0, 100 * std::exp(-in.GetSum()));
  }
};

TEST(WideGridFit, WhatLiesBetweenFewPointsIsMet) {
  constexpr i32 kPlaces = 4000, kUsedInputs = 3;
  BVMatrix places(kInputs, kPlaces);
  for (i32 i = 0; i < kPlaces; ++i) {
    constexpr double kSteps[kUsedInputs] = {0.8191725134, 0.6710436067, 0.5497004779};
    for (i32 k = 0; k < kUsedInputs; ++k) {
      // Three different inputs are set for a place: 0, 2 and 4 when i is even, 1, 3 and 5 when it
      // is odd.
      places.At((i + 2 * k) % kInputs, i) = std::fmod(i * kSteps[k], 1);
    }
  }
  const BVPtr<Inks> inks = BVNew<Inks>();
  const BVMatrix wanted = inks->ApplyMatrix(places);
  // Programs interpolate in one of these ways.
  for (const u32 scheme :
       {BVHyperSquareWeights::kMultilinear, BVHyperSquareWeights::kSimplexLinearFourth}) {
    BVTrafoLutTrafo table(scheme);
    table.SetTrafo(inks, BVArray<i32>(kInputs, kSize), BVTrafoLutTrafo::kPrecomputed);
    // The error of plainly sampled values, which the fitted ones have to halve.
    const double before = ColumnDistances(table.ApplyMatrix(places), wanted).GetMean();
    const i32 count = static_cast<i32>(table.GetTable().GetGridPointCount());
    BVMatrix values(1, count);
    for (i32 i = 0; i < count; ++i) values.SetColumn(i, table.GetGridValue(i));
    // The list holds the single entry 0, so the grid point without ink is fixed.
    const BVMatrix fitted = FitWideGridValues(kSize, values, places, wanted, BVArray<i32>(1, 0));
    // Exact equality is meant: a fixed point gets no correction at all.
    EXPECT_EQ(fitted.Get(0, 0), 100);
    for (i32 i = 0; i < count; ++i) table.SetGridValue(i, fitted.GetColumn(i));
    EXPECT_LT(ColumnDistances(table.ApplyMatrix(places), wanted).GetMean(), 0.5 * before);
  }
}

TEST(WideGridFit, Refuses) {
  // Three points for each of four inputs make 81 columns. Size 2 would need 16, and the last two
  // cases break the columns and then the rows of wanted.
  const BVMatrix values(2, 81), places(4, 5), wanted(2, 5);
  EXPECT_NO_THROW(FitWideGridValues(3, values, places, wanted, {}));
  EXPECT_ERROR(23, FitWideGridValues(2, values, places, wanted, {}));
  EXPECT_ERROR(23, FitWideGridValues(3, values, places, BVMatrix(2, 4), {}));
  EXPECT_ERROR(23, FitWideGridValues(3, values, places, BVMatrix(3, 5), {}));
}

}  // namespace
