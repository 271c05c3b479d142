/*
 * Builds the patches of test charts as matrices with one column for each patch.
 * MakeProfilingPatches chooses a method by the number of channels and the type. The methods join
 * grids, channel ramps and gray ramps, remove duplicates and only then count; while there are too
 * many, they try again with coarser steps. The result is limited in ink, cut to the target, filled
 * up to the minimum and rounded to 8 bits, in this order. Randomness starts from a fixed seed, so
 * equal settings repeat the same chart.
 */
#include "chart/generate/PatchSetGenerator.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/core/Random.h"
#include "chart/model/ColorSet.h"
#include "chart/model/SortColors.h"
#include "color/space/ChannelTrafos.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/InkLimitTrafo.h"
#include "math/linear/CurveTools.h"
#include "math/linear/PointSet.h"

namespace {

// In the units of the patches: for inks in percent it is more than one 8-bit step (100 / 255 =
// 0.39), for RGB from 0 to 255 it is less than one.
constexpr double kDuplicateTolerance = 0.7;

// Steps along each axis of the largest full grid within the count: 100 patches in three channels
// give 4, as 5 * 5 * 5 is too many. A count below 2 gives 0, which means no grid.
i32 RootOf(i32 count, i32 dimension) {
  return count < 2 ? 0 : dimension < 2 ? count : static_cast<i32>(std::pow(count, 1.0 / dimension));
}

BVMatrix LimitInk(const BVMatrix& patches, double total) {
  BVInkLimitTrafo limit(400);
  limit.SetInkTotal(total);
  return limit.ApplyMatrix(patches);
}

BVMatrix RoundTo8Bits(const BVMatrix& patches) {
  return BVLevelsTrafo(256, BVLevelsTrafo::kNearest).ApplyMatrix(patches);
}

BVMatrix KeepFirst(BVMatrix patches, i32 count) {
  if (patches.GetCols() > count) patches.Resize(patches.GetRows(), count);
  return patches;
}

// Needs at least two levels, as it divides by their number less one. The step is rounded down, and
// the last gap takes the rest: 6 levels from 9 to 3 give 9, 8, 7, 6, 5, 3.
BVArray<i32> SpreadLevels(i32 levels, i32 first, i32 last) {
  BVArray<i32> list(levels);
  const i32 step = (first - last) / (levels - 1);
  for (i32 i = 0; i < levels; ++i) list[i] = first - i * step;
  list[levels - 1] = last;
  return list;
}

i32 SumOfCubes(const BVArray<i32>& list) {
  i32 sum = 0;
  for (const i32 x : list) sum += x * x * x;
  return sum;
}

// Takes a step from the last level before which the steps fall more slowly than behind it.
bool ShrinkOneLevel(BVArray<i32>& list) {
  // The first and last levels stay as they are. Repeated calls move the wide gap forward: 9, 8, 7,
  // 6, 5, 3 becomes 9, 8, 7, 6, 4, 3, then 9, 8, 7, 5, 4, 3, until 9, 7, 6, 5, 4, 3 has no wider
  // gap behind a narrower one.
  for (i32 k = list.GetCount() - 2; k >= 1; --k) {
    if (list[k] - list[k + 1] > list[k - 1] - list[k]) {
      --list[k];
      return true;
    }
  }
  return false;
}

// The next smaller patch set. Answers false when there is none; the patches are then cut.
bool Shrink(BVPatchSetSteps& s, i32 ramps) {
  const auto setRamps = [&s](i32 steps) { s.ramps = s.grayRamp = steps; };
  if (s.grid >= 3) {
    --s.grid;
    setRamps(2 * s.grid - 1);
    s.shiftedRamps = s.ramps;
  } else if (s.grid == 2) {
    if (s.shiftedRamps >= 1) {
      s.shiftedRamps = s.highlights = s.shadows = 0;
    } else if (s.ramps >= 1) {
      setRamps(s.ramps - 1);
    } else {
      // Giving up the grid frees many patches, so the ramps start again at the full length the
      // caller worked out.
      s = {0, ramps, ramps, ramps, 4, 1};
    }
  } else if (s.ramps >= 4) {
    // Without a grid the ramps shrink to 3 steps first. Then the highlights go one by one, then
    // the gray ramp, and only after that do the ramps get shorter still.
    setRamps(s.ramps - 1);
  } else if (s.ramps >= 2 && s.highlights >= 1) {
    --s.highlights;
    s.shadows = std::min(s.shadows, 0);
    s.shiftedRamps = 0;
  } else if (s.ramps >= 2 && s.grayRamp >= 1) {
    s.grayRamp = 0;
  } else if (s.ramps < 2) {
    return false;
  } else {
    --s.ramps;
  }
  return true;
}

}  // namespace

