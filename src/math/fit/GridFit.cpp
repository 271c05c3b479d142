#include "math/fit/GridFit.h"

#include <algorithm>
#include <vector>

#include "base/core/Error.h"
#include "base/platform/Parallel.h"
#include "math/fit/GridSolver.h"
#include "math/grid/CornerWeights.h"
#include "math/grid/HyperSquareWeights.h"

namespace {

constexpr char kSource[] = "BVInterpolation";
constexpr i32 kCorners = 8;
constexpr std::size_t kSchemes = 2;  // some colour management interpolates in cubes, some in parts
constexpr i32 kNeighbors = 14;       // a grid point and half of the 26 around it

// The equations for the corrections of all grid points. Beside the places to meet there are two
// wishes: corrections are small, and change evenly from one grid point to the next.
class GridEquations {
 public:
  GridEquations(i32 gridSize, const BVMatrix& places, const BVArray<i32>& fixed, GridRange range);

  // Corrects the grid's values, so that they lead to what is wanted at the places.
  void Correct(double* values, const double* wanted) const;

 private:
  static constexpr double kSmall = 0.02, kEven = 0.1;

  struct Cell {
    i64 first;
    double weights[kCorners];
  };

  std::vector<double> SpreadMissing(const double* values, const double* wanted) const;
  void Multiply(const std::vector<double>& grid, std::vector<double>& result) const;
  void Fix(std::vector<double>& grid) const {
    for (const i32 point : fixed_) grid[static_cast<std::size_t>(point)] = 0;
  }

  // Grid points with places beside them, which stand together. Most of a fine grid has none.
  struct Run {
    i64 first, last, products;  // where its products begin
  };
  std::vector<i64> FindRuns();  // answers where the products of each grid point are

