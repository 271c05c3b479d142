/*
 * Shifts colours of the connection space onto other scales and back, with constants that are set
 * once, at construction or above. The black pairs use one straight line and its inverse, the cubic
 * pair shares highest_ and linear_, and the primaries pair shares one Apply with matrices that are
 * inverse to each other. The ways back take their values from the base constructors, so a change
 * there reaches both directions.
 */
#include "icc/trafo/PCSTrafos.h"

#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/RGBXYZTrafo.h"
#include "math/linear/Algebra.h"

namespace {

constexpr double kWhite = 100;
constexpr double kBlackL = 100 * 8.0 / 255;  // of the reference medium of version 4
constexpr double kWhitePlace = 0.75;

double FromBlack(double value, double black) {
  return (value - black) * kWhite / (kWhite - black);
}

double ToBlack(double value, double black) {
  return black + value * (kWhite - black) / kWhite;
}

}  // namespace

BVVector BVICC4ToBlackLabScalingTrafo::Apply(const BVVector& in) {
  BVVector lab = ConvertColor(kColorLab, in);
  lab[0] = FromBlack(lab[0], kBlackL);
  return lab;
}

BVVector BVBlackToICC4LabScalingTrafo::Apply(const BVVector& in) {
  BVVector lab = ConvertColor(kColorLab, in);
  lab[0] = ToBlack(lab[0], kBlackL);
  return lab;
}

BVICC4ToBlackXYZScalingTrafo::BVICC4ToBlackXYZScalingTrafo()
    : black_(ConvertColor(kColorXYZ, BVVector(3, kColorLab, kBlackL))[1]) {}

BVVector BVICC4ToBlackXYZScalingTrafo::Apply(const BVVector& in) {
  BVVector xyz = ConvertColor(kColorXYZ, in);
  for (i32 i = 0; i < 3; ++i) xyz[i] = FromBlack(xyz[i], black_);
  return xyz;
}

BVVector BVBlackToICC4XYZScalingTrafo::Apply(const BVVector& in) {
  BVVector xyz = ConvertColor(kColorXYZ, in);
  for (i32 i = 0; i < 3; ++i) xyz[i] = ToBlack(xyz[i], black_);
  return xyz;
}

// Solves t^3 + p t = kWhite / highest_ for p at t = 0.75. With highest_ near 200 that is 0.5 /
// 0.75 - 0.5625, about 0.104; as p is above 0, the curve rises throughout and has one inverse.
BVNormXYZToLinXYZTrafo::BVNormXYZToLinXYZTrafo()
    : highest_(BVColors::GetMaximumColor(kColorXYZ, BVColors::kICC16)[1]),
      linear_(kWhite / highest_ / kWhitePlace - kWhitePlace * kWhitePlace) {}

BVVector BVNormXYZToLinXYZTrafo::Apply(const BVVector& in) {
  BVVector xyz = ConvertColor(kColorXYZ, in);
  for (i32 i = 0; i < 3; ++i) xyz[i] = highest_ * CubicRootCardano(xyz[i] / highest_, linear_);
  return xyz;
}

BVVector BVLinXYZToNormXYZTrafo::Apply(const BVVector& in) {
  BVVector xyz = in;
  for (i32 i = 0; i < 3; ++i) xyz.At(i) = highest_ * CubicValue(xyz.At(i) / highest_, linear_);
  xyz.SetType(kColorXYZ);
  return xyz;
}

BVXYZToNormXYZTrafo::BVXYZToNormXYZTrafo() : matrix_(3, 3) {
  // Of the reference output medium's RGB (ISO 22028-2), as x and y.
  constexpr double kPrimaries[3][2] = {{0.7347, 0.2653}, {0.1596, 0.8404}, {0.0366, 0.0001}};
  BVVector primaries[3];
  for (i32 i = 0; i < 3; ++i) {
    const auto [x, y] = kPrimaries[i];
    primaries[i] = BVVector(3, kColorXYZ, x, y, 1 - x - y);
  }
  CalcRGB2XYZMatrix(primaries[0], primaries[1], primaries[2], BVColors::GetD50White());
  // The columns add up to the white of D50, so after the division amounts of (100, 100, 100) give
  // that white.
  for (i32 i = 0; i < 3; ++i) matrix_.SetColumn(i, primaries[i] / kWhite);
  matrix_ = Invert(matrix_);
}

BVVector BVXYZToNormXYZTrafo::Apply(const BVVector& in) {
  BVVector amounts = matrix_ * ConvertColor(kColorXYZ, in);
  amounts.SetType(kColorXYZ);
  return amounts;
}

// The base constructor has inverted the matrix already; a second time gives the way back, for the
// inherited Apply.
BVNormXYZToXYZTrafo::BVNormXYZToXYZTrafo() {
  matrix_ = Invert(matrix_);
}
