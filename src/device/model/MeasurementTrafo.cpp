/*
 * Builds a transform from device values to Lab by interpolating between the measured patches that
 * a profile carries. For intents other than the absolute one, the interpolated colour is then
 * scaled between black and white. When the data are absent or the model cannot be built, the
 * forward transform of the profile takes over.
 */
#include "device/model/MeasurementTrafo.h"

#include "base/core/Progress.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/model/ColorInterpolation.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileMeasurements.h"
#include "math/trafo/TrafoList.h"

namespace {

// Null when the profile has no pairs of device values and colours.
BVPtr<BVTrafo> NewTrafoFromData(const BVICCProfile& profile, i32 intent, u32 flags) {
  const BVMatrix device = GetProfileMeasurementData(profile, kMeasurementsFromCxF);
  const BVMatrix colors =
      GetProfileMeasurementData(profile, kMeasurementsFromCxF | kMeasurementsCIE);
  // Each column is one patch, so matrices of unequal length could not be paired.
  if (device.IsEmpty() || device.GetCols() != colors.GetCols()) return nullptr;
  const BVPtr<BVTrafo> model =
      NewColorInterpolationTrafo(device, ConvertColors(kColorLab, colors), flags);
  if (intent == kIntentAbsolute) return model;
  const BVPtr<BVXYZTrafoBase> toPCS =
      BVXYZTrafoBase::Create(intent, BVXYZTrafoBase::kChromaticBlacks);
  // Takes the modelled paper to D50 white and the black point of the profile to zero.
  toPCS->SetBlackAndWhite(profile.GetBlackPointTag(false),
                          model->Apply(BVColors::GetWhite(device.GetType())),
                          BVVector(3, kColorXYZ), BVColors::GetD50White());
  return BVNew<BVTrafoList>(std::initializer_list<BVPtr<BVTrafo>>{
      model, toPCS, BVNew<BVDefaultColorTrafo>(0, kColorLab)});
}

}  // namespace

BVPtr<BVTrafo> NewMeasurementTrafo(const BVICCProfile& profile, i32 intent, u32 flags,
                                   BVProgress* progress) {
  BVPtr<BVTrafo> result;
  try {
    result = NewTrafoFromData(profile, intent, flags);
  } catch (const BVError& error) {
    // Falling back would hide a cancelled job or full memory, so these two go on to the caller.
    if (error.GetCode() == BVError::Cancel || error.GetCode() == BVError::MemFullErr) throw;
  }
  if (!result) result = profile.GetForwardTrafo(intent);
  if (progress) progress->SetProgress(1);
  return result;
}
