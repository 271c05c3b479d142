// Reads a whole image, with little memory: large ones stand in a file, of which only what is
// written takes room.
#pragma once

#include "base/core/Error.h"
#include "base/io/Stream.h"
#include "base/settings/GlobalSettings.h"
#include "fuzz/Fuzz.h"

inline constexpr u64 kLargeImage = 16 << 20;

template <class Codec>
void FuzzImage(Codec& codec, const std::string& data) {
  [[maybe_unused]] static const bool limited = [] {
    BVGlobalSettings::SetDouble("ImageMaxCodecMemory", 64 << 20);
    return true;
  }();
  BVBuffer file(data.data(), data.size());
  codec.SetAllocationLimit(16);
  try {
    codec.ReadStream(&file, false);
    codec.GetProfile(true);
    // Packed data may stand for many thousand times their size, which only takes time.
    if (codec.GetRowOffset(codec.GetHeight()) < kLargeImage) codec.ReadStream(&file, true);
  } catch (const BVError&) {
  }
}
