/*
 * Factorizes a symmetric positive definite matrix into l times its transposed form and solves
 * equations with l. Matrices are stored row by row, and l replaces the lower triangle. Factorize
 * works through blocks of columns: it finishes the corner on the diagonal, solves the rows below
 * with SolvePanel and takes their products off the remaining triangle with SubtractProducts, which
 * the next corner relies on. The solvers need an l that Factorize has completed. Long loops are
 * split over threads by rows or panel columns, so no two threads write the same element.
 */
#include "math/linear/Cholesky.h"

#include <algorithm>
#include <cmath>

#include "base/platform/Parallel.h"

namespace {

constexpr i64 kBlock = 64;  // rows that are worked on together

// The loops that take nearly all the time stand here for any processor, and are compiled once more
// for those with AVX2. Both do the same steps in the same order.
constexpr i64 kTile = 32;  // sums that stay in the processor, enough of them to keep it busy
using Lanes [[gnu::vector_size(32), gnu::aligned(8), gnu::may_alias]] = double;
// Eight groups of four doubles make a tile. The attributes of Lanes let a group begin at any
// double and lie over a plain array, which the casts below depend on.
constexpr i64 kLanes = 4, kParts = kTile / kLanes;

// May write to the right of the diagonal as well, where nobody reads.
[[gnu::always_inline]] inline void SubtractFromRows(double* a, i64 count, i64 begin, i64 first,
                                                    i64 end, const double* rows, i64 rowCount) {
  // Takes the sum of rows[r][i] * rows[r][j] off a[i][j], for i from first to end and j from begin
  // to i. Columns are numbered in rows as they are in a.
  for (i64 block = 0; block < rowCount; block += kBlock) {
    const i64 blockEnd = std::min(block + kBlock, rowCount);
    i64 j = begin;
    // A tile matters only to rows that reach it, hence the start at max(first, j). With begin 64
    // and count 100 one tile covers columns 64 to 95, and the loop after it takes 96 to 99.
    for (; j + kTile <= count; j += kTile) {
      for (i64 i = std::max(first, j); i < end; ++i) {
        Lanes* const to = reinterpret_cast<Lanes*>(a + i * count + j);
        // Kept apart from the matrix so that a whole block of rows is subtracted with one load and
        // one store.
        Lanes sums[kParts];
        for (i64 k = 0; k < kParts; ++k) sums[k] = to[k];
        for (i64 row = block; row < blockEnd; ++row) {
          const Lanes* const from = reinterpret_cast<const Lanes*>(rows + row * count + j);
          const double factor = rows[row * count + i];
          for (i64 k = 0; k < kParts; ++k) sums[k] -= factor * from[k];
        }
        for (i64 k = 0; k < kParts; ++k) to[k] = sums[k];
      }
    }
    for (i64 i = std::max(first, j); i < end; ++i) {
      double* const to = a + i * count;
      for (i64 row = block; row < blockEnd; ++row) {
        const double *const from = rows + row * count, factor = from[i];
        for (i64 k = j; k <= i; ++k) to[k] -= factor * from[k];
      }
    }
  }
}

// x with l x = b for many b, which are the columns of a panel, in place. Rows of l and of the panel
// are so far from each other.
[[gnu::always_inline]] inline void SolvePanel(const double* l, i64 lStep, i64 count, double* panel,
                                              i64 panelStep, i64 columns) {
  i64 first = 0;
  for (; first + kTile <= columns; first += kTile) {
    // A few rows at a time are taken from all below, while they are in the fastest cache.
    for (i64 block = 0; block < count; block += kBlock) {
      const i64 blockEnd = std::min(block + kBlock, count);
      // Runs on past the block: its rows are solved, those below only get its terms subtracted.
      // With count 100 the first round solves rows 0 to 63 and prepares 64 to 99 for the second.
      for (i64 i = block; i < count; ++i) {
        const double* const row = l + i * lStep;
        Lanes* const to = reinterpret_cast<Lanes*>(panel + i * panelStep + first);
        Lanes sums[kParts];
        for (i64 k = 0; k < kParts; ++k) sums[k] = to[k];
        for (i64 j = block; j < std::min(i, blockEnd); ++j) {
          const Lanes* const from = reinterpret_cast<const Lanes*>(panel + j * panelStep + first);
          for (i64 k = 0; k < kParts; ++k) sums[k] -= row[j] * from[k];
        }
        // Only here are all earlier rows subtracted, so the division by the diagonal must wait
        // until then.
        if (i < blockEnd) {
          for (i64 k = 0; k < kParts; ++k) sums[k] /= row[i];
        }
        for (i64 k = 0; k < kParts; ++k) to[k] = sums[k];
      }
    }
  }
  // The columns that fill no tile, solved one row after the other.
  for (i64 i = 0; i < count && first < columns; ++i) {
    const double* const row = l + i * lStep;
    double* const to = panel + i * panelStep;
    for (i64 j = 0; j < i; ++j) {
      const double* const from = panel + j * panelStep;
      for (i64 k = first; k < columns; ++k) to[k] -= row[j] * from[k];
    }
    for (i64 k = first; k < columns; ++k) to[k] /= row[i];
  }
}

[[gnu::target("avx2")]] void SubtractFromRowsAvx2(double* a, i64 count, i64 begin, i64 first,
                                                  i64 end, const double* rows, i64 rowCount) {
  SubtractFromRows(a, count, begin, first, end, rows, rowCount);
}
[[gnu::target("avx2")]] void SolvePanelAvx2(const double* l, i64 lStep, i64 count, double* panel,
                                            i64 panelStep, i64 columns) {
  SolvePanel(l, lStep, count, panel, panelStep, columns);
}

bool HasAvx2() {
  static const bool hasAvx2 = __builtin_cpu_supports("avx2");
  return hasAvx2;
}

}  // namespace

