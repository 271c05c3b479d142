#include "match/ProfileNames.h"

#include <algorithm>

#include "icc/profile/ICCDigest.h"

BVString GetTrimmedName(const BVICCProfile& profile) {
  return profile.GetName().TrimChars();
}

bool IsSameDescription(const BVString& a, const BVString& b) {
  const auto normalize = [](const BVString& text) {
    return text.ToLower().RemoveSuffix(".icc").RemoveSuffix(".icm").Replace(" ", "");
  };
  return normalize(a) == normalize(b);
}

BVString GetProfileIDText(BVBuffer& profile) {
  // Many programs make a profile anew for each picture that they save.
  constexpr u64 kDate = 24, kDateSize = 12;
  if (profile.GetSize() >= kDate + kDateSize) std::fill_n(profile.GetData() + kDate, kDateSize, 0);
  u8 id[16];
  profile.Seek(0, BVStream::kFromStart);
  ComputeICCDigests(&profile, id, nullptr);
  BVString text;
  text.SetHexBytes(id, sizeof id);
  return text.ToUpper();
}

BVString GetProfileIDText(const BVICCProfile& profile) {
  BVICCProfile copy(profile);
  BVBuffer data;
  copy.Write(&data, 0, false, true);
  return GetProfileIDText(data);
}
