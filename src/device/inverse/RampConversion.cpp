#include "device/inverse/RampConversion.h"

#include <algorithm>
#include <cmath>

#include "color/space/Colors.h"
#include "device/inverse/InvColorTrafo.h"
#include "math/fit/Spline.h"
#include "math/trafo/LimitTrafo.h"
#include "math/trafo/TrafoList.h"

namespace {

constexpr char kSource[] = "BVColorTrafoTools";

// Holds the inverse of a chain within limits, and gives it back as it was.
class LimitedInverse {
 public:
  explicit LimitedInverse(BVTrafo& chain)
      : inverse_(static_cast<BVInvColorTrafo*>(FindTrafo(&chain, BVInvColorTrafo::kClassName))),
        limit_(BVNew<BVLimitTrafo>()) {
    if (!inverse_) return;
    refVector_ = inverse_->GetRefVector();
    refWeight_ = inverse_->GetRefWeight();
    start_ = inverse_->GetStartVector();
    oldLimit_.Set(inverse_->GetLimitTrafo());
    inverse_->SetLimitTrafo(limit_.Get(), false);
  }
  ~LimitedInverse() {
    if (!inverse_) return;
    inverse_->SetLimitTrafo(oldLimit_.GetOrNull(), false);
    inverse_->SetStartVector(start_);
    inverse_->SetRefVector(refVector_);
    inverse_->SetRefWeight(refWeight_);
  }
  LimitedInverse(const LimitedInverse&) = delete;
  LimitedInverse& operator=(const LimitedInverse&) = delete;

  BVInvColorTrafo* Get() const { return inverse_; }
  BVLimitTrafo& GetLimit() const { return *limit_; }
  void PullTo(const BVVector& reference, double weight) {
    inverse_->SetRefVector(reference);
    inverse_->SetRefWeight(weight);
  }
  void Release() { inverse_->SetRefWeight(refWeight_); }

 private:
  BVInvColorTrafo* inverse_;  // null when there is none
  BVPtr<BVLimitTrafo> limit_;
  BVPtr<BVTrafo> oldLimit_;
  BVVector refVector_, start_;
  double refWeight_ = 0;
};

// Where the value between a and b may lie: in a box around both, grown by `reach`. Where the values
// before a and after b show that the ramp bends, the box ends sooner on that side.
void SetRampBounds(BVLimitTrafo& limit, const BVVector& a, const BVVector& b,
                   const BVVector& before, const BVVector& after, const BVVector& reach) {
  BVVector lower = a, upper = a;
  for (i32 i = 0; i < a.GetDim(); ++i) {
    const double r = reach[i], middle = (a[i] + b[i]) / 2;
    const double half = std::hypot(2 * r, b[i] - a[i]) / 2;
    lower[i] = middle - half;
    upper[i] = middle + half;
    const auto narrow = [&](double value, double beyond) {
      const double bend = value - beyond;
      if (bend > 0) lower[i] = std::max(lower[i], value - r * r / bend);
      if (bend < 0) upper[i] = std::min(upper[i], value - r * r / bend);
    };
    narrow(a[i], before[i]);
    narrow(b[i], after[i]);
  }
  BVColors::ClipColor(lower);
  BVColors::ClipColor(upper);
  limit.SetLimits(lower, upper);
}

}  // namespace

BVMatrix ApplyRamp(BVTrafo* trafo, const BVMatrix& ramp, double tolerance) {
  if (!trafo) BVRaise(BVError::ArgErr, kSource, __LINE__, "a ramp needs a transform");
  const i32 count = ramp.GetCols();
  if (count <= 2) return trafo->ApplyMatrix(ramp);
  i32 size = 3;
  while (size < count) size = 2 * size - 1;
  if (size == count) return ApplyRampByHalving(trafo, ramp, tolerance);
  return ResampleMatrixRows(ApplyRampByHalving(trafo, ResampleMatrixRows(ramp, size), tolerance),
                            count);
}

BVMatrix ApplyRampByHalving(BVTrafo* trafo, const BVMatrix& ramp, double tolerance) {
  if (!trafo) BVRaise(BVError::ArgErr, kSource, __LINE__, "a ramp needs a transform");
  const i32 count = ramp.GetCols();
  if (count <= 0) return BVMatrix();

  LimitedInverse limited(*trafo);
  BVInvColorTrafo* const inverse = limited.Get();
  BVArray<BVVector> results(count), values(count);  // values are those of the inverse itself
  const auto convert = [&](i32 i) {
    results[i] = trafo->Apply(ramp.GetColumn(i));
    values[i] = inverse ? inverse->GetLastResult() : results[i];
  };
  const BVColorDifference difference;
  const auto getDistance = [&](i32 i, i32 k) {
    return difference.CalcDelta(ramp.GetColumn(i), ramp.GetColumn(k));
  };
  const i32 last = count - 1;
  convert(0);
  if (last > 0) convert(last);
  const u32 type = values[0].GetType();
  const double range = BVColors::GetValueRange(type);
  // Two distances between device values stand in the pull towards the line: it counts in percent.
  const double pull = tolerance * (100 / range) * (100 / range);
  BVVector reach = (BVColors::GetMaximumColor(type) - BVColors::GetMinimumColor(type)) *
                   (getDistance(0, last) * 0.005);

  for (i32 step = last / 2; step > 0; step /= 2) {
    reach *= 0.5;
    for (i32 i = step; i + step < count; i += 2 * step) {
      const BVVector a = values[i - step], b = values[i + step];
      const BVVector before = i >= 3 * step ? (a + values[i - 3 * step]) * 0.5 : a;
      const BVVector after = i + 3 * step < count ? (b + values[i + 3 * step]) * 0.5 : b;
      SetRampBounds(limited.GetLimit(), a, b, before, after, reach);
      if (!inverse) {
        convert(i);
        results[i] = limited.GetLimit().Apply(results[i]);
        continue;
      }
      inverse->SetStartVector((a + b) * 0.5);
      convert(i);
      const double way = Distance(a, b), colorWay = getDistance(i - step, i + step);
      if (tolerance <= 0 || way <= 0 || colorWay <= 0) continue;
      // Again, drawn to the line between the neighbours: near to where it was, but farther from
      // the ends.
      const double place = ProjectOntoLine(a, b, values[i]) * (1 - 1.0 / step) + 0.5 / step;
      limited.PullTo((1 - place) * a + place * b, pull * way / colorWay / step);
      convert(i);
      limited.Release();
    }
  }

  BVMatrix out(results[0].GetDim(), count, results[0].GetType());
  for (i32 i = 0; i < count; ++i) out.SetColumn(i, results[i]);
  return out;
}

void SampleChannelCurves(BVTrafo& trafo, BVVectorLinearization& curves) {
  constexpr i32 kSamples = 256;
  const i32 channels = curves.GetChannelCount();
  for (i32 channel = 0; channel < channels; ++channel) {
    BVMatrix colors(channels, kSamples, trafo.GetSrcType());
    for (i32 i = 0; i < kSamples; ++i) colors.At(channel, i) = i / (kSamples - 1.0);
    curves.GetCurve(channel).SetValues(trafo.ApplyMatrix(colors).GetRow(channel));
  }
}
