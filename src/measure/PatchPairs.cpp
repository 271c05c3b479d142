#include "measure/PatchPairs.h"

#include <cmath>
#include <map>

#include "chart/model/ColorChart.h"
#include "chart/model/ColorSet.h"
#include "chart/model/PredefinedCharts.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

// How well colours go with what is usual for their device values: above 0.85 for presses and
// displays that were measured, 0.8 for fifteen inks of any colour, below 0.2 for patches in another
// order.
double CalcLikeness(const BVMatrix& device, const BVMatrix& colors) {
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
  return ofUsual > 0 && ofLab > 0 ? together / std::sqrt(ofUsual * ofLab) : 0;
}

// Where the patches of a chart stand in another one with the same names; nothing when some name is
// missing or stands twice.
BVArray<i32> FindByName(const BVColorChart& wanted, const BVColorChart& other, i32 kind,
                        i32 count) {
  std::map<BVString, i32> places;
  for (i32 i = 0; i < count; ++i) places.emplace(other.GetSampleInfo(kind, i), i);
  BVArray<i32> found;
  for (i32 i = 0; i < count; ++i) {
    const auto place = places.find(wanted.GetSampleInfo(kind, i));
    if (place == places.end()) return {};
    found.Add(place->second);
    places.erase(place);
  }
  return found;
}

}  // namespace

BVMatrix FindMeasuredChart(const BVMatrix& colors) {
  constexpr double kProof = 0.7;
  BVMatrix found;
  double best = kProof;
  for (i32 i = 1; i <= kPredefinedChartCount; ++i) {
    const BVMatrix device = CreatePredefinedChart(i);
    if (device.GetCols() != colors.GetCols() || !BVColors::IsDeviceType(device.GetType())) continue;
    const double likeness = CalcLikeness(device, colors);
    if (likeness <= best) continue;
    best = likeness;
    found = device;
  }
  return found;
}

BVMatrix PairPatches(const BVColorChart& chart, const BVColorChart& other) {
  const bool hasDevice = !chart.GetData(kClassDevice).IsEmpty();
  const BVMatrix first = chart.GetData(hasDevice ? kClassDevice : kClassCIE);
  const BVMatrix second = other.GetData(hasDevice ? kClassCIE : kClassDevice);
  if (first.GetCols() != second.GetCols()) return second;
  const auto calcLikeness = [&](const BVMatrix& colors) {
    return hasDevice ? CalcLikeness(first, colors) : CalcLikeness(colors, first);
  };
  // Some programs count patches anew, so that equal numbers need not mean the same patch.
  BVMatrix result = second;
  double best = calcLikeness(second);
  for (const i32 kind : {BVChartInfo::kSampleName, BVChartInfo::kSampleID}) {
    const BVArray<i32> places = FindByName(chart, other, kind, first.GetCols());
    if (places.IsEmpty()) continue;
    const BVMatrix paired = SelectPatches(second, places);
    const double likeness = calcLikeness(paired);
    if (likeness <= best) continue;
    best = likeness;
    result = paired;
  }
  return result;
}
