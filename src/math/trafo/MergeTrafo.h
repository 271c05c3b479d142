// The weighted sum of what two transforms make of one colour. It holds a reference on each; either
// may be missing. The weights are taken as they are and need not add up to 1.
#pragma once

#include "math/trafo/Trafo.h"

class BVMergeTrafo : public BVTrafo {
 public:
  BVMergeTrafo(BVTrafo* first, BVTrafo* second, bool takeOver, double firstWeight,
               double secondWeight)
      : first_(first, takeOver),
        second_(second, takeOver),
        firstWeight_(firstWeight),
        secondWeight_(secondWeight) {}

  virtual void SetFirstTrafo(BVTrafo* trafo, bool takeOver) { first_.Set(trafo, takeOver); }
  virtual void SetSecondTrafo(BVTrafo* trafo, bool takeOver) { second_.Set(trafo, takeOver); }
  virtual BVTrafo* GetFirstTrafo() const { return first_.GetOrNull(); }  // lent, or null
  virtual BVTrafo* GetSecondTrafo() const { return second_.GetOrNull(); }
  virtual void SetFirstWeight(double weight) { firstWeight_ = weight; }
  virtual double GetFirstWeight() const { return firstWeight_; }
  virtual void SetSecondWeight(double weight) { secondWeight_ = weight; }
  virtual double GetSecondWeight() const { return secondWeight_; }
  // The weights for this colour; derived classes make them depend on it.
  virtual void GetWeights(const BVVector& in, double& firstWeight, double& secondWeight);

  i32 GetSrcDim() const override;
  i32 GetDstDim(i32 srcDim) const override;
  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override;

 private:
  const BVTrafo* GetLeading() const { return first_ ? first_.Get() : second_.GetOrNull(); }

  BVPtr<BVTrafo> first_, second_;
  double firstWeight_, secondWeight_;
};
