// Compresses the rest of a long zlib stream on all cores. The data are cut into blocks of one size,
// so that the result does not depend on the number of cores. One thread at a time.
#pragma once

#include <memory>

#include "base/core/Array.h"
#include "base/io/Stream.h"

class BlockDeflate {
 public:
  // The output has the beginning of the stream, up to a whole byte; the checksum is that of the
  // data so far. Errors are those of the output, or 42.
  BlockDeflate(BVStream& output, u32 checksum);
  ~BlockDeflate();

  void Write(const u8* data, u64 size);
  void Finish();  // ends the zlib stream

 private:
  struct Block;

  void DeflateWaiting(bool isLast);
  const Block* FindEvenBlock(const u8* data);

  BVStream& output_;
  u32 checksum_;
  // What the next block may refer to, and then what waits.
  BVArray<u8> input_;
  u64 historySize_ = 0, waitingSize_ = 0;
  std::unique_ptr<Block> even_;  // the last one that had nothing but `evenByte_`
  u8 evenByte_ = 0;
};
