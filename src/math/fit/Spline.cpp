/*
 * Computes curves through points, with the work done when they are set and evaluation only reading
 * the outcome. The splines of one number sort their points and store a cubic for each interval;
 * the natural and the monotone kind differ in how they find the coefficients and share one Eval.
 * The curves through space turn t into a column and a part of the way to the next. The Bezier
 * curve first turns its points into control columns, so these must be set before Eval.
 */
#include "math/fit/Spline.h"

#include <cmath>
#include <utility>

#include "math/linear/Numeric.h"
#include "math/linear/SortColumns.h"

namespace {

constexpr char kSource[] = "BVInterpolation";
// Running out of passes is no error: the curve stays as the last pass left it.
constexpr i32 kMaxFitPasses = 1000;
constexpr double kLeastTolerance = 1.28e-6;

// Two points with the same x make an interval of width 0. Its slope counts as 0, so that no
// infinite or undefined number gets into the coefficients.
double DivideOrZero(double a, double b) {
  return b == 0 ? 0 : a / b;
}

}  // namespace

BVLinearRampFunc::BVLinearRampFunc(double x0, double x1, double y0, double y1)
    : x0_(x0), x1_(x1), y0_(y0), y1_(y1) {
  // Each y moves with its x: (1, 0, 10, 20) becomes 20 at 0 and 10 at 1. Eval relies on x0_ not
  // being above x1_.
  if (x0 > x1) {
    std::swap(x0_, x1_);
    std::swap(y0_, y1_);
  }
}

double BVLinearRampFunc::Eval(double x) const {
  return x < x0_ ? y0_ : x > x1_ ? y1_ : InterpolateLinear(x0_, y0_, x1_, y1_, x);
}

bool BVCubicSpline::SetSorted(const BVVector& x, const BVVector& y) {
  x_ = x;
  y_ = y;
  BVSortRefVector(&x_, &y_).ShellSort();
  // With fewer than three points the callers compute no coefficients, and Eval doesn't read them
  // then.
  return x_.GetDim() >= 3;
}

void BVCubicSpline::SetPoints(const BVVector& x, const BVVector& y) {
  if (!SetSorted(x, y)) return;
  const i32 n = x_.GetDim();
  const auto width = [this](i32 i) { return x_[i + 1] - x_[i]; };
  const auto slope = [&](i32 i) { return DivideOrZero(y_[i + 1] - y_[i], width(i)); };

  // Forward sweep over the equations of the inner points, then back.
  BVVector mu(n), z(n);
  // The unknowns are the c_, tied to their neighbours by width(i-1) c[i-1] + 2 (x[i+1] - x[i-1])
  // c[i] + width(i) c[i+1] = alpha. The sweep removes c[i-1], which leaves c[i] = z[i] - mu[i]
  // c[i+1].
  for (i32 i = 1; i < n - 1; ++i) {
    const double alpha = 3 * slope(i) - 3 * slope(i - 1);
    const double l = 2 * (x_[i + 1] - x_[i - 1]) - width(i - 1) * mu[i - 1];
    // Only three points with the same x give 0 here. Their mu and z stay 0, and so does the bend.
    if (l == 0) continue;
    mu[i] = width(i) / l;
    z[i] = (alpha - width(i - 1) * z[i - 1]) / l;
  }
  b_ = c_ = d_ = BVVector(n);
  // Backwards, as each c_ needs the one behind it; the last is 0, the natural end. For y = 0, 1, 0
  // at x = 0, 1, 2 the sweep gives mu[1] = 0.25 and z[1] = -1.5. So c_[1] = -1.5, b_[0] = 1 + 1.5
  // / 3 = 1.5 and d_[0] = -0.5, which reaches 1.5 - 0.5 = 1 at x = 1.
  for (i32 j = n - 2; j >= 0; --j) {
    c_[j] = z[j] - mu[j] * c_[j + 1];
    const double h = width(j);
    // Skipped only after c_[j] is set, because the next turn reads it.
    if (h == 0) continue;
    b_[j] = slope(j) - h * (c_[j + 1] + 2 * c_[j]) / 3;
    d_[j] = (c_[j + 1] - c_[j]) / (3 * h);
  }
}

