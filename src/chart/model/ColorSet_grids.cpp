/*
 * Builds the patches of grid, surface, edge, wired and ramp charts from a colour type and a number
 * of steps. The grid builders first work out how many patches there will be, check that number
 * against the limit and allocate the matrix once; only then do they walk the grid and write.
 * Formula and walk have to agree exactly, because GridWriter appends without a bounds check.
 * Positions are step numbers for each channel and become colour values only on writing. Ramps need
 * no positions and blend two colours column by column.
 */
#include <algorithm>
#include <cmath>
#include <utility>

#include "chart/model/ColorSet.h"
#include "color/space/Colors.h"
#include "math/linear/PointSet.h"

namespace {

[[noreturn]] void RaiseArgument(i32 line) {
  BVRaise(BVError::ArgErr, "BVPredefinedColorCharts", line);
}

// Takes the count in 64 bits, so that a product too large for i32 is refused here instead of being
// cut down to a number that looks valid.
i32 CheckCount(i64 count) {
  if (count < 0 || count > kMaxMadePatches) RaiseArgument(__LINE__);
  return static_cast<i32>(count);
}

// steps ^ channels, or more than any limit.
i64 CountGrid(i32 channels, i64 steps) {
  // Multiplying stops at 2^40, which keeps the product within 64 bits: even the largest 32-bit
  // number of steps stops after its second factor, below 2^62. Without channels the result is 1,
  // the empty product.
  constexpr i64 kTooMany = i64{1} << 40;
  if (steps < 0) RaiseArgument(__LINE__);
  i64 count = 1;
  for (i32 i = 0; i < channels && count && count < kTooMany; ++i) count *= steps;
  return count;
}

// A matrix that is filled patch by patch from what stands on the steps of each channel.
class GridWriter {
 public:
  // `count` has to be the number of patches added later. The levels are stored channel after
  // channel: a range of 0 to 100 in 5 steps gives 0, 25, 50, 75, 100. A single step stands on the
  // lowest value, which also avoids dividing by zero.
  GridWriter(u32 type, i32 steps, i32 count)
      : channels_(BVColors::GetChannelCount(type)),
        steps_(steps),
        count_(count),
        levels_(std::max(channels_, 0) * std::max(steps, 0)),
        result_(std::max(channels_, 0), count, type) {
    double* level = levels_.GetBuffer();
    for (i32 channel = 0; channel < channels_; ++channel) {
      const double lowest = BVColors::GetChannelMin(type, channel);
      const double range = BVColors::GetChannelMax(type, channel) - lowest;
      for (i32 i = 0; i < steps; ++i) {
        *level++ = lowest + (steps > 1 ? i / (steps - 1.0) : 0) * range;
      }
    }
    to_ = result_.GetBuffer();
  }

  i32 GetChannels() const { return channels_; }
  double GetLevel(i32 channel, i32 step) const {
    return levels_.GetData()[channel * steps_ + step];
  }
  void Add(const i32* position) {
    for (i32 i = 0; i < channels_; ++i) Set(i, GetLevel(i, position[i]));
    ++written_;
  }
  void AddValues(const double* values) {
    for (i32 i = 0; i < channels_; ++i) Set(i, values[i]);
    ++written_;
  }
  // Moves the matrix out, so nothing may be added afterwards.
  BVMatrix Take() { return std::move(result_); }

 private:
  // The matrix holds the patches of one channel in a run, so the channels of a patch lie count_
  // apart: with 8 patches, channel 2 of the third patch is element 2 * 8 + 2 = 18.
  void Set(i32 channel, double value) { to_[i64{channel} * count_ + written_] = value; }

