// Two quick models of a device with many inks. Both are built by one thread and may then be shared.
#pragma once

#include "color/table/LinkGenericTrafo.h"

// Tables over few inks, which can be fine, in place of a single one over all: over three, over
// four, over four with each extra ink, and a coarse one over all. Colours run smoothly from one to
// the next.
class BVFastInkTrafo : public BVTrafo {
 public:
  BV_CLASS_NAME(BVFastInkTrafo, BVTrafo)

  i32 GetSrcDim() const override { return channels_ < 0 ? 0 : channels_; }
  i32 GetDstDim(i32 srcDim) const override { return full_ ? full_->GetDstDim(0) : 0; }
  u32 GetSrcType() const override { return full_ ? full_->GetSrcType() : 0; }
  u32 GetDstType(u32 srcType) const override { return full_ ? full_->GetDstType(0) : 0; }
  BVVector Apply(const BVVector& in) override;  // error 20 before there are tables
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  // Grid sizes over three and four inks, four with one more, and all; requests of CalcGridPoints.
  void SetGridPoints(i32 channels, i32 three, i32 four, i32 five, i32 all);
  // Samples a model of all inks. Those of fewer inks are taken from it too where none is given.
  virtual void BuildTables(BVTrafo* model, BVTrafo* model3, BVTrafo* model4,
                           const BVArray<BVPtr<BVTrafo>>& model5, u32 linkOptions,
                           BVProgress* progress);
  // Fits models to what a chart has of so many inks, and samples them.
  virtual void Fit(const BVMatrix& device, const BVMatrix& measured, BVProgress* progress);

 private:
  bool HasExtraTables() const { return channels_ > 4 && grid5_ > gridN_; }

  BVPtr<BVLinkGenericTrafo> full_, three_, four_;
  BVArray<BVPtr<BVTrafo>> five_;  // for each extra ink, or none
  i32 channels_ = -1;
  i32 grid3_ = 17, grid4_ = 9, grid5_ = 5, gridN_ = -1;
};

// Every ink filters the light that paper and inks before it leave, in proportion to its amount.
// Only the colours of paper and solids are needed.
class BVSimpleInkTrafo : public BVTrafo {
 public:
  i32 GetSrcDim() const override { return inks_.GetCols(); }
  i32 GetDstDim(i32 srcDim) const override;
  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override { return inks_.GetType(); }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  virtual void SetFromTrafo(BVTrafo* trafo);
  virtual void SetData(const BVMatrix& device, const BVMatrix& measured);
  virtual void SetPaperWhite(const BVVector& color);
  virtual void AddInk(const BVVector& color);
  virtual void RemoveInk(i32 ink) { inks_.RemoveColumn(ink); }

 private:
  BVVector paper_;  // as the inks, how much light each component takes, from 0 to 1
  BVMatrix inks_;
};
