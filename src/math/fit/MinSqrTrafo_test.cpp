/*
 * Checks the order and number of polynomial terms, then fits with and without weights, and finally
 * the errors of a fit that cannot be made. The targets are computed from known formulas within
 * reach of the chosen degree, so the expected results can be worked out by hand.
 */
#include "math/fit/MinSqrTrafo.h"

#include <random>

#include "base/core/Error_test.h"

namespace {

BVPtr<BVSrc2ParamTrafo> NewPolynom(i32 degree) {
  return BVNew<BVPolynomSrc2ParamTrafo>(degree);
}

BVMatrix MakePoints(i32 rows, i32 count, u32 seed = 1) {
  std::mt19937 random(seed);
  std::uniform_real_distribution<double> value(0, 1);
  BVMatrix points(rows, count);
  for (i32 row = 0; row < rows; ++row) {
    for (i32 i = 0; i < count; ++i) points.At(row, i) = value(random);
  }
  return points;
}

TEST(PolynomTerms, InTheirOrder) {
  // By degree: 1 term, then 3, 6 and 10, each group sorted by its first channel.
  const double expected[] = {1, 2,  3,  5,  4,  6,  10, 9,  15, 25,
                             8, 12, 20, 18, 30, 50, 27, 45, 75, 125};
  EXPECT_EQ(NewPolynom(3)->Apply(BVVector::Of(2, 3, 5)), BVVector(20, 0, expected));
  EXPECT_EQ(NewPolynom(0)->Apply(BVVector::Of(2, 3, 5)), BVVector::Of(1));
  // More channels than the fixed array in Apply holds, so the lengths come from the vector. The
  // count is 54 over 4.
  EXPECT_EQ(NewPolynom(4)->Apply(BVVector(50)).GetDim(), 316251);
  EXPECT_ERROR(BVError::ArgErr, NewPolynom(30)->Apply(BVVector(36)));
}

TEST(MinSqrTrafo, FindsTheFormulaBehindPoints) {
  const BVMatrix src = MakePoints(3, 60);
  BVMatrix dst(2, 60, 7);
  for (i32 i = 0; i < 60; ++i) {
    const double x = src.Get(0, i), y = src.Get(1, i), z = src.Get(2, i);
    // Has degree 2, so the ten terms can express it exactly and only rounding remains.
    dst.At(0, i) = 3 + x * y - 2 * z * z;
    dst.At(1, i) = y;
  }
  BVMinSqrTrafo trafo;
  trafo.SetParamTrafo(NewPolynom(2));
  trafo.Calc(src, dst);
  const BVVector result = trafo.Apply(BVVector::Of(0.2, 0.5, 0.9));
  EXPECT_LT(MaxDistance(result, BVVector(2, 7, 3 + 0.1 - 1.62, 0.5)), 1e-9);
  EXPECT_EQ(result.GetType(), 7u);
  EXPECT_EQ(trafo.GetDstDim(3), 2);
  // The same through normalised sources.
  trafo.SetRangeFromPoints(src);
  // A new range changes the terms, so the fit must be repeated. Shifting and scaling leave the
  // formula at degree 2, hence the same result.
  trafo.Calc(src, dst);
  EXPECT_LT(MaxDistance(trafo.Apply(BVVector::Of(0.2, 0.5, 0.9)), result), 1e-9);
}

TEST(MinSqrTrafo, WeightsAndOutliers) {
  BVMatrix src = MakePoints(1, 10), dst(1, 10), weights(1, 10);
  for (i32 i = 0; i < 10; ++i) {
    dst.At(0, i) = i;
    // A constant fitted with these weights is the weighted mean: only the targets 0 and 1 count,
    // which gives 0.5 instead of 4.5.
    weights.At(0, i) = i < 2 ? 3 : 0;
  }
  BVMinSqrTrafo mean;
  mean.SetParamTrafo(NewPolynom(0));
  mean.Calc(src, dst, weights);
  EXPECT_NEAR(mean.Apply(BVVector(1)).Get(0), 0.5, 1e-12);

  // Point 4 is lifted by 20 off the line. It keeps a weight of 0.001 in the second fit, hence the
  // wide tolerance.
  for (i32 i = 0; i < 10; ++i) dst.At(0, i) = 2 * src.Get(0, i) + (i == 4 ? 20 : 0);
  for (const double quantile : {0.0, 0.9}) {
    BVMinSqrTrafo line;
    line.SetParamTrafo(NewPolynom(1));
    line.CalcRobust(src, dst, quantile);
    EXPECT_NEAR(line.Apply(BVVector::Of(0.5)).Get(0), 1, 0.01) << quantile;
  }
}

TEST(MinSqrTrafo, WhatCannotBeFitted) {
  BVMinSqrTrafo trafo;
  const BVMatrix src = MakePoints(3, 9), dst = MakePoints(1, 9);
  EXPECT_ERROR(BVError::UndefProc, trafo.Apply(BVVector(3)));
  EXPECT_ERROR(BVError::PtrInvalid, trafo.Calc(src, dst));
  trafo.SetParamTrafo(NewPolynom(2));
  EXPECT_ERROR(BVError::ArgErr, trafo.Calc(src, dst));  // ten terms
  EXPECT_ERROR(BVError::ArgErr, trafo.Calc(src, MakePoints(1, 8)));
  trafo.SetRange(BVVector(), BVVector(3));
  // Nine points are still too few, but the division comes first: SetSource already computes terms
  // before the points are counted.
  EXPECT_ERROR(BVError::DivZero, trafo.Calc(src, dst));
}

}  // namespace
