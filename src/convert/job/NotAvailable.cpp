// Jobs whose parts are not built yet. Whoever builds one takes it out of here.
#include "base/core/Error.h"
#include "convert/job/DocumentSteps.h"

namespace {

[[noreturn]] void RaiseNotAvailable(const char* what, i32 line) {
  BVRaise(BVError::UndefProc, "ColorServer", line,
          (BVString(what) + " are not available in this build").CStr());
}

}  // namespace

void RunProfileTaggerJob(ConversionJob&, const BVDataBase&) {
  RaiseNotAvailable("Jobs that tag files with profiles", __LINE__);
}
