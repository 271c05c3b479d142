#include "color/table/TrafoProperties.h"

#include <algorithm>
#include <cmath>

#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/grid/GridPoints.h"
#include "math/grid/LutTrafo.h"

namespace {

// The results of a transform on a grid over its source.
class GridValues {
 public:
  GridValues(BVTrafo* trafo, i32 gridSize) : trafo_(trafo), lut_(BVCast<BVLutTrafo>(trafo)) {
    const i32 dim = trafo->GetSrcDim();
    if (lut_) {
      grid_ = lut_->GetTable();
      return;
    }
    grid_.SetGridSizes(dim, CalcGridPoints(dim, gridSize));
    lowest_ = BVColors::GetMinimumColor(trafo->GetSrcType());
    span_ = BVColors::GetMaximumColor(trafo->GetSrcType()) - lowest_;
    if (lowest_.GetDim() == dim) return;
    lowest_ = span_ = BVVector(dim, trafo->GetSrcType());
    span_.Fill(1);
  }

  const BVCLUT& GetGrid() const { return grid_; }

  BVMatrix Get(const BVArray<i32>& points) const {
    const i32 count = points.GetCount(), dim = trafo_->GetSrcDim();
    BVMatrix result(dim, count);
    for (i32 i = 0; i < count; ++i) {
      result.SetColumn(i, lut_ ? lut_->GetGridValue(points[i]) : GetPlace(points[i]));
    }
    if (lut_) return result;
    result.SetType(trafo_->GetSrcType());
    return trafo_->ApplyMatrix(result);
  }

 private:
  BVVector GetPlace(i32 point) const {
    return lowest_ + MultiplyElements(grid_.GetPointCoordinates(point), span_);
  }

  BVTrafo* trafo_;
  BVLutTrafo* lut_;
  BVCLUT grid_;
  BVVector lowest_, span_;
};

}  // namespace

bool IsChannelwise(BVTrafo* trafo, double tolerance, i32 gridSize) {
  if (!trafo) return true;
  const u32 known = trafo->GetParam(BVTrafo::kChannelwise);
  return known != BVTrafo::kNotSet ? known == 1 : TestChannelwise(trafo, tolerance, gridSize);
}

bool TestChannelwise(BVTrafo* trafo, double tolerance, i32 gridSize) {
  if (!trafo) return true;
  const i32 dim = trafo->GetSrcDim();
  const u32 type = trafo->GetSrcType();
  if (dim < 1 || trafo->GetDstDim(0) != dim || trafo->GetDstType(0) != type) return false;
  if (tolerance < 0) tolerance = BVColors::GetValueRange(type) * 0.001;

  const GridValues values(trafo, gridSize);
  const BVCLUT& grid = values.GetGrid();
  const BVArray<i32>& sizes = grid.GetGridSizes();
  // What each channel gives while the others stay at their first step.
  BVArray<BVVector> curves(dim);
  for (i32 c = 0; c < dim; ++c) {
    BVArray<i32> position(dim), points(sizes[c]);
    for (i32 step = 0; step < sizes[c]; ++step) {
      position[c] = step;
      points[step] = grid.GetGridIndex(position);
    }
    curves[c] = values.Get(points).GetRow(c);
  }

  // The first mixed colour ends it, so the first pieces are small.
  const i64 count = grid.GetGridPointCount();
  for (i64 first = 0, size = 64; first < count;
       first += size, size = std::min<i64>(4096, 2 * size)) {
    BVArray<i32> points(static_cast<i32>(std::min(size, count - first)));
    for (i32 i = 0; i < points.GetCount(); ++i) points[i] = static_cast<i32>(first) + i;
    const BVMatrix results = values.Get(points);
    for (i32 i = 0; i < points.GetCount(); ++i) {
      const BVArray<i32> position = grid.GetGridPosition(points[i]);
      for (i32 c = 0; c < dim; ++c) {
        const double expected = curves.GetAt(c).Get(position.GetAt(c));
        if (!(std::fabs(results.Get(c, i) - expected) <= tolerance)) return false;
      }
    }
  }
  return true;
}

bool IsNeutralRampPreserved(BVTrafo* trafo, double tolerance) {
  if (!trafo) return false;
  const u32 srcType = trafo->GetSrcType(), dstType = trafo->GetDstType(0);
  const BVVector srcWhite = BVColors::GetWhite(srcType), dstWhite = BVColors::GetWhite(dstType);
  const BVVector srcRamp = BVColors::GetBlack(srcType, BVColors::kBlackInk) - srcWhite;
  const BVVector dstRamp = BVColors::GetBlack(dstType, BVColors::kBlackInk) - dstWhite;
  const double length = dstRamp.Length();
  if (!(length > 0)) return true;
  for (i32 i = 0; i <= 10; ++i) {
    const BVVector color = trafo->Apply(srcWhite + srcRamp * (i / 10.0));
    const double position = Distance(color, dstWhite) / length;
    if (!(Distance(dstWhite + dstRamp * position, color) <= tolerance * length)) return false;
  }
  return true;
}

bool HasOtherCodes(BVTrafo& trafo) {
  // The white of lamps and screens may be any from blue to yellow, but neither green nor pink.
  constexpr double kMostPink = 40;
  if (trafo.GetSrcType() != kColorRGB || !BVColors::IsCIEType(trafo.GetDstType(0))) return false;
  const BVVector white = ConvertColor(kColorLab, trafo.Apply(BVColors::GetWhite(kColorRGB)));
  return std::fabs(white[1]) > kMostPink;
}
