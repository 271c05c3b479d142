#include "base/platform/SecretHash.h"

#include <cstring>

#include "base/core/Error.h"
#include "base/platform/Platform.h"

// The value of a polynomial with the data as its coefficients, at a place that each process chooses
// for itself. It is several times as quick as MD5.
u64 HashSecretly(const void* data, u64 size) {
  constexpr u64 kPrime = (u64{1} << 61) - 1;
  static const u64 place = [] {
    u64 random = 0;
    if (const i32 error = platform::GetRandomBytes(&random, sizeof random)) {
      BVError::ThrowSystemError(error, "SecretHash");
    }
    return random % kPrime;
  }();
  u64 hash = size + 1;
  const auto add = [&hash](u64 coefficient) {
    const unsigned __int128 value = static_cast<unsigned __int128>(hash) * place + coefficient;
    hash = static_cast<u64>(value & kPrime) + static_cast<u64>(value >> 61);
    if (hash >= kPrime) hash -= kPrime;
  };
  constexpr u64 kStep = 7;  // bytes that are less than the prime
  const u8* bytes = static_cast<const u8*>(data);
  for (; size > kStep; bytes += kStep, size -= kStep) {
    u64 word;
    std::memcpy(&word, bytes, sizeof word);
    add(word & ((u64{1} << 8 * kStep) - 1));
  }
  u64 last = 0;
  std::memcpy(&last, bytes, size);
  add(last);
  return hash;
}
