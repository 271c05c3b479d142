// How a profile answers a transform for a rendering intent.
#include <algorithm>

#include "color/cie/ICCIntent.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/MarkOOGTrafo.h"
#include "color/space/NormTrafo.h"
#include "color/table/LinkGenericTrafo.h"
#include "icc/profile/ICCProfile.h"
#include "icc/trafo/ICCLutTrafos.h"
#include "math/formula/EvaluateTrafo.h"
#include "math/grid/GridPoints.h"
#include "math/grid/HyperSquareWeights.h"
#include "math/trafo/TrafoList.h"

namespace {

constexpr u32 kA2B0 = FourCC("A2B0"), kA2B2 = FourCC("A2B2");
constexpr u32 kB2A0 = FourCC("B2A0");

BVPtr<BVTrafo> NewConverter(u32 from, u32 to) {
  return BVNew<BVDefaultColorTrafo>(from, to);
}

// Perceptual and saturation tables of version 4 count on a black that is not 0.
bool HasPerceptualBlack(const BVICCHeader& header, u32 signature, u32 type) {
  const u32 number = signature & 0xFF;
  return header.IsVersion4() && BVColors::IsCIEType(type) && (number == '0' || number == '2');
}

}  // namespace

i32 BVICCProfile::ResolveIntent(i32 intent) const {
  intent &= ~kMarkOutOfGamut;
  return intent == kHeaderIntent ? static_cast<i32>(GetHeader().renderingIntent & 0xFFFF) : intent;
}

u32 BVICCProfile::GetA2BSignature(i32 intent) const {
  const i32 code = intent == kHeaderIntent ? ResolveIntent(intent) : intent;
  u32 signature = FourCC("A2B1");
  if (code == kIntentPerceptual || code == kIntentAbsolutePerceptual) signature = kA2B0;
  if (code == kIntentSaturation) signature = kA2B2;
  return FindTag(signature) ? signature : kA2B0;
}

u32 BVICCProfile::GetB2ASignature(i32 intent) const {
  return kB2A0 + (GetA2BSignature(intent) - kA2B0);
}

i32 BVICCProfile::GetLutInfo(u32 signature) const {
  BVICCTag* tag = FindTag(signature);
  if (const auto* table = BVCast<BVICCLutTag>(tag)) return table->GetShape().gridSize;
  i32 largest = 0;
  if (const auto* table = BVCast<BVICC4LutTag>(tag)) {
    const BVCLUT grid = table->GetGrid();
    for (const i32 size : grid.GetGridSizes()) largest = std::max(largest, size);
  }
  return largest;
}

BVPtr<BVTrafo> BVICCProfile::GetForwardTrafo(i32 intent, i32 gridOption, i32* gridSize) const {
  if (GetDeviceClass() == FourCC("nmcl")) return nullptr;
  const i32 code = ResolveIntent(intent);
  return Finish(NewIntentTrafo(true, code), code, gridOption, gridSize);
}

BVPtr<BVTrafo> BVICCProfile::GetInverseTrafo(i32 intent, i32 gridOption, i32* gridSize) const {
  const i32 code = ResolveIntent(intent);
  Base trafo = NewIntentTrafo(false, code);
  if (trafo && (intent & kMarkOutOfGamut)) {
    trafo = BVNew<BVMarkOOGTrafo>(trafo, GetForwardTrafo(code));
  }
  return Finish(trafo, code, gridOption, gridSize);
}

BVPtr<BVTrafo> BVICCProfile::Finish(Base trafo, i32 intent, i32 gridOption, i32* gridSize) const {
  if (!trafo) BVRaise(BVError::TrafoCreationErr, "BVICCProfile", __LINE__);
  const i32 own = GetLutInfo(GetA2BSignature(intent));
  if (own > 0 && gridOption != kUnsampled) {
    // A finer grid than that of the profile shows nothing more.
    const i32 wanted = CalcGridPoints(BVColors::GetChannelCount(GetColorSpace()), gridOption);
    if (RoundUpGridPoints(own) < wanted) gridOption = own;
  }
  if (gridSize) *gridSize = gridOption == kUnsampled ? 0 : gridOption;
  if (gridOption == kUnsampled) return trafo;

  // A sampled transform takes and answers Lab on the side of the PCS.
  const auto isOtherPCS = [](u32 type, i32 dim) {
    return dim == 3 && type != kColorLab && BVColors::IsCIEType(type);
  };
  const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  const u32 src = trafo->GetSrcType(), dst = trafo->GetDstType(0);
  if (isOtherPCS(src, trafo->GetSrcDim())) list->Append(NewConverter(kColorLab, src));
  list->Append(trafo);
  if (isOtherPCS(dst, trafo->GetDstDim(0))) list->Append(NewConverter(dst, kColorLab));
  const BVPtr<BVLinkGenericTrafo> link = BVNew<BVLinkGenericTrafo>();
  link->SetTrafo(list.Get(), gridOption);
  return link;
}

