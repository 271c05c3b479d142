// Data of any length that are written once and read later: a few megabytes stay in memory, and what
// becomes longer waits in a file without a name, which is gone with the buffer.
#pragma once

#include "base/core/Templates.h"
#include "base/io/Stream.h"

class BVLongBuffer : public BVStreamImplemented {
 public:
  static constexpr u64 kMaxMemory = 8 << 20;

  BVLongBuffer();
  ~BVLongBuffer() override;

  u64 Read(void* buffer, u64 size) override { return data_->Read(buffer, size); }
  u64 Write(const void* buffer, u64 size) override;
  void Seek(i64 offset, u32 origin) override { data_->Seek(offset, origin); }
  u64 Tell() override { return data_->Tell(); }
  bool CanSeek() override { return true; }

 private:
  void MoveToFile();

  BVPtr<BVStream> data_;
  bool isInMemory_ = true;
};
