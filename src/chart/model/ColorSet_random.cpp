// Patches drawn at random. The sequence of draws is part of the result: the same arguments have to
// give the charts that were printed years ago.
#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "base/core/Random.h"
#include "chart/model/ColorSet.h"
#include "color/space/Colors.h"

namespace {

constexpr u32 kFirstState = 123456789;
constexpr double kMaxInk = 400;  // of random sets

// A seed of zero leaves the generator in its fixed state. Any other is applied on top and the
// number after it thrown away; leaving out that draw would shift all later ones.
BVRandom StartRandom(i32 seed) {
  BVRandom random;
  random.SetSeed(kFirstState);
  if (seed != 0) {
    random.Seed(seed);
    random.Next();
  }
  return random;
}

// Finds the nearest of many patches. They are kept in cells by their first two channels, so that a
// search looks at few of them.
class PatchIndex {
 public:
  PatchIndex(const BVVector& lowest, const BVVector& range)
      : channels_(range.GetDim()), cells_(kSide * kSide) {
    for (i32 i = 0; i < std::min(channels_, 2); ++i) {
      lowest_[i] = lowest[i];
      size_[i] = range[i] / kSide;
    }
    smallest_ = channels_ > 1 ? std::min(size_[0], size_[1]) : size_[0];
  }

  void Add(const double* color) {
    std::vector<double>& cell = GetCell(GetPlace(color, 0), GetPlace(color, 1));
    cell.insert(cell.end(), color, color + channels_);
    ++count_;
  }
  i32 GetCount() const { return count_; }

  // The squared distance to the nearest patch. The search ends at one that is no farther than
  // `enough`.
  double FindNearest(const double* color, double enough) {
    const i32 x = GetPlace(color, 0), y = GetPlace(color, 1);
    double nearest = std::numeric_limits<double>::max();
    // Rings of cells around that of the colour, until all further ones are too far away.
    for (i32 ring = 0; ring < kSide && nearest > enough; ++ring) {
      // A cell `ring` places away has ring - 1 whole cells between it and the colour's own. With a
      // shortest side of 4, ring 3 is at least 8 away, so a squared distance below 64 cannot be
      // beaten there.
      const double gap = (ring - 1) * smallest_;
      if (ring > 1 && gap * gap > nearest) break;
      for (i32 i = std::max(x - ring, 0); i <= std::min(x + ring, kSide - 1); ++i) {
        // The outer two columns of a ring are walked in full, those between touch it at top and
        // bottom. Ring 2 around (10, 10) takes five cells each at 8 and 12, and two each at 9, 10
        // and 11. Ring 0 needs a step of 1, since 2 * 0 would never end the loop.
        const i32 step = ring == 0 || std::abs(i - x) == ring ? 1 : 2 * ring;
        for (i32 k = y - ring; k <= y + ring; k += step) {
          if (k >= 0 && k < kSide) nearest = std::min(nearest, FindInCell(GetCell(i, k), color));
        }
      }
    }
    return nearest;
  }

 private:
  static constexpr i32 kSide = 24;

  i32 GetPlace(const double* color, i32 channel) const {
    if (channel >= channels_ || !(size_[channel] > 0)) return 0;
    const double place = (color[channel] - lowest_[channel]) / size_[channel];
    // Values outside the range go to the cells at the edge, and this is settled before the cast.
    // For a range from 0 to 100, 50 falls in place 12, while 100 would give 24 and becomes 23.
    return place >= kSide ? kSide - 1 : place > 0 ? static_cast<i32>(place) : 0;
  }
  std::vector<double>& GetCell(i32 x, i32 y) { return cells_[static_cast<u32>(x * kSide + y)]; }
  double FindInCell(const std::vector<double>& cell, const double* color) const {
    double nearest = std::numeric_limits<double>::max();
    const double* const end = cell.data() + cell.size();
    for (const double* patch = cell.data(); patch < end; patch += channels_) {
      double square = 0;
      for (i32 i = 0; i < channels_; ++i) square += (patch[i] - color[i]) * (patch[i] - color[i]);
      nearest = std::min(nearest, square);
    }
    return nearest;
  }

