/*
 * Inverts matrices, builds pseudo-inverses and solves quadratic and cubic equations. Invert tries
 * closed forms up to three rows and elimination beyond; PseudoInverse goes through Invert or
 * through SVD. The cubic solver finds one root and leaves the others to SolveQuadratic, except
 * where the cosine form gives all three, so a change to the order or count of the quadratic
 * results reaches the cubic ones.
 */
#include "math/linear/Algebra.h"

#include <algorithm>
#include <cmath>

namespace {

[[noreturn]] void Raise(i32 code, i32 line) {
  BVRaise(code, "BVMatrix", line);
}

// Closed forms for up to three rows; false when the matrix is singular.
bool InvertSmall(const BVMatrix& a, BVMatrix* result) {
  const double* x = a.GetData();
  double* y = result->GetBuffer();
  if (a.GetRows() == 1) {
    if (x[0] == 0) return false;
    y[0] = 1 / x[0];
    return true;
  }
  if (a.GetRows() == 2) {
    const double determinant = x[3] * x[0] - x[2] * x[1];
    if (determinant == 0) return false;
    y[0] = x[3] / determinant;
    y[1] = -x[1] / determinant;
    y[2] = -x[2] / determinant;
    y[3] = x[0] / determinant;
    return true;
  }
  const double determinant = x[0] * (x[8] * x[4] - x[7] * x[5]) -
                             x[1] * (x[8] * x[3] - x[6] * x[5]) +
                             x[2] * (x[7] * x[3] - x[6] * x[4]);
  if (determinant == 0) return false;
  // The elements are cofactors of the transposed matrix over the determinant, which is why y[1] is
  // made from column 1 and 2 of x and not from its rows.
  y[0] = (x[8] * x[4] - x[7] * x[5]) / determinant;
  y[1] = -(x[8] * x[1] - x[7] * x[2]) / determinant;
  y[2] = (x[5] * x[1] - x[4] * x[2]) / determinant;
  y[3] = -(x[8] * x[3] - x[6] * x[5]) / determinant;
  y[4] = (x[8] * x[0] - x[6] * x[2]) / determinant;
  y[5] = -(x[5] * x[0] - x[3] * x[2]) / determinant;
  y[6] = (x[7] * x[3] - x[6] * x[4]) / determinant;
  y[7] = -(x[7] * x[0] - x[6] * x[1]) / determinant;
  y[8] = (x[4] * x[0] - x[3] * x[1]) / determinant;
  return true;
}

// Gauss-Jordan elimination. A column without a pivot ends it with false, or costs its row of the
// result when `partial` is set.
bool Eliminate(BVMatrix work, BVMatrix* result, bool partial) {
  const i32 n = work.GetRows();
  result->SetIdentity();
  double *x = work.GetBuffer(), *y = result->GetBuffer();
  const auto row = [n](double* matrix, i32 index) { return matrix + i64{index} * n; };
  for (i32 k = 0; k < n; ++k) {
    double *xk = row(x, k), *yk = row(y, k);
    // The search starts at row k because the rows above already belong to earlier columns. Taking
    // the largest element keeps rounding errors from growing.
    const i32 pivotRow = FindPivotRow(work, k);
    if (row(x, pivotRow)[k] == 0) {
      if (!partial) return false;
      std::fill(yk, yk + n, 0.0);
      continue;
    }
    if (pivotRow != k) {
      std::swap_ranges(xk, xk + n, row(x, pivotRow));
      std::swap_ranges(yk, yk + n, row(y, pivotRow));
    }
    const double pivot = xk[k];
    for (i32 j = 0; j < n; ++j) xk[j] /= pivot;
    for (i32 j = 0; j < n; ++j) yk[j] /= pivot;
    // Rows above k are cleared too, so no back substitution has to follow.
    for (i32 r = 0; r < n; ++r) {
      if (r == k) continue;
      double *xr = row(x, r), *yr = row(y, r);
      // Must be read before the loop, which changes xr[k] itself at j = k.
      const double factor = xr[k];
      for (i32 j = 0; j < n; ++j) xr[j] -= factor * xk[j];
      for (i32 j = 0; j < n; ++j) yr[j] -= factor * yk[j];
    }
  }
  return true;
}

}  // namespace

