// Inverses, decompositions and roots. Nothing here changes its input or keeps a state.
#pragma once

#include "math/linear/Matrix.h"

class BVProgress;

// What a matrix without an inverse gives.
enum InvertMode : i32 {
  kInvertOrRaise = 0,    // error 24
  kInvertOrEmpty = 1,    // an empty matrix
  kInvertOrPartial = 2,  // an inverse of what can be inverted, zeros for the rest
};
// Error 23 when the matrix is not square. Only an exact 0 counts as singular.
BVMatrix Invert(const BVMatrix& a, i32 mode = kInvertOrRaise);
BVMatrix Inverted(const BVMatrix& a);

// The row from `col` down that has the largest magnitude in that column; `col` itself when all are
// 0.
i32 FindPivotRow(const BVMatrix& a, i32 col);

// a = u x w x transposed v. w is diagonal and holds the singular values, none negative, in no
// order. Error 25 when they cannot be found.
void SVD(const BVMatrix& a, BVMatrix& u, BVMatrix& w, BVMatrix& v, BVProgress* progress = nullptr);

enum PseudoInverseMethod : i32 {
  kNormalEquations = 0,
  kSingularValues = 1,  // those up to tolerance x the largest count as 0
};
BVMatrix PseudoInverse(const BVMatrix& a, i32 method, double tolerance,
                       BVProgress* progress = nullptr);
// The x for which a x comes closest to b.
BVVector SolveLeastSquares(const BVMatrix& a, const BVVector& b);

// These answer how many real roots there are; results may be null. Without a real root the
// quadratic one gives the real and the imaginary part of the complex ones.
i32 SolveQuadratic(double a, double b, double c, double* x1, double* x2);
i32 SolveCubicEquation(double a, double b, double c, double d, double* x1, double* x2, double* x3);

// Around x^3 + p x = q, for callers that iterate on it: its real root (a NaN when there are three),
// its left side, and the p that makes x a root (error 22 for x = 0).
double CubicRootCardano(double q, double p);
double CubicValue(double x, double p);
double CubicLinearCoefficient(double x, double q);
