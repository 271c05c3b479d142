// Counters that threads share, byte order, and two small checks. The counters are plain u32 fields,
// so that they can stand in front of the data they count for.
#pragma once

#include "base/core/Error.h"

// Full-barrier steps; both answer the new value.
inline u32 AtomicIncrement(u32* counter) {
  return __atomic_add_fetch(counter, 1, __ATOMIC_SEQ_CST);
}
inline u32 AtomicDecrement(u32* counter) {
  return __atomic_sub_fetch(counter, 1, __ATOMIC_SEQ_CST);
}
inline void AtomicDecrementIfSet(u32** counter) {
  if (*counter) AtomicDecrement(*counter);
}
inline u32 AtomicRead(const u32* counter) {
  return __atomic_load_n(counter, __ATOMIC_ACQUIRE);
}

// Drops one share of what `counter` counts; true when it was the last one, and the caller frees.
// A sole holder needs no interlocked step: nobody is left who could take another share.
inline bool DropShare(u32* counter) {
  return AtomicRead(counter) == 1 || AtomicDecrement(counter) == 0;
}

template <class T>
T** StorePointer(T** slot, T* value) {
  *slot = value;
  return slot;
}

// Byte orders of files and of this machine.
inline constexpr i32 kBigEndian = 0;
inline constexpr i32 kLittleEndian = 1;
constexpr i32 GetByteOrder() {
  return __BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__ ? kLittleEndian : kBigEndian;
}

constexpr u16 SwapBytes16(u16 value) {
  return __builtin_bswap16(value);
}
constexpr u32 SwapBytes32(u32 value) {
  return __builtin_bswap32(value);
}
constexpr u64 SwapBytes64(u64 value) {
  return __builtin_bswap64(value);
}
// Numbers as most files hold them, the higher byte first.
inline u16 ReadU16(const u8* bytes) {
  return static_cast<u16>(bytes[0] << 8 | bytes[1]);
}
inline u32 ReadU32(const u8* bytes) {
  return u32{ReadU16(bytes)} << 16 | ReadU16(bytes + 2);
}
inline void WriteU16(u8* bytes, u16 value) {
  bytes[0] = static_cast<u8>(value >> 8);
  bytes[1] = static_cast<u8>(value);
}
inline void WriteU32(u8* bytes, u32 value) {
  WriteU16(bytes, static_cast<u16>(value >> 16));
  WriteU16(bytes + 2, static_cast<u16>(value));
}
// In place; null or no values change nothing. Both answer `values`.
u16* SwapBytes16Array(u16* values, i64 count);
u32* SwapBytes32Array(u32* values, i64 count);

// Raises error 51 when the value does not fit.
inline i32 CheckedIntCast(i64 value) {
  if (value != static_cast<i32>(value)) BVRaise(BVError::OutOfRange, "Atomic", __LINE__);
  return static_cast<i32>(value);
}

// A block for free(), with a copy of `source` when that is not null; null when memory is short.
void* DuplicateMemory(const void* source, std::size_t size);
