#include "color/cie/HueCorrectionTrafo.h"

#include <algorithm>
#include <cmath>

#include "color/cie/CIEFormulas.h"
#include "color/space/ColorTrafo.h"

// In this frame the reference colour is (1, 0). False outside the wedge.
bool BVHueBend::Enter(double a, double b, double& u, double& v) const {
  u = p * a + q * b;
  v = p * b - q * a;
  if (!(u > std::abs(v))) return false;
  const double square = p * p + q * q;
  u /= square;
  v /= square;
  return true;
}

// Beyond the reference chroma the push turns round and grows. It is held below 1, where colours
// would fall on each other and could not be told apart again.
double BVHueBend::CalcPush(double u) const {
  const double push = strength * (1 - u);
  return u > 1 ? std::clamp(push, -0.9, 0.9) : push;
}

void BVHueBend::Bend(double& a, double& b) const {
  double u, v;
  if (!Enter(a, b, u, v)) return;
  v += CalcPush(u) * (u - std::abs(v));
  a = p * u - q * v;
  b = q * u + p * v;
}

void BVHueBend::Unbend(double& a, double& b) const {
  double u, v;
  if (!Enter(a, b, u, v)) return;
  const double push = CalcPush(u);
  v -= push * u;
  v /= v >= 0 ? 1 - push : 1 + push;
  a = p * u - q * v;
  b = q * u + p * v;
}

BVHueCorrectionTrafo::BVHueCorrectionTrafo(double p, double q, double degrees, u32 mode) {
  Set(p, q, degrees, mode);
}

void BVHueCorrectionTrafo::Set(double p, double q, double degrees, u32 mode) {
  bend_ = {p, q, degrees * kDegree};
  mode_ = mode;
}

BVVector BVHueCorrectionTrafo::Apply(const BVVector& in) {
  BVVector out = ConvertColor(type_, in);
  double &a = out.At(1), &b = out.At(2);
  if (mode_ & kReverse) {
    Unbend(a, b);
  } else {
    Bend(a, b);
  }
  return out;
}

BVPtr<BVTrafo> BVHueCorrectionTrafo::CloneForThread() {
  return BVPtr<BVTrafo>(this, false);
}
