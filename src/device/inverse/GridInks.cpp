#include "device/inverse/GridInks.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "color/cie/LcsConversion.h"
#include "math/fit/GridFit.h"
#include "math/fit/GridSolver.h"
#include "math/grid/CornerWeights.h"
#include "math/grid/HyperSquareWeights.h"
#include "math/linear/PointSet.h"
#include "math/linear/Statistics.h"
#include "math/trafo/Trafo.h"

namespace {

using Values = std::vector<double>;

constexpr i32 kCorners = 8;
constexpr std::size_t kLab = 3;

// Where a place lies between the points of a grid.
struct Cell {
  i64 first;
  double weights[kCorners];
};

struct CubicGrid {
  i64 size;

  i64 GetCorner(i32 corner) const {
    return ((corner >> 2 & 1) * size + (corner >> 1 & 1)) * size + (corner & 1);
  }
  // Some colour management interpolates in cubes, some in parts: this is the mean of both.
  Cell FindCell(const BVMatrix& places, i32 index) const {
    constexpr double kRounding = 1e-9;
    Cell cell{};
    double fractions[3], parts[kCorners];
    for (i32 channel = 0; channel < 3; ++channel) {
      const double place = std::clamp(places.UncheckedGet(channel, index), 0.0, 1.0);
      const double position = place * static_cast<double>(size - 1);
      const i64 first = std::min(static_cast<i64>(position + kRounding), size - 2);
      cell.first = cell.first * size + first;
      fractions[channel] = std::max(position - static_cast<double>(first), 0.0);
    }
    CalcCornerWeights(BVHyperSquareWeights::kMultilinear, 3, fractions, cell.weights);
    CalcCornerWeights(BVHyperSquareWeights::kSimplex, 3, fractions, parts);
    for (i32 i = 0; i < kCorners; ++i) cell.weights[i] = (cell.weights[i] + parts[i]) / 2;
    return cell;
  }
  // What the points of the grid give between them.
  BVMatrix GetInks(const BVMatrix& points, const BVMatrix& places) const {
    BVMatrix inks(points.GetRows(), places.GetCols(), points.GetType());
    inks.GetBuffer();
    for (i32 i = 0; i < inks.GetCols(); ++i) {
      const Cell cell = FindCell(places, i);
      for (i32 corner = 0; corner < kCorners; ++corner) {
        if (cell.weights[corner] <= 0) continue;
        const i32 point = static_cast<i32>(cell.first + GetCorner(corner));
        for (i32 ink = 0; ink < inks.GetRows(); ++ink) {
          inks.UncheckedAt(ink, i) += cell.weights[corner] * points.UncheckedGet(ink, point);
        }
      }
    }
    return inks;
  }
};

// 1 for full yellow, 0 for grays and for colours far from it.
double GetYellowness(double a, double b) {
  constexpr double kReach = 0.2, kFull = 60;
  const double near = std::max(0.0, 1 - std::fabs(GetTurnFromYellow(a, b)) / kReach);
  return near * std::min(1.0, std::hypot(a, b) / kFull);
}

// What rises is joined to its mean, until all values fall by so much from one to the next.
void JoinRises(Values& values, double fall) {
  struct Part {
    double sum;
    i32 count;
    double GetMean() const { return sum / count; }
  };
  std::vector<Part> parts;
  for (i32 i = 0; const double value : values) {
    Part part{value + fall * i++, 1};
    while (!parts.empty() && parts.back().GetMean() < part.GetMean()) {
      part = {part.sum + parts.back().sum, part.count + parts.back().count};
      parts.pop_back();
    }
    parts.push_back(part);
  }
  i32 i = 0;
  for (const Part& part : parts) {
    for (const i32 end = i + part.count; i < end; ++i) {
      values[static_cast<std::size_t>(i)] = part.GetMean() - fall * i;
    }
  }
}

// How far a value lies above one before it, at most.
double FindRise(const Values& values) {
  double lowest = values[0], rise = 0;
  for (const double value : values) {
    lowest = std::min(lowest, value);
    rise = std::max(rise, value - lowest);
  }
  return rise;
}

// How far the inks of all grid points move, point after point. Each round takes the colours for
// linear around the inks of the last one, and solves for all moves at once, by least squares. There
// are two wishes beside the colours: moves are small, and inks change evenly.
class InkMoves {
 public:
  InkMoves(i32 gridSize, const BVMatrix& inks, const GridAims& printed, const GridAims& wanted,
           double farthest, const BVArray<i32>& fixed, bool isThorough, BVTrafo& print);

