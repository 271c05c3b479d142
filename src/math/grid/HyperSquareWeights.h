// The weights of the corners of a grid cell for a position within it, by one of six schemes. A
// table and its copies share one such object; applying it changes nothing in it.
//
// Of n channels the cell has 2^n corners. Corner c lies at the upper end of channel d when bit
// n - 1 - d of c is set.
#pragma once

#include "math/trafo/Trafo.h"

class BVHyperSquareWeights : public BVTrafo {
 public:
  enum Scheme : u32 {
    kMultilinear = 0,
    kSimplex = 1,
    kSimplexLinearFourth = 2,  // for CMYK: a simplex in C, M and Y, linear in K
    kSimplex3 = 3,             // a simplex in the first three channels, multilinear in the others
    kRadial = 4,
    kPyramid = 5,  // six pyramids in the first three channels, multilinear in the others
  };
  static constexpr u32 kSchemeBits = 0xFF;
  // Tables corrected by measured points also use the grid points beyond the cell.
  static constexpr u32 kExtendedCorners = 0x100;

  explicit BVHyperSquareWeights(u32 mode) : mode_(mode) {}

  u32 GetMode() const { return mode_; }
  u32 GetScheme() const { return mode_ & kSchemeBits; }
  void SetFlags(u32 flags) { mode_ = (mode_ & kSchemeBits) | (flags & 0xFF00); }

  i32 GetDstDim(i32 srcDim) const override;
  BVVector Apply(const BVVector& fractions) override;
  BVPtr<BVTrafo> CloneForThread() override;

 private:
  u32 mode_;
};