BVPtr<BVTrafo> BVICCProfile::NewEvaluateTrafo(u32 signature) const {
  const BVString formula = GetText(signature);
  if (formula.IsEmpty()) return nullptr;
  u32 src = GetColorSpace(), dst = GetPCS();
  if (signature >> 8 == FourCC("fBA0") >> 8) std::swap(src, dst);  // the way from the PCS
  return BVNew<BVEvaluateTypeTrafo>(formula, BVColors::GetChannelCount(src),
                                    BVColors::GetChannelCount(dst), src, dst);
}

// A formula, the table of perceptual rendering, or curves and primaries.
BVPtr<BVTrafo> BVICCProfile::NewBaseTrafo(bool forward, i32 intent, bool isColorimetric) const {
  const u32 formula = (forward ? FourCC("fAB0") : FourCC("fBA0")) + static_cast<u32>(intent);
  if (intent >= 0 && intent <= 3 && FindTag(formula)) return NewEvaluateTrafo(formula);
  const u32 table = forward ? kA2B0 : kB2A0;
  if (FindTag(table)) return NewLutTrafo(table, isColorimetric);
  if (GetColorSpace() == kColorRGB) {
    return forward ? NewRGB2XYZTrafo(intent) : NewXYZ2RGBTrafo(intent);
  }
  if (GetColorSpace() == kColorGray) return NewGrayTRCTrafo(forward);
  constexpr u32 kTooNew = 0x05000000;
  BVRaise(BVError::MissingICCTag, "BVICCProfile", __LINE__,
          GetHeader().version < kTooNew ? nullptr : "profiles of version 5 are too new");
}

BVPtr<BVTrafo> BVICCProfile::NewTableTrafo(bool forward, i32 table, i32 intent) const {
  const u32 signature = (forward ? kA2B0 : kB2A0) + static_cast<u32>(table);
  return FindTag(signature) ? NewLutTrafo(signature)
                            : NewBaseTrafo(forward, intent, table == kIntentRelative);
}

namespace {

// The way to the PCS with a step in XYZ behind it, or the way from the PCS with the step in front.
// The step takes and answers XYZ; the PCS may be another colorimetric type.
BVPtr<BVTrafo> Combine(bool forward, const BVPtr<BVTrafo>& trafo, const BVPtr<BVTrafo>& step,
                       u32 pcs) {
  const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  if (forward) {
    list->Append(trafo);
    list->Append(step);
    list->Append(NewConverter(step->GetDstType(0), pcs));
    return list;
  }
  const u32 type = trafo->GetSrcType();
  const bool converts = step->GetSrcType() != type;
  if (converts) list->Append(NewConverter(type, step->GetSrcType()));
  list->Append(step);
  if (converts) list->Append(NewConverter(step->GetDstType(0), type));
  list->Append(trafo);
  return list;
}

}  // namespace

BVPtr<BVTrafo> BVICCProfile::NewAbsoluteTrafo(bool forward, i32 intent) const {
  const Base trafo = NewTableTrafo(forward, kIntentRelative, intent);
  if (!trafo || !BVColors::IsDeviceType(GetColorSpace()) || !BVColors::IsCIEType(GetPCS())) {
    return trafo;
  }
  const BVVector d50 = BVColors::GetD50White(), white = GetWhitePoint(true);
  const BVPtr<BVWhiteXYZTrafo> step = BVNew<BVWhiteXYZTrafo>(
      forward ? d50 : white, forward ? white : d50, BVWhiteXYZTrafo::kScaleXYZ);
  step->Update();
  return Combine(forward, trafo, step, GetPCS());
}

