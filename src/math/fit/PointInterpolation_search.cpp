/*
 * Finds weights for points whose weighted sum comes close to an input, by iteration. WeightSearch
 * does all its work in the constructor: it moves the origin to the input, so that the weighted sum
 * is itself the remaining error, picks first weights, and improves them with Approach and Refine.
 * WeighPoints takes just the weights from it, while CalcWeights also stores how the search ended.
 */
#include <algorithm>
#include <cmath>

#include "math/fit/PointInterpolation.h"
#include "math/fit/PointWeights.h"
#include "math/linear/Algebra.h"

namespace {

// Searches weights whose sum of points is the input.
class WeightSearch {
 public:
  WeightSearch(const BVMatrix& points, const BVVector& in, double tolerance, u32 limit,
               bool extrapolates);

  BVVector weights;
  // Channels that LookFrom leaves out do not count in it.
  double error = 0;  // how far the sum is from the input
  // Counts the turns of Approach, not the passes of Refine, so it stays 0 where the points are too
  // few for Approach.
  u32 iterations = 0;

 private:
  void LookFrom(const BVVector& in, const BVMatrix& points);
  void Approach();
  void Refine();
  void Normalize(BVVector& values) const;
  double ClipStep(double step, const BVVector& next) const;
  void Calc(const BVVector& of, BVVector& sum) const;

