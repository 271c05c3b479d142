#include "base/core/Encryption.h"

namespace {

constexpr u32 kDefaultSeed = 1597334677;
constexpr u32 kHashMultiplier = 0x2C1B3C6D;
constexpr int kKeyShifts[] = {9, 17};  // which bits of a random number make the key, by mode

// They bring each byte of the check word into the range from '@' on.
constexpr u32 kCheckMask = 0x3F3F3F3F;
constexpr u32 kCheckBits = 0x40404040;
constexpr i32 kCheckLength = 4;

u32 CheckWord(const BVString& text) {
  return (static_cast<u32>(BVEncryption::HashString(text)) & kCheckMask) | kCheckBits;
}

// Turns a character within the `size` characters from `first` on.
char Rotate(i32 character, i32 first, i32 size, i32 distance) {
  const i32 place = (character - first + distance) % size;
  return static_cast<char>(first + (place < 0 ? place + size : place));
}

}  // namespace

i32 BVEncryption::HashString(BVTextRef text) {
  u32 hash = 0;
  for (i32 i = 0; i < text.GetLength(); ++i) {
    hash = hash * kHashMultiplier + static_cast<u8>(text[i]);
  }
  return static_cast<i32>(hash & 0x7FFFFFFF);
}

void BVEncryption::EncodeString(BVString& text) {
  const u32 check = CheckWord(text);
  BVEncryption scrambler;
  scrambler.SetSeed(check);
  scrambler.EncodeText(text);
  text += BVString().FromSignature(check);
}

bool BVEncryption::DecodeString(BVString& text) {
  const i32 length = text.GetLength() - kCheckLength;
  if (length < 0) return false;
  const u32 check = text.Mid(length).ToSignature();
  BVString plain = text.Mid(0, length);
  BVEncryption scrambler;
  scrambler.SetSeed(check);
  scrambler.DecodeText(plain);
  if (CheckWord(plain) != check) return false;
  text = plain;
  return true;
}

BVEncryption::BVEncryption() {
  random_.SetSeed(kDefaultSeed);
}

i32 BVEncryption::NextKey() {
  if (mode_ != 1 && mode_ != 2) BVRaise(BVError::UndefProc, "BVEncryption", __LINE__);
  return random_.Next() >> kKeyShifts[mode_ - 1] & 0xFF;
}

void BVEncryption::ShiftText(BVString& text, i32 direction) {
  i32 length = 0;
  char* const characters = text.GetBuffer(&length);
  for (i32 i = 0; i < length; ++i) {
    const i32 character = static_cast<u8>(characters[i]);
    const i32 distance = direction * NextKey();
    if (character >= 128) {
      characters[i] = Rotate(character, 128, 128, distance);
    } else if (character >= 32) {
      characters[i] = Rotate(character, 32, 96, distance);
    }
  }
  text.SetLength(length);
}

void BVEncryption::ShiftBytes(void* bytes, i64 count, i32 direction) {
  if (!bytes) return;
  u8* const byte = static_cast<u8*>(bytes);
  for (i64 i = 0; i < count; ++i) byte[i] = static_cast<u8>(byte[i] + direction * NextKey());
}

void BVEncryption::EncodeText(BVString& text) {
  ShiftText(text, 1);
}
void BVEncryption::DecodeText(BVString& text) {
  ShiftText(text, -1);
}
void BVEncryption::EncodeBytes(void* bytes, i64 count) {
  ShiftBytes(bytes, count, 1);
}
void BVEncryption::DecodeBytes(void* bytes, i64 count) {
  ShiftBytes(bytes, count, -1);
}
