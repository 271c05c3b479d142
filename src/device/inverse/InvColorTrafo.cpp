/*
 * Finds device values for colours by running the forward transform on trial values and minimising
 * the distance to the target. Invert prepares the target, takes a first guess, hands it to
 * Minimize and limits the result; the minimisers come back through CalcError, which limits a trial
 * before comparing its colour with the target. Target, weights and last error are members that one
 * step leaves for the next, so PrepareTarget has to run before an error is calculated.
 * BVInvColorTrafoEx takes its first guess from device values computed beforehand, which
 * BVFindNextColorTrafo looks up.
 */
#include "device/inverse/InvColorTrafo.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

#include "base/core/Error.h"
#include "chart/model/ColorSet.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/fit/Minimize.h"
#include "math/grid/GridPoints.h"
#include "math/trafo/CloneScope.h"

i32 BVInvColorTrafo::GetSrcDim() const {
  return ref_ ? ref_->GetDstDim(ref_->GetSrcDim()) : 0;
}

i32 BVInvColorTrafo::GetDstDim(i32 srcDim) const {
  return ref_ ? ref_->GetSrcDim() : 0;
}

u32 BVInvColorTrafo::GetSrcType() const {
  return ref_ ? ref_->GetDstType(ref_->GetSrcType()) : 0;
}

u32 BVInvColorTrafo::GetDstType(u32 srcType) const {
  return ref_ ? ref_->GetSrcType() : 0;
}

// The copy first points at the same transforms as this object, so both are replaced by clones. If
// either cannot be cloned the answer is null, not a copy that shares it.
BVPtr<BVTrafo> BVInvColorTrafo::CloneForThread() {
  BVCloneScope scope;
  const BVPtr<BVTrafo> forward = ref_ ? scope.Clone(ref_.Get()) : nullptr;
  const BVPtr<BVTrafo> limit = limit_ ? scope.Clone(limit_.Get()) : nullptr;
  if ((ref_ && !forward) || (limit_ && !limit)) return nullptr;
  BVPtr<BVInvColorTrafo> clone = Copy();
  if (!clone) return nullptr;
  clone->ref_ = forward;
  clone->limit_ = limit;
  return clone;
}

double BVInvColorTrafo::GetPrecision() const {
  return precision_ > 0 ? precision_ : 0.001 * BVColors::GetValueRange(GetDstType(0));
}

double BVInvColorTrafo::GetStartStep() const {
  return startStep_ > 0 ? startStep_ : 0.5 * BVColors::GetValueRange(GetDstType(0));
}

BVVector BVInvColorTrafo::Apply(const BVVector& in) {
  return Invert(in);
}

// With an approach the first search aims at the colour brought near. If that is missed by more
// than the limit, a second one aims at the colour as it came and starts where the first ended.
BVVector BVInvColorTrafo::Invert(const BVVector& color) {
  PrepareTarget(approach_ ? approach_->Apply(color) : color);
  BVVector found = Minimize(DeviceToParam(GetInitialGuess()));
  if (approach_ && lastError_ > errorLimit_) {
    // From elsewhere neighbours would end in different dips, which are seen as spots.
    constexpr double kShortStep = 0.05;
    PrepareTarget(color);
    // PrepareTarget sets both weights anew, so the far one has to be put in after it.
    hueWeight_ = farHueWeight_;
    // The field is saved, not GetStartStep(): a 0, which follows the range, must come back as 0.
    const double step = startStep_;
    startStep_ = kShortStep * BVColors::GetValueRange(GetDstType(0));
    found = Minimize(found);
    startStep_ = step;
  }
  lastResult_ = LimitDevice(ParamToDevice(found));
  return lastResult_;
}

BVVector BVInvColorTrafo::NewDeviceVector() const {
  return BVVector(GetDstDim(0), GetDstType(0));
}

BVVector BVInvColorTrafo::ApplyForward(const BVVector& device) {
  if (!ref_) BVRaise(BVError::PtrInvalid, "BVInvColorTrafo", __LINE__, "no forward transform");
  return ref_->Apply(device);
}

