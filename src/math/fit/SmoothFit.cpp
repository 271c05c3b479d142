#include "math/fit/SmoothFit.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <memory>
#include <vector>

#include "base/core/Error.h"
#include "base/core/Progress.h"
#include "base/platform/Parallel.h"
#include "math/linear/Cholesky.h"
#include "math/linear/PointSet.h"
#include "math/linear/Statistics.h"

namespace {

constexpr char kSource[] = "BVInterpolation";

constexpr i64 kLikenessProducts = 30;  // the time that one takes
constexpr i32 kFewChannels = 4;        // where some places are close to every point

// How alike the values of a point of `a` are to those at the first points of `b` (Matern 5/2 in
// each channel).
void CalcLikeness(const BVMatrix& a, i64 point, const BVMatrix& b, i64 count, double reach,
                  double* result) {
  const i64 dim = a.GetRows();
  const double scale = std::sqrt(5.0) / reach;
  for (i64 i = 0; i < count; ++i) {
    double factor = 1, sum = 0;
    for (i64 channel = 0; channel < dim; ++channel) {
      const double s = scale * std::fabs(a.GetData()[channel * a.GetCols() + point] -
                                         b.GetData()[channel * b.GetCols() + i]);
      factor *= 1 + s + s * s / 3;
      sum += s;
    }
    result[i] = factor * std::exp(-sum);
  }
}

// The likeness of all points to each other, row after row, with the noise on the diagonal. Only the
// lower half is set.
std::vector<double> CalcCovariance(const BVMatrix& points, double reach, double noise) {
  const i64 count = points.GetCols();
  std::vector<double> result(static_cast<std::size_t>(count * count));
  ParallelFor(count, GetThreadPiece(count / 2 * kLikenessProducts), [&](i64 first, i64 end, i32) {
    for (i64 i = first; i < end; ++i) {
      CalcLikeness(points, i, points, i, reach, result.data() + i * count);
      result[static_cast<std::size_t>(i * count + i)] = 1 + noise;
    }
  });
  return result;
}

// The logarithms of reach and noise.
struct Smoothness {
  double reach, noise;
};

// How unlikely the values are, as a logarithm. The likeness of their places is that for this reach,
// without noise.
double CalcDoubt(const std::vector<double>& likeness, const BVMatrix& values,
                 const Smoothness& smoothness) {
  constexpr double kUsualReach = 0.5, kReachSpread = 0.7;  // what is known without any points
  const i32 count = values.GetCols(), channels = values.GetRows();
  std::vector<double> factor = likeness;
  for (i64 i = 0; i < count; ++i) factor[i * count + i] = 1 + std::exp(smoothness.noise);
  if (!Factorize(factor, count)) return std::numeric_limits<double>::infinity();
  const double surprise = (smoothness.reach - kUsualReach) / kReachSpread;
  double doubt = surprise * surprise / 2;
  for (i64 i = 0; i < count; ++i) doubt += channels * std::log(factor[i * count + i]);
  for (i32 channel = 0; channel < channels; ++channel) {
    BVVector row = values.GetRow(channel);
    SolveForward(factor, count, row.GetBuffer());
    doubt += 0.5 * count * std::log(row.SquaredLength() / count + 1e-12);
  }
  return doubt;
}

Smoothness FindSmoothness(const BVMatrix& points, const BVMatrix& values, BVProgress* progress) {
  Smoothness best{};
  double least = std::numeric_limits<double>::infinity();
  std::map<double, std::vector<double>> likeness;  // for each reach, with which many noises go
  const auto choose = [&](const std::vector<Smoothness>& candidates) {
    const i64 places = points.GetCols();
    std::erase_if(likeness, [&](const auto& known) {  // its memory is needed again
      return std::none_of(candidates.begin(), candidates.end(),
                          [&](const Smoothness& next) { return next.reach == known.first; });
    });
    std::vector<std::pair<const double, std::vector<double>>*> fresh;
    for (const Smoothness& next : candidates) {
      const auto [place, isNew] = likeness.try_emplace(next.reach);
      if (isNew) fresh.push_back(&*place);
    }
    const i64 freshPiece = GetThreadPiece(places * places / 2 * kLikenessProducts);
    ParallelFor(std::ssize(fresh), freshPiece, [&](i64 first, i64 end, i32) {
      for (i64 i = first; i < end; ++i) {
        auto& [reach, result] = *fresh[static_cast<std::size_t>(i)];
        result = CalcCovariance(points, std::exp(reach), 0);
      }
    });
    const i32 count = static_cast<i32>(candidates.size());
    BVVector doubts(count);
    double* const results = doubts.GetBuffer();
    const i64 piece = GetThreadPiece(places * places * (places / 6 + kLikenessProducts / 2));
    ParallelFor(count, piece, [&](i64 first, i64 end, i32) {
      for (i64 i = first; i < end; ++i) {
        const Smoothness& next = candidates[static_cast<std::size_t>(i)];
        results[i] = CalcDoubt(likeness.at(next.reach), values, next);
      }
    });
    for (i32 i = 0; i < count; ++i) {
      if (!(results[i] < least)) continue;
      least = results[i];
      best = candidates[static_cast<std::size_t>(i)];
    }
  };
  std::vector<Smoothness> start;
  for (const double reach : {-0.7, 0.3, 1.3}) {
    for (const double noise : {-13, -10, -7, -4, -1}) start.push_back({reach, noise});
  }
  choose(start);
  Smoothness step{0.5, 1.5};
  for (i32 round = 1; round <= 4; ++round) {
    if (progress) progress->SetProgress(0.2 * round);
    std::vector<Smoothness> around;
    for (const double reach : {-1, 0, 1}) {
      for (const double noise : {-1, 0, 1}) {
        if (reach == 0 && noise == 0) continue;
        around.push_back({best.reach + reach * step.reach, best.noise + noise * step.noise});
      }
    }
    choose(around);
    step = {step.reach / 1.8, step.noise / 1.8};
  }
  return best;
}

// Some of the points, from everywhere in a sorted chart.
BVArray<i32> TakeSome(const BVArray<i32>& points, i32 count) {
  const i32 all = points.GetCount();
  if (all <= count) return points;
  const i64 stride = all % 7919 ? 7919 : 7907;  // primes; one that divides the chart returns early
  BVArray<i32> result(count);
  for (i32 i = 0; i < count; ++i) result[i] = points[static_cast<i32>(i * stride % all)];
  return result;
}

// Places that stand for all points: what these say is brought to them.
class Places {
 public:
  Places(const BVMatrix& places, const Smoothness& smoothness)
      : places_(places),
        count_(places.GetCols()),
        reach_(std::exp(smoothness.reach)),
        noise_(std::exp(smoothness.noise)) {
    for (double least = 1e-10;; least *= 10) {  // until they can be told apart
      factor_ = CalcCovariance(places, reach_, least);
      if (Factorize(factor_, count_)) break;
    }
  }

