/*
 * Converts CMY to CMYK under limits for single inks and for their sum, and back. CMY2CMYK takes
 * the black from the strategy's CalcBlack, corrects the colour for gray balance, lets AddBlack
 * solve for the other inks and applies the limit of the sum last. CMYK2CMY undoes the black and
 * the balance, but not that limit. Subclasses replace CalcBlack; their curves work on fractions
 * and return percent.
 */
#include "color/separation/InkLimitSeparation.h"

#include <algorithm>
#include <cmath>

#include "color/separation/BlackCurve.h"
#include "color/space/LinearBlack.h"
#include "math/linear/Algebra.h"
#include "math/linear/Statistics.h"

namespace {

BVVector NormalizeMaximum(const BVVector& inkMaximum) {
  return inkMaximum.GetDim() < 4 ? BVVector(4, kColorCMYK, 100, 100, 100, 100) : inkMaximum;
}

BVVector GetInks(const BVVector& cmyk) {
  return BVVector(3, kColorCMY, cmyk[0], cmyk[1], cmyk[2]);
}

double GetGray(const BVVector& cmy) {
  return std::min({cmy[0], cmy[1], cmy[2]});
}

}  // namespace

BVInkLimitSeparation::BVInkLimitSeparation(const BVVector& inkMaximum, double inkTotal)
    : inkMaximum_(NormalizeMaximum(inkMaximum)), inkTotal_(inkTotal) {
  // All inks at 100 give a balance of 100, which switches the correction off; black at 80 gives 98
  // for each ink.
  grayBalance_ = BVInkLimitSeparation::RemoveBlack(inkMaximum_);
  if (inkTotal > 0 && inkTotal < 400) {
    inkLimit_ = BVNew<BVInkLimitTrafo>();
    inkLimit_->SetChannelClip(BVVector(4, kColorCMYK, 100, 100, 100, GetMaxBlackInk()));
    inkLimit_->SetInkTotal(inkTotal);
    inkLimit_->SetOptions(BVInkLimitTrafo::kGrayBalance | BVInkLimitTrafo::kSteepBlack);
    inkLimit_->SetColorType(kColorCMYK);
  }
}

BVVector BVInkLimitSeparation::GetInkLimits(double* total) {
  if (total) *total = inkTotal_;
  return inkMaximum_;
}

BVVector BVInkLimitSeparation::RemoveBlack(const BVVector& cmyk) {
  const double f = kBlackFactor, share = cmyk[3] / 100;
  // In percent: three inks at 50 count as 12.5. Three full inks without black come to 90, just
  // like full black alone.
  const double gray = cmyk[0] * cmyk[1] * cmyk[2] / 10000;
  const double offset = f * cmyk[3] - (1 - f) * gray * (1 - share);
  BVVector result = GetInks(cmyk);
  result *= 1 - f * share;
  result += offset;
  return result;
}

BVVector BVInkLimitSeparation::AddBlack(const BVVector& cmy, double black) {
  const double f = kBlackFactor, k = std::clamp(black / 100, 0.0, 1.0), t = 1 - f * k;
  const double c = cmy[0] / 100, m = cmy[1] / 100, y = cmy[2] / 100, gray = std::min({c, m, y});
  const double cube = t * t * t / (1 - f);
  double roots[3];
  // This is RemoveBlack solved for its offset: each ink is (colour - offset) / t, and with that
  // put into the gray product the offset is the root of a cubic. A change to the formula there
  // needs new coefficients here.
  const i32 count =
      SolveCubicEquation(1 - k, (c + m + y) * (k - 1), (c * y + m * c + y * m) * (1 - k) - cube,
                         c * m * y * (k - 1) + f * k * cube, &roots[0], &roots[1], &roots[2]);
  // The offset that the black stands for is the root nearest to the gray.
  double offset = count > 0 ? roots[0] : gray;
  for (i32 i = count - 1; i > 0; --i) {
    if (std::fabs(roots[i] - gray) < std::fabs(offset - gray)) offset = roots[i];
  }
  // A larger offset would make the lowest ink negative. Black beyond what the gray holds therefore
  // darkens the colour.
  offset = std::min(offset, gray);
  return BVVector(4, kColorCMYK, 100 * (c - offset) / t, 100 * (m - offset) / t,
                  100 * (y - offset) / t, 100 * k);
}

// Where not every ink may become full, a neutral colour needs the inks in these proportions.
BVVector BVInkLimitSeparation::BalanceGray(const BVVector& cmy) const {
  BVVector result = GetInks(cmy);
  // The spread of the inks takes the correction away. A neutral 80 with a balance of 98 loses 2 *
  // 0.8 = 1.6 in each ink.
  const double neutral = GetGray(cmy) / 100 - 0.02 * CalcDeviation(result);
  for (i32 i = 0; neutral > 0 && i < 3; ++i) result[i] -= (100 - grayBalance_[i]) * neutral;
  return result;
}

BVVector BVInkLimitSeparation::CMY2CMYK(const BVVector& cmy) {
  // CalcBlack gets the colour as it came, because CalcGrayBlack does the balancing itself.
  const BVVector cmyk = AddBlack(BalanceGray(cmy), CalcBlack(cmy));
  return inkLimit_ ? inkLimit_->Apply(cmyk) : cmyk;
}

