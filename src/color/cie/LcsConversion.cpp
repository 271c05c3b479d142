/*
 * Converts XYZ colours to Lcs and back, relative to a white. The base conversion divides cone
 * responses by those of the white, compresses them with the curve of CIE Lab and mixes them into
 * lightness and two opponent channels. BVLcsConversion then compresses high chroma, damps s and
 * bends hues; its Inverse undoes these steps in reverse order before it calls the base. The
 * functions on BVVector reach both through shared objects, and the last ones compare hues.
 */
#include "color/cie/LcsConversion.h"

#include <cmath>
#include <iterator>
#include <numbers>

#include "color/cie/CIEFormulas.h"
#include "color/space/ColorTypes.h"

namespace {

constexpr double kScale = 630;
constexpr BVMatrix3 kFromCAT02 = kCAT02.Inverted();
constexpr BVMatrix3 kFromHPE = kHPECAT02Inv.Inverted();
// The second and third row each add up to 0, so equal responses, those of a gray, have no chroma.
// The first adds up to 1.75, which dividing by the lightness of the white takes out again.
constexpr BVMatrix3 kOpponent = {
    {0.7, 1, 0.05, 1, -12.0 / 11, 1.0 / 11, 1.0 / 9, 1.0 / 9, -2.0 / 9}};
constexpr BVMatrix3 kFromOpponent = kOpponent.Inverted();

// Chroma beyond kRadius is compressed.
constexpr double kRadius = 100, kExponent = 0.25, kFactor = 0.008;
// The order matters, as the wedges overlap: a hue of 230 degrees lies in both the first and the
// last.
constexpr BVHueBend kBends[] = {{-66, -20, -14 * kDegree},
                                {100, -23, -16 * kDegree},
                                {-23, 83, 8 * kDegree},
                                {0, -100, 10 * kDegree}};

// Maps 0 to 0 and 100 to 1. Near and below 0 the curve is a straight line, so negative responses
// can be turned back as well.
double CompressResponse(double x) {
  return 1.16 * LabCurve(x / 100) - 0.16;
}

double ExpandResponse(double y) {
  return 100 * InverseLabCurve((y + 0.16) / 1.16);
}

// Takes the bends away: then each hue is a straight line.
void Straighten(double& c, double& s) {
  for (i32 i = std::ssize(kBends) - 1; i >= 0; --i) kBends[i].Unbend(c, s);
  // Forward divides s by the same number. It depends on c alone, which this step leaves as it is,
  // so it can be found again: at a c of 125 it is 2.
  if (c > 0) s *= 1 + kFactor * c * kFactor * c;
}

// What the first opponent channel is for white.
double CalcWhiteLightness(double whiteY) {
  // Forward scales the cones so that the white has whiteY in all three, whatever its tint. Its
  // lightness therefore depends on whiteY alone.
  double white[3] = {whiteY, whiteY, whiteY};
  kHPECAT02Inv.Apply(white, white);
  for (double& channel : white) channel = CompressResponse(channel);
  kOpponent.Apply(white, white);
  return white[0];
}

double GetWhiteLightness(double whiteY) {
  static const double usual = CalcWhiteLightness(100);
  return whiteY == 100 ? usual : CalcWhiteLightness(whiteY);
}

// The cone responses of the white, which divide those of colours.
void CalcWhiteCones(const double* white, double* cones) {
  kCAT02.Apply(white, cones);
  if (!cones[0] || !cones[1] || !cones[2]) {
    BVRaise(BVError::DivZero, "BVLcsConversion", __LINE__);
  }
}

// The method is named by the base class, but the call through the pointer is virtual: given a
// BVLcsConversion, &BVLcsBaseConversion::Forward runs the override with the bends.
BVVector Convert(void (BVLcsBaseConversion::*method)(const double*, const double*, double*) const,
                 const BVLcsBaseConversion& conversion, const BVVector& color,
                 const BVVector& white, u32 type) {
  const double in[3] = {color.Get(0), color.Get(1), color.Get(2)};
  const double whiteXYZ[3] = {white.Get(0), white.Get(1), white.Get(2)};
  BVVector out(3, type);
  (conversion.*method)(in, whiteXYZ, out.GetBuffer());
  return out;
}

}  // namespace

void BVLcsBaseConversion::Forward(const double* xyz, const double* white, double* lcs) const {
  const double whiteY = white[1], whiteLightness = GetWhiteLightness(whiteY);
  double cones[3], whiteCones[3];
  CalcWhiteCones(white, whiteCones);
  kCAT02.Apply(xyz, cones);
  for (i32 i = 0; i < 3; ++i) cones[i] = whiteY * cones[i] / whiteCones[i];
  kHPECAT02Inv.Apply(cones, cones);
  for (double& cone : cones) cone = CompressResponse(cone);
  kOpponent.Apply(cones, cones);
  // The curve works on absolute values, so a darker white has smaller responses; dividing by its
  // own lightness brings it to 100 all the same.
  lcs[0] = 100 * cones[0] / whiteLightness;
  lcs[1] = kScale * cones[1];
  lcs[2] = kScale * cones[2];
}

