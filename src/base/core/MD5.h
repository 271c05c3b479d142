// MD5 digests (RFC 1321): the fingerprints of profiles, documents, cache entries and files. They
// name things, they protect nothing. A context belongs to one thread at a time; there is no shared
// state.
#pragma once

#include "base/core/Types.h"

struct MD5Context {
  u32 state[4];
  u64 bitCount;
  u8 buffer[64];
};

void MD5Init(MD5Context& context);
void MD5Update(MD5Context& context, const void* bytes, size_t length);

// Writes the 16 bytes of the digest and wipes the context, which needs `MD5Init` before its next
// use.
void MD5Final(u8 digest[16], MD5Context& context);
