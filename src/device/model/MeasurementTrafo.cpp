#include "device/model/MeasurementTrafo.h"

#include "base/core/Progress.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/model/ColorInterpolation.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileMeasurements.h"
#include "math/linear/PointSet.h"

namespace {

// Null when the profile has no pairs of device values and colours.
BVPtr<BVTrafo> NewTrafoFromData(const BVICCProfile& profile, i32 intent, u32 flags) {
  const BVMatrix device = GetProfileMeasurementData(profile, kMeasurementsFromCxF);
  BVMatrix colors = GetProfileMeasurementData(profile, kMeasurementsFromCxF | kMeasurementsCIE);
  if (device.IsEmpty() || device.GetCols() != colors.GetCols()) return nullptr;
  if (intent != kIntentAbsolute) {
    const BVPtr<BVXYZTrafoBase> toPCS =
        BVXYZTrafoBase::Create(intent, BVXYZTrafoBase::kChromaticBlacks);
    const i32 paper = FindNearestColumn(device, BVColors::GetWhite(device.GetType()));
    toPCS->SetBlackAndWhite(profile.GetBlackPointTag(false), colors.GetColumn(paper),
                            BVVector(3, kColorXYZ), BVColors::GetD50White());
    colors = toPCS->ApplyMatrix(colors);
  }
  return NewColorInterpolationTrafo(device, ConvertColors(kColorLab, colors), flags);
}

}  // namespace

BVPtr<BVTrafo> NewMeasurementTrafo(const BVICCProfile& profile, i32 intent, u32 flags,
                                   BVProgress* progress) {
  BVPtr<BVTrafo> result;
  try {
    result = NewTrafoFromData(profile, intent, flags);
  } catch (const BVError& error) {
    if (error.GetCode() == BVError::Cancel || error.GetCode() == BVError::MemFullErr) throw;
  }
  if (!result) result = profile.GetForwardTrafo(intent);
  if (progress) progress->SetProgress(1);
  return result;
}
