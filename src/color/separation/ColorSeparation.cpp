/*
 * Trades the gray in a CMY colour for black ink and back, and keeps the sum of inks within a
 * limit. BVColorSeparationBase has the general formulas; the other classes replace parts of them,
 * by leaving black out, moving all gray into it, choosing channels, or calling transforms.
 * CombineInk is the arithmetic beneath several of them, and its two directions undo each other.
 * Inks run from 0 to 100 percent, RGB from 0 to 255.
 */
#include "color/separation/ColorSeparation.h"

#include <algorithm>
#include <cmath>

#include "color/space/Colors.h"
#include "color/space/LinearBlack.h"
#include "math/linear/Algebra.h"
#include "math/linear/Numeric.h"

namespace {

double GetGray(const BVVector& cmy) {
  return std::min({cmy[0], cmy[1], cmy[2]});
}

// Applies `function` to the first three channels.
template <class Function>
BVVector MapInks(const BVVector& color, u32 type, Function function) {
  // The fourth channel is left as constructed; BVFullUCRSeparation::AddBlack sets it afterwards.
  BVVector result(type == kColorCMY ? 3 : 4, type);
  for (i32 i = 0; i < 3; ++i) result[i] = function(color[i]);
  return result;
}

}  // namespace

double BVColorSeparationBase::CalcBlack(const BVVector& cmy) {
  return std::min(100.0, CalcGrayBlack(cmy));
}

double BVColorSeparationBase::CalcGrayBlack(const BVVector& cmy) {
  return GetGray(cmy) / kBlackFactor;
}

double BVColorSeparationBase::CalcMaxBlack(const BVVector& cmy) {
  const double f = kBlackFactor;
  const double lo = GetGray(cmy) / 100, hi = std::max({cmy[0], cmy[1], cmy[2]}) / 100;
  // Without gray, or when even the strongest ink does not exceed the factor, there is no black to
  // find.
  if (lo <= 0 || f >= hi) return 0;
  double x1 = 0, x2 = 0;
  const i32 roots = SolveQuadratic(f - f * f, f - lo + hi - 1 + f * lo - 2 * f * hi + f * f,
                                   lo - f + f * hi - f * lo, &x1, &x2);
  const double black = roots == 0 ? 0 : roots == 1 ? x1 : std::min(x1, x2);
  // The smaller root counts, and no more than lo / f, which is CalcGrayBlack on a scale of 0 to 1.
  return 100 * std::min(black, lo / f);
}

BVVector BVColorSeparationBase::AddBlack(const BVVector& cmy, double black) {
  return AddLinearBlack(cmy, black);
}

BVVector BVColorSeparationBase::RemoveBlack(const BVVector& cmyk) {
  return RemoveLinearBlack(cmyk);
}

BVVector BVColorSeparationBase::GetInkLimits(double* total) {
  const BVVector limits = CMY2CMYK(BVVector(3, kColorCMY, 100, 100, 100));
  // 100 for each channel that the separation gives: 400 for four.
  if (total) *total = 100.0 * limits.GetDim();
  return limits;
}

BVVector BVColorSeparationBase::CMY2NColor(const BVVector& color, u32 type) {
  // The qualified calls go straight to the general conversion; an unqualified one would come back
  // into this method.
  if (color.GetType() == kColorCMY) return BVColorTrafo::CMY2NColor(CMY2CMYK(color), type);
  if (color.GetDim() > 3) return RemoveBlack(BVColorTrafo::CMY2NColor(color, kColorCMYK));
  return BVColorTrafo::CMY2NColor(color, type);
}

