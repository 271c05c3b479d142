// The exported functions whose subsystem is not built yet. Each says so: it answers error 1, or
// null. Whoever builds one takes it out of here.
#include "api/Frame.h"

namespace {

template <class Result>
Result NotAvailable(const char* what) {
  const i32 code = RecordError(BVError::UndefProc, "Missing", __LINE__,
                               (BVString(what) + " are not available in this build").CStr());
  if constexpr (std::is_same_v<Result, int32_t>) {
    return code;
  } else {
    return Result();
  }
}

}  // namespace

// Profiles of mixed inks

BVProfilerRef BVNewMixProfilerRef(void) {
  return NotAvailable<BVProfilerRef>("Profiles of mixed inks");
}
int32_t BVSetMixProfilerProfile(BVProfilerRef, BVFileSpecRef) {
  return NotAvailable<int32_t>("Profiles of mixed inks");
}
