/*
 * Computes lightness, chroma and hue of a colour as seen under given viewing conditions, and the
 * XYZ that belongs to them. The constructor works out everything that depends on white and
 * surround, so that Forward and Inverse only read it. Forward adapts the cone responses to the
 * white, compresses them and forms the correlates; Inverse takes the same steps backwards. The
 * free functions build a model for each call, and the matrix getters hand out constant tables.
 */
#include "color/cie/CIECAM02Model.h"

#include "color/cie/CIEFormulas.h"
#include "color/space/ColorTypes.h"

namespace {

// Inverted from the forward matrices at compile time, so that both directions stay in step when a
// coefficient changes.
constexpr BVMatrix3 kFromCAT02 = kCAT02.Inverted();
constexpr BVMatrix3 kFromHPE = kHPECAT02Inv.Inverted();

BVMatrix MakeMatrix(const BVMatrix3& values) {
  BVMatrix matrix(3, 3);
  double* to = matrix.GetBuffer();
  for (i32 i = 0; i < 9; ++i) to[i] = values.m[i];
  return matrix;
}

// How the eye compresses a response. Negative ones, which no real colour has, go on straight.
double Compress(double x, double luminance) {
  if (x <= 0) return 4 * luminance * x / 27.13 + 0.1;
  // A response that makes luminance * x equal to 100 gives t = 1 and 400 / 28.13 + 0.1 = 14.32.
  // Both branches meet at 0.1 for x = 0.
  const double t = std::pow(luminance * x / 100, 0.42);
  return 400 * t / (t + 27.13) + 0.1;
}

double Expand(double y, double luminance) {
  if (y <= 0.1) return (y - 0.1) * 27.13 / (4 * luminance);
  const double t = std::abs(y - 0.1);
  // Compress approaches 400.1 without reaching it, so this holds only for values below that.
  return 100 / luminance * std::pow(27.13 * t / (400 - t), 1 / 0.42);
}

}  // namespace

const BVMatrix& GetCAT02Matrix() {
  // Built at the first call and kept until the program ends, so the reference stays valid.
  static const BVMatrix matrix = MakeMatrix(kCAT02);
  return matrix;
}

const BVMatrix& GetHPECAT02InvMatrix() {
  static const BVMatrix matrix = MakeMatrix(kHPECAT02Inv);
  return matrix;
}

const BVMatrix& GetHPEMatrix() {
  static const BVMatrix matrix =
      MakeMatrix({{0.3897, 0.689, -0.0787, -0.2298, 1.1834, 0.0464, 0, 0, 1}});
  return matrix;
}

const BVMatrix& GetBradfordMatrix() {
  static const BVMatrix matrix =
      MakeMatrix({{0.8951, 0.2664, -0.1614, -0.7502, 1.7135, 0.0367, 0.0389, -0.0685, 1.0296}});
  return matrix;
}

const BVMatrix& GetVonKriesMatrix() {
  static const BVMatrix matrix =
      MakeMatrix({{0.40024, 0.7076, -0.08081, -0.2263, 1.16532, 0.0457, 0, 0, 0.91822}});
  return matrix;
}

BVCIECAM02Model::BVCIECAM02Model(const BVVector& white, double la, double yb, double f, double c,
                                 double nc) {
  const double whiteXYZ[3] = {white.Get(0), white.Get(1), white.Get(2)};
  const double whiteY = whiteXYZ[1];
  const double n = yb / whiteY;
  const double k = 1 / (5 * la + 1), k4 = k * k * k * k;
  luminance_ = 0.2 * k4 * (5 * la) + 0.1 * (1 - k4) * (1 - k4) * std::cbrt(5 * la);
  induction_ = 0.725 * std::pow(1 / n, 0.2);
  chromaFactor_ = 50000.0 / 13 * nc * induction_;
  exponent_ = c * (1.48 + std::sqrt(n));
  chromaScale_ = std::pow(1.64 - std::pow(0.29, n), 0.73);
  // The degree of adaptation: with f = 1 and la = 4 it is 1 - exp(-0.5) / 3.6, about 0.83.
  const double adaptation = f * (1 - 1 / 3.6 * std::exp((-la - 42) / 92));
  // The gains first hold the cone responses of the white itself; the loop then turns them into
  // factors. Full adaptation would bring each response of the white to its Y.
  kCAT02.Apply(whiteXYZ, gains_);
  for (double& gain : gains_) gain = whiteY * adaptation / gain + 1 - adaptation;
  double responses[3];
  // This uses the gains, the luminance factor and the induction, so all three must be set before.
  CalcResponses(whiteXYZ, responses);
  whiteAchromatic_ = CalcAchromatic(responses);
}

void BVCIECAM02Model::CalcResponses(const double* xyz, double* responses) const {
  kCAT02.Apply(xyz, responses);
  for (i32 i = 0; i < 3; ++i) responses[i] *= gains_[i];
  kHPECAT02Inv.Apply(responses, responses);
  for (i32 i = 0; i < 3; ++i) responses[i] = Compress(responses[i], luminance_);
}

double BVCIECAM02Model::CalcAchromatic(const double* responses) const {
  // Compression adds 0.1 to each response; (2 + 1 + 0.05) * 0.1 = 0.305 takes that out again, so
  // that black has 0.
  return (2 * responses[0] + responses[1] + 0.05 * responses[2] - 0.305) * induction_;
}

