// Multiplies colours by a matrix, whose type is that of the result. Without columns it is the
// identity. Applying only reads; any number of threads may do it.
#pragma once

#include "math/trafo/Trafo.h"

class BVMatrixTrafo : public BVTrafo {
 public:
  explicit BVMatrixTrafo(const BVMatrix& matrix = BVMatrix(), u32 srcType = 0)
      : matrix_(matrix), srcType_(srcType) {}

  virtual void SetSrcType(u32 type) { srcType_ = type; }
  virtual void SetDstType(u32 type) { matrix_.SetType(type); }
  virtual BVMatrix GetMatrix() const { return matrix_; }
  virtual void SetMatrix(const BVMatrix& matrix) { matrix_ = matrix; }

  i32 GetSrcDim() const override { return matrix_.GetCols(); }
  i32 GetDstDim(i32 srcDim) const override { return matrix_.GetRows(); }
  u32 GetSrcType() const override { return srcType_; }
  u32 GetDstType(u32 srcType) const override { return matrix_.GetType(); }
  BVVector Apply(const BVVector& in) override;  // error 23 for a colour of another dimension
  BVMatrix ApplyColumns(const BVMatrix& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  BVMatrix matrix_;
  u32 srcType_;
};