  void KeepShape() { keepsShape_ = true; }  // only the moves are even, not the inks
  void Improve(bool findsSlopes);
  BVMatrix ApplyTo(const BVMatrix& inks) const;

 private:
  static constexpr double kSmall = 1e-3;
  static constexpr i32 kBlack = 3;
  static constexpr double kAmountWeight = 0.3;  // of a percent, beside a unit of colour

  struct Aim {
    Cell cell;
    double weights[kLab];  // of lightness, chroma and hue
  };

  void AddAims(const GridAims& aims, double farthest, const BVMatrix& inks);
  // Differences between two colours as they count for an aim.
  void Subtract(std::size_t aim, const BVMatrix& from, i32 index, const BVMatrix& colors,
                double* result) const;
  void FindSlopes(const BVMatrix& inside, const BVMatrix& colors);
  void FindMisses(const BVMatrix& inks, const BVMatrix& inside, const BVMatrix& colors);
  bool StopAtLimits(const BVMatrix& inks);
  BVMatrix GetMovedInks() const;
  void Solve();
  void Multiply(const Values& moves, Values& result) const;
  // Each place that shall have so much of an ink, with its number.
  template <class Use>
  void ForAmounts(const Use& use) const {
    for (i32 i = 0; i < amounts_.GetDim(); ++i) use(aims_[static_cast<std::size_t>(i)].cell, i);
  }
  // How many units of a move are a percent of an ink.
  double GetUnits(i32 ink) const { return ink == kBlack ? black_ : 1; }
  void Fix(Values& values) const {
    for (const i64 point : fixed_) std::fill_n(values.begin() + point * channels_, channels_, 0.0);
  }

  template <class Use>
  void ForCorners(const Cell& cell, const Use& use) const {
    for (i32 i = 0; i < kCorners; ++i) {
      const i64 point = cell.first + grid_.GetCorner(i);
      if (cell.weights[i] > 0) {
        use(static_cast<std::size_t>(point * channels_), cell.weights[i]);
      }
    }
  }

