#include "spot/SpotColorOptimizer.h"

#include <algorithm>

#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/inverse/InvColorTrafoBuilder.h"

namespace {

constexpr double kNoInk = 0.05;  // below this nothing is printed

// How much of its ink a channel prints, whatever its type counts.
double GetAmount(const BVVector& device, i32 channel) {
  return device.GetType() == kColorRGB ? (255 - device[channel]) / 2.55 : device[channel];
}

BVArray<i32> ListChannels(u32 mask, i32 count) {
  BVArray<i32> channels;
  for (i32 i = 0; i < count; ++i) {
    if (i >= 32 || (mask >> i & 1)) channels.Add(i);
  }
  return channels;
}

}  // namespace

void SpotColorOptimizer::SetProfile(const BVICCProfile* profile, i32 intent) {
  if (!profile) BVRaise(BVError::PtrInvalid, "SpotColorOptimizer", __LINE__);
  forward_ = profile->GetForwardTrafo(intent);
  inverse_ = profile->GetInverseTrafo(intent);
  if (!forward_ || !inverse_) {
    BVRaise(BVError::PtrInvalid, "SpotColorOptimizer", __LINE__, "the profile is no device's");
  }
}

void SpotColorOptimizer::SetOptions(u32 variableChannels, i32 deltaMethod, double absoluteTolerance,
                                    double relativeTolerance, i32 maxChannels) {
  variableChannels_ = variableChannels;
  difference_.SetMethod(deltaMethod);
  absoluteTolerance_ = absoluteTolerance;
  relativeTolerance_ = relativeTolerance;
  maxChannels_ = maxChannels;
}

SpotColorOptimizer::Candidate SpotColorOptimizer::Search(const BVVector& target,
                                                         const BVVector& start, u32 channels) {
  BVInvColorTrafoChannels search;
  search.SetDeltaMethod(difference_.GetMethod());
  search.SetRefTrafo(forward_.GetOrNull(), false);
  search.SetRefVector(start);
  search.SetChannels(ListChannels(channels, start.GetDim()));
  search.SetErrLimit(0.01);
  search.SetStartStep(0.05 * BVColors::GetValueRange(start.GetType()));
  const BVVector device = channels ? search.Apply(target) : start;
  return {device, difference_.CalcDelta(target, forward_->Apply(device))};
}

BVVector SpotColorOptimizer::OptimizeColor(const BVVector& target, const BVVector& start) {
  const u32 type = forward_->GetSrcType();
  const BVVector white = BVColors::GetWhite(type);
  BVVector first = start.GetDim() == white.GetDim()
                       ? start
                       : inverse_->Apply(ConvertColor(inverse_->GetSrcType(), target));
  first.SetType(type);
  u32 channels = 0;
  for (i32 i = 0; i < first.GetDim(); ++i) {
    if (i >= 32 || (variableChannels_ >> i & 1)) {
      channels |= i < 32 ? 1u << i : 0;
    } else {
      first[i] = white[i];
    }
  }
  Candidate best = Search(target, first, channels);
  const double allowed =
      std::max(absoluteTolerance_, best.error * (1 + std::max(relativeTolerance_, 0.0)));

  // Inks go one by one, the weakest first.
  for (;;) {
    BVArray<i32> used;
    for (const i32 i : ListChannels(channels, std::min(best.device.GetDim(), 32))) {
      if (GetAmount(best.device, i) > kNoInk) used.Add(i);
    }
    const bool mustGo = maxChannels_ > 0 && used.GetCount() > maxChannels_;
    if (used.GetCount() < 2 || (!mustGo && allowed <= best.error)) break;
    i32 gone = -1;
    Candidate fewer{BVVector(), 0};
    for (const i32 i : used) {
      BVVector without = best.device;
      without[i] = white[i];
      const Candidate candidate = Search(target, without, channels & ~(1u << i));
      if (gone >= 0 && candidate.error >= fewer.error) continue;
      gone = i;
      fewer = candidate;
    }
    if (!mustGo && fewer.error > allowed) break;
    best = fewer;
    channels &= ~(1u << gone);
  }
  return best.device;
}

BVMatrix SpotColorOptimizer::OptimizeColors(const BVMatrix& targets, const BVMatrix& starts,
                                            BVProgress* progress) {
  BVMatrix result(forward_->GetSrcDim(), targets.GetCols(), forward_->GetSrcType());
  for (i32 i = 0; i < targets.GetCols(); ++i) {
    if (progress) progress->SetProgress(double{1} * i / targets.GetCols());
    const BVVector start = i < starts.GetCols() ? starts.GetColumn(i) : BVVector();
    result.SetColumn(i, OptimizeColor(targets.GetColumn(i), start));
  }
  return result;
}

BVVector BVSpotColorSolver::Solve(BVSpotColorRule& rule, const BVSpotColor& color) {
  BVVector target = color.GetColor();
  if (!target.GetDim()) return BVVector();
  if (spotTrafo_) target = spotTrafo_->Apply(ConvertColor(spotTrafo_->GetSrcType(), target));
  target = ConvertColor(kColorLab, target);
  rule.targetCIEColor = target;
  if (!hasDevice_) return BVVector();

  optimizer_.SetOptions(rule.activeChannels, kDeltaE2000, rule.clipLimit, 0, 0);
  BVVector device = optimizer_.OptimizeColor(target);
  const i32 measured = measurements_ ? measurements_->FindItem(rule.GetName()) : -1;
  if (measured >= 0) {
    const BVSpotMeasurement& printed = measurements_->GetItem(measured);
    if (printed.device.GetDim() == device.GetDim() && printed.color.GetDim()) {
      BVColorOptimizer correction(kDeltaE2000);
      correction.SetTrafoAndResetCache(optimizer_.GetForwardTrafo(), false);
      BVVector start = printed.device, aim;
      start.SetType(device.GetType());
      device = correction.InvertColor(start, printed.color, target, aim);
    }
  }
  const BVVector reached = ConvertColor(kColorLab, optimizer_.GetForwardTrafo()->Apply(device));
  rule.SetOptimizedDstValue(device);
  rule.optimizedCIEColor = reached;
  rule.deltaE2000 =
      BVString::Format("%.2f", BVColorDifference(kDeltaE2000).CalcDelta(target, reached));
  return device;
}
