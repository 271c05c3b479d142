// Documents in profiles are packed as streams in PDF files are.
#include <cstring>

#include "base/core/Error.h"
#include "base/io/Flate.h"
#include "base/io/ReadAll.h"
#include "base/settings/GlobalSettings.h"
#include "icc/profile/ICCProfileBasic.h"
#include "icc/profile/ProfileMeasurements.h"

// Plain text is returned up to its first zero; only a ZXML tag is searched for an 'x', from where
// the rest is unpacked. A missing tag, a missing 'x' and a BVError while unpacking all give the
// same empty string.
BVString GetEmbeddedCxF(const BVICCProfileBasic& profile) {
  const BVICCTag* tag = profile.FindTag(FourCC("CxF "));
  if (!tag) return {};
  BVArray<u8> data = tag->GetData();
  u64 size = static_cast<u64>(data.GetCount());
  data.Add(0);
  const u8* const start = data.GetData();
  if (tag->GetTypeSignature() != FourCC("ZXML")) {
    return BVString(reinterpret_cast<const char*>(start));
  }
  // The packed text stands behind a few bytes that differ.
  const void* packed = size > 0 ? std::memchr(start, 'x', size) : nullptr;
  if (!packed) return {};
  // Bytes before the 'x' no longer count: 4 of them in 50 leave 46.
  size -= static_cast<u64>(static_cast<const u8*>(packed) - start);
  BVBuffer input(packed, size), text;
  // 268,435,456 bytes without a setting; a negative one becomes 0 below.
  const i32 limit = BVGlobalSettings::GetInt("MaxCxFBytes", i32{1} << 28);
  try {
    FlateDecode filter;
    filter.SetStream(&input);
    ReadAll(&filter, text, static_cast<u64>(limit > 0 ? limit : 0));
    filter.ReleaseStream();
  } catch (const BVError&) {
    return {};
  }
  return text.GetString();
}
