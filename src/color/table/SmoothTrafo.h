// Smooths tables that were calculated from measurements or by inversion: a grid value that strays
// too far from its neighbours is pulled towards their mean. The tables are changed in place; nobody
// else may use them meanwhile.
#pragma once

#include "base/core/Object.h"
#include "math/linear/Matrix.h"

class BVLutTrafo;
class BVTrafo;

// Which neighbours count. Each mode treats one line of the grid, such as the grays, by itself.
enum SmoothMode : u32 {
  kSmoothAuto = 0,          // by the type of the source
  kSmoothAll = 1,           // no line by itself
  kSmoothRGB = 2,           // the diagonal of three channels, only along itself
  kSmoothLab = 3,           // the centre line of the first of three channels, only along itself
  kSmoothInk = 4,           // the fourth channel without the others, only along itself
  kSmoothXYZ = 5,           // the diagonal stays
  kSmoothKeepNeutrals = 6,  // the centre line stays
  kSmoothLines = 10,        // takes bumps out of every line of the grid instead; no threshold
};

// Smooths a table, or all tables of a list by the source of the list. `threshold` counts in steps
// of the grid. Other transforms stay as they are.
void SmoothTrafo(BVTrafo* trafo, u32 mode, double threshold);
void SmoothLUT(BVLutTrafo* table, u32 mode, double threshold);

// The means of neighbours, from the values that a table had when Init was called.
class CalcLUTAverageDstVector : public BVObject {
 public:
  virtual void Init(u32 mode, BVLutTrafo* table);
  virtual BVVector Calc(i32 point) const;
  BVVector GetValue(i32 point) const { return values_.GetColumn(point); }

 private:
  u32 mode_ = 0;
  BVMatrix values_;  // a column for each grid point
  BVArray<i32> gridSizes_;
};
