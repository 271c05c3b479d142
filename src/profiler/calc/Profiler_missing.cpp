// What profilers cannot do yet. Each says so with error 1. Whoever builds one takes it out of here.
#include "base/core/Error.h"
#include "profiler/calc/Profiler.h"

namespace {

[[noreturn]] void RaiseMissing(const char* what) {
  BVRaise(BVError::UndefProc, "BVTNRProfiler", __LINE__,
          (BVString(what) + " are not available in this build").CStr());
}

}  // namespace

#define BV_MISSING_TYPE(Calculate, what)       \
  void BVTNRProfiler::Calculate(BVProgress*) { \
    RaiseMissing(what);                        \
  }

BV_MISSING_TYPE(CalcLinearizePrtrProfile, "Linearised printer profiles")
BV_MISSING_TYPE(CalcMergePrtrProfile, "Merged printer profiles")
BV_MISSING_TYPE(CalcMntrProfile, "Calculations of display profiles")
BV_MISSING_TYPE(CalcPreviewProfile, "Preview profiles")
BV_MISSING_TYPE(CalcColorSeparationProfile, "Separation profiles")
BV_MISSING_TYPE(CalcEditProfile, "Edited profiles")
