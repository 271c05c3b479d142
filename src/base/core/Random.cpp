/*
 * Picks a new starting state from the clock and a call counter, which keeps calls within one
 * second apart.
 */
#include "base/core/Random.h"

#include <atomic>
#include <ctime>

void BVRandom::Randomize() {
  static std::atomic<u32> calls{0};
  Seed(static_cast<i32>(++calls));
  const i64 mixed = (i64{Next()} + std::time(nullptr)) % kModulus;
  Seed(static_cast<i32>(mixed));
}