  const i64 size_, count_;
  const BVArray<i32> fixed_;
  const GridRange range_;
  i64 corners_[kCorners], neighbors_[kNeighbors];  // how far they are from the first point
  std::vector<Cell> cells_;                        // for each place one of each scheme
  std::vector<Run> runs_;
  std::vector<double> products_[kNeighbors];  // of the weights that two points have together
};

// The way between two corners of a cell, as the number of one of the 27 points around a grid point,
// which is 0 itself.
i32 GetNeighbor(i32 corner, i32 other) {
  const auto getWay = [&](i32 bit) { return (other >> bit & 1) - (corner >> bit & 1); };
  return 9 * getWay(2) + 3 * getWay(1) + getWay(0);
}

GridEquations::GridEquations(i32 gridSize, const BVMatrix& places, const BVArray<i32>& fixed,
                             GridRange range)
    : size_(gridSize), count_(size_ * size_ * size_), fixed_(fixed), range_(range) {
  const i64 steps[] = {size_ * size_, size_, 1};
  for (i32 i = 0; i < kCorners; ++i) {
    corners_[i] = (i >> 2 & 1) * steps[0] + (i >> 1 & 1) * steps[1] + (i & 1);
  }
  struct Pair {
    i32 first, second, neighbor;
  };
  std::vector<Pair> pairs;
  for (i32 i = 0; i < kCorners; ++i) {
    for (i32 k = 0; k < kCorners; ++k) {
      const i32 neighbor = GetNeighbor(i, k);
      if (neighbor < 0) continue;
      neighbors_[neighbor] = corners_[k] - corners_[i];
      pairs.push_back({i, k, neighbor});
    }
  }
  cells_.reserve(kSchemes * static_cast<std::size_t>(places.GetCols()));
  for (i32 place = 0; place < places.GetCols(); ++place) {
    double fractions[3];
    Cell cell{};
    for (i32 channel = 0; channel < 3; ++channel) {
      const double position = std::clamp(places.UncheckedGet(channel, place), 0.0, 1.0) *
                              static_cast<double>(size_ - 1);
      const i64 first = std::min(static_cast<i64>(position), size_ - 2);
      cell.first += first * steps[channel];
      fractions[channel] = position - static_cast<double>(first);
    }
    for (const u32 scheme : {BVHyperSquareWeights::kMultilinear, BVHyperSquareWeights::kSimplex}) {
      CalcCornerWeights(scheme, 3, fractions, cell.weights);
      cells_.push_back(cell);
    }
  }

  const std::vector<i64> products = FindRuns();
  for (const Cell& cell : cells_) {
    for (const Pair& pair : pairs) {
      const i64 point = products[static_cast<std::size_t>(cell.first + corners_[pair.first])];
      products_[pair.neighbor][static_cast<std::size_t>(point)] +=
          cell.weights[pair.first] * cell.weights[pair.second];
    }
  }
}

std::vector<i64> GridEquations::FindRuns() {
  std::vector<i64> products(static_cast<std::size_t>(count_), -1);
  for (const Cell& cell : cells_) {
    for (const i64 corner : corners_) products[static_cast<std::size_t>(cell.first + corner)] = 0;
  }
  i64 next = 0;
  for (i64 i = 0; i < count_; ++i) {
    i64& place = products[static_cast<std::size_t>(i)];
    if (place < 0) continue;
    if (runs_.empty() || runs_.back().last != i) runs_.push_back({i, i, next});
    runs_.back().last = i + 1;
    place = next++;
  }
  for (std::vector<double>& sums : products_) sums.resize(static_cast<std::size_t>(next));
  return products;
}

// What the places miss, as seen from the grid points around them.
std::vector<double> GridEquations::SpreadMissing(const double* values, const double* wanted) const {
  std::vector<double> result(static_cast<std::size_t>(count_));
  for (std::size_t i = 0; i < cells_.size(); ++i) {
    const Cell& cell = cells_[i];
    const double aim = wanted[i / kSchemes];
    double missing = aim;
    for (i32 k = 0; k < kCorners; ++k) {
      missing -= cell.weights[k] * values[cell.first + corners_[k]];
    }
    if ((aim <= range_.low && missing > 0) || (aim >= range_.high && missing < 0)) continue;
    double* const first = result.data() + cell.first;
    for (i32 k = 0; k < kCorners; ++k) first[corners_[k]] += cell.weights[k] * missing;
  }
  Fix(result);
  return result;
}

void GridEquations::Multiply(const std::vector<double>& grid, std::vector<double>& result) const {
  const double* const x = grid.data();
  double* const y = result.data();
  for (i64 i = 0; i < count_; ++i) y[i] = kSmall * x[i];
  for (const Run& run : runs_) {
    const i64 length = run.last - run.first;
    const double* const from = x + run.first;
    double* const to = y + run.first;
    const double* const own = products_[0].data() + run.products;
    for (i64 i = 0; i < length; ++i) to[i] += own[i] * from[i];
    for (i32 neighbor = 1; neighbor < kNeighbors; ++neighbor) {
      const double* const products = products_[neighbor].data() + run.products;
      const i64 way = neighbors_[neighbor], end = std::min(length, count_ - way - run.first);
      for (i64 i = 0; i < end; ++i) to[i] += products[i] * from[i + way];
      for (i64 i = 0; i < end; ++i) to[i + way] += products[i] * from[i];
    }
  }
  AddGridBends(grid, 1, size_, kEven, result);
  Fix(result);
}

void GridEquations::Correct(double* values, const double* wanted) const {
  constexpr double kEnough = 1e-5;
  // What passes the range in one round is free in the next.
  const i32 rounds = range_.IsOpen() ? 1 : 3;
  std::vector<double> scale(static_cast<std::size_t>(count_), 1 / (kSmall + 6 * kEven));
  for (const Run& run : runs_) {
    const double* const own = products_[0].data() + run.products;
    for (i64 i = run.first; i < run.last; ++i) {
      scale.data()[i] = 1 / (own[i - run.first] + kSmall + 6 * kEven);
    }
  }
  for (i32 round = 0; round < rounds; ++round) {
    std::vector<double> rest = SpreadMissing(values, wanted);
    SolveGrid(
        values, rest, kEnough, [&](double value, std::size_t i) { return value * scale[i]; },
        [&](const std::vector<double>& way, std::vector<double>& change) {
          Multiply(way, change);
        });
  }
}

}  // namespace

BVMatrix FitGridValues(i32 gridSize, const BVMatrix& values, const BVMatrix& places,
                       const BVMatrix& wanted, const BVArray<i32>& fixed, GridRange range) {
  const i32 channels = values.GetRows();
  if (gridSize < 2 || places.GetRows() != 3 || wanted.GetRows() != channels ||
      wanted.GetCols() != places.GetCols() ||
      values.GetCols() != i64{gridSize} * gridSize * gridSize) {
    BVRaise(BVError::DimMismatch, kSource, __LINE__);
  }
  const GridEquations equations(gridSize, places, fixed, range);
  BVMatrix result = values;
  double* const rows = result.GetBuffer();
  ParallelFor(channels, 1, [&](i64 first, i64 end, i32) {
    for (i64 i = first; i < end; ++i) {
      equations.Correct(rows + i * values.GetCols(), wanted.GetData() + i * wanted.GetCols());
    }
  });
  return result;
}
