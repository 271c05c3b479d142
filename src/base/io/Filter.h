// A stream over another one, its inner stream, that changes the bytes on their way: decoders
// deliver what they decoded, encoders write the encoded form onwards. Filters stack. Whoever writes
// into a stack ends its data with Finish on the outermost filter; nothing is written when filters
// are destroyed, so that an abandoned stack leaves its target alone.
#pragma once

#include "base/core/Templates.h"
#include "base/io/Stream.h"

class BVProgress;

// Every operation that a filter does not override is error 1.
class BVFilter : public BVStream {
 public:
  BV_CLASS_NAME(BVFilter, BVStream)

  u64 Read(void* buffer, u64 size) override;
  u64 Write(const void* buffer, u64 size) override;
  void Seek(i64 offset, u32 origin) override;
  u64 Tell() override;
  bool CanSeek() override { return false; }

  // Sets the inner stream and begins anew. With `adopt` the caller's reference passes over, else
  // the filter takes its own. Filters with a state override these two to reset it.
  virtual void SetStream(BVStream* stream, bool adopt = false);
  virtual void ReleaseStream();
  virtual BVStream* GetStream() { return stream_.GetOrNull(); }

  // Ends the data of this filter, then those of the filters beneath. A second call does nothing.
  void Finish();

 protected:
  // Encoders write what they hold and their end mark.
  virtual void FinishData() {}
  // The inner stream; none is error 20.
  BVStream* NeedStream();

 private:
  BVPtr<BVStream> stream_;
  bool finished_ = false;
};

// What encoders share: each stream gets the data that were written for it, and no others.
class BVEncoder : public BVFilter {
 public:
  void SetStream(BVStream* stream, bool adopt = false) override;
  void ReleaseStream() override;

 protected:
  virtual void Reset() = 0;  // forgets what waits, while the old stream is still there
};

// Lets everything through.
class BVNoFilter : public BVFilter {
 public:
  BV_CLASS_NAME(BVNoFilter, BVFilter)

  u64 Read(void* buffer, u64 size) override { return NeedStream()->Read(buffer, size); }
  u64 Write(const void* buffer, u64 size) override { return NeedStream()->Write(buffer, size); }
  void Seek(i64 offset, u32 origin) override { NeedStream()->Seek(offset, origin); }
  u64 Tell() override { return NeedStream()->Tell(); }
};

// Reports how much of the inner stream has been read. An error thrown by the progress object, such
// as a cancel, reaches the reader.
class BVProgressFilter : public BVNoFilter {
 public:
  BV_CLASS_NAME(BVProgressFilter, BVNoFilter)

  explicit BVProgressFilter(BVProgress* progress) : progress_(progress) {}  // lent, may be null

  void SetStream(BVStream* stream, bool adopt = false) override;
  u64 Read(void* buffer, u64 size) override;
  void Seek(i64 offset, u32 origin) override;

 private:
  BVProgress* progress_;
  u64 length_ = 0;
  u64 bytesRead_ = 0;
};

// Lets a parser take back its last byte where the inner stream only runs forward.
class BVSeekableStream : public BVFilter {
 public:
  void SetStream(BVStream* stream, bool adopt = false) override;
  u64 Read(void* buffer, u64 size) override;
  void Seek(i64 offset, u32 origin) override;  // one byte back, once between two reads
  u64 Tell() override { return position_; }

 private:
  u64 position_ = 0;
  u8 lastByte_ = 0;
  bool hasLastByte_ = false, steppedBack_ = false;
};

// Copies every byte that is read through it to a second stream.
class BVEchoStream : public BVFilter {
 public:
  u64 Read(void* buffer, u64 size) override;
  void SetEchoStream(BVStream* stream, bool adopt = false) { echo_.Set(stream, adopt); }

 private:
  BVPtr<BVStream> echo_;
};

// Begins every line that is written through it with the same text.
class BVPrefixStream : public BVFilter {
 public:
  BVPrefixStream(BVStream* inner, bool adopt, const BVString& prefix);
  u64 Write(const void* buffer, u64 size) override;

 private:
  BVString prefix_;
  bool atLineStart_ = true;
};
