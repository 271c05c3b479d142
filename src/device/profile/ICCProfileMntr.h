// Profiles of RGB devices by primaries and tone curves: displays and working spaces.
//
// Everything is adapted to the D50 of the connection space; for the methods see BVWhiteXYZTrafo.
#pragma once

#include "icc/profile/ICCProfile.h"

class BVColorTrafo;
class BVGamma;
class BVMonitorTrafo;

class BVICCProfileMntr : public BVICCProfile {
 public:
  BVICCProfileMntr() = default;  // the header of an empty profile is that of a display
};

// Primaries, white, black, luminance and adaptation of a device, from a model that converts RGB.
// The white is stored as measured, with Y = 100, or as D50.
void SetMonitorMatrixTags(BVICCProfile& profile, BVColorTrafo& model, u32 method, bool useD50White);

// The single steps. Colours are XYZ of any colorimetric type.
void AdaptPrimaries(BVVector& red, BVVector& green, BVVector& blue, BVVector& black,
                    const BVVector& white, u32 method);
void SetPrimaryXYZTags(BVICCProfile& profile, const BVVector& red, const BVVector& green,
                       const BVVector& blue);
void SetLuminanceTag(BVICCProfile& profile, const BVVector& white);  // in cd/m2
void SetMediaWhiteTag(BVICCProfile& profile, const BVVector& color, bool normalise);
void SetChadTag(BVICCProfile& profile, const BVVector& white, u32 method);

// A table of samples is stored as it is, any other curve with 256 samples.
void SetTRCTag(BVICCProfile& profile, const BVCurveLinearization& curve, u32 signature);
void SetTRCTags(BVICCProfile& profile, const BVColorLinearization& curves);
// One number for each channel: an exponent, or a code of BVCurveLinearization for 0 and below.
void SetTRCTagsFromGamma(BVICCProfile& profile, const BVVector& gamma);

// Primaries and tone curves that begin with the black of the display, as Little CMS and others read
// them.
void SetMonitorLightTags(BVICCProfile& profile, BVMonitorTrafo& model, u32 method);

// Tables in both directions, the colorimetric ones and the perceptual ones. Only with them does a
// profile hold more of a display than its primaries and tone curves.
void SetMonitorLutTags(BVICCProfile& profile, BVMonitorTrafo& model, i32 gridSize, u32 method);

void SetVcgtTag(BVICCProfile& profile, const BVGamma& gamma);  // what the video card shall load
