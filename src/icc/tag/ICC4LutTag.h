// The tables of a profile in the form of version 4, from the device ('mAB ') or to it ('mBA '):
// curves, a grid of colours, curves, a matrix and curves, of which most may be missing. Threads and
// errors as in ICCTag.h.
#pragma once

#include "icc/tag/ICCTag.h"
#include "math/grid/CLUT.h"
#include "math/linear/Matrix.h"

class BVICC4LutTag : public BVICCTag {
 public:
  BV_CLASS_NAME(BVICC4LutTag, BVICCTag)

  explicit BVICC4LutTag(u32 signature = 0, u32 type = FourCC("mAB ")) : BVICCTag(signature, type) {}

  i32 GetInputCount() const;
  i32 GetOutputCount() const;

  enum Element { kACurves, kBCurves, kMCurves, kMatrix, kGrid };
  // Where the element begins, counted from 8 bytes before the data; 0 when it is missing.
  u32 GetElementOffset(Element element) const;

  // A BVICCCurveTag or BVICCParametricCurveTag for each channel; none when they are missing.
  BVArray<BVPtr<BVICCTag>> ReadCurves(Element curves) const;
  // Row after row; the identity and zeros when there is none.
  BVMatrix GetMatrix(BVVector& offset) const;
  // A view over the samples, which are in the byte order of this machine. It holds until something
  // is set in the tag, and has no inputs when there is no grid. Write only through EditGrid's.
  BVCLUT GetGrid() const;
  BVCLUT EditGrid();

  void Dump(BVXStream& text) const override;

 protected:
  Samples FindSamples(const BVArray<u8>& data) const override;

 private:
  i32 CountCurves(Element curves) const;
};
