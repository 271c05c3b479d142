// Test charts for a printer: the patches to print so that a profile can be calculated from their
// measurements. A chart for a given number of patches takes the finest grids and ramps that fit.
// What an earlier chart of the same inks measured tells which inks act as cyan, magenta, yellow and
// black, and which of them an extra ink stands opposite to.
//
// Equal settings give equal patches, in the same order. Threads may share a generator that nobody
// changes.
#pragma once

#include "color/separation/PressInks.h"
#include "math/linear/Matrix.h"

// How fine the parts of a patch set are; a part that is too coarse for its kind is left out.
struct BVPatchSetSteps {
  i32 grid = 0;          // along each channel, from 2
  i32 grayRamp = 0;      // from paper to the black of three inks, from 1
  i32 ramps = 0;         // of each channel, from 2
  i32 shiftedRamps = 0;  // beside the gray ramp, from 3
  i32 highlights = 0;    // additional ones between paper and the first step of the ramps
  i32 shadows = 0;       // between their last two steps
};

class BVPatchSetGenerator {
 public:
  BVPatchSetGenerator() = default;
  BVPatchSetGenerator(const BVMatrix& devicePoints, const BVMatrix& pointValues)
      : devicePoints_(devicePoints), pointValues_(pointValues) {}
  void SetData(const BVMatrix& devicePoints, const BVMatrix& pointValues) {
    *this = BVPatchSetGenerator(devicePoints, pointValues);
  }
  void SetInkTotal(double total) { inkTotal_ = total; }  // in percent; 0 and below for no limit
  // The lowest value above paper on every axis; 0 for equal steps.
  void SetFirstStep(double percent) { firstStep_ = percent; }
  void SetJitter(double part) { jitter_ = part; }  // moves what lies within a grid, up to 1

  // Whole charts. The larger number is the aim; what falls short of the smaller one is filled up.
  BVMatrix MakeProfilingPatches(u32 type, i32 minimum, i32 maximum) const;
  BVMatrix MakeLinearizationPatches(u32 type, i32 minimum, i32 maximum) const;
  BVMatrix MakeInkSplittingPatches(u32 type, i32 minimum, i32 maximum) const;

  // Their parts.
  BVMatrix MakePatchSet(u32 type, const BVPatchSetSteps& steps) const;
  BVMatrix FitPatchSetToCount(u32 type, i32 target, const BVPatchSetSteps& limits) const;
  // Grids of three inks for several levels of black, coarser as it grows darker. Answers the steps
  // of the first grid and of black; a black channel of -1 leaves black out.
  BVMatrix MakeCMYKProfilingPatches(u32 type, i32 target, i32 blackChannel, BVVector& cmySteps,
                                    BVVector& blackSteps) const;
  BVMatrix MakeMultiColorProfilingPatches(u32 type, i32 target) const;
  BVMatrix MakeExtraInkPairPatches(u32 type, i32 steps, i32 blackChannel,
                                   const BVVector& cmySteps) const;
  // An extra ink with the process inks and black. `partner` is the process ink opposite to it, or
  // -1; with one, a second extra ink may share the place.
  BVMatrix MakeExtraInkPatches(u32 type, i32 steps, i32 partner, i32 blackChannel, i32 extraInk,
                               i32 secondInk, const BVVector& cmySteps,
                               const BVVector& blackSteps) const;
  i32 FindPartnerChannel(i32 extraInk) const;

 private:
  class PatchList;

  BVMatrix WithoutDuplicates(BVMatrix patches) const;
  void AddChannelRamp(PatchList& list, const BVVector& white, const BVVector& solid,
                      const BVPatchSetSteps& steps) const;
  BVMatrix MakeGrayPatches(u32 type, const BVPatchSetSteps& steps) const;
  BVMatrix MakeMultiColorAttempt(u32 type, i32 target, i32 share, i32 steps, i32 firstExtra,
                                 i32 blackChannel, BVVector& cmySteps, BVVector& blackSteps) const;
  BVVector GetAxis(i32 steps, const BVVector& values) const;
  BVVector GetMeasuredSolid(u32 type, i32 channel, double* distance = nullptr) const;
  BVMatrix MakeExtraInkGrid(i32 steps, const BVVector& cmySteps) const;
  BVMatrix MakeExtraInkBlackGrid(i32 steps, const BVVector& cmySteps,
                                 const BVVector& blackSteps) const;

  BVMatrix devicePoints_, pointValues_;
  double inkTotal_ = 400;
  double firstStep_ = 0;
  double jitter_ = 0;
};

// From 0 to 100. A first step below the even one is kept, and the next ones lead over to it.
BVVector MakeStepValues(i32 count, double firstStep);
// How many steps the grid of each black level has, so that all together stay within the target.
BVArray<i32> CalcBlackLevelGrids(i32 target, double firstStep);
// Equal amounts of every two inks.
BVMatrix MakeInkPairRamps(u32 type, i32 steps, double inkTotal);
// What of a coarse grid has more ink than `least`, limited to the total.
BVMatrix MakeHighInkPatches(u32 type, i32 steps, double least, double inkTotal);

// Between which two of three solids a colour lies by its hue: answers the third, which stands
// opposite to it.
i32 FindHueSector(const BVVector& color, const BVMatrix& solids);
// The inks of a measured chart.
BVPressInks FindPressInks(const BVMatrix& devicePoints, const BVMatrix& pointValues);
