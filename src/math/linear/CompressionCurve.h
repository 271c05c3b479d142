// Curves that compress a range of tones, and limits for the slope of sampled ones. Plain values;
// reading changes nothing.
#pragma once

#include "math/linear/Vector.h"

// A cubic Bezier curve as a function of x, from one corner of a rectangle to the other. It goes on
// in straight lines outside.
class BVCompressionCurve {
 public:
  BVCompressionCurve();

  // Points are vectors of x and y. The inner control points lie in the unit square, those of
  // SetFromPoints in the coordinates of the rectangle.
  void SetControlPoints(const BVVector& p1, const BVVector& p2);
  void SetFromPoints(const BVVector& origin, const BVVector& end, const BVVector& q1,
                     const BVVector& q2);
  // The slopes at both ends, and how far they reach.
  void SetFromSlopes(double startSlope, double endSlope, double knee);

  double Evaluate(double x) const;
  double EvaluateUnit(double x) const;  // within the unit square

 private:
  struct Point {
    double x, y;
  };
  static Point CalcTangent(double x, double y);
  double SolveT(double x) const;
  double CalcY(double t) const;

  Point p1_, p2_, startTangent_, endTangent_, origin_ = {0, 0}, end_ = {1, 1};
};

// y = g x / ((g - 1) x + 1), from (0, 0) to (1, 1).
class BVGainCurve {
 public:
  void SetThroughPoint(double x, double y);
  double GetFactor(double x) const;  // y / x

 private:
  double gain_ = 1;
};

// The curve in ascending order, with steps between neighbours that lie between two limits as far as
// its first and last value allow. Where all steps of a curve are equal, they stay so.
BVVector LimitSlope(const BVVector& curve, double lowest, double highest);
