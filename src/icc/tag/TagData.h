// Reads numbers out of the data of tags, which may come from anybody: whatever lies outside is
// error 31. Positions are 64 bits wide, so that sums of what files say cannot wrap.
#pragma once

#include "base/core/Array.h"
#include "base/core/Error.h"

class BVTagData {
 public:
  explicit BVTagData(const BVArray<u8>& data) : bytes_(data.GetData()), size_(data.GetCount()) {}

  u64 GetSize() const { return size_; }
  bool Has(u64 position, u64 count) const { return position <= size_ && count <= size_ - position; }
  void Need(u64 position, u64 count, i32 line) const {
    if (!Has(position, count)) [[unlikely]]
      BVRaise(BVError::InvalidICCTag, "BVICCProfile", line);
  }
  // The bytes at a position, `count` of which are there.
  const u8* Get(u64 position, u64 count) const {
    Need(position, count, __LINE__);
    return bytes_ + position;
  }
  u16 GetU16(u64 position) const { return ReadU16(Get(position, 2)); }
  u32 GetU32(u64 position) const { return ReadU32(Get(position, 4)); }

 private:
  const u8* bytes_;
  u64 size_;
};
