/*
 * Smooths, stretches and thins out sampled curves and narrows bounds channel by channel. The
 * smoothing compares each sample with two neighbours on either side at a shrinking distance, and
 * does the rows of a matrix one by one. Curves are worked on as copies; only the bounds are
 * changed in place.
 */
#include "math/linear/CurveTools.h"

#include <algorithm>
#include <cmath>
#include <vector>

// The candidates are where straight lines through two of the neighbours meet the place of the
// value; a lies at -2, b at -1, c at 1 and d at 2. With 0, 1, 2, 4 they range from 0 to 2, so a
// value of 5 becomes 2.
double LimitByNeighbours(double a, double b, double value, double c, double d) {
  const double candidates[] = {(b + c) / 2, (2 * c + a) / 3, 2 * b - a, (2 * b + d) / 3, 2 * c - d};
  const auto [lowest, highest] = std::minmax_element(std::begin(candidates), std::end(candidates));
  return std::max(*lowest, std::min(value, *highest));
}

BVVector SmoothMonotone(const BVVector& curve) {
  BVVector result = curve;
  const i32 count = curve.GetDim();
  if (count < 3) return result;
  i32 first = 0, last = count - 1;
  while (first < count - 1 && curve[first + 1] == curve[first]) ++first;
  while (last > 0 && curve[last - 1] == curve[last]) --last;
  // Every change of direction widens the first pass by one: 0, 1, 0, 1 turns twice and begins with
  // a step of 3. A flat piece counts as not rising.
  i32 widest = 1;
  for (i32 i = 2; i < count; ++i) {
    if ((curve[i - 1] > curve[i - 2]) != (curve[i] > curve[i - 1])) ++widest;
  }
  for (i32 step = widest; step >= 1; --step) {
    // Each pass reads from a copy, so a sample already smoothed does not sway the next one.
    const BVVector old = result;
    const double* v = old.GetData();
    double* w = result.GetBuffer();
    for (i32 i = first + step; i + step <= last; ++i) {
      const double b = v[i - step], c = v[i + step];
      // Where the outer neighbour would lie beyond the curve, the inner one stands in for it.
      const double a = i - 2 * step < 0 ? b : v[i - 2 * step];
      const double d = i + 2 * step >= count ? c : v[i + 2 * step];
      w[i] = LimitByNeighbours(a, b, v[i], c, d);
    }
  }
  return result;
}

BVMatrix SmoothMatrixRows(const BVMatrix& curves) {
  BVMatrix result = curves;
  if (curves.GetCols() < 3) return result;
  for (i32 row = 0; row < curves.GetRows(); ++row) {
    result.SetRow(row, SmoothMonotone(curves.GetRow(row)));
  }
  return result;
}

// Each side keeps its distance ratio to its own end: 1, 2, 3, 1 with target 5 becomes 1, 3, 5, 1.
// A side whose end is as high as the peak has no height to stretch and is left alone.
BVVector ScalePeakTo(const BVVector& curve, double target) {
  BVVector result = curve;
  const i32 count = curve.GetDim();
  if (count < 1) return result;
  const i32 top = curve.GetMaxIndex();
  const double peak = curve[top];
  if (peak == target) return result;
  for (i32 i = 1; i < count - 1; ++i) {
    const double end = i < top ? curve[0] : curve[count - 1];
    if (i == top) {
      result[i] = target;
    } else if (peak > end) {
      result[i] = end + (target - end) * (curve[i] - end) / (peak - end);
    }
  }
  return result;
}

// From here on count lies between 2 and all - 1, so the values to choose from cannot run out. Of
// 0, 1, 5, 10, three are wanted: 1 would leave 1 + 81, 5 leaves 25 + 25 and is taken.
BVVector SelectSpreadValues(const BVVector& values, i32 count) {
  const i32 all = values.GetDim();
  if (count >= all) return values;
  if (count < 1) return BVVector();
  if (count == 1) return BVVector(1, values.GetType(), values[0]);
  const double first = values[0], last = values[all - 1];
  std::vector<double> chosen = {std::min(first, last), std::max(first, last)};
  std::vector<double> rest(values.begin() + 1, values.end() - 1);
  // The sum of the squared gaps that choosing `value` leaves.
  const auto score = [&](double value) {
    double sum = 0, before = chosen[0];
    bool isIn = false;
    const auto add = [&](double next) {
      sum += (next - before) * (next - before);
      before = next;
    };
    if (value < before) {
      before = value;
      add(chosen[0]);
      isIn = true;
    }
    for (std::size_t i = 1; i < chosen.size(); ++i) {
      if (!isIn && value < chosen[i]) {
        add(value);
        isIn = true;
      }
      add(chosen[i]);
    }
    if (!isIn) add(value);
    return sum;
  };
  while (static_cast<i32>(chosen.size()) < count) {
    std::size_t best = 0;
    double bestScore = score(rest[0]);
    for (std::size_t i = 1; i < rest.size(); ++i) {
      const double s = score(rest[i]);
      // On a tie the later value wins only when it is nearer to the last than the held one is to
      // the first.
      if (s < bestScore || (s == bestScore && last - rest[i] < rest[best] - first)) {
        best = i;
        bestScore = s;
      }
    }
    // The score walks through the chosen values upward, so they must stay sorted.
    chosen.insert(std::upper_bound(chosen.begin(), chosen.end(), rest[best]), rest[best]);
    rest.erase(rest.begin() + static_cast<std::ptrdiff_t>(best));
  }
  return BVVector(count, values.GetType(), chosen.data());
}

void NarrowChannelBounds(BVVector& lower, BVVector& upper, const BVVector& e, const BVVector& d,
                         const BVVector& c, const BVVector& b, const BVVector& a) {
  const bool begin = lower.GetDim() <= 0 || upper.GetDim() <= 0;
  // This gives both bounds their size; the loop overwrites the values.
  if (begin) lower = upper = d;
  for (i32 i = 0; i < d.GetDim(); ++i) {
    const double root = std::sqrt(4 * a[i] * a[i] + (c[i] - d[i]) * (c[i] - d[i]));
    const double low = (d[i] + c[i] - root) / 2, high = (d[i] + c[i] + root) / 2;
    double &from = lower[i], &to = upper[i];
    from = begin ? low : std::max(from, low);
    to = begin ? high : std::min(to, high);
    const double square = a[i] * a[i];
    // The sign of the difference decides which bound is moved, and equal values are passed over as
    // they would divide by zero. With a = 1, d = c = 2 the eigenvalues are 1 and 3; e = 0 lifts
    // the lower bound to 2 - 1/2 = 1.5.
    if (d[i] > e[i]) from = std::max(from, d[i] - square / (d[i] - e[i]));
    if (d[i] < e[i]) to = std::min(to, d[i] - square / (d[i] - e[i]));
    if (b[i] > c[i]) to = std::min(to, c[i] + square / (b[i] - c[i]));
    if (b[i] < c[i]) from = std::max(from, c[i] + square / (b[i] - c[i]));
  }
}