BVVector BVInkLimitSeparation::CMYK2CMY(const BVVector& cmyk) {
  BVVector result = RemoveBlack(cmyk);
  // Turns 78.4 at a balance of 98 back into 0.8, so that a neutral colour regains its 1.6.
  const BVVector parts = Divide(result, grayBalance_);
  const double neutral = parts.GetMin() - 2 * CalcDeviation(parts);
  for (i32 i = 0; neutral > 0 && i < 3; ++i) result[i] += (100 - grayBalance_[i]) * neutral;
  return result;
}

double BVInkLimitSeparation::CalcGrayBlack(const BVVector& cmy) {
  return GetGray(BalanceGray(cmy)) / kBlackFactor;
}

double BVInkLimitSeparation::CalcMaxBlack(const BVVector& cmy) {
  const double f = kBlackFactor;
  const BlackCurveInks inks(cmy);
  // Up to f no ink overflows even without black, as the gray product lowers a colour by 1 - f at
  // most.
  if (inks.low <= 0 || f >= inks.high) return 0;
  const double a = inks.low + inks.mid - 2 * inks.high;
  const double b = (inks.high - inks.mid) * (inks.high - inks.low), e = 2 - 1 / f - f;
  double roots[3];
  const i32 count = SolveCubicEquation(1 - 1 / f, 1 - inks.high - e - a / f + a, b - a * e - b / f,
                                       -b * e, &roots[0], &roots[1], &roots[2]);
  if (count == 0) return 0;
  // The roots are values of 1 - f * black at which the highest ink is just full, so the largest
  // stands for the least black.
  const double root = *std::max_element(roots, roots + count);
  const double black = std::clamp(std::min((1 - root) / f, inks.low / f) * 100, 0.0, 100.0);
  return std::min(CalcGrayBlack(cmy), black);
}

double BVInkLimitSeparation::CalcBlack(const BVVector& cmy) {
  const double black = 100 * SoftLimit(GetGray(cmy) / 100, 0, GetMaxBlackInk() / 100);
  return std::min({black, 100.0, CalcGrayBlack(cmy)});
}

double BVLinearKSeparation::CalcBlack(const BVVector& cmy) {
  const BlackCurveInks inks(cmy);
  const double start = blackStart_ / 100, product = inks.high * inks.mid;
  // For a neutral colour this has the same form as the threshold, so black sets in where the gray
  // reaches the start.
  const double value = 0.55 * inks.low + 0.45 * product * product;
  double threshold = 0.55 * start + 0.45 * std::pow(start, 4);
  if (inks.mid > start) threshold *= (1 - inks.mid) / (1 - start);
  double x = 0;
  if (value > threshold && threshold < 1) {
    x = (value - threshold) / (1 - threshold) * inks.GetWidthFactor(blackWidth_);
  }
  return std::min(100 * SoftLimit(x, start, GetMaxBlackInk() / 100), CalcGrayBlack(cmy));
}

double BVGCRSeparation::CalcCurveBlack(const BVVector& cmy, bool isSmooth) {
  if (blackStart_ >= 100) return 0;
  const BlackCurveInks inks(cmy);
  const double start = blackStart_ / 100;
  double x = inks.CalcGrowth(curve_, start, isSmooth);
  if (x <= 0) return 0;
  if (start > 0 && inks.high > start) {
    // Eases black in above the start: a tenth of the way up gives 0.53 of it, the end all.
    const double r = (inks.high - start) / (1 - start);
    x *= 10 * r / (9 * r + 1);
  }
  double black = x / kBlackFactor / (1 - x + x / kBlackFactor);
  black *= inks.GetWidthFactor(blackWidth_);
  return std::min(100 * SoftLimit(black, start, GetMaxBlackInk() / 100), CalcGrayBlack(cmy));
}

// The dimension is tested here because the base replaces a short vector only in its own copy. A
// full black maximum puts the start at 60.
BVMinKSeparation::BVMinKSeparation(const BVVector& inkMaximum, double inkTotal)
    : BVSmoothSeparation(inkMaximum, 0, inkMaximum.GetDim() < 4 ? 80 : 80 - 0.2 * inkMaximum[3], 0,
                         inkTotal) {}

double BVMaxKSeparation::CalcBlack(const BVVector& cmy) {
  if (GetBlackStart() > 0) return BVSmoothSeparation::CalcBlack(cmy);
  return 100 * SoftLimit(std::min(CalcGrayBlack(cmy), 100.0) / 100, 0, GetMaxBlackInk() / 100);
}

double BVMuchKSeparation::CalcBlack(const BVVector& cmy) {
  if (GetBlackStart() > 0) return BVSmoothSeparation::CalcBlack(cmy);
  const double black = CalcGrayBlack(cmy);
  const double most = CalcGrayBlack(BVVector(3, kColorCMY, 100, 100, 100));
  // Gray 95 gives 105.6 of 111.1, which bends to 98.4. Colours near black stay apart where a cut
  // at 100 would merge them.
  return most > 100 ? most * SoftLimit(black / most, 0, GetMaxBlackInk() / most) : black;
}

double SoftLimit(double x, double offset, double limit) {
  if (limit >= 1) return x;
  const double knee = std::max({limit / 2 - offset, 2 * limit - 1 - offset, 0.0});
  if (x <= knee) return x;
  // The slope is 1 at the knee, so the curve has no kink there, and x = 1 lands on the limit. With
  // limit 0.8 and offset 0 the knee is 0.6, and 0.9 becomes 0.6 + 0.3 / 1.75 = 0.771.
  return knee + (x - knee) / (1 + (1 - limit) / ((limit - knee) * (1 - knee)) * (x - knee));
}
