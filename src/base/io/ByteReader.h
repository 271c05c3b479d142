// Reads a stream byte by byte, at the speed of memory where the stream can step back: such a stream
// is read ahead. While a reader holds bytes, the stream beneath stands further on than what was
// taken; Sync, and the end of the reader, set it back to just behind the last byte taken. A stream
// that cannot seek is never read further than asked.
#pragma once

#include "base/core/Types.h"

class BVStream;

class BVByteReader {
 public:
  explicit BVByteReader(BVStream* stream = nullptr) { SetStream(stream); }
  BVByteReader(const BVByteReader&) = delete;
  BVByteReader& operator=(const BVByteReader&) = delete;
  ~BVByteReader();

  // The stream is lent, and must outlive the reader or be taken from it. With `ahead` it is read
  // ahead whatever it says of itself: right for a filter that can go back after all, or when nobody
  // else needs the bytes behind those taken.
  void SetStream(BVStream* stream, bool ahead = false);
  BVStream* GetStream() const { return stream_; }
  // Otherwise it takes, of a stream that cannot seek, all that is there already: right when nobody
  // else needs those bytes.
  void SetByteWise(bool byteWise) { byteWise_ = byteWise; }

  // The next byte, or -1 at the end of the data. Peek does not take it.
  i32 Get() { return next_ < end_ || Fill() ? *next_++ : -1; }
  i32 Peek() { return next_ < end_ || Fill() ? *next_ : -1; }
  // The bytes that are here already, for whoever looks at many of them at a time; none at the end
  // of the data. They stay until the reader needs new ones; SkipTo takes those before a place.
  const u8* GetHeld(const u8*& end) {
    if (next_ == end_) Fill();
    end = end_;
    return next_;
  }
  void SkipTo(const u8* place) { next_ += place - next_; }
  u64 Read(void* buffer, u64 size);
  // Positions are those of the bytes taken. Going to a place counted from the start or the end
  // works also when others have moved the stream. One byte back is possible on any stream, once
  // between two calls of Get.
  void Seek(i64 offset, u32 origin);
  u64 Tell();
  void Sync();
  // Forgets the bytes that it holds, without setting the stream back.
  void Drop() { next_ = end_ = buffer_; }

 private:
  enum Mode { kUnknown, kByteWise, kAhead };

  bool Fill();
  bool StepBack();

  BVStream* stream_ = nullptr;
  Mode mode_ = kUnknown;
  bool byteWise_ = true;
  u8* next_ = buffer_;
  u8* end_ = buffer_;
  u8 buffer_[1024];
};
