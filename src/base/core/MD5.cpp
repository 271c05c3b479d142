#include "base/core/MD5.h"

#include <cstring>

namespace {

// floor (2^32 * abs (sin (i + 1)))
constexpr u32 kSines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};

constexpr int kRotations[4][4] = {
    {7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

template <int step>
inline void Step(u32& a, u32 b, u32 c, u32 d, const u32* words) {
  constexpr int round = step / 16;
  constexpr int word = (round == 0   ? step
                        : round == 1 ? 5 * step + 1
                        : round == 2 ? 3 * step + 5
                                     : 7 * step) %
                       16;
  constexpr int rotation = kRotations[round][step % 4];
  a += words[word] + kSines[step];
  if constexpr (round == 0) a += d ^ (b & (c ^ d));
  // A sum, not an "or": only its second half waits for the step before.
  if constexpr (round == 1) a += (c & ~d), a += (b & d);
  if constexpr (round == 2) a += b ^ (c ^ d);
  if constexpr (round == 3) a += c ^ (b | ~d);
  a = b + (a << rotation | a >> (32 - rotation));
}

template <int step = 0>
inline void Steps(u32& a, u32& b, u32& c, u32& d, const u32* words) {
  if constexpr (step < 64) {
    Step<step>(a, b, c, d, words);
    Step<step + 1>(d, a, b, c, words);
    Step<step + 2>(c, d, a, b, words);
    Step<step + 3>(b, c, d, a, words);
    Steps<step + 4>(a, b, c, d, words);
  }
}

void Transform(u32 state[4], const u8* bytes, size_t blocks) {
  u32 a = state[0], b = state[1], c = state[2], d = state[3];
  for (; blocks > 0; --blocks, bytes += 64) {
    u32 words[16];
    std::memcpy(words, bytes, 64);
    const u32 a0 = a, b0 = b, c0 = c, d0 = d;
    Steps(a, b, c, d, words);
    a += a0, b += b0, c += c0, d += d0;
  }
  state[0] = a, state[1] = b, state[2] = c, state[3] = d;
}

}  // namespace

void MD5Init(MD5Context& context) {
  context = {{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476}, 0, {}};
}

void MD5Update(MD5Context& context, const void* data, size_t length) {
  if (length == 0) return;
  const u8* bytes = static_cast<const u8*>(data);
  const size_t held = context.bitCount / 8 % 64;
  context.bitCount += u64{length} * 8;
  if (held > 0) {
    const size_t taken = length < 64 - held ? length : 64 - held;
    std::memcpy(context.buffer + held, bytes, taken);
    if (held + taken < 64) return;
    Transform(context.state, context.buffer, 1);
    bytes += taken;
    length -= taken;
  }
  Transform(context.state, bytes, length / 64);
  if (length % 64 > 0) std::memcpy(context.buffer, bytes + length / 64 * 64, length % 64);
}

void MD5Final(u8 digest[16], MD5Context& context) {
  static constexpr u8 kPadding[64] = {0x80};
  const u64 bitCount = context.bitCount;
  const size_t held = bitCount / 8 % 64;
  MD5Update(context, kPadding, (held < 56 ? 56 : 120) - held);
  MD5Update(context, &bitCount, 8);
  std::memcpy(digest, context.state, 16);
  explicit_bzero(&context, sizeof context);
}
