// Names a profile by its file, or holds one that is in memory. The file is read when the profile is
// asked for first. A value whose copies share the profile; one value serves one thread at a time.
#pragma once

#include "base/io/FileSpec.h"
#include "icc/profile/ICCProfile.h"

class BVProfileSpec : public BVFileSpec {
 public:
  BVProfileSpec() = default;
  explicit BVProfileSpec(const BVFileSpec& file) : BVFileSpec(file) {}
  explicit BVProfileSpec(const BVPtr<BVICCProfile>& profile) : profile_(profile) {}

  void SetProfile(const BVPtr<BVICCProfile>& profile) { profile_ = profile; }
  BVPtr<BVICCProfile> GetProfile();  // with the errors of reading it
  void LoadProfile();                // reads the file, also when it was read before
  bool HasProfile() const { return static_cast<bool>(profile_); }  // in memory
  bool IsDefined() const { return profile_ || HasName(); }
  // The same profile in memory, or the same path.
  bool IsSame(const BVProfileSpec& other) const;
  BVFileSpec GetFileSpec() const { return *this; }

 private:
  BVPtr<BVICCProfile> profile_;
};