  const i32 channels_;
  double lowest_[2] = {}, size_[2] = {}, smallest_;
  std::vector<std::vector<double>> cells_;
  i32 count_ = 0;
};

// Draws one patch after the other. What it answers is good until the next draw.
class PatchDrawer {
 public:
  PatchDrawer(u32 type, double inkLimit, u32 flags)
      : inkLimit_(inkLimit),
        flags_(flags),
        isInk_(BVColors::IsInkType(type)),
        lowest_(BVColors::GetMinimumColor(type)),
        range_(BVColors::GetMaximumColor(type) - lowest_),
        halfRange_(BVColors::GetValueRange(type) * 0.5),
        drawn_(lowest_.GetDim()),
        best_(lowest_.GetDim()) {}

  i32 GetChannels() const { return lowest_.GetDim(); }

  // Starts a generator of its own from the seed, so the patch depends on the arguments and not on
  // earlier calls.
  const double* Draw(i32 seed) {
    BVRandom random = StartRandom(seed);
    const i32 channels = GetChannels();
    double* color = drawn_.GetBuffer();
    std::fill_n(color, channels, 0.0);
    const bool isSparse = (flags_ & kFourInksAtMost) && channels >= 5;
    for (i32 i = 0; i < (isSparse ? 4 : channels); ++i) {
      // Four draws may hit the same channel more than once, in which case the later value replaces
      // the earlier; channels not hit stay at their minimum. The channel is drawn before its
      // value, an order the results depend on.
      const i32 channel = isSparse ? random.NextInt(0, channels - 1) : i;
      color[channel] =
          flags_ & kElevenLevels ? random.NextInt(0, 10) / 10.0 : random.NextFraction();
    }
    double sum = 0;
    for (i32 i = 0; i < channels; ++i) {
      color[i] = lowest_.UncheckedGet(i) + color[i] * range_.UncheckedGet(i);
      sum += color[i];
    }
    if (isInk_ && sum > inkLimit_) {
      // Keeps the proportions of the inks: five at 100 with a limit of 400 are each multiplied by
      // 0.8. Values scaled this way need no longer lie on the eleven levels.
      for (i32 i = 0; i < channels; ++i) color[i] *= inkLimit_ / sum;
    }
    return color;
  }

  PatchIndex MakeIndex() const { return PatchIndex(lowest_, range_); }

  // A patch far from all that are there.
  const double* DrawDistant(i32 seed, PatchIndex& index) {
    constexpr i32 kMaxTries = 50;
    const i32 channels = GetChannels(), count = index.GetCount();
    if (count < 1) return Draw(seed);
    double threshold = halfRange_;
    if (count > 1) {
      // Roughly how many patches stand along one side of an even grid. 81 in four channels make 3,
      // which halves the threshold. Below 2 the division is left out, as it would raise the
      // threshold instead.
      const double steps = std::pow(count, 1.0 / channels);
      if (steps >= 2) threshold /= steps - 1;
    }
    BVRandom random = StartRandom(seed);
    double bestSquare = -1;
    for (i32 i = 0; i < kMaxTries; ++i) {
      const double* color = Draw(random.Next());
      // The search may stop at a patch no farther than the best so far, because this try has then
      // lost already. The square can be too large in that case, but it is not above bestSquare.
      const double square = index.FindNearest(color, bestSquare);
      // The first try is taken without a comparison, since the root of -1 is not a number and
      // compares as false. Two squares that differ in the last bits can have the same root, and
      // then the earlier patch stays.
      if (i == 0 || std::sqrt(square) > std::sqrt(bestSquare)) {
        std::copy_n(color, channels, best_.GetBuffer());
        bestSquare = square;
        // Tested for a new best alone. An earlier best that the falling threshold has since passed
        // does not end the search, so more tries follow, 50 at the most.
        if (std::sqrt(square) > threshold) break;
      }
      threshold *= 0.95;
    }
    return best_.GetData();
  }

