/*
 * Solves equations with a made matrix through its factor and multiplies the answers back with the
 * matrix kept aside, so that a wrong factor or step shows as a remainder.
 */
#include "math/linear/Cholesky.h"

#include <gtest/gtest.h>

namespace {

// More rows than are worked on together, and no whole number of blocks.
constexpr i64 kCount = 150, kSolved = 70;

double Noise(i64 i) {
  return static_cast<double>(i * 7919 % 1009) / 1009 - 0.5;
}

TEST(Cholesky, SolvesWhatItTookApart) {
  std::vector<double> matrix(kCount * kCount);
  for (i64 i = 0; i < kCount; ++i) {
    for (i64 j = 0; j < kCount; ++j) {
      // The matrix is symmetric, as i + j and i * j are. Beside 150 on the diagonal stand 149
      // numbers of at most 1 in size, which makes it positive.
      matrix[i * kCount + j] = i == j ? kCount : Noise(i + j) + Noise(i * j);
    }
  }
  std::vector<double> factor = matrix, rows(kSolved * kCount);
  ASSERT_TRUE(Factorize(factor, kCount));
  for (i64 i = 0; i < kSolved * kCount; ++i) rows[i] = Noise(i);
  const std::vector<double> wanted = rows;
  SolveRows(factor, kCount, rows.data(), kSolved);
  for (i64 row = 0; row < kSolved; ++row) {
    double* const x = rows.data() + row * kCount;
    SolveBackward(factor, kCount, x);
    for (i64 i = 0; i < kCount; ++i) {
      double sum = 0;
      for (i64 j = 0; j < kCount; ++j) sum += matrix[i * kCount + j] * x[j];
      ASSERT_NEAR(sum, wanted[row * kCount + i], 1e-12) << row << " " << i;
    }
  }
  // A negative first element on the diagonal has no real root.
  matrix[0] = -1;
  EXPECT_FALSE(Factorize(matrix, kCount));
}

}  // namespace