  // What each place adds to the values around it, so that these come as near to those of the points
  // as the noise deserves. Points count as much as they are trusted, and less where many channels
  // leave them far from all places, if so wanted: what the places do not know of them is like
  // noise.
  BVMatrix CalcWeights(const BVMatrix& points, const BVMatrix& values, const BVVector& trust,
                       bool doFarOnesCountLess = false);
  struct Misses {
    BVVector distances;  // of each point from what the others say of its place
    BVVector surprises;  // the same, measured by how well they know it
  };
  Misses CalcMisses(const BVMatrix& points, const BVMatrix& values);  // after the weights

 private:
  static constexpr i64 kStep = 2048;  // points that are worked on together

  double SumSquares(const double* row) const {
    double sum = 0;
    for (i64 i = 0; i < count_; ++i) sum += row[i] * row[i];
    return sum;
  }
  // How much of a point's value the places leave open.
  double CalcUnknown(const double* row) const { return std::max(1 - SumSquares(row), 0.0); }

  // A row for each point: its products with those of other points tell their likeness.
  template <class Work>
  void ForEachStep(const BVMatrix& points, Work&& work) const {
    const i64 all = points.GetCols();
    std::vector<double> rows(static_cast<std::size_t>(std::min(kStep, all) * count_));
    for (i64 begin = 0; begin < all; begin += kStep) {
      const i64 step = std::min(kStep, all - begin);
      ParallelFor(step, GetThreadPiece(count_ * kLikenessProducts), [&](i64 first, i64 end, i32) {
        for (i64 k = first; k < end; ++k) {
          CalcLikeness(points, begin + k, places_, count_, reach_, rows.data() + k * count_);
        }
      });
      SolveRows(factor_, count_, rows.data(), step);
      work(begin, step, rows.data());
    }
  }