BVVector BVInvColorTrafo::LimitDevice(const BVVector& device) {
  BVVector result = limit_ ? limit_->Apply(device) : device;
  BVColors::ClipColor(result, precision_);
  return result;
}

void BVInvColorTrafo::PrepareTarget(const BVVector& color) {
  target_ = ConvertColor(GetSrcType(), color);
  if (BVColors::IsCIEType(target_.GetType())) {
    target_ = ConvertColor(difference_.GetWorkingType(kColorLab), target_);
  }
  // The formulas for colours that cannot be printed give up hue too easily. Orange must not keep
  // more of it: it would get spots.
  const i32 method = difference_.GetMethod();
  hueWeight_ = farHueWeight_ = 0;
  chromaWeight_ = 0;
  if (method == kDeltaPerceptual || method == kDeltaColorimetric || method == kDeltaSaturation) {
    const double turn = GetTurnFromYellow(target_[1], target_[2]);
    // A turn of 0.25 gives 3.5 * 0.125 = 0.44. With an approach its far weight becomes 3, where 20
    // * 0.25 is clamped; for a turn of -0.25 the clamp gives 0 and the far weight stays 0.44.
    hueWeight_ = 3.5 * std::pow(std::fabs(turn), 1.5);
    if (approach_) {
      farHueWeight_ = std::max(hueWeight_, std::clamp(20 * turn, 0.0, 3.0));
      hueWeight_ = std::min(hueWeight_, 1.0);
    }
    targetHue_ = StraightenHue(target_);
    // Between red and yellow the brightest colour would be paler than the one below it. Further
    // inks reach those colours.
    if (turn < 0 && turn > -0.5 && GetDstDim(0) <= 4) {
      // The sine is 0 at both ends of the interval, so the weight sets in without a jump. At -0.25
      // it peaks at 1.2, and the chroma difference counts 2.2 times.
      chromaWeight_ = 1.2 * std::sin(-2 * std::numbers::pi * turn);
    }
  }
  targetChroma_ = neutralSaving_ != chromaticSaving_ ? ConvertColor(kColorLCh, target_)[1] : 0;
}

BVVector BVInvColorTrafo::GetInitialGuess() {
  return LimitDevice(ConvertColor(GetDstType(0), start_.GetDim() ? start_ : target_));
}

double BVInvColorTrafo::CalcDeviceError(BVVector& difference, BVVector& device) {
  device = LimitDevice(device);
  return CalcLimitedError(difference, device);
}

// What one search has found out. Limits lead many of its places to device values that it knows.
class BVInvColorTrafo::Tries {
 public:
  struct Try {
    BVVector device, difference;
    double error = 0;
  };

  // Registers itself with the inverse, and the destructor takes it out again. So the table lives
  // as long as one Minimize, whichever way that returns; the errors hold for one target and must
  // not survive it.
  explicit Tries(Tries*& held) : held_(held) { held_ = this; }
  ~Tries() { held_ = nullptr; }
  Tries(const Tries&) = delete;
  Tries& operator=(const Tries&) = delete;

  // Where a device value belongs: it stands there, or another does that gives way.
  Try& GetPlace(const BVVector& device) {
    u64 hash = 0;
    for (const double value : device) {
      // A double such as 50 has zeros in its low bits, and the product keeps them there. The shift
      // brings the high half down, since the remainder by 64 looks at the lowest six bits alone.
      hash = (hash ^ std::bit_cast<u64>(value)) * 0x9E3779B97F4A7C15;
      hash ^= hash >> 32;
    }
    return tries_[hash % kCount];
  }

 private:
  static constexpr u64 kCount = 64;

  Tries*& held_;
  Try tries_[kCount];
};

