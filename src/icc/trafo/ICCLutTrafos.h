// What the tables of ICC profiles do, as transforms of colours that are scaled to 0..1. They read
// the samples where they lie in the tag, which they hold; nobody may change a tag while transforms
// made from it are in use. Any thread may share them.
#pragma once

#include "color/curve/VectorLinearization.h"
#include "icc/tag/ICC4LutTag.h"
#include "icc/tag/ICCLutTag.h"
#include "math/grid/LutTrafo.h"

class BVTrafoList;

// The curves of one side of a table. Encodings of the profile that differ from ours are part of
// them: each channel may run backwards, or be stretched, on the side that faces the outer colours.
class BVICCLutCurves : public BVVectorLinearization {
 public:
  enum Side { kInput, kOutput };

  // `type` is the colour type on the outside, 0 for one that needs no change.
  BVICCLutCurves(const BVICCLutTag& tag, Side side, u32 type);

  BVVector ApplyCurves(const BVVector& in) const override;
  BVVector ApplyInverseCurves(const BVVector& in) const override;
  // Within half a step of 16 bits everywhere.
  bool IsPlain() const;

 protected:
  void ApplyToChannel(i32 channel, i32 count, double* values) const override;

 private:
  double ApplyChannel(i32 channel, double x) const;

  Side side_;
  bool isReversed_ = false;
  double factors_[3] = {1, 1, 1};
};

class BVICCMatrixTrafo : public BVTrafo {
 public:
  BVICCMatrixTrafo(const BVMatrix& matrix, const BVVector& offset, bool clips)
      : matrix_(matrix), offset_(offset), clips_(clips) {}

  i32 GetSrcDim() const override { return 3; }
  i32 GetDstDim(i32) const override { return 3; }
  BVVector Apply(const BVVector& in) override;
  u32 GetParam(u32 index) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  BVMatrix matrix_;
  BVVector offset_;
  bool clips_;
};

// The grid of a table, of either form.
class BVICCLutLutTrafo : public BVLutTrafo {
 public:
  BVICCLutLutTrafo(const BVPtr<BVICCLutTag>& tag, u32 scheme);
  BVICCLutLutTrafo(const BVPtr<BVICC4LutTag>& tag, u32 scheme);

  i32 GetSrcDim() const override { return table_.GetInputChannelCount(); }
  i32 GetDstDim(i32) const override { return table_.GetChannelCount(); }
  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override;
  BVVector GetGridValue(i32 point) override;
  // Changes the tag, whose data nobody else may share: see EditTable and EditGrid of the tags.
  void SetGridValue(i32 point, const BVVector& value) override {
    table_.SetNormalized(point, value);
  }
  bool HasPlainValues() const override { return true; }
  // Whether the grid has two points along each channel that hold their own places.
  bool IsTrivial();

 private:
  BVPtr<BVICCTag> tag_;
};

// The grid of a tag that computes it on demand. One thread at a time, and there are no copies.
class BVICCLutOnDemandTrafo : public BVICCLutLutTrafo {
 public:
  BVICCLutOnDemandTrafo(const BVPtr<BVICCLutTag>& tag, u32 scheme)
      : BVICCLutLutTrafo(tag, scheme), lut_(tag) {}

  BVVector Apply(const BVVector& in) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return nullptr; }

 private:
  BVPtr<BVICCLutTag> lut_;
};

// Appends all that a tag does between its two colour types.
void AppendLutTag(BVTrafoList& list, const BVPtr<BVICCLutTag>& tag, u32 scheme, u32 srcType,
                  u32 dstType);
void AppendLutTag(BVTrafoList& list, const BVPtr<BVICC4LutTag>& tag, u32 scheme, u32 srcType,
                  u32 dstType);

// Version 4 encodes a and b of Lab over a range that is a hair shorter than ours.
class BVAdaptICC4LabNorm : public BVTrafo {
 public:
  explicit BVAdaptICC4LabNorm(bool forward);
  i32 GetSrcDim() const override { return 3; }
  i32 GetDstDim(i32) const override { return 3; }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  double factor_;
};

// The curve of a 'curv' or 'para' tag, or its inverse; any other tag is error 32.
BVCurveLinearization ReadICCCurve(const BVICCTag* tag, bool inverse = false);