// Patches that come one by one.
class BVPatchSetGenerator::PatchList {
 public:
  explicit PatchList(u32 type) : type_(type) {}

  void Add(const BVVector& patch) { patches_.push_back(patch); }
  void Add(const BVMatrix& patches, i32 first = 0) {
    for (i32 i = first; i < patches.GetCols(); ++i) Add(patches.GetColumn(i));
  }
  BVVector TakeLast() {
    const BVVector last = patches_.back();
    patches_.pop_back();
    return last;
  }
  i32 GetCount() const { return static_cast<i32>(patches_.size()); }
  BVMatrix ToMatrix() const {
    if (patches_.empty()) return BVMatrix();
    BVMatrix result(patches_[0].GetDim(), GetCount(), type_);
    for (i32 i = 0; i < GetCount(); ++i) result.SetColumn(i, patches_[static_cast<u32>(i)]);
    return result;
  }

 private:
  std::vector<BVVector> patches_;
  u32 type_;
};

BVVector MakeStepValues(i32 count, double firstStep) {
  BVVector values(std::max(count, 0));
  if (count < 2) return values;
  // The steps behind the first one are spread evenly, and the second is raised where it would come
  // too close to the first. For 10 values and a first step of 9 the even ones are 12.5, 25 and so
  // on; 12.5 becomes (2 * 9 + 25) / 3 = 14.3. At least 4 values are needed, since values[3] is
  // read.
  if (count >= 4 && firstStep > 0 && firstStep < 100.0 / count) {
    values[1] = firstStep;
    for (i32 i = 2; i < count; ++i) values[i] = (i - 1) * 100.0 / (count - 2);
    values[2] = std::max(values[2], (2 * values[1] + values[3]) / 3);
  } else {
    for (i32 i = 1; i < count; ++i) values[i] = i * 100.0 / (count - 1);
  }
  return values;
}

BVMatrix BVPatchSetGenerator::WithoutDuplicates(BVMatrix patches) const {
  RemoveDuplicateColumns(patches, patches, kDuplicateTolerance);
  return patches;
}

void BVPatchSetGenerator::AddChannelRamp(PatchList& list, const BVVector& white,
                                         const BVVector& solid,
                                         const BVPatchSetSteps& steps) const {
  const BVMatrix ramp = MakeRampPatches(white, solid, steps.ramps, 0);
  i32 next = 0;
  if (firstStep_ <= 0 && steps.highlights >= 1) {
    // This dense ramp already contains the first two columns of the even one, so adding that goes
    // on at column 2.
    list.Add(
        MakeRampPatches(ramp.GetColumn(0), ramp.GetColumn(1), steps.highlights + 2, kDenseStart));
    next = 2;
  } else if (firstStep_ > 0) {
    const auto addTint = [&](double percent) {
      list.Add(white + (solid - white) * (percent * 0.01));
    };
    const double second = 100.0 / (steps.ramps - 1);
    // A first step of 6 with 5 ramp steps (second = 25) adds 6, 1, 3.5 and 15.5 percent. The last
    // one, halfway to the second step, is left out where the gap is less than 1.5 times the first
    // step.
    addTint(firstStep_);
    if (firstStep_ >= 2) addTint(1);
    if (firstStep_ >= 5) addTint((firstStep_ + 1) * 0.5);
    if (1.5 * firstStep_ <= second - firstStep_) addTint((firstStep_ + second) * 0.5);
  }
  list.Add(ramp, next);
  if (steps.shadows >= 1) {
    // The new ramp contains both of its ends, so the last two patches are taken out before it is
    // added. The end has to be taken first.
    const BVVector end = list.TakeLast(), start = list.TakeLast();
    list.Add(MakeRampPatches(start, end, steps.shadows + 2, 0));
  }
}

