// Colours as the bytes that shadings hold.
#pragma once

#include "base/core/Types.h"

// A value from 0 to 1, cut off and not rounded, so that only a full tone is written as one. What
// the last digits lost on their way does not count.
inline u8 ToSampleByte(double value) {
  const double scaled = value * 255 + 1e-9;
  if (!(scaled > 0)) return 0;
  return scaled >= 255 ? 255 : static_cast<u8>(scaled);
}
