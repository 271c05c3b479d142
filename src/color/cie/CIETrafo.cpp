/*
 * Converts colours between XYZ, its relatives such as Lab, Luv and JCh, spectra, densities and
 * colour temperature. Convert loads a colour into a work buffer and calls Step until the wanted
 * type is reached, with XYZ as the junction between the colorimetric types and the spectra.
 * Illuminant, observer and white are shared by all steps, and each setter keeps them consistent
 * with one another. The functions at the end use one shared converter or are formulas of their
 * own, such as DIN99 and the mixing of reflectances.
 */
#include "color/cie/CIETrafo.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "color/cie/CIECAM02Model.h"
#include "color/cie/CIEFormulas.h"
#include "color/cie/LcsConversion.h"
#include "color/cie/Spectra.h"
#include "color/cie/SpectraTables.h"
#include "color/cie/XYZ2Emission.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

constexpr char kSource[] = "BVCIETrafo";

// Exact, so that white is 100, 0, 0 in Lab and not a rounding error beside it.
const BVVector& GetUsualWhite() {
  static const BVVector white = BVColors::GetD50White();
  return white;
}

// Types that describe a colour by itself, without a spectrum.
bool IsColorimetric(u32 type) {
  // A spectrum on its way to one of these has to pass through XYZ. Temperature is not among them,
  // so callers that allow it ask for it separately.
  switch (type) {
    case kColorXYZ:
    case kColorXYZNorm:
    case kColorYuv:
    case kColorYxy:
    case kColorLab:
    case kColorLabX:
    case kColorLCh:
    case kColorLuv:
    case kColorLChuv:
    case kColorJCh:
    case kColorJab:
    case kColorLcs:
    case kColorLcsh:
      return true;
    default:
      return false;
  }
}

BVCIECAM02Model GetAppearanceModel(const BVVector& white, const BVVector& conditions) {
  // The usual white with default conditions is set up once; any other pair costs a new model at
  // each call.
  static const BVCIECAM02Model usual = MakeCIECAM02Model(GetUsualWhite(), BVVector());
  return conditions.GetDim() == 0 && white == GetUsualWhite()
             ? usual
             : MakeCIECAM02Model(white, conditions);
}

void XYZ2Luv(const double* white, double* color) {
  const double x = color[0], y = color[1], z = color[2];
  const double sum = x + 15 * y + 3 * z, whiteSum = white[0] + 15 * white[1] + 3 * white[2];
  const double lightness = 116 * LabCurve(y / white[1]) - 16;
  color[0] = lightness;
  // Near black the chromaticity would be a quotient of tiny numbers, so the colour counts as
  // neutral.
  if (sum <= 0.001) {
    color[1] = color[2] = 0;
  } else {
    color[1] = 13 * lightness * (4 * x / sum - 4 * white[0] / whiteSum);
    color[2] = 13 * lightness * (9 * y / sum - 9 * white[1] / whiteSum);
  }
}

void Luv2XYZ(const double* white, double* color) {
  const double lightness = color[0];
  const double whiteSum = white[0] + 15 * white[1] + 3 * white[2];
  const double y = white[1] * InverseLabCurve((lightness + 16) / 116);
  // With X = 0 and Z = -5Y the sum X + 15Y + 3Z is 0, which XYZ2Luv reads as neutral again, while
  // Y keeps the lightness.
  double x = 0, z = -5 * y;
  if (lightness >= 0.01) {
    const double u = color[1] / (13 * lightness) + 4 * white[0] / whiteSum;
    const double v = color[2] / (13 * lightness) + 9 * white[1] / whiteSum;
    // From u = 4X / sum and v = 9Y / sum follows X = 9Y * u / (4v); Z is what remains of the sum.
    x = 9 * y * u / (4 * v);
    z = (9 * y / v - x - 15 * y) / 3;
  }
  color[0] = x;
  color[1] = y;
  color[2] = z;
}

