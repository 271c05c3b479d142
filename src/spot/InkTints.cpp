/*
 * Keeps tints as their two end columns and a byte per value if the bits, read as integers, differ
 * from a straight line by -128 to 127 throughout, and whole otherwise. An empty rounding_ tells
 * GetTints that kept_ is whole. Both directions take the line from FindOnLine, which must give
 * them the same bits.
 */
#include "spot/InkTints.h"

#include <bit>

namespace {

u64 FindOnLine(double first, double last, i32 step, i32 steps) {
  return std::bit_cast<u64>(first + (last - first) * step / steps);
}

}  // namespace

BVInkTints::BVInkTints(const BVMatrix& tints) : kept_(tints) {
  const i32 rows = tints.GetRows(), steps = tints.GetCols() - 1;
  if (tints.IsEmpty() || steps < 2) return;
  BVMatrix ends(rows, 2, tints.GetType());
  ends.SetColumn(0, tints.GetColumn(0));
  ends.SetColumn(1, tints.GetColumn(steps));
  BVArray<i8> rounding(rows * (steps + 1));
  i8* to = rounding.GetBuffer();
  for (i32 row = 0; row < rows; ++row) {
    for (i32 step = 0; step <= steps; ++step) {
      const u64 line = FindOnLine(ends.Get(row, 0), ends.Get(row, 1), step, steps);
      const i64 difference = static_cast<i64>(std::bit_cast<u64>(tints.Get(row, step)) - line);
      *to = static_cast<i8>(difference);
      // One difference that does not fit a byte leaves the whole matrix in kept_. This also saves
      // a row of -0.0: its line gives 0.0, and the difference has a low byte of 0 without being 0.
      if (*to++ != difference) return;
    }
  }
  kept_ = ends;
  rounding_ = rounding;
}

BVMatrix BVInkTints::GetTints() const {
  if (rounding_.IsEmpty()) return kept_;
  const i32 rows = kept_.GetRows(), steps = rounding_.GetCount() / rows - 1;
  BVMatrix tints(rows, steps + 1, kept_.GetType());
  const i8* from = rounding_.GetData();
  for (i32 row = 0; row < rows; ++row) {
    for (i32 step = 0; step <= steps; ++step) {
      const u64 line = FindOnLine(kept_.Get(row, 0), kept_.Get(row, 1), step, steps);
      tints.At(row, step) = std::bit_cast<double>(line + static_cast<u64>(i64{*from++}));
    }
  }
  return tints;
}
