// Profiles of scanners and cameras.
#include "base/core/Progress.h"
#include "profiler/calc/Profiler.h"

void BVTNRProfiler::CalcInputProfile(BVProgress* progress) {
  const BVPtr<BVICCProfileInput> profile = BVNew<BVICCProfileInput>();
  BVSubProgress part(progress, 0, 1);
  SetRenderings(*profile);
  SetHeaderAndTags(*profile);
  const BVICCProfilePrtr::GridSizes sizes =
      GetGridSizes(trafo_ ? trafo_->GetSrcType() : device_.GetType());
  if (trafo_) {
    profile->GetHeader().pcs = GetRecommendedPCS(trafo_.Get());
    profile->CalcInputTables(trafo_.Get(), sizes.a2b0, sizes.a2b1, sizes.a2b2, &part);
  } else {
    BVMatrix device = device_, measured = measured_;
    part.StepTo(0.1);
    ProcessProfileData(*profile, device, measured, &part);
    part.StepTo(1);
    profile->GetHeader().pcs = GetRecommendedPCS(device, measured);
    profile->CalcInputTablesFromData(device, measured, sizes.a2b0, sizes.a2b1, sizes.a2b2, &part);
  }
  CalcColorants(*profile, nullptr, nullptr, false);
  SaveRefGamutProfile(*profile);
  *result_ = *profile;
}
