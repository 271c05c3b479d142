// The filters that cipher the strings and streams of encrypted PDF files, made with the key of one
// object. Each begins anew with every stream that it is given.
#pragma once

#include "base/core/Array.h"
#include "base/io/BufferedDecoder.h"
#include "pdf/filter/Ciphers.h"

// Deciphers what is read and enciphers what is written.
class RC4Decode : public BVFilter {
 public:
  explicit RC4Decode(const BVArray<u8>& key);

  void SetStream(BVStream* stream, bool adopt = false) override;
  u64 Read(void* buffer, u64 size) override;
  u64 Write(const void* buffer, u64 size) override;

 private:
  BVArray<u8> key_;
  RC4State state_;
};

// Data without a single byte stand for themselves; with fewer than the start vector has, they are
// error 43.
class AESDecode : public BufferedDecoder {
 public:
  explicit AESDecode(const BVArray<u8>& key);

 protected:
  bool Refill() override;
  void Reset() override;

 private:
  AESKey schedule_;
  u8 chain_[16];
  u8 held_[16];  // the last block so far: its padding is known only at the end
  u64 heldSize_ = 0;
  bool started_ = false, dataEnded_ = false;
  u64 partSize_ = 0;
  BVArray<u8> data_;
};

class AESEncode : public BVEncoder {
 public:
  // The start vector is for tests: 16 bytes are taken as they are, otherwise each stream gets
  // random ones.
  explicit AESEncode(const BVArray<u8>& key, const BVArray<u8>& startVector = BVArray<u8>());

  u64 Write(const void* buffer, u64 size) override;

 protected:
  void Reset() override {
    started_ = false;
    filled_ = 0;
  }
  void FinishData() override;

 private:
  void Start();
  void WriteBlocks(u64 size);

  AESKey schedule_;
  BVArray<u8> startVector_;
  u8 chain_[16];
  bool started_ = false;
  u64 filled_ = 0;
  BVArray<u8> data_;
};