  i32 channels_, steps_, count_;
  BVArray<double> levels_;
  BVMatrix result_;
  double* to_;
  i32 written_ = 0;
};

// The next point of a grid, last channel fastest; false after the last one.
bool Advance(i32* position, i32 channels, i32 steps) {
  // Counts like an odometer: with 3 steps, 0 2 2 becomes 1 0 0. After the last point all places
  // are 0 again.
  for (i32 i = channels - 1; i >= 0; --i) {
    if (++position[i] < steps) return true;
    position[i] = 0;
  }
  return false;
}

// Walks through the grid in order, without the branches that get a third channel within.
void AddSurface(GridWriter& writer, i32* position, i32 channel, i32 steps, i32 within) {
  if (channel == writer.GetChannels()) return writer.Add(position);
  for (i32 i = 0; i < steps; ++i) {
    const bool isWithin = i > 0 && i < steps - 1;
    if (isWithin && within == 2) {
      // Two channels already lie within, so this one may only stand at a limit. The increment of
      // the loop turns this into the last step: of 5 steps only 0 and 4 are visited.
      i = steps - 2;
      continue;
    }
    position[channel] = i;
    AddSurface(writer, position, channel + 1, steps, within + isWithin);
  }
}

// Walks through one level of a chart that is dense near faces and diagonals, and visits what this
// level adds to the coarser ones. Branches without such points are left out: the finer grids of
// many channels have far more points than anybody could look at.
template <class Visitor>
class DynamicLevel {
 public:
  // The visitor is held by reference and has to outlive the walk.
  DynamicLevel(i32 channels, i32 steps, i32 level, const Visitor& visit)
      : channels_(channels), steps_(steps), level_(level), visit_(visit), place_(channels) {
    position_ = place_.GetBuffer();
  }

  void Walk() { Walk(0, State()); }

 private:
  struct State {
    // `odd` counts the channels on an odd step. As a level has 2 * steps - 1 steps of the one
    // before, the points of the coarser grid are those with even steps alone.
    i32 odd = 0, atLimit = 0, nearLimit = 0;
    bool isEqual = true, isDiagonal = true;  // all like the first channel; or like its opposite
  };

  bool IsKept(const State& s) const {
    if (level_ == 0) return true;
    if (!s.odd) return false;  // a point of the coarser grid
    // Kept are points with level_ channels at a limit and one more at a limit or next to it, the
    // gray diagonal except on the last level, and diagonals one step from a corner. With 3
    // channels and 5 steps, level 1 keeps 0 1 2 but not 1 2 2.
    return (s.atLimit >= level_ && s.atLimit + s.nearLimit > level_) ||
           (s.isEqual && level_ + 1 < channels_) || (s.isDiagonal && s.nearLimit >= 1);
  }
  // An upper bound for IsKept, which assumes that the remaining channels all end at a limit. It
  // may admit a branch in vain but must not reject one with a kept point, so the two have to
  // change together. isDiagonal covers isEqual as well, since equal steps are also diagonal.
  bool MayLeadToPoints(const State& s, i32 rest) const {
    return level_ == 0 || s.isDiagonal ||
           (s.atLimit + rest >= level_ && s.atLimit + s.nearLimit + rest > level_);
  }
  void Walk(i32 channel, const State& before) {
    if (channel == channels_) {
      if (IsKept(before)) visit_(position_, steps_);
      return;
    }
    for (i32 p = 0; p < steps_; ++p) {
      position_[channel] = p;
      State state = before;
      state.odd += p & 1;
      if (p == 0 || p == steps_ - 1) {
        ++state.atLimit;
      } else if (p == 1 || p == steps_ - 2) {
        ++state.nearLimit;
      }
      // The first channel is compared with itself here, so both flags hold until a later channel
      // differs.
      state.isEqual = state.isEqual && p == position_[0];
      state.isDiagonal = state.isDiagonal && (p == position_[0] || p == steps_ - 1 - position_[0]);
      if (MayLeadToPoints(state, channels_ - 1 - channel)) Walk(channel + 1, state);
    }
  }

  const i32 channels_, steps_, level_;
  const Visitor& visit_;
  BVArray<i32> place_;
  i32* position_;
};

template <class Visitor>
void VisitDynamicGrid(i32 channels, i32 steps, const Visitor& visit) {
  for (i32 level = 0; level < channels; ++level) {
    DynamicLevel(channels, steps, level, visit).Walk();
    // Halves the distance between steps: 3, 5, 9 for the levels of three channels. Old steps land
    // on even numbers, which IsKept leaves to the coarser level, so no point is visited twice.
    steps = CheckCount(i64{2} * steps - 1);
  }
}

}  // namespace

