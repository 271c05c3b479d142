/*
 * Fits a lookup table to pairs of source and measured colours, one class of colours after another.
 * SetPoints works out the limits and sets the masks, then runs the base class's fit once for each
 * stage. CorrectPoint, IsKept and AddToGridPoint read those masks and limits, so they must be in
 * place before a fit begins. GrowToPoints goes through ever finer grids and fits after each change
 * of size. The answers in kept_ hold for one table and one kept mask and are dropped when either
 * is set anew.
 */
#include "device/model/ColorLutTrafo.h"

#include <algorithm>

#include "base/core/Progress.h"
#include "chart/model/ColorSet.h"
#include "color/space/Colors.h"
#include "math/fit/InterpolationPointSet.h"
#include "math/grid/GridPoints.h"
#include "math/linear/Statistics.h"

namespace {

constexpr double kTolerance = 0.1;
constexpr u32 kLimited = BVColorLutTrafo::kKeepRange | BVColorLutTrafo::kKeepWideRange;

// SetPoints gives grays a stage of their own only when this finds more than 10 of them.
i32 CountNeutral(const BVMatrix& colors) {
  i32 count = 0;
  for (i32 i = 0; i < colors.GetCols(); ++i) {
    count += (GetColorFlags(colors.GetColumn(i), 0.01) & BVColorFlags::Neutral) != 0;
  }
  return count;
}

}  // namespace

BVColorLutTrafo::BVColorLutTrafo(u32 srcType)
    : BVTrafoLutTrafo(BVColors::IsDeviceType(srcType) ? BVHyperSquareWeights::kSimplexLinearFourth
                                                      : BVHyperSquareWeights::kMultilinear) {}

void BVColorLutTrafo::SetClassMasks(u32 src, u32 dst, u32 kept) {
  srcMask_ = src;
  dstMask_ = dst;
  keptMask_ = kept;
  // The cached answers were given for the old kept mask.
  kept_.RemoveAll();
}

void BVColorLutTrafo::SetupTable(i32 srcDim, i32 dstDim, u32 srcType, u32 dstType,
                                 const BVArray<i32>& gridSizes, u32 mode) {
  BVTrafoLutTrafo::SetupTable(srcDim, dstDim, srcType, dstType, gridSizes, mode);
  SetSrcRange(BVColors::GetMinimumColor(srcType), BVColors::GetMaximumColor(srcType));
  // A new table can have as many grid points as the old one but in other places, which the count
  // check in IsKept would not notice.
  kept_.RemoveAll();
}

void BVColorLutTrafo::InitFromPoints(const BVMatrix& src, const BVMatrix& dst, i32 gridPoints) {
  // With 3 points a CIE type has one in the middle of each axis, where the grays are; device
  // values start from the corners alone.
  if (gridPoints < 2) gridPoints = BVColors::IsCIEType(src.GetType()) ? 3 : 2;
  SetTrafo(NewPointSetInterpolation(src, dst), BVArray<i32>(src.GetRows(), gridPoints),
           kPrecomputed);
  FitToPoints(src, dst, 1, 1, kUsualFit);
}

void BVColorLutTrafo::GrowToPoints(const BVMatrix& src, const BVMatrix& dst, i32 gridRequest,
                                   u32 flags, BVProgress* progress) {
  const bool isCIE = BVColors::IsCIEType(src.GetType());
  const i32 inputs = src.GetRows(), target = CalcGridPoints(inputs, gridRequest);
  // Only the first input's size is read, since Resample below gives all inputs the same one.
  i32 size = table_.GetGridSize(0);
  BVSubProgress part(progress, 0, 1);
  while (size < target) {
    // Colours have their grays in the middle: an odd number of points has one there.
    const i32 next =
        isCIE ? std::max(size * 9 / 8, size + 1) | 1 : std::max(size * 5 / 4, size + 1);
    size = std::min(next, target);
    Resample(BVArray<i32>(inputs, size), 0);
    part.StepTo(static_cast<double>(size) / target);
    FitToPoints(src, dst, 1, 1, flags);
    FitToPoints(src, dst, 2, 1.1, flags, &part);
  }
  if (progress) progress->SetProgress(1);
}

