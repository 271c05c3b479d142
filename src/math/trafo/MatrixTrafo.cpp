/*
 * Converts one colour or many in columns with the same matrix; without columns in it, the input
 * comes back unchanged.
 */
#include "math/trafo/MatrixTrafo.h"

BVVector BVMatrixTrafo::Apply(const BVVector& in) {
  return matrix_.GetCols() < 1 ? in : matrix_ * in;
}

BVMatrix BVMatrixTrafo::ApplyColumns(const BVMatrix& in) {
  if (matrix_.GetCols() < 1) return in;
  BVMatrix out = Multiply(matrix_, in);
  out.SetType(matrix_.GetType());
  return out;
}
