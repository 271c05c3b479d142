/*
 * Asks a profile for its transforms for four rendering intents, and takes an error on the way as
 * the sign of damage.
 */
#include "icc/profile/ProfileDamage.h"

#include "base/core/Error.h"
#include "color/cie/ICCIntent.h"
#include "math/trafo/Trafo.h"

bool HasAllTrafos(const BVICCProfile& profile, bool alsoBack) {
  const BVErrorProbe probe;
  try {
    for (const i32 intent :
         {kIntentPerceptual, kIntentRelative, kIntentSaturation, kIntentAbsolute}) {
      profile.GetForwardTrafo(intent);
      if (alsoBack) profile.GetInverseTrafo(intent);
    }
    return true;
  } catch (const BVError& error) {
    // Lack of memory says nothing about the profile, so the caller gets it.
    if (error.GetCode() == BVError::MemFullErr) throw;
    return false;
  }
}