double BVInvColorTrafo::CalcLimitedError(BVVector& difference, const BVVector& device) {
  if (!tries_) return CompareWithTarget(difference, device);
  Tries::Try& known = tries_->GetPlace(device);
  // A fresh entry holds an empty vector, which equals no device value of a search. The device
  // value is stored last, as it marks the entry as filled.
  if (!(known.device == device)) {
    known.error = CompareWithTarget(known.difference, device);
    known.device = device;
  }
  difference = known.difference;
  return known.error;
}

// Extra demands are appended to the difference as further components and joined to the error by
// the root of the sum of squares: 3 and 4 give 5. Which parts are added depends on the target and
// the settings, not on the value tried, so the vector keeps its length during a search.
double BVInvColorTrafo::CompareWithTarget(BVVector& difference, const BVVector& device) {
  BVVector color = ApplyForward(device);
  if (color.GetType() != target_.GetType()) color = ConvertColor(target_.GetType(), color);
  difference = difference_.CalcDeltaVector(target_, color);
  // Whatever it comes out like: a weight that depends on that has dips, which are spots in orange.
  if (chromaWeight_ > 0 && target_.GetType() == kColorLcs) difference[1] *= 1 + chromaWeight_;
  double error = difference_.CalcNorm(difference);
  const auto add = [&](double part) {
    difference.InsertAt(difference.GetDim(), part);
    error = std::hypot(error, part);
  };
  if (hueWeight_ > 0 && target_.GetType() == kColorLcs) {
    add(hueWeight_ * CalcHueDifference(targetHue_, StraightenHue(color)));
  }
  if (chromaticSaving_ > 0 && device.GetDim() > 3) error = SaveInk(error, device);
  if (refWeight_ > 0 && device.GetDim() == refVector_.GetDim()) {
    add(Distance(device, refVector_) * refWeight_);
  }
  return error;
}

// Near the target the amount of ink counts, farther away the colour alone.
double BVInvColorTrafo::SaveInk(double error, const BVVector& device) const {
  // Ink and colour error are blended by the cube of error / (2 * weight). With weight 1, error 2,
  // a mean ink of 50 and an error limit of 0.1, part is 0.5 and the result 0.6 * 0.5 + 0.5 * 2 =
  // 1.3. An exact match still costs the error limit plus its ink, so the search goes on to less
  // ink.
  double weight = chromaticSaving_;
  if (neutralSaving_ != chromaticSaving_) {
    const double inks = (refVector_.GetDim() > 3 ? refVector_ : device).GetMin(0, 2);
    // The chromatic weight takes over as both the chroma and the least of the first three inks
    // approach 10. A chroma of 5 with 20 as the least ink gives 0.5.
    const double part = std::clamp(std::min(inks, targetChroma_) / 10, 0.0, 1.0);
    weight = (1 - part) * neutralSaving_ + part * chromaticSaving_;
  }
  // The blend below divides by the weight, which can be 0 if neutral colours are to save nothing.
  if (weight <= 0) return error;
  const double size = std::pow(error / (2 * weight), 3), part = size / (size + 1);
  return (device.GetMean() * weight * 0.01 + errorLimit_) * (1 - part) + part * error;
}

double BVInvColorTrafo::CalcError(BVVector& residuals, BVVector& parameters) {
  return CalcDeviceError(residuals, parameters);
}

// A cone that widens towards the dark: a target 3 darker than the black may be almost 4 off in a
// and b, one of equal lightness less than 1. Without a black colour the test is off.
bool BVInvColorTrafo::IsBlack() const {
  if (!blackColor_.GetDim()) return false;
  const BVVector d = ConvertColor(kColorLab, target_) - ConvertColor(kColorLab, blackColor_);
  return d[0] <= 0 && std::hypot(d[1], d[2]) + d[0] < 1;
}