  const BVMatrix& places_;
  i64 count_;
  double reach_, noise_;
  std::vector<double> factor_, products_;
  BVVector counts_;  // how much each point did
  BVMatrix sums_;
};

BVMatrix Places::CalcWeights(const BVMatrix& points, const BVMatrix& values, const BVVector& trust,
                             bool doFarOnesCountLess) {
  products_.assign(static_cast<std::size_t>(count_ * count_), 0.0);  // negative at first
  for (i64 i = 0; i < count_; ++i) products_.data()[i * count_ + i] = -noise_;
  sums_ = BVMatrix(values.GetRows(), places_.GetCols(), values.GetType());
  counts_ = trust;
  ForEachStep(points, [&](i64 begin, i64 step, double* rows) {
    for (i64 k = 0; k < step; ++k) {
      double& factor = counts_[static_cast<i32>(begin + k)];
      if (doFarOnesCountLess) {
        factor *= std::sqrt(noise_ / (noise_ + CalcUnknown(rows + k * count_)));
      }
      if (factor == 1) continue;
      for (i64 i = 0; i < count_; ++i) rows[k * count_ + i] *= factor;
    }
    SubtractProducts(products_.data(), count_, 0, rows, step);
    for (i32 channel = 0; channel < values.GetRows(); ++channel) {
      double* const sums = sums_.GetBuffer() + channel * count_;
      for (i64 k = 0; k < step; ++k) {
        const i32 point = static_cast<i32>(begin + k);
        const double value = values.Get(channel, point) * counts_[point];
        for (i64 i = 0; i < count_; ++i) sums[i] += value * rows[k * count_ + i];
      }
    }
  });
  for (double& product : products_) product = -product;
  if (!Factorize(products_, count_)) BVRaise(BVError::UnexpectedErr, kSource, __LINE__);
  BVMatrix weights = sums_;
  for (i32 channel = 0; channel < values.GetRows(); ++channel) {
    double* const row = sums_.GetBuffer() + channel * count_;
    SolveForward(products_, count_, row);
    SolveBackward(products_, count_, row);
    double* const solved = weights.GetBuffer() + channel * count_;
    std::copy_n(row, count_, solved);
    SolveBackward(factor_, count_, solved);
  }
  return weights;
}

Places::Misses Places::CalcMisses(const BVMatrix& points, const BVMatrix& values) {
  Misses misses{BVVector(points.GetCols()), BVVector(points.GetCols())};
  ForEachStep(points, [&](i64 begin, i64 step, double* rows) {
    for (i64 k = 0; k < step; ++k) {
      const i32 point = static_cast<i32>(begin + k);
      const double* const row = rows + k * count_;
      double squares = 0;
      for (i32 channel = 0; channel < values.GetRows(); ++channel) {
        const double* const sums = sums_.GetData() + channel * count_;
        double miss = values.Get(channel, point);
        for (i64 i = 0; i < count_; ++i) miss -= sums[i] * row[i];
        squares += miss * miss;
      }
      misses.distances[point] = std::sqrt(squares);
      misses.surprises[point] = std::sqrt(squares / (noise_ + CalcUnknown(row)));
    }
    SolveRows(products_, count_, rows, step);
    for (i64 k = 0; k < step; ++k) {
      const i32 point = static_cast<i32>(begin + k);
      // What the others know of the place; the rest has the point brought in itself.
      const double count = counts_[point];
      const double others = std::max(1 - count * count * SumSquares(rows + k * count_), 1e-6);
      misses.distances[point] /= others;
      misses.surprises[point] /= std::sqrt(others);
    }
  });
  return misses;
}

// Those that lie far from each other: each is the farthest from all before it.
BVMatrix SelectSpread(const BVMatrix& all, i32 count) {
  const i32 columns = all.GetCols();
  if (columns <= count) return all;
  BVMatrix result(all.GetRows(), count, all.GetType());
  std::vector<double> distances(static_cast<std::size_t>(columns),  // to the nearest one
                                std::numeric_limits<double>::max());
  std::vector<double> toPoint(distances.size());
  i32 next = 0;
  for (i32 i = 0; i < count; ++i) {
    const BVVector point = all.GetColumn(next);
    result.SetColumn(i, point);
    std::fill(toPoint.begin(), toPoint.end(), 0.0);
    for (i32 channel = 0; channel < all.GetRows(); ++channel) {
      const double* values = all.GetData() + static_cast<i64>(channel) * columns;
      for (double& sum : toPoint) {
        const double distance = *values++ - point[channel];
        sum += distance * distance;
      }
    }
    for (std::size_t k = 0; k < distances.size(); ++k)
      distances[k] = std::min(distances[k], toPoint[k]);
    next =
        static_cast<i32>(std::max_element(distances.begin(), distances.end()) - distances.begin());
  }
  return result;
}

// From 1 down to nearly 0 for points that are much farther off than others: they were misread. The
// others are asked as far as they were trusted before.
BVVector CalcTrust(const BVMatrix& points, const BVMatrix& values, const Smoothness& smoothness,
                   const BVVector& before) {
  constexpr i32 kEnoughPlaces = 360;
  constexpr double kMuchFarther = 6, kHarmless = 1;  // the second as a difference of colours
  const bool hasManyChannels = points.GetRows() > kFewChannels;
  const double noise = std::exp(smoothness.noise);
  BVVector trust(points.GetCols());
  trust.Fill(1);
  const BVMatrix some = SelectSpread(points, kEnoughPlaces);
  Places places(some, smoothness);
  places.CalcWeights(points, values, before, hasManyChannels);
  const Places::Misses misses = places.CalcMisses(points, values);
  const double limit = kMuchFarther * Median(misses.surprises);
  for (i32 i = 0; i < trust.GetDim(); ++i) {
    if (!(misses.distances[i] > kHarmless && misses.surprises[i] > limit)) continue;
    const double excess = std::pow(misses.surprises[i] / limit, 2);
    if (hasManyChannels) {
      // So much noise that it surprises no more: where the others know little, that takes a lot.
      const double unknown = std::pow(misses.distances[i] / misses.surprises[i], 2);
      trust[i] = std::sqrt(noise / (noise + unknown * (excess - 1)));
    } else {
      trust[i] = 1 / excess;
    }
  }
  return trust;
}

// The weights when every point is a place.
BVMatrix CalcAllWeights(const BVMatrix& points, const BVMatrix& values,
                        const Smoothness& smoothness, const BVVector& trust) {
  constexpr double kLeastTrust = 1e-4;
  const i64 count = points.GetCols();
  const double noise = std::exp(smoothness.noise);
  std::vector<double> factor = CalcCovariance(points, std::exp(smoothness.reach), 0);
  for (i32 i = 0; i < count; ++i) {
    factor[static_cast<std::size_t>(i * (count + 1))] +=
        noise / std::pow(std::max(trust[i], kLeastTrust), 2);
  }
  if (!Factorize(factor, count)) BVRaise(BVError::UnexpectedErr, kSource, __LINE__);
  BVMatrix weights = values;
  for (i32 channel = 0; channel < values.GetRows(); ++channel) {
    double* const row = weights.GetBuffer() + channel * count;
    SolveForward(factor, count, row);
    SolveBackward(factor, count, row);
  }
  return weights;
}

// Adds to each result the products of a row of weights with the likeness. Several rows at once keep
// the processor busy, as none of their sums waits for another.
template <i32 kRows>
[[gnu::always_inline]] inline void AddRows(const double* weights, const double* likeness, i64 count,
                                           double* results) {
  using Lanes [[gnu::vector_size(32), gnu::aligned(8), gnu::may_alias]] = double;
  constexpr i64 kLanes = 4;
  Lanes sums[kRows] = {};
  i64 i = 0;
  for (; i + kLanes <= count; i += kLanes) {
    const Lanes factors = *reinterpret_cast<const Lanes*>(likeness + i);
    for (i32 row = 0; row < kRows; ++row) {
      sums[row] += *reinterpret_cast<const Lanes*>(weights + row * count + i) * factors;
    }
  }
  for (i32 row = 0; row < kRows; ++row) {
    double first = sums[row][0];
    for (i64 k = i; k < count; ++k) first += weights[row * count + k] * likeness[k];
    results[row] += first + sums[row][1];
    results[row] += sums[row][2] + sums[row][3];
  }
}

[[gnu::always_inline]] inline void AddWeighted(const double* weights, i32 rows,
                                               const double* likeness, i64 count, double* results) {
  i32 row = 0;
  for (; row + 3 <= rows; row += 3)
    AddRows<3>(weights + row * count, likeness, count, results + row);
  for (; row < rows; ++row) AddRows<1>(weights + row * count, likeness, count, results + row);
}

// How much each place is like a value in one channel. e^-|x - value| is the least of e^x / e^value
// and e^value / e^x, and all e^x are known.
struct PlacesOfChannel {
  const double *values, *rises, *falls;
};
[[gnu::always_inline]] inline void Compare(const PlacesOfChannel& places, i64 count, double value,
                                           double scale, double rise, double* likeness) {
  const double fall = 1 / rise;
  for (i64 i = 0; i < count; ++i) {
    const double s = scale * std::fabs(places.values[i] - value);
    const double up = places.rises[i] * fall, down = places.falls[i] * rise;
    likeness[i] = (1 + s + s * s / 3) * (down < up ? down : up);
  }
}

[[gnu::always_inline]] inline void MultiplyEach(const double* a, const double* b, i64 count,
                                                double* products) {
  for (i64 i = 0; i < count; ++i) products[i] = a[i] * b[i];
}

// The same for processors with AVX2, with the same results.
[[gnu::target("avx2")]] void AddWeightedAvx2(const double* weights, i32 rows,
                                             const double* likeness, i64 count, double* results) {
  AddWeighted(weights, rows, likeness, count, results);
}
[[gnu::target("avx2")]] void CompareAvx2(const PlacesOfChannel& places, i64 count, double value,
                                         double scale, double rise, double* likeness) {
  Compare(places, count, value, scale, rise, likeness);
}
[[gnu::target("avx2")]] void MultiplyEachAvx2(const double* a, const double* b, i64 count,
                                              double* products) {
  MultiplyEach(a, b, count, products);
}

// e^x, for which there is a number also where sources are far out of their range.
double Rise(double x) {
  return std::exp(std::clamp(x, -300.0, 300.0));
}

}  // namespace

