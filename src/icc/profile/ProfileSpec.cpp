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
  // Without a path there is only the profile in memory, or none.
  return profile_ == other.profile_ || (HasName() && IsEqual(other));
}
