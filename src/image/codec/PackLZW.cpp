#include "image/codec/PackLZW.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr u32 kClear = 256, kEnd = 257, kFirstString = 258;
constexpr u32 kTableEnd = 4094;  // the table begins anew before codes need more than 12 bits
constexpr i32 kLeastBits = 9;
constexpr i64 kCheckStep = 10'000;  // bytes from one look at how well they are packed to the next

class Packer {
 public:
  Packer(const u8* data, u64 size, u8* packed) : at_(data), end_(data + size), to_(packed) {}

  u8* Run();  // answers the end of the packed bytes

 private:
  void Put(u32 code);
  void BeginTable();
  bool IsWorse();

  const u8 *at_, *const end_;
  u8* to_;
  u64 bits_ = 0;  // that are not written yet
  i32 bitCount_ = 0, width_ = kLeastBits;

  // Each string is one byte longer than another one. A place has the code of that one, the byte,
  // and the code of the string; 0 is free.
  static constexpr i32 kPlaceBits = 13;
  static constexpr u32 kPlaces = 1 << kPlaceBits;
  u32 strings_[kPlaces];
  u32 next_ = kFirstString;
  // The codes of zeros, one of them and more.
  u16 zeros_[kTableEnd - kFirstString + 2] = {0, 0};
  i64 mostZeros_ = 1;

  const u8* begin_ = at_;  // of the bytes that this table packs
  i64 packedBits_ = 0;     // of these
  i64 nextCheck_ = kCheckStep, ratio_ = 0;
};

void Packer::Put(u32 code) {
  bits_ = bits_ << width_ | code;
  bitCount_ += width_;
  packedBits_ += width_;
  for (; bitCount_ >= 8; bitCount_ -= 8) *to_++ = static_cast<u8>(bits_ >> (bitCount_ - 8));
}

void Packer::BeginTable() {
  std::memset(strings_, 0, sizeof strings_);
  next_ = kFirstString;
  mostZeros_ = 1;
  begin_ = at_;
  packedBits_ = ratio_ = 0;
  Put(kClear);
  width_ = kLeastBits;
}

// Whether the table does not suit the data any more.
bool Packer::IsWorse() {
  const i64 count = at_ - begin_;
  if (count < nextCheck_) return false;
  nextCheck_ = count + kCheckStep;
  const i64 before = ratio_;
  ratio_ = count * 256 / packedBits_;
  return ratio_ <= before;
}

const u8* FindZeroEnd(const u8* from, const u8* end) {
  constexpr i64 kWord = sizeof(u64);
  for (u64 word; end - from >= kWord; from += kWord) {
    std::memcpy(&word, from, sizeof word);
    if (word) break;
  }
  return std::find_if(from, end, [](u8 byte) { return byte != 0; });
}

u8* Packer::Run() {
  BeginTable();
  u32 string = *at_++;
  i64 zeros = string == 0;  // that the string has, and nothing else
  const u8* zeroEnd = at_;
  while (at_ < end_) {
    if (zeros > 0) {
      if (zeroEnd < at_) zeroEnd = FindZeroEnd(at_, end_);
      const i64 more = std::min(zeroEnd - at_, mostZeros_ - zeros);
      zeros += more;
      at_ += more;
      string = zeros_[zeros];
      if (at_ == end_) break;
    }
    const u32 byte = *at_++, longer = string << 8 | byte;
    u32 place = longer * 0x9E3779B1u >> (32 - kPlaceBits);
    while (strings_[place] && strings_[place] >> 12 != longer) place = (place + 1) % kPlaces;
    if (strings_[place]) {
      string = strings_[place] & 0xFFF;
      zeros = 0;
      continue;
    }
    Put(string);
    if (zeros > 0 && byte == 0) zeros_[++mostZeros_] = static_cast<u16>(next_);
    strings_[place] = longer << 12 | next_++;
    string = byte;
    zeros = byte == 0;
    if (next_ == kTableEnd) {
      BeginTable();
    } else if (next_ >> width_) {
      ++width_;
    } else if (IsWorse()) {
      BeginTable();
    }
  }
  Put(string);
  if (++next_ == kTableEnd) {
    BeginTable();
  } else if (next_ >> width_) {
    ++width_;
  }
  Put(kEnd);
  if (bitCount_ > 0) *to_++ = static_cast<u8>(bits_ << (8 - bitCount_));
  return to_;
}

}  // namespace

u64 PackLZW(const u8* data, u64 size, u8* packed) {
  return static_cast<u64>(Packer(data, size, packed).Run() - packed);
}