void BVMonotoneCubicSpline::SetPoints(const BVVector& x, const BVVector& y) {
  if (!SetSorted(x, y)) return;
  const i32 n = x_.GetDim();
  const auto width = [this](i32 i) { return x_[i + 1] - x_[i]; };
  const auto slope = [&](i32 i) { return DivideOrZero(y_[i + 1] - y_[i], width(i)); };
  // Here b_ holds the slope at each point, one more than there are intervals, since each interval
  // needs the slopes at both of its ends.
  b_ = BVVector(n);
  c_ = d_ = BVVector(n - 1);
  b_[0] = slope(0);
  b_[n - 1] = slope(n - 2);
  for (i32 i = 1; i < n - 1; ++i) {
    // Level at the tops and bottoms.
    const double before = slope(i - 1), behind = slope(i);
    // This also keeps a slope of 0 out of the divisions below.
    if (before * behind <= 0) continue;
    const double sum = width(i - 1) + width(i);
    // A weighted harmonic mean, which stays within three times the smaller slope; that is what
    // keeps the cubic from overshooting. Slopes 1 and 2 over widths of 1 give 6 / (3 / 1 + 3 / 2)
    // = 1.33.
    b_[i] = 3 * sum / ((sum + width(i)) / before + (sum + width(i - 1)) / behind);
  }
  for (i32 i = 0; i < n - 1; ++i) {
    // k is chosen so that the cubic arrives at the next point with exactly the slope b_[i + 1].
    const double h = width(i), k = b_[i] + b_[i + 1] - 2 * slope(i);
    c_[i] = DivideOrZero(slope(i) - b_[i] - k, h);
    d_[i] = DivideOrZero(k, h * h);
  }
}

double BVCubicSpline::Eval(double x) const {
  const i32 n = x_.GetDim();
  if (n < 1) return 0;
  if (x == x_[0]) return y_[0];
  if (x == x_[n - 1]) return y_[n - 1];
  if (n <= 2) return InterpolateLinear(x_[0], y_[0], x_[1], y_[1], x);
  // Ends with x between points high and low. The search starts at n - 2, so an x beyond the last
  // point uses the last interval. For points 0, 0.1, 0.35, 0.6, 1 and x = 0.5 it stops at high =
  // 2, and u is 0.15.
  i32 low = 0, high = n - 2;
  while (low <= high) {
    const i32 middle = (low + high) / 2;
    if (x == x_[middle]) return y_[middle];
    if (x > x_[middle]) {
      low = middle + 1;
    } else {
      high = middle - 1;
    }
  }
  // Before the first point high ends at -1; the first cubic is then followed backwards with a
  // negative u.
  const i32 i = high < 0 ? 0 : high;
  const double u = x - x_[i];
  return y_[i] + (b_[i] + (c_[i] + d_[i] * u) * u) * u;
}

namespace {

// The column before a t between 0 and 1, and how far behind it t lies.
i32 FindColumn(const BVMatrix& points, double t, double& part) {
  // Five columns and t = 0.3 give the position 1.2, thus column 1 and part 0.2. Callers answer a t
  // at or beyond the ends themselves, as the last column has none behind it.
  const double position = (points.GetCols() - 1) * t;
  const i32 column = static_cast<i32>(position);
  part = position - column;
  return column;
}

// How far a stands off the line through p and q.
BVVector OffTheLine(const BVVector& a, const BVVector& p, const BVVector& q) {
  const BVVector along = q - p;
  const double length = along.SquaredLength();
  const double position = length > 0 ? Dot(a - p, along) / length : 0;
  return a - (p + position * along);
}

}  // namespace

BVVector BVLinearSpline::Eval(double t) const {
  // Written as a negation so that a NaN also ends here and is not turned into a column.
  if (!(t > 0)) return points_.GetColumn(0);
  if (t >= 1) return points_.GetColumn(points_.GetCols() - 1);
  double part;
  const i32 column = FindColumn(points_, t, part);
  return (1 - part) * points_.GetColumn(column) + part * points_.GetColumn(column + 1);
}

BVVector BVSmoothSpline::Eval(double t) const {
  const i32 n = points_.GetCols();
  if (n <= 0) return BVVector();
  if (n == 1 || !(t > 0)) return points_.GetColumn(0);
  if (t >= 1) return points_.GetColumn(n - 1);
  double part;
  const i32 column = FindColumn(points_, t, part);
  const BVVector a = points_.GetColumn(column), b = points_.GetColumn(column + 1);
  BVVector result = a + part * (b - a);
  // Both bends are 0 at the ends of the line.
  if (column >= 1) {
    // The second derivative of this bend runs evenly from -3 times the offset of a to 0 at b. The
    // line before ends with the same value at a, so the curvature doesn't jump there. Halfway the
    // bend is 0.1875 of the offset.
    const double left = 1 - part;
    result += 0.5 * (left - left * left * left) * OffTheLine(a, points_.GetColumn(column - 1), b);
  }
  if (column + 2 < n) {
    result += 0.5 * (part - part * part * part) * OffTheLine(b, points_.GetColumn(column + 2), a);
  }
  return result;
}