double BVCIECAM02Model::CalcChromaFactor(double hue) const {
  // The hue comes in degrees, the 2 is in radians. The bracket runs from 0.7 to 1.2.
  return chromaFactor_ * ((std::cos(hue * kDegree + 2) + 3.8) / 4);
}

void BVCIECAM02Model::Forward(const double* xyz, double* jch) const {
  double responses[3];
  CalcResponses(xyz, responses);
  const auto [r, g, b] = responses;
  const double redGreen = r - 12 * g / 11 + b / 11, yellowBlue = (r + g - 2 * b) / 9;
  const double hue = CalcHue(redGreen, yellowBlue);
  const double lightness = CalcAchromatic(responses) / whiteAchromatic_;
  // A fractional power of a negative number is NaN, so such a ratio goes on unchanged; Inverse
  // treats it alike.
  const double j = 100 * (lightness > 0 ? std::pow(lightness, exponent_) : lightness);
  const double t = CalcChromaFactor(hue) *
                   std::sqrt(redGreen * redGreen + yellowBlue * yellowBlue) / (r + g + 1.05 * b);
  const double chroma = (t > 0 ? std::pow(t, 0.9) : -t) * chromaScale_;
  jch[0] = j;
  jch[1] = chroma * (j > 0 ? std::sqrt(j / 100) : 0.1);
  jch[2] = hue;
}

void BVCIECAM02Model::Inverse(const double* jch, double* xyz) const {
  const double j = jch[0] / 100, hue = jch[2] * kDegree;
  const double achromatic = whiteAchromatic_ * (j > 0 ? std::pow(j, 1 / exponent_) : j);
  // The factor 0.1 for a lightness of 0 or less must be the one that Forward uses.
  double t = jch[1] / chromaScale_ / (j > 0 ? std::sqrt(j) : 0.1);
  if (t > 0) t = std::pow(t, 1 / 0.9);
  // Infinite for a neutral colour, which makes a and b 0.
  const double p1 = CalcChromaFactor(jch[2]) / t;
  const double p2 = achromatic / induction_ + 0.305;
  const double sine = std::sin(hue), cosine = std::cos(hue);
  constexpr double kNumerator = 3.05 * 460 / 1403, kA = 3.05 * 220 / 1403,
                   kB = 1.05 * 6300 / 1403 - 27.0 / 1403;
  double a, b;
  // Dividing by the larger of the two keeps the divisor at 0.7 or more in size; at hue 0 the sine
  // would be 0.
  if (std::abs(sine) >= std::abs(cosine)) {
    b = p2 * kNumerator / (p1 / sine + kA * (cosine / sine) + kB);
    a = b * cosine / sine;
  } else {
    a = p2 * kNumerator / (p1 / cosine + kA + kB * (sine / cosine));
    b = a * sine / cosine;
  }
  // Solves for the three responses from the achromatic sum and the two opponent signals. For a
  // neutral colour each is 460 * p2 / 1403, and as 3.05 * 460 = 1403, their weighted sum is p2
  // again.
  double responses[3] = {(460 * p2 + 451 * a + 288 * b) / 1403,
                         (460 * p2 - 891 * a - 261 * b) / 1403,
                         (460 * p2 - 220 * a - 6300 * b) / 1403};
  for (double& response : responses) response = Expand(response, luminance_);
  kFromHPE.Apply(responses, responses);
  // The gains belong to CAT02 responses, so they are divided out between the two matrices.
  for (i32 i = 0; i < 3; ++i) responses[i] /= gains_[i];
  kFromCAT02.Apply(responses, xyz);
}

BVVector BVCIECAM02Model::Forward(const BVVector& xyz) const {
  const double in[3] = {xyz.Get(0), xyz.Get(1), xyz.Get(2)};
  BVVector jch(3, kColorJCh);
  Forward(in, jch.GetBuffer());
  return jch;
}

BVVector BVCIECAM02Model::Inverse(const BVVector& jch) const {
  const double in[3] = {jch.Get(0), jch.Get(1), jch.Get(2)};
  BVVector xyz(3, kColorXYZ);
  Inverse(in, xyz.GetBuffer());
  return xyz;
}

BVCIECAM02Model MakeCIECAM02Model(const BVVector& white, const BVVector& conditions) {
  double values[5] = {4, 20, 1, 0.69, 1};
  // Conditions are taken by position: to change the surround, the two luminances must be given as
  // well. Numbers after the fifth are ignored.
  for (i32 i = 0; i < 5 && i < conditions.GetDim(); ++i) values[i] = conditions.Get(i);
  return BVCIECAM02Model(white, values[0], values[1], values[2], values[3], values[4]);
}

BVVector XYZ2JCh(const BVVector& xyz, const BVVector& white, const BVVector& conditions) {
  // For many colours under one white, keep a model from MakeCIECAM02Model, which saves its setup
  // for each colour.
  return MakeCIECAM02Model(white, conditions).Forward(xyz);
}

BVVector JCh2XYZ(const BVVector& jch, const BVVector& white, const BVVector& conditions) {
  return MakeCIECAM02Model(white, conditions).Inverse(jch);
}
