// The base of every transform that interpolates in a table. Derived classes own the samples and say
// how a grid point is read; a copy that owns its samples must point its table at them. Most tables
// are complete and hold plain values: these say so (HasPlainValues), so that a colour costs no call
// for each corner of its cell and threads may share the table.
#pragma once

#include "math/grid/CLUT.h"
#include "math/grid/HyperSquareTrafo.h"

class BVLutTrafo : public BVHyperSquareTrafo {
 public:
  BV_CLASS_NAME(BVLutTrafo, BVHyperSquareTrafo)

  explicit BVLutTrafo(u32 scheme) : BVHyperSquareTrafo(scheme) {}

  BVCLUT& GetTable() { return table_; }
  const BVCLUT& GetTable() const { return table_; }

  BVVector Apply(const BVVector& in) override;
  BVVector GetSrcPoint(i32 corner, i32 base) override;
  BVVector GetDstPoint(i32 corner, i32 base) override;
  BVVector CalcWeights(const BVVector& in, i32& base) override;
  BVVector GetWeights(const BVVector& in, BVArray<i32>& indices) override;
  BVVector Interpolate(const BVVector& in) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override;
  BVPtr<BVTrafo> CloneForThread() override;  // itself with plain values
  void SetDstPoint(i32 corner, const BVVector& value, i32 base) override;
  void SetPoints(const BVMatrix& src, const BVMatrix& dst, u32 flags) override;
  void AddToGridPoint(i32 corner, double weight, const BVVector& delta, i32 base) override;

  // The ends of each input channel; without them inputs run from 0 to 1.
  virtual void SetSrcRange(const BVVector& lowest, const BVVector& highest);
  virtual void SetSrcRangeFromPoints(const BVMatrix& points);
  virtual BVVector GetGridPoint(i32 point);  // its place in the source
  virtual BVVector GetGridValue(i32 point) = 0;
  // True when GetGridValue answers no more than GetTable().GetNormalized(point) of type
  // GetDstType(0), and reading changes nothing.
  virtual bool HasPlainValues() const { return false; }
  virtual void SetGridValue(i32 point, const BVVector& value);  // error 1 unless overridden
  virtual BVVector SumGridPoints(const BVArray<i32>& points, const BVVector& weights);
  virtual BVVector SumGridValues(const BVArray<i32>& points, const BVVector& weights);
  virtual bool IsIdentity();
  virtual void ApplyCorrections();

 protected:
  BVCLUT table_;
  BVVector srcMin_, srcMax_;
  // What kCollect gathers for each grid point within one SetPoints.
  i32 collectedCount_ = 0;
  BVVector collectedWeights_;
  BVMatrix collectedDeltas_;

 private:
  BVVector SumValues(i32 count, const i32* points, const double* weights);
  void ClearCollected();
};
