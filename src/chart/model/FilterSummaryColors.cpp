/*
 * Picks from a measured chart the patches that best stand for classes such as paper, solid inks,
 * tints and near neutral, and works out how far they are from a reference or from other measured
 * sets. Compute runs the patches through an Evaluator, which holds the state of one patch at a
 * time, and AddCandidate keeps the best one for a class and ink mask. The winners are then
 * compared and sorted. The getters read these records by their place, so they depend on Compute
 * having run.
 */
#include "chart/model/FilterSummaryColors.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>

#include "base/core/Sort.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ToneValue.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/linear/PointSet.h"
#include "math/linear/Statistics.h"

namespace {

using Info = BVFilterSummaryColors::ColorInfo;
using F = BVColorFlags;

constexpr double kUnknown = std::numeric_limits<double>::quiet_NaN();

struct ClassRule {
  const char* name;
  u32 required;          // all of these flags
  double leastInk;       // in total
  bool hasRecordPerInk;  // else one for the whole chart
  bool needsDifferences;
};
// The place in the table is the class number, and the switch in IsOfClass relies on it; the
// assertion below checks the length, not the order. Entry 0 is a filler that Compute skips. The
// sums of 299.9 and 399.9 leave a little room below three or four full inks.
constexpr ClassRule kRules[] = {
    {"", 0, 0, false, false},
    {"Substrate", F::Paper, 0, false, false},
    {"Maximum", 0, 0, false, true},
    {"Full Primary", F::FullPrimary, 0, true, false},
    {"Full (CMY) Secondary", F::CMYOnly | F::AllAtLimits | F::TwoInksNoBlack, 0, true, false},
    {"Max. Primary", F::OneInk, 0, false, true},
    {"Max. (CMY) Secondary", F::CMYOnly | F::TwoInksNoBlack, 0, false, true},
    {"Highlight", F::OneInk, 0, true, false},
    {"Midtone", F::OneInk, 0, true, false},
    {"Near Neutral", F::CMYOnly, 0, false, false},
    {"CMY Black", F::CMYOnly | F::AllAtLimits, 299.9, false, false},
    {"CMYK Black", F::CMYKOnly | F::AllAtLimits, 399.9, false, false},
    {"Max. Duplex", F::TwoInksWithBlack, 0, false, true},
    {"Max. Triplex", F::ThreeInksWithBlack, 0, false, true},
};
static_assert(std::size(kRules) == BVFilterSummaryColors::kClassCount);

// Keeps the sign: after -3 a 2 changes nothing. An unknown value fails the comparison and is
// passed over, but an unknown `largest` would never be replaced either, so it has to start as a
// number.
void KeepLarger(double& largest, double value) {
  if (std::fabs(value) > std::fabs(largest)) largest = value;
}

}  // namespace

// What a chart says about one patch.
class BVFilterSummaryColors::Evaluator {
 public:
  explicit Evaluator(const BVFilterSummaryColors& chart)
      : chart_(chart),
        device_(chart.GetData(kClassDevice)),
        cie_(chart.GetData(kClassCIE)),
        difference_(chart.method_) {
    isRGB_ = device_.GetType() == kColorRGB;
    inks_ = isRGB_ ? ConvertColors(kColorCMY, device_) : device_;
  }

  i32 GetCount() const { return device_.GetCols(); }

  // Has to come before IsOfClass and GetMask, which read what it stores. A reference takes
  // precedence over the sets.
  void SetPatch(i32 patch) {
    patch_ = patch;
    color_ = inks_.GetColumn(patch);
    flags_ = GetColorFlags(color_, 0.01);
    hasDifferences_ = !chart_.reference_.IsEmpty() || !chart_.sets_.IsEmpty();
    // Differences are stored negated because the lowest score wins: sets at 2 and 5 give -5, the
    // largest deviation. Without a reference and sets it stays 0, and in AddCandidate the first
    // patch then keeps the class.
    deviation_ = 0;
    if (!chart_.reference_.IsEmpty()) {
      deviation_ = -difference_.CalcDelta(GetReference(), GetValue(patch));
    } else {
      for (const BVMatrix& set : chart_.sets_) {
        deviation_ =
            std::min(deviation_, -difference_.CalcDelta(set.GetColumn(patch), GetValue(patch)));
      }
    }
  }