void BVLcsBaseConversion::Inverse(const double* lcs, const double* white, double* xyz) const {
  const double whiteY = white[1], whiteLightness = GetWhiteLightness(whiteY);
  double whiteCones[3];
  CalcWhiteCones(white, whiteCones);
  // Takes over all of lcs before xyz is written, since both may be the same place.
  double cones[3] = {lcs[0] * whiteLightness / 100, lcs[1] / kScale, lcs[2] / kScale};
  kFromOpponent.Apply(cones, cones);
  for (double& cone : cones) cone = ExpandResponse(cone);
  kFromHPE.Apply(cones, cones);
  for (i32 i = 0; i < 3; ++i) cones[i] = cones[i] / whiteY * whiteCones[i];
  kFromCAT02.Apply(cones, xyz);
}

void BVLcsConversion::Forward(const double* xyz, const double* white, double* lcs) const {
  BVLcsBaseConversion::Forward(xyz, white, lcs);
  double &c = lcs[1], &s = lcs[2];
  const double square = c * c + s * s;
  if (square > kRadius * kRadius) {
    const double x = std::sqrt(square) / kRadius;
    // At a chroma of 100 both value and slope join the uncompressed part without a step. A chroma
    // of 475 has an x of 4.75, and the fourth root of 4 / 0.25 is 2, so it becomes 200.
    const double factor = std::pow((x - 1 + kExponent) / kExponent, kExponent) / x;
    c *= factor;
    s *= factor;
  }
  if (c > 0) s /= 1 + kFactor * c * kFactor * c;
  for (const BVHueBend& bend : kBends) bend.Bend(c, s);
}

void BVLcsConversion::Inverse(const double* lcs, const double* white, double* xyz) const {
  double plain[3] = {lcs[0], lcs[1], lcs[2]};
  double &c = plain[1], &s = plain[2];
  Straighten(c, s);
  const double square = c * c + s * s;
  // Forward leaves 100 where it is and keeps the order of chromas, so the same limit tells which
  // were compressed. For 200, 2 to the fourth times 0.25 plus 0.75 gives 4.75, and thus 475 again.
  if (square > kRadius * kRadius) {
    const double x = std::sqrt(square) / kRadius;
    const double factor = (std::pow(x, 1 / kExponent) * kExponent + 1 - kExponent) / x;
    c *= factor;
    s *= factor;
  }
  BVLcsBaseConversion::Inverse(plain, white, xyz);
}

const BVLcsBaseConversion& GetSharedLcsBaseConversion() {
  static const BVLcsBaseConversion conversion;
  return conversion;
}

const BVLcsConversion& GetSharedLcsConversion() {
  static const BVLcsConversion conversion;
  return conversion;
}

BVVector XYZ2Lcs(const BVVector& xyz, const BVVector& white) {
  return Convert(&BVLcsBaseConversion::Forward, GetSharedLcsConversion(), xyz, white, kColorLcs);
}

BVVector Lcs2XYZ(const BVVector& lcs, const BVVector& white) {
  return Convert(&BVLcsBaseConversion::Inverse, GetSharedLcsConversion(), lcs, white, kColorXYZ);
}

BVVector XYZ2LcsBase(const BVVector& xyz, const BVVector& white) {
  return Convert(&BVLcsBaseConversion::Forward, GetSharedLcsBaseConversion(), xyz, white,
                 kColorLcs);
}

BVVector LcsBase2XYZ(const BVVector& lcs, const BVVector& white) {
  return Convert(&BVLcsBaseConversion::Inverse, GetSharedLcsBaseConversion(), lcs, white,
                 kColorXYZ);
}

// The chroma stays compressed, which does no harm to the hue: compression scales c and s alike.
BVStraightHue StraightenHue(const BVVector& lcs) {
  BVStraightHue hue = {lcs.Get(1), lcs.Get(2)};
  Straighten(hue.c, hue.s);
  return hue;
}

double CalcHueDifference(const BVStraightHue& a, const BVStraightHue& b) {
  // Twice the sine of half the angle between them, times the root of both chromas.
  const double along = a.c * b.c + a.s * b.s, across = a.s * b.c - a.c * b.s;
  // The product of both chromas, so along and across are this times the cosine and the sine of the
  // angle.
  const double chromas = std::sqrt((a.c * a.c + a.s * a.s) * (b.c * b.c + b.s * b.s));
  // For small angles chromas - along would lose its digits, so the sum is used here. It is above 0
  // in this branch; a neutral colour goes to the other one and gives 0.
  if (along > 0) return across * std::sqrt(2 / (chromas + along));
  return std::copysign(std::sqrt(2 * (chromas - along)), across);
}

double GetTurnFromYellow(double c, double s) {
  constexpr double kYellow = 104 * kDegree, kHalfTurn = std::numbers::pi;
  // The remainder brings the angle into half a turn either way. For a hue of 194 degrees atan2
  // gives -166; less 104 that is -270, which becomes 90 and so 0.5.
  return std::remainder(std::atan2(s, c) - kYellow, 2 * kHalfTurn) / kHalfTurn;
}
