// Searches for the parameters that make an error small: a pattern search that needs no derivatives,
// and a regular grid to find a place to begin. The searches stop on the last bits of the errors, so
// the order of their moves is part of the result.
//
// A minimiser is made on the stack, set up, and used by one thread at a time. It holds the error
// function only while it runs.
#pragma once

#include <cfloat>

#include "base/core/Templates.h"
#include "math/fit/ErrorFunc.h"

class BVInterpolationPointSet;

class BVMinimize {
 public:
  virtual ~BVMinimize() = default;

  // Begins at x, leaves the best parameters there and answers their error.
  virtual double Minimize(BVErrorFunc& function, BVVector& x);

  void SetStartStep(double step) { startStep_ = step; }
  void SetPrecision(double precision) { precision_ = precision; }  // ends when steps get smaller
  void SetRho(double rho) { rho_ = rho; }                          // by which steps shrink
  void SetErrorLimit(double limit) { errorLimit_ = limit; }  // ends when the error is as small
  void SetMaxIterations(u32 count) { maxIterations_ = count; }
  u32 GetIterations() const { return iterations_; }  // of the last run, as the next one
  double GetBestError() const { return bestError_; }

  // The best of steps^n points between two corners, which are among them: the first of equal ones.
  // An error of 0 ends the search. Fewer than 2 steps are error 3.
  static BVVector GridSearch(BVErrorFunc& function, const BVVector& lowest, const BVVector& highest,
                             i32 steps);

 protected:
  virtual double Search(BVVector& x) = 0;  // from x, whose error is the best one so far
  double CalcError(BVVector& residuals, BVVector& x) { return function_->CalcError(residuals, x); }
  bool IsDone() const {
    return iterations_ >= maxIterations_ || bestError_ <= errorLimit_ || step_ < precision_;
  }

  BVErrorFunc* function_ = nullptr;
  u32 iterations_ = 0, maxIterations_ = 1000;
  double startStep_ = 1, precision_ = 0.01, step_ = 1, rho_ = 0.7, errorLimit_ = 0.01;
  double bestError_ = DBL_MAX;
};

// The pattern search of Hooke and Jeeves. Along each move it also tries the place where the
// residuals would be smallest if they changed in proportion.
class BVMinimizeHookeEx : public BVMinimize {
 protected:
  double Search(BVVector& x) override;

  // Tries moves around x, keeps what is better and answers the error there.
  virtual double Explore(BVVector& residuals, BVVector& x);
  // After an iteration: whether moves around the best point helped, and going on in their direction
  // did.
  virtual void AdaptStep(bool explored, bool moved);
  // One move from x, whose error is known, to `trial` or to a better place on the way.
  double TryMove(BVVector& x, double error, BVVector& residuals, BVVector& trial);
};

// The same, but where no move along a channel helps it tries all corners of the cube around the
// best point, and the place where the residuals of these promise to vanish. That costs 2^n errors
// of n parameters: it is meant for few, and more than 24 are error 6.
class BVMinimizeHookePlus : public BVMinimizeHookeEx {
 public:
  BVMinimizeHookePlus();
  ~BVMinimizeHookePlus() override;

 protected:
  double Search(BVVector& x) override;
  double Explore(BVVector& residuals, BVVector& x) override;
  void AdaptStep(bool explored, bool moved) override;

 private:
  // Predicts the parameters without residuals from others, the columns of two matrices.
  double InterpolateMove(BVVector& residuals, BVVector& x, const BVMatrix& cornerPoints,
                         const BVMatrix& cornerResiduals);

  BVPtr<BVInterpolationPointSet> corners_;  // made when first needed
  bool mayShrink_ = true;
};

// For smooth errors, which it makes small with few tries: it follows the slopes of the residuals,
// and where these cannot vanish the parabolas of the error. The first ones reach as far as the
// start step. Parameters that the error function clips stay at their limits while the others move
// on.
class BVMinimizeNewton : public BVMinimize {
 public:
  static constexpr i32 kMostParameters = 8;  // with more it stays where it begins

  // Whether limits were met that bind parameters to each other. A pattern search may find better
  // places there.
  bool HasMetBends() const { return hasMetBends_; }

 protected:
  double Search(BVVector& x) override;

 private:
  bool hasMetBends_ = false;
};