// Ramps along the gray axis and beside it.
BVMatrix BVPatchSetGenerator::MakeGrayPatches(u32 type, const BVPatchSetSteps& steps) const {
  const i32 channels = BVColors::GetChannelCount(type);
  const BVVector white = BVColors::GetWhite(type);
  const BVVector black = BVColors::GetBlack(type, BVColors::kThreeInks);
  PatchList list(type);
  if (steps.grayRamp >= 1) list.Add(MakeRampPatches(white, black, steps.grayRamp, 0));
  if (steps.shiftedRamps >= 3 && channels >= 3) {
    // Starting RGB at black and inks at paper makes the range positive in both cases. One channel
    // starts higher by the shift and the other two end lower by it, so the distance stays the same
    // along the ramp and no value leaves the range. With a grid the shift is half a grid step,
    // 12.5 percent for 5 steps, which puts the ramps between its points.
    const BVVector& start = type == kColorRGB ? black : white;
    const BVVector& end = type == kColorRGB ? white : black;
    const double range = end[0] - start[0];
    const double shift = steps.grid < 2 ? range * 0.1 : range / (2 * steps.grid - 2);
    for (i32 channel = 0; channel < 3; ++channel) {
      BVVector from = start, to = end;
      from[channel] += shift;
      for (i32 i = 0; i < 3; ++i) {
        if (i != channel) to[i] -= shift;
      }
      list.Add(MakeRampPatches(from, to, steps.shiftedRamps, kWithoutFirst | kWithoutLast));
    }
  }
  BVMatrix result = list.ToMatrix();
  if (BVColors::IsInkType(type) && channels >= 3) {
    for (i32 i = 0; i < result.GetCols(); ++i) {
      BVVector gray = result.GetColumn(i);
      ShiftGrayBalance(gray, 1);
      result.SetColumn(i, gray);
    }
  }
  return result;
}

BVMatrix BVPatchSetGenerator::MakePatchSet(u32 type, const BVPatchSetSteps& steps) const {
  BVMatrix grid;
  if (steps.grid >= 2) {
    BVVector axis = MakeStepValues(steps.grid, firstStep_);
    if (type == kColorRGB) {
      // Turns percent of ink into light from 0 to 255, so that a small first step lies next to
      // white: 5 becomes 242.25.
      for (i32 i = 0; i < axis.GetDim(); ++i) axis[i] = (100 - axis[i]) * 2.55;
    }
    grid = MakeAxisGridPatches(type, axis, -1, BVVector(), jitter_);
  }
  PatchList ramps(type);
  for (i32 i = 0; steps.ramps >= 2 && i < BVColors::GetChannelCount(type); ++i) {
    AddChannelRamp(ramps, BVColors::GetWhite(type), GetSolidInk(type, i), steps);
  }
  return ConcatColumns(ConcatColumns(grid, ramps.ToMatrix()), MakeGrayPatches(type, steps));
}

BVMatrix BVPatchSetGenerator::FitPatchSetToCount(u32 type, i32 target,
                                                 const BVPatchSetSteps& limits) const {
  const i32 channels = std::max(BVColors::GetChannelCount(type), 1);
  // Ramps that share paper need channels * (ramps - 1) + 1 patches. For 100 patches and 4 channels
  // this gives 25, which makes 97.
  const i32 ramps = std::min(limits.ramps, (target - 1 + channels) / channels);
  BVPatchSetSteps steps;
  steps.ramps = steps.grayRamp = steps.shiftedRamps = ramps;
  if (limits.grid >= 2) {
    steps.grid = limits.grid;
    // Puts one ramp step halfway between two grid steps: 5 along the grid give 9 on the ramps.
    steps.ramps = steps.grayRamp = steps.shiftedRamps = 2 * limits.grid - 1;
  }
  steps.highlights = 4;
  steps.shadows = 1;
  for (;;) {
    // Applied on every pass, because Shrink sets some parts anew and could bring back what the
    // caller has ruled out with a limit of 0.
    steps = {std::min(steps.grid, limits.grid),
             std::min(steps.grayRamp, limits.grayRamp),
             std::min(steps.ramps, limits.ramps),
             std::min(steps.shiftedRamps, limits.shiftedRamps),
             std::min(steps.highlights, limits.highlights),
             std::min(steps.shadows, limits.shadows)};
    BVMatrix patches = WithoutDuplicates(MakePatchSet(type, steps));
    if (patches.GetCols() <= target) return patches;
    if (steps.grid < 3 && steps.highlights < 1) {
      BVSortColorsByPriority(&patches, &patches, nullptr).Reorder(false);
      return KeepFirst(patches, target);
    }
    // These patches may still exceed the target; the methods that make whole charts cut them
    // afterwards.
    if (!Shrink(steps, ramps)) return patches;
  }
}