 private:
  const double inkLimit_;
  const u32 flags_;
  const bool isInk_;
  const BVVector lowest_, range_;
  const double halfRange_;
  BVVector drawn_, best_;
};

void CheckRows(const BVMatrix& set, const PatchDrawer& drawer) {
  if (drawer.GetChannels() != set.GetRows()) {
    BVRaise(BVError::DimMismatch, "BVPredefinedColorCharts", __LINE__);
  }
}

PatchIndex IndexColumns(const BVMatrix& set, i32 count, const PatchDrawer& drawer) {
  PatchIndex index = drawer.MakeIndex();
  for (i32 i = 0; i < count; ++i) index.Add(set.GetColumn(i).GetData());
  return index;
}

// Draws the columns from `first` on.
void DrawColumns(BVMatrix& set, i32 first, double inkLimit, u32 flags, BVRandom& random) {
  if (set.IsEmpty()) return;
  PatchDrawer drawer(set.GetType(), inkLimit, flags);
  CheckRows(set, drawer);
  const bool isFar = flags & kFarFromOthers;
  PatchIndex index = IndexColumns(set, isFar ? first : 0, drawer);
  double* values = set.GetBuffer();
  const i32 stride = set.GetCols();
  for (i32 i = first; i < stride; ++i) {
    const i32 seed = random.Next();
    const double* color = isFar ? drawer.DrawDistant(seed, index) : drawer.Draw(seed);
    if (isFar) index.Add(color);
    for (i32 channel = 0; channel < set.GetRows(); ++channel) {
      values[i64{channel} * stride + i] = color[channel];
    }
  }
}

// The first corners of the colour space, as far as there is room for them.
i32 WriteCorners(BVMatrix& set) {
  const i32 channels = set.GetRows(), cols = set.GetCols();
  const i32 count = channels < 31 ? std::min(cols, i32{1} << channels) : cols;
  for (i32 channel = 0; channel < channels; ++channel) {
    // The last channel changes fastest: with three channels column 1 is high in the last one and
    // column 4 in the first.
    const i32 bit = channels - 1 - channel;
    const double lowest = BVColors::GetChannelMin(set.GetType(), channel);
    const double highest = BVColors::GetChannelMax(set.GetType(), channel);
    for (i32 i = 0; i < count; ++i) {
      set.At(channel, i) = bit < 31 && (i >> bit & 1) ? highest : lowest;
    }
  }
  return count;
}

}  // namespace

// Ends and a jitter of zero return before drawing, so they use up no random number. For values 0,
// 40, 80, 100 and a jitter of 0.5, place 1 moves between 20 and 50 and place 2 between 70 and 90.
double GetJitteredValue(const BVVector& values, i32 place, double jitter, BVRandom& random) {
  const i32 last = values.GetDim() - 1;
  const double value = values[place];
  if (jitter <= 0 || place <= 0 || place >= last) return value;
  // Half of the way to a neighbour that may move as well, all of it to an end.
  const double part = random.NextDouble(-1, 1) * jitter;
  return value + (part < 0 ? part * (value - values[place - 1]) * (place == 1 ? 1 : 0.5)
                           : part * (values[place + 1] - value) * (place + 1 == last ? 1 : 0.5));
}

