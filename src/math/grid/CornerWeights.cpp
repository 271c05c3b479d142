/*
 * Works out how much each of the 2^dim corners of a grid cell counts for a point inside it, given
 * by its fraction t in each channel. CalcCornerWeights checks the cell, clears all weights and
 * picks the scheme. The helpers write only corners that they reach and rely on the others being 0.
 * For fractions from 0 to 1 the weights add up to 1, apart from rounding.
 */
#include "math/grid/CornerWeights.h"

#include <algorithm>
#include <cmath>

#include "base/core/Error.h"
#include "math/grid/HyperSquareWeights.h"

namespace {

// Channel 0 has the highest bit, as in BVCLUT::GetCornerIndex: of 4 channels, channel 0 has 8 and
// channel 3 has 1.
constexpr i32 GetBit(i32 dim, i32 channel) {
  return 1 << (dim - 1 - channel);
}

// Divides the weight of each corner at the lower end of a channel between both ends.
void Split(double* weights, i32 count, i32 bit, double fraction) {
  if (fraction == 0) return;
  for (i32 corner = 0; corner < count; ++corner) {
    if (corner & bit || weights[corner] == 0) continue;
    weights[corner | bit] = weights[corner] * fraction;
    // Subtracts what went to the upper end, so the line before must have stored it already.
    weights[corner] -= weights[corner | bit];
  }
}

void CalcMultilinearWeights(i32 dim, const double* t, double* weights) {
  weights[0] = dim > 0;
  // From the lowest bit upwards, only corners below bit can have a weight yet, so each pass
  // doubles the part in use. For t = 0.5, 0.25 the first pass gives 0.75, 0.25 and the second
  // 0.375, 0.125, 0.375, 0.125.
  for (i32 channel = dim - 1; channel >= 0; --channel) {
    const i32 bit = GetBit(dim, channel);
    Split(weights, bit, bit, t[channel]);
  }
}

// The simplex of the first `count` of the channels that `skipped` leaves.
void CalcSimplexWeights(i32 dim, i32 count, i32 skipped, const double* t, double* weights) {
  i32 order[kMaxCellChannels] = {}, used = 0;
  for (i32 channel = 0; channel < dim && used < count; ++channel) {
    if (channel == skipped) continue;
    i32 place = used++;
    // Sorts the channels by falling fraction as they are inserted; equal ones keep their order.
    for (; place > 0 && t[order[place - 1]] < t[channel]; --place) order[place] = order[place - 1];
    order[place] = channel;
  }
  weights[0] = 1 - t[order[0]];
  i32 corner = 0;
  // Walks from corner 0 to the far corner, largest fraction first, and gives each corner the drop
  // to the next fraction. For t = 0.2, 0.7 corner 0 gets 0.3, corner 1 gets 0.5 and corner 3 gets
  // 0.2.
  for (i32 i = 0; i < used; ++i) {
    corner |= GetBit(dim, order[i]);
    weights[corner] = i + 1 < used ? t[order[i]] - t[order[i + 1]] : t[order[i]];
  }
}

void CalcSimplexLinearFourthWeights(i32 dim, const double* t, double* weights) {
  // Leaves out channel 3, so its bit is clear in each corner written here and the loop below can
  // fill the other half.
  CalcSimplexWeights(dim, dim, 3, t, weights);
  const i32 bit = GetBit(dim, 3);
  for (i32 corner = 0; corner < 1 << dim; ++corner) {
    if (corner & bit) continue;
    weights[corner | bit] = t[3] * weights[corner];
    weights[corner] = (1 - t[3]) * weights[corner];
  }
}

void CalcRadialWeights(i32 dim, const double* t, double* weights) {
  const double largest = *std::max_element(t, t + dim);
  // Here the point is corner 0 itself, and the scaling below would divide by 0.
  if (!(largest > 0)) return CalcSimplexWeights(dim, dim, -1, t, weights);
  double scaled[kMaxCellChannels];
  // Moves the point along the ray from corner 0 until its largest fraction is 1. For 0.5, 0.25
  // that is 1, 0.5: corners 2 and 3 get 0.5 each, times 0.5 makes 0.25, and corner 0 gets the
  // remaining 0.5.
  for (i32 i = 0; i < dim; ++i) scaled[i] = t[i] / largest;
  CalcMultilinearWeights(dim, scaled, weights);
  for (i32 corner = 1; corner < 1 << dim; ++corner) weights[corner] *= largest;
  weights[0] = 1 - largest;
}

// Six pyramids with their tops in the middle of the cube. Writes every `step`-th weight.
void CalcPyramidCubeWeights(const double* t, double* weights, i32 step) {
  const double x = std::fabs(t[0] - 0.5), y = std::fabs(t[1] - 0.5), z = std::fabs(t[2] - 0.5);
  // The channel farthest from the middle names the pyramid; the comparisons are strict, so ties go
  // to the later channel.
  const i32 axis = x > y && x > z ? 0 : y > z ? 1 : 2;
  const i32 first = axis == 0 ? 1 : 0, second = axis == 2 ? 1 : 2;
  const bool isUpper = !(t[axis] < 0.5);
  const double height = isUpper ? 1 - t[axis] : t[axis];
  const double size = 1 - 2 * height;
  double u = t[first], v = t[second];
  // Stretches the cross section to the full face. size is 0 only in the very middle, where the
  // face gets no weight and corners 0 and 7 take half each.
  if (size > 0) {
    u = (u - 0.5) / size + 0.5;
    v = (v - 0.5) / size + 0.5;
  }
  const i32 face = isUpper ? GetBit(3, axis) : 0, uBit = GetBit(3, first), vBit = GetBit(3, second);
  weights[face * step] = (1 - u) * (1 - v) * size;
  weights[(face | vBit) * step] = (1 - u) * v * size;
  weights[(face | uBit) * step] = u * (1 - v) * size;
  weights[(face | uBit | vBit) * step] = u * v * size;
  // The middle counts as the mean of the darkest and the lightest corner.
  weights[0] += height;
  // Adds instead of setting, since corner 0 or 7 may also belong to the face. The face holds 1 - 2
  // * height, and the two additions complete the 1.
  weights[7 * step] += height;
}

}  // namespace

