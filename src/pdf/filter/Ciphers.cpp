#include "pdf/filter/Ciphers.h"

#include <bit>
#include <cstring>
#if defined(__x86_64__)
#include <immintrin.h>
#endif

#include "base/core/Error.h"

namespace {

// The substitution boxes, and each box joined with the mixing of a column. The tables of the other
// three rows are rotations of the first.
struct Tables {
  u8 box[256], inverseBox[256];
  u32 encrypt[256], decrypt[256];
};

constexpr u8 Double(u8 a) {
  return static_cast<u8>(a << 1 ^ (a & 0x80 ? 0x1B : 0));
}

constexpr u8 Multiply(u8 a, u8 b) {
  u8 product = 0;
  for (; b; b >>= 1, a = Double(a)) {
    if (b & 1) product ^= a;
  }
  return product;
}

constexpr u32 Column(u8 a, u8 b, u8 c, u8 d) {
  return u32{a} << 24 | u32{b} << 16 | u32{c} << 8 | d;
}

constexpr Tables MakeTables() {
  Tables tables = {};
  // Walks through the field by powers of 3, and backwards through those of its inverse.
  u8 power = 1, inverse = 1;
  do {
    power = static_cast<u8>(power ^ Double(power));
    inverse = Multiply(inverse, 0xF6);
    u8 value = 0x63;
    for (int turn = 0; turn < 5; ++turn) value ^= std::rotl(inverse, turn);
    tables.box[power] = value;
  } while (power != 1);
  tables.box[0] = 0x63;
  for (u32 i = 0; i < 256; ++i) {
    const u8 s = tables.box[i], x = static_cast<u8>(i);
    tables.inverseBox[s] = x;
    tables.encrypt[i] = Column(Double(s), s, s, Multiply(s, 3));
    tables.decrypt[s] = Column(Multiply(x, 14), Multiply(x, 9), Multiply(x, 13), Multiply(x, 11));
  }
  return tables;
}

constexpr Tables kTables = MakeTables();

u32 Load(const u8* bytes) {
  return Column(bytes[0], bytes[1], bytes[2], bytes[3]);
}

void Store(u8* bytes, u32 word) {
  for (int i = 0; i < 4; ++i) bytes[i] = static_cast<u8>(word >> (24 - 8 * i));
}

// One column of a round: a byte from each of four columns.
u32 Mix(const u32* table, u32 a, u32 b, u32 c, u32 d) {
  return table[a >> 24] ^ std::rotr(table[b >> 16 & 0xFF], 8) ^
         std::rotr(table[c >> 8 & 0xFF], 16) ^ std::rotr(table[d & 0xFF], 24);
}

u32 Substitute(const u8* box, u32 a, u32 b, u32 c, u32 d) {
  return Column(box[a >> 24], box[b >> 16 & 0xFF], box[c >> 8 & 0xFF], box[d & 0xFF]);
}

bool IsSet(const AESKey& schedule) {
  return schedule.byteCount == 176 || schedule.byteCount == 208 || schedule.byteCount == 240;
}

// Deciphering takes the same steps with the rows turned the other way: `kNext` is the column that
// gives the second byte.
template <int kNext>
i32 CryptBlock(const AESKey& schedule, const u32* table, const u8* box, const u8* input,
               u8* output) {
  if (!IsSet(schedule)) return 1;
  const u8* key = schedule.roundKeys;
  const u8* last = key + schedule.byteCount - 16;
  u32 state[4], next[4];
  for (int i = 0; i < 4; ++i) state[i] = Load(input + 4 * i) ^ Load(key + 4 * i);
  for (key += 16; key < last; key += 16) {
    for (int i = 0; i < 4; ++i) {
      next[i] = Mix(table, state[i], state[(i + kNext) & 3], state[(i + 2) & 3],
                    state[(i + 4 - kNext) & 3]) ^
                Load(key + 4 * i);
    }
    std::memcpy(state, next, sizeof state);
  }
  for (int i = 0; i < 4; ++i) {
    const u32 word = Substitute(box, state[i], state[(i + kNext) & 3], state[(i + 2) & 3],
                                state[(i + 4 - kNext) & 3]);
    Store(output + 4 * i, word ^ Load(last + 4 * i));
  }
  return 0;
}

void Xor(u8* block, const u8* other) {
  for (int i = 0; i < 16; ++i) block[i] ^= other[i];
}

#if defined(__x86_64__)
__attribute__((target("aes"))) void EncryptChainFast(const AESKey& schedule, u8* chain, u8* data,
                                                     u64 blocks) {
  const __m128i* keys = reinterpret_cast<const __m128i*>(schedule.roundKeys);
  const u32 last = schedule.byteCount / 16 - 1;
  __m128i state = _mm_loadu_si128(reinterpret_cast<const __m128i*>(chain));
  for (__m128i* at = reinterpret_cast<__m128i*>(data); blocks; --blocks, ++at) {
    state = _mm_xor_si128(_mm_xor_si128(state, _mm_loadu_si128(at)), keys[0]);
    for (u32 round = 1; round < last; ++round) state = _mm_aesenc_si128(state, keys[round]);
    state = _mm_aesenclast_si128(state, keys[last]);
    _mm_storeu_si128(at, state);
  }
  _mm_storeu_si128(reinterpret_cast<__m128i*>(chain), state);
}

// Blocks don't wait for each other here, so that several are under way at once.
template <int kTogether>
__attribute__((target("aes"))) void DecryptBlocks(const __m128i* keys, u32 last, __m128i& chain,
                                                  __m128i* at) {
  __m128i cipher[kTogether], state[kTogether];
  for (int i = 0; i < kTogether; ++i) {
    cipher[i] = _mm_loadu_si128(at + i);
    state[i] = _mm_xor_si128(cipher[i], keys[0]);
  }
  for (u32 round = 1; round < last; ++round) {
    for (int i = 0; i < kTogether; ++i) state[i] = _mm_aesdec_si128(state[i], keys[round]);
  }
  for (int i = 0; i < kTogether; ++i) {
    state[i] = _mm_aesdeclast_si128(state[i], keys[last]);
    _mm_storeu_si128(at + i, _mm_xor_si128(state[i], i ? cipher[i - 1] : chain));
  }
  chain = cipher[kTogether - 1];
}

__attribute__((target("aes"))) void DecryptChainFast(const AESKey& schedule, u8* chain, u8* data,
                                                     u64 blocks) {
  const __m128i* keys = reinterpret_cast<const __m128i*>(schedule.roundKeys);
  const u32 last = schedule.byteCount / 16 - 1;
  __m128i before = _mm_loadu_si128(reinterpret_cast<const __m128i*>(chain));
  __m128i* at = reinterpret_cast<__m128i*>(data);
  for (; blocks >= 8; blocks -= 8, at += 8) DecryptBlocks<8>(keys, last, before, at);
  for (; blocks; --blocks, ++at) DecryptBlocks<1>(keys, last, before, at);
  _mm_storeu_si128(reinterpret_cast<__m128i*>(chain), before);
}

bool HasInstructions() {
  static const bool has = __builtin_cpu_supports("aes");
  return has;
}
#else
void EncryptChainFast(const AESKey&, u8*, u8*, u64) {}
void DecryptChainFast(const AESKey&, u8*, u8*, u64) {}
bool HasInstructions() {
  return false;
}
#endif

}  // namespace

