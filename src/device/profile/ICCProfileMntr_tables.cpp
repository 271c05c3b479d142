// The tables of display profiles. They follow the model stage by stage, so that their grids hold
// only what its curves and its matrix leave.
#include <cmath>
#include <cstring>

#include "color/cie/XYZTrafoBase.h"
#include "color/curve/LinearizeGridPoints.h"
#include "color/space/Colors.h"
#include "device/monitor/MonitorTrafo.h"
#include "device/profile/ICCProfileMntr.h"
#include "device/profile/LutStages.h"
#include "math/linear/Algebra.h"

namespace {

constexpr i32 kFineCurve = 4096;  // dark colours need it behind a matrix
constexpr double kHighestXYZ = 200;

using CurvesPtr = BVPtr<BVColorLinearization>;

CurvesPtr NewInverse(const BVColorLinearization& curves) {
  const CurvesPtr inverse = BVNew<BVColorLinearization>(curves);
  inverse->InvertCurves();
  return inverse;
}

BVPtr<BVTrafo> NewAdaptation(const BVVector& white, u32 method) {
  return BVNew<BVWhiteXYZTrafo>(white, BVColors::GetD50White(), method);
}

// The tone curves of the model in front of a grid, which begins by undoing them.
void AddToneCurves(LutStages& stages, const BVMonitorTrafo& model, i32 gridSize) {
  const CurvesPtr curves = BVNew<BVColorLinearization>(model.GetCurves());
  BVLinearizeGridPoints(gridSize, kColorRGB, kColorXYZ).CurvesToGridIndex(*curves);
  stages.input.Append(curves);
  stages.grid.Append(NewInverse(*curves));
}

void AddA2B1(BVICCProfile& profile, BVMonitorTrafo& model, i32 gridSize, u32 method) {
  LutStages stages;
  AddToneCurves(stages, model, gridSize);
  stages.grid.Append(&model, false);
  stages.grid.Append(NewAdaptation(model.RGB2XYZ(BVColors::GetRGBWhite()), method));
  AddLutTag(profile, FourCC("A2B1"), kColorRGB, kColorXYZ, {gridSize, 256, 256}, stages);
}

// Of the matrix alone, without its black.
void GetAdaptedPrimaries(BVMonitorTrafo& model, u32 method, BVVector& red, BVVector& green,
                         BVVector& blue) {
  BVRGBXYZMatrixTrafo& matrix = model.GetMatrixTrafo();
  BVVector black = matrix.GetBlackPoint();
  matrix.GetPrimaries(red, green, blue);
  AdaptPrimaries(red, green, blue, black, matrix.GetWhitePoint(), method);
}

void AddA2B0(BVICCProfile& profile, BVMonitorTrafo& model, i32 gridSize, u32 method) {
  BVVector red, green, blue;
  GetAdaptedPrimaries(model, method, red, green, blue);
  const BVPtr<BVRGBXYZMatrixTrafo> matrix = BVNew<BVRGBXYZMatrixTrafo>(kColorRGB, kColorXYZ);
  matrix->SetPrimaries(red, green, blue);

  LutStages stages;
  AddToneCurves(stages, model, gridSize);
  stages.grid.Append(BVNew<BVColorLinearization>(model.GetPreLinearization()));
  if (model.GetLut()) stages.grid.Append(model.GetLut(), false);
  stages.grid.Append(BVNew<BVColorLinearization>(model.GetCurves()));
  stages.grid.Append(matrix);
  if (profile.GetHeader().IsVersion4()) {
    stages.output.Append(BVNew<BVZeroToICC4PerceptualBlackPointTrafo>());
  }
  AddLutTag(profile, FourCC("A2B0"), kColorRGB, kColorXYZ, {gridSize, 256, 256}, stages);
}

// From scaled XYZ to the amounts of the primaries.
BVMatrix MakeInverseMatrix(const BVVector& red, const BVVector& green, const BVVector& blue) {
  BVMatrix matrix(3, 3);
  matrix.SetColumn(0, red);
  matrix.SetColumn(1, green);
  matrix.SetColumn(2, blue);
  return Invert(matrix / kHighestXYZ);
}

// What a display shows, as light of its three primaries. A matrix has no place for the black: it is
// a little of each of them, with which the curves begin.
struct DisplayLight {
  DisplayLight(BVMonitorTrafo& model, u32 method, i32 samples);

