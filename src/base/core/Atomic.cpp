#include "base/core/Atomic.h"

#include <cstdlib>
#include <cstring>

u16* SwapBytes16Array(u16* values, i64 count) {
  if (!values) return values;
  for (i64 i = 0; i < count; ++i) values[i] = SwapBytes16(values[i]);
  return values;
}

u32* SwapBytes32Array(u32* values, i64 count) {
  if (!values) return values;
  for (i64 i = 0; i < count; ++i) values[i] = SwapBytes32(values[i]);
  return values;
}

void* DuplicateMemory(const void* source, std::size_t size) {
  void* block = std::malloc(size);
  if (block && source) std::memcpy(block, source, size);
  return block;
}
