#include "math/fit/SmoothFit.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "base/core/Error.h"
#include "base/core/Progress.h"
#include "base/platform/Parallel.h"

namespace {

constexpr char kSource[] = "BVInterpolation";

// How alike the values at two places are that lie so far apart in one channel (Matern 5/2).
double GetLikeness(double distance, double reach) {
  const double s = std::sqrt(5.0) * std::fabs(distance) / reach;
  return (1 + s + s * s / 3) * std::exp(-s);
}

// The likeness of all points to each other, row after row, with the noise on the diagonal. Only the
// lower half is set.
std::vector<double> CalcCovariance(const BVMatrix& points, double reach, double noise) {
  const i32 count = points.GetCols(), dim = points.GetRows();
  const double *const values = points.GetData(), scale = std::sqrt(5.0) / reach;
  const auto size = static_cast<std::size_t>(count);
  std::vector<double> result(size * size);
  ParallelFor(count, 16, [&](i64 first, i64 end, i32) {
    for (i64 i = first; i < end; ++i) {
      double* const row = result.data() + static_cast<std::size_t>(i) * size;
      for (i64 j = 0; j < i; ++j) {
        double factor = 1, sum = 0;
        for (i64 channel = 0; channel < dim; ++channel) {
          const double* const x = values + channel * count;
          const double s = scale * std::fabs(x[i] - x[j]);
          factor *= 1 + s + s * s / 3;
          sum += s;
        }
        row[j] = factor * std::exp(-sum);
      }
      row[i] = 1 + noise;
    }
  });
  return result;
}

// Cholesky: the lower half of a becomes that of l, where l x transposed l = a. False when a is not
// positive.
bool Factorize(std::vector<double>& a, i64 count) {
  constexpr i64 kBlock = 64;
  double* const data = a.data();
  std::vector<double> turned(static_cast<std::size_t>(kBlock * count));
  for (i64 begin = 0; begin < count; begin += kBlock) {
    const i64 end = std::min(begin + kBlock, count);
    const auto solveRow = [&](i64 i, i64 last) {
      double* const row = data + i * count;
      for (i64 j = begin; j < last; ++j) {
        const double* const other = data + j * count;
        double sum = row[j];
        for (i64 k = begin; k < j; ++k) sum -= row[k] * other[k];
        row[j] = sum / other[j];
      }
    };
    for (i64 i = begin; i < end; ++i) {
      solveRow(i, i);
      double* const row = data + i * count;
      double rest = row[i];
      for (i64 k = begin; k < i; ++k) rest -= row[k] * row[k];
      if (!(rest > 0)) return false;
      row[i] = std::sqrt(rest);
    }
    const i64 left = count - end;
    ParallelFor(left, 32, [&](i64 first, i64 last, i32) {
      for (i64 i = end + first; i < end + last; ++i) {
        solveRow(i, end);
        for (i64 k = begin; k < end; ++k) turned[(k - begin) * count + i] = data[i * count + k];
      }
    });
    if (left == 0) break;  // else the block is whole
    ParallelFor(left, 16, [&](i64 first, i64 last, i32) {
      for (i64 i = end + first; i < end + last; ++i) {
        double* const row = data + i * count;
        for (i64 k = 0; k < kBlock; k += 4) {
          const double *const factors = row + begin + k, *const t = turned.data() + k * count;
          const double f0 = factors[0], f1 = factors[1], f2 = factors[2], f3 = factors[3];
          for (i64 j = end; j <= i; ++j) {
            row[j] -= f0 * t[j] + f1 * t[j + count] + f2 * t[j + 2 * count] + f3 * t[j + 3 * count];
          }
        }
      }
    });
  }
  return true;
}

// x with l x = b, in place.
void SolveForward(const std::vector<double>& l, i64 count, double* b) {
  for (i64 i = 0; i < count; ++i) {
    const double* const row = l.data() + i * count;
    double sum = b[i];
    for (i64 k = 0; k < i; ++k) sum -= row[k] * b[k];
    b[i] = sum / row[i];
  }
}

// x with transposed l x = b, in place.
void SolveBackward(const std::vector<double>& l, i64 count, double* b) {
  for (i64 i = count - 1; i >= 0; --i) {
    const double* const row = l.data() + i * count;
    b[i] /= row[i];
    for (i64 k = 0; k < i; ++k) b[k] -= row[k] * b[i];
  }
}

// The logarithms of reach and noise.
struct Smoothness {
  double reach, noise;
};

// How unlikely the values are, as a logarithm.
double CalcDoubt(const BVMatrix& points, const BVMatrix& values, const Smoothness& smoothness) {
  constexpr double kUsualReach = 0.5, kReachSpread = 0.7;  // what is known without any points
  const i32 count = points.GetCols(), channels = values.GetRows();
  std::vector<double> factor =
      CalcCovariance(points, std::exp(smoothness.reach), std::exp(smoothness.noise));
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
  constexpr double kLowestNoise = -17, kHighestNoise = 3, kMostReach = 3;
  Smoothness best{};
  double least = std::numeric_limits<double>::infinity();
  const auto choose = [&](const std::vector<Smoothness>& candidates) {
    const i32 count = static_cast<i32>(candidates.size());
    BVVector doubts(count);
    double* const results = doubts.GetBuffer();
    ParallelFor(count, 1, [&](i64 first, i64 end, i32) {
      for (i64 i = first; i < end; ++i) {
        const Smoothness& next = candidates[static_cast<std::size_t>(i)];
        const bool isUsual = next.noise >= kLowestNoise && next.noise <= kHighestNoise &&
                             std::fabs(next.reach) <= kMostReach;
        results[i] =
            isUsual ? CalcDoubt(points, values, next) : std::numeric_limits<double>::infinity();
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

// Some of the columns, from everywhere in a sorted chart.
BVMatrix SelectColumns(const BVMatrix& all, i32 count) {
  constexpr i64 kStride = 7919;  // a prime
  const i32 columns = all.GetCols();
  if (columns <= count) return all;
  BVMatrix result(all.GetRows(), count, all.GetType());
  for (i32 i = 0; i < count; ++i) {
    result.SetColumn(i, all.GetColumn(static_cast<i32>(i * kStride % columns)));
  }
  return result;
}

}  // namespace

void BVSmoothFit::Fit(const BVMatrix& allSrc, const BVMatrix& allDst, i32 mostPoints,
                      BVProgress* progress) {
  constexpr i32 kEnoughPoints = 360;  // to know the noise
  if (allSrc.IsEmpty() || allDst.IsEmpty() || allSrc.GetCols() != allDst.GetCols()) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, "no points, or no value for each");
  }
  mostPoints = std::clamp(mostPoints, 1, kMostPoints);
  const BVMatrix src = SelectColumns(allSrc, mostPoints), dst = SelectColumns(allDst, mostPoints);
  const i32 count = src.GetCols(), channels = dst.GetRows();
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
  Smoothness smoothness = FindSmoothness(SelectColumns(src, kEnoughPoints),
                                         SelectColumns(values, kEnoughPoints), progress);
  std::vector<double> factor;
  // More points may be too much alike for the little noise that was found.
  for (;; smoothness.noise += 1) {
    factor = CalcCovariance(src, std::exp(smoothness.reach), std::exp(smoothness.noise));
    if (Factorize(factor, count)) break;
  }
  for (i32 channel = 0; channel < channels; ++channel) {
    BVVector row = values.GetRow(channel);
    SolveForward(factor, count, row.GetBuffer());
    SolveBackward(factor, count, row.GetBuffer());
    values.SetRow(channel, row);
  }
  points_ = src;
  weights_ = values;
  mean_ = mean;
  reach_ = std::exp(smoothness.reach);
  noise_ = std::exp(smoothness.noise);
  if (progress) progress->SetProgress(1);
}

BVMatrix BVSmoothFit::ApplyColumns(const BVMatrix& in) {
  const i32 dim = points_.GetRows(), count = points_.GetCols(), channels = weights_.GetRows();
  if (in.GetRows() != dim) BVRaise(BVError::DimMismatch, kSource, __LINE__);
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
    const double* const x = points_.GetData() + static_cast<i64>(channel) * count;
    for (i32 i = 0; i < count; ++i) {
      likeness[static_cast<std::size_t>(i)] = GetLikeness(x[i] - value, reach_);
    }
    known.push_back({value, std::move(likeness)});
    return known.back().likeness;
  };

  // Row k holds the likeness in the channels before k.
  std::vector<double> products(static_cast<std::size_t>((dim + 1) * count), 1.0);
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
      const double* const from = products.data() + static_cast<i64>(channel) * count;
      double* const to = products.data() + static_cast<i64>(channel + 1) * count;
      for (i32 i = 0; i < count; ++i) to[i] = from[i] * factors[i];
    }
    const double* const likeness = products.data() + static_cast<i64>(dim) * count;
    for (i32 channel = 0; channel < channels; ++channel) {
      const double* const weights = weights_.GetData() + static_cast<i64>(channel) * count;
      double sums[4] = {};
      i32 i = 0;
      for (; i + 4 <= count; i += 4) {
        for (i32 k = 0; k < 4; ++k) sums[k] += weights[i + k] * likeness[i + k];
      }
      for (; i < count; ++i) sums[0] += weights[i] * likeness[i];
      result.UncheckedAt(channel, column) =
          mean_.UncheckedGet(channel) + (sums[0] + sums[1]) + (sums[2] + sums[3]);
    }
  }
  return result;
}