BVArray<i32> CalcBlackLevelGrids(i32 target, double firstStep) {
  // Two levels with the smallest grid already need 8 + 8 patches. A target of 50 starts at 3, 3, 2
  // with 62 patches, and one shrinking step leads to 3, 2, 2 with 43.
  if (target < 16) return {};
  i32 levels = 0, last = 0;
  for (i32 first = RootOf(target, 3); first >= 2;) {
    if (levels < 2) levels = (first + 1) / 2 + 1;
    if (last < 2) last = first / 6 + 2;
    BVArray<i32> list = SpreadLevels(levels, first, last);
    do {
      if (SumOfCubes(list) <= target) return list;
    } while (ShrinkOneLevel(list));
    // Gives way in small steps before starting over with a coarser first grid: a smaller last
    // grid, or one level less. Setting levels or last to 0 has them worked out again from the
    // first.
    if (last > 2 && last > (first - 1) / 6 + 2) {
      --last;
    } else if (levels >= 4 && firstStep > 0 && list[2] < first - 1) {
      --first;
    } else if (levels > 2 && levels - 1 == first / 2 + 1) {
      --levels;
      last = 0;
    } else {
      --first;
      levels = last = 0;
    }
  }
  return {};
}

BVMatrix BVPatchSetGenerator::MakeCMYKProfilingPatches(u32 type, i32 target, i32 blackChannel,
                                                       BVVector& cmySteps,
                                                       BVVector& blackSteps) const {
  const i32 channels = BVColors::GetChannelCount(type);
  BVRandom random;
  random.SetSeed(123456789);
  BVMatrix patches;
  for (i32 aim = target;;) {
    // Has to come before the break below: an empty matrix is the sign that no grid fitted, and
    // leads to the ramps at the end.
    patches.Clear();
    const BVArray<i32> grids =
        blackChannel >= 0 ? CalcBlackLevelGrids(aim, firstStep_) : BVArray<i32>{RootOf(aim, 3)};
    if (grids.IsEmpty() || grids.GetAt(0) < 2) break;
    const i32 levels = grids.GetCount(), first = grids.GetAt(0);
    cmySteps = MakeStepValues(first, firstStep_);
    if (blackChannel >= 0) blackSteps = MakeStepValues(levels, firstStep_);
    for (i32 i = 0; i < levels; ++i) {
      BVMatrix level = MakeAxisGridPatches(kColorCMY, SelectSpreadValues(cmySteps, grids.GetAt(i)),
                                           -1, BVVector(), jitter_);
      level.Resize(channels, level.GetCols());
      level.SetType(type);
      for (i32 k = 0; blackChannel >= 0 && k < level.GetCols(); ++k) {
        level.At(blackChannel, k) = GetJitteredValue(blackSteps, i, jitter_, random);
      }
      patches = ConcatColumns(patches, level);
    }
    // For a first grid of 5 the gray ramp gets 13 steps and the others 9, which divides each grid
    // interval into three and two parts.
    const BVMatrix ramps =
        MakePatchSet(type, {0, 3 * first - 2, 2 * first - 1, 2 * first - 1, 2, 1});
    patches = WithoutDuplicates(ConcatColumns(patches, ramps));
    // The ramps are not part of the aim. If the whole is too large, an aim one below the present
    // grids forces smaller ones on the next pass, so the loop comes to an end.
    const i32 next = SumOfCubes(grids) - 1;
    if (patches.GetCols() <= target || next < 0) break;
    aim = next;
  }
  if (!patches.IsEmpty()) return patches;
  return FitPatchSetToCount(type, target, {2, target, target, target, target, target});
}

