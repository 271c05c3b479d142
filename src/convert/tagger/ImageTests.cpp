#include "convert/tagger/ImageTests.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/core/Random.h"
#include "base/io/Stream.h"
#include "color/space/ColorTypes.h"
#include "math/fit/MinSqrTrafo.h"
#include "math/fit/Spline.h"
#include "math/linear/Statistics.h"

namespace {

constexpr i32 kDraws = 900, kDrawsPerReference = 30;
constexpr double kVisible = 5;  // percent
constexpr i32 kEnoughColors = 50;
constexpr i32 kGradientSamples = 300;

double Ramp(double x0, double y0, double x1, double y1, double x) {
  return BVLinearRampFunc(x0, x1, y0, y1).Eval(x);
}

bool Differ(const BVMatrix& samples, i32 a, i32 b) {
  for (i32 row = 0; row < samples.GetRows(); ++row) {
    if (std::fabs(samples.UncheckedGet(row, a) - samples.UncheckedGet(row, b)) > kVisible) {
      return true;
    }
  }
  return false;
}

// How far the samples lie from a smooth curve over the channel with the widest range.
class Curve {
 public:
  explicit Curve(const BVMatrix& samples) : points_(samples.GetRows(), kGradientSamples) {
    points_.SetType(samples.GetType());
    for (i32 i = 0; i < kGradientSamples; ++i) {
      const i64 column = i64{i} * samples.GetCols() / kGradientSamples;
      for (i32 row = 0; row < samples.GetRows(); ++row) {
        points_.At(row, i) = samples.Get(row, static_cast<i32>(column));
      }
    }
    const BVVector highest = RowMaxima(points_), lowest = RowMinima(points_);
    i32 widest = 0;
    for (i32 row = 1; row < points_.GetRows(); ++row) {
      if (highest[row] - lowest[row] > highest[widest] - lowest[widest]) widest = row;
    }
    lowest_ = BVVector::Of(lowest[widest]);
    highest_ = BVVector::Of(highest[widest]);
    positions_ = points_.SubMatrix(widest, 0, 1, kGradientSamples);
    positions_.SetType(0);
  }

  double Fit() {
    try {
      fit_->SetParamTrafo(BVNew<BVPolynomSrc2ParamTrafo>(3));
      fit_->SetRange(lowest_, highest_ - lowest_);
      fit_->Calc(positions_, points_);
      RunningStatistics distances;
      CalcDistanceStatistics(distances, points_, fit_->ApplyMatrix(positions_));
      return std::clamp(distances.GetMean() / 6, 0.0, 1.0);
    } catch (const BVError&) {
      return 1;  // no curve goes through these
    }
  }
  BVVector GetStart() const { return fit_->Apply(lowest_); }
  BVVector GetEnd() const { return fit_->Apply(highest_); }

 private:
  BVMatrix points_, positions_;
  BVVector lowest_, highest_;
  BVPtr<BVMinSqrTrafo> fit_ = BVNew<BVMinSqrTrafo>();
};

}  // namespace

ImageVariety RateVariety(const BVMatrix& samples, BVStream* log) {
  ImageVariety result;
  const i32 columns = samples.GetCols();
  if (columns < 30 || samples.GetRows() < 4) return result;
  BVRandom random;
  random.Seed(123456789);
  i32 blacks = 0, differences = 0, reached = 0, reference = 0;
  std::vector<i32> seen;
  for (i32 i = 0; i < kDraws; ++i) {
    if (i % kDrawsPerReference == 0) reference = random.Next() % columns;
    const i32 column = random.Next() % columns;
    blacks += samples.Get(3, column) > kVisible;
    differences += Differ(samples, reference, column);
    if (static_cast<i32>(seen.size()) < kEnoughColors) {
      const BVVector color = samples.GetColumn(column);
      const bool isKnown = std::any_of(seen.begin(), seen.end(), [&](i32 other) {
        return other == column || samples.GetColumn(other) == color;
      });
      if (!isKnown) seen.push_back(column);
      if (!isKnown && static_cast<i32>(seen.size()) == kEnoughColors) reached = i;
    }
  }
  result.black = std::min(blacks / 9.0, 1.0);
  result.diff = std::min(differences / 90.0, 1.0);
  result.count = reached == 0 ? 0 : reached > 100 ? Ramp(100, 1, 200, 0, reached) : 1;
  BVStream::Printf(log, "quality: %.2f/%.2f/%.2f/%.2f\n", result.black, result.diff, result.count,
                   result.GetRating());
  return result;
}

ImageGradient RateGradient(const BVMatrix& samples, BVStream* log) {
  ImageGradient result;
  if (samples.GetCols() < kGradientSamples || samples.GetRows() < 4) return result;
  Curve curve(samples);
  result.grad = result.rating = curve.Fit();
  result.graygrad = 0;
  BVStream::Printf(log, "dist. quality: %.2f\n", result.grad);
  if (result.grad >= 1 || samples.GetType() != kColorCMYK) return result;

  const BVVector light = curve.GetStart(), dark = curve.GetEnd();
  const double paper = Ramp(10, 1, 50, 0, std::max({light[0], light[1], light[2], light[3]}));
  const double black = Ramp(50, 0, 80, 1, dark[3]);
  const double least = std::min({dark[0], dark[1], dark[2]});
  const double most = std::max({dark[0], dark[1], dark[2]});
  const double colors = Ramp(0, 0, 60, 1, least) * Ramp(1.5 * least, 1, 3.5 * least, 0, most);
  result.graygrad = black * paper * colors;
  result.rating = std::max(result.graygrad, result.grad);
  BVStream::Printf(log, "b/w quality: %.2f/%.2f/%.2f --> %.2f\n", paper, black, colors,
                   result.graygrad);
  return result;
}