i32 AESSetEncryptKey(AESKey& schedule, const u8* key, i32 length) {
  if (length == 128 || length == 192 || length == 256) length /= 8;
  if (length != 16 && length != 24 && length != 32) return 1;
  const i32 keyWords = length / 4, words = 4 * (keyWords + 7);
  u8* bytes = schedule.roundKeys;
  std::memcpy(bytes, key, static_cast<size_t>(length));
  u8 constant = 1;
  for (i32 i = keyWords; i < words; ++i) {
    u32 word = Load(bytes + 4 * i - 4);
    if (i % keyWords == 0) {
      word = std::rotl(word, 8);
      word = Substitute(kTables.box, word, word, word, word) ^ u32 { constant } << 24;
      constant = Double(constant);
    } else if (keyWords == 8 && i % 8 == 4) {
      word = Substitute(kTables.box, word, word, word, word);
    }
    Store(bytes + 4 * i, word ^ Load(bytes + 4 * (i - keyWords)));
  }
  schedule.byteCount = static_cast<u32>(4 * words);
  return 0;
}

// The round keys in reverse order, all but the first and last of them mixed as the data will be.
i32 AESSetDecryptKey(AESKey& schedule, const u8* key, i32 length) {
  AESKey forward;
  if (AESSetEncryptKey(forward, key, length) != 0) return 1;
  const u32 last = forward.byteCount - 16;
  for (u32 at = 0; at < forward.byteCount; at += 4) {
    u32 word = Load(forward.roundKeys + last - at / 16 * 16 + at % 16);
    if (at >= 16 && at < last) {
      const u8* box = kTables.box;
      const u32 substituted = Substitute(box, word, word, word, word);
      word = Mix(kTables.decrypt, substituted, substituted, substituted, substituted);
    }
    Store(schedule.roundKeys + at, word);
  }
  schedule.byteCount = forward.byteCount;
  return 0;
}

