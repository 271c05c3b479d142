// Several streams read as one, such as the parts of a page's content. It runs forward only.
#pragma once

#include "base/core/Array.h"
#include "base/core/Templates.h"
#include "base/io/Stream.h"

class BVConcatStream : public BVStreamImplemented {
 public:
  // Null entries are left out. With `adopt` the references in the array pass over.
  BVConcatStream(const BVArray<BVStream*>& streams, bool adopt);

  u64 Read(void* buffer, u64 size) override;
  // Only to where it stands; anything else is error 1.
  void Seek(i64 offset, u32 origin) override;
  u64 Tell() override { return position_; }
  // Readers that look ahead would want to step back.
  bool CanSeek() override { return false; }

 private:
  BVArray<BVPtr<BVStream>> streams_;
  u64 position_ = 0;
  i32 current_ = 0;
};
