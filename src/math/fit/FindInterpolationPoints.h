// Choose, among many points, those that an interpolation for one input should use. The columns of
// one matrix are the points, those of another one their values. A minimum or maximum distance of 0
// sets no limit.
//
// Find changes nothing, so any thread may call it; FindPoints keeps what it found.
#pragma once

#include "base/core/Object.h"
#include "math/linear/Matrix.h"

class BVFindInterpolationPoints : public BVObject {
 public:
  void SetSrcPoints(const BVMatrix& points) { src_ = points; }
  void SetDstPoints(const BVMatrix& points) { dst_ = points; }
  const BVMatrix& GetSrcPoints() const { return src_; }
  const BVMatrix& GetDstPoints() const { return dst_; }

  // The columns that were chosen, none of them twice.
  virtual BVArray<i32> Find(const BVVector& in) const = 0;

  void FindPoints(const BVVector& in) { selection_ = Find(in); }
  const BVArray<i32>& GetSelection() const { return selection_; }
  BVMatrix GetPointMatrix() const;
  BVMatrix GetDstPointMatrix() const;

 private:
  BVMatrix src_, dst_;
  BVArray<i32> selection_;
};

class BVFindNearestPoints : public BVFindInterpolationPoints {
 public:
  BVFindNearestPoints(u32 count, double minDistance, double maxDistance)
      : count_(count), minDistance_(minDistance), maxDistance_(maxDistance) {}

  BVArray<i32> Find(const BVVector& in) const override;

 protected:
  virtual BVVector CalcDistances(const BVVector& in) const;

 private:
  u32 count_;
  double minDistance_, maxDistance_;
};

// For CMYK: the other inks differ the less the more black both colours have.
class BVFindNearestPointsWeightBlack : public BVFindNearestPoints {
 public:
  using BVFindNearestPoints::BVFindNearestPoints;

 protected:
  BVVector CalcDistances(const BVVector& in) const override;
};

// Where the next two look. A point closer than `epsilon` is chosen alone.
struct BVFindLimits {
  double epsilon, minDistance, maxDistance;
};

// The nearest point in each of the 2^n sectors that n channels divide the space around the input
// into. A point beside the input in some channel counts in all sectors that meet there. More than
// 16 channels are error 6.
class BVFindNextSectorPoints : public BVFindInterpolationPoints {
 public:
  static constexpr i32 kMaxChannels = 16;

  BVFindNextSectorPoints(double epsilon, double minDistance, double maxDistance)
      : limits_{epsilon, minDistance, maxDistance} {}

  BVArray<i32> Find(const BVVector& in) const override;

 protected:
  // Answers whether there is a point in every sector.
  bool FindInSectors(const BVVector& in, BVArray<i32>& selection) const;

  const BVFindLimits limits_;
};

// The points, at most 100, that no nearer one hides.
class BVFindConvexHullPoints : public BVFindInterpolationPoints {
 public:
  explicit BVFindConvexHullPoints(const BVFindLimits& limits) : limits_(limits) {}
  BVFindConvexHullPoints(double epsilon, double minDistance, double maxDistance)
      : limits_{epsilon, minDistance, maxDistance} {}

  BVArray<i32> Find(const BVVector& in) const override;

 private:
  const BVFindLimits limits_;
};

// The nearest point of each sector and, where a sector has none, also those that no nearer one
// hides. With more than 16 channels the latter alone.
class BVAutoFindPoints : public BVFindNextSectorPoints {
 public:
  using BVFindNextSectorPoints::BVFindNextSectorPoints;
  BVArray<i32> Find(const BVVector& in) const override;
};

// All points that lie on the same borders of the space as the input.
class BVFindBorderPoints : public BVFindInterpolationPoints {
 public:
  BVFindBorderPoints(const BVVector& minimum, const BVVector& maximum)
      : minimum_(minimum), maximum_(maximum) {}

  BVArray<i32> Find(const BVVector& in) const override;

 private:
  BVVector minimum_, maximum_;
};