void XYZ2Yxy(double* color) {
  const double x = color[0], y = color[1], sum = x + y + color[2];
  color[0] = y;
  // A colour without light gets the chromaticity of equal energy, as 0 / 0 would be NaN.
  color[1] = sum < 0.001 ? 1.0 / 3 : x / sum;
  color[2] = sum < 0.001 ? 1.0 / 3 : y / sum;
}

void Yxy2XYZ(double* color) {
  // The limit keeps the divisions below finite when y is 0.
  const double luminance = color[0], x = color[1], y = std::max(color[2], 0.001);
  color[0] = x * luminance / y;
  color[1] = luminance;
  color[2] = (1 - x - y) * luminance / y;
}

void XYZ2Yuv(double* color) {
  const double x = color[0], y = color[1], sum = x + 15 * y + 3 * color[2];
  color[0] = y;
  color[1] = sum == 0 ? 1.0 / 3 : 4 * x / sum;
  color[2] = sum == 0 ? 1.0 / 3 : 9 * y / sum;
}

void Yuv2XYZ(double* color) {
  const double luminance = color[0], u = color[1], v = color[2];
  color[0] = 0;
  color[1] = luminance;
  color[2] = -5 * luminance;
  // With v = 0 the sum cannot be found from Y, and the values set above remain.
  if (v != 0) {
    const double sum = 9 * luminance / v;
    color[0] = sum * u / 4;
    color[2] = (sum - color[0] - 15 * luminance) / 3;
  }
}

// Robertson's method: the colour lies between two lines of equal temperature. 0 outside all of
// them.
double CalcTemperature(const double* xyz) {
  if (xyz[0] < 1e-20 || xyz[1] < 1e-20 || xyz[2] < 1e-20) return 0;
  const double sum = xyz[0] + 15 * xyz[1] + 3 * xyz[2];
  // These are the coordinates of 1960, in which the lines are given: v has the factor 6, not the 9
  // of Luv.
  const double u = 4 * xyz[0] / sum, v = 6 * xyz[1] / sum;
  // The first line is that of an infinite temperature.
  const auto getReciprocal = [](const BVIsotemperatureLine& line) {
    // A reciprocal of 0 is replaced by the smallest normal number, so that its inverse stays
    // finite.
    return std::max(line.megakelvin * 1e-6, std::numeric_limits<double>::min());
  };
  double last = 0;
  for (i32 i = 0; i < kIsotemperatureLineCount; ++i) {
    const BVIsotemperatureLine& line = kIsotemperatureLines[i];
    const double distance =
        ((v - line.v) - line.slope * (u - line.u)) / std::sqrt(1 + line.slope * line.slope);
    // A change of sign means that the colour lies between this line and the one before, so the
    // first line has nothing to compare with.
    if (i > 0 && (distance < 0) != (last < 0)) {
      const double from = getReciprocal(kIsotemperatureLines[i - 1]), to = getReciprocal(line);
      // Interpolates in reciprocal temperature. With distances 0.003 and -0.001 the colour lies
      // 0.003 / 0.004 = 0.75 of the way to the second line.
      return 1 / (from + last / (last - distance) * (to - from));
    }
    last = distance;
  }
  return 0;
}

// The target type must be Lab or XYZ: whatever is not Lab is computed as XYZ.
BVVector ConvertLab(u32 type, const double* values, const double* white) {
  double result[3];
  if (type == kColorLab) {
    XYZ2Lab(values, white, result);
  } else {
    Lab2XYZ(values, white, result);
  }
  return BVVector(3, type, result[0], result[1], result[2]);
}

}  // namespace

// A colour on its way through the steps. The buffer has room for a whole spectrum, so each step
// can change type and length in place.
struct BVCIETrafo::Work {
  u32 type;
  double values[kSpectrumSize];