BVMatrix Invert(const BVMatrix& a, i32 mode) {
  if (a.GetRows() != a.GetCols()) Raise(BVError::DimMismatch, __LINE__);
  // Must come before InvertSmall, which takes whatever has neither one nor two rows for three.
  if (a.IsEmpty()) return a;
  BVMatrix result(a.GetRows(), a.GetCols());
  const bool isSmall = a.GetRows() <= 3, partial = mode == kInvertOrPartial;
  if (isSmall && InvertSmall(a, &result)) return result;
  // A small matrix gets here only when it is singular, and is eliminated only in partial mode.
  // That mode succeeds in any case, so the lines below are for the other two.
  if ((!isSmall || partial) && Eliminate(a, &result, partial)) return result;
  if (mode != kInvertOrEmpty) Raise(BVError::SingularMatrixErr, __LINE__);
  return BVMatrix();
}

BVMatrix Inverted(const BVMatrix& a) {
  return Invert(a, kInvertOrRaise);
}

i32 FindPivotRow(const BVMatrix& a, i32 col) {
  i32 best = col;
  double largest = 0;
  for (i32 row = col; row < a.GetRows(); ++row) {
    const double magnitude = std::fabs(a.Get(row, col));
    // The strict comparison keeps the first of equal magnitudes: 0, -3, 3 gives row 1.
    if (magnitude > largest) {
      largest = magnitude;
      best = row;
    }
  }
  return best;
}

BVMatrix PseudoInverse(const BVMatrix& a, i32 method, double tolerance, BVProgress* progress) {
  if (a.IsEmpty()) return a;
  if (method == kNormalEquations) {
    if (a.GetRows() == a.GetCols()) return Invert(a, kInvertOrPartial);
    const BVMatrix transposed = Transposed(a);
    // The smaller of the two possible products is inverted: a 2 x 3 matrix needs a 2 x 2 inverse
    // here, a 5 x 2 matrix the same below.
    if (a.GetRows() < a.GetCols()) {
      return Multiply(transposed, Invert(Multiply(a, transposed), kInvertOrPartial));
    }
    return Multiply(Invert(Multiply(transposed, a), kInvertOrPartial), transposed);
  }
  if (method != kSingularValues) Raise(BVError::ArgErr, __LINE__);
  BVMatrix u, w, v;
  SVD(a, u, w, v, progress);
  double largest = w.Get(0, 0);
  for (i32 i = 1; i < w.GetRows(); ++i) largest = std::max(largest, w.Get(i, i));
  const double threshold = tolerance * largest;
  for (i32 i = 0; i < w.GetRows(); ++i) {
    double& value = w.At(i, i);
    // Also keeps a value of 0 from being divided by. With tolerance 1e-6 the values 5, 2, 1e-7
    // have the threshold 5e-6 and become 0.2, 0.5, 0.
    value = value > threshold ? 1 / value : 0;
  }
  return Multiply(Multiply(v, w), Transposed(u));
}

BVVector SolveLeastSquares(const BVMatrix& a, const BVVector& b) {
  return PseudoInverse(a, kNormalEquations, 1e-6) * b;
}

i32 SolveQuadratic(double a, double b, double c, double* x1, double* x2) {
  double ignored;
  // Null results may share one variable, so neither may be read back once written.
  double &first = x1 ? *x1 : ignored, &second = x2 ? *x2 : ignored;
  if (a == 0) {
    if (b == 0 && c != 0) return 0;
    first = second = b == 0 ? 0 : -c / b;
    return 1;
  }
  const double discriminant = b * b - 4 * a * c;
  // Turning all signs keeps the roots and makes b positive, so that q adds two numbers of one sign
  // and loses no digits. 1, -3, 2 becomes -1, 3, -2 with q = -2, which gives -2 / -1 = 2 and -2 /
  // -2 = 1.
  if (b < 0) {
    a = -a;
    b = -b;
    c = -c;
  }
  if (discriminant < 0) {
    first = b / (-2 * a);
    second = std::sqrt(-discriminant) / (2 * a);
    return 0;
  }
  const double q = -(std::sqrt(discriminant) + b) / 2;
  first = q / a;
  second = q == 0 ? 0 : c / q;  // q is 0 only where both roots are
  return discriminant == 0 ? 1 : 2;
}

