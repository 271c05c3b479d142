// Packed numbers of 1 to 32 bits in a byte stream, the most significant bit first: samples, mesh
// data, sampled functions. One object either reads or writes until it gets its next stream. Reading
// takes no byte of the stream before its bits are asked for, except that a stream which can seek is
// read ahead and set back when the reader lets go of it.
#pragma once

#include "base/core/Templates.h"
#include "base/io/ByteReader.h"
#include "base/io/Stream.h"

class BVBitStream {
 public:
  BVBitStream() = default;
  BVBitStream(const BVBitStream&) = delete;
  BVBitStream& operator=(const BVBitStream&) = delete;

  // With `adopt` the caller's reference passes over. Bits that were not flushed are dropped.
  void SetStream(BVStream* stream, bool adopt = false);

  // The next `count` bits. Where the data end before, `ok` becomes false and the bits that there
  // were are answered. More than 32 bits are error 3, as is a missing stream.
  u32 ReadBits(i32 count, bool* ok = nullptr);
  void SkipToByte() { bitCount_ = 0; }

  void WriteBits(u32 count, u32 value);
  void Flush();  // fills the last byte with zeros

 private:
  BVPtr<BVStream> stream_;
  BVByteReader reader_;
  u64 bits_ = 0;      // the low bitCount_ bits are those not yet read, or not yet written
  i32 bitCount_ = 0;  // below 8 between two calls
};
