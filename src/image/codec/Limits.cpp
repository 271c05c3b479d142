#include "image/codec/Limits.h"

#include "base/settings/GlobalSettings.h"

u64 GetMaxCodecMemory() {
  constexpr double kDefault = 8e9;
  return static_cast<u64>(BVGlobalSettings::GetDouble("ImageMaxCodecMemory", kDefault));
}
