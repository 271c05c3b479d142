/*
 * Turns a colour into grid point numbers and weights. The constructor works out how far apart
 * neighbours lie in each channel; FindPoints takes the cell's first point and the fractions from
 * FindCell and hands them to one of three routines, chosen by scheme and channel count. The
 * results stay in the object until the next FindPoints writes over them.
 */
#include "math/grid/GridCells.h"

#include <bit>

#include "math/grid/HyperSquareWeights.h"

namespace {

struct Axis {
  double t;
  i32 step;
};

// The larger fraction first. Colours come in any order, so that a branch would be guessed wrong as
// often as not; the masks keep the compiler from making one.
inline void Order(Axis& a, Axis& b) {
  // All bits set when the two must change places, else 0. Equal fractions stay, so that ties keep
  // the order of the channels, as in FindLongSimplexPoints.
  const u64 swap = -static_cast<u64>(a.t < b.t);
  const u64 first = std::bit_cast<u64>(a.t), second = std::bit_cast<u64>(b.t);
  const u64 change = (first ^ second) & swap;
  a.t = std::bit_cast<double>(first ^ change);
  b.t = std::bit_cast<double>(second ^ change);
  const i32 stepChange = (a.step ^ b.step) & static_cast<i32>(swap);
  a.step ^= stepChange;
  b.step ^= stepChange;
}

}  // namespace

BVGridCells::BVGridCells(const BVCLUT& table, u32 scheme, const BVVector& lowest,
                         const BVVector& highest)
    : sizes_(table.GetGridSizes().GetData()), scheme_(scheme), dim_(table.GetInputChannelCount()) {
  CheckCell(scheme, dim_);
  // These are pointers into the caller's vectors, which must outlive this object too. Limits of
  // another dimension are ignored.
  if (lowest.GetDim() == dim_ && highest.GetDim() == dim_) {
    lowest_ = lowest.GetData();
    highest_ = highest.GetData();
  }
  // The last channel varies fastest: sizes 4, 3, 5 give steps 15, 5, 1. The product is checked in
  // 64 bits before it is narrowed for the next channel.
  i64 step = 1;
  for (i32 i = dim_ - 1; i >= 0; --i) {
    steps_[i] = static_cast<i32>(step);
    step *= sizes_[i];
    if (step > INT32_MAX) BVRaise(BVError::IndexError, "BVInterpolation", __LINE__);
  }
}

i32 BVGridCells::FindCell(const double* color, double* fractions) const {
  i32 base = 0;
  for (i32 i = 0; i < dim_; ++i) {
    double x = color[i];
    if (lowest_) {
      const double range = highest_[i] - lowest_[i];
      if (range == 0) BVRaise(BVError::DivZero, "BVInterpolation", __LINE__);
      x = (x - lowest_[i]) / range;
    }
    fractions[i] = 0;
    const i32 size = sizes_[i];
    // A channel of one point has no cell; with its fraction at 0 the point a step beyond weighs
    // nothing.
    if (size < 2) continue;
    // The last cell with fraction 1, since a cell starting at the last point would reach beyond
    // the table. NaN fails both comparisons and counts as 0.
    if (x >= 1) {
      base += (size - 2) * steps_[i];
      fractions[i] = 1;
    } else if (x > 0) {
      const double position = x * (size - 1);
      const i32 cell = static_cast<i32>(position);
      base += cell * steps_[i];
      fractions[i] = position - cell;
    }
  }
  return base;
}

i32 BVGridCells::FindPoints(const double* color) {
  count_ = 0;
  if (dim_ < 1) return 0;
  double fractions[kMaxCellChannels];
  const i32 base = FindCell(color, fractions);
  if (!IsSimplexScheme(scheme_, dim_)) {
    FindAllPoints(base, fractions);
  } else if (dim_ == 3 || (dim_ == 4 && scheme_ == BVHyperSquareWeights::kSimplexLinearFourth)) {
    FindSimplexPoints(base, fractions);
  } else {
    FindLongSimplexPoints(base, fractions);
  }
  return count_;
}

