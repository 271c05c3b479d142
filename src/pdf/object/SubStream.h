// A read-only window on another stream. Several windows may share one stream: each sets its
// position before it reads, unless that is where it needs it.
#pragma once

#include "base/core/Templates.h"
#include "base/io/Stream.h"

class BVSubStream : public BVStreamImplemented {
 public:
  static constexpr u64 kToEnd = ~u64{0};

  BVSubStream(BVPtr<BVStream> inner, u64 start, u64 length = kToEnd);

  u64 Read(void* buffer, u64 size) override;
  void Seek(i64 offset, u32 origin) override;
  u64 Tell() override { return position_; }
  bool CanSeek() override { return true; }
  u64 GetLength() const { return length_; }

 private:
  BVPtr<BVStream> inner_;
  u64 start_, length_, position_ = 0;
};
