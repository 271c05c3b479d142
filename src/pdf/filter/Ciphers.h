// The ciphers of encrypted PDF files on plain memory: AES (FIPS 197) with its chaining of blocks,
// and RC4. Where the processor has instructions for AES, chains use them.
#pragma once

#include "base/core/Types.h"

struct AESKey {
  alignas(16) u8 roundKeys[240];
  u32 byteCount = 0;  // of round keys: 16 more than 16 for each round
};

// Keys have 16, 24 or 32 bytes; these lengths may also be given in bits. Any other length answers 1
// and leaves the schedule alone.
i32 AESSetEncryptKey(AESKey& schedule, const u8* key, i32 length);
i32 AESSetDecryptKey(AESKey& schedule, const u8* key, i32 length);
// Answer 1 and write nothing when no key was set. Input and output may be the same block.
i32 AESEncryptBlock(const AESKey& schedule, const u8* input, u8* output);
i32 AESDecryptBlock(const AESKey& schedule, const u8* input, u8* output);

// Ciphers whole blocks in place, each mixed with the cipher block before it: `chain` holds the
// start vector at first, and the last cipher block afterwards. A key that was not set is error 3.
// `portable` leaves the processor's own instructions out.
void AESEncryptChain(const AESKey& schedule, u8 chain[16], u8* data, u64 blocks,
                     bool portable = false);
void AESDecryptChain(const AESKey& schedule, u8 chain[16], u8* data, u64 blocks,
                     bool portable = false);

struct RC4State {
  u8 bytes[256];
  u8 i, j;
};

// An empty key is error 3.
void RC4SetKey(RC4State& state, const u8* key, u64 length);
// Goes on where the last call stopped; ciphering twice gives the plain data back. Input and output
// may be the same memory.
void RC4Crypt(RC4State& state, const u8* input, u64 size, u8* output);
