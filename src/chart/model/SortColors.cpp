/*
 * Computes new orders for the patches of a colour set and applies them to the matrix and its rows
 * of texts. SortColorSet settles mode and sheet size, then places patches by geometry, drops
 * duplicates or runs one sort object on a copy of the data. A sort object permutes only order_:
 * ResetOrder numbers the patches, ShellSort or Shuffle rearranges the numbers, and ApplyOrder
 * carries the result out. Compare reads colours through order_, so the data must not change before
 * ApplyOrder.
 */
#include "chart/model/SortColors.h"

#include <algorithm>
#include <cmath>

#include "chart/model/ColorChart.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/linear/PointSet.h"

namespace {

constexpr const char* kSource = "BVSortColors";
// Part of the two fixed orders: another seed would give other sheets for the same mode.
constexpr i32 kFixedSeed = 3141529;

// Negative when the smaller value is a.
i32 CompareValues(double a, double b) {
  // Equal values give 0, and so does a comparison with NaN, which is neither smaller nor larger.
  return a < b ? -1 : b < a ? 1 : 0;
}

// Where a patch of a sheet with h rows of w patches goes.
i64 GetTarget(i32 mode, i64 row, i64 col, i64 w, i64 h) {
  // Transposing and quarter turns make rows of h patches, the other modes keep w. With w = 3 and h
  // = 2, patch 0 goes to 0 when transposed, 1 turned right, 5 turned around, 4 turned left, 2 with
  // mirrored rows and 3 with reversed rows.
  switch (mode) {
    case kOrderTranspose:
      return col * h + row;
    case kOrderTurnRight:
      return (col + 1) * h - row - 1;
    case kOrderTurnAround:
      return (h - row) * w - col - 1;
    case kOrderTurnLeft:
      return (w - col - 1) * h + row;
    case kOrderMirrorRows:
      return (row + 1) * w - col - 1;
    default:
      return (h - row - 1) * w + col;
  }
}

// First notes for each place which patch comes there, then copies channel by channel.
BVMatrix ArrangeSheet(const BVMatrix& data, i64 w, i64 h, i32 mode, BVSampleTable* rows) {
  const i32 count = data.GetCols();
  // Plain reversal needs no full sheet and leaves no gaps. The other modes fill up the last row: 5
  // patches in rows of 3 take 6 places.
  const i64 places = mode == kOrderReverse ? count : w * h;
  // A width far beyond the number of patches would make a huge, nearly empty sheet. A large set
  // still passes as long as the padding does no more than double it.
  if (places > std::max<i64>(kMaxMadePatches, i64{2} * count)) {
    BVRaise(BVError::ArgErr, kSource, __LINE__);
  }
  // -1 marks places that no patch reaches.
  BVArray<i32> sources(static_cast<i32>(places), -1);
  i32* source = sources.GetBuffer();
  for (i32 i = 0; i < count; ++i) {
    source[mode == kOrderReverse ? count - 1 - i : GetTarget(mode, i / w, i % w, w, h)] = i;
  }
  BVMatrix result(data.GetRows(), sources.GetCount(), data.GetType());
  double* to = result.GetBuffer();
  for (i32 row = 0; row < data.GetRows(); ++row) {
    // The values of one channel lie next to each other, `count` of them, so the result can be
    // written straight through.
    const double* from = data.GetData() + i64{row} * count;
    for (const i32 patch : sources) *to++ = patch < 0 ? 0 : from[patch];
  }
  if (rows) {
    // Places without a patch have no texts either.
    const BVSampleTable old = *rows;
    const BVArray<BVString> none;
    for (i32 i = 0; i < sources.GetCount(); ++i) {
      if (source[i] >= 0) {
        MovePatchRow(old, rows, source[i], i);
      } else {
        // Without this the text that stood here before would stay beside an empty patch.
        rows->SetAtGrow(i, none);
      }
    }
  }
  return result;
}

// Keeps the first patch of each group of equal ones and the order of those that remain. A negative
// entry ends a group: 2 7 9 -1 4 5 removes 7, 9 and 5.
void RemoveDuplicatePatches(BVMatrix& data, BVSampleTable* rows) {
  const i32 count = data.GetCols();
  BVArray<u8> isRemoved(count);
  u8* removed = isRemoved.GetBuffer();
  i32 before = -1;
  for (const i32 patch : FindDuplicateColumns(data, 1e-5)) {
    if (patch >= 0 && before >= 0) removed[patch] = 1;  // not the first of its group
    before = patch;
  }
  BVArray<i32> kept;
  for (i32 i = 0; i < count; ++i) {
    if (!removed[i]) kept.Add(i);
  }
  data = SelectPatches(data, kept);
  // An empty table stays empty; moving rows would fill it with blank ones.
  if (!rows || rows->IsEmpty()) return;
  const BVSampleTable old = *rows;
  for (i32 i = 0; i < kept.GetCount(); ++i) MovePatchRow(old, rows, kept.GetAt(i), i);
  // Cuts off the old rows behind the last patch kept.
  rows->SetSize(kept.GetCount());
}

BVSortColorsByChannel::Mode GetChannelMode(i32 order) {
  switch (order) {
    case kOrderByFirstChannel:
      return BVSortColorsByChannel::kFirstChannelFirst;
    case kOrderByLastChannel:
      return BVSortColorsByChannel::kLastChannelFirst;
    case kOrderByLastInk:
      return BVSortColorsByChannel::kByLastInk;
    default:
      return BVSortColorsByChannel::kByInkCount;
  }
}

}  // namespace

