/*
 * Turns tones into tones by points, by a transform, or by a transform that points correct.
 * Whatever sets points or transform ends in UpdateCurve, which stores the difference between the
 * two as curves; Evaluate adds that to the transform again. BVGradationsTrafo puts one gradation
 * on each channel: Apply asks the gradations themselves, while pixels are read from a table that
 * the constructor fills.
 */
#include "match/Gradation.h"

#include <algorithm>
#include <limits>
#include <map>

#include "base/core/Error.h"
#include "base/io/FileSpec.h"
#include "base/settings/DataBase.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/NormTrafo.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileSettings.h"
#include "math/trafo/CloneScope.h"
#include "math/trafo/TrafoList.h"

namespace {

// Two points, 0 to 0 and 1 to 1: what goes in comes out.
constexpr const char* kIdentityPoints = "0 0 1 1";

}  // namespace

// Scales both axes to 0 to 1 by the range of the type's first channel, so y must be in the same
// unit as x.
void BVGradation::SetPoints(const BVVector& x, const BVVector& y, u32 type) {
  const double min = BVColors::GetChannelMin(type, 0), max = BVColors::GetChannelMax(type, 0);
  struct Sum {
    double total = 0;
    i32 count = 0;
  };
  std::map<double, Sum> sums;  // charts have their patches in any order
  for (i32 i = 0; i < x.GetDim(); ++i) {
    // Equal tones meet in one entry of the map, which also sorts them. For a range of 0 to 100,
    // the pairs 50 60 and 50 64 become the point 0.5 0.62.
    Sum& sum = sums[(x[i] - min) / (max - min)];
    sum.total += (y[i] - min) / (max - min);
    ++sum.count;
  }
  BVArray<double> newX, newY;
  for (const auto& [tone, sum] : sums) {
    newX.Add(tone);
    newY.Add(sum.total / sum.count);
  }
  SetPointList(newX, newY);
}

void BVGradation::ParsePoints(const BVString& text) {
  const BVArray<BVString> numbers = text.Split();
  BVArray<double> x, y;
  // A last number without a partner is ignored.
  for (i32 i = 0; i + 1 < numbers.GetCount(); i += 2) {
    const double next = numbers.GetAt(i).ToDouble();
    // The comparison is with the last point that was kept: of "0 0 0.5 0.6 0.4 0.7 1 1" the point
    // at 0.4 is left out.
    if (!x.IsEmpty() && next <= x.GetAt(x.GetCount() - 1)) continue;
    x.Add(next);
    y.Add(numbers.GetAt(i + 1).ToDouble());
  }
  SetPointList(x, y);
}

void BVGradation::SetPointList(const BVArray<double>& x, const BVArray<double>& y) {
  x_ = x;
  y_ = y;
  UpdateCurve();
}

void BVGradation::SetTrafo(const BVPtr<BVTrafo>& trafo) {
  trafo_ = trafo;
  UpdateCurve();
}

// Settings in the profile decide what is used: their points alone, or with "UseProfileTrafo" also
// the link. Without such settings the link is used, together with the points that the gradation
// has already.
void BVGradation::LoadFromProfile(const BVFileSpec& file) {
  if (file.DetectFileKind() != BVFileSpec::kProfile) {
    BVRaise(BVError::UndefProc, "BVGradation", __LINE__, file.GetPath().CStr());
  }
  BVICCProfile profile;
  profile.ReadFile(file);
  const BVPtr<BVDataBase> settings = GetProfileSettings(profile);
  const BVDataBase* own = settings ? settings->FindSubDataBase("Gradation") : nullptr;
  BVPtr<BVTrafo> trafo;
  if (!own || own->GetBool("UseProfileTrafo")) {
    // The link works on gray values, so it is wrapped to take and give 0 to 1.
    trafo = BVPtr<BVTrafo>(new BVTrafoList{BVNew<BVNorm2ColorTrafo>(kColorGray),
                                           profile.GetForwardTrafo(kIntentPerceptual),
                                           BVNew<BVColor2NormTrafo>(kColorGray)},
                           true);
  }
  // This must come before the points, as UpdateCurve subtracts what the transform gives at each of
  // them.
  trafo_ = trafo;
  if (own) {
    ParsePoints(own->GetString("Points", kIdentityPoints));
  } else {
    UpdateCurve();
  }
}

