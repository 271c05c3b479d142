/*
 * Holds the setters that turn profiles, charts and ready transforms into the fields that a link is
 * built from. Reading a profile picks its tables by the intents and the link type, so both have to
 * stand before; a later change of either does not read the profile again. A setter that changes
 * the intents, the destination or how inks are made also puts a new object into `parts`, while
 * copies that share the old one keep it. Setup runs the whole sequence for two profiles in the
 * order that this needs.
 */
#include "link/DeviceLinkParams.h"

#include <algorithm>

#include "base/core/Error.h"
#include "chart/model/ColorChart.h"
#include "color/cie/ICCIntent.h"
#include "color/separation/InkLimitSeparation.h"
#include "color/space/Colors.h"
#include "device/inverse/AutoSeparation.h"
#include "device/model/ColorInterpolation.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileInks.h"

namespace {

constexpr const char* kSource = "BVDeviceLinkTrafo";

BVPtr<BVTrafo> NewTrafoFromChart(const BVFileSpec& file) {
  const BVColorChart chart(file);
  return NewColorInterpolationTrafo(chart.GetData(kClassDevice), chart.GetData(kClassCIE));
}

// Hands the file to one of two setters: as a profile, or as the transform of a chart.
template <class SetProfile, class SetTrafo>
void SetFromFile(const BVFileSpec& file, SetProfile setProfile, SetTrafo setTrafo) {
  // A file without a name takes the device away: null reaches the setter for profiles, which then
  // clears its transforms.
  if (!file.HasName()) {
    setProfile(nullptr);
  } else if (file.DetectFileKind() == BVFileSpec::kProfile) {
    // The profile ends with this block, so a setter may take transforms from it but must not keep
    // the pointer.
    BVICCProfile profile;
    profile.ReadFile(file);
    setProfile(&profile);
  } else {
    setTrafo(NewTrafoFromChart(file));
  }
}

}  // namespace

BVDeviceLinkParams::BVDeviceLinkParams()
    : separation(BVNew<BVGCRSeparation>(BVVector(), 2, 0, 100, 400)), parts(BVNew<BVLinkParts>()) {}

// The intent with the greater share ends up in `intent`, so mergeFactor stays at 0.5 or below: 14
// and 15 with a factor of 0.7 become 15 and 14 with 0.3. The parts are renewed even when the
// intents come out as they were.
void BVDeviceLinkParams::SetRendering(i32 first, i32 second, double factor) {
  factor = std::clamp(factor, 0.0, 1.0);
  mergeFactor = 0;
  parts = BVNew<BVLinkParts>();
  if (first == second || factor == 0) {
    intent = intent2 = first;
  } else if (factor == 1) {
    intent = intent2 = second;
  } else if (IsICCIntent(first) || IsICCIntent(second)) {
    // One ICC intent is enough to rule out a mix. The nearer intent then stands alone, and at
    // exactly 0.5 that is the first.
    intent = intent2 = factor <= 0.5 ? first : second;
  } else if (factor > 0.5) {
    intent = second;
    intent2 = first;
    mergeFactor = 1 - factor;
  } else {
    intent = first;
    intent2 = second;
    mergeFactor = factor;
  }
}

// The tables of a profile that describe its device for the intent.
i32 BVDeviceLinkParams::GetModelIntent() const {
  if (IsICCIntent(intent)) return intent;
  // Black compensation uses the table of its base intent. Mixed with another intent it falls
  // through to the absolute one.
  if (intent == intent2) {
    if (intent == kIntentBlackCompensationPerceptual) return kIntentPerceptual;
    if (intent == kIntentBlackCompensation) return kIntentRelative;
  }
  return kIntentAbsolute;
}

bool BVDeviceLinkParams::NeedsBlackPoint() const {
  // This leaves the two black compensation intents, unmixed, and just for the profile's own table.
  return linkType == kLinkByProfile && !IsICCIntent(intent) && GetModelIntent() != kIntentAbsolute;
}

void BVDeviceLinkParams::SetSrcProfile(const BVICCProfile* profile, const BVPtr<BVTrafo>& trafo) {
  SetSrcTrafo(trafo);
  if (trafo || !profile) return;
  SetSrcTrafo(profile->GetForwardTrafo(GetModelIntent()));
  if (NeedsBlackPoint()) srcBlackPCS = profile->CalcBPC(kIntentRelative, true);
  srcDeviceBlack = profile->CalcDeviceBlack(kIntentPerceptual);
  if (srcDeviceBlack.GetDim() > 3) {
    double inkTotal = 400;
    BVAutoSeparation().AdjustBlackPointForProfile(*profile, srcDeviceBlack, inkTotal,
                                                  kBlackPointBalanceCMY);
  }
}