  void Load(const BVVector& color) {
    type = color.GetType();
    const i32 count = BVColors::GetChannelCount(type), dim = color.GetDim();
    // A spectrum must have its exact length. Other colours may be longer than their type needs,
    // and the rest is ignored, but never shorter.
    if (count == kSpectrumSize && dim != count) BVRaise(BVError::DimMismatch, kSource, __LINE__);
    if (dim < count) BVRaise(BVError::IndexError, kSource, __LINE__);
    std::copy_n(color.GetData(), std::min(count, kSpectrumSize), values);
  }
  void Set(u32 newType, const BVVector& color) {
    // The type is the one given here, not that of the vector, whose values must fit into the
    // buffer.
    type = newType;
    std::copy_n(color.GetData(), color.GetDim(), values);
  }
};

BVCIETrafo::BVCIETrafo(u32 srcType, u32 dstType)
    : illuminant_(GetD50Spectrum()),
      white_(GetUsualWhite()),
      observer_(GetObserver2Table()),
      srcType_(srcType),
      dstType_(dstType) {}

void BVCIETrafo::SetIlluminant(const BVVector& spectrum, double y) {
  if (spectrum.GetType() != kColorEmission) BVRaise(BVError::WrongDataType, kSource, 2515);
  // A y of 0 or less means that the spectrum is taken as it is, without scaling.
  const BVVector scaled = y > 0 ? NormalizeSpectrum(spectrum, observer_, y) : spectrum;
  BVVector white = observer_ * scaled;
  // Every later colour is divided by the white.
  if (!(white.Get(1) > 0) || !std::isfinite(white.Get(1))) {
    BVRaise(BVError::ArgErr, kSource, 2515, "The illuminant has no light");
  }
  white.SetType(kColorXYZ);
  // Assigned only after the checks, so that a refused spectrum leaves the converter as it was.
  illuminant_ = scaled;
  white_ = white;
}

void BVCIETrafo::SetWhite(const BVVector& xyz) {
  if (xyz.GetType() != kColorXYZ) BVRaise(BVError::WrongDataType, kSource, 2528);
  for (i32 i = 0; i < xyz.GetDim(); ++i) {
    // The negation also refuses NaN. Each component is checked, as each one becomes a divisor.
    if (!(xyz[i] > 0) || !std::isfinite(xyz[i])) {
      BVRaise(BVError::ArgErr, kSource, 2528, "The white has no light");
    }
  }
  // Spectral steps need a light as well, so one is made up that fits this white under the present
  // observer. The white itself is kept exactly as given.
  illuminant_ = XYZ2Emis(xyz, observer_);
  white_ = xyz;
}

void BVCIETrafo::SetObserver(const BVMatrix& table) {
  if (table.GetRows() != 3 || table.GetCols() != kSpectrumSize) {
    BVRaise(BVError::ArgErr, kSource, 2542);
  }
  // The light stays and the white follows from it, so a white set by SetWhite is replaced by the
  // one that the new table sees.
  BVVector white = table * illuminant_;
  white.SetType(kColorXYZ);
  observer_ = table;
  white_ = white;
}

BVVector BVCIETrafo::Apply(const BVVector& in) {
  // The colour's own type decides where the conversion starts, not the source type given to the
  // constructor.
  return Convert(dstType_, in);
}

BVVector BVCIETrafo::Convert(u32 type, const BVVector& color) {
  const u32 from = color.GetType();
  if (from == type) return color;
  // Tables are computed in these two, so that they have a short way.
  if (color.GetDim() == 3 &&
      ((from == kColorXYZ && type == kColorLab) || (from == kColorLab && type == kColorXYZ))) {
    return ConvertLab(type, color.GetData(), white_.GetData());
  }
  // Steps lead from type to type: LCh to Luv goes by Lab and XYZ, and Lab to spectral density by
  // XYZ, emission and reflectance. A step that knows no way raises an error, which also ends the
  // loop.
  Work work;
  work.Load(color);
  while (work.type != type) Step(work, type);
  return BVVector(BVColors::GetChannelCount(type), type, work.values);
}

