#include "pdf/filter/BitStream.h"

void BVBitStream::SetStream(BVStream* stream, bool adopt) {
  reader_.SetStream(nullptr);
  stream_.Set(stream, adopt);
  reader_.SetStream(stream);
  bitCount_ = 0;
}

u32 BVBitStream::ReadBits(i32 count, bool* ok) {
  if (!stream_ || count > 32) BVRaise(BVError::ArgErr, "BVBitStream", 30);
  if (ok) *ok = count >= 0;
  if (count < 1) return 0;
  while (bitCount_ < count) {
    const i32 byte = reader_.Get();
    if (byte < 0) {
      if (ok) *ok = false;
      count = bitCount_;
      break;
    }
    bits_ = bits_ << 8 | static_cast<u32>(byte);
    bitCount_ += 8;
  }
  bitCount_ -= count;
  return static_cast<u32>(bits_ >> bitCount_ & ((u64{1} << count) - 1));
}

void BVBitStream::WriteBits(u32 count, u32 value) {
  if (!stream_ || count > 32) BVRaise(BVError::ArgErr, "BVBitStream", 65);
  bits_ = bits_ << count | (value & ((u64{1} << count) - 1));
  bitCount_ += static_cast<i32>(count);
  u8 bytes[4];
  u64 size = 0;
  while (bitCount_ >= 8) {
    bitCount_ -= 8;
    bytes[size++] = static_cast<u8>(bits_ >> bitCount_);
  }
  if (size) BVStream::WriteBytes(stream_.GetOrNull(), bytes, size);
}

void BVBitStream::Flush() {
  if (bitCount_ > 0) WriteBits(static_cast<u32>(8 - bitCount_), 0);
}