void BVSmoothFit::Fit(const BVMatrix& src, const BVMatrix& dst, i32 mostPoints,
                      BVProgress* progress) {
  constexpr i32 kEnoughPoints = 360;       // to know the noise
  constexpr i32 kMostOfFewChannels = 800;  // more make none better
  if (src.IsEmpty() || dst.IsEmpty() || src.GetCols() != dst.GetCols()) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, "no points, or no value for each");
  }
  const bool hasManyChannels = src.GetRows() > kFewChannels;
  const i32 channels = dst.GetRows();
  BVVector mean(channels, dst.GetType());
  BVMatrix values = dst;
  for (i32 channel = 0; channel < channels; ++channel) {
    BVVector row = dst.GetRow(channel);
    mean[channel] = row.GetMean();
    row -= mean[channel];
    values.SetRow(channel, row);
  }
  if (!std::isfinite(values.GetNorm()) || !std::isfinite(src.GetNorm())) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, "the points are no numbers");
  }
  BVVector trust(src.GetCols());
  trust.Fill(1);
  const auto findSmoothness = [&] {
    BVArray<i32> trusted;
    for (i32 i = 0; i < trust.GetDim(); ++i) {
      if (trust[i] == 1) trusted.Add(i);
    }
    trusted = TakeSome(trusted, kEnoughPoints);
    return FindSmoothness(SelectColumns(src, trusted), SelectColumns(values, trusted), progress);
  };
  Smoothness smoothness = findSmoothness();
  trust = CalcTrust(src, values, smoothness, trust);
  if (trust.GetMin() < 1) {
    smoothness = findSmoothness();
    // Now that misread points are known, sound ones near them are found to be so.
    if (hasManyChannels) trust = CalcTrust(src, values, smoothness, trust);
  }
  const i32 most = hasManyChannels ? kMostPoints : kMostOfFewChannels;
  points_ = SelectSpread(src, std::clamp(mostPoints, 1, most));
  weights_ = hasManyChannels && points_.GetCols() == src.GetCols()
                 ? CalcAllWeights(src, values, smoothness, trust)
                 : Places(points_, smoothness).CalcWeights(src, values, trust);
  mean_ = mean;
  reach_ = std::exp(smoothness.reach);
  rises_ = falls_ = points_;
  double *const rises = rises_.GetBuffer(), *const falls = falls_.GetBuffer();
  for (i64 i = 0, all = i64{points_.GetRows()} * points_.GetCols(); i < all; ++i) {
    rises[i] = Rise(points_.GetData()[i] * std::sqrt(5.0) / reach_);
    falls[i] = 1 / rises[i];
  }
  if (progress) progress->SetProgress(1);
}

