/*
 * Searches a line of colours for the point where the results of a transform come too close to the
 * ends of their range. Probes along the line give that range and a factor well inside it; a second
 * factor is then doubled until it lies outside, and the gap between the two is halved. Each probe
 * writes input and output, so both belong to the factor returned.
 */
#include "color/space/ScaleLimit.h"

#include <algorithm>
#include <cmath>

#include "color/space/Colors.h"
#include "math/trafo/Trafo.h"

double FindScaleLimit(BVTrafo& trafo, const BVVector& base, const BVVector& direction,
                      BVVector& input, BVVector& output, double margin) {
  const u32 type = trafo.GetDstType(base.GetType());
  const double middle = (BVColors::GetChannelMin(type, 0) + BVColors::GetChannelMax(type, 0)) / 2;
  const auto evaluate = [&](double scale) {
    input = base + scale * direction;
    output = trafo.Apply(input);
  };

  // Far out on both sides the results stand at the ends of their range.
  double lowest = middle, highest = middle, inside = 0, leastDistance = 0;
  for (i32 i = 0; i < 20; ++i) {
    // The probes are 0, then 0.25 to 128, then -0.25 to -64, each double the one before.
    const double scale = i == 0 ? 0 : i <= 10 ? std::ldexp(0.25, i - 1) : -std::ldexp(0.25, i - 11);
    evaluate(scale);
    lowest = std::min(lowest, output.GetMin());
    highest = std::max(highest, output.GetMax());
    double distance = 0;
    for (const double value : output) distance += std::abs(value - middle);
    if (i == 0 || distance < leastDistance) {
      leastDistance = distance;
      inside = scale;
    }
  }

  const double edge = (highest - lowest) * (margin > 0 ? margin : 1.0 / 255);
  // A black channel follows the others and says nothing about the limit.
  const auto isInside = [&](i32 channels) {
    const i32 last = std::min(channels, output.GetDim()) - 1;
    return output.GetMin(0, last) >= lowest + edge && output.GetMax(0, last) <= highest - edge;
  };
  double outside = inside == 0 ? 1 : std::abs(2 * inside);
  for (i32 i = 0; i < 20; ++i) {
    evaluate(outside);
    if (!isInside(output.GetDim())) break;
    outside *= 2;
  }
  double scale = inside;
  // Twenty halvings shrink a gap from 16 to 128 to about 0.0001.
  for (i32 i = 0; i < 20; ++i) {
    scale = (inside + outside) / 2;
    evaluate(scale);
    (isInside(3) ? inside : outside) = scale;
  }
  return scale;
}