BVMatrix MakeGridPatches(u32 type, i32 steps) {
  const i32 channels = BVColors::GetChannelCount(type);
  // Zero steps are caught first, because without channels the empty product would ask for one
  // patch.
  const i32 count = CheckCount(steps == 0 ? 0 : CountGrid(channels, steps));
  GridWriter writer(type, steps, count);
  BVArray<i32> place(std::max(channels, 0));
  i32* position = place.GetBuffer();
  for (i32 i = 0; i < count; ++i, Advance(position, channels, steps)) writer.Add(position);
  return writer.Take();
}

BVMatrix MakeSurfacePatches(u32 type, i32 steps) {
  const i32 channels = BVColors::GetChannelCount(type);
  if (channels < 1) return BVMatrix();
  // Gives 11 steps for up to three channels, 8 for four and 3 from nine on.
  if (steps < 2) steps = std::clamp(33 / channels, 3, 11);
  // All channels at a limit, all but one, all but two.
  const i64 corners = CheckCount(CountGrid(channels, 2)), within = CheckCount(steps) - 2;
  // For n channels there are 2^n corners, n * 2^(n-1) edges and n(n-1)/2 * 2^(n-2) faces. Three
  // channels in 5 steps make 8 + 3 * 4 * 3 + 3 * 2 * 9 = 98, the 125 of the grid less the 27
  // inside.
  i64 count = corners + channels * (corners / 2) * within;
  // Keeps `within` small enough to be squared; a count that is too large already goes straight to
  // CheckCount, which raises.
  if (channels > 1 && count <= kMaxMadePatches) {
    count += i64{channels} * (channels - 1) / 2 * (corners / 4) * within * within;
  }
  GridWriter writer(type, steps, CheckCount(count));
  BVArray<i32> position(channels);
  AddSurface(writer, position.GetBuffer(), 0, steps, 0);
  return writer.Take();
}

BVMatrix MakeEdgePatches(u32 type, i32 steps) {
  const i32 channels = BVColors::GetChannelCount(type);
  if (channels < 1) return MakeGridPatches(type, 2);
  steps = std::max(steps, 2);
  const i64 corners = CheckCount(CountGrid(channels, 2));
  // Each channel has corners / 2 edges with steps - 2 patches between their ends: 8 + 3 * 4 * 3 =
  // 44 for three channels in 5 steps.
  const i32 count = CheckCount((steps - i64{2}) * (corners / 2) * channels + corners);
  GridWriter writer(type, steps, count);
  BVArray<i32> place(channels);
  i32* position = place.GetBuffer();
  for (i32 corner = 0; corner < corners; ++corner) {
    for (i32 i = 0; i < channels; ++i) {
      // The first channel takes the highest bit, so the corners come in grid order.
      position[i] = corner >> (channels - 1 - i) & 1 ? steps - 1 : 0;
    }
    writer.Add(position);
    for (i32 i = 0; i < channels; ++i) {
      // An edge is drawn from its low end only, otherwise it would come twice.
      if (position[i]) continue;
      for (i32 k = 1; k < steps - 1; ++k) {
        position[i] = k;
        writer.Add(position);
      }
      position[i] = 0;
    }
  }
  return writer.Take();
}