void BVDeviceLinkParams::SetDstProfile(const BVICCProfile* profile, const BVPtr<BVTrafo>& trafo) {
  SetDstTrafo(trafo);
  SetDstInvTrafo(nullptr);
  dstInks = BVPressInks();
  if (trafo || !profile) return;
  SetDstTrafo(profile->GetForwardTrafo(GetModelIntent()));
  SetDstInvTrafo(profile->GetInverseTrafo(GetModelIntent()));
  dstInks = FindPressInks(*profile);
  if (linkType != kLinkByProfile) LeaveOutLightInks(dstInks, *profile);
  // Has to come after the transforms are set, since SetDstTrafo and SetDstInvTrafo empty
  // dstBlackPCS.
  if (NeedsBlackPoint()) dstBlackPCS = profile->CalcBPCRoundTrip(kIntentRelative, true);
  double mostInk = 0;
  const BVVector black = profile->CalcDeviceBlack(kIntentPerceptual, &mostInk);
  // The profile's own table keeps to its limit, which is only known as an estimate.
  SetDstBlack(black, mostInk > 0 && linkType != kLinkByProfile ? mostInk : 400);
}

void BVDeviceLinkParams::SetSrcProfileFile(const BVFileSpec& file) {
  SetFromFile(
      file, [this](const BVICCProfile* profile) { SetSrcProfile(profile); },
      [this](const BVPtr<BVTrafo>& trafo) { SetSrcTrafo(trafo); });
}

void BVDeviceLinkParams::SetDstProfileFile(const BVFileSpec& file) {
  SetFromFile(
      file, [this](const BVICCProfile* profile) { SetDstProfile(profile); },
      [this](const BVPtr<BVTrafo>& trafo) { SetDstTrafo(trafo); });
}

void BVDeviceLinkParams::SetSrcTrafo(const BVPtr<BVTrafo>& trafo) {
  srcBlackPCS = BVVector();
  srcTrafo = trafo;
}

void BVDeviceLinkParams::SetDstTrafo(const BVPtr<BVTrafo>& trafo) {
  dstBlackPCS = BVVector();
  dstTrafo = trafo;
  parts = BVNew<BVLinkParts>();
}

void BVDeviceLinkParams::SetDstInvTrafo(const BVPtr<BVTrafo>& trafo) {
  dstBlackPCS = BVVector();
  dstInvTrafo = trafo;
  parts = BVNew<BVLinkParts>();
}

void BVDeviceLinkParams::SetAbstractProfile(const BVICCProfile* profile,
                                            const BVPtr<BVTrafo>& trafo) {
  abstractTrafo = trafo;
  if (trafo || !profile) return;
  if (!BVColors::IsCIEType(profile->GetColorSpace())) BVRaise(BVError::ArgErr, kSource, 1341);
  if (!BVColors::IsCIEType(profile->GetPCS())) BVRaise(BVError::ArgErr, kSource, 1343);
  // Intents outside the ICC ones have no table in a profile, so the absolute one serves them.
  abstractTrafo = profile->GetForwardTrafo(IsICCIntent(intent) ? intent : kIntentAbsolute);
}

void BVDeviceLinkParams::SetDstBlack(const BVVector& device, double mostInk, i32 mode) {
  // The colour of the black before goes with it; one that a profile told stays.
  const bool isKnown = dstTrafo && dstBlackPCS.GetDim() > 0 && dstDeviceBlack.GetDim() > 0 &&
                       dstDeviceBlack.GetType() == dstTrafo->GetSrcType();
  // A colour equal to what the transform makes of the old black goes with that black, as after an
  // earlier lock. A differing one, such as a black point from a profile, stays.
  if (isKnown && dstBlackPCS == dstTrafo->Apply(dstDeviceBlack)) dstBlackPCS = BVVector();
  dstDeviceBlack = device;
  totalInk = mostInk;
  if (mode == kBlackPointLock) {
    // Locking keeps black and limit as given and looks up the colour if none is known. It needs
    // dstTrafo and ends in PtrInvalid without it, with the new black and limit already stored.
    if (device.GetType() == dstTrafo->GetSrcType() && dstBlackPCS.GetDim() == 0) {
      dstBlackPCS = dstTrafo->Apply(device);
    }
  } else if (mode >= 0 && device.GetDim() > 3) {
    BVAutoSeparation().AdjustBlackPointForTrafo(dstTrafo.GetOrNull(), dstDeviceBlack, totalInk,
                                                mode);
  }
  const bool isRGB = dstDeviceBlack.GetType() == kColorRGB;
  const BVVector inks = isRGB ? ConvertColor(kColorCMY, dstDeviceBlack) : dstDeviceBlack;
  // A limit below the sum of the black would forbid the black itself: 80, 75, 75 and 100 need 330,
  // so a limit of 300 is raised to that.
  totalInk = std::max(totalInk, inks.GetSum());
}

