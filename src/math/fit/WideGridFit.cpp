/*
 * Improves one row of grid values at a time by regularised least squares. The constructor of
 * WideGridEquations turns the places into sparse equations, which are the weights of the grid
 * points around a place, and Correct solves them for one row. The matrix of the system is not
 * stored: SolveGrid gets a callback that multiplies by it. FitWideGridValues checks the
 * dimensions, builds the equations once and shares them, read-only, among the threads that correct
 * the rows.
 */
#include "math/fit/WideGridFit.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/core/Error.h"
#include "base/platform/Parallel.h"
#include "math/fit/GridSolver.h"
#include "math/grid/CornerWeights.h"
#include "math/grid/HyperSquareWeights.h"

namespace {

using Values = std::vector<double>;

// An equation for each place and way to interpolate. Beside them there are two wishes: corrections
// are small, and change evenly from one grid point to the next.
class WideGridEquations {
 public:
  WideGridEquations(i32 gridSize, const BVMatrix& places, const BVArray<i32>& fixed);

  // Corrects the grid's values, so that they lead to what is wanted at the places.
  void Correct(double* values, i64 count, const double* wanted) const;

 private:
  // Weights of the two wishes, against equations that count with weight 1. Through kSmall even a
  // grid point that no place touches has a term of its own on the diagonal.
  static constexpr double kSmall = 0.02, kEven = 0.1;
  // Little CMS interpolates in cubes, this library for the most part in simplices.
  static constexpr u32 kSchemes[] = {BVHyperSquareWeights::kMultilinear,
                                     BVHyperSquareWeights::kSimplexLinearFourth};

  struct Part {
    std::size_t point;
    double weight;
  };

  // Calls use(place, first part, end) for each equation.
  template <class Use>
  void ForEquations(const Use& use) const {
    // An equation begins where the one before it ended, so ends_ alone is enough to part parts_.
    const Part* part = parts_.data();
    for (std::size_t i = 0; i < ends_.size(); ++i) {
      const Part* const end = parts_.data() + ends_[i];
      // The constructor appends the equations of both schemes place by place, so numbers 0 and 1
      // belong to place 0, 2 and 3 to place 1.
      use(i / std::size(kSchemes), part, end);
      part = end;
    }
  }
  // Correct applies this to the right side and to the products with the matrix, which takes the
  // fixed points out of the system. The entries must be valid columns of the grid.
  void Fix(Values& grid) const {
    for (const i32 point : fixed_) grid[static_cast<std::size_t>(point)] = 0;
  }

