// A table for a profile in the making, as what happens to its colours: curves for each input, a
// grid, curves for each output.
#pragma once

#include "icc/tag/ICCLutTag.h"
#include "math/trafo/TrafoList.h"

class BVICCProfile;
class BVProgress;

// The lists lead from colour type to colour type; an empty one does nothing. The outputs of an
// empty grid are its inputs.
struct LutStages {
  BVTrafoList input, grid, output;
};

// Fewer than two points become two. More than 255 grid points or 4096 entries fit no profile.
struct LutSizes {
  i32 grid = 2, inputEntries = 256, outputEntries = 256;
};

// Curves for Lab have so many entries, as white then lies on one: L = 100 is 0xFF00, or 1024 of
// 1028 steps.
constexpr i32 kLabEntries = 1029;

// Places grid points where the samples lie, a colour in each column: curves in front, and their
// inverse in front of the grid.
void SetGridPlaces(LutStages& stages, i32 gridSize, const BVMatrix& samples);

// The table that a profile holds, or null. One in the form of version 4 comes as a new one of 16
// bits that does the same, so that whoever changes tables need only know one form.
BVPtr<BVICCLutTag> GetLutTag(const BVICCProfile& profile, u32 signature);

// Adds the table as a tag of 16 bits; sizes that no profile can hold are error 51. The lists work
// on scaled values afterwards.
BVPtr<BVICCLutTag> AddLutTag(BVICCProfile& profile, u32 signature, u32 srcType, u32 dstType,
                             LutSizes sizes, LutStages& stages, BVProgress* progress = nullptr);
// The same, but points of the grid are computed when transforms made from the profile need them,
// by one thread at a time. Such a profile is for that alone: its table cannot be read or written.
void AddLutTagOnDemand(BVICCProfile& profile, u32 signature, u32 srcType, u32 dstType,
                       LutSizes sizes, LutStages& stages);
