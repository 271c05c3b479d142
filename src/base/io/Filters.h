// The text and run-length encodings of streams, under the names that PDF files use. All of them
// begin without an inner stream.
#pragma once

#include "base/io/ByteReader.h"
#include "base/io/Filter.h"

// What the decoders share. They read ahead where the inner stream can seek, and leave it just
// behind the end mark; an end mark that never came is error 8 for whoever reads on.
class BVByteDecoder : public BVFilter {
 public:
  void SetStream(BVStream* stream, bool adopt = false) override;
  void ReleaseStream() override;
  BVStream* GetStream() override;

 protected:
  virtual void Reset() = 0;

  BVByteReader input_;
};

// Bad data are error 64.
class ASCII85Decode : public BVByteDecoder {
 public:
  BV_CLASS_NAME(ASCII85Decode, BVFilter)
  u64 Read(void* buffer, u64 size) override;

 protected:
  void Reset() override;

 private:
  void Decode();
  [[noreturn]] void Fail(const BVString& text);

  bool endSeen_ = false, inputEnded_ = false, invalid_ = false;
  u8 decoded_[4];
  i32 count_ = 0, next_ = 0;
};

class ASCIIHexDecode : public BVByteDecoder {
 public:
  BV_CLASS_NAME(ASCIIHexDecode, BVFilter)
  u64 Read(void* buffer, u64 size) override;

 protected:
  void Reset() override { endSeen_ = inputEnded_ = invalid_ = false; }

 private:
  u8 GetDigit();
  void CheckInput() const;

  bool endSeen_ = false, inputEnded_ = false, invalid_ = false;
};

// Lines of 80 digits, and the end mark ">".
class ASCIIHexEncode : public BVEncoder {
 public:
  BV_CLASS_NAME(ASCIIHexEncode, BVFilter)
  u64 Write(const void* buffer, u64 size) override;

 protected:
  void Reset() override { lineLength_ = 0; }
  void FinishData() override;

 private:
  i32 lineLength_ = 0;
};

// The packing of PDF's RunLengthDecode and of PackBits. The end mark, the byte 128, ends a read;
// the next read goes on behind it. Data cut short are error 42.
class RunLengthDecode : public BVByteDecoder {
 public:
  BV_CLASS_NAME(RunLengthDecode, BVFilter)
  u64 Read(void* buffer, u64 size) override;
  // Without it, which is for the next stream, nobody needs what stands behind the packed data.
  void SetByteWiseInput(bool byteWise) { input_.SetByteWise(byteWise); }

 protected:
  void Reset() override { count_ = next_ = 0; }

 private:
  bool ReadRecord();

  i32 count_ = 0, next_ = 0;
  u8 decoded_[128];
};

// Writes no end mark: the packed data end where they end.
class RunLengthEncode : public BVEncoder {
 public:
  BV_CLASS_NAME(RunLengthEncode, BVFilter)
  u64 Write(const void* buffer, u64 size) override;

 protected:
  void Reset() override {
    count_ = 0;
    isRun_ = false;
  }
  void FinishData() override;

 private:
  u64 Flush(u8* record);

  i32 count_ = 0;
  bool isRun_ = false;
  u8 held_[128];
};

// Lines of 80 characters; '=' pads the last group.
class BVBase64Encode : public BVEncoder {
 public:
  BV_CLASS_NAME(BVBase64Encode, BVFilter)
  u64 Write(const void* buffer, u64 size) override;

 protected:
  void Reset() override { lineLength_ = count_ = 0; }
  void FinishData() override;

 private:
  i32 lineLength_ = 0;
  i32 count_ = 0;
  u8 held_[3];
};
