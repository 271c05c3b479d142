/*
 * A profile is read into a fresh object and stored only afterwards, so a read that raises leaves
 * the earlier one in place.
 */
#include "icc/profile/ProfileSpec.h"

BVPtr<BVICCProfile> BVProfileSpec::GetProfile() {
  if (!profile_) LoadProfile();
  return profile_;
}

void BVProfileSpec::LoadProfile() {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  profile->ReadFile(*this);
  profile_ = profile;
}

bool BVProfileSpec::IsSame(const BVProfileSpec& other) const {
  if (profile_ && profile_ == other.profile_) return true;
  return HasName() ? IsEqual(other) : !IsDefined() && !other.IsDefined();
}