// Exchanges positions only, so a swap costs the same for any number of channels.
void BVSortColors::Swap(i32 a, i32 b) {
  std::swap(order_.ElementAt(a), order_.ElementAt(b));
}

void BVSortColors::ResetOrder() {
  order_.SetSize(data_->GetCols());
  i32* order = order_.GetBuffer();
  for (i32 i = 0; i < order_.GetCount(); ++i) order[i] = i;
}

void BVSortColors::Reorder(bool reverse) {
  ResetOrder();
  // Which of two equal patches comes first depends on the steps of this sort. Another algorithm
  // would change printed orders even with the same Compare.
  ShellSort();
  // Reversing afterwards turns ties around too, which negating Compare would not do.
  if (reverse) std::reverse(order_.GetBuffer(), order_.GetBuffer() + order_.GetCount());
  ApplyOrder();
}

void BVSortColors::ApplyOrder() {
  const i32 count = order_.GetCount();
  // SortColorSet passes one matrix as both data and companion. Without the test for that, its
  // patches would be permuted twice.
  const bool hasCompanion =
      companion_ && companion_ != data_ && companion_->GetCols() == data_->GetCols();
  *data_ = SelectPatches(*data_, order_);
  if (hasCompanion) *companion_ = SelectPatches(*companion_, order_);
  if (!rows_) return;
  // Rows are overwritten in place, so they have to be read from a copy.
  const BVSampleTable old = *rows_;
  for (i32 i = 0; i < count; ++i) MovePatchRow(old, rows_, order_.GetAt(i), i);
}

i32 BVSortColorsByChannel::Compare(i32 a, i32 b) const {
  const i32 x = GetPatch(a), y = GetPatch(b), channels = data_->GetRows();
  if (mode_ >= 0) return CompareValues(data_->Get(mode_, x), data_->Get(mode_, y));
  // Modes below the known ones treat all patches as equal.
  if (mode_ < kByInkCount) return 0;
  if (mode_ == kFirstChannelFirst) {
    for (i32 i = 0; i < channels; ++i) {
      if (const i32 order = CompareValues(GetValue(x, i), GetValue(y, i))) return order;
    }
    return 0;
  }
  // The ink modes count the channels above 0.01 and note the last of them. By ink count, 0 0 100 0
  // comes before 50 50 0 0, as one ink is fewer than two; by last ink it comes after, as yellow
  // follows magenta. The other criterion decides ties.
  if (mode_ != kLastChannelFirst) {
    i32 countX = 0, countY = 0, lastX = 0, lastY = 0;
    for (i32 i = 0; i < channels; ++i) {
      // The last ink is 0 both for bare paper and for the first ink alone; the ink count tells
      // them apart.
      if (GetValue(x, i) > 0.01) ++countX, lastX = i;
      if (GetValue(y, i) > 0.01) ++countY, lastY = i;
    }
    const i32 byCount = countX - countY, byLast = lastX - lastY;
    const i32 first = mode_ == kByLastInk ? byLast : byCount;
    const i32 second = mode_ == kByLastInk ? byCount : byLast;
    if (first || second) return first ? first : second;
  }
  // Decides kLastChannelFirst, and the ink modes where count and last ink agree.
  for (i32 i = channels - 1; i >= 0; --i) {
    if (const i32 order = CompareValues(GetValue(x, i), GetValue(y, i))) return order;
  }
  return 0;
}

