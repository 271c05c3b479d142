/*
 * Writes the tags that describe a display by primaries, white, black and tone curves. Colours from
 * the model are adapted from the white of the display to D50 before they are stored, while
 * luminance and media white come from the white as measured. SetMonitorMatrixTags runs these steps
 * in order; the curves are added by calls of their own.
 */
#include "device/profile/ICCProfileMntr.h"

#include "color/cie/XYZTrafoBase.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"
#include "color/space/RGBXYZTrafo.h"
#include "icc/display/Gamma.h"
#include "icc/tag/ICCDataTags.h"
#include "icc/tag/ICCNumberTags.h"

namespace {

// In the order of the channels, as the loops below use one index for tag and curve.
constexpr u32 kCurveTags[] = {FourCC("rTRC"), FourCC("gTRC"), FourCC("bTRC")};

BVVector ScaleToWhite(const BVVector& color) {
  const BVVector xyz = ConvertColor(kColorXYZ, color);
  // A white of (190, 200, 218) becomes (95, 100, 109). With a Y of 0 there is nothing to scale by,
  // and the colour is returned unchanged.
  return xyz[1] != 0 ? xyz * (100 / xyz[1]) : xyz;
}

void AddXYZ(BVICCProfile& profile, u32 signature, const BVVector& xyz) {
  const BVPtr<BVICCXYZTag> tag = BVNew<BVICCXYZTag>(signature);
  tag->SetXYZ(xyz);
  profile.AddTag(tag);
}

}  // namespace

void AdaptPrimaries(BVVector& red, BVVector& green, BVVector& blue, BVVector& black,
                    const BVVector& white, u32 method) {
  const BVVector d50 = BVColors::GetD50White();
  const BVPtr<BVWhiteXYZTrafo> adapt = BVNew<BVWhiteXYZTrafo>(white, d50, method);
  // Overwrites the caller's colours, the black included; who needs the measured values has to use
  // them before.
  for (BVVector* color : {&red, &green, &blue, &black}) *color = adapt->Apply(*color);
  // Fits the primaries to D50, so that full red, green and blue add up to the white of the
  // connection space.
  CalcRGB2XYZMatrix(red, green, blue, d50);
}

void SetPrimaryXYZTags(BVICCProfile& profile, const BVVector& red, const BVVector& green,
                       const BVVector& blue) {
  profile.SetXYZTag(FourCC("rXYZ"), red);
  profile.SetXYZTag(FourCC("gXYZ"), green);
  profile.SetXYZTag(FourCC("bXYZ"), blue);
}

void SetMonitorMatrixTags(BVICCProfile& profile, BVColorTrafo& model, u32 method,
                          bool useD50White) {
  const auto measure = [&model](const BVVector& rgb) { return model.Convert(kColorXYZ, rgb); };
  BVVector red = measure(BVColors::GetRGBRed()), green = measure(BVColors::GetRGBGreen());
  BVVector blue = measure(BVColors::GetRGBBlue()), black = measure(BVColors::GetRGBBlack());
  const BVVector white = measure(BVColors::GetRGBWhite());
  // Needs the white in cd/m2, neither adapted nor scaled to 100.
  SetLuminanceTag(profile, white);
  AdaptPrimaries(red, green, blue, black, white, method);
  SetPrimaryXYZTags(profile, red, green, blue);
  profile.SetXYZTag(FourCC("bkpt"), black);
  SetMediaWhiteTag(profile, useD50White ? BVColors::GetD50White() : white, true);
  // The same method as for the primaries, so that a reader can undo with this matrix what was done
  // to them.
  SetChadTag(profile, white, method);
}

void SetLuminanceTag(BVICCProfile& profile, const BVVector& white) {
  BVVector xyz = ConvertColor(kColorXYZ, white);
  // Version 4 wants only Y here, with X and Z at zero.
  if (profile.GetHeader().IsVersion4()) xyz[0] = xyz[2] = 0;
  AddXYZ(profile, FourCC("lumi"), xyz);
}

void SetMediaWhiteTag(BVICCProfile& profile, const BVVector& color, bool normalise) {
  profile.SetXYZTag(FourCC("wtpt"), normalise ? ScaleToWhite(color) : color);
}

void SetChadTag(BVICCProfile& profile, const BVVector& white, u32 method) {
  BVMatrix matrix(3, 3);
  matrix.SetIdentity();
  // Plain scaling of XYZ is not recorded as an adaptation; the tag then holds the identity.
  if (method != BVWhiteXYZTrafo::kScaleXYZ) {
    // Scaled to Y = 100 like D50, so that the matrix holds the change of tint alone. A white with
    // a Y of 200 would otherwise put a factor of one half into it.
    matrix =
        BVNew<BVWhiteXYZTrafo>(ScaleToWhite(white), BVColors::GetD50White(), method)->GetMatrix();
  }
  const BVPtr<BVChromaticAdaptationTag> tag = BVNew<BVChromaticAdaptationTag>(FourCC("chad"));
  tag->SetMatrix(matrix);
  profile.AddTag(tag);
}

void SetTRCTag(BVICCProfile& profile, const BVCurveLinearization& curve, u32 signature) {
  BVVector values = curve.GetValues();
  // Fewer than two values mean a curve without a table. It is sampled at i / 255, which includes
  // both ends, 0 and 1.
  if (values.GetDim() < 2) {
    values.SetDim(256);
    for (i32 i = 0; i < 256; ++i) values[i] = curve.Apply(i / 255.0);
  }
  profile.SetCurveTag(signature, values);
}

void SetTRCTags(BVICCProfile& profile, const BVColorLinearization& curves) {
  for (i32 i = 0; i < 3; ++i) SetTRCTag(profile, curves.GetCurve(i), kCurveTags[i]);
}

void SetTRCTagsFromGamma(BVICCProfile& profile, const BVVector& gamma) {
  for (i32 i = 0; i < 3; ++i) {
    // An exponent such as 2.2 is stored as a single number. Zero and negative codes have no such
    // short form, so their curve is built first and then sampled by SetTRCTag.
    if (gamma[i] > 0) {
      profile.SetCurveTag(kCurveTags[i], BVVector::Of(gamma[i]));
    } else {
      BVCurveLinearization curve;
      curve.SetGamma(gamma[i]);
      SetTRCTag(profile, curve, kCurveTags[i]);
    }
  }
}

void SetVcgtTag(BVICCProfile& profile, const BVGamma& gamma) {
  const BVPtr<BVICCGammaTag> tag = BVNew<BVICCGammaTag>(FourCC("vcgt"));
  tag->SetData(gamma.GetVcgtData());
  profile.AddTag(tag);
}