BVMatrix BVCIETrafo::ConvertMatrix(u32 type, const BVMatrix& colors) {
  const i32 count = colors.GetCols();
  if (count < 1) return BVMatrix(0, 0, type);
  // The first column is converted ahead, because its result tells how many rows the matrix needs.
  BVVector last = colors.GetColumn(0), converted = Convert(type, last);
  BVMatrix result(converted.GetDim(), count, converted.GetType());
  result.SetColumn(0, converted);
  for (i32 i = 1; i < count; ++i) {
    const BVVector color = colors.GetColumn(i);
    // Neighbours are often equal, and a run of the same colour is converted once. Equal columns
    // that lie apart are computed again.
    if (!(color == last)) {
      converted = Convert(type, color);
      last = color;
    }
    result.SetColumn(i, converted);
  }
  return result;
}

bool BVCIETrafo::ConvertLabColumns(u32 type, const BVMatrix& colors, BVMatrix& result) const {
  const bool toLab = colors.GetType() == kColorXYZ && type == kColorLab;
  // Returns false with the result untouched when this short way does not fit; the caller then
  // converts column by column.
  if (!toLab && !(colors.GetType() == kColorLab && type == kColorXYZ)) return false;
  if (colors.GetRows() != 3 || colors.IsEmpty()) return false;
  const double white[3] = {white_.Get(0), white_.Get(1), white_.Get(2)};
  // Taken as 64 bits, so that the offset 2 * count + i cannot overflow.
  const i64 count = colors.GetCols();
  BVMatrix converted(3, colors.GetCols(), type);
  const double* from = colors.GetData();
  double* to = converted.GetBuffer();
  const auto convert = [&](auto formula) {
    for (i64 i = 0; i < count; ++i) {
      // The matrix lies row by row, so the three channels of a colour are count numbers apart.
      double color[3] = {from[i], from[count + i], from[2 * count + i]};
      formula(color);
      for (i64 row = 0; row < 3; ++row) to[row * count + i] = color[row];
    }
  };
  if (toLab) {
    convert([&white](double* color) { XYZ2Lab(color, white, color); });
  } else {
    convert([&white](double* color) { Lab2XYZ(color, white, color); });
  }
  // The result is replaced only now, so it may even be the matrix that was read.
  result = converted;
  return true;
}