// midColor_ is computed from the two others, so they must stay declared before it.
BVSortColorsByPriority::BVSortColorsByPriority(BVMatrix* data, BVMatrix* companion,
                                               BVSampleTable* rows)
    : BVSortColors(data, companion, rows),
      minColor_(BVColors::GetMinimumColor(data->GetType())),
      maxColor_(BVColors::GetMaximumColor(data->GetType())),
      midColor_((minColor_ + maxColor_) * 0.5) {}

void BVSortColorsByPriority::Reorder(bool reverse) {
  // Checked once here because Compare reads midColor_ without a check for each channel.
  if (midColor_.GetDim() != data_->GetRows()) BVRaise(BVError::DimMismatch, kSource, __LINE__);
  BVSortColors::Reorder(reverse);
}

// The larger distance comes first, then the smaller sum, then the smaller value in the last
// channel that differs. Corners of CMYK are equally far from the middle, so the sum puts 0 0 0 0
// first, and 100 0 0 0 precedes 0 0 0 100 because it has less black.
i32 BVSortColorsByPriority::Compare(i32 a, i32 b) const {
  const i32 x = GetPatch(a), y = GetPatch(b), channels = data_->GetRows();
  double distanceX = 0, distanceY = 0, sumX = 0, sumY = 0;
  for (i32 i = 0; i < channels; ++i) {
    const double mid = midColor_.UncheckedGet(i), valueX = GetValue(x, i), valueY = GetValue(y, i);
    distanceX += (valueX - mid) * (valueX - mid);
    distanceY += (valueY - mid) * (valueY - mid);
    sumX += valueX;
    sumY += valueY;
  }
  if (distanceX != distanceY) return CompareValues(distanceY, distanceX);
  if (sumX != sumY) return CompareValues(sumX, sumY);
  for (i32 i = channels - 1; i >= 0; --i) {
    if (const i32 order = CompareValues(GetValue(x, i), GetValue(y, i))) return order;
  }
  return 0;
}

// Ranks by the channel farthest from the middle, so patches on the same shell around it stay
// together. Within a shell, more channels at their limits come first: in RGB 255 0 100 has two and
// precedes 255 100 100 with one. The plain distance decides the rest.
i32 BVSortForOptimization::Compare(i32 a, i32 b) const {
  struct Rank {
    double farthest = 0, distance = 0;
    i32 atLimits = 0;
  };
  const auto getRank = [&](i32 patch) {
    Rank rank;
    for (i32 i = 0; i < data_->GetRows(); ++i) {
      const double value = GetValue(patch, i), delta = midColor_.UncheckedGet(i) - value;
      rank.farthest = std::max(rank.farthest, std::abs(delta));
      rank.distance += delta * delta;
      // Only exact limits count; a value a hair inside is not on the face.
      rank.atLimits += value == minColor_.UncheckedGet(i) || value == maxColor_.UncheckedGet(i);
    }
    rank.distance = std::sqrt(rank.distance);
    return rank;
  };
  const Rank x = getRank(GetPatch(a)), y = getRank(GetPatch(b));
  if (x.farthest != y.farthest) return CompareValues(y.farthest, x.farthest);
  if (x.atLimits != y.atLimits) return y.atLimits - x.atLimits;
  return CompareValues(y.distance, x.distance);
}

i32 BVSortColorsByDistance::Compare(i32 a, i32 b) const {
  // Squares keep the order of the distances, so no root is needed.
  return CompareValues(SquaredDistance(data_->GetColumn(GetPatch(a)), reference_),
                       SquaredDistance(data_->GetColumn(GetPatch(b)), reference_));
}

BVRandomizeColors::BVRandomizeColors(BVMatrix* data, BVMatrix* companion, BVSampleTable* rows,
                                     i32 seed)
    : BVSortColors(data, companion, rows) {
  // Zero asks for the clock, so it cannot serve as a seed for a repeatable order.
  if (seed == kFromClock) {
    random_.Randomize();
  } else {
    random_.Seed(seed);
  }
}

