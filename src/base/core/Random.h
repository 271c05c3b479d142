// The one pseudo-random generator: the minimal standard of Park and Miller, revised (multiplier
// 48271, modulus 2^31 - 1). A plain value, without a lock: whoever needs a reproducible sequence
// keeps a generator of its own. Charts, tests and stored texts rely on its exact sequence.
#pragma once

#include "base/core/Types.h"

class BVRandom {
 public:
  static constexpr i32 kModulus = 2147483647;

  // Takes the state as it is.
  BVRandom& SetSeed(u32 state) {
    state_ = state;
    return *this;
  }
  void Seed(i32 value) { state_ = static_cast<u32>((value < 0 ? -i64{value} : value) % kModulus); }
  // Starts somewhere else at each call, also within one second.
  void Randomize();

  u32 GetState() const { return state_; }

  i32 Next() {
    state_ = static_cast<u32>(Successor(state_));
    return static_cast<i32>(state_);
  }
  // A whole number from lo to hi, both included.
  i32 NextInt(i32 lo, i32 hi) {
    const i64 choices = i64{hi} - lo + 1;
    return static_cast<i32>(lo + ((choices * Next()) >> 31));
  }
  // Above 0, up to and including 1.
  double NextFraction() { return static_cast<double>(Next()) / kModulus; }
  double NextDouble(double lo, double hi) { return lo + (hi - lo) * Next() / kModulus; }

  // What follows a state, without any generator.
  static i32 NextState(i32 state) { return Successor(state); }

 private:
  static i32 Successor(i64 state) {
    const i64 next = state * 48271 % kModulus;
    return static_cast<i32>(next <= 0 ? next + kModulus : next);
  }

  u32 state_ = 1;
};