// Replaces the colour by one of a type that is nearer to the target.
void BVCIETrafo::Step(Work& work, u32 target) const {
  double* const values = work.values;
  const double* const white = white_.GetData();
  const auto become = [&work](u32 type) { work.type = type; };
  switch (work.type) {
    case kColorXYZ:
      return StepFromXYZ(work, target);
    case kColorEmission:
    case kColorReflectance:
    case kColorTransmission:
      return StepFromSpectrum(work, target);
    case kColorLab:
      // Relatives of Lab are reached straight from here; every other target goes back to XYZ
      // first. The same pattern serves Luv, JCh and Lcs below.
      if (target == kColorLCh) {
        ToPolar(values);
        return become(kColorLCh);
      }
      if (target == kColorLabX) {
        values[3] = 0;
        return become(kColorLabX);
      }
      Lab2XYZ(values, white, values);
      return become(kColorXYZ);
    // The fourth value is dropped simply because Lab has three channels.
    case kColorLabX:
      return become(kColorLab);
    case kColorLCh:
      // Polar types first return to their rectangular partner, whatever the target is, and the
      // next step goes on from there.
      ToRectangular(values);
      return become(kColorLab);
    case kColorLuv:
      if (target == kColorLChuv) {
        ToPolar(values);
        return become(kColorLChuv);
      }
      Luv2XYZ(white, values);
      return become(kColorXYZ);
    case kColorLChuv:
      ToRectangular(values);
      return become(kColorLuv);
    case kColorJCh:
      if (target == kColorJab) {
        ToRectangular(values);
        return become(kColorJab);
      }
      // Source and result are the same place, which the model allows.
      GetAppearanceModel(white_, viewingConditions_).Inverse(values, values);
      return become(kColorXYZ);
    case kColorJab:
      ToPolar(values);
      return become(kColorJCh);
    case kColorLcs:
      if (target == kColorLcsh) {
        ToPolar(values);
        return become(kColorLcsh);
      }
      GetSharedLcsConversion().Inverse(values, white, values);
      return become(kColorXYZ);
    case kColorLcsh:
      ToRectangular(values);
      return become(kColorLcs);
    case kColorXYZNorm:
      for (i32 i = 0; i < 3; ++i) values[i] *= white[i];
      return become(kColorXYZ);
    case kColorYuv:
      Yuv2XYZ(values);
      return become(kColorXYZ);
    case kColorYxy:
      Yxy2XYZ(values);
      return become(kColorXYZ);
    case kColorDensity:
      for (i32 i = 0; i < kSpectrumSize; ++i) {
        // A density of 10 stands for no light at all, as the step from reflectance writes it; so
        // black comes back as exactly 0.
        values[i] = values[i] >= 10 ? 0 : std::pow(10, -values[i]);
      }
      return become(kColorReflectance);
    case kColorKelvin:
      // The target is checked before the spectrum is computed, as a temperature leads only to
      // colorimetric and measured types.
      if (!IsColorimetric(target) && !BVColors::IsMeasurementType(target)) {
        BVRaise(BVError::WrongDataType, kSource, 2612);
      }
      return work.Set(kColorEmission, CalcTemperatureSpectrum(values[0], observer_));
    default:
      BVRaise(BVError::WrongDataType, kSource, 2779);
  }
}

void BVCIETrafo::StepFromXYZ(Work& work, u32 target) const {
  double* const values = work.values;
  const double* const white = white_.GetData();
  switch (target) {
    case kColorLab:
    case kColorLabX:
    case kColorLCh:
      // LabX and LCh also stop at Lab here, and Step does the rest.
      XYZ2Lab(values, white, values);
      work.type = kColorLab;
      return;
    case kColorLuv:
    case kColorLChuv:
      XYZ2Luv(white, values);
      work.type = kColorLuv;
      return;
    case kColorJCh:
    case kColorJab:
      GetAppearanceModel(white_, viewingConditions_).Forward(values, values);
      work.type = kColorJCh;
      return;
    case kColorLcs:
    case kColorLcsh:
      GetSharedLcsConversion().Forward(values, white, values);
      work.type = kColorLcs;
      return;
    case kColorCMYKDensity: {
      double sum = 0;
      for (i32 i = 0; i < 3; ++i) {
        if (white[i] == 0) BVRaise(BVError::DivZero, kSource, __LINE__);
        // The limits keep densities between 0 and 4, even for a colour brighter than the white or
        // without light.
        const double ratio = std::clamp(values[i] / white[i], 0.0001, 1.0);
        sum += ratio;
        values[i] = 0 - std::log10(ratio);  // white has 0, not -0
      }
      // The fourth density comes from the mean ratio, not from the mean density: ratios of 0.01, 1
      // and 1 give 2, 0, 0 and 0.17.
      values[3] = 0 - std::log10(sum / 3);
      work.type = kColorCMYKDensity;
      return;
    }
    case kColorEmission:
    case kColorReflectance:
    case kColorTransmission:
    case kColorDensity:
      // Reflectance, transmission and density all begin with a spectrum that is made to fit the
      // XYZ; the next steps divide it by the illuminant.
      return work.Set(kColorEmission, XYZ2Emis(BVVector(3, kColorXYZ, values), observer_));
    case kColorXYZNorm:
      for (i32 i = 0; i < 3; ++i) values[i] /= white[i];
      work.type = kColorXYZNorm;
      return;
    case kColorYuv:
      XYZ2Yuv(values);
      work.type = kColorYuv;
      return;
    case kColorYxy:
      XYZ2Yxy(values);
      work.type = kColorYxy;
      return;
    case kColorKelvin:
      // The result is 0 when the colour lies outside the lines.
      values[0] = CalcTemperature(values);
      work.type = kColorKelvin;
      return;
    default:
      BVRaise(BVError::WrongDataType, kSource, 2715);
  }
}

