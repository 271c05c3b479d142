// A table that samples another transform, all at once or as its values are asked for. It can also
// be made from measured points: then it begins with few grid points and grows, and between the
// steps it is corrected until the points are met as well as such a table can.
//
// Once precomputed, threads may share it. The lazy mode writes while it is applied; each thread
// gets its copy from CloneForThread.
#pragma once

#include "math/grid/LutTrafo.h"

class BVTrafoLutTrafo : public BVLutTrafo {
 public:
  BV_CLASS_NAME(BVTrafoLutTrafo, BVLutTrafo)

  enum Mode : u32 {
    kLazy = 0,         // a value is computed when it is first asked for, then kept
    kPrecomputed = 1,  // all values are there, and the other transform is no longer needed
    kDirect = 2,       // nothing is stored
  };

  explicit BVTrafoLutTrafo(u32 scheme) : BVLutTrafo(scheme) {}
  BVTrafoLutTrafo(const BVTrafoLutTrafo& other);  // with a table of its own
  BVTrafoLutTrafo& operator=(const BVTrafoLutTrafo& other);

  i32 GetSrcDim() const override { return srcDim_; }
  i32 GetDstDim(i32) const override { return dstDim_; }
  u32 GetSrcType() const override { return srcType_; }
  u32 GetDstType(u32) const override { return dstType_; }
  BVVector GetGridValue(i32 point) override;
  void SetGridValue(i32 point, const BVVector& value) override;
  bool HasPlainValues() const override { return mode_ == kPrecomputed; }
  BVPtr<BVTrafo> CloneForThread() override;

  // A new table without values. Error 4 when it is too large, 3 for another mode; then nothing
  // changes.
  virtual void SetupTable(i32 srcDim, i32 dstDim, u32 srcType, u32 dstType,
                          const BVArray<i32>& gridSizes, u32 mode);
  void SetTrafo(BVPtr<BVTrafo> trafo, const BVArray<i32>& gridSizes, u32 mode);
  // What the sampled transform makes of a grid point; error 20 when there is none.
  BVVector EvaluateGridPoint(i32 point);
  // The same transform on another grid. With kBeyondCells the old table is read with the grid
  // points around each cell as well.
  enum ResampleFlags : u32 { kBeyondCells = 1 };
  void Resample(const BVArray<i32>& gridSizes, u32 flags);

  // Makes a table from points, the columns of two matrices. The request is one of CalcGridPoints,
  // the flags are CorrectionFlags.
  void BuildFromPoints(const BVMatrix& src, const BVMatrix& dst, i32 gridRequest, u32 flags,
                       BVProgress* progress = nullptr);
  // Its steps: a first table from an interpolation of the points; corrections, each of which must
  // divide the error by more than `factor` or is undone and the last; growth, with corrections.
  virtual void InitFromPoints(const BVMatrix& src, const BVMatrix& dst, i32 gridRequest);
  virtual void FitToPoints(const BVMatrix& src, const BVMatrix& dst, i32 iterations, double factor,
                           u32 flags, BVProgress* progress = nullptr);
  virtual void GrowToPoints(const BVMatrix& src, const BVMatrix& dst, i32 gridRequest, u32 flags,
                            BVProgress* progress = nullptr);

 protected:
  // A class with fields of its own overrides both, so that they are copied and come back when a
  // correction is undone.
  virtual BVPtr<BVTrafoLutTrafo> Copy() const { return BVNew<BVTrafoLutTrafo>(*this); }
  virtual void Restore(const BVTrafoLutTrafo& copy) { *this = copy; }

 private:
  void MakeTable(const BVCLUT& layout, u32 mode);
  void Sample(BVTrafo& trafo);
  // The places of some grid points, and their values, a column for each.
  BVMatrix GetGridPoints(i32 first, i32 count);
  void SetGridValues(i32 first, const BVMatrix& values);
  BVVector GetStoredValue(i32 point) const;

  u32 srcType_ = 0, dstType_ = 0;
  i32 srcDim_ = 0, dstDim_ = 0;
  u32 mode_ = kLazy;
  BVPtr<BVTrafo> trafo_;
  BVArray<double> values_;
  BVArray<u8> isKnown_;  // for each grid point, in the lazy mode
};
