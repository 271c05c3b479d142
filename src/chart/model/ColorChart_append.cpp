#include <algorithm>
#include <map>
#include <set>

#include "chart/model/ColorChart.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

// A table that grows to the right by another one; an empty one takes its place.
BVMatrix AppendColumns(const BVMatrix& a, const BVMatrix& b) {
  if (a.IsEmpty()) return b;
  if (b.IsEmpty()) return a;
  if (a.GetRows() != b.GetRows()) BVRaise(BVError::IndexError, "ColorChart", __LINE__);
  BVMatrix result(a.GetRows(), a.GetCols() + b.GetCols(), a.GetType());
  double* target = result.GetBuffer();
  for (i32 row = 0; row < a.GetRows(); ++row) {
    target = std::copy_n(a.GetData() + i64{row} * a.GetCols(), a.GetCols(), target);
    target = std::copy_n(b.GetData() + i64{row} * b.GetCols(), b.GetCols(), target);
  }
  return result;
}

// Three or four inks stay CMY or CMYK as long as these are their names.
u32 GetTypeOfInks(const BVArray<BVString>& names) {
  const i32 count = names.GetCount();
  if (count != 3 && count != 4) return BVColors::GetDeviceColorType(count);
  for (i32 i = 0; i < count; ++i) {
    if (names.GetAt(i) != BVColors::kProcessInks[i]) return BVColors::GetNCLRColorType(count);
  }
  return BVColors::GetDeviceColorType(count);
}

constexpr i32 kInkKeywords[] = {
    BVChartInfo::kSpotInkBackground,    BVChartInfo::kSpotID,
    BVChartInfo::kSpotInkSubstrateName, BVChartInfo::kSpotInkSubstrateType,
    BVChartInfo::kSpotInkInventoryID,   BVChartInfo::kSpotInkPrintProcess,
    BVChartInfo::kSpotInkSurfaceFinish};

}  // namespace

// Brings the device data of two charts onto the same channels, which go by their names.
class BVColorChart::ChannelMerger {
 public:
  ChannelMerger(BVColorChart& chart, const BVColorChart& other) : chart_(chart), other_(other) {}

  void Merge(BVMatrix& device, BVMatrix& otherDevice) {
    BVArray<BVString> names = chart_.GetChannelNames(kDefaultNames | kUniqueNames);
    BVArray<BVVector> colors = chart_.GetChannelColors(0);
    const BVArray<BVString> otherNames = other_.GetChannelNames(kDefaultNames | kUniqueNames);
    const BVArray<BVVector> otherColors = other_.GetChannelColors(0);
    const i32 oldCount = names.GetCount();
    colors.SetSize(oldCount);
    BVArray<i32> places;
    for (i32 i = 0; i < otherNames.GetCount(); ++i) {
      i32 place = names.Find(otherNames.GetAt(i));
      if (place < 0) {
        place = names.GetCount();
        names.Add(otherNames.GetAt(i));
        colors.Add(otherColors.GetAt(i));
        CopyInkKeywords(i, place);
      }
      places.Add(place);
    }
    if (names.GetCount() > oldCount) {
      device.Resize(names.GetCount(), device.GetCols());
      device.SetType(GetTypeOfInks(names));
      for (i32 i = 0; i < names.GetCount(); ++i) {
        chart_.info_.SetChannelTypeInfo(i, names.GetAt(i), colors.GetAt(i), device.GetType(),
                                        BVChartInfo::kReplaceChannelName);
      }
      chart_.info_.SetInfoInt(BVChartInfo::kSpotInkCount, names.GetCount());
    }
    BVMatrix placed(names.GetCount(), otherDevice.GetCols(), device.GetType());
    for (i32 i = 0; i < places.GetCount() && i < otherDevice.GetRows(); ++i) {
      placed.SetRow(places.GetAt(i), otherDevice.GetRow(i));
    }
    otherDevice = placed;
  }

 private:
  void CopyInkKeywords(i32 from, i32 to) {
    for (const i32 id : kInkKeywords) {
      const BVString value = other_.info_.GetInfoIndexed(id, from);
      if (!value.IsEmpty()) chart_.info_.SetInfoIndexed(id, to, value);
    }
  }

  BVColorChart& chart_;
  const BVColorChart& other_;
};

void BVColorChart::AppendChart(const BVColorChart& source, bool mergeChannels) {
  const BVColorChart other = source;  // may be this chart
  BVMatrix device = GetData(kClassDevice), cie = GetData(kClassCIE);
  BVMatrix otherDevice = other.GetData(kClassDevice), otherCIE = other.GetData(kClassCIE);
  const bool isEmpty = device.IsEmpty() && cie.IsEmpty();
  if (mergeChannels && !device.IsEmpty() && !otherDevice.IsEmpty()) {
    ChannelMerger(*this, other).Merge(device, otherDevice);
  }
  if (isEmpty) {
    CopyInfo(other.info_);
  } else if (cie.GetCols() < device.GetCols() || otherCIE.GetCols() < otherDevice.GetCols()) {
    // Colours of a part of the patches would end up beside others.
    cie = otherCIE = BVMatrix();
  } else if (!cie.IsEmpty() && !otherCIE.IsEmpty() && cie.GetType() != otherCIE.GetType()) {
    cie = ConvertColors(kColorLab, cie);
    otherCIE = ConvertColors(kColorLab, otherCIE);
  }
  const bool hasDevice = !device.IsEmpty() && !otherDevice.IsEmpty();
  const i32 first = hasDevice ? device.GetCols() : cie.GetCols();
  const i32 count = hasDevice ? otherDevice.GetCols() : otherCIE.GetCols();
  if (hasDevice || isEmpty) device = AppendColumns(device, otherDevice);
  cie = AppendColumns(cie, otherCIE);
  if (!isEmpty) AppendSamples(other, first, count, hasDevice);
  SetData(device, kReplaceClass);
  SetData(cie, kReplaceClass | kNameChannels);
  TrimSampleInfo();
}

void BVColorChart::AppendSamples(const BVColorChart& other, i32 first, i32 count,
                                 bool uniqueNames) {
  for (i32 kind = 0; kind < BVChartInfo::kSampleKindCount; ++kind) {
    std::set<BVString> used;
    if (uniqueNames && (kind == BVChartInfo::kSampleID || kind == BVChartInfo::kSampleName)) {
      for (i32 i = 0; i < first; ++i) used.insert(GetSampleInfo(kind, i));
    }
    std::map<BVString, i32> lastNumbers;  // of texts that many patches share
    for (i32 i = 0; i < count; ++i) {
      const BVString text = other.GetSampleInfo(kind, i);
      if (text.IsEmpty()) continue;
      BVString unique = text;
      while (used.count(unique) > 0) {
        i32& number = lastNumbers.emplace(text, 1).first->second;
        unique = text + BVString::Format("_%d", ++number);
      }
      if (!used.empty()) used.insert(unique);
      SetSampleInfo(kind, first + i, unique);
    }
  }
}