void BVCIETrafo::StepFromSpectrum(Work& work, u32 target) const {
  double* const values = work.values;
  const bool isEmission = work.type == kColorEmission;
  if (IsColorimetric(target) || target == kColorKelvin) {
    // The observer weighs light, so a surface or film has to be lit first; an emission must not be
    // multiplied a second time.
    if (!isEmission) Illuminate(work);
    const double* const observer = observer_.GetData();
    // Summed up apart, since the buffer still holds the spectrum that the loop reads.
    double xyz[3] = {};
    for (i32 i = 0; i < kSpectrumSize; ++i) {
      for (i32 row = 0; row < 3; ++row) xyz[row] += observer[row * kSpectrumSize + i] * values[i];
    }
    std::copy_n(xyz, 3, values);
    work.type = kColorXYZ;
    return;
  }
  if (isEmission) {
    const bool isTransmission = target == kColorTransmission;
    if (!isTransmission && target != kColorReflectance && target != kColorDensity &&
        target != kColorCMYKDensity) {
      BVRaise(BVError::WrongDataType, kSource, 2660);
    }
    const double* const light = illuminant_.GetData();
    // Where the illuminant sends nothing the quotient is undefined, and 1 is taken. Any light that
    // is not 0 is divided out, which undoes Illuminate.
    for (i32 i = 0; i < kSpectrumSize; ++i) values[i] = light[i] ? values[i] / light[i] : 1;
    work.type = isTransmission ? kColorTransmission : kColorReflectance;
    return;
  }
  if (target == kColorEmission) return Illuminate(work);
  if (work.type == kColorTransmission) {
    if (target != kColorReflectance && target != kColorDensity && target != kColorCMYKDensity) {
      BVRaise(BVError::WrongDataType, kSource, 2684);
    }
    // The numbers stay and only the name changes, so that densities need a formula for reflectance
    // alone.
    work.type = kColorReflectance;
    return;
  }
  // Only reflectance arrives here: emission and transmission have returned above, and Step turns
  // density into reflectance before it comes this way.
  switch (target) {
    case kColorCMYKDensity:
      return work.Set(target,
                      Refl2StatusDensity(BVVector(kSpectrumSize, kColorReflectance, values)));
    case kColorDensity:
      for (i32 i = 0; i < kSpectrumSize; ++i) {
        // Below 1e-10 the density is set to 10, which avoids the logarithm of 0 and matches the
        // limit on the way back.
        values[i] = values[i] < 1e-10 ? 10 : 0 - std::log10(values[i]);
      }
      work.type = target;
      return;
    case kColorTransmission:
      work.type = target;
      return;
    default:
      BVRaise(BVError::WrongDataType, kSource, 2636);
  }
}

// What a surface or a film sends out under the illuminant.
void BVCIETrafo::Illuminate(Work& work) const {
  const double* const light = illuminant_.GetData();
  // Needs a spectrum that is still relative to the light; the new type marks that the light is now
  // included.
  for (i32 i = 0; i < kSpectrumSize; ++i) work.values[i] *= light[i];
  work.type = kColorEmission;
}

BVCIETrafo* GetSharedCIETrafo() {
  // One converter for all callers: an illuminant, white or observer set on it also changes what
  // the two functions below return.
  static BVCIETrafo trafo;
  return &trafo;
}

BVVector ConvertCIEColor(u32 type, const BVVector& color) {
  return color.GetType() == type ? color : GetSharedCIETrafo()->Convert(type, color);
}