namespace {

// For x^3 + e1 x^2 + e2 x + e3 with a root near -e1 that is far from the others: the closed form
// would lose these in its rounding.
i32 SolveWithFarRoot(double e1, double e2, double e3, double* x1, double* x2, double* x3) {
  // Newton's method from -e1, value and derivative both in Horner form. For e1 = -1000, e2 = 1, e3
  // = -1 the first step goes from 1000 to about 999.999.
  double far = -e1;
  for (i32 i = 0; i < 8; ++i) {
    far -= (((far + e1) * far + e2) * far + e3) / ((3 * far + 2 * e1) * far + e2);
  }
  // The three roots multiply to -e3, and e2 is this product plus far times the sum of the other
  // two. Taking that sum from e1 + far would subtract nearly equal numbers.
  const double product = -e3 / far;
  double near[2] = {};
  const i32 count = SolveQuadratic(1, (product - e2) / far, product, near, near + 1);
  double* const others[] = {far < 0 || count == 0 ? x2 : x1, x3};
  double* const first = far < 0 || count == 0 ? x1 : x2;
  // In the order of the closed form: the least root, the largest, the one between.
  if (count > 0 && (near[0] < near[1]) == (far < 0)) std::swap(near[0], near[1]);
  if (first) *first = far;
  for (i32 i = 0; i < 2; ++i) {
    if (others[i]) *others[i] = near[i];
  }
  return count == 0 ? 1 : 3;
}

}  // namespace

i32 SolveCubicEquation(double a, double b, double c, double d, double* x1, double* x2, double* x3) {
  if (a == 0) return SolveQuadratic(b, c, d, x1, x2);
  double ignored;
  double& first = x1 ? *x1 : ignored;
  // The root 0 is split off. It counts again if the quadratic has it too: 3, -6, 0, 0 answers 3
  // with 0, 2, 0.
  if (d == 0) {
    first = 0;
    return SolveQuadratic(a, b, c, x2, x3) + 1;
  }
  const double e1 = b / a, e2 = c / a, e3 = d / a;
  constexpr double kFar = 10;
  // The square and cube root bring e2 and e3 to the size of a root, so the three can be compared.
  if (std::fabs(e1) > kFar * std::max(std::sqrt(std::fabs(e2)), std::cbrt(std::fabs(e3)))) {
    return SolveWithFarRoot(e1, e2, e3, x1, x2, x3);
  }
  // With x = t - e1 / 3 the equation becomes t^3 - 3 q t + 2 r = 0. For 1, -6, 11, -6 q is 1/3 and
  // r is 0, so the angle is a quarter turn and the results are 1, 3, 2.
  const double q = (e1 * e1 - 3 * e2) / 9;
  const double r = (2 * e1 * e1 * e1 - 9 * e1 * e2 + 27 * e3) / 54;
  const double difference = q * q * q - r * r;
  if (difference >= 0) {
    constexpr double kTurn = 6.283185307179586;
    const double root = std::sqrt(q * q * q);
    // Rounding may push the quotient just beyond 1.
    const double angle = root == 0 ? 0 : std::acos(std::clamp(r / root, -1.0, 1.0));
    double* results[] = {x1, x2, x3};
    for (i32 k = 0; k < 3; ++k) {
      if (results[k]) *results[k] = -2 * std::sqrt(q) * std::cos((angle + kTurn * k) / 3) - e1 / 3;
    }
    return root == 0 ? 1 : 3;
  }
  // Adding the magnitude of r avoids cancellation; the sign comes back in the root. For 1, 0, 0,
  // -8 r is -4, t is the cube root of 4 + 4 and the root is 2.
  const double t = std::pow(std::sqrt(-difference) + std::fabs(r), 1.0 / 3);
  const double sum = q / t + t;
  const double root = (r >= 0 ? -sum : sum) - e1 / 3;
  first = root;
  // Dividing the cubic by x - root leaves this quadratic.
  return SolveQuadratic(1, e1 + root, e2 + root * (e1 + root), x2, x3) + 1;
}

double CubicRootCardano(double q, double p) {
  // The two cube roots of Cardano's formula multiply to -p / 3, so the second follows by division.
  // For q = 5, p = 4 u is about 1.758 and the result 1.
  const double u = std::pow(std::sqrt(p * p * p / 27 + q * q / 4) + q / 2, 1.0 / 3);
  return u - p / (3 * u);
}

double CubicValue(double x, double p) {
  return x * x * x + p * x;
}

double CubicLinearCoefficient(double x, double q) {
  if (x == 0) Raise(BVError::DivZero, __LINE__);
  return q / x - x * x;
}