// A positive amount lays ink over the value and a negative one takes it off. Without a gamma, 50
// with 50 more gives 0.5 * 50 + 50 = 75, and 75 with -50 gives 25 / 0.5 = 50 again. With a gamma,
// sizes above the threshold are weighted: for threshold 0, gamma 2 and base 0 the weight is 0.25,
// so 75 with -50 gives 25 * 0.75 / 0.5 = 37.5, and 50 leads back to 75.
double CombineInk(const BVInkCombineParams& params, double value, double amount, double base) {
  const double size = std::fabs(amount), range = 100 - params.threshold;
  if (params.gamma > 0 && range > 0 && size > params.threshold) {
    // At a size of 100 both 1 - weight and 1 - size / 100 are 0. Their quotient tends to 100 *
    // gamma / range, which stands in for it here and, turned over, in the next line.
    if (amount <= -100) return (value + amount) * 100 * params.gamma / range + base;
    if (amount >= 100) return (value - base) * range / (100 * params.gamma) + amount;
    const double weight = std::pow((size - params.threshold) / range, params.gamma);
    if (amount < 0) {
      return (value + amount) * (1 - weight) / (1 + amount / 100) + weight * base;
    }
    const double rest = (value - weight * base) * (1 - amount / 100);
    // A weight that rounding has brought to 1 would divide by 0.
    return (weight < 1 ? rest / (1 - weight) : rest) + amount;
  }
  if (amount >= 0) return (1 - amount / 100) * value + amount;
  // At -100 the divisor would be 0, so only the difference is taken.
  return amount > -100 ? (value + amount) / (1 + amount / 100) : value + amount;
}

BVVector CombineInks(const BVInkCombineParams& params, const BVVector& color,
                     const BVVector& amounts) {
  const bool isRGB = color.GetType() == kColorRGB;
  // Amounts are inks, so RGB takes a detour through CMY. They are converted to the same type as
  // the result, so that the channels match.
  BVVector result = isRGB ? ConvertColor(kColorCMY, color) : color;
  const BVVector more = ConvertColor(result.GetType(), amounts);
  for (i32 i = 0; i < result.GetDim(); ++i) {
    result[i] = CombineInk(params, result[i], more[i], 0);
  }
  return isRGB ? ConvertColor(kColorRGB, result) : result;
}

double BlackShare(const BVVector& cmyk, double extra) {
  if (cmyk.GetDim() < 4) return 0.5;
  double gray = std::max(0.0, GetGray(cmyk)), black = std::max(0.0, cmyk[3]);
  const double sum = gray + black;
  // `extra` matters only when its size exceeds the sum. With gray 20 and black 10, 50 sets black
  // to 20 and the share to 20 / 40 = 0.5; -50 sets gray to 20 and the share to 10 / 30.
  if (extra > sum) {
    black = extra - sum;
  } else if (-extra > sum) {
    gray = -sum - extra;
  }
  return black + gray > 0 ? black / (black + gray) : 0.5;
}

BVVector BVNoKSeparation::AddBlack(const BVVector& cmy, double black) {
  return MapInks(cmy, kColorCMYK, [](double ink) { return ink; });
}

BVVector BVNoKSeparation::RemoveBlack(const BVVector& cmyk) {
  const double black = cmyk[3];
  // Black is laid over each of the three inks, so its darkness is not lost with the channel.
  return MapInks(cmyk, kColorCMY, [=](double ink) { return CombineInk({}, ink, black, 0); });
}

double BVFullUCRSeparation::CalcGrayBlack(const BVVector& cmy) {
  return GetGray(cmy);
}

// Takes black off each ink with the sign opposite to RemoveBlack, which therefore restores the
// colour for black below 100. When black equals the gray, the weakest ink ends at 0.
BVVector BVFullUCRSeparation::AddBlack(const BVVector& cmy, double black) {
  BVVector result =
      MapInks(cmy, kColorCMYK, [=](double ink) { return CombineInk({}, ink, -black, 0); });
  result[3] = black;
  return result;
}

BVVector BVFullUCRSeparation::RemoveBlack(const BVVector& cmyk) {
  const double black = cmyk[3];
  return MapInks(cmyk, kColorCMY, [=](double ink) { return CombineInk({}, ink, black, 0); });
}

BVSelectSeparation::BVSelectSeparation(const BVVector& inkLimits, u32 mask) : mask_(mask) {
  if (mask != kByInkLimits) return;
  mask_ = 0;
  // A limit above 0 marks an ink as usable; its bit is the number of its channel.
  for (i32 i = 0; i < std::min(inkLimits.GetDim(), 4); ++i) {
    if (inkLimits[i] > 0) mask_ |= 1u << i;
  }
}

