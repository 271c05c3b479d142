#include "pdf/filter/LZWDecode.h"

#include "base/core/Debug.h"

namespace {

constexpr i32 kClear = 256, kEnd = 257, kFirstCode = 258, kMaxCodes = 4096;
constexpr i32 kInputSize = 1 << 14;
constexpr i32 kOutputSize = 1 << 16;
// Each entry is one byte longer than an earlier one, so that no string has more bytes than this.
constexpr i32 kMaxString = kMaxCodes;

}  // namespace

void LZWDecode::Reset() {
  dataEnded_ = false;
  previous_ = -1;
  nextCode_ = kFirstCode;
  width_ = 9;
  bitCount_ = 0;
  inputNext_ = inputSize_ = 0;
}

// The next code, or -1 when the data end before it is complete.
i32 LZWDecode::ReadCode() {
  while (bitCount_ < width_) {
    if (inputNext_ == inputSize_) {
      inputNext_ = 0;
      inputSize_ = GetStream()->Read(input_.GetBuffer(), byteWise_ ? 1 : kInputSize);
      if (inputSize_ == 0) return -1;
    }
    bits_ = bits_ << 8 | input_.GetData()[inputNext_++];
    bitCount_ += 8;
  }
  bitCount_ -= width_;
  return static_cast<i32>(bits_ >> bitCount_ & ((1u << width_) - 1));
}

// Writes what a code stands for, notes the next entry of the table, and answers how long it was.
i32 LZWDecode::PutString(Entry* table, i32 code, u8* to) {
  // A code that is not yet in the table stands for the string before it and its own first byte.
  const bool isNew = code >= nextCode_;
  const Entry& source = table[isNew ? previous_ : code];
  const i32 length = source.length + (isNew ? 1 : 0);
  to += length;
  if (isNew) *--to = source.first;
  for (i32 left = source.length, at = isNew ? previous_ : code; left > 0; --left) {
    *--to = table[at].last;
    at = table[at].prefix;
  }
  if (nextCode_ < kMaxCodes) {
    const Entry& before = table[previous_];
    table[nextCode_++] = {static_cast<u16>(previous_), static_cast<u16>(before.length + 1),
                          before.first, source.first};
  }
  if (width_ < 12 && (earlyChange_ + nextCode_) >> width_) ++width_;
  previous_ = isNew ? nextCode_ - 1 : code;
  return length;
}

bool LZWDecode::Refill() {
  if (!GetStream()) BVRaise(BVError::ArgErr, "PDFFilter", 1300);
  if (dataEnded_) return false;
  if (table_.IsEmpty()) {
    table_.SetSize(kMaxCodes);
    Entry* entries = table_.GetBuffer();
    for (i32 i = 0; i < 256; ++i) {
      entries[i] = {0, 1, static_cast<u8>(i), static_cast<u8>(i)};
    }
    input_.SetSizeUninitialized(kInputSize);
    output_.SetSizeUninitialized(kOutputSize);
  }
  Entry* table = table_.GetBuffer();
  u8* output = output_.GetBuffer();
  i32 size = 0;
  while (size <= kOutputSize - kMaxString) {
    const i32 code = ReadCode();
    if (code == kClear) {
      previous_ = -1;
      nextCode_ = kFirstCode;
      width_ = 9;
      continue;
    }
    if (code < 0 || code == kEnd) {
      dataEnded_ = true;
      if (code < 0 && previous_ >= 0) {
        BVDebug::Write(BVDebug::kPDFEngine, "LZW data stop before their end mark");
      }
      break;
    }
    if (previous_ < 0) {
      if (code > 255) BVRaise(BVError::DecodeErr, "PDFFilter", 1374);
      output[size++] = static_cast<u8>(code);
      previous_ = code;
      continue;
    }
    size += PutString(table, code, output + size);
  }
  SetOutput(output, static_cast<u64>(size));
  return true;
}