  // Whether the patch belongs to a class, and how well it stands for it: the lowest score wins.
  bool IsOfClass(i32 colorClass, double& score) const {
    const ClassRule& rule = kRules[colorClass];
    if ((flags_ & rule.required) != rule.required) return false;
    if (rule.needsDifferences && !hasDifferences_) return false;
    if (rule.leastInk > 0 && color_.GetSum() < rule.leastInk) return false;
    score = deviation_;
    switch (colorClass) {
      case kHighlight:
        return IsTint(2, 0.9, 10.1, score);
      case kMidtone:
        return IsTint(50, 29.9, 70.1, score);
      case kNearNeutral: {
        if (color_.GetDim() < 3) return false;
        const double balance = isRGB_ ? 50 : 40;  // inks look neutral with more cyan
        score = std::hypot(color_[0] - 50, color_[1] - balance, color_[2] - balance);
        // The score is the distance from 50/40/40, or from 50/50/50 for RGB: inks of 60/40/40
        // score 10, while 80/40/40 is out at 30.
        return score <= 25.1;
      }
    }
    return true;
  }

  u32 GetMask() const { return GetInkMask(color_); }

  // Sets the patch again, because the loop in Compute has left the evaluator at the last one. With
  // both a reference and sets, CompareSets comes second, and where it finds paper and solid its
  // differences replace the others.
  void Compare(Info& info) {
    SetPatch(static_cast<i32>(info.patch));
    info.className = GetClassName(info.colorClass);
    if (!chart_.reference_.IsEmpty()) CompareWithReference(info);
    if (!chart_.sets_.IsEmpty()) CompareSets(info);
  }

 private:
  BVVector GetValue(i32 patch) const { return cie_.GetColumn(patch); }
  BVVector GetReference() const { return chart_.reference_.GetColumn(patch_); }

  bool IsTint(double ideal, double lowest, double highest, double& score) const {
    const double value = color_.GetMax();
    score = std::fabs(value - ideal);
    return value >= lowest && value <= highest;
  }

  double CalcSecond(const BVVector& a, const BVVector& b) const {
    if (chart_.method_ == kDeltaE76) return BVColorDifference(kDeltaH).CalcDelta(a, b);
    const BVVector parts = difference_.CalcDeltaVector(a, b);
    return parts.GetDim() > 2 ? parts[2] : kUnknown;
  }
  double CalcThird(const BVVector& a, const BVVector& b) const {
    return -BVColorDifference(kDeltaL).CalcDelta(a, b);
  }

  void CompareWithReference(Info& info) const {
    const BVVector value = GetValue(patch_), reference = GetReference();
    info.difference = difference_.CalcDelta(value, reference);
    info.secondDifference = CalcSecond(value, reference);
    if (device_.GetType() == kColorCMYK) info.thirdDifference = CalcThird(value, reference);
  }

  void CompareSets(Info& info) const {
    // Not by way of a spectrum: one made up for a solid ink lacks whole colours, which are
    // endlessly dense.
    const auto getDensities = [](const BVVector& color) {
      return ConvertColor(kColorCMYKDensity, color);
    };
    const BVVector value = GetValue(patch_), densities = getDensities(value);
    const u32 type = device_.GetType();
    // In CMYK the largest ink decides; for other types it is the highest of the measured
    // densities. The limit on the next line keeps the channel within the device rows: for RGB a
    // fourth density that is highest becomes channel 2.
    i32 channel = type == kColorCMYK ? color_.GetMaxIndex() : densities.GetMaxIndex();
    channel = std::min(channel, device_.GetRows() - 1);
    const i32 paper = FindNearestColumn(device_, BVColors::GetWhite(type));
    const i32 solid = FindNearestColumn(device_, BVColors::GetChannelDisplayColor(type, channel));
    if (paper < 0 || solid < 0) return;
    const BVVector paperValue = GetValue(paper), solidValue = GetValue(solid);
    info.density = densities[channel] - getDensities(paperValue)[channel];
    info.toneValue = CalcToneValue(paperValue, solidValue, value, channel);

    // KeepLarger cannot get away from an unknown start, so the three begin at zero here.
    info.difference = info.secondDifference = info.thirdDifference = 0;
    RunningStatistics first, second, third, density, toneValue;
    for (const BVMatrix& set : chart_.sets_) {
      // Paper and solid come from the same set as the patch, so density and tone value are
      // relative to that set's own paper. The sets need their patches in the order of the chart.
      const BVVector x = set.GetColumn(patch_), p = set.GetColumn(paper), s = set.GetColumn(solid);
      const double d = difference_.CalcDelta(x, value), g = CalcSecond(x, value);
      const double e = CalcThird(x, value);
      KeepLarger(info.difference, d);
      KeepLarger(info.secondDifference, g);
      KeepLarger(info.thirdDifference, e);
      first.Add(d);
      second.Add(g);
      third.Add(e);
      density.Add(getDensities(x)[channel] - getDensities(p)[channel]);
      toneValue.Add(CalcToneValue(p, s, x, channel));
    }
    info.differenceDeviation = first.GetStdDev();
    info.secondDeviation = second.GetStdDev();
    info.thirdDeviation = third.GetStdDev();
    info.densityDeviation = density.GetStdDev();
    info.toneValueDeviation = toneValue.GetStdDev();
  }