BVMatrix MakeWiredGridPatches(u32 type, i32 steps, i32 lineSteps, u32 flags) {
  const i32 channels = BVColors::GetChannelCount(type);
  if (lineSteps < 3 || steps < 2 || channels < 1) return MakeGridPatches(type, steps);
  const i64 points = CheckCount(CountGrid(channels, steps));
  // Each channel has points / steps rows of steps - 1 lines: 27 / 3 * 2 * 3 = 54 for three
  // channels in 3 steps.
  const i64 onLine = lineSteps - 2, lines = points / steps * (steps - 1) * channels;
  const bool hasDiagonal = (flags & kWithDiagonal) && channels >= 3;
  // With 3 steps and 4 patches to a line this is 6, so k runs from 1 to 5 and leaves out 3, which
  // makes the 2 * 2 patches counted below.
  const i64 diagonalSteps = (steps - i64{1}) * (lineSteps - 1);
  if (onLine > kMaxMadePatches) RaiseArgument(__LINE__);
  const i32 count =
      CheckCount(points + lines * onLine + (hasDiagonal ? (steps - 1) * onLine : i64{0}));
  GridWriter writer(type, steps, count);
  BVArray<i32> place(channels);
  BVArray<double> color(channels);
  i32* position = place.GetBuffer();
  double* values = color.GetBuffer();
  const auto blend = [](double a, double b, double t) { return a + t * (b - a); };
  do {
    writer.Add(position);
    for (i32 i = 0; i < channels; ++i) values[i] = writer.GetLevel(i, position[i]);
    for (i32 i = 0; i < channels; ++i) {
      // A point draws only the lines that lead upwards, so two neighbours do not both draw the one
      // between them.
      if (position[i] + 1 >= steps) continue;
      const double start = values[i], end = writer.GetLevel(i, position[i] + 1);
      for (i32 k = 1; k <= onLine; ++k) {
        values[i] = blend(start, end, k / (lineSteps - 1.0));
        writer.AddValues(values);
      }
      // The line of the next channel starts from the grid point again.
      values[i] = start;
    }
  } while (Advance(position, channels, steps));
  for (i64 k = 1; hasDiagonal && k < diagonalSteps; ++k) {
    if (k % (lineSteps - 1) == 0) continue;  // a point of the grid
    for (i32 i = 0; i < channels; ++i) {
      // With more than three channels the line joins what the last three reach.
      const double start = writer.GetLevel(i, 0);
      const double end = i < channels - 3 ? start : writer.GetLevel(i, steps - 1);
      values[i] = blend(start, end, static_cast<double>(k) / static_cast<double>(diagonalSteps));
    }
    writer.AddValues(values);
  }
  return writer.Take();
}

BVMatrix MakeDynamicGridPatches(u32 type, i32 steps) {
  const i32 channels = BVColors::GetChannelCount(type);
  if (channels < 1 || steps < 1) return MakeGridPatches(type, steps);
  CheckCount(CountGrid(channels, steps));
  i64 count = 0;
  // The first of two equal walks only counts, and raises as soon as the limit is passed. The
  // second has to visit the same points in the same order, as its writes rely on this count.
  VisitDynamicGrid(channels, steps, [&](const i32*, i32) { CheckCount(++count); });
  BVMatrix result(channels, static_cast<i32>(count), type);
  double* to = result.GetBuffer();
  BVVector lowest = BVColors::GetMinimumColor(type), range = BVColors::GetMaximumColor(type);
  range -= lowest;
  VisitDynamicGrid(channels, steps, [&](const i32* position, i32 levelSteps) {
    for (i32 i = 0; i < channels; ++i) {
      const double coordinate = levelSteps > 1 ? position[i] / (levelSteps - 1.0) : 0;
      // `to` moves on by one for each patch, and `count` leads to the next channel of the same
      // patch.
      to[i * count] = lowest.UncheckedGet(i) + coordinate * range.UncheckedGet(i);
    }
    ++to;
  });
  return result;
}

