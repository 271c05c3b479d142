// The number types of the whole library. Files and pixels are counted in these, never in `long`.
#pragma once

#include <cstddef>
#include <cstdint>

using i8 = std::int8_t;
using u8 = std::uint8_t;
using i16 = std::int16_t;
using u16 = std::uint16_t;
using i32 = std::int32_t;
using u32 = std::uint32_t;
using i64 = std::int64_t;
using u64 = std::uint64_t;

// The compiler checks the arguments of a printf-like function; both places count from 1, and the
// object of a member function counts as 1.
#define BV_PRINTF(formatPlace, firstPlace) __attribute__((format(printf, formatPlace, firstPlace)))

// Four characters as files store them: FourCC("RGB ") is 0x52474220.
constexpr u32 FourCC(const char (&text)[5]) {
  u32 code = 0;
  for (int i = 0; i < 4; ++i) code = code << 8 | static_cast<u8>(text[i]);
  return code;
}