  const BVFilterSummaryColors& chart_;
  BVMatrix device_, cie_, inks_;  // inks are the device values, RGB as CMY
  BVColorDifference difference_;
  bool isRGB_ = false, hasDifferences_ = false;
  i32 patch_ = 0;
  BVVector color_;
  u32 flags_ = 0;
  double deviation_ = 0;
};

BVFilterSummaryColors::ColorInfo::ColorInfo()
    : difference(kUnknown),
      differenceDeviation(kUnknown),
      secondDifference(kUnknown),
      secondDeviation(kUnknown),
      thirdDifference(kUnknown),
      thirdDeviation(kUnknown),
      density(kUnknown),
      densityDeviation(kUnknown),
      toneValue(kUnknown),
      toneValueDeviation(kUnknown) {}

// Choosing comes first and comparing after, so the full statistics are worked out for the winners
// alone. The sort moves the records, so numbers handed to the getters refer to the sorted order
// and may mean other records after another Compute.
void BVFilterSummaryColors::Compute() {
  records_.RemoveAll();
  Evaluator evaluator(*this);
  for (i32 patch = 0; patch < evaluator.GetCount(); ++patch) {
    evaluator.SetPatch(patch);
    for (i32 colorClass = 1; colorClass < kClassCount; ++colorClass) {
      ColorInfo info;
      if (!evaluator.IsOfClass(colorClass, info.score)) continue;
      info.patch = static_cast<u32>(patch);
      info.colorClass = colorClass;
      // A mask of 0 lets all patches of a class compete for one record. Otherwise full cyan and
      // full magenta get one each.
      info.inkMask = kRules[colorClass].hasRecordPerInk ? evaluator.GetMask() : 0;
      AddCandidate(info);
    }
  }
  for (i32 i = 0; i < records_.GetCount(); ++i) evaluator.Compare(records_[i]);
  BVSortArrayClass<ColorInfo>(&records_).ShellSort();
}

// There is at most one record for a pair of class and mask, so the search can end at the first
// match. An equal score leaves the record as it is, and the patch that comes first in the chart
// wins.
void BVFilterSummaryColors::AddCandidate(const ColorInfo& candidate) {
  for (i32 i = 0; i < records_.GetCount(); ++i) {
    const ColorInfo& info = records_.GetAt(i);
    if (info.colorClass != candidate.colorClass || info.inkMask != candidate.inkMask) continue;
    if (info.score > candidate.score) records_[i] = candidate;
    return;
  }
  records_.Add(candidate);
}

const BVFilterSummaryColors::ColorInfo* BVFilterSummaryColors::Find(i32 record) const {
  return record >= 0 && record < records_.GetCount() ? &records_.GetAt(record) : nullptr;
}

i32 BVFilterSummaryColors::GetPatchIndex(i32 record) const {
  const ColorInfo* info = Find(record);
  return info ? static_cast<i32>(info->patch) : -1;
}

i32 BVFilterSummaryColors::GetClass(i32 record) const {
  const ColorInfo* info = Find(record);
  return info ? info->colorClass : -1;
}

// `method` selects among stored values and calculates nothing; whatever is not kDeltaH or kDeltaL
// gets the main difference, made with the chart's own method.
double BVFilterSummaryColors::GetDifference(i32 record, i32 method) const {
  const ColorInfo* info = Find(record);
  if (!info) return kUnknown;
  return method == kDeltaH   ? info->secondDifference
         : method == kDeltaL ? info->thirdDifference
                             : info->difference;
}

double BVFilterSummaryColors::GetStatistic(i32 record, i32 statistic) const {
  const ColorInfo* info = Find(record);
  if (!info) return kUnknown;
  switch (statistic) {
    case kDifferenceDeviation:
      return info->differenceDeviation;
    case kSecondDeviation:
      return info->secondDeviation;
    case kThirdDeviation:
      return info->thirdDeviation;
    case kDensity:
      return info->density;
    case kDensityDeviation:
      return info->densityDeviation;
    case kToneValue:
      return info->toneValue;
    case kToneValueDeviation:
      return info->toneValueDeviation;
    default:
      return kUnknown;
  }
}

// The record leads to a patch number, which picks the column from the data of the given type. An
// unknown record gives -1 and so an empty vector, as does data with too few columns.
BVVector BVFilterSummaryColors::GetColor(i32 record, u32 type) const {
  const i32 patch = GetPatchIndex(record);
  const BVMatrix data = GetData(type);
  return patch >= 0 && patch < data.GetCols() ? data.GetColumn(patch) : BVVector();
}

BVString BVFilterSummaryColors::GetClassName(i32 colorClass) {
  return colorClass > 0 && colorClass < kClassCount ? kRules[colorClass].name : "";
}
