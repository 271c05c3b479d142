// Sets of colours: matrices with a column for each patch. As a rule there are two, what a device
// was driven with and what was measured then, which every function here keeps in step. Functions
// without a class: what the inks of a patch say about it, choosing patches, paper and black, ramps,
// counts, and the patches that test charts are made of.
//
// Nothing keeps a state, and random patches come from a generator of the call: equal arguments give
// equal patches on any thread. Sets beyond kMaxMadePatches are error 3.
#pragma once

#include "chart/model/ChartInfo.h"
#include "math/linear/Matrix.h"

class BVProgress;
class BVRandom;

// What a colour is made of.
struct BVColorFlags {
  enum Flag : u32 {
    OneInk = 0x1,
    OneCMYInk = 0x2,
    TwoInksNoBlack = 0x4,
    TwoInksWithBlack = 0x8,
    ThreeInksWithBlack = 0x10,
    AllAtLimits = 0x20,  // each channel is empty or full
    SomeAtLimits = 0x40,
    Neutral = 0x80,
    Paper = 0x100,
    AlmostAtLimits = 0x200,    // all channels but one, or all
    FullCMYOverprint = 0x400,  // one or two of these inks, at least one of them full
    FullPrimary = 0x800,       // a single full ink
    CMYOnly = 0x1000,          // nothing but these; the paper as well
    CMYKOnly = 0x2000,
    MaximumBlack = 0x4000,
    TwoInks = 0x8000,
    ThreeInks = 0x10000,
    FourInks = 0x20000,
    FiveInks = 0x40000,
  };
};
u32 GetColorFlags(const BVVector& color, double tolerance);
u32 GetInkMask(const BVVector& color);  // a bit for each ink above 0.1 %; RGB counts as CMY

// A set that is changed in place: `primary` is what the filters look at; the companion, which may
// be the same matrix, and the rows of texts follow.
struct BVColorSetRef {
  BVMatrix& primary;
  BVMatrix& companion;
  BVSampleTable* rows = nullptr;
};

// The patches at these positions, in this order; a position may come twice.
BVMatrix SelectPatches(const BVMatrix& colors, const BVArray<i32>& patches);
void KeepPatches(const BVColorSetRef& set, const BVArray<i32>& patches);
void KeepPatchesByChannelRange(const BVColorSetRef& set, i32 channel, double lowest,
                               double highest);
void KeepPatchesByInkSum(const BVColorSetRef& set, double lowest, double highest);
// Keeps what has a flag in common with `required`, unless that is 0, and none with `excluded`.
void KeepPatchesByColorFlags(const BVColorSetRef& set, u32 required, u32 excluded,
                             double tolerance);
// Limits are those of each channel, scaled to 0..1. What lies below the low one or above the high
// one goes, but for what is quite empty or full. Channels beyond a vector take its last limit.
void RemovePatchesInClipRanges(const BVColorSetRef& set, const BVVector& lowLimits,
                               const BVVector& highLimits);
// Keeps the first patch, and each one that differs from all kept before by `minimum` or more.
void ThinOutColorSet(const BVColorSetRef& set, double minimum, i32 differenceMethod,
                     BVProgress* progress = nullptr);

bool HasAllGridCorners(const BVMatrix& points);
// The measured paper and black. `mode` is one of FindMediaWhite: with its modes of 0 the patches
// that are printed as paper and as solid blacks count first.
void CalcBlackAndWhitePoint(const BVMatrix& device, const BVMatrix& measured, BVVector& black,
                            BVVector& white, u32 mode);
// Y of the lightest patch in percent of the paper's: more than 100 when one is lighter than paper.
double GetRelativeMaxLuminance(const BVMatrix& device, const BVMatrix& measured);

