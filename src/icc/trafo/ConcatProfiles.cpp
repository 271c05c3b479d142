#include "icc/trafo/ConcatProfiles.h"

#include "color/cie/ICCIntent.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/curve/CurveLinearization.h"
#include "color/separation/PressInks.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/ScaleLimit.h"
#include "icc/profile/ICCProfile.h"
#include "math/trafo/TrafoList.h"

namespace {

constexpr char kSource[] = "BVICCConcatenation";

constexpr u32 kDisplay = FourCC("mntr"), kPrinter = FourCC("prtr"), kInput = FourCC("scnr");
constexpr u32 kLink = FourCC("link"), kAbstract = FourCC("abst"), kNamed = FourCC("nmcl");

// Neither has a device of its own: they are passed from front to back.
bool IsLink(const BVICCProfile& profile) {
  return profile.GetDeviceClass() == kLink || profile.GetDeviceClass() == kAbstract;
}

bool IsDevice(const BVICCProfile& profile) {
  const u32 deviceClass = profile.GetDeviceClass();
  return deviceClass == kDisplay || deviceClass == kPrinter || deviceClass == kInput;
}

i32 ResolveIntent(u32 intent, const BVICCProfile& profile) {
  return intent == BVICCProfile::kHeaderIntent
             ? static_cast<i32>(profile.GetHeader().renderingIntent & 0xFFFF)
             : static_cast<i32>(intent);
}

}  // namespace

BVProfileSide AppendProfileTrafo(BVTrafoList& list, const BVICCProfile& profile, i32 intent,
                                 BVProfileSide side) {
  if (profile.GetDeviceClass() == kNamed) {
    BVRaise(BVError::TrafoCreationErr, kSource, __LINE__, "Named colours are no link of a chain");
  }
  const u32 current = list.GetDstType(0);
  const bool fitsDevice = BVColors::AreTypesCompatible(current, profile.GetColorSpace());
  const bool fitsPCS = BVColors::AreTypesCompatible(current, profile.GetPCS());
  const bool deviceFirst = side == BVProfileSide::kDevice || IsLink(profile);
  if (current && !fitsDevice && !fitsPCS) BVRaise(BVError::WrongDataType, kSource, __LINE__);
  const bool forward = current == 0 ? deviceFirst : deviceFirst ? fitsDevice : !fitsPCS;

  const BVPtr<BVTrafo> trafo =
      forward ? profile.GetForwardTrafo(intent) : profile.GetInverseTrafo(intent);
  if (current && current != trafo->GetSrcType()) {
    list.Append(BVNew<BVDefaultColorTrafo>(current, trafo->GetSrcType()));
  }
  list.Append(trafo);
  return forward && !BVColors::IsDeviceType(profile.GetPCS()) ? BVProfileSide::kPCS
                                                              : BVProfileSide::kDevice;
}

void ConcatProfiles(BVTrafoList& list, i32 count, const BVICCProfile* const* profiles,
                    const u32* intents, bool endInPCS) {
  if (count < 1) return;
  if (!profiles) BVRaise(BVError::ArgErr, kSource, __LINE__);
  // The white of the first profile is never adapted: links are made and stored that way.
  constexpr i32 kFirstAdapted = 1;
  BVProfileSide side = BVProfileSide::kDevice;
  i32 intent = intents ? static_cast<i32>(intents[0]) : 0, previous = -1;
  for (i32 i = 0; i < count; ++i) {
    if (!profiles[i]) continue;
    const BVICCProfile& profile = *profiles[i];
    const auto endsInDevice = [&list] { return BVColors::IsDeviceType(list.GetDstType(0)); };
    const auto endsInPCS = [&list] { return BVColors::IsCIEType(list.GetDstType(0)); };
    if (intents && endsInDevice()) intent = ResolveIntent(intents[i], profile);
    if (previous >= kFirstAdapted && endsInPCS()) {
      list.Append(AdaptWhiteForIntent(*profiles[previous], profile, intent));
    }
    side = AppendProfileTrafo(list, profile, intent, side);
    if (intents) intent = ResolveIntent(intents[i], profile);
    previous = i;
    if (count < 2 || !IsDevice(profile)) continue;

    // Once more through the device, to what follows.
    i32 next = i + 1;
    while (next < count && !profiles[next]) ++next;
    const bool isLast = next >= count;
    const bool linkNext = !isLast && IsLink(*profiles[next]) &&
                          BVColors::IsDeviceType(profiles[next]->GetColorSpace());
    const bool passesAgain = endsInPCS() ? linkNext : isLast ? endInPCS : !linkNext;
    if (passesAgain) side = AppendProfileTrafo(list, profile, intent, side);
  }
}

void ConcatProfileFiles(BVTrafoList& list, i32 count, const BVFileSpec* const* files,
                        const u32* intents, bool endInPCS) {
  if (count < 1) return;
  if (!files) BVRaise(BVError::ArgErr, kSource, __LINE__);
  BVArray<BVPtr<BVICCProfile>> profiles;
  BVArray<const BVICCProfile*> pointers;
  for (i32 i = 0; i < count; ++i) {
    profiles.Add(files[i] ? BVNew<BVICCProfile>() : nullptr);
    if (files[i]) profiles.Last()->ReadFile(*files[i]);
    pointers.Add(profiles.Last().GetOrNull());
  }
  ConcatProfiles(list, count, pointers.GetData(), intents, endInPCS);
}

BVPtr<BVTrafo> AdaptWhiteForIntent(const BVICCProfile& source, const BVICCProfile& destination,
                                   i32 intent) {
  if (intent != kIntentRelativeLightness || !BVColors::IsCIEType(source.GetPCS()) ||
      !BVColors::IsCIEType(destination.GetPCS())) {
    return nullptr;
  }
  const BVVector white = source.GetWhitePoint(true), d50 = BVColors::GetD50White();
  const u32 deviceClass = destination.GetDeviceClass();
  BVVector reached;
  if (deviceClass == kDisplay || deviceClass == kPrinter) {
    BVVector device;
    const double margin = deviceClass == kDisplay ? 0.02 : 1.0 / 255;
    FindScaleLimit(*destination.GetInverseTrafo(kIntentAbsolute), white, white, reached, device,
                   margin);
  } else {
    reached = white * Divide(destination.GetWhitePoint(true), white).GetMin();
  }
  const BVPtr<BVWhiteXYZTrafo> trafo = BVNew<BVWhiteXYZTrafo>(d50, d50, BVWhiteXYZTrafo::kScaleXYZ);
  trafo->Init(white, reached, BVWhiteXYZTrafo::kScaleXYZ);
  trafo->Update();
  return trafo;
}

void SetBlackTRCFromTrafo(BVICCProfile& profile, BVTrafo* trafo) {
  BVPtr<BVTrafo> own;
  if (!trafo) {
    own = profile.GetForwardTrafo(kIntentPerceptualCompression);
    trafo = own.Get();
  }
  const u32 type = profile.GetColorSpace();
  BVCurveLinearization curve;
  curve.CalcFromTrafo(trafo, FindBlackSolid(*trafo), BVColors::GetWhite(type),
                      BVCurveLinearization::kSmooth, 256);
  profile.SetCurveTag(FourCC("kTRC"), curve.GetValues());
}
