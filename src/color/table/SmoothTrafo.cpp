#include "color/table/SmoothTrafo.h"

#include <cmath>

#include "base/platform/Parallel.h"
#include "color/space/Colors.h"
#include "math/grid/LutTrafo.h"
#include "math/linear/CurveTools.h"
#include "math/linear/Statistics.h"
#include "math/trafo/TrafoList.h"

namespace {

u32 ChooseMode(u32 srcType) {
  switch (srcType) {
    case kColorRGB:
      return kSmoothRGB;
    case kColorXYZ:
      return kSmoothXYZ;
    case kColorLab:
    case kColorLcs:
    case kColorLuv:
      return kSmoothLab;
    default:
      return BVColors::GetChannelCount(srcType) >= 4 ? kSmoothInk : kSmoothAuto;
  }
}

// Later lines see what earlier ones became.
void SmoothLines(BVLutTrafo& table) {
  const BVCLUT& grid = table.GetTable();
  const i32 points = CheckedIntCast(grid.GetGridPointCount());
  for (i32 point = 0; point < points; ++point) {
    const BVArray<i32> start = grid.GetGridPosition(point);
    for (i32 channel = 0; channel < start.GetCount(); ++channel) {
      if (start.GetAt(channel) != 0) continue;
      BVArray<i32> place = start;
      const i32 size = grid.GetGridSize(channel);
      BVMatrix line(table.GetDstDim(0), size, table.GetDstType(0));
      BVArray<i32> indices(size);
      for (i32 i = 0; i < size; ++i) {
        place[channel] = i;
        indices[i] = grid.GetGridIndex(place);
        line.SetColumn(i, table.GetGridValue(indices[i]));
      }
      line = SmoothMatrixRows(line);
      line.SetType(table.GetDstType(0));
      for (i32 i = 0; i < size; ++i) table.SetGridValue(indices[i], line.GetColumn(i));
    }
  }
}

}  // namespace

void SmoothTrafo(BVTrafo* trafo, u32 mode, double threshold) {
  if (!trafo) return;
  if (mode == kSmoothAuto) mode = ChooseMode(trafo->GetSrcType());
  if (BVLutTrafo* table = BVCast<BVLutTrafo>(trafo)) return SmoothLUT(table, mode, threshold);
  const BVTrafoList* list = BVCast<BVTrafoList>(trafo);
  for (i32 i = 0, count = list ? list->GetCount() : 0; i < count; ++i) {
    SmoothTrafo(list->GetTrafo(i), mode, threshold);
  }
}

void SmoothLUT(BVLutTrafo* table, u32 mode, double threshold) {
  if (!table) return;
  if (mode == kSmoothLines) return SmoothLines(*table);
  if (mode == kSmoothAuto) mode = ChooseMode(table->GetSrcType());
  if (mode > kSmoothKeepNeutrals) return;
  const BVCLUT& grid = table->GetTable();
  const i32 points = CheckedIntCast(grid.GetGridPointCount());
  if (points < 1) return;
  // How far values lie apart that are spread evenly.
  const i32 size = grid.GetGridSize(0);
  const double step = size > 1 ? BVColors::GetValueRange(table->GetDstType(0)) / (size - 1) : 1;
  CalcLUTAverageDstVector averages;
  averages.Init(mode, table);
  // Every mean is taken from the table as it was, so that all cores may work on them.
  BVMatrix results(table->GetDstDim(0), points, table->GetDstType(0));
  BVArray<u8> isChanged(points);
  double* values = results.GetBuffer();
  u8* changed = isChanged.GetBuffer();
  ParallelFor(points, 1024, [&](i64 first, i64 end, i32) {
    for (i32 i = static_cast<i32>(first); i < end; ++i) {
      const BVVector average = averages.Calc(i);
      if (average.GetDim() < 1) continue;
      const BVVector value = averages.GetValue(i);
      const double excess = Distance(value, average) / step - threshold;
      if (!(excess > 0)) continue;
      const double weight = std::exp(-excess * excess);
      const BVVector result = weight * value + (1 - weight) * average;
      for (i32 row = 0; row < result.GetDim(); ++row) values[i64{row} * points + i] = result[row];
      changed[i] = 1;
    }
  });
  for (i32 i = 0; i < points; ++i) {
    if (changed[i]) table->SetGridValue(i, results.GetColumn(i));
  }
}

void CalcLUTAverageDstVector::Init(u32 mode, BVLutTrafo* table) {
  mode_ = mode;
  values_.Clear();
  gridSizes_.RemoveAll();
  if (!table) return;
  gridSizes_ = table->GetTable().GetGridSizes();
  const i32 points = CheckedIntCast(table->GetTable().GetGridPointCount());
  values_ = BVMatrix(table->GetDstDim(0), points, table->GetDstType(0));
  for (i32 i = 0; i < points; ++i) values_.SetColumn(i, table->GetGridValue(i));
}

BVVector CalcLUTAverageDstVector::Calc(i32 point) const {
  BVCLUT grid;
  grid.SetGridSizes(gridSizes_);
  const BVArray<i32> place = grid.GetGridPosition(point);
  const i32 channels = place.GetCount(), *at = place.GetData(), *sizes = gridSizes_.GetData();
  // From a point to the next one of each channel.
  BVArray<i32> steps(channels);
  for (i32 i = channels - 1, step = 1; i >= 0; step *= sizes[i--]) steps[i] = step;
  auto isInside = [&](i32 i) { return at[i] > 0 && at[i] + 1 < sizes[i]; };

  BVArray<i32> distances;  // of neighbours, each on both sides
  auto addAxis = [&](i32 i) {
    if (isInside(i)) distances.Add(steps.GetAt(i));
  };
  const bool isDiagonal = channels == 3 && at[0] == at[1] && at[1] == at[2];
  const bool isCentre = channels == 3 && 2 * at[1] == sizes[1] - 1 && 2 * at[2] == sizes[2] - 1;
  bool isFourthAlone = channels >= 4;
  for (i32 i = 0; i < channels; ++i) isFourthAlone &= i == 3 || at[i] == 0;

  if (isDiagonal && (mode_ == kSmoothRGB || mode_ == kSmoothXYZ)) {
    if (mode_ == kSmoothRGB && isInside(0) && isInside(1) && isInside(2)) {
      distances.Add(steps.GetAt(0) + steps.GetAt(1) + steps.GetAt(2));
    }
  } else if (isCentre && (mode_ == kSmoothLab || mode_ == kSmoothKeepNeutrals)) {
    if (mode_ == kSmoothLab) addAxis(0);
  } else if (isFourthAlone && mode_ == kSmoothInk) {
    addAxis(3);
  } else {
    for (i32 i = 0; i < channels; ++i) addAxis(i);
  }
  if (distances.IsEmpty()) return BVVector();

  BVVector result(values_.GetRows(), values_.GetType());
  for (i32 row = 0; row < values_.GetRows(); ++row) {
    const double* values = values_.GetData() + i64{row} * values_.GetCols() + point;
    double sum = 0;
    for (const i32 distance : distances) {
      sum += values[-distance];
      sum += values[distance];
    }
    result[row] = sum / (2 * distances.GetCount());
  }
  return result;
}