// Goes from cheap to thorough and stops once the error limit is met: the start itself, Newton's
// method, the same from mid-range, then pattern searches. Each way out leaves in lastError_ the
// error of the vector returned.
BVVector BVInvColorTrafo::Minimize(const BVVector& start) {
  const Tries tries(tries_);
  BVVector x = start, residuals;
  if (IsBlack()) {
    const u32 type = x.GetType();
    x = blackDevice_.GetType() == type ? blackDevice_
                                       : BVColors::GetBlack(type, BVColors::kFourInks);
    lastError_ = CalcError(residuals, x);
    return x;
  }
  lastError_ = CalcError(residuals, x);
  if (lastError_ <= errorLimit_) return x;

  // Most colours can be reached, and slopes lead there. To come much nearer than is asked for costs
  // a step or two, and makes tables smoother.
  const double precision = GetPrecision(), rho = GetRho();
  const double range = BVColors::GetValueRange(GetDstType(0));
  double step = GetStartStep();
  BVMinimizeNewton quick;
  quick.SetPrecision(precision);
  quick.SetErrorLimit(0.1 * errorLimit_);
  quick.SetStartStep(std::min(step, 0.1 * range));
  lastError_ = quick.Minimize(*this, x);
  if (lastError_ <= errorLimit_) return x;
  // Slopes may end in a dip far from the colour: then those from the middle of the range are tried.
  constexpr double kFar = 1;
  if (lastError_ > kFar && step > 0.1 * range) {
    BVVector other = x;
    other.Fill(0.5 * range);
    const double error = quick.Minimize(*this, other);
    if (error < lastError_) {
      lastError_ = error;
      x = other;
    }
  }
  if (lastError_ <= errorLimit_) return x;

  BVMinimizeHookePlus search;
  search.SetPrecision(precision);
  search.SetErrorLimit(errorLimit_);
  // From a near start the pattern search runs if Newton's method met bends, or if the error is
  // between 3 and 30 times the limit, which is 0.3 to 3 for a limit of 0.1. Otherwise the result
  // stands.
  if (step <= 0.25 * range && x.GetDim() <= BVMinimizeNewton::kMostParameters) {
    const bool isNear = lastError_ > 3 * errorLimit_ && lastError_ <= 30 * errorLimit_;
    if (!quick.HasMetBends() && !isNear) return x;
    search.SetRho(rho);
    search.SetStartStep(std::max(0.01 * range, 0.25 * step));
    lastError_ = search.Minimize(*this, x);
    return x;
  }
  // From a start that says little about the place: a coarse search, whose steps shrink quickly, and
  // a fine one.
  search.SetRho(rho * rho);
  search.SetStartStep(step);
  lastError_ = search.Minimize(*this, x);
  if (lastError_ <= errorLimit_) return x;
  // std::clamp needs its bounds in order, and precision may exceed half the step. With a step of
  // 50 and a precision of 0.1, an error of 2 gives a step of 10, and one of 20 is held to 25.
  const auto [least, most] = std::minmax({precision, step * 0.5});
  step = std::clamp(5 * lastError_, least, most);
  search.SetRho(rho);
  search.SetStartStep(step);
  lastError_ = search.Minimize(*this, x);
  return x;
}

// Emptied first, so that after a null transform the source type is that of an empty matrix, by
// which BVInvColorTrafoEx sees that nothing is prepared. The delta method has to be set before:
// surface colours and threshold depend on it.
void BVFindNextColorTrafo::Init(BVTrafo* forward, i32 gridCode, i32 surfaceCode) {
  gridDevice_.Clear();
  surfaceDevice_.Clear();
  surfaceColors_.Clear();
  gridSteps_ = surfaceSteps_ = 0;
  threshold_ = 0;
  tree_.SetPoints(BVMatrix());
  if (!forward) return;
  BuildGrid(forward, gridCode);
  BuildSurface(forward, surfaceCode);
  const u32 type = forward->GetSrcType();
  const double range = difference_.CalcDelta(forward->Apply(BVColors::GetWhite(type)),
                                             forward->Apply(BVColors::GetBlack(type)));
  threshold_ = 2 * range / (gridSteps_ + 1);
}