  BVTrafo& print_;
  const i32 channels_;
  const std::size_t inks_;
  // A round shall not go far, as colours are not linear. More than four inks have many ways to
  // print a colour, of which neighbours must take the same.
  const double careful_, even_;
  // How much the fourth ink counts: it shall hardly run back on the way to dark colours, where
  // others could take its place.
  const double black_;
  const double enough_;
  bool keepsShape_ = false;
  const CubicGrid all_;  // the points of the table
  CubicGrid grid_;       // those of which the moves are searched; the others go with them
  const i64 step_;
  std::vector<i64> fixed_;
  std::vector<Aim> aims_;
  BVMatrix colors_, start_;  // of the aims: what they should be, and their inks without moves
  // The first aims have so much of this ink.
  const i32 ink_;
  const BVVector amounts_;
  Values first_, moves_;           // of the grid
  Values slopes_, used_, misses_;  // of the aims; those slopes are used that lead inside
};

InkMoves::InkMoves(i32 gridSize, const BVMatrix& inks, const GridAims& printed,
                   const GridAims& wanted, double farthest, const BVArray<i32>& fixed,
                   bool isThorough, BVTrafo& print)
    : print_(print),
      channels_(inks.GetRows()),
      inks_(static_cast<std::size_t>(channels_)),
      careful_(channels_ > 4 ? 1e-2 : 3e-3),
      even_(channels_ > 4 ? 2e-3 : 1e-3),
      black_(channels_ > 4 ? 3 : 1),
      enough_(isThorough ? 1e-3 : 1e-2),
      all_{gridSize},
      grid_{gridSize},
      step_(GetSearchedStep(gridSize)),
      ink_(std::max(printed.ink, 0)),
      amounts_(printed.amounts) {
  std::vector<bool> isFixed(static_cast<std::size_t>(inks.GetCols()));
  for (const i32 point : fixed) isFixed[static_cast<std::size_t>(point)] = true;
  const i64 size = grid_.size = (all_.size - 1) / step_ + 1;
  for (i64 i = 0; i < size * size * size; ++i) {
    const i64 row = i / size / size * all_.size + i / size % size;
    const i32 point = static_cast<i32>((row * all_.size + i % size) * step_);
    for (i32 ink = 0; ink < channels_; ++ink) {
      first_.push_back(GetUnits(ink) * std::clamp(inks.UncheckedGet(ink, point), 0.0, 100.0));
    }
    if (isFixed[static_cast<std::size_t>(point)]) fixed_.push_back(i);
  }
  moves_.resize(first_.size());
  colors_ = BVMatrix(3, 0, printed.colors.GetType());
  start_ = BVMatrix(channels_, 0, inks.GetType());
  AddAims(printed, 0, inks);
  AddAims(wanted, farthest, inks);
}

// With `farthest` the colours may lie outside of what can be printed: hues count more for them. The
// yellow of screens is lighter than any ink: chroma counts more there, or yellow would lose ink,
// and hue less, or the way from orange to lime would have an edge.
void InkMoves::AddAims(const GridAims& aims, double farthest, const BVMatrix& inks) {
  constexpr double kFading = 10, kGray = 10, kNearBlack = 8, kDeepWeight = 3;
  const double hueOutside = channels_ > 4 ? 2 : 3;
  const BVMatrix start = all_.GetInks(inks, aims.places);
  BVVector misses(start.GetCols());
  if (farthest > 0) {
    BVMatrix inside = start;
    inside.Clamp(0, 100);
    misses = ColumnDistances(print_.ApplyMatrix(inside), aims.colors);
  }
  // Near black, lightness decides whether gradients of many inks run evenly.
  const bool hasDeepColors = farthest > 0 && channels_ > 4 && aims.colors.GetCols() > 0;
  const double darkest = hasDeepColors ? aims.colors.GetRow(0).GetMin() : 0;
  const auto getLightnessWeight = [&](double lightness) {
    if (!hasDeepColors) return 1.0;
    const double part = std::clamp(2 * (1 - (lightness - darkest) / kNearBlack), 0.0, 1.0);
    return 1 + part * (kDeepWeight - 1);
  };
  BVArray<i32> chosen;
  for (i32 i = 0; i < start.GetCols(); ++i) {
    const double part = farthest > 0 ? std::min((farthest - misses[i]) / kFading, 1.0) : 1;
    if (part <= 0) continue;
    chosen.Add(i);
    // As the eye sees them, and it sees most in grays.
    const double a = aims.colors.Get(1, i), b = aims.colors.Get(2, i), chroma = std::hypot(a, b);
    const double weight = std::sqrt(part * (1 + kGray / (1 + chroma * chroma)));
    const double yellow = farthest > 0 && channels_ <= 4 ? GetYellowness(a, b) : 0;
    const double hue = farthest > 0 ? hueOutside : 1;
    aims_.push_back({grid_.FindCell(aims.places, i),
                     {getLightnessWeight(aims.colors.Get(0, i)) * weight,
                      (1 + 2 * yellow) * weight / (1 + 0.045 * chroma),
                      (1 - yellow / 2) * hue * weight / (1 + 0.015 * chroma)}});
  }
  colors_ = ConcatColumns(colors_, SelectColumns(aims.colors, chosen));
  start_ = ConcatColumns(start_, SelectColumns(start, chosen));
}

void InkMoves::Subtract(std::size_t aim, const BVMatrix& from, i32 index, const BVMatrix& colors,
                        double* result) const {
  const i32 i = static_cast<i32>(aim);
  const double* const weights = aims_[aim].weights;
  const double a = colors_.UncheckedGet(1, i), b = colors_.UncheckedGet(2, i);
  const double chroma = std::hypot(a, b);
  const double cos = chroma > 0 ? a / chroma : 1, sin = chroma > 0 ? b / chroma : 0;
  const double da = from.UncheckedGet(1, index) - colors.UncheckedGet(1, i);
  const double db = from.UncheckedGet(2, index) - colors.UncheckedGet(2, i);
  result[0] = weights[0] * (from.UncheckedGet(0, index) - colors.UncheckedGet(0, i));
  result[1] = weights[1] * (cos * da + sin * db);
  result[2] = weights[2] * (cos * db - sin * da);
}

void InkMoves::FindSlopes(const BVMatrix& inside, const BVMatrix& colors) {
  constexpr double kStep = 3;
  const auto getStep = [&](i32 ink, i32 i) {
    return inside.UncheckedGet(ink, i) > 50 ? -kStep : kStep;
  };
  BVMatrix changed(channels_, inside.GetCols() * channels_, inside.GetType());
  changed.GetBuffer();
  for (i32 i = 0; i < changed.GetCols(); ++i) {
    const i32 aim = i / channels_, ink = i % channels_;
    for (i32 k = 0; k < channels_; ++k) changed.UncheckedAt(k, i) = inside.UncheckedGet(k, aim);
    changed.UncheckedAt(ink, i) += getStep(ink, aim);
  }
  const BVMatrix results = print_.ApplyMatrix(changed);
  slopes_.resize(static_cast<std::size_t>(changed.GetCols()) * kLab);
  double* slope = slopes_.data();
  for (i32 i = 0; i < changed.GetCols(); ++i, slope += kLab) {
    const i32 aim = i / channels_, ink = i % channels_;
    Subtract(static_cast<std::size_t>(aim), results, i, colors, slope);
    for (std::size_t k = 0; k < kLab; ++k) slope[k] /= GetUnits(ink) * getStep(ink, aim);
  }
}

void InkMoves::FindMisses(const BVMatrix& inks, const BVMatrix& inside, const BVMatrix& colors) {
  used_ = slopes_;
  misses_.resize(aims_.size() * kLab);
  double* slope = used_.data();
  double* miss = misses_.data();
  for (i32 i = 0; i < inks.GetCols(); ++i, miss += kLab) {
    double whole[kLab];
    Subtract(static_cast<std::size_t>(i), colors_, i, colors, whole);
    std::copy_n(whole, kLab, miss);
    for (i32 ink = 0; ink < channels_; ++ink, slope += kLab) {
      const double value = inks.UncheckedGet(ink, i);
      const double pull = slope[0] * whole[0] + slope[1] * whole[1] + slope[2] * whole[2];
      if ((value <= 0 && pull <= 0) || (value >= 100 && pull >= 0)) {
        std::fill_n(slope, kLab, 0.0);  // there is no less than no ink
        continue;
      }
      const double beyond = GetUnits(ink) * (value - inside.UncheckedGet(ink, i));
      for (std::size_t k = 0; k < kLab; ++k) miss[k] -= slope[k] * beyond;
    }
  }
}

void InkMoves::Multiply(const Values& moves, Values& result) const {
  for (std::size_t i = 0; i < moves.size(); ++i) result[i] = (kSmall + careful_) * moves[i];
  AddGridBends(moves, channels_, grid_.size, even_, result);
  Values inks(inks_);
  const double* slopes = used_.data();
  for (const Aim& aim : aims_) {
    std::fill(inks.begin(), inks.end(), 0);
    ForCorners(aim.cell, [&](std::size_t point, double weight) {
      for (std::size_t i = 0; i < inks_; ++i) inks[i] += weight * moves[point + i];
    });
    double change[kLab] = {};
    for (std::size_t i = 0; i < inks_; ++i) {
      for (std::size_t k = 0; k < kLab; ++k) change[k] += slopes[kLab * i + k] * inks[i];
    }
    for (std::size_t i = 0; i < inks_; ++i, slopes += kLab) {
      inks[i] = slopes[0] * change[0] + slopes[1] * change[1] + slopes[2] * change[2];
    }
    ForCorners(aim.cell, [&](std::size_t point, double weight) {
      for (std::size_t i = 0; i < inks_; ++i) result[point + i] += weight * inks[i];
    });
  }
  const auto ink = static_cast<std::size_t>(ink_);
  const double slope = kAmountWeight / GetUnits(ink_);
  ForAmounts([&](const Cell& cell, i32) {
    double change = 0;
    ForCorners(cell, [&](std::size_t point, double weight) {
      change += weight * slope * slope * moves[point + ink];
    });
    ForCorners(cell,
               [&](std::size_t point, double weight) { result[point + ink] += weight * change; });
  });
  Fix(result);
}

void InkMoves::Solve() {
  const std::size_t count = moves_.size();
  Values rest(count), now(count);
  Values scale(count, kSmall + careful_ + 6 * even_);
  for (std::size_t i = 0; i < count; ++i) {
    rest[i] = -kSmall * moves_[i];
    now[i] = keepsShape_ ? moves_[i] : first_[i] + moves_[i];
  }
  AddGridBends(now, channels_, grid_.size, -even_, rest);
  const double* slopes = used_.data();
  const double* miss = misses_.data();
  for (const Aim& aim : aims_) {
    ForCorners(aim.cell, [&](std::size_t point, double weight) {
      for (std::size_t i = 0; i < inks_; ++i) {
        for (std::size_t k = 0; k < kLab; ++k) {
          const double slope = weight * slopes[kLab * i + k];
          rest[point + i] += slope * miss[k];
          scale[point + i] += slope * slope;
        }
      }
    });
    slopes += kLab * inks_;
    miss += kLab;
  }
  const auto ink = static_cast<std::size_t>(ink_);
  const double slope = kAmountWeight / GetUnits(ink_);
  ForAmounts([&](const Cell& cell, i32 i) {
    double off = kAmountWeight * (amounts_[i] - start_.UncheckedGet(ink_, i));
    ForCorners(cell, [&](std::size_t point, double weight) {
      off -= weight * slope * moves_[point + ink];
    });
    ForCorners(cell, [&](std::size_t point, double weight) {
      rest[point + ink] += weight * slope * off;
      scale[point + ink] += weight * weight * slope * slope;
    });
  });
  Fix(rest);
  SolveGrid(
      moves_.data(), rest, enough_, [&](double value, std::size_t i) { return value / scale[i]; },
      [&](const Values& way, Values& change) { Multiply(way, change); });
}

// The inks of the aims.
BVMatrix InkMoves::GetMovedInks() const {
  BVMatrix inks = start_;
  inks.GetBuffer();
  for (i32 i = 0; i < inks.GetCols(); ++i) {
    ForCorners(aims_[static_cast<std::size_t>(i)].cell, [&](std::size_t point, double weight) {
      for (i32 ink = 0; ink < channels_; ++ink) {
        inks.UncheckedAt(ink, i) +=
            weight * moves_[point + static_cast<std::size_t>(ink)] / GetUnits(ink);
      }
    });
  }
  return inks;
}

// Solving may lead inks that are at a limit further out, for others to print a colour with their
// help. There is no less than no ink: these stay, and the others have to do without them. Gradients
// of more than four inks run more evenly without that. `inks` are those before.
bool InkMoves::StopAtLimits(const BVMatrix& inks) {
  if (channels_ > 4) return false;
  constexpr double kClearly = 1;
  const BVMatrix moved = GetMovedInks();
  bool stops = false;
  double* slope = used_.data();
  double* miss = misses_.data();
  for (i32 i = 0; i < inks.GetCols(); ++i, miss += kLab) {
    for (i32 ink = 0; ink < channels_; ++ink, slope += kLab) {
      const double before = inks.UncheckedGet(ink, i), now = moved.UncheckedGet(ink, i);
      const double limit = std::clamp(now, 0.0, 100.0);
      if (std::fabs(now - limit) < kClearly) continue;
      if (std::fabs(std::clamp(before, 0.0, 100.0) - limit) >= kClearly) continue;
      for (std::size_t k = 0; k < kLab; ++k) {
        stops = stops || slope[k] != 0;
        miss[k] -= slope[k] * GetUnits(ink) * (limit - before);
        slope[k] = 0;
      }
    }
  }
  return stops;
}

void InkMoves::Improve(bool findsSlopes) {
  if (aims_.empty()) return;
  const BVMatrix inks = GetMovedInks();
  BVMatrix inside = inks;
  inside.Clamp(0, 100);
  const BVMatrix colors = print_.ApplyMatrix(inside);
  if (findsSlopes) FindSlopes(inside, colors);
  FindMisses(inks, inside, colors);
  const Values before = moves_;
  Solve();
  if (!StopAtLimits(inks)) return;
  moves_ = before;
  Solve();
}

BVMatrix InkMoves::ApplyTo(const BVMatrix& inks) const {
  BVMatrix result = inks;
  result.GetBuffer();
  const i64 size = all_.size;
  for (i32 point = 0; point < result.GetCols(); ++point) {
    const i64 places[] = {point / size / size, point / size % size, point % size};
    for (i32 corner = 0; corner < kCorners; ++corner) {
      double weight = 1;
      i64 index = 0;
      for (i32 axis = 0; axis < 3; ++axis) {
        const i64 rest = places[axis] % step_, isUpper = corner >> axis & 1;
        weight *= static_cast<double>(isUpper ? rest : step_ - rest) / static_cast<double>(step_);
        index = index * grid_.size + places[axis] / step_ + isUpper;
      }
      if (weight <= 0) continue;
      for (i32 ink = 0; ink < channels_; ++ink) {
        const auto move = static_cast<std::size_t>(index * channels_ + ink);
        result.UncheckedAt(ink, point) += weight * moves_[move] / GetUnits(ink);
      }
    }
  }
  return result;
}

}  // namespace

