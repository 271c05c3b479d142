/*
 * Converts between RGB and XYZ with a curve per channel on the RGB side of a matrix, and sets
 * these curves from a gamma, a middle gray or measured colours. The standard spaces fill in
 * primaries, white, black and curve from a table. Wherever curves are derived, the matrix of the
 * base class is used alone, since it yields the linear values they must reach.
 */
#include "color/space/RGBXYZCurveTrafo.h"

#include "color/space/Colors.h"

namespace {

// The XYZ of the primaries, and a gamma or the code of a curve.
constexpr struct {
  // The rows follow the order of BVStandardRGBTrafo::Space, whose values index them. The first has
  // no primaries, as SetStandardSpace converts those from RGB.
  double red[3], green[3], blue[3], gamma;
} kSpaces[] = {
    {{}, {}, {}, 2.0},
    {{65.03, 32.03, 0}, {17.8, 60.21, 6.78}, {13.59, 7.77, 75.71}, 1.8},
    {{60.97, 31.11, 1.95}, {20.53, 62.57, 6.09}, {14.92, 6.32, 74.46}, 2.2},
    {{43.61, 22.25, 1.39},
     {38.51, 71.69, 9.71},
     {14.31, 6.06, 71.41},
     BVCurveLinearization::kDecodeTransfer},
    {{65.03, 32.03, 0},
     {17.8, 60.21, 6.78},
     {13.59, 7.77, 75.71},
     BVCurveLinearization::kLightnessToLuminance},
    {{67.13, 30.33, 0}, {17.46, 66.38, 4.07}, {11.83, 3.29, 78.42}, 2.2},
};

}  // namespace

BVRGBXYZCurveTrafo::BVRGBXYZCurveTrafo(u32 srcType, u32 dstType)
    : BVRGBXYZMatrixTrafo(srcType, dstType), curves_(kColorRGB) {
  curves_.SetGamma(2);
}

BVVector BVRGBXYZCurveTrafo::RGB2XYZ(const BVVector& rgb) {
  return BVRGBXYZMatrixTrafo::RGB2XYZ(curves_.ApplyCurves(rgb));
}

BVVector BVRGBXYZCurveTrafo::XYZ2RGB(const BVVector& xyz) {
  // The reverse order of RGB2XYZ: the matrix gives linear values, and only these can go through
  // the inverse curves.
  return curves_.ApplyInverseCurves(BVRGBXYZMatrixTrafo::XYZ2RGB(xyz));
}

void BVRGBXYZCurveTrafo::SetCurve(const BVCurveLinearization& curve) {
  for (i32 i = 0; i < 3; ++i) curves_.GetCurve(i) = curve;
}

void BVRGBXYZCurveTrafo::SetGammaFromGray(const BVVector& color) {
  // Called on the base class by name, as the override would also apply the inverse of the old
  // curves.
  const BVVector linear = BVRGBXYZMatrixTrafo::XYZ2RGB(Convert(kColorXYZ, color));
  for (i32 i = 0; i < 3; ++i) curves_.GetCurve(i).SetGammaFromMidValue(linear.Get(i) / 255);
}

void BVRGBXYZCurveTrafo::SetMidGamma(double value) {
  // The value is what one half becomes, on a scale of 0 to 1: 0.25 gives a gamma of 2, since 0.5 *
  // 0.5 = 0.25.
  for (i32 i = 0; i < 3; ++i) curves_.GetCurve(i).SetGammaFromMidValue(value);
}

void BVRGBXYZCurveTrafo::FitCurves(const BVMatrix& rgbPoints, const BVMatrix& points) {
  constexpr i32 kTableSize = 256;
  BVMatrix linear(3, points.GetCols());
  for (i32 i = 0; i < points.GetCols(); ++i) {
    linear.SetColumn(i, BVRGBXYZMatrixTrafo::XYZ2RGB(Convert(kColorXYZ, points.GetColumn(i))));
  }
  for (i32 i = 0; i < 3; ++i) {
    // Row i holds channel i of all colours. Both sides are divided by 255, so the curve runs from
    // 0..1 to 0..1.
    curves_.GetCurve(i).SetFromPointsGamma(rgbPoints.GetRow(i) / 255, linear.GetRow(i) / 255,
                                           kTableSize);
  }
}

BVStandardRGBTrafo::BVStandardRGBTrafo(u32 srcType, u32 dstType, i32 space)
    : BVRGBXYZCurveTrafo(srcType, dstType) {
  SetStandardSpace(space);
}

void BVStandardRGBTrafo::SetStandardSpace(i32 space) {
  // Checked before the number is used as an index into the table.
  if (space < kPlainRGB || space > kBetaRGB) BVRaise(BVError::ArgErr, "BVAddRGBTrafo", 1123);
  const auto& values = kSpaces[space];
  SetBlackPoint(BVColors::GetXYZBlack());
  if (space == kPlainRGB) {
    SetPrimaries(ConvertColor(kColorXYZ, BVColors::GetRGBRed()),
                 ConvertColor(kColorXYZ, BVColors::GetRGBGreen()),
                 ConvertColor(kColorXYZ, BVColors::GetRGBBlue()));
  } else {
    SetPrimaries(BVVector(3, kColorXYZ, values.red), BVVector(3, kColorXYZ, values.green),
                 BVVector(3, kColorXYZ, values.blue));
  }
  // The rounded primaries meet the white only roughly, with 43.61 + 38.51 + 14.31 = 96.43 as the X
  // of kSRGB, so it is set on its own.
  SetWhitePoint(BVColors::GetD50White());
  BVCurveLinearization curve;
  curve.SetGamma(values.gamma);
  SetCurve(curve);
}
