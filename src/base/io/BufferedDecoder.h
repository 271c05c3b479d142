// What the decoders of stream data share: they decode a piece at a time and hand it out in whatever
// portions the reader asks for.
#pragma once

#include "base/io/Filter.h"

class BufferedDecoder : public BVFilter {
 public:
  u64 Read(void* buffer, u64 size) override;
  u64 ReadWhatIsThere(void* buffer, u64 size) override;
  void SetStream(BVStream* stream, bool adopt = false) override;
  void ReleaseStream() override;

 protected:
  // Decodes the next piece and gives it to SetOutput; false at the end of the data. It is not
  // called again after that.
  virtual bool Refill() = 0;
  // Begins anew with the next stream.
  virtual void Reset() = 0;
  // The piece stays where it is until the next Refill.
  void SetOutput(const u8* data, u64 size) {
    next_ = data;
    left_ = size;
  }

 private:
  void Clear();

  const u8* next_ = nullptr;
  u64 left_ = 0;
  bool ended_ = false;
};
