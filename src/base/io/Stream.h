// The byte streams that every reader and writer works on: files, memory, and filters over other
// streams. Hold them in a BVPtr. A stream has one position and serves one thread at a time.
#pragma once

#include <cstdarg>

#include "base/core/Object.h"

class BVStream : public BVObject {
 public:
  BV_CLASS_NAME(BVStream, BVObject)

  // Where a position counts from: up from the start, back from the end, or either way from here.
  enum Origin : u32 { kFromStart = 0, kFromEnd = 1, kFromHere = 2 };

  BVString GetName() const override;  // what the stream is, for people
  // Answers how many bytes came; fewer than asked for means the end of the data, which is no error.
  virtual u64 Read(void* buffer, u64 size) = 0;
  // One byte, and those behind it that are there already: damage behind them does no harm yet.
  virtual u64 ReadWhatIsThere(void* buffer, u64 size) { return Read(buffer, size > 0 ? 1 : 0); }
  // Answers how many bytes were taken. WriteBytes insists on all of them.
  virtual u64 Write(const void* buffer, u64 size) = 0;
  virtual void Seek(i64 offset, u32 origin) = 0;
  virtual u64 Tell() = 0;
  virtual bool CanSeek() = 0;

  // What follows works on any stream, through Read and Write. `mustRead` makes data that end too
  // early an error 19; without it the missing bytes are 0. `order` is kBigEndian or kLittleEndian.
  // Where writing is concerned, a stream that takes nothing more is error 17.

  static u64 ReadBytes(BVStream* stream, u64 count, void* buffer, bool mustRead);
  static u8 ReadUInt8(BVStream* stream, bool mustRead);
  static u16 ReadUInt16(BVStream* stream, bool mustRead = true, i32 order = kBigEndian);
  static u32 ReadUInt32(BVStream* stream, bool mustRead = true, i32 order = kBigEndian);
  static u64 ReadUInt64(BVStream* stream, bool mustRead = true, i32 order = kBigEndian);
  static void WriteBytes(BVStream* stream, const void* buffer, u64 size);
  static void WriteUInt8(BVStream* stream, u8 value);
  static void WriteUInt16(BVStream* stream, u16 value, i32 order = kBigEndian);
  static void WriteUInt32(BVStream* stream, u32 value, i32 order = kBigEndian);
  static void WriteUInt64(BVStream* stream, u64 value, i32 order = kBigEndian);

  // A length byte, then the text, of which 255 bytes are written at most.
  static BVString ReadPascalString(BVStream* stream, bool mustRead);
  static void WritePascalString(BVStream* stream, const BVString& text);
  // A big-endian u32 count of UTF-16 units, then the units in the given order; the count includes
  // the terminating 0 when that is asked for.
  static BVString ReadUnicodeString(BVStream* stream, i32 order, bool mustRead);
  static void WriteUnicodeString(BVStream* stream, const BVString& text, bool withTerminator,
                                 i32 order);

  // Text; these answer the stream, so that calls chain.
  BVStream& PutString(const BVString& text);
  BVStream& PutText(const char* text);
  BVStream& PutInt(i32 number);
  BVStream& PutLong(i32 number) { return PutInt(number); }
  BVStream& PutULong(u32 number) { return PutUInt64(number); }
  BVStream& PutInt64(i64 number);
  BVStream& PutUInt64(u64 number);
  BVStream& PutDouble(double number);  // two decimals, seven places wide
  // At most 4093 bytes are written. These four write nothing when the stream or the text is null.
  static void Printf(BVStream* stream, const char* format, ...) BV_PRINTF(2, 3);
  static void VPrintf(BVStream* stream, const char* format, std::va_list arguments);
  static void WriteText(BVStream* stream, const char* text);
  static void WriteString(BVStream* stream, const BVString& text);

  // Copies `count` bytes (fewer there are error 43), or all that follow when count is 0 or less.
  static void Copy(BVStream* source, BVStream* destination, i64 count, u64 chunkSize);
  // Reads on until just behind the next occurrence of the text; false when the data end before.
  static bool FindText(BVStream* stream, const BVString& text);
};

// The base of small streams: what they don't override is error 1.
class BVStreamImplemented : public BVStream {
 public:
  u64 Read(void* buffer, u64 size) override;
  u64 Write(const void* buffer, u64 size) override;
  void Seek(i64 offset, u32 origin) override;
  u64 Tell() override;
  bool CanSeek() override;  // tries it
};

// Takes everything and keeps nothing.
class BVNullStream : public BVStreamImplemented {
 public:
  u64 Write(const void* buffer, u64 size) override { return size; }
  void Seek(i64 offset, u32 origin) override {}
  u64 Tell() override { return 0; }
  bool CanSeek() override { return true; }
};

// A stream over a block of memory that it owns.
class BVBuffer : public BVStream {
 public:
  BV_CLASS_NAME(BVBuffer, BVStream)

  // In a buffer of fixed size a write beyond the data is error 6. Any other mode lets it grow.
  enum Mode : u32 { kFixed = 1, kGrowable = 3 };

  BVBuffer();                            // empty and growable
  BVBuffer(const void* data, u64 size);  // of fixed size, with a copy of the data or with zeros
  BVBuffer(const BVBuffer&) = delete;
  BVBuffer& operator=(const BVBuffer&) = delete;
  ~BVBuffer() override;

  u64 Read(void* buffer, u64 size) override;         // a null buffer skips the bytes
  u64 Write(const void* buffer, u64 size) override;  // a null buffer keeps the bytes that are there
  void Seek(i64 offset, u32 origin) override;        // also beyond the end, except from the end
  u64 Tell() override { return position_; }
  bool CanSeek() override { return true; }

  void SetMode(u32 mode);  // also allocates the first bytes
  void Clear();            // no data, a little room
  void FreeData();         // no data, no room

  // The data themselves, until the next call that may allocate.
  u8* GetData() const { return data_; }
  u8* GetData(u64& size) const {
    size = size_;
    return data_;
  }
  u8* ElementAt(i64 index) const;
  // Copies of all data, wherever the position; beyond 2 GB error 51.
  BVArray<u8> GetBytes() const;
  BVString GetString() const;

  u64 GetSize() const { return size_; }
  u64 GetRemaining() const { return position_ < size_ ? size_ - position_ : 0; }
  // Cuts the data or lengthens them by zeros, up to the capacity.
  void SetSize(u64 size);
  // For a caller that writes all new bytes at once.
  void SetSizeUninitialized(u64 size);
  u64 GetCapacity() const { return capacity_; }
  void SetCapacity(u64 capacity);
  // The most that a write adds to the capacity beyond what it needs.
  u64 GetGrowStep() const { return growStep_; }
  void SetGrowStep(u64 step) { growStep_ = step; }

 private:
  u8* data_ = nullptr;
  u64 size_ = 0;
  u64 capacity_ = 0;
  u64 growStep_ = 1000000;
  u64 position_ = 0;
  u32 mode_ = kGrowable;
};
