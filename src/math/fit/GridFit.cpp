#include "math/fit/GridFit.h"

#include <algorithm>
#include <vector>

#include "base/core/Error.h"
#include "base/platform/Parallel.h"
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
  GridEquations(i32 gridSize, const BVMatrix& places, const BVArray<i32>& fixed);

  // Corrects the grid's values, so that they lead to what is wanted at the places.
  void Correct(double* values, const double* wanted) const;

 private:
  static constexpr double kSmall = 0.02, kEven = 0.1;

  struct Cell {
    i64 first;
    double weights[kCorners];
  };

  std::vector<double> SpreadMissing(const double* values, const double* wanted) const;
  std::vector<double> Multiply(const std::vector<double>& grid) const;
  void Fix(std::vector<double>& grid) const {
    for (const i32 point : fixed_) grid[static_cast<std::size_t>(point)] = 0;
  }

  const i64 size_, count_;
  const BVArray<i32> fixed_;
  i64 corners_[kCorners], neighbors_[kNeighbors];  // how far they are from the first point
  std::vector<Cell> cells_;                        // for each place one of each scheme
  std::vector<double> products_[kNeighbors];       // of the weights that two points have together
};

// The way between two corners of a cell, as the number of one of the 27 points around a grid point,
// which is 0 itself.
i32 GetNeighbor(i32 corner, i32 other) {
  const auto getWay = [&](i32 bit) { return (other >> bit & 1) - (corner >> bit & 1); };
  return 9 * getWay(2) + 3 * getWay(1) + getWay(0);
}

GridEquations::GridEquations(i32 gridSize, const BVMatrix& places, const BVArray<i32>& fixed)
    : size_(gridSize), count_(size_ * size_ * size_), fixed_(fixed) {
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
  for (std::vector<double>& products : products_) products.resize(static_cast<std::size_t>(count_));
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
      for (const Pair& pair : pairs) {
        products_[pair.neighbor][static_cast<std::size_t>(cell.first + corners_[pair.first])] +=
            cell.weights[pair.first] * cell.weights[pair.second];
      }
      cells_.push_back(cell);
    }
  }
}

// What the places miss, as seen from the grid points around them.
std::vector<double> GridEquations::SpreadMissing(const double* values, const double* wanted) const {
  std::vector<double> result(static_cast<std::size_t>(count_));
  for (std::size_t i = 0; i < cells_.size(); ++i) {
    const Cell& cell = cells_[i];
    double missing = wanted[i / kSchemes];
    for (i32 k = 0; k < kCorners; ++k) {
      missing -= cell.weights[k] * values[cell.first + corners_[k]];
    }
    double* const first = result.data() + cell.first;
    for (i32 k = 0; k < kCorners; ++k) first[corners_[k]] += cell.weights[k] * missing;
  }
  Fix(result);
  return result;
}

std::vector<double> GridEquations::Multiply(const std::vector<double>& grid) const {
  std::vector<double> result(grid.size());
  const double *const x = grid.data(), *const own = products_[0].data();
  double* const y = result.data();
  for (i64 i = 0; i < count_; ++i) y[i] = (own[i] + kSmall) * x[i];
  for (i32 neighbor = 1; neighbor < kNeighbors; ++neighbor) {
    const double* const products = products_[neighbor].data();
    const i64 way = neighbors_[neighbor];
    for (i64 i = 0; i < count_ - way; ++i) y[i] += products[i] * x[i + way];
    for (i64 i = 0; i < count_ - way; ++i) y[i + way] += products[i] * x[i];
  }
  for (i64 step = 1; step < count_; step *= size_) {
    for (i64 line = 0; line < count_; line += step * size_) {
      for (i64 i = line + step; i < line + step * (size_ - 1); ++i) {
        const double bend = kEven * (x[i - step] - 2 * x[i] + x[i + step]);
        y[i - step] += bend;
        y[i] -= 2 * bend;
        y[i + step] += bend;
      }
    }
  }
  Fix(result);
  return result;
}

// By conjugate gradients.
void GridEquations::Correct(double* values, const double* wanted) const {
  constexpr i32 kMostSteps = 60;
  constexpr double kEnough = 1e-5;  // of the squares at the start
  const auto count = static_cast<std::size_t>(count_);
  std::vector<double> rest = SpreadMissing(values, wanted), way(count), scale(count);
  for (std::size_t i = 0; i < count; ++i) scale[i] = 1 / (products_[0][i] + kSmall + 6 * kEven);
  double first = 0, last = 0;
  for (i32 step = 0; step < kMostSteps; ++step) {
    double squares = 0;
    for (std::size_t i = 0; i < count; ++i) squares += rest[i] * rest[i] * scale[i];
    if (step == 0) first = squares;
    if (!(squares > kEnough * first)) break;
    const double before = step > 0 ? squares / last : 0;
    for (std::size_t i = 0; i < count; ++i) way[i] = rest[i] * scale[i] + before * way[i];
    const std::vector<double> change = Multiply(way);
    double bend = 0;
    for (std::size_t i = 0; i < count; ++i) bend += way[i] * change[i];
    const double length = squares / bend;
    for (std::size_t i = 0; i < count; ++i) {
      values[i] += length * way[i];
      rest[i] -= length * change[i];
    }
    last = squares;
  }
}

}  // namespace

BVMatrix FitGridValues(i32 gridSize, const BVMatrix& values, const BVMatrix& places,
                       const BVMatrix& wanted, const BVArray<i32>& fixed) {
  const i32 channels = values.GetRows();
  if (gridSize < 2 || places.GetRows() != 3 || wanted.GetRows() != channels ||
      wanted.GetCols() != places.GetCols() ||
      values.GetCols() != i64{gridSize} * gridSize * gridSize) {
    BVRaise(BVError::DimMismatch, kSource, __LINE__);
  }
  const GridEquations equations(gridSize, places, fixed);
  BVMatrix result = values;
  double* const rows = result.GetBuffer();
  ParallelFor(channels, 1, [&](i64 first, i64 end, i32) {
    for (i64 i = first; i < end; ++i) {
      equations.Correct(rows + i * values.GetCols(), wanted.GetData() + i * wanted.GetCols());
    }
  });
  return result;
}
