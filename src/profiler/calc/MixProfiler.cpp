/*
 * Makes printer tables from a merged press model: the press profile's absolute forward transform,
 * null until SetMixProfile runs, goes with the measurements into NewMergedPress, and
 * CalcPrtrTables builds separations and tables on the result.
 */
#include "profiler/calc/MixProfiler.h"

#include "color/cie/ICCIntent.h"
#include "color/separation/ColorSeparation.h"
#include "color/space/Colors.h"
#include "device/gamut/MultiColorGeneration.h"

void TintixMixProfiler::SetMixProfile(const BVFileSpec& file) {
  BVICCProfile profile;
  profile.ReadFile(file);
  press_ = profile.GetForwardTrafo(kIntentAbsolute);
}

void TintixMixProfiler::CalcPrtrTables(BVICCProfilePrtr& profile, BVProgress* progress) {
  const u32 type = run_.device.GetType();
  const BVICCProfilePrtr::GridSizes sizes = GetGridSizes(type);
  const BVPtr<BVTrafo> model = NewMergedPress(press_);
  BVVector blackPoint;
  double inkTotal = 0;
  // Fills blackPoint and inkTotal, so it must run before SetInkLimits and NewMCSeparation read
  // them.
  const auto separation = NewCMYKSeparation(blackPoint, inkTotal, type);
  profile.SetInkLimits(blackPoint, inkTotal);
  profile.SetSeparation(separation.GetOrNull(), false);
  if (BVColors::IsNColorType(type)) {
    profile.SetMCSeparation(NewMCSeparation("0", blackPoint).GetOrNull(), false);
  }
  profile.CalcPrtrTables(model.Get(), sizes, BVMatrix(), progress);
}
