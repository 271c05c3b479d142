// The functions of two shadings as one, for the inks of both. New functions are objects of the
// document; the old ones stay as they are.
#pragma once

#include "math/trafo/Trafo.h"
#include "pdf/object/Obj.h"
#include "pdf/shading/CombinedInks.h"

// Applies two transforms to the same input and puts their results together.
class BVCombineNormTrafo : public BVTrafo {
 public:
  BVCombineNormTrafo(BVPtr<BVTrafo> first, BVPtr<BVTrafo> second, const PDFCombinedInks& inks)
      : first_(static_cast<BVPtr<BVTrafo>&&>(first)),
        second_(static_cast<BVPtr<BVTrafo>&&>(second)),
        inks_(inks) {}

  i32 GetSrcDim() const override { return first_->GetSrcDim(); }
  i32 GetDstDim(i32 srcDim) const override { return inks_.GetCount(); }
  u32 GetSrcType() const override { return first_->GetSrcType(); }
  u32 GetDstType(u32 srcType) const override { return inks_.GetNormType(); }
  BVVector Apply(const BVVector& in) override {
    return inks_.MergeColorsByChannel(first_->Apply(in), second_->Apply(in));
  }

 private:
  BVPtr<BVTrafo> first_, second_;
  PDFCombinedInks inks_;
};

// Keeps exponential and stitched functions where the result is the same, and samples all others.
// Null for arrays of functions, and for functions of a type that there is not.
PDFObj MergeShadingFunctions(PDFDoc& document, const PDFObj& first, const PDFObj& second,
                             const PDFCombinedInks& inks);

// A transform as a sampled function of 8 bits, with as many steps for each input. Domain and range
// hold pairs. More samples than a function may have are PDF error 18.
PDFObj WriteSampledFunction(PDFDoc& document, const BVVector& domain, const BVVector& range,
                            BVTrafo& trafo, i32 steps);
