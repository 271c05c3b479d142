#include "measure/Smoothing.h"

#include "base/core/Progress.h"
#include "base/platform/Parallel.h"
#include "base/platform/Ticks.h"
#include "chart/model/ColorSet.h"
#include "color/space/Colors.h"
#include "math/fit/InterpolationPointSet.h"

namespace {

constexpr char kSource[] = "BVSmoothing";

// Each patch moves towards what the set says, by no more than `maxShift`.
BVMatrix SmoothByPoints(BVPtr<BVInterpolationPointSet> set, const BVMatrix& measured,
                        const BVMatrix& device, double maxShift, bool keepsCorners,
                        BVProgress* progress) {
  set->SetPoints(device, measured);
  const i32 count = device.GetCols();
  if (measured.GetCols() != count) BVRaise(BVError::DimMismatch, kSource, __LINE__);
  BVMatrix result = measured;
  if (result.IsEmpty()) return result;
  result.GetBuffer();  // the threads write different columns of it
  if (progress) progress->SetProgress(count > 1 ? 0 : 1);
  u32 reported = GetTicks();
  ParallelFor(
      count, 16, GetWorkerCount(),
      [&](i64 first, i64 end, i32) {
        BVVector value;
        for (i32 i = static_cast<i32>(first); i < end; ++i) {
          const BVVector patch = device.GetColumn(i), before = measured.GetColumn(i);
          if (keepsCorners && GetColorFlags(patch, 0.01) & BVColorFlags::AllAtLimits) continue;
          if (!set->Interpolate(patch, value)) continue;  // nothing is near it
          const double shift = Distance(before, value);
          if (shift > maxShift) value = before + (value - before) * (maxShift / shift);
          for (i32 row = 0; row < value.GetDim(); ++row) result.UncheckedAt(row, i) = value[row];
        }
      },
      [&](i64 done) {
        if (!progress || GetTicksSince(reported) < 200) return;
        progress->SetProgress(static_cast<double>(done) / count);
        reported = GetTicks();
      });
  if (progress) progress->SetProgress(1);
  return result;
}

}  // namespace

BVMatrix BVSmoothing::Smooth(const BVMatrix& measured, const BVMatrix& device,
                             BVProgress* progress) const {
  switch (method) {
    case -1:
    case kBetweenPatches: {
      if (amount == 0) return measured;
      const u32 type = device.GetType();
      return SmoothByPoints(BVNew<BVInterpolationPointSet>(
                                BVNew<BVSmoothInterpolation>(amount),
                                BVNew<BVFindBorderPoints>(BVColors::GetMinimumColor(type),
                                                          BVColors::GetMaximumColor(type))),
                            measured, device, maxShift, false, progress);
    }
    case kByNeighbours:
      return SmoothByPoints(
          BVNew<BVInterpolationPointSet>(BVNew<BVGeneralExtrapolation>(0.001, 100U),
                                         BVNew<BVAutoFindPoints>(0.1, 0.1, 0.0)),
          measured, device, maxShift, true, progress);
    case kModelResiduals:
    case kModel:
      BVRaise(BVError::UndefProc, kSource, __LINE__, "Models of devices are missing");
    default:
      BVRaise(BVError::ArgErr, kSource, __LINE__, "There is no such method");
  }
}

BVVector WeightedColumnMean(const BVMatrix& columns) {
  BVVector sum(columns.GetRows(), columns.GetType());
  double weights = 0;
  for (i32 i = 0; i < columns.GetCols(); ++i) {
    const BVVector column = columns.GetColumn(i);
    const double weight = 1 / (column.Length() + 1);
    sum += weight * column;
    weights += weight;
  }
  if (!(weights > 0)) BVRaise(BVError::ArgErr, kSource, __LINE__);
  return sum / weights;
}
