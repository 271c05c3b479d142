#include <algorithm>
#include <cmath>

#include "math/fit/Minimize.h"

namespace {

constexpr i32 kMost = BVMinimizeNewton::kMostParameters;
constexpr double kSame = 1e-9;  // parameters that differ by less were not clipped

// What the square of the error looks like around a place: half of step * bends * step, plus
// slopes * step.
struct Parabola {
  double slopes[kMost] = {}, bends[kMost][kMost] = {};

  double GetMostBent(i32 count) const {
    double most = 0;
    for (i32 i = 0; i < count; ++i) most = std::max(most, std::abs(bends[i][i]));
    return most;
  }
};

// A step from a place. Some of its parts may be fixed.
struct Step {
  double parts[kMost] = {};
  bool isFixed[kMost] = {};

  double GetLongest(i32 count) const {
    double longest = 0;
    for (i32 i = 0; i < count; ++i) longest = std::max(longest, std::abs(parts[i]));
    return longest;
  }
};

// Sets the parts that are free so that the parabola is lowest. Damping makes them shorter. False
// for a parabola without a lowest place.
bool FindLowest(const Parabola& parabola, i32 count, double damping, Step& step) {
  double a[kMost][kMost + 1];
  for (i32 i = 0; i < count; ++i) {
    for (i32 j = 0; j < count; ++j) {
      a[i][j] = step.isFixed[i] || step.isFixed[j] ? 0 : parabola.bends[i][j];
    }
    if (step.isFixed[i]) {
      a[i][i] = 1;
      a[i][count] = step.parts[i];
      continue;
    }
    a[i][i] += damping;
    a[i][count] = -parabola.slopes[i];
    for (i32 j = 0; j < count; ++j) {
      if (step.isFixed[j]) a[i][count] -= parabola.bends[i][j] * step.parts[j];
    }
  }
  for (i32 i = 0; i < count; ++i) {
    if (!(a[i][i] > 0)) return false;
    for (i32 k = i + 1; k < count; ++k) {
      const double factor = a[k][i] / a[i][i];
      for (i32 j = i; j <= count; ++j) a[k][j] -= factor * a[i][j];
    }
  }
  for (i32 i = count - 1; i >= 0; --i) {
    double value = a[i][count];
    for (i32 k = i + 1; k < count; ++k) value -= a[i][k] * step.parts[k];
    step.parts[i] = value / a[i][i];
  }
  return true;
}

// The way down from one place to the next. Whatever is tried, the best place stays.
class Descent {
 public:
  Descent(BVErrorFunc& function, const BVVector& start, double error)
      : function_(function), count_(start.GetDim()), best_(start), error_(error) {}

  void FollowSlopes(double probe, double errorLimit);
  void FollowParabolas(double reach, double precision, double errorLimit);

  const BVVector& GetBest() const { return best_; }
  double GetError() const { return error_; }
  bool HasMetBends() const { return hasMetBends_; }
  bool HasNoResiduals(double limit) const { return residuals_.Length() < limit; }

 private:
  double Try(BVVector& place, BVVector& residuals);
  double TrySquare(BVVector& place);
  void Go(const BVVector& from, const Parabola& parabola, double damping, Step& step);
  Parabola MakeParabola(const BVVector& from, double reach, Step& step);

