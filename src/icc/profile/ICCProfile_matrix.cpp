// Displays described by tone curves and primaries, gray devices by one curve.
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/RGBXYZTrafo.h"
#include "icc/profile/ICCProfile.h"
#include "icc/tag/ICCNumberTags.h"
#include "icc/trafo/GrayTRCTrafo.h"
#include "icc/trafo/ICCLutTrafos.h"
#include "math/trafo/TrafoList.h"

void BVICCProfile::GetPrimaryXYZ(BVVector& red, BVVector& green, BVVector& blue) const {
  const auto read = [this](u32 signature) {
    const auto* tag = BVCast<BVICCXYZTag>(FindTag(signature));
    if (!tag) BVRaise(BVError::MissingICCTag, "BVICCProfile", __LINE__);
    return tag->GetXYZ() * 100;
  };
  red = read(FourCC("rXYZ"));
  green = read(FourCC("gXYZ"));
  blue = read(FourCC("bXYZ"));
}

BVCurveLinearization BVICCProfile::GetTRCTag(u32 signature, bool inverse) const {
  return ReadICCCurve(FindTag(signature), inverse);
}

void BVICCProfile::GetRGBTRC(BVColorLinearization& curves, bool inverse) const {
  curves.SetChannelCount(3);
  curves.GetCurve(0) = GetTRCTag(FourCC("rTRC"), inverse);
  curves.GetCurve(1) = GetTRCTag(FourCC("gTRC"), inverse);
  curves.GetCurve(2) = GetTRCTag(FourCC("bTRC"), inverse);
}

void BVICCProfile::GetGrayTRC(BVColorLinearization& curve) const {
  curve.SetChannelCount(1);
  curve.GetCurve(0) = GetTRCTag(FourCC("kTRC"));
}

void BVICCProfile::SetupRGBMatrixTrafo(BVRGBXYZMatrixTrafo& trafo, i32 intent) const {
  BVVector red, green, blue;
  GetPrimaryXYZ(red, green, blue);
  if (!(red[1] + green[1] + blue[1] > 0)) {
    BVRaise(BVError::InvalidICCTag, "BVICCProfile", __LINE__, "primaries without light");
  }
  trafo.SetPrimaries(red, green, blue);
  // Where the curves begin with light they hold the black already.
  BVColorLinearization curves;
  GetRGBTRC(curves);
  const bool startsDark = curves.ApplyCurves(BVVector(3)).GetMax() <= 0;
  if (startsDark && (intent == kIntentBVRelative || intent == kIntentBVAbsolute ||
                     intent == kIntentRelativeLightness)) {
    trafo.SetBlackPoint(GetBlackPointTag(false));
  }
  trafo.SetClipRGB(true);
  trafo.SetClipXYZ(true);
}

BVPtr<BVTrafo> BVICCProfile::NewRGB2XYZTrafo(i32 intent) const {
  const BVPtr<BVRGBXYZMatrixTrafo> matrix = BVNew<BVRGBXYZMatrixTrafo>();
  SetupRGBMatrixTrafo(*matrix, intent);
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(kColorRGB);
  GetRGBTRC(*curves);
  curves->SetParam(BVTrafo::kLinkCurve, 0);
  return BVNew<BVTrafoList>(std::initializer_list<BVPtr<BVTrafo>>{
      BVNew<BVDefaultColorTrafo>(kColorRGB, kColorRGB), curves, matrix,
      BVNew<BVDefaultColorTrafo>(0, kColorXYZ)});
}

BVPtr<BVTrafo> BVICCProfile::NewXYZ2RGBTrafo(i32 intent) const {
  const BVPtr<BVRGBXYZMatrixTrafo> matrix = BVNew<BVRGBXYZMatrixTrafo>();
  SetupRGBMatrixTrafo(*matrix, intent);
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(kColorRGB);
  GetRGBTRC(*curves, true);
  curves->SetParam(BVTrafo::kLinkCurve, 0);
  return BVNew<BVTrafoList>(std::initializer_list<BVPtr<BVTrafo>>{
      BVNew<BVDefaultColorTrafo>(kColorXYZ, kColorXYZ), matrix, curves,
      BVNew<BVDefaultColorTrafo>(0, kColorRGB)});
}

BVPtr<BVTrafo> BVICCProfile::NewGrayTRCTrafo(bool forward) const {
  BVColorLinearization curve(kColorGray);
  GetGrayTRC(curve);
  return BVNew<BVGrayTRCTrafo>(forward ? u32{kColorGray} : GetPCS(),
                               forward ? GetPCS() : u32{kColorGray}, curve);
}
