/*
 * Models an additive RGB device as a matrix with a black offset and keeps that matrix in step with
 * four points in XYZ: red, green, blue and black. A change of the points ends by handing them to
 * the converter, which works out a matrix and its inverse; conversions between RGB and XYZ then
 * need only the converter and the clip flags. White is not stored but follows from the four
 * points. A converter has to be set before a colour can pass from RGB to XYZ or back.
 */
#include "color/space/RGBXYZTrafo.h"

#include <algorithm>

#include "color/cie/Spectra.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"
#include "math/linear/Algebra.h"
#include "math/linear/PointSet.h"

namespace {

constexpr char kSource[] = "BVAddRGBTrafo";

void Multiply(const BVMatrix& matrix, double* color) {
  const double* m = matrix.GetData();
  // The inputs are copied first, because color is overwritten channel by channel while all three
  // are still needed.
  const double a = color[0], b = color[1], c = color[2];
  for (i32 i = 0; i < 3; ++i) color[i] = m[3 * i] * a + m[3 * i + 1] * b + m[3 * i + 2] * c;
}

// Takes the column of points at the index where rgbPoints comes nearest to rgb, so both matrices
// need the same order of columns. A chart without a pure blue will do: (0, 0, 250) can serve for
// (0, 0, 255).
BVVector FindPoint(const BVMatrix& rgbPoints, const BVMatrix& points, const BVVector& rgb) {
  return points.GetColumn(FindNearestColumn(rgbPoints, rgb));
}

}  // namespace

BVRGBXYZMatrixOffsetTrafo::BVRGBXYZMatrixOffsetTrafo() : matrix_(3, 3), inverse_(3, 3) {
  matrix_.SetIdentity();
  inverse_.SetIdentity();
}

void BVRGBXYZMatrixOffsetTrafo::InitFromPoints(const BVMatrix& rgbPoints,
                                               const BVMatrix& xyzPoints) {
  BVVector red = FindPoint(rgbPoints, xyzPoints, BVColors::GetRGBRed());
  BVVector green = FindPoint(rgbPoints, xyzPoints, BVColors::GetRGBGreen());
  BVVector blue = FindPoint(rgbPoints, xyzPoints, BVColors::GetRGBBlue());
  const BVVector black = FindPoint(rgbPoints, xyzPoints, BVColors::GetRGBBlack());
  // Each primary contains the black, so their sum holds it three times and two are taken off. A
  // white among the points is not read.
  const BVVector white = red + green + blue - 2 * black;
  // Has to run before offset_ is read, since the class decides here which black the matrix starts
  // from.
  SetBlack(black, white);
  const BVVector offset(3, kColorXYZ, offset_);
  for (BVVector* primary : {&red, &green, &blue}) *primary -= offset;
  // If SetBlack chose an offset other than the black, the primaries above it do not yet add up to
  // the white above it. The scaling closes that gap, so that 255 in each channel gives the white.
  CalcRGB2XYZMatrix(red, green, blue, white - offset);
  BVMatrix matrix(3, 3);
  matrix.SetColumn(0, red);
  matrix.SetColumn(1, green);
  matrix.SetColumn(2, blue);
  // The columns hold the light at 255, and one step of RGB gives 1/255 of it.
  matrix /= 255;
  inverse_ = Invert(matrix);
  matrix_ = matrix;
}

void BVRGBXYZMatrixOffsetTrafo::SetBlack(const BVVector& black, const BVVector&) {
  std::copy_n(black.GetData(), 3, offset_);
}

void BVRGBXYZMatrixOffsetTrafo::RGB2XYZ(double* color) const {
  Multiply(matrix_, color);
  for (i32 i = 0; i < 3; ++i) color[i] += offset_[i];
}

void BVRGBXYZMatrixOffsetTrafo::XYZ2RGB(double* color) const {
  // The offset was added after the matrix and so comes off before the inverse.
  for (i32 i = 0; i < 3; ++i) color[i] -= offset_[i];
  Multiply(inverse_, color);
}

void BVRGBXYZMatrixBPCTrafo::SetBlack(const BVVector& black, const BVVector& white) {
  // The offset gets the tint of white and the sum of black: a black of (0.3, 0.2, 0.5) sums to 1
  // and a white of (90, 95, 100) to 285, which gives about (0.316, 0.333, 0.351).
  const BVVector neutral = white * (black.GetSum() / white.GetSum());
  std::copy_n(neutral.GetData(), 3, offset_);
  std::copy_n(black.GetData(), 3, black_);
  std::copy_n(white.GetData(), 3, white_);
}

// Both blacks have the same sum, by which the shift is weighted: one way undoes the other.
void BVRGBXYZMatrixBPCTrafo::RGB2XYZ(double* color) const {
  BVRGBXYZMatrixOffsetTrafo::RGB2XYZ(color);
  ApplyBlackShift(color, offset_, black_, white_);
}

