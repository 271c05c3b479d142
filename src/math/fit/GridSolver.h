// What fits of the values at grid points have in common: one equation for each value.
#pragma once

#include <vector>

#include "base/core/Types.h"

// Adds how much values bend along the lines of a grid, as the equations of even values have it.
// Each point has `channels` values, one behind the other.
inline void AddGridBends(const std::vector<double>& values, i64 channels, i64 gridSize,
                         double weight, std::vector<double>& result) {
  const i64 count = static_cast<i64>(values.size());
  const double* const x = values.data();
  double* const y = result.data();
  for (i64 step = channels; step < count; step *= gridSize) {
    for (i64 line = 0; line < count; line += step * gridSize) {
      for (i64 i = line + step; i < line + step * (gridSize - 1); ++i) {
        const double bend = weight * (x[i - step] - 2 * x[i] + x[i + step]);
        y[i - step] += bend;
        y[i] -= 2 * bend;
        y[i + step] += bend;
      }
    }
  }
}

// Corrects the values by conjugate gradients. `rest` is what the equations miss at the start, and
// `enough` the share of its squares that may stay. `scale` divides a number by what an equation has
// for its own value, `multiply` is the product of the equations and a vector.
template <class Scale, class Multiply>
void SolveGrid(double* values, std::vector<double>& rest, double enough, const Scale& scale,
               const Multiply& multiply) {
  constexpr i32 kMostSteps = 60;
  const std::size_t count = rest.size();
  std::vector<double> way(count), change(count);
  double first = 0, last = 0;
  for (i32 step = 0; step < kMostSteps; ++step) {
    double squares = 0;
    for (std::size_t i = 0; i < count; ++i) squares += scale(rest[i] * rest[i], i);
    if (step == 0) first = squares;
    if (!(squares > enough * first)) break;
    const double before = step > 0 ? squares / last : 0;
    for (std::size_t i = 0; i < count; ++i) way[i] = scale(rest[i], i) + before * way[i];
    multiply(way, change);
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
