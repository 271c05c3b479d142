// Transforms fitted to measured points: the result is a sum of terms of the source, each with a
// coefficient for every channel, chosen so that the squared errors become least.
//
// Fitting and applying exclude each other. A fitted transform may be shared by threads.
#pragma once

#include "math/trafo/Trafo.h"

// The terms of a source colour. A derived class computes them in Apply; SetSource must follow.
class BVSrc2ParamTrafo : public BVTrafo {
 public:
  BV_CLASS_NAME(BVSrc2ParamTrafo, BVTrafo)

  i32 GetSrcDim() const override { return srcDim_; }
  i32 GetDstDim(i32) const override { return termCount_; }
  u32 GetSrcType() const override { return srcType_; }
  u32 GetDstType(u32) const override { return termType_; }
  BVVector Apply(const BVVector& in) override = 0;

  virtual void SetSource(i32 dim, u32 type);
  // The source is taken less the minimum, and divided by the maximum; empty ones do nothing. A
  // maximum of 0 is error 22 when terms are computed.
  virtual void SetRange(const BVVector& minimum, const BVVector& maximum);
  virtual void SetRangeFromPoints(const BVMatrix& points);

 protected:
  BVVector Normalize(const BVVector& in) const;

 private:
  BVVector minimum_, maximum_;
  i32 srcDim_ = 0, termCount_ = 0;
  u32 srcType_ = 0, termType_ = 0;
};

// All products of up to `degree` channels: 1, z0, z1, z0 z0, z0 z1, z1 z1 and so on.
class BVPolynomSrc2ParamTrafo : public BVSrc2ParamTrafo {
 public:
  explicit BVPolynomSrc2ParamTrafo(i32 degree) : degree_(degree) {}

  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  // How many terms there are; error 3 when they are too many to count.
  static i32 CountTerms(i32 channels, i32 degree);

 private:
  const i32 degree_;
};

class BVMinSqrTrafo : public BVTrafo {
 public:
  BV_CLASS_NAME(BVMinSqrTrafo, BVTrafo)

  i32 GetSrcDim() const override { return srcDim_; }
  i32 GetDstDim(i32) const override { return coefficients_.GetRows(); }
  u32 GetSrcType() const override { return srcType_; }
  u32 GetDstType(u32) const override { return coefficients_.GetType(); }
  BVVector Apply(const BVVector& in) override;  // error 1 before a fit
  BVPtr<BVTrafo> CloneForThread() override;

  // What makes the terms; without it nearly everything is error 20.
  void SetParamTrafo(BVPtr<BVSrc2ParamTrafo> trafo) { paramTrafo_ = trafo; }
  void SetRange(const BVVector& minimum, const BVVector& maximum);
  void SetRangeFromPoints(const BVMatrix& points);

  // Fits to points that stand in the columns of both matrices. Weights, which may be empty, have a
  // row for each channel of the result. Fewer points than terms are error 3, and nothing changes.
  virtual void Calc(const BVMatrix& src, const BVMatrix& dst, const BVMatrix& weights = BVMatrix(),
                    BVProgress* progress = nullptr);
  // Fits a second time almost without the points whose error lies above this quantile of all errors
  // or, for 0, above twice their mean.
  void CalcRobust(const BVMatrix& src, const BVMatrix& dst, double quantile);

  const BVMatrix& GetCoefficients() const { return coefficients_; }

 private:
  BVPtr<BVSrc2ParamTrafo> paramTrafo_;
  BVMatrix coefficients_;
  i32 srcDim_ = 0;
  u32 srcType_ = 0;
};
