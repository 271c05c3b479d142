// A table over device values (or colours) that is fitted to measured ones. It grows step by step;
// corners, edges and grays are met first and then protected, and values stay within what was
// measured. Fitted by one thread; threads may share the result.
#pragma once

#include "math/grid/TrafoLutTrafo.h"

class BVColorLutTrafo : public BVTrafoLutTrafo {
 public:
  BV_CLASS_NAME(BVColorLutTrafo, BVTrafoLutTrafo)

  // In addition to the CorrectionFlags.
  enum FitFlags : u32 {
    kKeepRange = 0x10000,      // values stay within the measured ones
    kKeepWideRange = 0x20000,  // or a little beyond; colours are compared as their type holds them
    kRangeOfType = 0x40000,    // both: within the range of the measured type
    kUsualFit = kKeepRange | kClipFactors,
  };

  explicit BVColorLutTrafo(u32 srcType);

  void SetupTable(i32 srcDim, i32 dstDim, u32 srcType, u32 dstType, const BVArray<i32>& gridSizes,
                  u32 mode) override;
  void InitFromPoints(const BVMatrix& src, const BVMatrix& dst, i32 gridPoints) override;
  void GrowToPoints(const BVMatrix& src, const BVMatrix& dst, i32 gridRequest, u32 flags,
                    BVProgress* progress = nullptr) override;
  void SetPoints(const BVMatrix& src, const BVMatrix& dst, u32 flags) override;
  BVVector CalcDelta(const BVVector& current, const BVVector& wanted) override;
  void CorrectPoint(const BVVector& in, const BVVector& wanted) override;
  void AddToGridPoint(i32 corner, double weight, const BVVector& delta, i32 base) override;

  // BVColorFlags: which points correct the table, by their source or their colour, and which grid
  // points stay. Without any of them SetPoints goes through stages of its own.
  virtual void SetClassMasks(u32 src, u32 dst, u32 kept);

 protected:
  BVPtr<BVTrafoLutTrafo> Copy() const override { return BVNew<BVColorLutTrafo>(*this); }
  void Restore(const BVTrafoLutTrafo& copy) override {
    *this = static_cast<const BVColorLutTrafo&>(copy);
  }

 private:
  bool IsKept(i32 point);

  BVArray<u8> kept_;           // what IsKept answered for each grid point since the masks were set
  BVVector lowest_, highest_;  // empty for no limits
  u32 srcMask_ = 0, dstMask_ = 0, keptMask_ = 0;
};