BVMatrix PrintGridInks(i32 gridSize, const BVMatrix& inks, const BVMatrix& places, BVTrafo& print) {
  BVMatrix inside = CubicGrid{gridSize}.GetInks(inks, places);
  inside.Clamp(0, 100);
  return print.ApplyMatrix(inside);
}

BVMatrix PullGridInks(i32 gridSize, const BVMatrix& inks, const BVMatrix& places,
                      const BVMatrix& wanted, const BVArray<i32>& fixed) {
  const i32 step = GetSearchedStep(gridSize), size = (gridSize - 1) / step + 1;
  std::vector<bool> isFixed(static_cast<std::size_t>(inks.GetCols()));
  for (const i32 point : fixed) isFixed[static_cast<std::size_t>(point)] = true;
  BVArray<i32> searched, held;
  BVMatrix all(3, inks.GetCols());
  for (i32 i = 0; i < inks.GetCols(); ++i) {
    const i32 steps[] = {i / gridSize / gridSize, i / gridSize % gridSize, i % gridSize};
    for (i32 axis = 0; axis < 3; ++axis) all.At(axis, i) = steps[axis] / (gridSize - 1.0);
    if (steps[0] % step + steps[1] % step + steps[2] % step > 0) continue;
    if (isFixed[static_cast<std::size_t>(i)]) held.Add(searched.GetCount());
    searched.Add(i);
  }
  const BVMatrix before = SelectColumns(inks, searched);
  const BVMatrix moves = FitGridValues(size, before, places, wanted, held) - before;
  return inks + CubicGrid{size}.GetInks(moves, all);
}