void BVDeviceLinkParams::SetSeparation(const BVPtr<BVColorSeparationBase>& newSeparation) {
  separation = newSeparation;
  parts = BVNew<BVLinkParts>();
}

void BVDeviceLinkParams::SetMultiColor(const BVPtr<BVMultiColorGeneration>& generation) {
  multiColor = generation;
  parts = BVNew<BVLinkParts>();
}

void BVDeviceLinkParams::SetInkOptions(double replace, double black, double cmy) {
  replaceCMY = replace;
  addBlack = black;
  addCMY = cmy;
}

void BVDeviceLinkParams::SetInkSaving(double chromatic, double neutral) {
  inkSaveWeight = chromatic;
  inkSaveWeightNeutral = neutral;
}

void BVDeviceLinkParams::SetColorCorrection(double chroma, double lightness, const BVVector& gray) {
  chromaFactor = chroma;
  lightnessShift = lightness;
  grayCorrection = gray;
}

void BVDeviceLinkParams::SetExceptions(u32 flags, u32 flagsToOptimize, double tolerance,
                                       double bypass, const BVString& list) {
  exceptionFlags = flags;
  optimizeExceptionFlags = flagsToOptimize;
  exceptionRange = tolerance;
  bypassBlack = bypass;
  exceptionList = list;
}

void BVDeviceLinkParams::SetOOGMethod(i32 method, double errorLimit) {
  // The parts depend on the method but not on the error limit, so a new limit alone leaves them in
  // place.
  if (method != oogMethod) {
    oogMethod = method < 1 ? static_cast<i32>(kDeltaPerceptual) : method;
    parts = BVNew<BVLinkParts>();
  }
  invErrLimit = errorLimit;
}

u32 BVDeviceLinkParams::GetDstType() const {
  if (dstTrafo) return dstTrafo->GetSrcType();
  return dstInvTrafo ? dstInvTrafo->GetDstType(0) : 0;
}

void BVDeviceLinkParamsEx::Setup(const BVICCProfile* src, const BVICCProfile* dst, i32 newIntent,
                                 u32 newLinkType, u32 multiColorMode, const BVVector& newGray) {
  if (!src || !dst) BVRaise(BVError::ArgErr, kSource, 3159);
  dstAbsTrafo = dst->GetForwardTrafo(kIntentAbsolute);

  const u32 type = dst->GetColorSpace();
  const i32 srcChannels = BVColors::GetChannelCount(src->GetColorSpace());
  const i32 dstChannels = BVColors::GetChannelCount(type);
  // These three are taken as asked. Others give way to what the channels suggest: kLinkInkControl
  // between two profiles with four inks becomes kLinkKeepSeparation.
  if (newLinkType == kLinkByProfile || newLinkType == kLinkMinBlack ||
      newLinkType == kLinkNewSeparation) {
    linkType = newLinkType;
  } else if (dstChannels <= 3) {
    linkType = kLinkByProfile;
  } else {
    linkType = srcChannels <= 3 ? kLinkNewSeparation : kLinkKeepSeparation;
  }
  // Overrules even the types accepted above: a gray source goes to many inks by way of the black
  // ink, whatever was asked for.
  if (srcChannels == 1 && dstChannels >= 4) {
    linkType = kLinkNewSeparation;
    SetSeparation(BVNew<BVMaxKSeparation>(BVColors::GetBlack(type, BVColors::kBlackInk), 400, 0));
  }

  // Stands after the link type and before the profiles, which are read according to both.
  SetRendering(newIntent);
  SetSrcProfile(src);
  SetDstProfile(dst);
  SetColorCorrection(1, 0, newGray);
  if (BVColors::IsNColorType(type)) {
    // A mode beyond kProcessInksOnly is not passed on. It becomes mode 1 where both devices have
    // the same type, and otherwise leaves multiColor untouched.
    if (multiColorMode <= BVMultiColorGeneration::kProcessInksOnly) {
      SetMultiColor(BVNew<BVMultiColorGeneration>(multiColorMode));
    } else if (src->GetColorSpace() == type) {
      SetMultiColor(BVNew<BVMultiColorGeneration>(1));
    }
  }
  SetModes(-1, 0);
  SetOOGMethod(kDeltaPerceptual, 1);
}