void BVBezierSpline::SetControlPoints(const BVMatrix& points) {
  const i32 m = points.GetCols() - 1;
  if (m < 2) BVRaise(BVError::ArgErr, kSource, __LINE__);
  control_ = BVMatrix(points.GetRows(), 3 * m + 1, points.GetType());
  for (i32 row = 0; row < points.GetRows(); ++row) {
    const auto p = [&](i32 k) { return points.UncheckedGet(row, k); };
    const auto control = [&](i32 column) -> double& { return control_.UncheckedAt(row, column); };
    control(0) = p(0);
    control(3 * m) = p(m);
    // These are the Bezier points of a uniform cubic B-spline. Each junction 3k is the middle
    // between the control points beside it, so the curve has no kink there. Values 0, 3, 0 put the
    // middle junction at 12 / 6 = 2, not 3.
    for (i32 k = 1; k < m; ++k) {
      control(3 * k - 2) = (2 * p(k - 1) + p(k)) / 3;
      control(3 * k) = (p(k - 1) + 4 * p(k) + p(k + 1)) / 6;
      control(3 * k + 2) = (p(k) + 2 * p(k + 1)) / 3;
    }
    // The loop reaches neither column 2 nor column 3m - 2, as they belong to the outer points.
    control(2) = (p(0) + 2 * p(1)) / 3;
    control(3 * m - 2) = (2 * p(m - 1) + p(m)) / 3;
  }
}

void BVBezierSpline::FitThroughPoints(const BVMatrix& points, double tolerance) {
  if (!(tolerance >= kLeastTolerance)) BVRaise(BVError::ArgErr, kSource, __LINE__);
  SetControlPoints(points);
  const i32 m = points.GetCols() - 1;
  // Each pass leaves a quarter of an error to the neighbours. Numbers too large for the tolerance
  // never get there.
  for (i32 pass = 0; pass < kMaxFitPasses; ++pass) {
    for (i32 row = 0; row < points.GetRows(); ++row) {
      double* control = control_.GetBuffer() + i64{row} * control_.GetCols();
      for (i32 k = 1; k < m; ++k) {
        double* junction = control + 3 * k;
        // The steps are those of moving point k of the B-spline by 1.5 times the rest, so the
        // segments stay smoothly joined. Both ends of the curve stay fixed, hence the two
        // conditions.
        const double rest = points.UncheckedGet(row, k) - *junction;
        if (k > 1) junction[-3] += rest / 4;
        junction[-2] += rest / 2;
        junction[-1] += rest;
        junction[0] += rest;
        junction[1] += rest;
        junction[2] += rest / 2;
        if (k < m - 1) junction[3] += rest / 4;
      }
    }
    // Checked only after a whole pass, since correcting one junction shifts the ones beside it.
    bool isClose = true;
    for (i32 k = 1; k < m && isClose; ++k) {
      isClose = Distance(points.GetColumn(k), control_.GetColumn(3 * k)) <= tolerance;
    }
    if (isClose) return;
  }
}

BVVector BVBezierSpline::Eval(double t) const {
  const i32 m = (control_.GetCols() - 1) / 3;
  if (m < 2 || !(t >= 0 && t <= 1)) BVRaise(BVError::ArgErr, kSource, __LINE__);
  i32 column = 3 * static_cast<i32>(m * t);
  // At t = 1 no segment begins, so the last one is used with u = 1. Otherwise, with m = 4 and t =
  // 0.3, column is 3 and u is (3.6 - 3) / 3 = 0.2.
  if (column == 3 * m) column = 3 * m - 3;
  const double u = (3 * m * t - column) / 3, v = 1 - u;
  BVVector result(control_.GetRows(), control_.GetType());
  for (i32 row = 0; row < control_.GetRows(); ++row) {
    const double* b = control_.GetData() + i64{row} * control_.GetCols() + column;
    result[row] = b[0] * v * v * v + 3 * b[1] * u * v * v + 3 * b[2] * u * u * v + b[3] * u * u * u;
  }
  return result;
}

BVMatrix ResampleMatrixRows(const BVMatrix& m, i32 count) {
  // Comes before the check, so a matrix with a single column may keep it.
  if (m.GetCols() == count) return m;
  if (count < 2) BVRaise(BVError::DimMismatch, kSource, __LINE__);
  BVMatrix result(m.GetRows(), count, m.GetType());
  for (i32 row = 0; row < m.GetRows(); ++row) result.SetRow(row, m.GetRow(row).Resample(count));
  return result;
}

double ProjectOntoLine(const BVVector& a, const BVVector& b, const BVVector& p) {
  const BVVector along = b - a;
  const double length = along.SquaredLength();
  return length > 0 ? Dot(along, p - a) / length : 0.5;
}
