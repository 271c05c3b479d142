// The loops that take pixels through a link table. All of them calculate in whole numbers and give
// the same results to the last bit, whatever the processor; which one runs is decided once for a
// run of pixels. They only read the table.
//
// Within a cell of the grid they interpolate in the simplex that the order of the fractions gives.
// With four or more inputs the fourth one is left out of that: for CMYK, two tetrahedra in C, M and
// Y are blended by K.
#pragma once

#include "color/table/LinkTable.h"

// A pointer and a step in samples for each channel.
template <class In, class Out>
struct BVPixelRun {
  i32 count;
  const In* const* src;
  Out* const* dst;
  const i32 *srcSteps, *dstSteps;
};

void ConvertPixels(const BVLinkTable& table, const BVPixelRun<u8, u8>& run);
void ConvertPixels(const BVLinkTable& table, const BVPixelRun<u8, u16>& run);
void ConvertPixels(const BVLinkTable& table, const BVPixelRun<u16, u16>& run);

// For tables on demand, which have a byte of `flags` for each node: adds every node that these
// conversions read and that is not filled yet, maybe more than once. Notes in the flags which cells
// are complete. Others may fill nodes meanwhile.
enum BVNodeFlags : u8 { kNodeFilled = 1, kCellFilled = 2 };  // the cell that begins at the node
void FindMissingNodes(const BVLinkTable& table, const BVPixelRun<u8, u8>& run, u8* flags,
                      BVArray<i32>& missing);
void FindMissingNodes(const BVLinkTable& table, const BVPixelRun<u8, u16>& run, u8* flags,
                      BVArray<i32>& missing);
void FindMissingNodes(const BVLinkTable& table, const BVPixelRun<u16, u16>& run, u8* flags,
                      BVArray<i32>& missing);

// Converts pixels up to the first one that needs a node which is not filled, and answers how many.
// Right where finding the nodes of a pixel takes most of the time: with more than four inputs.
i32 ConvertFilledPixels(const BVLinkTable& table, const BVPixelRun<u8, u8>& run, const u8* flags);
i32 ConvertFilledPixels(const BVLinkTable& table, const BVPixelRun<u8, u16>& run, const u8* flags);
i32 ConvertFilledPixels(const BVLinkTable& table, const BVPixelRun<u16, u16>& run, const u8* flags);

// For tests and measurements: keeps to the loops that run on every processor.
void SetPlainLinkLoops(bool plain);

// Division by a number that is not known before. It is exact for 0 to 65535 times the divisor: the
// multiplier is too large by less than divisor / 2^48, which such a number cannot make a step of.
struct BVExactDivider {
  explicit BVExactDivider(u32 d) : divisor(d), multiplier(((u64{1} << 48) + d - 1) / d) {}
  u32 operator()(u32 x) const { return static_cast<u32>(x * multiplier >> 48); }
  u32 divisor;
  u64 multiplier;
};

// How a value of 16 bits is laid into the grid, and a sum of weighted nodes becomes a value again.
// Grids of 2^k + 1 points, and those of 2, have cells of exactly 2^(16 - k) steps, and 65535 counts
// as the step behind it, so that it falls on the last node. On others a cell is rounded up.
struct BVGridSteps {
  BVGridSteps(const BVLinkTable& table, bool to16From8);

  u32 cell;      // the steps of a cell, which are also the sum of all weights
  u32 lastCell;  // the index of the last cell
  u32 extra;     // what is added to 65535
  BVExactDivider toCell, toValue;
};