BVVector BVSelectSeparation::AddBlack(const BVVector& cmy, double black) {
  BVVector result(4, kColorCMYK);
  for (i32 channel = 0, i = 0; channel < 4 && i < 3; ++channel) {
    // The three values go to the chosen channels in order, whatever their names: with bits 0, 2
    // and 3 the second value lands in yellow and the third in black. RemoveBlack walks the same
    // way, so both need the same mask.
    if (IsBitSet(mask_, channel)) result[channel] = cmy[i++];
  }
  return result;
}

BVVector BVSelectSeparation::RemoveBlack(const BVVector& cmyk) {
  BVVector result(3, kColorCMY);
  for (i32 channel = 0, i = 0; channel < 4 && i < 3; ++channel) {
    if (IsBitSet(mask_, channel)) result[i++] = cmyk[channel];
  }
  return result;
}

void BVCustomSeparation::SetTrafos(BVTrafo* toCMYK, BVTrafo* toCMY, bool takeOver) {
  toCMYK_ = BVPtr<BVTrafo>(toCMYK, takeOver);
  toCMY_ = BVPtr<BVTrafo>(toCMY, takeOver);
}

BVVector BVCustomSeparation::CMY2CMYK(const BVVector& cmy) {
  return toCMYK_ ? ConvertColor(kColorCMYK, toCMYK_->Apply(cmy))
                 : BVColorSeparationBase::CMY2CMYK(cmy);
}

BVVector BVCustomSeparation::CMYK2CMY(const BVVector& cmyk) {
  return toCMY_ ? ConvertColor(kColorCMY, toCMY_->Apply(cmyk))
                : BVColorSeparationBase::CMYK2CMY(cmyk);
}

BVPtr<BVTrafo> BVCustomSeparation::CloneForThread() {
  const BVPtr<BVTrafo> toCMYK = toCMYK_ ? toCMYK_->CloneForThread() : nullptr;
  const BVPtr<BVTrafo> toCMY = toCMY_ ? toCMY_->CloneForThread() : nullptr;
  // A transform that cannot be cloned makes the whole clone fail, rather than sharing it or
  // falling back to the general formula.
  if ((toCMYK_ && !toCMYK) || (toCMY_ && !toCMY)) return nullptr;
  return BVNew<BVCustomSeparation>(toCMYK.GetOrNull(), toCMY.GetOrNull(), false);
}

void BVRGBSeparation::SetBlackColor(const BVVector& color) {
  // The default stays when the colour has neither a known type nor three values; three values of
  // unknown type are taken as RGB.
  black_ = BVColors::GetRGBBlack();
  if (BVColors::IsKnownType(color.GetType())) {
    black_ = ConvertColor(kColorRGB, color);
  } else if (color.GetDim() == 3) {
    black_.SetValues(3, color.GetData());
  }
}

BVVector BVRGBSeparation::Apply(const BVVector& in) {
  BVVector rgb = Convert(kColorRGB, in);
  // 1 for black and 0 as soon as one channel is at 255, so black turns into black_ while white and
  // full colours stay. Three channels at half give 0.125.
  const double darkness = (1 - rgb[0] / 255) * (1 - rgb[1] / 255) * (1 - rgb[2] / 255);
  rgb += black_ * darkness;
  return rgb;
}

BVVector BVRGBSeparation::GetInkLimits(double* total) {
  if (total) *total = ConvertColor(kColorCMY, black_).GetSum();
  return black_;
}