// How many items a thread should take at least, so that starting it pays. An item of 8192 products
// gives 2097152 / 8192 + 1 = 257; the max guards against an item without products.
i64 GetThreadPiece(i64 productsOfOne) {
  constexpr i64 kLeastProducts = i64{1} << 21;
  return kLeastProducts / std::max<i64>(productsOfOne, 1) + 1;
}

void SubtractProducts(double* a, i64 count, i64 begin, const double* rows, i64 rowCount) {
  // Rows of a triangle have half its width on average.
  const i64 piece = GetThreadPiece((count - begin) / 2 * rowCount);
  ParallelFor(count - begin, piece, [&](i64 first, i64 end, i32) {
    (HasAvx2() ? SubtractFromRowsAvx2 : SubtractFromRows)(a, count, begin, begin + first,
                                                          begin + end, rows, rowCount);
  });
}

bool Factorize(std::vector<double>& a, i64 count) {
  double* const data = a.data();
  // Holds the solved rows below the corner on their side: row k is column begin + k of l, and the
  // position in it is the row number in the whole matrix.
  std::vector<double> turned(static_cast<std::size_t>(kBlock * count));
  for (i64 begin = 0; begin < count; begin += kBlock) {
    const i64 end = std::min(begin + kBlock, count), size = end - begin;
    double* const corner = data + begin * count + begin;
    for (i64 i = 0; i < size; ++i) {
      double* const row = corner + i * count;
      for (i64 j = 0; j <= i; ++j) {
        const double* const other = corner + j * count;
        double sum = row[j];
        // Starts at the corner because earlier blocks have already taken off their products. For 4
        // 2 / 2 5 this gives 2, then 2 / 2 = 1 and the root of 5 - 1 = 4, which is 2.
        for (i64 k = 0; k < j; ++k) sum -= row[k] * other[k];
        // Written so that a NaN fails as well. The matrix is not positive definite then, and a is
        // left partly overwritten.
        if (j == i && !(sum > 0)) return false;
        row[j] = j < i ? sum / other[j] : std::sqrt(sum);
      }
    }
    // The rows below stand side by side in a panel.
    ParallelFor(count - end, GetThreadPiece(2 * kBlock * kBlock), [&](i64 first, i64 last, i32) {
      for (i64 i = end + first; i < end + last; ++i) {
        for (i64 k = 0; k < size; ++k) turned[k * count + i] = data[i * count + begin + k];
      }
      (HasAvx2() ? SolvePanelAvx2 : SolvePanel)(corner, count, size, turned.data() + end + first,
                                                count, last - first);
      // The rows go back as part of l, but the panel keeps its copy for SubtractProducts below.
      for (i64 i = end + first; i < end + last; ++i) {
        for (i64 k = 0; k < size; ++k) data[i * count + begin + k] = turned[k * count + i];
      }
    });
    SubtractProducts(data, count, end, turned.data(), size);
  }
  return true;
}

void SolveForward(const std::vector<double>& l, i64 count, double* b) {
  for (i64 i = 0; i < count; ++i) {
    const double* const row = l.data() + i * count;
    double sum = b[i];
    // b[k] already holds the solution for k < i. With l = 2 / 1 2 the right side 4, 6 becomes 2,
    // 2.
    for (i64 k = 0; k < i; ++k) sum -= row[k] * b[k];
    b[i] = sum / row[i];
  }
}

// Solves with the transposed l. Each value found is taken off all earlier ones at once, so l is
// still read along its rows. The 2, 2 from above becomes 0.5, 1.
void SolveBackward(const std::vector<double>& l, i64 count, double* b) {
  for (i64 i = count - 1; i >= 0; --i) {
    const double* const row = l.data() + i * count;
    b[i] /= row[i];
    for (i64 k = 0; k < i; ++k) b[k] -= row[k] * b[i];
  }
}

// Does for each row what SolveForward does for one vector, in place. Up to 64 rows are turned into
// the columns of a panel, solved together and turned back.
void SolveRows(const std::vector<double>& l, i64 count, double* rows, i64 rowCount) {
  const auto solve = [&](i64 first, std::vector<double>& panel) {
    const i64 end = std::min(first + kBlock, rowCount);
    for (i64 k = first; k < end; ++k) {
      for (i64 i = 0; i < count; ++i) panel.data()[i * kBlock + k - first] = rows[k * count + i];
    }
    (HasAvx2() ? SolvePanelAvx2 : SolvePanel)(l.data(), count, count, panel.data(), kBlock, kBlock);
    // The panel is solved at full width, but columns beyond the last row hold nothing of use and
    // are not copied.
    for (i64 k = first; k < end; ++k) {
      for (i64 i = 0; i < count; ++i) rows[k * count + i] = panel.data()[i * kBlock + k - first];
    }
  };
  // Rounds up: 130 rows make 3 panels, the last with 2 rows.
  const i64 panels = (rowCount + kBlock - 1) / kBlock;
  ParallelFor(panels, GetThreadPiece(count * count / 2 * kBlock), [&](i64 begin, i64 end, i32) {
    // Each call has its own panel, so threads share only l, which they just read.
    std::vector<double> panel(static_cast<std::size_t>(kBlock * count));
    for (i64 i = begin; i < end; ++i) solve(i * kBlock, panel);
  });
}
