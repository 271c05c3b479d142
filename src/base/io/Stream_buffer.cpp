#include <algorithm>
#include <cstdlib>

#include "base/io/Stream.h"

namespace {

constexpr u64 kFirstCapacity = 256;

[[noreturn]] void Raise(i32 code, i32 line) {
  BVRaise(code, "Buffer", line);
}

}  // namespace

BVBuffer::BVBuffer() = default;

BVBuffer::BVBuffer(const void* data, u64 size) : size_(size), capacity_(size), mode_(kFixed) {
  if (size == 0) return;
  // Large blocks of zeros cost nothing until they are touched.
  data_ = static_cast<u8*>(data ? std::malloc(size) : std::calloc(size, 1));
  if (!data_) Raise(BVError::MemFullErr, __LINE__);
  if (data) std::memcpy(data_, data, size);
}

BVBuffer::~BVBuffer() {
  std::free(data_);
}

u64 BVBuffer::Read(void* buffer, u64 size) {
  const u64 count = std::min(size, GetRemaining());
  if (buffer && count > 0) std::memcpy(buffer, data_ + position_, count);
  position_ += count;
  return count;
}

u64 BVBuffer::Write(const void* buffer, u64 size) {
  if (size == 0) return 0;
  u64 end;
  if (__builtin_add_overflow(position_, size, &end)) Raise(BVError::MemFullErr, __LINE__);
  if (end > size_) {
    if (mode_ == kFixed) Raise(BVError::BufferTooSmall, __LINE__);
    if (end > capacity_) SetCapacity(end + std::min(growStep_, end / 2));
    // Without a source the caller fills the bytes in place; they must not show old memory.
    const u64 written = buffer ? position_ : end;
    if (written > size_) std::memset(data_ + size_, 0, written - size_);
    size_ = end;
  }
  if (buffer) std::memcpy(data_ + position_, buffer, size);
  position_ = end;
  return size;
}

void BVBuffer::Seek(i64 offset, u32 origin) {
  const u64 distance = offset < 0 ? 0 - static_cast<u64>(offset) : static_cast<u64>(offset);
  if (origin == kFromStart && offset >= 0) {
    position_ = distance;
  } else if (origin == kFromEnd && offset >= 0 && distance <= size_) {
    position_ = size_ - distance;
  } else if (origin == kFromHere && offset >= 0) {
    position_ += distance;
  } else if (origin == kFromHere && distance <= position_) {
    position_ -= distance;
  } else {
    Raise(BVError::ArgErr, __LINE__);
  }
}

void BVBuffer::SetMode(u32 mode) {
  mode_ = mode;
  if (!data_) SetCapacity(kFirstCapacity);
}

void BVBuffer::Clear() {
  size_ = position_ = 0;
  SetCapacity(kFirstCapacity);
}

void BVBuffer::FreeData() {
  std::free(data_);
  data_ = nullptr;
  size_ = capacity_ = position_ = 0;
}

u8* BVBuffer::ElementAt(i64 index) const {
  if (index < 0 || static_cast<u64>(index) >= size_) Raise(BVError::IndexError, __LINE__);
  return data_ + index;
}

BVArray<u8> BVBuffer::GetBytes() const {
  if (size_ > INT32_MAX) Raise(BVError::OutOfRange, __LINE__);
  return BVArray<u8>(data_, static_cast<i32>(size_));
}

BVString BVBuffer::GetString() const {
  if (size_ > INT32_MAX) Raise(BVError::OutOfRange, __LINE__);
  return BVString(reinterpret_cast<const char*>(data_), static_cast<i32>(size_));
}

void BVBuffer::SetSize(u64 size) {
  const u64 oldSize = size_;
  SetSizeUninitialized(size);
  if (size_ > oldSize) std::memset(data_ + oldSize, 0, size_ - oldSize);
}

void BVBuffer::SetSizeUninitialized(u64 size) {
  size_ = std::min(size, capacity_);
  position_ = std::min(position_, size_);
}

void BVBuffer::SetCapacity(u64 capacity) {
  if (capacity == capacity_) return;
  if (capacity == 0) return FreeData();
  // Growing in place, or by moving pages, is what keeps many small steps cheap.
  u8* data = static_cast<u8*>(std::realloc(data_, capacity));
  if (!data) Raise(BVError::MemFullErr, __LINE__);
  data_ = data;
  capacity_ = capacity;
  if (size_ > capacity_) SetSizeUninitialized(capacity_);  // a position beyond the end may stay
}
