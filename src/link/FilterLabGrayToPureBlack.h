// Rewrites the tables of a printer profile that lead to the device, so that neutral colours are
// printed with black ink alone, or only the darkest one. Exceptions (ExceptionFlags.h) say which:
// PureBlack is about the darkest colour, LinearizeGray about all grays.
#pragma once

#include "device/profile/FilterICCProfile.h"

class BVFilterLabGrayToPureBlack : public BVFilterICCProfile {
 public:
  void SetProfile(BVICCProfile* profile, bool takeOver) override;  // error 20 for null
  virtual void Apply(u32 exceptionFlags, BVProgress* progress = nullptr);

 protected:
  BVVector FilterColor(const BVVector& color, const BVVector& result) override;

 private:
  u32 flags_ = 0;
  BVVector black_;  // what the darkest colour becomes
  BVPtr<BVTrafo>
      toBlack_;  // from any device value of the profile; null with three channels or less
};
