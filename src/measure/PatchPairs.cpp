/*
 * Pairs device values with colours by correlating the measured Lab values with those usual for the
 * device values. One search runs through the built-in charts for colours that come without device
 * values; the other tries several ways to pair two halves of a chart by patch names. Both keep the
 * candidate of the highest likeness, and on a tie the one tried first. Names only propose pairs,
 * and the colours decide among them.
 */
#include "measure/PatchPairs.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "chart/model/ColorChart.h"
#include "chart/model/ColorSet.h"
#include "chart/model/PredefinedCharts.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

// The correlation that a built-in chart, or pairs from halves of different size, must exceed.
// Halves of equal size do not use it: there the order as it stands sets the mark.
constexpr double kProof = 0.7;

// How well colours go with what is usual for their device values: above 0.85 for presses and
// displays that were measured, 0.8 for fifteen inks of any colour, below 0.2 for patches in another
// order.
double CalcLikeness(const BVMatrix& device, const BVMatrix& colors) {
  // Each row is centred on its own mean, but the sums run over all three rows, so a row that
  // varies widely counts more than a flat one. A constant offset or a common scale does not
  // matter.
  const BVMatrix usual = ConvertColors(kColorLab, device), lab = ConvertColors(kColorLab, colors);
  double together = 0, ofUsual = 0, ofLab = 0;
  for (i32 row = 0; row < 3; ++row) {
    const BVVector a = usual.GetRow(row), b = lab.GetRow(row);
    const double meanA = a.GetMean(), meanB = b.GetMean();
    for (i32 i = 0; i < a.GetDim(); ++i) {
      together += (a[i] - meanA) * (b[i] - meanB);
      ofUsual += (a[i] - meanA) * (a[i] - meanA);
      ofLab += (b[i] - meanB) * (b[i] - meanB);
    }
  }
  // Without variation on one side, as with a single patch, there is nothing to correlate; 0 avoids
  // dividing by zero and fails the proof.
  return ofUsual > 0 && ofLab > 0 ? together / std::sqrt(ofUsual * ofLab) : 0;
}

// Programs write A1, A01 and a1 for the same patch.
BVString GetPlainName(const BVString& name) {
  const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
  BVString plain;
  for (i32 i = 0; i < name.GetLength(); ++i) {
    // Looks at what was kept, not at the name, so that all leading zeros go: A001 becomes A1. In
    // A10 the zero follows a kept 1 and stays, and a lone 0 stays as no digit comes after it.
    const bool beginsNumber = plain.IsEmpty() || !isDigit(plain.GetAt(plain.GetLength() - 1));
    const bool isBeforeDigit = i + 1 < name.GetLength() && isDigit(name.GetAt(i + 1));
    if (!(name.GetAt(i) == '0' && beginsNumber && isBeforeDigit)) plain += name.GetAt(i);
  }
  return plain.ToUpper();
}

// Refers to its chart without owning it, so the chart must outlive it. The columns of `data` are
// numbered like the patches of the chart.
struct Half {
  const BVColorChart& chart;
  BVMatrix data;

  BVString GetName(i32 kind, i32 patch, bool isExact) const {
    const BVString name = chart.GetSampleInfo(kind, patch);
    return isExact ? name : GetPlainName(name);
  }
};

// The patches that have the same name in both halves. Where some are missing, mere numbers may
// have been counted anew.
BVPatchPairs FindByName(const Half& first, const Half& second, i32 kind, bool isExact) {
  const bool isComplete = first.data.GetCols() == second.data.GetCols();
  std::map<BVString, i32> places;
  for (i32 i = 0; i < second.data.GetCols(); ++i) {
    const BVString name = second.GetName(kind, i, isExact);
    // When a name occurs twice, emplace keeps the first patch and the later one gets no pair.
    if (isComplete || name.FilterChars("0123456789", true).GetLength() > 0) places.emplace(name, i);
  }
  BVPatchPairs pairs;
  for (i32 i = 0; i < first.data.GetCols(); ++i) {
    const auto place = places.find(first.GetName(kind, i, isExact));
    if (place == places.end()) continue;
    pairs.first.Add(i);
    pairs.second.Add(place->second);
    // Each patch of the second half is given away once; a repeated name in the first half finds
    // nothing the next time.
    places.erase(place);
  }
  return pairs;
}

}  // namespace

BVMatrix FindMeasuredChart(const BVMatrix& colors) {
  BVMatrix found;
  double best = kProof;
  for (i32 i = 1; i <= kPredefinedChartCount; ++i) {
    const BVMatrix device = CreatePredefinedChart(i);
    // Comparing counts and types first spares the colour conversion for charts that cannot match.
    if (device.GetCols() != colors.GetCols() || !BVColors::IsDeviceType(device.GetType())) continue;
    const double likeness = CalcLikeness(device, colors);
    if (likeness <= best) continue;
    best = likeness;
    found = device;
  }
  return found;
}

BVPatchPairs FindPatchPairs(const BVColorChart& chart, const BVColorChart& other) {
  const bool hasDevice = !chart.GetData(kClassDevice).IsEmpty();
  const Half first{chart, chart.GetData(hasDevice ? kClassDevice : kClassCIE)};
  const Half second{other, other.GetData(hasDevice ? kClassCIE : kClassDevice)};
  const auto calcLikeness = [&](const BVPatchPairs& pairs) {
    const BVMatrix a = SelectPatches(first.data, pairs.first),
                   b = SelectPatches(second.data, pairs.second);
    // CalcLikeness wants device values first, whichever chart they came from.
    return hasDevice ? CalcLikeness(a, b) : CalcLikeness(b, a);
  };
  // Some programs count patches anew, so that equal numbers need not mean the same patch.
  BVPatchPairs result;
  const i32 count = first.data.GetCols(), otherCount = second.data.GetCols();
  for (i32 i = 0; count == otherCount && i < count; ++i) {
    result.first.Add(i);
    result.second.Add(i);
  }
  // With equal counts the patches as they stand are the answer to beat, and they are returned even
  // when their likeness is low.
  double best = count == otherCount ? calcLikeness(result) : kProof;
  // Equal halves must pair completely, others by more than half of the smaller one: with 10 and 7
  // patches, at least 4 pairs.
  const i32 fewest = count == otherCount ? count : std::min(count, otherCount) / 2 + 1;
  for (const i32 kind : {BVChartInfo::kSampleName, BVChartInfo::kSampleID}) {
    for (const bool isExact : {true, false}) {
      const BVPatchPairs pairs = FindByName(first, second, kind, isExact);
      if (pairs.first.GetCount() < fewest) continue;
      const double likeness = calcLikeness(pairs);
      if (likeness <= best) continue;
      best = likeness;
      result = pairs;
    }
  }
  return result;
}