BVMatrix BVSmoothFit::ApplyColumns(const BVMatrix& in) {
  const i32 dim = points_.GetRows(), count = points_.GetCols(), channels = weights_.GetRows();
  const double scale = std::sqrt(5.0) / reach_;
  if (in.GetRows() != dim) BVRaise(BVError::DimMismatch, kSource, __LINE__);
  static const bool hasAvx2 = __builtin_cpu_supports("avx2");
  // Colours of a grid have few values in each channel, and neighbours share the first channels.
  struct Ray {
    double value;
    std::vector<double> likeness;
  };
  constexpr std::size_t kMostRays = 40;
  std::vector<std::vector<Ray>> rays(static_cast<std::size_t>(dim));
  const auto getRay = [&](i32 channel, double value) -> const std::vector<double>& {
    std::vector<Ray>& known = rays[static_cast<std::size_t>(channel)];
    for (const Ray& ray : known) {
      if (ray.value == value) return ray.likeness;
    }
    if (known.size() >= kMostRays) known.clear();
    std::vector<double> likeness(static_cast<std::size_t>(count));
    const i64 first = static_cast<i64>(channel) * count;
    const PlacesOfChannel places{points_.GetData() + first, rises_.GetData() + first,
                                 falls_.GetData() + first};
    (hasAvx2 ? CompareAvx2 : Compare)(places, count, value, scale, Rise(value * scale),
                                      likeness.data());
    known.push_back({value, std::move(likeness)});
    return known.back().likeness;
  };

  // Row k holds the likeness in the channels before k.
  const auto products =
      std::make_unique_for_overwrite<double[]>(static_cast<std::size_t>((dim + 1) * count));
  std::fill_n(products.get(), count, 1.0);
  BVMatrix result(channels, in.GetCols(), weights_.GetType());
  result.GetBuffer();
  for (i32 column = 0; column < in.GetCols(); ++column) {
    i32 same = 0;
    while (column > 0 && same < dim &&
           in.UncheckedGet(same, column) == in.UncheckedGet(same, column - 1)) {
      ++same;
    }
    for (i32 channel = same; channel < dim; ++channel) {
      const double* const factors = getRay(channel, in.UncheckedGet(channel, column)).data();
      const double* const from = products.get() + static_cast<i64>(channel) * count;
      double* const to = products.get() + static_cast<i64>(channel + 1) * count;
      (hasAvx2 ? MultiplyEachAvx2 : MultiplyEach)(from, factors, count, to);
    }
    const double* const likeness = products.get() + static_cast<i64>(dim) * count;
    BVVector sums = mean_;
    double* const values = sums.GetBuffer();
    (hasAvx2 ? AddWeightedAvx2 : AddWeighted)(weights_.GetData(), channels, likeness, count,
                                              values);
    for (i32 channel = 0; channel < channels; ++channel) {
      result.UncheckedAt(channel, column) = values[channel];
    }
  }
  return result;
}
