// Packs bytes as TIFF files hold them: codes of 9 to 12 bits, the most significant bit first. The
// codes are those that libtiff finds, but runs of zeros, which differences of pictures are full of,
// take hardly any time.
#pragma once

#include "base/core/Types.h"

// The most that so many bytes may become.
constexpr u64 GetLongestLZW(u64 size) {
  return size + size / 2 + 8;
}
// Answers how many bytes were written.
u64 PackLZW(const u8* data, u64 size, u8* packed);