  BVVector red, green, blue;
  BVColorLinearization curves;
};

// Programs sample the inverse of a curve in 4096 places. One of them shall be where the curve
// starts, or just below it in 16 bits, so that black leads back to no light at all.
double RoundOffset(double offset) {
  constexpr double kSteps = kFineCurve - 1, kLargest = 65535;
  const double step = std::round(offset / (1 + offset) * kSteps);
  const double start = std::ceil(step * kLargest / kSteps) / kLargest;
  return start / (1 - start);
}

DisplayLight::DisplayLight(BVMonitorTrafo& model, u32 method, i32 samples)
    : curves(model.GetCurves()) {
  const BVPtr<BVTrafo> adaptation = NewAdaptation(model.RGB2XYZ(BVColors::GetRGBWhite()), method);
  const auto measure = [&](const BVVector& rgb) { return adaptation->Apply(model.RGB2XYZ(rgb)); };
  const BVVector black = measure(BVColors::GetRGBBlack());
  red = measure(BVColors::GetRGBRed()) - black;
  green = measure(BVColors::GetRGBGreen()) - black;
  blue = measure(BVColors::GetRGBBlue()) - black;
  CalcRGB2XYZMatrix(red, green, blue, BVColors::GetD50White() - black);
  BVVector offset = MakeInverseMatrix(red, green, blue) * (black / kHighestXYZ);
  for (i32 i = 0; i < 3; ++i) offset[i] = RoundOffset(offset[i]);
  red *= 1 + offset[0];
  green *= 1 + offset[1];
  blue *= 1 + offset[2];
  for (i32 i = 0; i < 3 && offset.GetSum() > 0; ++i) {
    BVCurveLinearization& curve = curves.GetCurve(i);
    curve.Resample(samples);
    BVVector values = curve.GetValues();
    values += offset[i];
    values /= 1 + offset[i];
    curve.SetValues(values);
  }
}

BVPtr<BVICCLutTag> AddB2A1(BVICCProfile& profile, BVMonitorTrafo& model, i32 gridSize, u32 method) {
  const DisplayLight light(model, method, kFineCurve);
  LutStages stages;
  stages.input.Append(NewInverse(light.curves));
  if (model.GetInverseLut()) stages.grid.Append(model.GetInverseLut(), false);
  stages.output.Append(NewInverse(model.GetPreLinearization()));
  const BVPtr<BVICCLutTag> tag =
      AddLutTag(profile, FourCC("B2A1"), kColorXYZ, kColorRGB, {gridSize, kFineCurve, 256}, stages);
  tag->SetMatrix(MakeInverseMatrix(light.red, light.green, light.blue));
  return tag;
}

// Differs from the colorimetric one only in front of the grid.
void AddB2A0(BVICCProfile& profile, BVMonitorTrafo& model, const BVICCLutTag& colorimetric,
             u32 method) {
  BVVector red, green, blue;
  GetAdaptedPrimaries(model, method, red, green, blue);
  LutStages stages;
  if (profile.GetHeader().IsVersion4()) {
    // Scaling between two blacks is the same for the amounts of the primaries as it is for XYZ.
    const auto newMatrix = [&](u32 srcType, u32 dstType) {
      const BVPtr<BVRGBXYZMatrixTrafo> matrix = BVNew<BVRGBXYZMatrixTrafo>(srcType, dstType);
      matrix->SetPrimaries(red, green, blue);
      return matrix;
    };
    stages.input.Append(newMatrix(kColorRGB, kColorXYZ));
    stages.input.Append(BVNew<BVICC4ToZeroPerceptualBlackPointTrafo>());
    stages.input.Append(newMatrix(kColorXYZ, kColorRGB));
  }
  stages.input.Append(NewInverse(model.GetCurves()));
  const BVICCLutTag::Shape shape = colorimetric.GetShape();
  const BVPtr<BVICCLutTag> tag =
      AddLutTag(profile, FourCC("B2A0"), kColorXYZ, kColorRGB,
                {shape.gridSize, shape.inputEntries, shape.outputEntries}, stages);
  const auto copy = [&](BVICCLutTag::Table table, i64 samples) {
    std::memcpy(tag->EditTable(table), colorimetric.GetTable(table),
                sizeof(u16) * static_cast<u64>(samples));
  };
  copy(BVICCLutTag::kGrid, shape.outputs * shape.GetGridPointCount());
  copy(BVICCLutTag::kOutputCurves, i64{shape.outputs} * shape.outputEntries);
  tag->SetMatrix(MakeInverseMatrix(red, green, blue));
}

}  // namespace

void SetMonitorLightTags(BVICCProfile& profile, BVMonitorTrafo& model, u32 method) {
  constexpr i32 kSamples = 256;
  const DisplayLight light(model, method, kSamples);
  SetPrimaryXYZTags(profile, light.red, light.green, light.blue);
  SetTRCTags(profile, light.curves);
}

void SetMonitorLutTags(BVICCProfile& profile, BVMonitorTrafo& model, i32 gridSize, u32 method) {
  AddA2B1(profile, model, gridSize, method);
  const BVPtr<BVICCLutTag> tag = AddB2A1(profile, model, gridSize, method);
  AddA2B0(profile, model, gridSize, method);
  AddB2A0(profile, model, *tag, method);
}
