/*
 * Smooths a measured chart patch by patch, either by interpolating among the measured points or
 * with the help of a model fitted to the whole chart. Whatever is shared, such as point sets,
 * models and misses, is prepared before the threads start. They then read the original
 * measurements and write separate columns of a copy, so the result does not depend on the order of
 * the work. The plain model method skips this loop and answers what the model computes.
 */
#include "measure/Smoothing.h"

#include <algorithm>
#include <cmath>

#include "base/core/Progress.h"
#include "base/platform/Parallel.h"
#include "base/platform/Ticks.h"
#include "chart/model/ColorSet.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/model/ColorInterpolation.h"
#include "device/model/InkModels.h"
#include "math/fit/InterpolationPointSet.h"
#include "math/linear/Geometry.h"
#include "math/linear/SortColumns.h"
#include "math/linear/Statistics.h"

namespace {

constexpr char kSource[] = "BVSmoothing";

// Calls smooth(i, value) for each patch, on all cores. Where it answers true, the value becomes the
// measured one.
template <class Smooth>
BVMatrix SmoothPatches(const BVMatrix& measured, BVProgress* progress, Smooth smooth) {
  BVMatrix result = measured;
  if (result.IsEmpty()) return result;
  const i32 count = measured.GetCols();
  result.GetBuffer();  // the threads write different columns of it
  if (progress) progress->SetProgress(count > 1 ? 0 : 1);
  u32 reported = GetTicks();
  ParallelFor(
      count, 16, GetWorkerCount(),
      [&](i64 first, i64 end, i32) {
        BVVector value;
        for (i32 i = static_cast<i32>(first); i < end; ++i) {
          // The result began as a copy, so a patch that is refused keeps its measured value.
          // `value` is reused from patch to patch: a callback that answers true must have set it
          // whole.
          if (!smooth(i, value)) continue;
          for (i32 row = 0; row < result.GetRows(); ++row) result.UncheckedAt(row, i) = value[row];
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

// Each patch moves towards what the set says, by no more than `maxShift`.
BVMatrix SmoothByPoints(BVPtr<BVInterpolationPointSet> set, const BVMatrix& measured,
                        const BVMatrix& device, double maxShift, bool keepsCorners,
                        BVProgress* progress) {
  // The points are set once, before the threads share the set.
  set->SetPoints(device, measured);
  return SmoothPatches(measured, progress, [&](i32 i, BVVector& value) {
    const BVVector patch = device.GetColumn(i), before = measured.GetColumn(i);
    if (keepsCorners && GetColorFlags(patch, 0.01) & BVColorFlags::AllAtLimits) return false;
    if (!set->Interpolate(patch, value)) return false;  // nothing is near it
    const double shift = Distance(before, value);
    // Shortens the step but keeps its direction: with a limit of 0.5, a step from 50 to 53 ends at
    // 50.5. With a limit of zero or more, `shift` is above zero here, so the division holds.
    if (shift > maxShift) value = before + (value - before) * (maxShift / shift);
    return true;
  });
}

// Turns RGB into CMY, so that zero stands for no ink, as in the other ink spaces; other types pass
// unchanged.
BVMatrix WithoutRGB(const BVMatrix& device) {
  return device.GetType() == kColorRGB ? ConvertColors(kColorCMY, device) : device;
}

BVPtr<BVTrafo> MakeModel(const BVMatrix& device, const BVMatrix& measured, bool hasFastInks,
                         BVProgress* progress) {
  const i32 channels = device.GetRows();
  const double patches = device.GetCols() / (channels + 2.0);
  // The grid grows with the cube root of the patches per channel, whatever the number of channels.
  // For 216 patches of three channels, 216 / 5 is 43.2, its cube root about 3.5, and the grid gets
  // 3 points; few patches still give 2, and very many no more than 11.
  const i32 grid = std::clamp(static_cast<i32>(std::cbrt(patches)), 2, 11);
  if (!hasFastInks) {
    return NewColorInterpolationTrafo(device, measured, kSmoothModel, grid, progress);
  }
  const BVPtr<BVFastInkTrafo> inks = BVNew<BVFastInkTrafo>();
  inks->SetGridPoints(channels, grid, 0, 0, 0);
  inks->Fit(device, measured, progress);
  return inks;
}

// The way from a patch to where its neighbours say that it should be: as they do, it should miss
// the model. False when too few of them are like it.
bool AskNeighbours(const BVFindInterpolationPoints& finder, const BVMatrix& misses, i32 patch,
                   BVVector& way) {
  const BVMatrix& device = finder.GetSrcPoints();
  const BVVector inks = device.GetColumn(patch), miss = misses.GetColumn(patch);
  BVMatrix ways;
  for (const i32 i : finder.Find(inks)) {
    // Leaves out neighbours whose inks point more than 60 degrees away. Next to pure cyan, equal
    // cyan and magenta stays with a cosine of 0.71, while pure magenta has 0 and goes.
    if (CosineOfAngle(device.GetColumn(i), inks) < 0.5) continue;
    // Adding this difference to the measured value would make the patch miss the model just as its
    // neighbour does. For the patch itself it is zero.
    ways.InsertColumn(-1, misses.GetColumn(i) - miss);
  }
  // The five include the patch itself. Two columns at most are removed below, so at least three
  // are left for the mean, which fails without any.
  if (ways.GetCols() < 5) return false;
  BVSortMatrixColsByLength(&ways).ShellSort();
  // The first is the patch itself. One that is the same but for noise tells nothing either.
  const BVVector second = ways.GetColumn(1);
  // Along one line, lengths of 0, 0.2 and 1.5 give 0.2 against 1.3, and the second column is
  // dropped as a repeat. With 0, 1.0 and 1.5 it is 1.0 against 0.5, and it stays.
  if (Distance(second, ways.GetColumn(0)) < Distance(second, ways.GetColumn(2))) {
    ways.RemoveColumn(1);
  }
  ways.RemoveColumn(0);
  way = WeightedColumnMean(ways);
  return true;
}

BVMatrix SmoothByModel(const BVMatrix& allMeasured, const BVMatrix& allDevice,
                       BVProgress* progress) {
  const BVMatrix device = WithoutRGB(allDevice);
  // In Lab, lengths are close to visible differences, which the thresholds below count on. The
  // answer stays in Lab even if XYZ came in; spectra and other types are worked on as they are.
  const BVMatrix measured = BVColors::IsCIEType(allMeasured.GetType())
                                ? ConvertColors(kColorLab, allMeasured)
                                : allMeasured;
  BVSubProgress part(progress, 0, 0.2);
  // Only charts of four channels get the interpolation model here. Three inks, for which kModel
  // interpolates, are fitted with the fast ink model.
  const BVPtr<BVTrafo> model = MakeModel(device, measured, device.GetRows() != 4, &part);
  const BVMatrix expected = ConvertColors(measured.GetType(), model->ApplyMatrix(device));
  const BVMatrix misses = measured - expected;
  // The mean miss is the yardstick for noise; at least 1, so that a nearly perfect model does not
  // make tiny ways look large.
  const double usual = std::max(ColumnDistances(measured, expected).GetMean(), 1.0);
  BVFindNearestPointsWeightBlack finder(8, 0, 25);
  finder.SetSrcPoints(device);
  part.SetRange(0.25, 1);
  return SmoothPatches(measured, &part, [&](i32 i, BVVector& value) {
    BVVector way;
    if (!AskNeighbours(finder, misses, i, way)) return false;
    // Twice its own miss takes a patch at most to the opposite side of the model. A patch that
    // misses nothing gets a way of zero and stays.
    const double most = 2 * misses.GetColumn(i).Length(), length = way.Length();
    if (length > most) way = way * (most / length);
    // Damps ways that are short against the usual miss: one as long as it keeps 63 percent, one
    // half as long 22 percent, one twice as long 98 percent.
    way = way * (1 - std::exp(-way.SquaredLength() / (usual * usual)));
    const double square = way.SquaredLength();
    if (!(square > 1)) return false;
    // Takes 1 / length off the way, so that it starts from nothing at length 1 instead of jumping:
    // a way of 2 becomes 1.5, one of 1 or less is ignored.
    value = measured.GetColumn(i) + way * ((square - 1) / square);
    return true;
  });
}

}  // namespace

BVMatrix BVSmoothing::Smooth(const BVMatrix& measured, const BVMatrix& device,
                             BVProgress* progress) const {
  switch (method) {
    case -1:
    case kBetweenPatches: {
      // No amount means no smoothing: the values come back exactly, and no progress is reported.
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
      return SmoothByModel(measured, device, progress);
    case kModel: {
      const bool hasFewInks = device.GetRows() <= 4;
      // Up to four channels go to the interpolation model, with RGB as CMY; more go to the fast
      // ink model. The converted values must serve both the fit and the evaluation.
      const BVMatrix inks = hasFewInks ? WithoutRGB(device) : device;
      return MakeModel(inks, measured, !hasFewInks, progress)->ApplyMatrix(inks);
    }
    default:
      BVRaise(BVError::ArgErr, kSource, __LINE__, "There is no such method");
  }
}

BVVector WeightedColumnMean(const BVMatrix& columns) {
  BVVector sum(columns.GetRows(), columns.GetType());
  double weights = 0;
  for (i32 i = 0; i < columns.GetCols(); ++i) {
    const BVVector column = columns.GetColumn(i);
    // The 1 keeps the weight finite for a column of zeros. It also bounds the pull of an outlier:
    // weight times length stays below 1 however long the column is.
    const double weight = 1 / (column.Length() + 1);
    sum += weight * column;
    weights += weight;
  }
  if (!(weights > 0)) BVRaise(BVError::ArgErr, kSource, __LINE__);
  return sum / weights;
}