// Brings the sum of inks to the limit from either side, so it can also raise a colour. Channels
// outside the mask become 0.
BVVector ReduceInkTotal(const BVVector& color, double limit, u32 mask) {
  const i32 channels = color.GetDim();
  BVVector result = color;
  const auto isCounted = [mask](i32 channel) { return channel < 32 && IsBitSet(mask, channel); };
  i32 counted = 0, countedCMY = 0;
  for (i32 i = 0; i < channels; ++i) {
    if (!isCounted(i)) result[i] = 0;
    counted += isCounted(i);
    countedCMY += i < 3 && isCounted(i);
  }
  double sum = result.GetSum();
  // No more than the counted channels can hold, which also keeps the divisor below above 0 when
  // ink is added.
  limit = std::clamp(limit, 0.0, 100.0 * counted);
  if (channels <= 3) {
    if (sum > limit) {
      result *= limit / sum;
    } else if (limit > sum) {
      // The gaps to 100 shrink by one factor: 50, 50, 50 with a limit of 225 gives 75 / 150 = 0.5
      // and thus 75 each.
      const double rest = (100.0 * counted - limit) / (100.0 * counted - sum);
      for (i32 i = 0; i < channels; ++i) {
        if (isCounted(i)) result[i] = 100 - (100 - result[i]) * rest;
      }
    }
    return result;
  }
  const double chromatic = result.GetSum(0, 2);
  if (sum > limit) {
    if (chromatic > 0) {
      // The chromatic inks give way first. For 80, 60, 40, 100 and a limit of 190 the factor is
      // (190 - 280 + 180) / 180 = 0.5, which leaves 40, 30, 20, 100. It is negative when the other
      // inks alone exceed the limit, and the clamp then gives 0.
      const double factor = std::min(limit - sum + chromatic, 300.0) / chromatic;
      for (i32 i = 0; i < 3; ++i) result[i] = std::clamp(result[i] * factor, 0.0, 100.0);
      sum = result.GetSum();
    }
    if (sum > limit) {
      const double black = result[3];
      // In CMYK only black is left by now, so the sum equals it and the test avoids a division by
      // 0. Black is put back and then cut to the limit.
      result *= sum > black ? (limit - black) / (sum - black) : 0;
      result[3] = black;
      sum = result.GetSum();
      if (sum > limit) result *= limit / sum;
    }
  } else if (limit > sum && chromatic < 100 * countedCMY) {
    // Only counted chromatic inks grow, and room is above 0 here. For 40, 40, 40, 50 and a limit
    // of 260, room is 180 and 90 are lacking, so the gaps halve and each ink becomes 70.
    const double top = std::max(result.GetMax(0, 2), 100.0), room = countedCMY * top - chromatic;
    for (i32 i = 0; i < 3; ++i) {
      if (!isCounted(i)) continue;
      result[i] = std::clamp(top - (top - result[i]) * (room - (limit - sum)) / room, 0.0, top);
    }
  }
  return result;
}

void LimitInkTotal(BVVector& color, double& limit, bool round, u32 mask) {
  if (limit <= 0) {
    i32 counted = 0;
    for (i32 i = 0; i < std::min(color.GetDim(), 32); ++i) counted += IsBitSet(mask, i);
    // A limit of 0 or less means none: the colour stays, and the caller gets back a limit it
    // cannot exceed.
    limit = std::max(color.GetSum(), 100.0 * counted);
  } else if (color.GetSum() > limit) {
    color = ReduceInkTotal(color, limit, mask);
  }
  if (!round) return;
  // Rounding each ink alone can miss the rounded sum: three times 33.4 is 100.2, but the rounded
  // inks make 99. The loop below moves counted channels by 1 until the sum fits, here to 34, 33,
  // 33.
  const i64 target = static_cast<i64>(color.GetSum() + 0.5);
  for (i32 i = 0; i < color.GetDim(); ++i) color[i] = RoundHalfAway(color[i]);
  for (i32 i = 0; i < color.GetDim(); ++i) {
    const i64 sum = static_cast<i64>(color.GetSum());
    if (sum == target) break;
    if (i < 32 && IsBitSet(mask, i)) color[i] += sum < target ? 1 : -1;
    color[i] = std::clamp(color[i], 0.0, 100.0);
  }
  // Rounding may have lifted the sum above the limit, so the limit follows it.
  limit = RoundHalfAway(std::max(limit, color.GetSum()));
}