  BVErrorFunc& function_;
  const i32 count_;
  BVVector best_, residuals_;  // these may be empty
  double error_;
  bool hasMetBends_ = false;
};

double Descent::Try(BVVector& place, BVVector& residuals) {
  const double error = function_.CalcError(residuals, place);
  if (error < error_) {
    error_ = error;
    best_ = place;
    residuals_ = residuals;
  }
  return error;
}

double Descent::TrySquare(BVVector& place) {
  BVVector residuals;
  const double error = Try(place, residuals);
  return error * error;
}

// Goes to the lowest place of the parabola. What is clipped on the way stays at its limit.
void Descent::Go(const BVVector& from, const Parabola& parabola, double damping, Step& step) {
  for (bool isClipped = true; isClipped;) {
    BVVector place = from, residuals;
    for (i32 i = 0; i < count_; ++i) place[i] += step.parts[i];
    const BVVector wanted = place;
    Try(place, residuals);
    isClipped = false;
    for (i32 i = 0; i < count_; ++i) {
      if (step.isFixed[i] || std::abs(place[i] - wanted[i]) < kSame) continue;
      step.isFixed[i] = isClipped = true;
      step.parts[i] = place[i] - from[i];
    }
    if (isClipped && !FindLowest(parabola, count_, damping, step)) break;
  }
}

// Steps of Newton, Gauss and Marquardt. They are right where the residuals can vanish.
void Descent::FollowSlopes(double probe, double errorLimit) {
  constexpr i32 kTurns = 12, kAttempts = 4;
  constexpr double kGain = 0.9;
  double damping = 1e-4;
  if (residuals_.GetDim() == 0) {
    BVVector place = best_;
    function_.CalcError(residuals_, place);
  }
  for (i32 turn = 0; turn < kTurns && error_ > errorLimit; ++turn) {
    const BVVector from = best_, residuals = residuals_;
    const double before = error_;
    BVVector slopes[kMost];
    for (i32 i = 0; i < count_; ++i) {
      for (const double move : {probe, -probe}) {
        BVVector place = from, moved;
        place[i] += move;
        function_.CalcError(moved, place);
        const double way = place[i] - from[i];
        slopes[i] = way ? (moved - residuals) * (1 / way) : BVVector(residuals.GetDim());
        if (std::abs(way) > 0.5 * probe) break;  // else it was clipped: there is room on one side
      }
    }
    Parabola parabola;
    double trace = 0;
    for (i32 i = 0; i < count_; ++i) {
      parabola.slopes[i] = Dot(slopes[i], residuals);
      for (i32 j = 0; j < count_; ++j) parabola.bends[i][j] = Dot(slopes[i], slopes[j]);
      trace += parabola.bends[i][i];
    }
    if (!(trace > 0)) return;
    for (i32 attempt = 0; attempt < kAttempts && error_ >= before; ++attempt) {
      Step step;
      const double shortening = damping * trace / count_;
      if (FindLowest(parabola, count_, shortening, step)) Go(from, parabola, shortening, step);
      damping = error_ < before ? std::max(damping * 0.1, 1e-7) : std::max(damping * 30, 1e-3);
    }
    if (error_ > kGain * before) return;
  }
}

// Through errors around a place. Parameters whose error only grows on the way back from a limit are
// fixed there.
Parabola Descent::MakeParabola(const BVVector& from, double reach, Step& step) {
  const double middle = error_ * error_, least = 0.1 * reach;
  struct Side {
    double way = 0, value = 0;
  };
  const auto look = [&](i32 channel, double way) {
    BVVector place = from;
    place[channel] += way;
    const double value = TrySquare(place);
    for (i32 i = 0; i < count_; ++i) {
      if (i != channel && std::abs(place[i] - from[i]) > kSame) hasMetBends_ = true;
    }
    return Side{place[channel] - from[channel], value};
  };
  Parabola result;
  Side sides[kMost];
  for (i32 i = 0; i < count_; ++i) {
    Side a = look(i, reach), b = look(i, -reach);
    if (std::abs(a.way) < least || std::abs(b.way) < least) {
      if (std::abs(a.way) < std::abs(b.way)) std::swap(a, b);
      b = a.value < middle && std::abs(a.way) >= least ? look(i, 2 * a.way) : a;
      if (std::abs(b.way - a.way) < least) {
        step.isFixed[i] = true;
        continue;
      }
    }
    const double first = (a.value - middle) / a.way, second = (b.value - middle) / b.way;
    result.bends[i][i] = 2 * (first - second) / (a.way - b.way);
    result.slopes[i] = first - 0.5 * result.bends[i][i] * a.way;
    sides[i] = a;
  }
  for (i32 i = 0; i < count_; ++i) {
    for (i32 j = 0; j < i; ++j) {
      if (step.isFixed[i] || step.isFixed[j]) continue;
      BVVector place = from;
      place[i] += sides[i].way;
      place[j] += sides[j].way;
      result.bends[i][j] = result.bends[j][i] =
          (TrySquare(place) - sides[i].value - sides[j].value + middle) /
          (sides[i].way * sides[j].way);
    }
  }
  return result;
}

// Parabolas that become smaller. They see through the edges that tables have between their cells.
void Descent::FollowParabolas(double reach, double precision, double errorLimit) {
  constexpr i32 kTurns = 30, kAttempts = 8;
  constexpr double kShrink = 0.65, kLongest = 4;
  for (i32 turn = 0; turn < kTurns && reach >= precision && error_ > errorLimit; ++turn) {
    const BVVector from = best_;
    Step step;
    const Parabola parabola = MakeParabola(from, reach, step);
    const double most = parabola.GetMostBent(count_), longest = kLongest * reach;
    double damping = 1e-6 * most + 1e-12;
    for (i32 attempt = 0; attempt < kAttempts; ++attempt) {
      if (FindLowest(parabola, count_, damping, step) && step.GetLongest(count_) <= longest) {
        Go(from, parabola, damping, step);
        break;
      }
      damping = std::max(8 * damping, 0.05 * most);
    }
    if (MaxDistance(best_, from) < reach) reach *= kShrink;
  }
}

}  // namespace

double BVMinimizeNewton::Search(BVVector& x) {
  hasMetBends_ = false;
  if (x.GetDim() > kMostParameters) return bestError_;
  Descent descent(*function_, x, bestError_);
  descent.FollowSlopes(0.1 * startStep_, errorLimit_);
  // Where the residuals are gone and an error is left, that is about something else, near by.
  const double reach = descent.HasNoResiduals(10 * errorLimit_) ? 0.2 * startStep_ : startStep_;
  descent.FollowParabolas(reach, precision_, errorLimit_);
  x = descent.GetBest();
  hasMetBends_ = descent.HasMetBends();
  return descent.GetError();
}