  BVMatrix points_;  // as seen from the input
  double tolerance_;
  u32 limit_;
  bool extrapolates_;
};

WeightSearch::WeightSearch(const BVMatrix& points, const BVVector& in, double tolerance, u32 limit,
                           bool extrapolates)
    : tolerance_(tolerance), limit_(limit), extrapolates_(extrapolates) {
  const i32 count = points.GetCols();
  if (count < 1) return;
  LookFrom(in, points);
  const i32 dim = points_.GetRows();
  // No channel is left when all points are equal, so nothing prefers one of them: four such points
  // get 0.25 each.
  if (count == 1 || dim < 1) {
    weights = BVVector(count);
    weights.Fill(1.0 / count);
    if (dim > 0) error = (points_ * weights).Length();
    return;
  }
  const BVVector here(dim);
  // More points than dim + 1 leave many solutions, so the search starts from weights by distance.
  // With fewer, the barycentric weights are a direct start.
  if (count > dim + 1) {
    weights = CalcShepardWeightsOfDistances(CalcSquaredDistances(points_, here), 1, 0);
    Normalize(weights);
    error = (points_ * weights).Length();
    // One point has all the weight, as when the input lies on it.
    if (weights.GetMax() >= 1) return;
    Approach();
  } else {
    weights = CalcBarycentricWeights(points_, here);
    ClipNegativeWeights(weights);
    NormalizeWeightVector(weights);
    error = (points_ * weights).Length();
  }
  if (error > tolerance_) Refine();
}

// Channels that are the same in all of several points say nothing about their weights, wherever the
// input lies there.
void WeightSearch::LookFrom(const BVVector& in, const BVMatrix& points) {
  const i32 count = points.GetCols(), rows = points.GetRows();
  if (in.GetDim() != rows) BVRaise(BVError::DimMismatch, "BVInterpolation", __LINE__);
  points_ = BVMatrix(rows, count);
  double* to = points_.GetBuffer();
  const double* from = points.GetData();
  i32 kept = 0;
  for (i32 row = 0; row < rows; ++row, from += count) {
    const double first = from[0], value = in.UncheckedGet(row);
    // A single point is equal to itself in every channel. Without the check of the count all its
    // channels would go, and its distance with them.
    if (count > 1 && std::all_of(from, from + count, [first](double x) { return x == first; })) {
      continue;
    }
    // Rows that are kept move up over those left out, as `to` advances for these alone; Resize
    // then cuts off the rest.
    for (i32 i = 0; i < count; ++i) to[i] = from[i] - value;
    to += count;
    ++kept;
  }
  if (kept < rows) points_.Resize(kept, count);
}

void WeightSearch::Normalize(BVVector& values) const {
  if (!extrapolates_) values.Clip(0, 1);
  NormalizeWeightVector(values);
}

// As far as one can go through `next` until a weight leaves 0 to 1.
double WeightSearch::ClipStep(double step, const BVVector& next) const {
  const double *from = weights.GetData(), *to = next.GetData();
  for (i32 i = 0; i < weights.GetDim(); ++i) {
    const double change = to[i] - from[i];
    if (change == 0) continue;
    const double zero = -from[i] / change, one = (1 - from[i]) / change;
    // From 0.25 to 0.75 the limits are met at steps -0.5 and 1.5, so a step of 2 becomes 1.5.
    // While the weights lie between 0 and 1, each such range contains 0, so a later cut cannot
    // undo an earlier one.
    step = std::min(std::max(step, std::min(zero, one)), std::max(zero, one));
  }
  return step;
}

// Adds what least squares say would make up for the error, cuts that to valid weights, and goes on
// from there until nothing gets better.
void WeightSearch::Approach() {
  const BVMatrix inverse = PseudoInverse(points_, kNormalEquations, 1e-6);
  BVVector rest = points_ * weights, lastRest = rest;
  u32 limit = limit_;
  for (i32 failures = 0; iterations < limit && error > 0 && failures <= 3; ++iterations) {
    // After a failure lastRest is that of the rejected try, so the next correction differs from
    // the one that failed.
    BVVector next = weights - inverse * lastRest;
    Normalize(next);
    lastRest = points_ * next;
    const BVVector change = lastRest - rest;
    const double square = change.SquaredLength();
    // The error is linear in the weights, so this step makes it shortest along the line: a rest of
    // 3 and a change of -2 give 6 / 4 = 1.5. No change at all would divide by 0.
    const double step = square > 0 ? ClipStep(-Dot(change, rest) / square, next) : 0;
    if (step != 0) {
      next = weights + step * (next - weights);
      Normalize(next);
      lastRest = points_ * next;
    }
    const double nextError = lastRest.Length();
    // Gains below a hundredth of the tolerance count as failures, and four in a row end the loop.
    if (error > nextError + 0.01 * tolerance_) {
      weights = next;
      rest = lastRest;
      error = nextError;
      failures = 0;
      // Leaves one more turn after the tolerance is met.
      if (error < tolerance_) limit = std::min(limit, iterations + 2);
    } else {
      ++failures;
    }
  }
}

// Shifts weight towards each point by as much as that point alone would help.
void WeightSearch::Refine() {
  const i32 count = points_.GetCols(), dim = points_.GetRows();
  const double goal = tolerance_ * tolerance_;
  BVVector shares(count), squares(count);
  for (u32 pass = 0; pass < limit_; ++pass) {
    const BVVector rest = points_ * weights;
    if (rest.SquaredLength() <= goal) break;
    shares.Fill(0);
    squares.Fill(0);
    double *const share = shares.GetBuffer(), *const square = squares.GetBuffer();
    const double* point = points_.GetData();
    for (i32 row = 0; row < dim; ++row, point += count) {
      const double value = rest.UncheckedGet(row);
      for (i32 i = 0; i < count; ++i) {
        // The best part of the way to a point is the sum of value * way over that of way * way:
        // from 2 to a point at -2 that is 8 / 16, which ends at 0.
        const double way = value - point[i];
        share[i] += value * way;
        square[i] += way * way;
      }
    }
    double* const weight = weights.GetBuffer();
    for (i32 i = 0; i < count; ++i) {
      // A point exactly at the rest has 0 in both sums and would give 0 / 0.
      if (share[i] == 0) continue;
      // Going a part t of the way to a point raises its weight w by t * (1 - w). The clamp keeps
      // the weight between 0 and 1 after a full step.
      share[i] = std::clamp(share[i] / square[i] * (1 - weight[i]), -weight[i], 1 - weight[i]);
    }
    const BVVector move = rest * shares.GetSum() - points_ * shares;
    const double length = move.SquaredLength();
    // The shares nearly cancel each other, so no pass would help any more. This also keeps a
    // length of 0 out of the division.
    if (length <= 0.1 * goal) break;
    // Not above 1, since the shares were clamped for a full step.
    const double step = std::min(Dot(rest, move) / length, 1.0);
    for (i32 i = 0; i < count; ++i) weight[i] += step * share[i];
    NormalizeWeightVector(weights);
  }
  error = (points_ * weights).Length();
}

}  // namespace

BVVector BVGeneralInterpolation::WeighPoints(const BVMatrix& points, const BVVector& in) const {
  return WeightSearch(points, in, tolerance_, iterationLimit_, extrapolates_).weights;
}

BVVector BVGeneralInterpolation::CalcWeights(const BVVector& in, i32&) {
  const WeightSearch search(GetSrcPoints(), in, tolerance_, iterationLimit_, extrapolates_);
  lastError_ = search.error;
  iterationCount_ = search.iterations;
  return search.weights;
}

// Each thread needs its own object because CalcWeights writes lastError_ and iterationCount_. A
// BVGeneralExtrapolation is copied as this class too, and still extrapolates because extrapolates_
// is copied along.
BVPtr<BVTrafo> BVGeneralInterpolation::CloneForThread() {
  return BVNew<BVGeneralInterpolation>(*this);
}