BVMatrix MakeTestGridPatches(u32 type, const BVArray<i32>& steps, u32* rowLength) {
  const i32 channels = BVColors::GetChannelCount(type);
  i32 s = steps.IsEmpty() ? 3 : steps.GetAt(0);
  if (channels < 2) return MakeGridPatches(type, s);
  // How many levels of each channel lie side by side, and how many one below the other.
  BVArray<i32> across(channels), down(channels);
  i64 width = 1, height = 1;
  for (i32 i = 0; i < channels; ++i) {
    if (i < steps.GetCount()) s = steps.GetAt(i);
    if (s < 2 || s > kMaxMadePatches) RaiseArgument(__LINE__);
    // The first channel runs down the chart and the second across it. Later ones are split into a
    // block that is about square, or, with 3 steps or fewer after the third channel, run across
    // and down in turn.
    if (i < 2) {
      across[i] = i == 0 ? 1 : s;
    } else if (i == 2 || s > 3) {
      across[i] = static_cast<i32>(std::sqrt(s));
    } else {
      across[i] = across.GetAt(i - 1) == 1 ? s : 1;
    }
    // Rounded up, so there can be more levels than asked for: 5 steps become 2 across and 3 down,
    // which is 6 levels.
    down[i] = (across.GetAt(i) - 1 + s) / across.GetAt(i);
    width *= across.GetAt(i);
    height *= down.GetAt(i);
    if (width > kMaxMadePatches || height > kMaxMadePatches) RaiseArgument(__LINE__);
  }
  BVMatrix result(channels, CheckCount(width * height), type);
  double* to = result.GetBuffer();
  i32 acrossBefore = 1, downBefore = 1;
  for (i32 i = 0; i < channels; ++i) {
    const i32 a = across.GetAt(i), d = down.GetAt(i);
    const double lowest = BVColors::GetChannelMin(type, i);
    const double range = BVColors::GetChannelMax(type, i) - lowest;
    for (i32 row = 0; row < height; ++row) {
      for (i32 col = 0; col < width; ++col) {
        // Earlier channels change faster in both directions. With 5 steps for three channels the
        // third has a = 2, d = 3 and blocks of 5 by 5: column 7, row 12 gives 1 * 3 + 2 = 5, its
        // highest level.
        const i32 level = col / acrossBefore % a * d + row / downBefore % d;
        *to++ = lowest + range * level / (a * d - 1);
      }
    }
    acrossBefore *= a;
    downBefore *= d;
  }
  if (rowLength) *rowLength = static_cast<u32>(width);
  return result;
}

BVMatrix MakeRampPatches(const BVVector& start, const BVVector& end, i32 count, u32 flags) {
  BVMatrix result(start.GetDim(), CheckCount(count), start.GetType());
  for (i32 i = 0; i < count; ++i) {
    // A single patch lies halfway between the two colours.
    double t = count > 1 ? i / (count - 1.0) : 0.5;
    if (t > 0 && t < 1) {
      // Bends only what lies between the ends, which stay exact. The middle of 0.5 becomes about
      // 0.33 with a dense start and 0.62 with a dense end.
      switch (flags & (kDenseStart | kDenseEnd)) {
        case kDenseStart | kDenseEnd:
          // The smooth curve is almost flat at its start; the second term makes sure that the
          // first patches still move away from it.
          t = std::max((3 - 2 * t) * t * t, 0.1 * t);
          break;
        case kDenseStart:
          t = std::pow(t, 1.6);
          break;
        case kDenseEnd:
          t = 1 - std::pow(1 - t, 1.4);
          break;
      }
    }
    result.SetColumn(i, start * (1 - t) + end * t);
  }
  // Removed only after blending, so the spacing stays: 5 patches without the first lie at 0.25,
  // 0.5, 0.75 and 1. The second test counts anew, as nothing may be left.
  if ((flags & kWithoutFirst) && result.GetCols()) result.RemoveColumn(0);
  if ((flags & kWithoutLast) && result.GetCols()) result.RemoveColumn(result.GetCols() - 1);
  return result;
}

BVMatrix MakeChannelRampPatches(u32 type, i32 count, u32 flags) {
  const BVVector white = BVColors::GetWhite(type);
  BVMatrix result;
  if (count == 1) flags |= kWithoutFirst;
  for (i32 i = 0; i < BVColors::GetChannelCount(type); ++i) {
    const BVVector full = BVColors::GetChannelDisplayColor(type, i);
    // Each ramp brings its own paper patch: 5 patches for four channels make 20 with paper four
    // times, or 16 with kWithoutFirst.
    result = ConcatColumns(result, MakeRampPatches(white, full, count, flags));
  }
  return result;
}
