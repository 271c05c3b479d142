// Keeps stored texts from being readable at a glance: every character is shifted by a number of the
// random generator. This protects nothing; passwords and the like must not rely on it. Also the
// plain hash of texts that cache keys and names are built from.
//
// Stored files and profiles depend on every constant behind this class: none may ever change.
#pragma once

#include "base/core/Random.h"
#include "base/core/String.h"

class BVEncryption {
 public:
  // 31 bits, never negative; 0 for an empty or null text.
  static i32 HashString(BVTextRef text);
  // Packs a text: the scrambled text and four characters that tell whether it comes back whole.
  static void EncodeString(BVString& text);
  // Leaves a text that was not packed, or was damaged, as it is and answers false.
  static bool DecodeString(BVString& text);

  BVEncryption();

  // Decoding needs the seed and the mode (1 or 2, else error 1) that encoding began with.
  void SetMode(u32 mode) { mode_ = mode; }
  u32 GetMode() const { return mode_; }
  void SetSeed(u32 seed) { random_.Seed(static_cast<i32>(seed)); }
  u32 GetState() const { return random_.GetState(); }

  // Texts keep their length and their control characters; what was printable stays printable.
  void EncodeText(BVString& text);
  void DecodeText(BVString& text);
  void EncodeBytes(void* bytes, i64 count);
  void DecodeBytes(void* bytes, i64 count);

 private:
  i32 NextKey();
  void ShiftText(BVString& text, i32 direction);
  void ShiftBytes(void* bytes, i64 count, i32 direction);

  BVRandom random_;
  u32 mode_ = 1;
};
