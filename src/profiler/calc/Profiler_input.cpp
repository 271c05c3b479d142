// Profiles of scanners and cameras.
#include "base/core/Progress.h"
#include "profiler/calc/Profiler.h"

// Makes an input profile from a model if there is one and otherwise from the measurements, which
// are checked and processed in that case alone. Either way the PCS goes into the header before the
// tables are calculated, and the finished profile is assigned to result_ last.
void BVTNRProfiler::CalcInputProfile(BVProgress* progress) {
  const BVPtr<BVICCProfileInput> profile = BVNew<BVICCProfileInput>();
  const BVPtr<BVTrafo> model = GetModel();
  if (!model) CheckMeasurements();
  BVSubProgress part(progress, 0, 1);
  SetRenderings(*profile);
  SetHeaderAndTags(*profile);
  const BVICCProfilePrtr::GridSizes sizes =
      GetGridSizes(model ? model->GetSrcType() : run_.device.GetType());
  if (model) {
    profile->GetHeader().pcs = GetRecommendedPCS(model.Get());
    profile->CalcInputTables(model.Get(), sizes.a2b0, sizes.a2b1, sizes.a2b2, &part);
  } else {
    // Worked on as copies, so run_ keeps the data as given.
    BVMatrix device = run_.device, measured = run_.measured;
    part.StepTo(0.1);
    ProcessProfileData(*profile, device, measured, &part);
    part.StepTo(1);
    profile->GetHeader().pcs = GetRecommendedPCS(device, measured);
    profile->CalcInputTablesFromData(device, measured, sizes.a2b0, sizes.a2b1, sizes.a2b2, &part);
  }
  CalcColorants(*profile, kSrcColorants);
  if (GetIntOption("SaveProfiles") & 1) EmbedProfile(*profile, FourCC("PSRC"), "RefGamutProfile");
  *result_ = *profile;
}