BVPtr<BVTrafo> BVICCProfile::NewIntentTrafo(bool forward, i32 intent) const {
  switch (intent) {
    case kIntentPerceptual:
      return NewBaseTrafo(forward, kIntentPerceptual);
    case kIntentRelative:
    case kIntentSaturation:
      return NewTableTrafo(forward, intent, intent);
    case kIntentAbsolute:
    case kIntentRelativeLightness:
      return NewAbsoluteTrafo(forward, intent);
    default:
      break;
  }
  if (!BVColors::IsCIEType(GetPCS())) return NewBaseTrafo(forward, intent);

  // Black and white on the side of the device; the PCS has a black of 0 and the white of D50.
  const BVVector pcsBlack = BVColors::GetXYZBlack(), pcsWhite = BVColors::GetD50White();
  BVVector black = pcsBlack, white = pcsWhite;
  Base trafo;
  const bool isPerceptual =
      intent == kIntentBlackCompensationPerceptual || intent == kIntentAbsolutePerceptual;
  const i32 table = isPerceptual ? kIntentPerceptual : kIntentRelative;
  const auto newTableTrafo = [&] {
    return isPerceptual ? NewBaseTrafo(forward, intent) : NewTableTrafo(forward, table, intent);
  };
  switch (intent) {
    case kIntentBlackCompensationPerceptual:
    case kIntentBlackCompensation:
      trafo = newTableTrafo();
      black = forward ? CalcBPC(table, true) : CalcBPCRoundTrip(table, true);
      break;
    case kIntentAbsolutePerceptual:
    case kIntentLightenerCompensation:
      trafo = newTableTrafo();
      white = GetWhitePoint(true);
      break;
    default:
      trafo = NewAbsoluteTrafo(forward, intent);
      black = CalcPCSBlack(kIntentPerceptual, kIntentAbsolute);
      white = GetWhitePoint(true);
      break;
  }
  if (!trafo) return nullptr;
  const BVPtr<BVXYZTrafoBase> step =
      BVXYZTrafoBase::Create(intent, BVXYZTrafoBase::kChromaticBlacks);
  // These two know the colours of the PCS as those of the paper, not the other way round.
  const bool whiteIsResult =
      intent == kIntentAbsolutePerceptual || intent == kIntentLightenerCompensation;
  if (forward != whiteIsResult) {
    step->SetBlackAndWhite(black, white, pcsBlack, pcsWhite);
  } else {
    step->SetBlackAndWhite(pcsBlack, pcsWhite, black, white);
  }
  step->Update();
  return Combine(forward, trafo, step, GetPCS());
}

BVPtr<BVTrafo> BVICCProfile::NewLutTrafo(u32 signature, bool isColorimetric) const {
  const bool forward = signature >= kA2B0 && signature <= kA2B2;
  const u32 src = forward ? GetColorSpace() : GetPCS(), dst = forward ? GetPCS() : GetColorSpace();
  const u32 deviceClass = GetDeviceClass();
  const bool fromDevice = BVColors::IsDeviceType(src);

  u32 scheme = BVHyperSquareWeights::kMultilinear;
  if (BVColors::IsInkType(src) || (fromDevice && BVColors::IsDeviceType(dst)) ||
      (fromDevice && deviceClass == FourCC("prtr")) || deviceClass == FourCC("scnr")) {
    scheme = BVHyperSquareWeights::kSimplexLinearFourth;
  } else if (src == kColorXYZ) {
    scheme = BVHyperSquareWeights::kSimplex;
  }

  const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  list->Append(NewConverter(src, src));
  const auto hasPerceptualBlack = [&](u32 type) {
    return !isColorimetric && HasPerceptualBlack(GetHeader(), signature, type);
  };
  if (hasPerceptualBlack(src)) {
    list->Append(BVNew<BVZeroToICC4PerceptualBlackPointTrafo>());
    list->Append(NewConverter(0, src));
  }
  list->Append(BVNew<BVColor2NormTrafo>(src));
  BVICCTag* tag = FindTag(signature);
  if (auto* table4 = BVCast<BVICC4LutTag>(tag)) {
    AppendLutTag(*list, BVPtr<BVICC4LutTag>(table4, false), scheme, src, dst);
  } else if (auto* table = BVCast<BVICCLutTag>(tag)) {
    AppendLutTag(*list, BVPtr<BVICCLutTag>(table, false), scheme, src, dst);
  } else {
    BVRaise(BVError::MissingICCTag, "BVICCProfile", __LINE__);
  }
  list->Append(BVNew<BVNorm2ColorTrafo>(dst));
  if (hasPerceptualBlack(dst)) {
    list->Append(BVNew<BVICC4ToZeroPerceptualBlackPointTrafo>());
    list->Append(NewConverter(0, dst));
  }
  return list;
}
