// Fixed transforms for the tables that lead from the connection space to a device. The black of
// perceptual tables in version 4 is not 0: one pair for Lab and one for XYZ lead from that black to
// 0 and back, in a straight line to white. The others prepare XYZ for a grid, which would else
// spend its points on light colours, and on XYZ that no colour has.
//
// They hold no state that changes; threads share them.
#pragma once

#include "color/space/ColorTypeTrafo.h"

class BVICC4ToBlackLabScalingTrafo : public BVColorTypeTrafo {
 public:
  u32 GetSrcType() const override { return kColorLab; }
  u32 GetDstType(u32) const override { return kColorLab; }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }
};

class BVBlackToICC4LabScalingTrafo : public BVICC4ToBlackLabScalingTrafo {
 public:
  BVVector Apply(const BVVector& in) override;
};

class BVICC4ToBlackXYZScalingTrafo : public BVColorTypeTrafo {
 public:
  BVICC4ToBlackXYZScalingTrafo();
  u32 GetSrcType() const override { return kColorXYZ; }
  u32 GetDstType(u32) const override { return kColorXYZ; }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 protected:
  double black_;  // its Y, which serves all three channels
};

class BVBlackToICC4XYZScalingTrafo : public BVICC4ToBlackXYZScalingTrafo {
 public:
  BVVector Apply(const BVVector& in) override;
};

// Spaces XYZ with a white of (100, 100, 100) about as lightness does. White comes to lie at three
// quarters of what 16 bits hold, on a point of every grid with a multiple of four steps.
class BVNormXYZToLinXYZTrafo : public BVColorTypeTrafo {
 public:
  BVNormXYZToLinXYZTrafo();
  u32 GetSrcType() const override { return kColorXYZ; }
  u32 GetDstType(u32) const override { return kColorXYZ; }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 protected:
  double highest_;  // what 16 bits hold
  double linear_;   // p of the curve t^3 + p t
};

class BVLinXYZToNormXYZTrafo : public BVNormXYZToLinXYZTrafo {
 public:
  BVVector Apply(const BVVector& in) override;
};

// From XYZ with the white of D50 to the amounts of three primaries, with a white of (100, 100,
// 100), and back. X and Y of a real colour are never far apart, so most of a grid over XYZ would be
// empty; real colours fill the space between these primaries, and nearly none lies outside. They
// take any colorimetric colour.
class BVXYZToNormXYZTrafo : public BVTrafo {
 public:
  BVXYZToNormXYZTrafo();
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }
  const BVMatrix& GetMatrix() const { return matrix_; }

 protected:
  BVMatrix matrix_;
};

class BVNormXYZToXYZTrafo : public BVXYZToNormXYZTrafo {
 public:
  BVNormXYZToXYZTrafo();
};