BVMatrix BVPatchSetGenerator::MakeProfilingPatches(u32 type, i32 minimum, i32 maximum) const {
  const i32 target = std::max({minimum, maximum, 0}), channels = BVColors::GetChannelCount(type);
  if (channels == 1) return MakeLinearizationPatches(type, minimum, target);
  BVPatchSetSteps limits = {RootOf(target, channels), target, target, target, target, target};
  BVMatrix patches;
  BVVector cmySteps, blackSteps;
  if (target == 1) {
    patches = BVMatrix(GetSolidInk(type, 0));
  } else if (channels < 4) {
    patches = FitPatchSetToCount(type, target, limits);
  } else if (type == kColorCMYK) {
    patches = MakeCMYKProfilingPatches(type, target, 3, cmySteps, blackSteps);
  } else {
    patches = MakeMultiColorProfilingPatches(type, target);
  }
  if (patches.IsEmpty()) {
    limits.grid = 2;
    patches = FitPatchSetToCount(type, target, limits);
  }
  // Limiting can turn different patches into equal ones, so duplicates are removed after it, and
  // the free places are filled only then. Rounding comes last to include the random patches.
  if (inkTotal_ > 0) patches = LimitInk(patches, inkTotal_);
  patches = KeepFirst(WithoutDuplicates(patches), target);
  if (patches.IsEmpty()) patches = BVMatrix(0, 0, type);
  if (patches.GetCols() < minimum) {
    FillRandomPatches(patches, minimum, inkTotal_,
                      kFarFromOthers | kFourInksAtMost | kElevenLevels);
  }
  return RoundTo8Bits(patches);
}

BVMatrix BVPatchSetGenerator::MakeLinearizationPatches(u32 type, i32 minimum, i32 maximum) const {
  const i32 target = std::max({minimum, maximum, 0});
  BVMatrix patches = FitPatchSetToCount(type, target, {0, 0, target, 0, target, target});
  patches = KeepFirst(WithoutDuplicates(patches), target);
  const i32 count = patches.GetCols(), channels = BVColors::GetChannelCount(type);
  if (count < minimum) {
    patches.Resize(channels, minimum);
    for (i32 i = count; i < minimum; ++i) patches.SetColumn(i, BVColors::GetWhite(type));
  }
  patches.SetType(type);
  return RoundTo8Bits(patches);
}

BVMatrix BVPatchSetGenerator::MakeInkSplittingPatches(u32 type, i32 minimum, i32 maximum) const {
  BVMatrix pairs;
  i32 steps = 6;
  do {
    // The pairs may take up half the chart: for four inks and a maximum of 50, 6 steps make 30
    // patches, which is too many, and 5 steps make 24. Below 2 steps there are no pairs.
    pairs = MakeInkPairRamps(type, steps, inkTotal_);
  } while (i64{2} * pairs.GetCols() > maximum && --steps >= 0);
  const i32 count = pairs.GetCols();
  return ConcatColumns(
      MakeLinearizationPatches(type, std::max(minimum - count, 0), std::max(maximum - count, 0)),
      pairs);
}

BVMatrix MakeInkPairRamps(u32 type, i32 steps, double inkTotal) {
  const i32 channels = BVColors::GetChannelCount(type);
  if (channels < 2 || steps < 2) return BVMatrix();
  // The most that each ink of a pair gets. A total of 300 allows 100, but 3 steps only reach 75,
  // with patches at 37.5 and 75.
  const double limit = std::min({inkTotal * 0.5, 100.0, steps * 25.0});
  BVMatrix result(channels, channels * (channels - 1) / 2 * (steps - 1), type);
  i32 patch = 0;
  for (i32 x = 0; x < channels; ++x) {
    for (i32 y = x + 1; y < channels; ++y) {
      for (i32 i = 1; i < steps; ++i, ++patch) {
        result.At(x, patch) = result.At(y, patch) = i * limit / (steps - 1);
      }
    }
  }
  return result;
}

BVMatrix MakeHighInkPatches(u32 type, i32 steps, double least, double inkTotal) {
  BVMatrix patches = MakeGridPatches(type, steps);
  // The upper bound is twice the highest possible sum, so only the lower one selects. Limiting
  // comes afterwards, which brings patches above the total down instead of dropping them. A total
  // not above `least`, such as 0, leaves them unlimited.
  KeepPatchesByInkSum({patches, patches}, least, 200.0 * BVColors::GetChannelCount(type));
  return least < inkTotal ? LimitInk(patches, inkTotal) : patches;
}