void BVRGBXYZMatrixBPCTrafo::XYZ2RGB(double* color) const {
  // The shift was the last step of RGB2XYZ, so it is undone first, with the two blacks exchanged.
  ApplyBlackShift(color, black_, offset_, white_);
  BVRGBXYZMatrixOffsetTrafo::XYZ2RGB(color);
}

// The conversion of BVColorTrafo is called by name, because RGB2XYZ of this class raises an error
// while converter_ is empty.
BVRGBXYZBaseTrafo::BVRGBXYZBaseTrafo(u32 srcType, u32 dstType)
    : BVColorTrafo(srcType, dstType),
      red_(BVColorTrafo::RGB2XYZ(BVColors::GetRGBRed())),
      green_(BVColorTrafo::RGB2XYZ(BVColors::GetRGBGreen())),
      blue_(BVColorTrafo::RGB2XYZ(BVColors::GetRGBBlue())),
      black_(BVColors::GetXYZBlack()) {}

// A type of 0 is settled by the type of the colour itself. If that is neither RGB nor
// colorimetric, the 0 goes on to BVColorTrafo.
BVVector BVRGBXYZBaseTrafo::Convert(u32 type, const BVVector& color) {
  const u32 from = color.GetType();
  if (!type && from == kColorRGB) {
    type = kColorXYZ;
  } else if (!type && BVColors::IsCIEType(from)) {
    type = kColorRGB;
  }
  // These two are the ways of every pixel.
  if (from == kColorRGB && type == kColorXYZ) return RGB2XYZ(color);
  if (from == kColorXYZ && type == kColorRGB) return XYZ2RGB(color);
  return BVColorTrafo::Convert(type, color);
}

BVVector BVRGBXYZBaseTrafo::RGB2XYZ(const BVVector& rgb) {
  if (!converter_) BVRaise(BVError::UndefProc, kSource, 177, "The RGB model has no arithmetic");
  double color[3] = {rgb.Get(0), rgb.Get(1), rgb.Get(2)};
  if (clipsRGB_) {
    for (double& value : color) value = std::clamp(value, 0.0, 255.0);
  }
  converter_->RGB2XYZ(color);
  if (clipsXYZ_) {
    for (double& value : color) value = std::clamp(value, 0.0, 200.0);
  }
  return BVVector(3, kColorXYZ, color);
}

BVVector BVRGBXYZBaseTrafo::XYZ2RGB(const BVVector& xyz) {
  if (!converter_) BVRaise(BVError::UndefProc, kSource, 197, "The RGB model has no arithmetic");
  double color[3] = {xyz.Get(0), xyz.Get(1), xyz.Get(2)};
  if (clipsXYZ_) {
    for (double& value : color) value = std::clamp(value, 0.0, 200.0);
  }
  converter_->XYZ2RGB(color);
  if (clipsRGB_) {
    for (double& value : color) value = std::clamp(value, 0.0, 255.0);
  }
  return BVVector(3, kColorRGB, color);
}

// Hands out this very object, so a later change of the model reaches every thread that works with
// it.
BVPtr<BVTrafo> BVRGBXYZBaseTrafo::CloneForThread() {
  return BVPtr<BVTrafo>(this, false);
}

// The converter is fitted in place to the points held now. One that two models share would follow
// whichever of them changed last.
void BVRGBXYZBaseTrafo::SetRGBXYZTrafo(BVPtr<BVRGBXYZTrafo> converter) {
  converter_ = converter;
  UpdateMatrix();
}

void BVRGBXYZBaseTrafo::GetPrimaries(BVVector& red, BVVector& green, BVVector& blue) const {
  red = red_;
  green = green_;
  blue = blue_;
}

BVVector BVRGBXYZBaseTrafo::GetWhitePoint() const {
  return red_ + green_ + blue_ - 2 * black_;
}

void BVRGBXYZBaseTrafo::SetFromTrafo(BVColorTrafo& trafo) {
  const auto convert = [&trafo](const BVVector& rgb) { return trafo.Convert(kColorXYZ, rgb); };
  // All corners are read before the first setter has changed anything, so trafo may even be this
  // model.
  const BVVector white = convert(BVColors::GetRGBWhite()), black = convert(BVColors::GetRGBBlack());
  SetPrimaries(convert(BVColors::GetRGBRed()), convert(BVColors::GetRGBGreen()),
               convert(BVColors::GetRGBBlue()));
  SetBlackPoint(black);
  // White comes last because it scales everything else, the black too. If the points so far imply
  // a white with a sum of 280.6 and this one sums to 277, the black shrinks by 277 / 280.6.
  SetWhitePoint(white);
}

void BVRGBXYZBaseTrafo::SetFromMeasurements(const BVMatrix& rgbPoints, const BVMatrix& xyzPoints) {
  const auto find = [&](const BVVector& rgb) { return FindPoint(rgbPoints, xyzPoints, rgb); };
  const BVVector white = find(BVColors::GetRGBWhite()), black = find(BVColors::GetRGBBlack());
  SetPrimaries(find(BVColors::GetRGBRed()), find(BVColors::GetRGBGreen()),
               find(BVColors::GetRGBBlue()));
  SetBlackPoint(black);
  SetWhitePoint(white);
}