BVMatrix ConvertCIEColors(u32 type, const BVMatrix& colors) {
  if (colors.GetType() == type) return colors;
  BVMatrix result;
  // Tries the fast loop for XYZ and Lab first; an empty matrix is turned down there and comes back
  // from ConvertMatrix as an empty one of the new type.
  if (GetSharedCIETrafo()->ConvertLabColumns(type, colors, result)) return result;
  return GetSharedCIETrafo()->ConvertMatrix(type, colors);
}

double LStar2Y(double lightness) {
  // Relative to a white of Y = 100: a lightness of 50 gives (66 / 116)^3 * 100 = 18.4.
  return 100 * InverseLabCurve((lightness + 16) / 116);
}

double Y2LStar(double y) {
  return 116 * LabCurve(y / 100) - 16;
}

BVVector Lab2DIN99(const BVVector& lab) {
  const double lightness = lab.Get(0), a = lab.Get(1), b = lab.Get(2);
  const double angle = 16 * kDegree;
  const double e = a * std::cos(angle) + b * std::sin(angle);
  const double f = 0.7 * (b * std::cos(angle) - a * std::sin(angle));
  const double g = 0.045 * std::sqrt(e * e + f * f);
  // The logarithm shortens large chromas and hardly touches small ones: g = 1 gives 0.69. Toward 0
  // the quotient tends to 1, which replaces 0 / 0 for neutral colours.
  const double factor = g > 0 ? std::log(1 + g) / g : 1;
  // The constants keep 100 at 100, since 105.51 * log(2.58) is 100. Negative lightness skips the
  // logarithm.
  return BVVector(3, lab.GetType(),
                  lightness > 0 ? 105.51 * std::log(1 + 0.0158 * lightness) : lightness, factor * e,
                  factor * f);
}

BVVector XYZ2DIN99d(const BVVector& color, const BVVector& white) {
  const auto turnBlue = [](const BVVector& xyz) {
    return BVColors::MakeColor(kColorXYZ, 1.12 * xyz.Get(0) - 0.12 * xyz.Get(2), xyz.Get(1),
                               xyz.Get(2));
  };
  double lab[3];
  // The white goes through the same change of X as the colour, so that it stays neutral.
  XYZ2Lab(turnBlue(ConvertColor(kColorXYZ, color)).GetData(),
          turnBlue(ConvertColor(kColorXYZ, white)).GetData(), lab);
  const double angle = 50 * kDegree;
  const double e = lab[1] * std::cos(angle) + lab[2] * std::sin(angle);
  const double f = 1.14 * (lab[2] * std::cos(angle) - lab[1] * std::sin(angle));
  const double chroma = 22.5 * std::log(1 + 0.06 * std::sqrt(e * e + f * f));
  // The axes were turned by 50 degrees for the stretching of f; adding the angle turns the hue
  // back.
  const double hue = std::atan2(f, e) + angle;
  return BVVector(3, kColorLab,
                  lab[0] > 0 ? 100 / std::log(1.36) * std::log(1 + 0.0036 * lab[0]) : lab[0],
                  chroma * std::cos(hue), chroma * std::sin(hue));
}

BVVector MixReflectances(const BVVector& a, const BVVector& b, double part, double exponent) {
  const BVVector first = ConvertColor(kColorReflectance, a);
  const BVVector second = ConvertColor(kColorReflectance, b);
  // The ends are returned as they are, free of rounding by the two powers; part is the share of
  // the first colour.
  if (part == 0) return second;
  if (part == 1) return first;
  BVVector mixture =
      part * SignedPow(first, 1 / exponent) + (1 - part) * SignedPow(second, 1 / exponent);
  // A negative sum has no real power for a fractional exponent, so it is cut to 0 first.
  mixture.Clip(0, std::numeric_limits<double>::max());
  return Pow(mixture, exponent);
}
