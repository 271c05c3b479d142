// A profiler for presses that print more inks than their profile knows: it prints the measured inks
// over what the profile says, and makes printer profiles of that model. All else is as in its base.
#pragma once

#include "profiler/calc/Profiler.h"

class TintixMixProfiler : public BVTNRProfiler {
 public:
  // The profile of the press. Without one the measurements tell everything.
  void SetMixProfile(const BVFileSpec& file);
  void CalcPrtrTables(BVICCProfilePrtr& profile, BVProgress* progress) override;

 private:
  BVPtr<BVTrafo> press_;
};
