// Where the points of a grid over the connection space lie.
#pragma once

#include <algorithm>
#include <vector>

#include "color/curve/VectorLinearization.h"
#include "device/profile/LutStages.h"

class BVICCLutTag;

// Between two points of a grid nothing is exact. Curves in front of it place the points closer to
// each other where inks change quickly: for dark colours, which have little chroma. White, gray and
// the black of the device lie on points. Other curves lead back.
class GridPlaces {
 public:
  // The black has one of the points that are a multiple of `step`. `lightest` is the colour of an
  // ink beyond white, or empty.
  GridPlaces(u32 pcs, i32 gridSize, double blackL, i32 step, const BVVector& lightest);
  const BVPtr<BVColorLinearization>& GetCurves() const { return curves_; }
  const BVPtr<BVColorLinearization>& GetInverse() const { return inverse_; }
  i32 GetBlackPoint() const { return blackPoint_; }        // as a gray; 0 where it is not moved
  i32 GetLightestPoint() const { return lightestPoint_; }  // of the whole grid; 0 without one

 private:
  struct Point {
    double value, place;
  };

  // Curves are straight so far around a point, for the samples of a profile to lead there exactly.
  double GetReach() const { return std::min(0.005, 0.25 / last_); }

  void SetPoints(i32 channel, const std::vector<Point>& points);
  // The points are closest above the black, and as far apart near white as without a curve.
  void SetLightnessCurve(double black, double blackPlace);
  void SetChromaCurve(i32 channel, double gray);
  // Straight between the points.
  void SetCurve(i32 channel, const BVVector& values, const BVVector& places);

  double last_;
  BVPtr<BVColorLinearization> curves_, inverse_;
  i32 blackPoint_ = 0, lightestPoint_ = 0;
};

// The curves in front of the grid scale colours so that its points lie where they are needed. The
// grid begins with the way back.
void AppendScaling(LutStages& stages, u32 pcs, bool hasLiftedBlack, const GridPlaces& places);

// White lies between two entries of short curves, and the black of perceptual tables as well.
void PinInputEntries(BVICCLutTag& tag, i32 entries, u32 pcs, bool hasLiftedBlack);

// The grid point of a gray, counted from black.
i32 GetGrayPoint(u32 pcs, i32 gridSize, i32 step);

// Where colours lie in the grid of a table, from 0 to 1.
BVMatrix CalcPlaces(const BVTrafoList& input, u32 pcs, bool hasLiftedBlack, const BVMatrix& colors);