double BVGradation::GetTrafoValue(double x) const {
  return trafo_->Apply(BVVector(1, trafo_->GetSrcType(), x))[0];
}

void BVGradation::UpdateCurve() {
  constexpr i32 kEntries = 101;
  const i32 count = x_.GetCount();
  // Without points Evaluate does not read the curves, so old ones may stay.
  if (count < 1) return;
  BVVector x(count), y(count);
  for (i32 i = 0; i < count; ++i) {
    x[i] = x_.GetAt(i);
    // For a point 0.5 0.6 and a transform that gives 0.65 there, the difference is -0.05. `less_`
    // then holds 0.05 and `more_` nothing, and Evaluate gets 0.65 - 0.05 = 0.6.
    y[i] = y_.GetAt(i) - (trafo_ ? GetTrafoValue(x[i]) : 0);
  }
  more_.SetFromPoints(x, y, BVCurveLinearization::kSmooth, kEntries);
  if (!trafo_) return;
  less_.SetFromPoints(x, -y, BVCurveLinearization::kSmooth, kEntries);
}

double BVGradation::Evaluate(double x) const {
  const i32 count = x_.GetCount();
  double result = 0;
  if (count < 1) {
    result = GetTrafoValue(x);
  } else if (x < x_.GetAt(0)) {
    return 0;
  } else if (x > x_.GetAt(count - 1)) {
    result = y_.GetAt(count - 1);
  } else {
    result = more_.Apply(x) + (trafo_ ? GetTrafoValue(x) - less_.Apply(x) : 0);
  }
  return result > 0 ? std::min(result, 1.0) : 0;  // also for what is no number
}

u32 BVGradation::GetSrcType() const {
  return BVColors::GetNormColorType(1);
}

BVVector BVGradation::Apply(const BVVector& in) {
  BVVector result = in;
  result[0] = Evaluate(in[0]);
  return result;
}

// A gradation whose transform may be shared serves all threads itself. Otherwise a copy gets the
// cloned transform; null means that this one cannot be cloned.
BVPtr<BVTrafo> BVGradation::CloneForThread() {
  if (!trafo_) return BVPtr<BVTrafo>(this, false);
  const BVPtr<BVTrafo> clone = BVCloneScope().Clone(trafo_.Get());
  if (!clone) return nullptr;
  if (clone == trafo_) return BVPtr<BVTrafo>(this, false);
  BVPtr<BVGradation> copy = BVNew<BVGradation>(*this);
  copy->trafo_ = clone;
  return copy;
}

void BVGradation::LoadSettings(const BVDataBase& settings) {
  BVTrafo::LoadSettings(settings);
  ParsePoints(settings.GetString("Points", kIdentityPoints));
}

void BVGradation::SaveSettings(BVDataBase& settings) {
  BVTrafo::SaveSettings(settings);
  BVString points;
  for (i32 i = 0; i < x_.GetCount(); ++i) {
    // Six decimals are kept. Points whose x differ by less can become equal in the text, and
    // ParsePoints then keeps the first.
    points += BVString::Format(" %f %f", x_.GetAt(i), y_.GetAt(i));
  }
  settings.SetString("Points", points);
}

// Each channel gets 257 values. They are computed once, so a gradation that is changed later
// changes Apply but not the pixels. For Lab the table stays empty, which turns the fast paths off.
BVGradationsTrafo::BVGradationsTrafo(const BVArray<BVPtr<BVGradation>>& gradations, u32 type)
    : gradations_(gradations), type_(type) {
  if (type == kColorLab) return;
  for (const BVPtr<BVGradation>& gradation : gradations) {
    for (i32 i = 0; i <= kSteps + 1; ++i) {
      const double tone = double{1} * std::min(i, kSteps) / kSteps;
      tones_.Add(gradation ? gradation->Evaluate(tone) : tone);
    }
  }
}

