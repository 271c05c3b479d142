/*
 * Maps tones through a cubic Bezier curve or a gain curve and bounds the steps of sampled curves.
 * The setters of the Bezier curve all end in SetControlPoints, which also derives the directions
 * at both ends. Evaluation scales x to the unit square, finds the parameter t there and turns t
 * into y. Outside 0 to 1, t runs along the end directions, so SolveT and CalcY must treat it
 * alike.
 */
#include "math/linear/CompressionCurve.h"

#include <algorithm>
#include <cmath>

#include "math/linear/Algebra.h"

BVCompressionCurve::BVCompressionCurve() {
  SetFromSlopes(1, 1, 0.5);
}

// Scales a direction so that its larger part becomes 1, which keeps steep ones finite. A control
// point that falls on its corner gives the diagonal.
BVCompressionCurve::Point BVCompressionCurve::CalcTangent(double x, double y) {
  if (std::abs(x) > std::abs(y)) return {1, y / x};
  if (y == 0) return {1, 1};
  return {x / y, 1};
}

void BVCompressionCurve::SetControlPoints(const BVVector& p1, const BVVector& p2) {
  p1_ = {p1.Get(0), p1.Get(1)};
  p2_ = {p2.Get(0), p2.Get(1)};
  startTangent_ = CalcTangent(p1_.x, p1_.y);
  endTangent_ = CalcTangent(p2_.x - 1, p2_.y - 1);
}

void BVCompressionCurve::SetFromPoints(const BVVector& origin, const BVVector& end,
                                       const BVVector& q1, const BVVector& q2) {
  const BVVector span = end - origin;
  SetControlPoints(Divide(q1 - origin, span, false), Divide(q2 - origin, span, false));
  origin_ = {origin.Get(0), origin.Get(1)};
  end_ = {end.Get(0), end.Get(1)};
}

// The larger distance from the corner is what knee sets, so the points stay in the unit square for
// a knee from 0 to 1 and slopes not below 0. A start slope of 2.5 with knee 0.4 gives (0.16, 0.4).
void BVCompressionCurve::SetFromSlopes(double startSlope, double endSlope, double knee) {
  const BVVector p1 = startSlope <= 1 ? BVVector::Of(knee, startSlope * knee)
                                      : BVVector::Of(knee / startSlope, knee);
  const BVVector p2 = endSlope <= 1 ? BVVector::Of(knee, 1 - (1 - knee) * endSlope)
                                    : BVVector::Of(1 - (1 - knee) / endSlope, knee);
  SetControlPoints(p1, p2);
}

double BVCompressionCurve::Evaluate(double x) const {
  const double span = end_.x - origin_.x;
  const double t = SolveT((x - origin_.x) / (span == 0 ? 1 : span));
  return CalcY(t) * (end_.y - origin_.y) + origin_.y;
}

double BVCompressionCurve::EvaluateUnit(double x) const {
  return CalcY(SolveT(x));
}

double BVCompressionCurve::SolveT(double x) const {
  // A vertical end direction has no x to divide by; t then stays at the end, and y with it.
  if (x <= 0) return startTangent_.x == 0 ? 0 : x / startTangent_.x;
  if (x >= 1) return endTangent_.x == 0 ? 1 : (x - 1) / endTangent_.x + 1;
  double roots[3] = {};
  const i32 count = SolveCubicEquation(3 * p1_.x - 3 * p2_.x + 1, 3 * p2_.x - 6 * p1_.x, 3 * p1_.x,
                                       -x, &roots[0], &roots[1], &roots[2]);
  double best = 0;
  for (i32 i = 0; i < count; ++i) {
    // A root within 0 to 1 is at most 0.5 away from the middle, one outside is further off, so the
    // nearest is the one on the curve.
    if (i == 0 || std::abs(roots[i] - 0.5) < std::abs(best - 0.5)) best = roots[i];
  }
  return std::clamp(best, 0.0, 1.0);
}

double BVCompressionCurve::CalcY(double t) const {
  if (t <= 0) return t * startTangent_.y;
  if (t >= 1) return 1 + (t - 1) * endTangent_.y;
  const double rest = 1 - t;
  return 3 * t * rest * rest * p1_.y + 3 * t * t * rest * p2_.y + t * t * t;
}

// Each region solves its own branch of GetFactor for the gain: (0.5, 0.75) gives 3, (2, 3) gives
// 0.5. A point in none of them leaves the gain at 1, a straight line.
void BVGainCurve::SetThroughPoint(double x, double y) {
  gain_ = 1;
  if (x > 0 && x < 1 && y > 0 && y < 1) gain_ = (x - 1) * y / ((y - 1) * x);
  if (x < 0 && y < 0) gain_ = y / x;
  if (x > 1 && y > 1) gain_ = (x - 1) / (y - 1);
}

double BVGainCurve::GetFactor(double x) const {
  if (x <= 0) return gain_;
  if (x < 1) return gain_ / ((gain_ - 1) * x + 1);
  return (gain_ + x - 1) / (gain_ * x);
}

BVVector LimitSlope(const BVVector& curve, double lowest, double highest) {
  BVVector result = curve;
  const i32 count = curve.GetDim();
  if (count < 2) return result;
  result.Sort();
  double* const v = result.GetBuffer();
  double least = v[1] - v[0], most = least;
  for (i32 i = 2; i < count; ++i) {
    least = std::min(least, v[i] - v[i - 1]);
    most = std::max(most, v[i] - v[i - 1]);
  }
  if (most <= least) {
    const double first = v[0], last = v[count - 1];
    for (i32 i = 1; i < count - 1; ++i) v[i] = first + (last - first) * i / (count - 1);
    return result;
  }
  // The limits only tighten here: none lies beyond the steps the curve already has.
  lowest = std::max(lowest, least);
  highest = std::min(highest, most);
  // The middle is fitted between the ends, then each half in the same way.
  const auto limit = [&](auto& self, i32 first, i32 last) -> void {
    while (first + 1 < last) {
      const i32 middle = (first + last) / 2, before = middle - first, after = last - middle;
      double& x = v[middle];
      // Bounds the middle by what the steps on each side can cover; the last value has the final
      // word. For 0, 0, 0, 0.9, 0.95, 1 with limits 0.1 and 0.5, index 2 rises to 0.2, then index
      // 3 falls to 0.2 + 0.5 = 0.7.
      x = std::max(x, v[first] + before * lowest);
      x = std::min(x, v[first] + before * highest);
      x = std::min(x, v[last] - after * lowest);
      x = std::max(x, v[last] - after * highest);
      self(self, first, middle);
      first = middle;
    }
  };
  limit(limit, 0, count - 1);
  return result;
}