void BVRGBXYZBaseTrafo::SetPrimaries(const BVVector& red, const BVVector& green,
                                     const BVVector& blue) {
  // All three colours go through the present model before a field changes, so an error in one
  // conversion leaves the points as they were.
  const BVVector newRed = Convert(kColorXYZ, red), newGreen = Convert(kColorXYZ, green);
  blue_ = Convert(kColorXYZ, blue);
  red_ = newRed;
  green_ = newGreen;
  UpdateMatrix();
}

void BVRGBXYZBaseTrafo::SetBlackPoint(const BVVector& color) {
  // Handing over the present white keeps it fixed while the primaries are fitted to the new black.
  ScalePrimaries(GetWhitePoint(), Convert(kColorXYZ, color));
}

void BVRGBXYZBaseTrafo::SetWhitePoint(const BVVector& color) {
  const BVVector white = ConvertColor(kColorXYZ, color);
  // The black follows by the ratio of the sums: twice the white gives twice the black.
  ScalePrimaries(white, black_ * (white.GetSum() / GetWhitePoint().GetSum()));
}

void BVRGBXYZBaseTrafo::SetWhiteTemperature(double kelvin) {
  SetWhitePoint(CalcWhiteFromTemperature(kelvin, GetObserver2Table()));
}

void BVRGBXYZBaseTrafo::AdaptWhitePoint(const BVVector& color, u32 method) {
  // Built before the loop, since GetWhitePoint is worked out from the points that the loop
  // changes.
  BVWhiteXYZTrafo adaptation(GetWhitePoint(), color, method);
  for (BVVector* point : {&red_, &green_, &blue_, &black_}) *point = adaptation.Apply(*point);
  // The loop touches only the fields. This call makes the points add up to the new white and
  // refits the converter.
  SetWhitePoint(color);
}

// The scaled parts add up to white - black, so the fields add up to white + 2 * black, from which
// GetWhitePoint gives white again. The fields are written last: primaries on a line raise the
// error before any of them changes.
void BVRGBXYZBaseTrafo::ScalePrimaries(const BVVector& white, const BVVector& black) {
  BVVector red = red_ - black, green = green_ - black, blue = blue_ - black;
  CalcRGB2XYZMatrix(red, green, blue, white - black);
  red_ = red + black;
  green_ = green + black;
  blue_ = blue + black;
  black_ = black;
  UpdateMatrix();
}

void BVRGBXYZBaseTrafo::UpdateMatrix() {
  // Points can be set without a converter; SetRGBXYZTrafo fits it to them later.
  if (!converter_) return;
  BVMatrix rgb(3, 5, kColorRGB), xyz(3, 5, kColorXYZ);
  const BVVector rgbColumns[] = {BVColors::GetRGBBlack(), BVColors::GetRGBRed(),
                                 BVColors::GetRGBGreen(), BVColors::GetRGBBlue(),
                                 BVColors::GetRGBWhite()};
  // The order must match rgbColumns, as the converter pairs the columns by their index.
  const BVVector xyzColumns[] = {black_, red_, green_, blue_, GetWhitePoint()};
  for (i32 i = 0; i < 5; ++i) {
    rgb.SetColumn(i, rgbColumns[i]);
    xyz.SetColumn(i, xyzColumns[i]);
  }
  converter_->InitFromPoints(rgb, xyz);
}

BVRGBXYZMatrixTrafo::BVRGBXYZMatrixTrafo(u32 srcType, u32 dstType)
    : BVRGBXYZBaseTrafo(srcType, dstType) {
  // The base already has its starting points here, so the converter is fitted at once.
  SetRGBXYZTrafo(BVNew<BVRGBXYZMatrixBPCTrafo>());
}

void CalcRGB2XYZMatrix(BVVector& red, BVVector& green, BVVector& blue, const BVVector& white) {
  BVVector* const primaries[] = {&red, &green, &blue};
  BVMatrix matrix(3, 3);
  for (i32 i = 0; i < 3; ++i) matrix.SetColumn(i, ConvertColor(kColorXYZ, *primaries[i]));
  // Solves for the three factors with which the columns add up to the white. A red with a Y of 30
  // that has to contribute 21.26 gets about 0.709. An error of Invert comes before any primary is
  // overwritten.
  const BVVector factors = Invert(matrix) * ConvertColor(kColorXYZ, white);
  for (i32 i = 0; i < 3; ++i) {
    BVVector scaled = matrix.GetColumn(i) * factors.Get(i);
    scaled.SetType(kColorXYZ);
    *primaries[i] = ConvertColor(primaries[i]->GetType(), scaled);
  }
}
