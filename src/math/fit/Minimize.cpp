/*
 * Runs a search within a common frame and implements the pattern search. Minimize lends the error
 * function to the object, resets step and count, and calls Search only if the start is not good
 * enough. Search alternates Explore, which probes channel by channel through TryMove, with
 * repeated moves in the direction found, and shrinks the step when these fail. GridSearch is
 * independent of that state.
 */
#include "math/fit/Minimize.h"

#include <limits>

double BVMinimize::Minimize(BVErrorFunc& function, BVVector& x) {
  // Error functions may throw, to cancel for one.
  struct Scope {
    // Also runs when an error leaves Minimize, so no pointer to the caller's function stays
    // behind.
    ~Scope() { held = nullptr; }
    BVErrorFunc*& held;
  } scope{function_};
  function_ = &function;
  step_ = startStep_;
  iterations_ = 0;
  BVVector residuals;
  bestError_ = CalcError(residuals, x);
  if (bestError_ > errorLimit_ && x.GetDim() > 0) bestError_ = Search(x);
  return bestError_;
}

BVVector BVMinimize::GridSearch(BVErrorFunc& function, const BVVector& lowest,
                                const BVVector& highest, i32 steps) {
  if (steps < 2) BVRaise(BVError::ArgErr, "BVMinimize", __LINE__);
  const BVVector range = highest - lowest;
  BVVector position(lowest.GetDim()), best, residuals;
  BVArray<i32> grid(lowest.GetDim());
  double bestError = std::numeric_limits<double>::infinity();
  for (bool first = true;; first = false) {
    BVVector x = lowest + MultiplyElements(position, range);
    const double error = function.CalcError(residuals, x);
    // The first point is taken whatever its error, so there is an answer even if no error is
    // finite.
    if (first || error < bestError) best = x;
    if (error < bestError) bestError = error;
    if (bestError <= 0) return best;
    i32 i = grid.GetCount() - 1;
    // Counts like an odometer with the last parameter fastest. With 3 steps and two parameters:
    // (0, 0), (0, 0.5), (0, 1), (0.5, 0). When every digit has wrapped, the grid is done.
    for (; i >= 0 && ++grid[i] == steps; --i) position[i] = grid[i] = 0;
    if (i < 0) return best;
    position[i] = grid[i] / (steps - 1.0);
  }
}

double BVMinimizeHookeEx::Search(BVVector& x) {
  BVVector residuals;
  for (; !IsDone(); ++iterations_) {
    BVVector trial = x;
    double error = Explore(residuals, trial);
    const bool explored = error < bestError_;
    u32 moves = 0;
    if (explored) {
      // Must be taken before x moves to the trial.
      const BVVector direction = trial - x;
      for (; moves < maxIterations_; ++moves) {
        x = trial;
        bestError_ = error;
        trial = trial + direction;
        error = CalcError(residuals, trial);
        // A gain has to exceed a hundredth of the error limit. The negated comparison also stops
        // at NaN. A trial refused here is dropped, and x keeps the last accepted place.
        if (!(error + 0.01 * errorLimit_ < bestError_) || Distance(trial, x) < 0.5 * precision_) {
          break;
        }
      }
    }
    AdaptStep(explored, moves > 0);
  }
  return bestError_;
}

void BVMinimizeHookeEx::AdaptStep(bool, bool moved) {
  // Shrinks even after a successful exploration if going on did not help. With the default values,
  // 13 shrinks take the step from 1 below 0.01.
  if (!moved) step_ *= rho_;
}

double BVMinimizeHookeEx::Explore(BVVector& residuals, BVVector& x) {
  double error = CalcError(residuals, x);
  for (i32 i = 0; i < x.GetDim(); ++i) {
    // The second direction starts from wherever the first one ended.
    for (const double step : {step_, -step_}) {
      BVVector trial = x;
      trial[i] += step;
      error = TryMove(x, error, residuals, trial);
    }
  }
  return error;
}

double BVMinimizeHookeEx::TryMove(BVVector& x, double error, BVVector& residuals, BVVector& trial) {
  BVVector trialResiduals;
  const double trialError = CalcError(trialResiduals, trial);
  const BVVector change = trialResiduals - residuals;
  const double square = Dot(change, change);
  double factor = 0;
  BVVector probe;
  if (square > 0) {
    // Least squares along the move: residual 3 at x and 1 at the trial give 6 / 4 = 1.5, where the
    // residual would be 0. This needs x and its residuals before they are replaced below.
    factor = -Dot(residuals, change) / square;
    probe = x + factor * (trial - x);  // the error function may have clipped the trial
  }
  if (trialError < error) {
    residuals = trialResiduals;
    x = trial;
    error = trialError;
  }
  // Factors 0 and 1 are x and the trial, whose errors are known already.
  if (factor != 0 && factor != 1) {
    BVVector probeResiduals;
    const double probeError = CalcError(probeResiduals, probe);
    if (probeError < error) {
      residuals = probeResiduals;
      x = probe;
      error = probeError;
    }
  }
  return error;
}