i32 GetSearchedStep(i32 gridSize) {
  constexpr i32 kFewestSteps = 32;
  i32 step = 1;
  while ((gridSize - 1) % (2 * step) == 0 && (gridSize - 1) / (2 * step) >= kFewestSteps) step *= 2;
  return step;
}

void AddPointsAround(BVArray<i32>& points, i32 gridSize, const BVMatrix& places) {
  const i32 step = GetSearchedStep(gridSize), last = (gridSize - 1) / step;
  for (i32 i = 0; i < places.GetCols(); ++i) {
    for (i32 corner = 0; corner < kCorners; ++corner) {
      i32 point = 0;
      for (i32 axis = 0; axis < 3; ++axis) {
        const i32 first = std::clamp(static_cast<i32>(places.Get(axis, i) * last), 0, last - 1);
        point = point * gridSize + (first + (corner >> axis & 1)) * step;
      }
      points.Add(point);
    }
  }
}

BVMatrix FitGridInks(i32 gridSize, const BVMatrix& inks, const GridAims& printed,
                     const GridAims& wanted, double farthest, const BVArray<i32>& fixed,
                     bool isThorough, BVTrafo& print) {
  constexpr i32 kRounds = 4;
  InkMoves moves(gridSize, inks, printed, wanted, farthest, fixed, isThorough, print);
  for (i32 round = 0; round < kRounds; ++round) moves.Improve(round % 2 == 0);
  return moves.ApplyTo(inks);
}

