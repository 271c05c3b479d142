/*
 * Turns a rendering intent into the transform object that carries it out. Related intents share a
 * class, and mode is handed on to the classes that take it. The caller sets the blacks and whites
 * of its media afterwards, before it applies the transform.
 */
#include "color/cie/CompressionTrafo.h"
#include "color/cie/CustomXYZTrafo.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/PaperTrafo.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"

BVPtr<BVXYZTrafoBase> BVXYZTrafoBase::Create(i32 intent, u32 mode) {
  switch (intent) {
    case kIntentRelative:
    case kIntentAbsolutePerceptual:
    case kIntentBVRelative: {
      // Source and destination are the same white, so the transform changes no colour until the
      // real whites are set.
      const BVVector white = BVColors::GetD50White();
      return BVNew<BVWhiteXYZTrafo>(white, white, BVWhiteXYZTrafo::kScaleXYZ);
    }
    case kIntentBlackCompensationPerceptual:
    case kIntentBlackCompensation:
      return BVNew<BVBlackCompensationTrafo>(mode);
    case kIntentLightenerCompensation:
      return BVNew<BVBrightenerCorrectionTrafo>();
    case kIntentCustom1:
    case kIntentCustom2:
    case kIntentCustom3:
    case kIntentCustom4:
    case kIntentCustom5:
      // One class serves all the custom intents, so it is also given the intent to tell them
      // apart.
      return BVNew<BVCustomXYZTrafo>(intent, mode);
    case kIntentRelativeLightness:
      return BVNew<BVWhiteYTrafo>();
    case kIntentXYZScaling:
      return BVNew<BVXYZTrafoBase>(mode);
    case kIntentTestCompression:
      return BVNew<BVTestCompressionTrafo>(mode);
    case kIntentPerceptual:
    case kIntentGamutCompression:
    case kIntentPerceptualCompression:
      return BVNew<BVPercCompressionTrafo>(mode);
    case kIntentSaturation:
    case kIntentAbsoluteCompression:
      return BVNew<BVAbsCompressionTrafo>(mode);
    case kIntentRelativeCompression:
      return BVNew<BVRelCompressionTrafo>(mode);
    case kIntentMinimumBlackCompression:
      return BVNew<BVMinCompressionTrafo>(mode, true, false);
    case kIntentMinimumWhiteCompression:
      return BVNew<BVMinCompressionTrafo>(mode, false, true);
    case kIntentMinimumCompression:
      return BVNew<BVMinCompressionTrafo>(mode, true, true);
    default:
      // An unknown intent gets a transform object too, in place of an error or null.
      return BVNew<BVDummyXYZTrafo>();
  }
}
