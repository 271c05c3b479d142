// The ink model fitted to a measured chart: colours and tone scales of the inks are read from it,
// their opacity, the scattering of the paper and the order of printing are searched for. Also the
// model of a press that prints extra inks after those of a transform.
#pragma once

#include "color/curve/CurveLinearization.h"
#include "device/ink/MixInkTrafo.h"

class BVSubtractiveInkTrafo : public BVMixInkTrafo {
 public:
  BV_CLASS_NAME(BVSubtractiveInkTrafo, BVMixInkTrafo)

  enum FitFlags : u32 {
    kFitToneCurves = 1,  // from the ramps of the chart; kFitGamma and kFitCorrection do not count
    kFitOpacity = 2,
    kFitScatter = 4,
    kFitOrder = 8,      // as they are, the darkest first, or the lightest first
    kFitTogether = 16,  // all inks in one search
    kBlackFirst = 32,   // measures opacities over solid black; wins over kFitOrder
    kFitGamma = 64,
    kFitCorrection = 128,
  };

  void SetInkOrder(const BVArray<i32>& order);

  BVVector Apply(const BVVector& in) override { return MixInks(in, order_); }
  void Dump(BVString& text) const override;

  // Device values and what was measured, column by column; channel i is ink i.
  virtual void Fit(const BVMatrix& device, const BVMatrix& measured, u32 flags);
  virtual void FitFromTrafo(BVTrafo* trafo, u32 flags);
  virtual void FitParameters(const BVMatrix& device, const BVMatrix& measured, u32 flags);
  virtual BVVector PrintInk(const BVVector& below, i32 ink, double amount, const BVVector& tone) {
    return PrintOver(below, ink, amount, tone);
  }
  // Paper, solids and tone scales; of all inks for -1.
  void SetInksFromData(i32 ink, const BVMatrix& device, const BVMatrix& measured, u32 flags);
  // From solids over paper and over black; answers for how many inks there were both.
  i32 CalcOpacities(const BVMatrix& device, const BVMatrix& measured, i32 ink);

 private:
  i32 GetInkAt(i32 step) const { return step < order_.GetCount() ? order_.GetAt(step) : step; }
  void ResetPrinting();
  void FitCurves(const BVMatrix& device, const BVMatrix& measured, u32 flags);
  double FitOpacities(const BVMatrix& device, const BVMatrix& measured, u32 flags);
  double FitInkOpacity(const BVMatrix& device, const BVMatrix& measured, u32 flags, i32 ink);
  void FitBlackFirst(const BVMatrix& device, const BVMatrix& measured, u32 flags);
  void SearchOrder(const BVMatrix& device, const BVMatrix& measured, u32 flags);
  i32 CountOverprints(const BVMatrix& device, i32 ink) const;

  BVArray<i32> order_;
};

// Extra inks over what a base transform prints.
class BVMergeInk2ColorTrafo : public BVSubtractiveInkTrafo {
 public:
  void SetBaseTrafo(BVTrafo* trafo, bool takeOver) { base_ = BVPtr<BVTrafo>(trafo, takeOver); }
  // Gives the tone scale of the extra ink `channel` the shape of a channel of the reference, or of
  // the base transform for null. -1 takes black or the last ink, and the first extra one.
  void CalcToneCurve(BVTrafo* reference, i32 referenceChannel, i32 channel);

  i32 GetDstDim(i32 srcDim) const override;
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override;
  BVVector GetToneColor(i32 ink, double toneValue) override;
  BVPtr<BVTrafo> CloneForThread() override;

 private:
  BVPtr<BVTrafo> base_;
  BVCurveLinearization toneCurve_;  // the identity at first
};
