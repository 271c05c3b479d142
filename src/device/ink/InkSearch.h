// Searches among mixtures of device colours: for the one whose colour comes closest to a target,
// and for the place on a way that is seen as a given part of it. One search at a time for each.
#pragma once

#include "color/cie/ColorDifference.h"
#include "math/fit/ErrorFunc.h"
#include "math/fit/Spline.h"
#include "math/trafo/Trafo.h"

// How far a mixture of two to four device colours is from a target. One parameter leads from the
// first to the second; two lead over the patch between three or four.
class BVMergeErrTrafo : public BVErrorFunc {
 public:
  BVMergeErrTrafo(BVTrafo* trafo, const BVVector& target, i32 deltaMethod)
      : trafo_(trafo, false), target_(target), difference_(deltaMethod) {}
  void SetCorners(const BVVector& c0, const BVVector& c1, const BVVector& c2, const BVVector& c3) {
    c0_ = c0, c1_ = c1, c2_ = c2, c3_ = c3;
  }

  double CalcError(BVVector& residuals, BVVector& parameters) override;
  BVVector MixCorners(BVVector& parameters) const;  // clips them to 0..1

 private:
  BVPtr<BVTrafo> trafo_;
  BVVector c0_, c1_, c2_, c3_, target_;  // the last two corners may be empty
  BVColorDifference difference_;
};

// The last two corners may be empty. Error 3 without a transform.
BVVector FindCornerMix(BVTrafo* trafo, const BVVector& target, i32 deltaMethod, const BVVector& c0,
                       const BVVector& c1, const BVVector& c2 = BVVector(),
                       const BVVector& c3 = BVVector());

// Walks a way of device colours and finds where its colour stands between two others.
class BVBalanceColorTrafo : public BVErrorFunc {
 public:
  BVBalanceColorTrafo(BVTrafo* trafo, const BVDoubleToVectorFunc* path, i32 deltaMethod)
      : trafo_(trafo, false), path_(path), difference_(deltaMethod) {}

  void SetPath(const BVDoubleToVectorFunc* path) { path_ = path; }  // the caller keeps it
  // Colours, not device values; without them those at the ends of the first way count.
  void SetEndColors(const BVVector& a, const BVVector& b) { a_ = a, b_ = b; }
  double GetRelativePosition(const BVVector& color) const;  // 0 at the first, 1 at the second
  BVVector GetPathColor(BVVector& parameters) const;
  BVVector Fit(double part);  // the device colour that is seen as far on the way
  double CalcError(BVVector& residuals, BVVector& parameters) override;

 private:
  BVVector ApplyTrafo(const BVVector& device) const;

  BVPtr<BVTrafo> trafo_;
  const BVDoubleToVectorFunc* path_;
  BVVector a_, b_;
  BVColorDifference difference_;
  double part_ = 0;
};