// Has to agree with the choice in CalcCornerWeights, where kSimplex3 also becomes the plain
// simplex below four channels.
bool IsSimplexScheme(u32 scheme, i32 dim) {
  return scheme == BVHyperSquareWeights::kSimplex ||
         scheme == BVHyperSquareWeights::kSimplexLinearFourth ||
         (scheme == BVHyperSquareWeights::kSimplex3 && dim < 4);
}

void CheckCell(u32 scheme, i32 dim) {
  if (scheme > BVHyperSquareWeights::kPyramid) {
    BVRaise(BVError::UndefProc, "BVInterpolation", __LINE__);
  }
  if (dim > kMaxCellChannels) BVRaise(BVError::BufferTooSmall, "BVInterpolation", __LINE__);
}

void CalcCornerWeights(u32 scheme, i32 dim, const double* t, double* weights) {
  // Must come first: the helpers have arrays of kMaxCellChannels entries, and the fill below
  // writes 2^dim weights.
  CheckCell(scheme, dim);
  std::fill_n(weights, 1 << dim, 0.0);
  if (dim < 1) return;
  const bool isSmall = dim < 4;
  if (scheme == BVHyperSquareWeights::kMultilinear ||
      (scheme == BVHyperSquareWeights::kPyramid && dim < 3)) {
    CalcMultilinearWeights(dim, t, weights);
  } else if (scheme == BVHyperSquareWeights::kRadial) {
    CalcRadialWeights(dim, t, weights);
  } else if (scheme == BVHyperSquareWeights::kSimplex ||
             (isSmall && scheme != BVHyperSquareWeights::kPyramid)) {
    CalcSimplexWeights(dim, dim, -1, t, weights);
  } else if (scheme == BVHyperSquareWeights::kSimplexLinearFourth) {
    CalcSimplexLinearFourthWeights(dim, t, weights);
  } else {
    if (scheme == BVHyperSquareWeights::kSimplex3) {
      CalcSimplexWeights(dim, 3, -1, t, weights);
    } else {
      // The three channels of the cube own the highest bits, so its corners lie 2^(dim - 3) apart:
      // with 4 channels corner 7 is number 14.
      CalcPyramidCubeWeights(t, weights, 1 << (dim - 3));
    }
    // The remaining channels are linear: each divides the weights found so far between its two
    // ends.
    for (i32 channel = 3; channel < dim; ++channel) {
      Split(weights, 1 << dim, GetBit(dim, channel), t[channel]);
    }
  }
}
