#include "image/PixMapStream.h"

#include <algorithm>
#include <cstring>

u64 BVPixMapStream::Read(void* buffer, u64 size) {
  const u64 rowSize = image_->GetRowSize();
  const u64 end = image_->GetRowOffset(image_->GetHeight());
  u8* to = static_cast<u8*>(buffer);
  u64 left = position_ < end ? std::min(size, end - position_) : 0;
  const u64 count = left;
  while (left > 0) {
    const u64 column = position_ % rowSize, part = std::min(left, rowSize - column);
    std::memcpy(to, image_->GetRow(static_cast<i32>(position_ / rowSize)) + column, part);
    to += part;
    position_ += part;
    left -= part;
  }
  return count;
}

void BVPixMapStream::Seek(i64 offset, u32 origin) {
  const i64 end = static_cast<i64>(image_->GetRowOffset(image_->GetHeight()));
  const i64 target = origin == kFromStart ? offset
                     : origin == kFromEnd ? end - offset
                                          : static_cast<i64>(position_) + offset;
  if (target < 0 || (!CanSeek() && static_cast<u64>(target) < position_)) {
    BVRaise(BVError::FileSeekFailed, "BVPixMapStream", __LINE__);
  }
  position_ = static_cast<u64>(target);
}
