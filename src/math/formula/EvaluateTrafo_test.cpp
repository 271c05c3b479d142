/*
 * Checks transforms made of formulas: results for single colours, dimensions and types, and the
 * cases where order or threads matter. CloneForThread serves as the probe for whether a formula
 * counts as repeatable, since it returns null for one that is not.
 */
#include "math/formula/EvaluateTrafo.h"

#include <thread>

#include "base/core/Error_test.h"

namespace {

TEST(EvaluateTrafo, Colours) {
  // The vectors are given as dimension, type and values; type 5 has to come through unchanged.
  const struct {
    const char* formula;
    BVVector in, out;
  } kCases[] = {
      {"", BVVector(2, 5, 0.2, 0.7), BVVector(2, 5, 0.2, 0.7)},
      {"x1=0;x2=0;", BVVector(3, 5, 50, 20, -30), BVVector(3, 5, 50)},
      {"xi = 2 * xi", BVVector(2, 5, 0.25, 0.5), BVVector(2, 5, 0.5, 1)},
      {"xi = 2 * xi; x0 = 7", BVVector(2, 5, 0.25, 0.5), BVVector(2, 5, 7, 1)},
      {"x = [2 0; 0 3] * x", BVVector(2, 5, 1, 1), BVVector(2, 5, 2, 3)},
      {"x = [0.5 0 0; 0 1 0] * x", BVVector(3, 5, 4, 3, 2), BVVector(2, 5, 2, 3)},
  };
  for (const auto& [formula, in, out] : kCases) {
    BVEvaluateTrafo trafo{BVString(formula)};
    const BVVector result = trafo.Apply(in);
    EXPECT_EQ(result, out) << formula;
    EXPECT_EQ(result.GetType(), 5u);
    EXPECT_TRUE(trafo.CloneForThread()) << formula;
  }
  // Twelve channels are more than there are names: x9 is the last that a formula reaches, and
  // channel 11 passes through.
  BVVector many(12);
  many[11] = 3;
  EXPECT_EQ(BVEvaluateTrafo("x9 = 1").Apply(many)[9], 1);
  EXPECT_EQ(BVEvaluateTrafo("x9 = 1").Apply(many)[11], 3);
  // A bad character fails in the constructor, a variable without a value not before Apply.
  EXPECT_ERROR(19, BVEvaluateTrafo("x0 = $"));
  EXPECT_ERROR(21, BVEvaluateTrafo("y + x0").Apply(BVVector(1)));
}

TEST(EvaluateTrafo, WithDimensionsAndTypes) {
  BVEvaluateTypeTrafo trafo("x0 = (x0 + x1 + x2) / 3", 3, 1, 6, 7);
  const BVVector out = trafo.Apply(BVVector(3, 6, 1, 2, 6));
  EXPECT_EQ(out, BVVector::Of(3));
  EXPECT_EQ(out.GetType(), 7u);
  EXPECT_EQ(trafo.CloneForThread()->Apply(BVVector(3, 6, 1, 2, 6)), out);
  // The channel that the formula does not write comes out as 0.
  EXPECT_EQ(BVEvaluateTypeTrafo("x2 = x0", 1, 3, 6, 7).Apply(BVVector(1, 6, 4)),
            BVVector(3, 7, 4, 0, 4));
}

// What a formula counts must not depend on threads, nor on equal neighbours.
TEST(EvaluateTrafo, FormulasThatRemember) {
  BVEvaluateTrafo trafo("n = n + 1; x0 = n");
  // Needs a value first, as the formula reads n before it writes it.
  trafo.SetVariable("n", 0);
  // Three reasons against a clone: a value kept from the run before, a random number, and a
  // channel read while xi runs.
  EXPECT_FALSE(trafo.CloneForThread());
  EXPECT_FALSE(BVEvaluateTrafo("x0 = rnd(1)").CloneForThread());
  EXPECT_FALSE(BVEvaluateTrafo("xi = xi * x0").CloneForThread());
  // All 20 columns are alike, yet the results must count from 1 to 20. Reusing the result of an
  // equal neighbour would show here.
  const BVMatrix counted = trafo.ApplyMatrix(BVMatrix(1, 20));
  for (i32 i = 0; i < 20; ++i) EXPECT_EQ(counted.Get(0, i), i + 1);
  EXPECT_EQ(trafo.GetVariable("n"), 20);
  EXPECT_TRUE(trafo.UsesName("n"));
}

// Conversions take their transforms from one cache.
TEST(EvaluateTrafo, ThreadsShareOneObject) {
  // The swap goes through y, a variable in the shared object, so colours would mix if two runs
  // overlapped.
  BVEvaluateTrafo trafo("y = x0; x0 = 2 * x1; x1 = y");
  i32 wrong[4] = {};
  std::vector<std::thread> threads;
  for (i32& count : wrong) {
    threads.emplace_back([&trafo, &count, &wrong] {
      // The position of the counter in the array gives the threads the numbers 1 to 4, which mark
      // their colours.
      const double own = static_cast<double>(&count - wrong) + 1;
      for (i32 i = 0; i < 20000; ++i) {
        // Mismatches are only counted here, in a counter per thread, and checked after all threads
        // are joined.
        count += trafo.Apply(BVVector::Of(own, 1.0 * i)) != BVVector::Of(2.0 * i, own);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  for (const i32 count : wrong) EXPECT_EQ(count, 0);
}

}  // namespace
