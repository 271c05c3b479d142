// Decodes LZW data as PDF and TIFF files hold them: codes of 9 to 12 bits, the most significant bit
// first.
#pragma once

#include "base/core/Array.h"
#include "base/io/BufferedDecoder.h"

// Data that stop before their end mark are handed out as far as they go, with a line in the log.
// A first code that stands for no byte is error 64.
class LZWDecode : public BufferedDecoder {
 public:
  BV_CLASS_NAME(LZWDecode, BVFilter)

  // 1, as at first, when codes grow by a bit one code earlier than they must, else 0.
  void SetEarlyChange(i32 earlyChange) { earlyChange_ = earlyChange ? 1 : 0; }
  // Reads the inner stream a byte at a time, so that it ends just behind the compressed data.
  void SetByteWiseInput(bool byteWise) { byteWise_ = byteWise; }

 protected:
  bool Refill() override;
  void Reset() override;

 private:
  // The string of a code is that of its prefix and one byte more.
  struct Entry {
    u16 prefix;
    u16 length;
    u8 first, last;
  };

  i32 ReadCode();
  i32 PutString(Entry* table, i32 code, u8* to);

  i32 earlyChange_ = 1;
  bool byteWise_ = false;
  bool dataEnded_ = false;
  i32 previous_ = -1;  // right after a clear code
  i32 nextCode_ = 258;
  i32 width_ = 9;
  u32 bits_ = 0;
  i32 bitCount_ = 0;
  u64 inputNext_ = 0, inputSize_ = 0;
  BVArray<Entry> table_;
  BVArray<u8> input_, output_;
};