// In 8 bits `kBetween` is 1, so each sample has its own entry. In 16 bits it is 257: the sample
// 1000 lies 229 / 257 of the way from entry 3 to entry 4.
template <class Sample>
void BVGradationsTrafo::ConvertSamples(i32 count, const Sample* const* src, Sample* const* dst,
                                       const i32* srcSteps, const i32* dstSteps) const {
  constexpr i32 kHighest = std::numeric_limits<Sample>::max(), kBetween = kHighest / kSteps;
  const double* tones = tones_.GetData();
  for (i32 channel = 0; channel < gradations_.GetCount(); ++channel, tones += kSteps + 2) {
    const Sample* from = src[channel];
    Sample* to = dst[channel];
    for (i32 i = 0; i < count; ++i, from += srcSteps[channel], to += dstSteps[channel]) {
      // The highest sample gives entry 255 and reads the one behind it too, which is why the last
      // is there twice.
      const double* const low = tones + *from / kBetween;
      const double part = double{1} * (*from % kBetween) / kBetween;
      *to = static_cast<Sample>((*low + (low[1] - *low) * part) * kHighest + 0.5);
    }
  }
}

void BVGradationsTrafo::ConvertFast8(i32 count, const u8* const* src, u8* const* dst,
                                     const i32* srcSteps, const i32* dstSteps, BVProgress*) {
  ConvertSamples(count, src, dst, srcSteps, dstSteps);
}

void BVGradationsTrafo::ConvertFast16(i32 count, const u16* const* src, u16* const* dst,
                                      const i32* srcSteps, const i32* dstSteps, BVProgress*) {
  ConvertSamples(count, src, dst, srcSteps, dstSteps);
}

u32 BVGradationsTrafo::GetSrcType() const {
  return type_ ? type_ : BVColors::GetNColorType(gradations_.GetCount());
}

// A colour with fewer channels than there are gradations uses the first ones.
BVVector BVGradationsTrafo::Apply(const BVVector& in) {
  BVVector result = NormalizeColor(in);
  for (i32 i = 0; i < result.GetDim(); ++i) {
    if (const BVGradation* gradation = gradations_.GetAt(i).GetOrNull()) {
      result[i] = gradation->Evaluate(result[i]);
    }
  }
  return DenormalizeColor(result, in.GetType());
}

u32 BVGradationsTrafo::GetParam(u32 index) {
  // Each result depends on its own channel alone.
  return index == kChannelwise ? 1 : BVTrafo::GetParam(index);
}

BVPtr<BVTrafo> BVGradationsTrafo::CloneForThread() {
  BVCloneScope scope;
  BVArray<BVPtr<BVGradation>> clones = gradations_;
  for (i32 i = 0; i < clones.GetCount(); ++i) {
    if (!clones.GetAt(i)) continue;
    const BVPtr<BVTrafo> clone = scope.Clone(clones.GetAt(i).Get());
    if (!clone) return nullptr;
    // The cast holds because a gradation clones itself only as a gradation.
    clones.ElementAt(i) = BVPtr<BVGradation>(static_cast<BVGradation*>(clone.Get()), false);
  }
  return BVNew<BVGradationsTrafo>(clones, type_);
}

// With a colour type the number of gradations must match its channels; without one any number will
// do, as it sets the channels.
BVPtr<BVTrafo> NewGradationsTrafo(const BVArray<BVPtr<BVGradation>>& gradations, u32 type) {
  if (std::none_of(gradations.begin(), gradations.end(), [](const auto& each) { return !!each; })) {
    return nullptr;
  }
  if (type && gradations.GetCount() != BVColors::GetChannelCount(type)) {
    BVRaise(BVError::DimMismatch, "BVGradation", __LINE__, "One gradation for each ink");
  }
  return BVNew<BVGradationsTrafo>(gradations, type);
}
