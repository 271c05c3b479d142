// The Flate filters: zlib streams, the common compression of PDF data.
#pragma once

#include <memory>

#include "base/core/Array.h"
#include "base/io/BlockDeflate.h"
#include "base/io/BufferedDecoder.h"
#include "base/platform/BytePipe.h"

struct z_stream_s;

// Data that stop before their end are handed out as far as they go, with a line in the log; so are
// data whose checksum is wrong. Other bad data are error 42, behind all that could be read.
class FlateDecode : public BufferedDecoder {
 public:
  BV_CLASS_NAME(FlateDecode, BVFilter)

  FlateDecode() = default;
  ~FlateDecode() override;

  // Reads the inner stream a byte at a time, so that it ends just behind the compressed data.
  void SetByteWiseInput(bool byteWise) { byteWise_ = byteWise; }

 protected:
  bool Refill() override;
  void Reset() override;

 private:
  bool ReadInput();

  z_stream_s* zlib_ = nullptr;
  BVArray<u8> input_, output_;
  bool byteWise_ = false;
  bool dataEnded_ = false;
  const char* damage_ = nullptr;  // of zlib, the next piece
};

// Long data are compressed on all cores.
class FlateEncode : public BVEncoder {
 public:
  BV_CLASS_NAME(FlateEncode, BVFilter)

  FlateEncode() = default;
  ~FlateEncode() override;

  // Compresses on a second thread from now on, with the same result, so that the inner stream
  // belongs to that thread until Finish. For data that cost time to make.
  void UseSecondThread();

  void SetStream(BVStream* stream, bool adopt = false) override;
  u64 Write(const void* buffer, u64 size) override;

 protected:
  void Reset() override;
  void FinishData() override;

 private:
  static constexpr u64 kWaitingSize = 4096;

  void DeflatePending();
  void HandOn(const u8* from, u64 size);
  void DeflateBytes(const u8* from, u64 size);
  void Deflate(i32 flush);

  z_stream_s* zlib_ = nullptr;
  BVArray<u8> input_, output_;
  u64 pending_ = 0;                       // bytes of the input that wait
  std::unique_ptr<BlockDeflate> blocks_;  // takes over when the data turn out to be long
  std::unique_ptr<BVBytePipe> pipe_;      // to the second thread
};
