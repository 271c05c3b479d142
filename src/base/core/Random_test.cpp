/*
 * Checks the generator against the standard library's minstd_rand, then its handling of unusual
 * seeds, the bounds of its ranges and its random starts. Fixed seeds make all but the last test
 * repeatable.
 */
#include "base/core/Random.h"

#include <gtest/gtest.h>
#include <limits>
#include <random>

namespace {

TEST(Random, FollowsTheMinimalStandard) {
  BVRandom random;
  random.Seed(1);
  std::minstd_rand judge(1);
  for (int i = 0; i < 10000; ++i) {
    // Taken before Next moves the generator on, to show that NextState foretells the same state.
    const i32 next = BVRandom::NextState(static_cast<i32>(random.GetState()));
    ASSERT_EQ(static_cast<u32>(random.Next()), judge());
    ASSERT_EQ(static_cast<u32>(next), random.GetState());
  }
  EXPECT_EQ(random.GetState(), 399268537u) << "the published 10,000th value";
}

TEST(Random, AcceptsEverySeed) {
  const i32 lowest = std::numeric_limits<i32>::min();
  // 5 gives 5 * 48271 = 241355. Seeds 0 and 2147483647 both leave state 0, whose successor 0 is
  // lifted to the modulus. The lowest seed becomes 2147483648, which leaves 1.
  struct {
    i32 seed;
    u32 state;
    i32 next;
  } const cases[] = {{5, 5, 241355},
                     {-5, 5, 241355},
                     {0, 0, 2147483647},
                     {2147483647, 0, 2147483647},
                     {lowest, 1, 48271}};
  for (const auto& c : cases) {
    BVRandom random;
    random.Seed(c.seed);
    EXPECT_EQ(random.GetState(), c.state) << c.seed;
    EXPECT_EQ(random.Next(), c.next) << c.seed;
  }
  BVRandom stuck;
  // SetSeed does not reduce the state, and the modulus is its own successor. This yields the
  // largest draw each time: 10 * 2147483647 >> 31 is 9, still inside the range.
  stuck.SetSeed(2147483647);
  EXPECT_EQ(stuck.NextInt(0, 9), 9);
  EXPECT_EQ(stuck.NextFraction(), 1.0);
}

TEST(Random, StaysInItsRange) {
  BVRandom random;
  random.Seed(7);
  int seen[7] = {};
  for (int i = 0; i < 7000; ++i) {
    const i32 value = random.NextInt(-3, 3);
    ASSERT_TRUE(value >= -3 && value <= 3);
    ++seen[value + 3];
    const double real = random.NextDouble(10, 20);
    ASSERT_TRUE(real > 10 && real <= 20);
  }
  for (int count : seen) EXPECT_NEAR(count, 1000, 150);
  const i32 lowest = std::numeric_limits<i32>::min(), highest = std::numeric_limits<i32>::max();
  bool negative = false, positive = false;
  // The full range has 2^32 choices; times a draw below 2^31 that still fits in 64 bits.
  for (int i = 0; i < 100; ++i) (random.NextInt(lowest, highest) < 0 ? negative : positive) = true;
  EXPECT_TRUE(negative && positive);
}

TEST(Random, RandomizeDiffersWithinOneSecond) {
  BVRandom a, b;
  a.Randomize();
  b.Randomize();
  EXPECT_NE(a.GetState(), b.GetState());
}

}  // namespace
