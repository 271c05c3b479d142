// Curves through points: of one number (x to y), and through a space (t from 0 to 1 to a point).
// They are made once; evaluating one changes nothing in it.
#pragma once

#include "math/linear/Matrix.h"

class BVDoubleFunc {
 public:
  virtual ~BVDoubleFunc() = default;
  virtual double Eval(double x) const = 0;
};

// A straight line between two points, level beyond them.
class BVLinearRampFunc : public BVDoubleFunc {
 public:
  BVLinearRampFunc(double x0, double x1, double y0, double y1);
  double Eval(double x) const override;

 private:
  double x0_, x1_, y0_, y1_;
};

// The natural cubic spline; its ends go on as they are beyond the points. Points may come in any
// order. A single point has no value elsewhere (error 7), no points are 0 everywhere.
class BVCubicSpline : public BVDoubleFunc {
 public:
  BVCubicSpline() = default;
  BVCubicSpline(const BVVector& x, const BVVector& y) { SetPoints(x, y); }
  virtual void SetPoints(const BVVector& x, const BVVector& y);
  double Eval(double x) const override;

 protected:
  bool SetSorted(const BVVector& x, const BVVector& y);  // false when there is nothing to bend

  // Behind point i the curve is y + b u + c u^2 + d u^3 for u = x - x[i].
  BVVector x_, y_, b_, c_, d_;
};

// A cubic spline that never leaves the range between two neighbouring points.
class BVMonotoneCubicSpline : public BVCubicSpline {
 public:
  BVMonotoneCubicSpline(const BVVector& x, const BVVector& y) { SetPoints(x, y); }
  void SetPoints(const BVVector& x, const BVVector& y) override;
};

class BVDoubleToVectorFunc {
 public:
  virtual ~BVDoubleToVectorFunc() = default;
  virtual BVVector Eval(double t) const = 0;
};

// Straight lines from column to column, which are evenly spaced in t.
class BVLinearSpline : public BVDoubleToVectorFunc {
 public:
  explicit BVLinearSpline(const BVMatrix& points) : points_(points) {}
  BVVector Eval(double t) const override;

 private:
  BVMatrix points_;
};

// The same, each line bent towards its neighbours.
class BVSmoothSpline : public BVDoubleToVectorFunc {
 public:
  explicit BVSmoothSpline(const BVMatrix& points) : points_(points) {}
  virtual void SetPoints(const BVMatrix& points) { points_ = points; }
  BVVector Eval(double t) const override;

 private:
  BVMatrix points_;
};

// Cubic Bezier segments, evenly spaced in t. Fewer than three points, or a t outside 0..1, are
// error 3.
class BVBezierSpline : public BVDoubleToVectorFunc {
 public:
  // The curve starts and ends at the outer points and comes near the others.
  void SetControlPoints(const BVMatrix& points);
  // The curve passes through all points. Below 1.28e-6 no tolerance can be kept: error 3.
  void FitThroughPoints(const BVMatrix& points, double tolerance);
  BVVector Eval(double t) const override;

 private:
  BVMatrix control_;  // three columns for each segment, and the last point
};

// Each row as an evenly spaced table with that many values.
BVMatrix ResampleMatrixRows(const BVMatrix& m, i32 count);
// Where p stands along the line from a (0) to b (1), also beyond them; 0.5 when they are one point.
double ProjectOntoLine(const BVVector& a, const BVVector& b, const BVVector& p);
