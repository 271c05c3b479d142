// The formulas of CIELAB and of colour matrices on plain numbers, for loops over many colours. A
// colour is three doubles; result and source may be the same place.
#pragma once

#include <bit>
#include <cmath>
#include <numbers>

#include "base/core/Types.h"

// Of a positive number, as exact as the library's and twice as fast: it needs no division.
inline double CubeRoot(double x) {
  // A third of the exponent gives a first guess of the reciprocal root, which a polynomial brings
  // to 4 digits and the next one to 16.
  const u32 high = static_cast<u32>(std::bit_cast<u64>(x) >> 32);
  double y = std::bit_cast<double>(u64{0x553E0000 - high / 3} << 32);
  const double t = (x * y) * (y * y);
  y *= 1.6165939411590076 + t * (-0.9059318322767671 + t * 0.28948269301376856);
  const double error = 1 - (x * y) * (y * y);
  y += y * (error * (1.0 / 3) + error * error * (2.0 / 9 + error * (14.0 / 81)));
  return x * (y * y);
}

// The curve between the luminance of a colour and its lightness, from 4/29 at 0 to 1 at 1. Negative
// values mirror the curve, so that every colour finds back.
inline constexpr double kLabEdge = 216.0 / 24389;  // where the straight part ends
inline double LabCurve(double t) {
  const double size = std::abs(t);
  const double y = size > kLabEdge ? CubeRoot(size) : 841.0 / 108 * size + 16.0 / 116;
  return t < 0 ? 32.0 / 116 - y : y;
}
inline double InverseLabCurve(double y) {
  if (y > 24.0 / 116) return y * y * y;
  if (y >= 8.0 / 116) return (y - 16.0 / 116) * (108.0 / 841);
  const double mirrored = 32.0 / 116 - y;
  return -(mirrored * mirrored * mirrored);
}

// Inlined always: through memory the results would reach a colour vector with a delay as long as
// the formula.
[[gnu::always_inline]] inline void XYZ2Lab(const double* xyz, const double* white, double* lab) {
  const double x = LabCurve(xyz[0] / white[0]), y = LabCurve(xyz[1] / white[1]),
               z = LabCurve(xyz[2] / white[2]);
  lab[0] = 116 * y - 16;
  lab[1] = 500 * (x - y);
  lab[2] = 200 * (y - z);
}
[[gnu::always_inline]] inline void Lab2XYZ(const double* lab, const double* white, double* xyz) {
  const double y = (lab[0] + 16) / 116, a = lab[1] / 500, b = lab[2] / 200;
  xyz[0] = white[0] * InverseLabCurve(y + a);
  xyz[1] = white[1] * InverseLabCurve(y);
  xyz[2] = white[2] * InverseLabCurve(y - b);
}

inline constexpr double kDegree = std::numbers::pi / 180;

// Of channels 1 and 2; the hue runs from 0 to 360 degrees.
inline double CalcHue(double a, double b) {
  const double hue = std::atan2(b, a) / kDegree;
  return hue < 0 ? hue + 360 : hue;
}
inline void ToPolar(double* color) {
  const double a = color[1], b = color[2];
  color[1] = std::sqrt(a * a + b * b);
  color[2] = CalcHue(a, b);
}
inline void ToRectangular(double* color) {
  const double chroma = color[1], hue = color[2] * kDegree;
  color[1] = chroma * std::cos(hue);
  color[2] = chroma * std::sin(hue);
}

// Three rows of three numbers.
struct BVMatrix3 {
  double m[9];

  constexpr void Apply(const double* in, double* out) const {
    const double a = in[0], b = in[1], c = in[2];
    for (i32 i = 0; i < 3; ++i) out[i] = m[3 * i] * a + m[3 * i + 1] * b + m[3 * i + 2] * c;
  }
  constexpr BVMatrix3 Inverted() const {
    const auto minor = [this](i32 a, i32 b, i32 c, i32 d) { return m[a] * m[b] - m[c] * m[d]; };
    const double det =
        m[0] * minor(8, 4, 7, 5) - m[1] * minor(8, 3, 6, 5) + m[2] * minor(7, 3, 6, 4);
    return {{minor(4, 8, 5, 7) / det, minor(2, 7, 1, 8) / det, minor(1, 5, 2, 4) / det,
             minor(5, 6, 3, 8) / det, minor(0, 8, 2, 6) / det, minor(2, 3, 0, 5) / det,
             minor(3, 7, 4, 6) / det, minor(1, 6, 0, 7) / det, minor(0, 4, 1, 3) / det}};
  }
};

inline constexpr BVMatrix3 kCAT02 = {
    {0.7328, 0.4296, -0.1624, -0.7036, 1.6975, 0.0061, 0.0030, 0.0136, 0.9834}};
// From the cone responses of CAT02 to those of Hunt, Pointer and Estevez.
inline constexpr BVMatrix3 kHPECAT02Inv = {{0.7409792, 0.2180250, 0.0410058, 0.2853532, 0.6242014,
                                            0.0904454, -0.0096280, -0.0056980, 1.0153260}};