i32 AESEncryptBlock(const AESKey& schedule, const u8* input, u8* output) {
  return CryptBlock<1>(schedule, kTables.encrypt, kTables.box, input, output);
}

i32 AESDecryptBlock(const AESKey& schedule, const u8* input, u8* output) {
  return CryptBlock<3>(schedule, kTables.decrypt, kTables.inverseBox, input, output);
}

void AESEncryptChain(const AESKey& schedule, u8 chain[16], u8* data, u64 blocks, bool portable) {
  if (!IsSet(schedule)) BVRaise(BVError::ArgErr, "PDFEncryption", __LINE__);
  if (!portable && HasInstructions()) return EncryptChainFast(schedule, chain, data, blocks);
  for (; blocks; --blocks, data += 16) {
    Xor(data, chain);
    AESEncryptBlock(schedule, data, data);
    std::memcpy(chain, data, 16);
  }
}

void AESDecryptChain(const AESKey& schedule, u8 chain[16], u8* data, u64 blocks, bool portable) {
  if (!IsSet(schedule)) BVRaise(BVError::ArgErr, "PDFEncryption", __LINE__);
  if (!portable && HasInstructions()) return DecryptChainFast(schedule, chain, data, blocks);
  u8 cipher[16];
  for (; blocks; --blocks, data += 16) {
    std::memcpy(cipher, data, 16);
    AESDecryptBlock(schedule, data, data);
    Xor(data, chain);
    std::memcpy(chain, cipher, 16);
  }
}

void RC4SetKey(RC4State& state, const u8* key, u64 length) {
  if (!key || length == 0) BVRaise(BVError::ArgErr, "PDFEncryption", __LINE__);
  for (u32 i = 0; i < 256; ++i) state.bytes[i] = static_cast<u8>(i);
  u8 j = 0;
  for (u32 i = 0; i < 256; ++i) {
    const u8 byte = state.bytes[i];
    j = static_cast<u8>(j + byte + key[i % length]);
    state.bytes[i] = state.bytes[j];
    state.bytes[j] = byte;
  }
  state.i = state.j = 0;
}

void RC4Crypt(RC4State& state, const u8* input, u64 size, u8* output) {
  u8 i = state.i, j = state.j;
  for (u64 n = 0; n < size; ++n) {
    const u8 a = state.bytes[++i];
    j = static_cast<u8>(j + a);
    const u8 b = state.bytes[j];
    state.bytes[i] = b;
    state.bytes[j] = a;
    output[n] = input[n] ^ state.bytes[static_cast<u8>(a + b)];
  }
  state.i = i;
  state.j = j;
}
