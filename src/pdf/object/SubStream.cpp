/*
 * Presents a stretch of another stream as a stream of its own: positions count from the start of
 * the window, and the inner stream is moved only when a read needs it.
 */
#include "pdf/object/SubStream.h"

#include <algorithm>

BVSubStream::BVSubStream(BVPtr<BVStream> inner, u64 start, u64 length)
    : inner_(static_cast<BVPtr<BVStream>&&>(inner)), start_(start), length_(length) {
  if (length_ != kToEnd) return;
  inner_->Seek(0, kFromEnd);
  const u64 end = inner_->Tell();
  length_ = end > start_ ? end - start_ : 0;
}

u64 BVSubStream::Read(void* buffer, u64 size) {
  if (position_ >= length_) return 0;
  const u64 place = start_ + position_;
  if (inner_->Tell() != place) inner_->Seek(static_cast<i64>(place), kFromStart);
  const u64 count = inner_->Read(buffer, std::min(size, length_ - position_));
  position_ += count;
  return count;
}

void BVSubStream::Seek(i64 offset, u32 origin) {
  i64 position = offset;
  // The sign of the offset does not matter here: with a length of 100, both 10 and -10 give 90.
  if (origin == kFromEnd) position = static_cast<i64>(length_) - (offset < 0 ? -offset : offset);
  if (origin == kFromHere) position += static_cast<i64>(position_);
  if (position < 0) BVRaise(BVError::ArgErr, "SubStream", __LINE__);
  position_ = static_cast<u64>(position);
}