// The commonest tables: three channels, or four with the last one linear.
void BVGridCells::FindSimplexPoints(i32 base, const double* t) {
  Axis a{t[0], steps_[0]}, b{t[1], steps_[1]}, c{t[2], steps_[2]};
  Order(a, b);
  Order(b, c);
  Order(a, b);
  const bool isLinear = dim_ == 4;
  const double upper = isLinear ? t[3] : 0, lower = 1 - upper;
  const i32 step = isLinear ? steps_[3] : 0;
  count_ = 0;
  auto add = [&](double weight, i32 point) {
    weights_[count_] = isLinear ? lower * weight : weight;
    points_[count_++] = point;
    if (!isLinear) return;
    weights_[count_] = upper * weight;
    points_[count_++] = point + step;
  };
  // From corner to corner one more channel goes to its upper end, the largest fraction first; the
  // weight is the drop to the next fraction. 0.7, 0.2, 0.5 give 0.3, 0.2, 0.3, 0.2 for corners 0,
  // 4, 5, 7.
  add(1 - a.t, base);
  add(a.t - b.t, base += a.step);
  add(b.t - c.t, base += b.step);
  add(c.t, base + c.step);
}

void BVGridCells::FindLongSimplexPoints(i32 base, const double* t) {
  const bool isFourthLinear = scheme_ == BVHyperSquareWeights::kSimplexLinearFourth && dim_ > 3;
  i32 order[kMaxCellChannels], used = 0;
  for (i32 i = 0; i < dim_; ++i) {
    if (isFourthLinear && i == 3) continue;
    i32 place = used++;
    for (; place > 0 && t[order[place - 1]] < t[i]; --place) order[place] = order[place - 1];
    order[place] = i;
  }
  // With the fourth channel at their upper end corners don't rise by themselves.
  i32 corners[2 * kMaxCellChannels];
  // Keeps the three arrays sorted by corner. With five channels the fourth one has bit 1, so that
  // corner 2 is stored right after corner 0, and corner 1 may still have to go between them.
  auto insert = [&](i32 corner, double weight, i32 point) {
    i32 place = count_++;
    for (; place > 0 && corners[place - 1] > corner; --place) {
      corners[place] = corners[place - 1];
      weights_[place] = weights_[place - 1];
      points_[place] = points_[place - 1];
    }
    corners[place] = corner;
    weights_[place] = weight;
    points_[place] = point;
  };
  i32 corner = 0, point = base;
  for (i32 i = 0; i <= used; ++i) {
    const double lower = i < used ? t[order[i]] : 0;
    const double weight = i == 0 ? 1 - lower : i < used ? t[order[i - 1]] - lower : t[order[i - 1]];
    if (isFourthLinear) {
      insert(corner, (1 - t[3]) * weight, point);
      insert(corner | 1 << (dim_ - 4), t[3] * weight, point + steps_[3]);
    } else {
      insert(corner, weight, point);
    }
    if (i < used) {
      corner |= 1 << (dim_ - 1 - order[i]);
      point += steps_[order[i]];
    }
  }
}

void BVGridCells::FindAllPoints(i32 base, const double* fractions) {
  const i32 corners = 1 << dim_;
  // From seven channels on the inside arrays are too small. The buffers are kept for later calls,
  // since the channel count doesn't change.
  if (corners > kInside && weights_ == weightsInside_) {
    weightsOutside_.SetSizeUninitialized(corners);
    pointsOutside_.SetSizeUninitialized(corners);
    weights_ = weightsOutside_.GetBuffer();
    points_ = pointsOutside_.GetBuffer();
  }
  count_ = corners;
  points_[0] = base;
  // Fractions are numbers from 0 to 1 here, so that nothing needs to be looked at.
  const bool isLinear = scheme_ == BVHyperSquareWeights::kMultilinear;
  if (isLinear) {
    weights_[0] = 1;
  } else {
    CalcCornerWeights(scheme_, dim_, fractions, weights_);
  }
  // Each channel doubles the corners done so far, the last channel first. For 0.25 and 0.5 the
  // weights go from 1 to 0.5, 0.5 and then to 0.375, 0.375, 0.125, 0.125.
  for (i32 i = dim_ - 1, bit = 1; i >= 0; --i, bit <<= 1) {
    const double fraction = fractions[i];
    const i32 step = steps_[i];
    for (i32 corner = 0; corner < bit; ++corner) points_[bit + corner] = points_[corner] + step;
    for (i32 corner = 0; isLinear && corner < bit; ++corner) {
      weights_[bit + corner] = weights_[corner] * fraction;
      weights_[corner] -= weights_[bit + corner];
    }
  }
}