// The patches with nothing but one ink, paper included, as it rises; with `unique` one for each
// value.
BVArray<i32> FindChannelRamp(const BVMatrix& device, i32 channel, bool unique);
// How many patches have a single ink, how many lie on the surface of the colour space, and within.
void CountPatchKinds(const BVMatrix& device, i32& single, i32& surface, i32& inner);
i32 CountPatchesOfClass(const BVMatrix& device, u32 flags, double tolerance);
// Keeps what can be printed with fewer inks, such as the patches of CMYK without black, and turns
// it into that type. Error 3 for a type that has no part in this one.
void ReduceToColorType(BVMatrix& device, BVMatrix& companion, u32 type);
// Takes out the channels whose mask is not 0, and every patch that uses them.
void RemoveMaskedChannels(BVMatrix& device, BVMatrix& companion, const BVVector& mask);
BVMatrix ChannelHistogram(const BVMatrix& colors, i32 bins);
// Adds the patches of set B to set A. Measurements of different types become Lab.
void AppendColorSets(BVMatrix& deviceA, BVMatrix& measuredA, const BVMatrix& deviceB,
                     const BVMatrix& measuredB);
enum BVBlendCurve : u32 {
  kBlendLinear = 0,
  kBlendSmooth = 1,
  kBlendSlowStart = 2,
  kBlendSlowEnd = 3
};
// From a (t = 0) to b (t = 1). With four inks and more the gray part keeps to the curve as well.
BVVector BlendColors(const BVVector& a, const BVVector& b, double t, u32 curve);
// With `loose`, b is a pattern with '*' and '?'.
bool IsSameChannelName(const BVString& a, const BVString& b, bool loose);

// Patches of test charts. Grids run from the lowest to the highest value of each channel, the last
// channel fastest.
inline constexpr i32 kMaxMadePatches = 10000000;

BVMatrix MakeGridPatches(u32 type, i32 steps);  // 2 steps are the corners
// Of a grid what has two channels at most between its limits. Below 2 steps it chooses them itself.
BVMatrix MakeSurfacePatches(u32 type, i32 steps);
BVMatrix MakeEdgePatches(u32 type, i32 steps);
// A grid whose points are joined by lines of `lineSteps` patches, both ends included.
enum BVWiredGridFlags : u32 { kWithDiagonal = 0x10000 };
BVMatrix MakeWiredGridPatches(u32 type, i32 steps, i32 lineSteps, u32 flags);
// A grid that becomes finer towards faces and diagonals.
BVMatrix MakeDynamicGridPatches(u32 type, i32 steps);
// A grid of these values for each channel, or of others for a special one (-1 for none). Jitter, 0
// to 1, moves what lies within towards its neighbours.
BVMatrix MakeAxisGridPatches(u32 type, const BVVector& values, i32 specialChannel,
                             const BVVector& specialValues, double jitter);
// The value at a place, moved like that.
double GetJitteredValue(const BVVector& values, i32 place, double jitter, BVRandom& random);
// A grid that is laid out in rows; the last number of steps also counts for the channels after it.
BVMatrix MakeTestGridPatches(u32 type, const BVArray<i32>& steps, u32* rowLength = nullptr);

enum BVRandomPatchFlags : u32 {
  kWithCorners = 0x100,
  kFarFromOthers = 0x200,
  kFourInksAtMost = 0x400,
  kElevenLevels = 0x800,
};
BVVector MakeRandomPatch(u32 type, i32 seed, double inkLimit, u32 flags);
BVVector MakeDistantRandomPatch(const BVMatrix& set, i32 seed, double inkLimit, u32 flags);
BVMatrix MakeRandomPatches(u32 type, i32 count, u32 flags, i32 seed);
void FillRandomPatches(BVMatrix& set, i32 count, double inkLimit, u32 flags);  // up to the count

enum BVRampFlags : u32 {
  kWithoutFirst = 1,
  kWithoutLast = 2,
  kDenseStart = 4,
  kDenseEnd = 8,
};
BVMatrix MakeRampPatches(const BVVector& start, const BVVector& end, i32 count, u32 flags);
BVMatrix MakeChannelRampPatches(u32 type, i32 count, u32 flags);  // from paper to each full channel