RampAims FindDarkerRamps(i32 gridSize, const BVMatrix& inks, const BVMatrix& ramps, i32 steps,
                         i32 black, BVTrafo& print) {
  // In L*. A little more than needed, as the grid cannot follow everywhere. No model knows exactly
  // how dark many inks are together: their ramps fall more, and stay above the black at their end.
  const bool hasMoreInks = inks.GetRows() > 4;
  const double visible = hasMoreInks && GetSearchedStep(gridSize) > 1 ? 0.1 : 0.2;
  const double fall = (hasMoreInks ? 2 : 1.28) / steps, fallToBlack = 4.0 / steps;
  constexpr double kAlike = 0.02, kMore = 1.5;
  constexpr double kVisibleInk = 1, kAlikeInk = 0.1, kInkWeight = 0.1;  // in percent
  BVMatrix device = CubicGrid{gridSize}.GetInks(inks, ramps);
  device.Clamp(0, 100);
  BVMatrix colors = print.ApplyMatrix(device);
  BVArray<i32> changed;
  Values lights(static_cast<std::size_t>(steps)), blacks(lights), printed(lights), amounts;
  double faults = 0;
  for (i32 first = 0; first < colors.GetCols(); first += steps) {
    const double end = colors.Get(0, first + steps - 1);
    for (i32 i = 0; i < steps; ++i) {
      const auto place = static_cast<std::size_t>(i);
      const double lightness = printed[place] = colors.Get(0, first + i);
      lights[place] =
          hasMoreInks ? std::max(lightness, end + fallToBlack * (steps - 1 - i)) : lightness;
      blacks[place] = black >= 0 ? -device.Get(black, first + i) : 0;
    }
    double rise = FindRise(lights);
    JoinRises(lights, fall);
    for (i32 i = 0; i < steps && hasMoreInks; ++i) {
      const auto place = static_cast<std::size_t>(i);
      rise = std::max(rise, lights[place] - printed[place]);
    }
    const double back = FindRise(blacks);
    faults += std::pow(FindRise(printed), 4) + std::pow(kInkWeight * back, 4);
    const bool getsLighter = rise >= visible, runsBack = back > kVisibleInk;
    if (!getsLighter && !runsBack) continue;
    JoinRises(blacks, 0);
    for (i32 i = 0; i < steps; ++i) {
      const auto place = static_cast<std::size_t>(i);
      double& lightness = colors.At(0, first + i);
      const double amount = black >= 0 ? device.Get(black, first + i) : 0;
      const double change = getsLighter ? lights[place] - lightness : 0;
      const double more = runsBack ? -blacks[place] - amount : 0;
      if (std::fabs(change) < kAlike && std::fabs(more) < kAlikeInk) continue;
      lightness += kMore * change;
      amounts.push_back(amount + kMore * more);
      changed.Add(first + i);
    }
  }
  GridAims aims{SelectColumns(ramps, changed), SelectColumns(colors, changed)};
  if (black >= 0) {
    aims.ink = black;
    aims.amounts = BVVector(changed.GetCount(), 0, amounts.data());
  }
  return {aims, faults};
}

BVMatrix MoveGridInks(i32 gridSize, const BVMatrix& inks, const GridAims& aims,
                      const BVMatrix& held, const BVArray<i32>& fixed, BVTrafo& print) {
  const GridAims all{ConcatColumns(aims.places, held),
                     ConcatColumns(aims.colors, PrintGridInks(gridSize, inks, held, print)),
                     aims.ink, aims.amounts};
  const GridAims none{BVMatrix(3, 0), BVMatrix(3, 0, aims.colors.GetType())};
  InkMoves moves(gridSize, inks, all, none, 0, fixed, false, print);
  moves.KeepShape();
  for (const bool findsSlopes : {true, false}) moves.Improve(findsSlopes);
  return moves.ApplyTo(inks);
}