  const i32 size_;
  const BVArray<i32> fixed_;
  std::vector<Part> parts_;        // of the equations, one behind the other
  std::vector<std::size_t> ends_;  // where each of them ends
};

WideGridEquations::WideGridEquations(i32 gridSize, const BVMatrix& places,
                                     const BVArray<i32>& fixed)
    : size_(gridSize), fixed_(fixed) {
  const i32 inputs = places.GetRows();
  std::vector<std::size_t> corners(std::size_t{1} << inputs);
  // Steps from the lowest corner of a cell to its others. The highest bit stands for input 0,
  // which has the widest stride: with size 3 and two inputs, corner 2 (binary 10) lies 3 points
  // further, corner 3 lies 4.
  for (std::size_t corner = 0; corner < corners.size(); ++corner) {
    for (i32 bit = inputs - 1; bit >= 0; --bit) {
      corners[corner] = corners[corner] * static_cast<std::size_t>(size_) + (corner >> bit & 1);
    }
  }
  // Affects the reservation alone; places with more parts make the vector grow.
  constexpr std::size_t kUsualParts = 24;  // of both equations for a place with four inputs
  parts_.reserve(kUsualParts * static_cast<std::size_t>(places.GetCols()));
  Values fractions(static_cast<std::size_t>(inputs)), weights(corners.size());
  for (i32 place = 0; place < places.GetCols(); ++place) {
    i32 first = 0;
    for (i32 input = 0; input < inputs; ++input) {
      const double position = std::clamp(places.UncheckedGet(input, place), 0.0, 1.0) * (size_ - 1);
      // The upper edge belongs to the last cell, so that the corner above exists. With size 3,
      // input 1.0 gives position 2, lower 1 and fraction 1; input 0.75 gives 1.5, 1 and 0.5.
      const i32 lower = std::min(static_cast<i32>(position), size_ - 2);
      first = first * size_ + lower;
      fractions[static_cast<std::size_t>(input)] = position - lower;
    }
    for (const u32 scheme : kSchemes) {
      CalcCornerWeights(scheme, inputs, fractions.data(), weights.data());
      for (std::size_t i = 0; i < corners.size(); ++i) {
        // Corners without weight are dropped. The fewer inputs lie between grid points, the
        // shorter the equations and the faster each product in Correct.
        if (weights[i] > 0) {
          parts_.push_back({static_cast<std::size_t>(first) + corners[i], weights[i]});
        }
      }
      ends_.push_back(parts_.size());
    }
  }
}

void WideGridEquations::Correct(double* values, i64 count, const double* wanted) const {
  constexpr double kEnough = 1e-4;
  // The scale starts at 0.02 + 6 * 0.1 = 0.62 and grows by the squared weights, so it stays above
  // zero for the division below.
  Values rest(static_cast<std::size_t>(count)), scale(rest.size(), kSmall + 6 * kEven);
  // Forms the right side for the correction: what the present values miss at a place is spread
  // over its grid points by their weights.
  ForEquations([&](std::size_t place, const Part* first, const Part* end) {
    double missing = wanted[place];
    for (const Part* part = first; part < end; ++part)
      missing -= part->weight * values[part->point];
    for (const Part* part = first; part < end; ++part) {
      rest[part->point] += part->weight * missing;
      scale[part->point] += part->weight * part->weight;
    }
  });
  Fix(rest);
  SolveGrid(
      values, rest, kEnough, [&](double value, std::size_t i) { return value / scale[i]; },
      [&](const Values& way, Values& change) {
        // This assigns where the later steps add, so what change held before does not matter.
        for (std::size_t i = 0; i < way.size(); ++i) change[i] = kSmall * way[i];
        // Multiplies by the equations and then by their transpose. With weights 0.5 and 0.5 and a
        // way of 1 and 3, the sum is 2 and both points gain 1.
        ForEquations([&](std::size_t, const Part* first, const Part* end) {
          double sum = 0;
          for (const Part* part = first; part < end; ++part) sum += part->weight * way[part->point];
          for (const Part* part = first; part < end; ++part)
            change[part->point] += part->weight * sum;
        });
        AddGridBends(way, 1, size_, kEven, change);
        // Has to come last, as the steps above also write to fixed points.
        Fix(change);
      });
}

}  // namespace

BVMatrix FitWideGridValues(i32 gridSize, const BVMatrix& values, const BVMatrix& places,
                           const BVMatrix& wanted, const BVArray<i32>& fixed) {
  const i32 rows = values.GetRows();
  // A size below 2 would leave no cell to interpolate in. The power is taken in double, so a huge
  // grid cannot overflow an integer here; size 3 with 6 inputs needs 729 columns.
  if (gridSize < 2 || wanted.GetRows() != rows || wanted.GetCols() != places.GetCols() ||
      values.GetCols() != std::pow(gridSize, places.GetRows())) {
    BVRaise(BVError::DimMismatch, "BVInterpolation", __LINE__);
  }
  const WideGridEquations equations(gridSize, places, fixed);
  BVMatrix result = values;
  double* const buffer = result.GetBuffer();
  // Rows do not depend on each other, and each thread writes to its own stretch of the buffer,
  // which holds the values row by row.
  ParallelFor(rows, 1, [&](i64 first, i64 end, i32) {
    for (i64 i = first; i < end; ++i) {
      equations.Correct(buffer + i * values.GetCols(), values.GetCols(),
                        wanted.GetData() + i * wanted.GetCols());
    }
  });
  return result;
}
