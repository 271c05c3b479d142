#include "match/ProfileNames.h"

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