// Nothing is compared here, and `reverse` has no effect. Shuffle is the step that BVGenerateStrips
// replaces; it relies on order_ being numbered before.
void BVRandomizeColors::Reorder(bool reverse) {
  ResetOrder();
  Shuffle();
  ApplyOrder();
}

// Each place is exchanged with any other one: fixed orders are made of exactly these draws.
void BVRandomizeColors::Shuffle() {
  const i32 count = order_.GetCount();
  i32* order = order_.GetBuffer();
  for (i32 i = 0; i < count; ++i) std::swap(order[i], order[random_.NextInt(0, count - 1)]);
}

BVMatrix SortColorSet(const BVMatrix& data, i32& width, i32 mode, BVSampleTable* rows) {
  // An empty set returns before the mode is checked and leaves `width` as it is.
  if (data.IsEmpty()) return data;
  const bool isAcross = width < 0;
  // Read along the other side, a right turn looks like a left one and mirrored rows like reversed
  // ones. The remaining modes are the same either way.
  if (isAcross) {
    switch (mode) {
      case kOrderTurnRight:
        mode = kOrderTurnLeft;
        break;
      case kOrderTurnLeft:
        mode = kOrderTurnRight;
        break;
      case kOrderMirrorRows:
        mode = kOrderReverseRows;
        break;
      case kOrderReverseRows:
        mode = kOrderMirrorRows;
        break;
    }
  }
  if (mode < kOrderAsIs || mode > kOrderFixedStrips) BVRaise(BVError::UndefProc, kSource, __LINE__);
  const i32 count = data.GetCols();
  // Without a width the sheet becomes about square: 24 patches give the root of 25, so 5. Taking
  // the absolute value in 64 bits also covers the smallest i32, which has no positive counterpart.
  const i64 w = width ? std::abs(i64{width}) : IntegerSquareRoot(CheckedIntCast(i64{count} + 1));
  // Rounds up, so that a started row counts: 10 patches in rows of 4 need 13 / 4 = 3.
  const i64 h = (count - 1 + w) / w;
  i64 newWidth = w;
  BVMatrix result = data;
  switch (mode) {
    case kOrderAsIs:
      break;
    case kOrderReverse:
    case kOrderTranspose:
    case kOrderTurnRight:
    case kOrderTurnAround:
    case kOrderTurnLeft:
    case kOrderMirrorRows:
    case kOrderReverseRows:
      result = ArrangeSheet(data, w, h, mode, rows);
      // These modes exchange the sides of the sheet, so its former height is the new width.
      if (mode == kOrderTranspose || mode == kOrderTurnRight || mode == kOrderTurnLeft) {
        newWidth = h;
      }
      break;
    case kOrderRandom:
      BVRandomizeColors(&result, &result, rows, BVRandomizeColors::kFromClock).Reorder(false);
      break;
    case kOrderFixedRandom:
      BVRandomizeColors(&result, &result, rows, kFixedSeed).Reorder(false);
      break;
    case kOrderRandomStrips:
      BVGenerateStrips(&result, &result, rows, CheckedIntCast(w), BVRandomizeColors::kFromClock)
          .Reorder(false);
      break;
    case kOrderFixedStrips:
      BVGenerateStrips(&result, &result, rows, CheckedIntCast(w), kFixedSeed).Reorder(false);
      break;
    case kOrderWithoutDuplicates:
      RemoveDuplicatePatches(result, rows);
      break;
    case kOrderForOptimization:
      BVSortForOptimization(&result, &result, rows).Reorder(false);
      break;
    case kOrderByPriority:
      BVSortColorsByPriority(&result, &result, rows).Reorder(false);
      break;
    default:
      BVSortColorsByChannel(&result, &result, rows, GetChannelMode(mode)).Reorder(false);
      break;
  }
  // The sign goes back in, so the caller can pass the width on to another call with the same
  // reading direction.
  width = CheckedIntCast(isAcross ? -newWidth : newWidth);
  return result;
}

// `source` must not be the table being written, or a row could be read after it was replaced.
// `from` must not be negative; ArrangeSheet sorts out its empty places before calling.
void MovePatchRow(const BVSampleTable& source, BVSampleTable* destination, i32 from, i32 to) {
  if (!destination) return;
  destination->SetAtGrow(to, from < source.GetCount() ? source.GetAt(from) : BVArray<BVString>());
}