void BVColorLutTrafo::SetPoints(const BVMatrix& src, const BVMatrix& dst, u32 flags) {
  if (src.GetCols() < 1) return;
  lowest_ = highest_ = BVVector();
  if (flags & kLimited) {
    const bool byType = flags & kRangeOfType;
    lowest_ = byType ? BVColors::GetMinimumColor(dst.GetType()) : RowMinima(dst);
    highest_ = byType ? BVColors::GetMaximumColor(dst.GetType()) : RowMaxima(dst);
    if (flags & kKeepWideRange) {
      // The border is taken per channel from its own range. For values from 0 to 80 it is 4 on
      // either side, or 2 if kKeepRange is set as well.
      const BVVector border = (highest_ - lowest_) * (flags & kKeepRange ? 0.025 : 0.05);
      lowest_ -= border;
      highest_ += border;
    }
  }
  flags |= kCollectWeighted;
  // Masks set by the caller mean a single run with just these. The stages below call the base
  // class directly, so the masks they set do not lead here.
  if (srcMask_ || dstMask_ || keptMask_) return BVTrafoLutTrafo::SetPoints(src, dst, flags);
  struct Stage {
    u32 src, kept;
  };
  using F = BVColorFlags;
  // A source mask of 0 lets all colours correct the table. In each list the first stage keeps
  // nothing, and later ones keep the grid points that an earlier stage has met.
  constexpr Stage kDeviceStages[] = {
      {F::AllAtLimits, 0}, {0, F::AllAtLimits}, {F::AlmostAtLimits | F::Neutral, F::AllAtLimits}};
  constexpr Stage kGrayStages[] = {
      {F::SomeAtLimits, 0}, {F::Neutral, F::SomeAtLimits}, {0, F::SomeAtLimits | F::Neutral}};
  constexpr Stage kColorStages[] = {{F::SomeAtLimits, 0}, {0, F::SomeAtLimits}};
  const auto run = [&](const auto& stages) {
    for (const Stage& stage : stages) {
      SetClassMasks(stage.src, 0, stage.kept);
      BVTrafoLutTrafo::SetPoints(src, dst, flags);
    }
    // Without this the next call would take the last stage's masks for the caller's and skip the
    // stages.
    SetClassMasks(0, 0, 0);
  };
  if (BVColors::IsDeviceType(src.GetType())) {
    run(kDeviceStages);
  } else if (CountNeutral(src) > 10) {
    run(kGrayStages);
  } else {
    run(kColorStages);
  }
}

BVVector BVColorLutTrafo::CalcDelta(const BVVector& current, const BVVector& wanted) {
  if (!(flags_ & kKeepWideRange)) return BVTrafoLutTrafo::CalcDelta(current, wanted);
  // Values in the table may lie a little beyond the range of their type. Clipping both sides keeps
  // such an overshoot from counting as an error where the wanted colour is at the limit.
  BVVector a = current, b = wanted;
  BVColors::ClipColor(a);
  BVColors::ClipColor(b);
  return BVTrafoLutTrafo::CalcDelta(a, b);
}

void BVColorLutTrafo::CorrectPoint(const BVVector& in, const BVVector& wanted) {
  // Either mask is enough to let a point through. With only a kept mask set, all points correct
  // the table.
  const bool isWanted = !(srcMask_ || dstMask_) ||
                        (srcMask_ && (GetColorFlags(in, kTolerance) & srcMask_)) ||
                        (dstMask_ && (GetColorFlags(wanted, kTolerance) & dstMask_));
  if (isWanted) BVTrafoLutTrafo::CorrectPoint(in, wanted);
}

// Each grid point is asked for as often as there are colours around it.
bool BVColorLutTrafo::IsKept(i32 point) {
  enum : u8 { kUnknown, kFree, kKept };
  const i32 count = static_cast<i32>(table_.GetGridPointCount());
  // kUnknown is 0, so a new array starts without answers.
  if (kept_.GetCount() != count) kept_ = BVArray<u8>(count);
  u8& answer = kept_.ElementAt(point);
  if (answer == kUnknown) {
    BVVector place = GetGridPoint(point);
    place.SetType(GetSrcType());
    answer = GetColorFlags(place, kTolerance) & keptMask_ ? kKept : kFree;
  }
  return answer == kKept;
}

void BVColorLutTrafo::AddToGridPoint(i32 corner, double weight, const BVVector& delta, i32 base) {
  // `corner` counts within the cell at `base`, while IsKept needs the index in the whole table.
  if (keptMask_ && IsKept(table_.GetCornerIndex(corner, base))) return;
  if (!(flags_ & kLimited)) return BVTrafoLutTrafo::AddToGridPoint(corner, weight, delta, base);
  const BVVector value = GetDstPoint(corner, base);
  BVVector wanted = value + delta;
  // The limit applies to the value reached, not to the change: 90 with a delta of 15 and a highest
  // value of 100 moves by 10. A value already beyond a limit is led back even by a delta of 0.
  wanted.ClipVector(lowest_, highest_);
  BVTrafoLutTrafo::AddToGridPoint(corner, weight, wanted - value, base);
}
