// Small rules for single numbers: rounding, the integers of pixels and profile tags, bits, blends
// of pixel buffers. Stored files and pixels hang on their exact results. Nothing here keeps a
// state.
#pragma once

#include <cmath>
#include <cstring>

#include "base/core/Types.h"

inline double RoundHalfAway(double value) {
  return value > 0 ? std::floor(value + 0.5) : value < 0 ? std::ceil(value - 0.5) : 0.0;
}

inline double SignedPow(double value, double exponent) {
  return value < 0 ? -std::pow(-value, exponent) : std::pow(value, exponent);
}

// The straight line through two points, also beyond them; the mean where they share one place.
inline double InterpolateLinear(double x0, double y0, double x1, double y1, double x) {
  if (std::fabs(x1 - x0) <= 1e-8) return (y0 + y1) * 0.5;
  return (x - x0) / (x1 - x0) * (y1 - y0) + y0;
}

// Integers whose full range stands for `lowest` to `highest`. What lies outside is cut off, and a
// NaN becomes 0.
inline u8 DoubleToUInt8(double value, double lowest, double highest) {
  const double scaled = (value - lowest) * 255 / (highest - lowest);
  if (!(scaled > 0)) return 0;
  return scaled >= 254.5 ? 255 : static_cast<u8>(scaled + 0.5);
}
inline u16 DoubleToUInt16(double value, double lowest, double highest) {
  const double scaled = (value - lowest) * 65535 / (highest - lowest);
  if (!(scaled > 0)) return 0;
  return scaled >= 65534.5 ? 65535 : static_cast<u16>(scaled + 0.5);
}
inline double UInt8ToDouble(u8 value, double lowest, double highest) {
  return (highest - lowest) * (value / 255.0) + lowest;
}
inline double UInt16ToDouble(u16 value, double lowest, double highest) {
  return (highest - lowest) * (value / 65535.0) + lowest;
}

// The fixed-point numbers of profile tags. Negative ones are cut, not rounded: profiles that are
// read and written again must keep the numbers that others expect. A NaN becomes 0.
i32 DoubleToFixed8_8(double value);
i32 DoubleToFixed16_16(double value);
inline double Fixed8_8ToDouble(i16 value) {
  return value * (1.0 / 256);
}
inline double Fixed16_16ToDouble(i32 value) {
  return value * (1.0 / 65536);
}

enum BitMaskResult : i32 { kAllBitsSet = 1, kSomeBitsSet = 2, kNoBitsSet = 3 };
inline i32 TestBitMask(u32 value, u32 mask) {
  return (value & mask) == mask ? kAllBitsSet : value & mask ? kSomeBitsSet : kNoBitsSet;
}
inline bool IsBitSet(u32 mask, i32 bit) {
  return mask >> (bit & 31) & 1;
}
inline u32 SetBit(u32 mask, i32 bit, bool on) {
  const u32 place = u32{1} << (bit & 31);
  return on ? mask | place : mask & ~place;
}

// dst = (a x weightA + b x weightB) / divisor, cut off at the ends of the range.
void BlendUInt8(u8* dst, const u8* a, const u8* b, i32 weightA, i32 weightB, i32 divisor,
                i32 count);
void BlendUInt16(u16* dst, const u16* a, const u16* b, u32 weightA, u32 weightB, u32 divisor,
                 i32 count);
inline void CopyBytes(void* dst, const void* src, i32 count) {
  if (count > 0) std::memmove(dst, src, static_cast<u32>(count));
}
inline void CopyUInt16(u16* dst, const u16* src, i32 count) {
  if (count > 0) std::memmove(dst, src, sizeof(u16) * static_cast<u32>(count));
}