void BVFindNextColorTrafo::BuildGrid(BVTrafo* forward, i32 code) {
  if (!forward) return;
  gridSteps_ = CalcGridPoints(forward->GetSrcDim(), code);
  gridDevice_ = MakeGridPatches(forward->GetSrcType(), gridSteps_);
  const BVMatrix colors = forward->ApplyMatrix(gridDevice_);
  // The tree compares coordinates, so the colours must be in a rectangular space; a hue angle
  // would put neighbours apart.
  tree_.SetPoints(ConvertColors(BVColors::GetRectangularType(colors.GetType(), kColorLab), colors));
}

void BVFindNextColorTrafo::BuildSurface(BVTrafo* forward, i32 code) {
  if (!forward) return;
  surfaceSteps_ = CalcGridPoints(forward->GetSrcDim(), code);
  surfaceDevice_ = MakeSurfacePatches(forward->GetSrcType(), surfaceSteps_);
  const BVMatrix colors = forward->ApplyMatrix(surfaceDevice_);
  const u32 type = BVColors::GetRectangularType(colors.GetType(), kColorLab);
  surfaceColors_ = ConvertColors(difference_.GetWorkingType(type), colors);
}

// The nearest grid colour settles the matter if its device value lies inside the range on each
// channel, or if it is within the threshold. Otherwise the surface colours are gone through one by
// one.
BVVector BVFindNextColorTrafo::Apply(const BVVector& in) {
  const BVMatrix points = tree_.GetPoints();
  if (points.IsEmpty()) BVRaise(BVError::PtrInvalid, "BVFindNextColorTrafo", __LINE__);
  tree_.FindNearest(ConvertColor(points.GetType(), in));
  const i32 nearest = tree_.GetResults().GetAt(0);
  BVVector device = gridDevice_.GetColumn(nearest);
  lastSteps_ = gridSteps_;
  const u32 type = device.GetType();
  if (!BVColors::IsDeviceType(type) || (device.GetMin() > BVColors::GetChannelMin(type, 0) &&
                                        device.GetMax() < BVColors::GetChannelMax(type, 0))) {
    return device;
  }
  const BVVector color = ConvertColor(surfaceColors_.GetType(), in);
  double least = difference_.CalcDelta(color, points.GetColumn(nearest));
  if (least <= threshold_) return device;
  // Out of the device's range: what comes closest lies on the surface.
  i32 best = -1;
  for (i32 i = 0; i < surfaceColors_.GetCols(); ++i) {
    const double distance = difference_.CalcDelta(color, surfaceColors_.GetColumn(i));
    if (distance < least) {
      least = distance;
      best = i;
    }
  }
  if (best < 0) return device;
  lastSteps_ = surfaceSteps_;
  return surfaceDevice_.GetColumn(best);
}

void BVInvColorTrafoEx::SetRefTrafo(BVTrafo* trafo, bool takeOver) {
  search_.Init(nullptr, 0, 0);
  BVInvColorTrafo::SetRefTrafo(trafo, takeOver);
}

void BVInvColorTrafoEx::PrepareStartSearch(i32 gridCode) {
  search_.SetDeltaMethod(difference_.GetMethod());
  search_.Init(ref_.GetOrNull(), gridCode, -1);
}

BVPtr<BVTrafo> BVInvColorTrafoEx::CloneForThread() {
  // The search is made once, and its points are shared.
  if (ref_ && !search_.GetSrcType() && !start_.GetDim()) PrepareStartSearch(0);
  return BVInvColorTrafo::CloneForThread();
}

BVVector BVInvColorTrafoEx::GetInitialGuess() {
  if (start_.GetDim()) {
    SetStartStep(0);
    return LimitDevice(ConvertColor(GetDstType(0), start_));
  }
  if (!search_.GetSrcType()) PrepareStartSearch(0);
  const BVVector device = search_.Apply(target_);
  if (search_.GetLastSteps() > 2) {
    // Three quarters of the distance between two points: 9 steps on a range of 100 lie 12.5 apart
    // and give 9.375.
    SetStartStep(0.75 * BVColors::GetValueRange(GetDstType(0)) / (search_.GetLastSteps() - 1));
  }
  return device;
}
