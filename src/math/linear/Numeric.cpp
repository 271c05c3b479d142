/*
 * Turns doubles into fixed-point integers and mixes two pixel buffers value by value in 64-bit
 * integers.
 */
#include "math/linear/Numeric.h"

i32 DoubleToFixed8_8(double value) {
  if (value < -256) return -32767;
  if (value > 255) return 32767;
  return value == value ? static_cast<i32>(value * 256 + 0.5) : 0;
}

i32 DoubleToFixed16_16(double value) {
  if (value < -32768) return INT32_MIN;
  if (value > 32767) return INT32_MAX;
  // The cast cuts towards 0: -1 gives -65535.5 and so -65535.
  return value == value ? static_cast<i32>(value * 65536 + 0.5) : 0;
}

void BlendUInt8(u8* dst, const u8* a, const u8* b, i32 weightA, i32 weightB, i32 divisor,
                i32 count) {
  for (i32 i = 0; i < count; ++i) {
    // The division cuts towards 0; the divisor must not be 0.
    const i64 value = (i64{a[i]} * weightA + i64{b[i]} * weightB) / divisor;
    dst[i] = value <= 0 ? 0 : value >= 255 ? 255 : static_cast<u8>(value);
  }
}

void BlendUInt16(u16* dst, const u16* a, const u16* b, u32 weightA, u32 weightB, u32 divisor,
                 i32 count) {
  for (i32 i = 0; i < count; ++i) {
    const u64 value = (u64{a[i]} * weightA + u64{b[i]} * weightB) / divisor;
    // With unsigned weights only the upper end needs a limit.
    dst[i] = value >= 65535 ? 65535 : static_cast<u16>(value);
  }
}