BVMatrix MakeAxisGridPatches(u32 type, const BVVector& values, i32 specialChannel,
                             const BVVector& specialValues, double jitter) {
  const i32 channels = BVColors::GetChannelCount(type);
  // A negative specialChannel passes and matches no channel, so all of them use `values`.
  if (specialChannel >= channels) {
    BVRaise(BVError::IndexError, "BVPredefinedColorCharts", __LINE__);
  }
  const auto getValues = [&](i32 channel) -> const BVVector& {
    return channel == specialChannel ? specialValues : values;
  };
  i64 count = 1;
  for (i32 i = 0; i < channels && count; ++i) {
    count *= getValues(i).GetDim();
    if (count > kMaxMadePatches) BVRaise(BVError::ArgErr, "BVPredefinedColorCharts", __LINE__);
  }
  BVMatrix result(channels, static_cast<i32>(count), type);
  if (result.IsEmpty()) return result;
  double* to = result.GetBuffer();
  BVRandom random = StartRandom(0);
  BVArray<i32> place(channels);
  i32* position = place.GetBuffer();
  for (i64 i = 0; i < count; ++i, ++to) {
    for (i32 channel = 0; channel < channels; ++channel) {
      to[channel * count] = GetJitteredValue(getValues(channel), position[channel], jitter, random);
    }
    // Counts like an odometer whose last channel turns fastest: with three values in two channels
    // the places run 0 0, 0 1, 0 2, 1 0.
    for (i32 k = channels - 1; k >= 0 && ++position[k] == getValues(k).GetDim(); --k) {
      position[k] = 0;
    }
  }
  return result;
}

BVVector MakeRandomPatch(u32 type, i32 seed, double inkLimit, u32 flags) {
  PatchDrawer drawer(type, inkLimit, flags);
  return BVVector(drawer.GetChannels(), type, drawer.Draw(seed));
}

BVVector MakeDistantRandomPatch(const BVMatrix& set, i32 seed, double inkLimit, u32 flags) {
  const u32 type = set.GetType();
  if (set.IsEmpty()) return MakeRandomPatch(type, seed, inkLimit, flags);
  PatchDrawer drawer(type, inkLimit, flags);
  CheckRows(set, drawer);
  PatchIndex index = IndexColumns(set, set.GetCols(), drawer);
  return BVVector(drawer.GetChannels(), type, drawer.DrawDistant(seed, index));
}

BVMatrix MakeRandomPatches(u32 type, i32 count, u32 flags, i32 seed) {
  const i32 channels = BVColors::GetChannelCount(type);
  if (count < 0 || count > kMaxMadePatches) {
    BVRaise(BVError::ArgErr, "BVPredefinedColorCharts", __LINE__);
  }
  // With eleven levels a large set of few channels would have the same patches again and again.
  i32 digits = 0;
  // One less than the number of decimal digits of 2 * count: 500 patches give 1000 and so 3, which
  // turns the levels off for up to three channels, while 499 give 998 and 2.
  for (i32 value = 2 * count; value >= 10; value /= 10) ++digits;
  if (digits >= channels) flags &= ~u32{kElevenLevels};
  BVMatrix result(channels, count, type);
  if (result.IsEmpty()) return result;
  const i32 first = flags & kWithCorners ? WriteCorners(result) : 0;
  BVRandom random = StartRandom(seed);
  DrawColumns(result, first, kMaxInk, flags, random);
  return result;
}

void FillRandomPatches(BVMatrix& set, i32 count, double inkLimit, u32 flags) {
  const i32 first = set.GetCols();
  if (first >= count) return;
  if (count > kMaxMadePatches) BVRaise(BVError::ArgErr, "BVPredefinedColorCharts", __LINE__);
  // Not started by StartRandom, so no number is thrown away here. The seed comes from the size of
  // the set and not from its colours: 10 columns of 4 rows give 123456829.
  BVRandom random;
  random.Seed(
      static_cast<i32>(static_cast<u32>(first) * static_cast<u32>(set.GetRows()) + kFirstState));
  // Worked on as a copy, so `set` keeps its columns when CheckRows raises an error.
  BVMatrix result = set;
  result.Resize(set.GetRows(), count);
  DrawColumns(result, first, inkLimit, flags, random);
  set = result;
}
