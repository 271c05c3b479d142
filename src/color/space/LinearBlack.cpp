/*
 * Trades black for equal amounts of cyan, magenta and yellow by a scale and an offset common to
 * all three, which depend on the black and on the smallest ink.
 */
#include "color/space/LinearBlack.h"

#include <algorithm>

#include "color/space/ColorTypes.h"

BVVector AddLinearBlack(const BVVector& cmy, double black, double factor) {
  const double c = cmy.Get(0), m = cmy.Get(1), y = cmy.Get(2);
  const double k = std::clamp(black, 0.0, 100.0), share = k / 100;
  // The offset needs the smallest ink of the result, so that is solved for first. With cmy 90 and
  // black 50 at factor 0.9, gray = (90 - 45) / 0.5 = 90, the offset is 40.5, the scale 0.55, and
  // each ink (90 - 40.5) / 0.55 = 90.
  const double gray = (std::min({c, m, y}) - factor * k) / (share + factor - 2 * factor * share);
  const double offset = factor * k - (1 - factor) * gray * (1 - share), scale = 1 - factor * share;
  return BVVector(4, kColorCMYK, (c - offset) / scale, (m - offset) / scale, (y - offset) / scale,
                  k);
}

BVVector RemoveLinearBlack(const BVVector& cmyk, double factor) {
  const double c = cmyk.Get(0), m = cmyk.Get(1), y = cmyk.Get(2), k = cmyk.Get(3);
  const double share = k / 100;
  const double offset = factor * k - (1 - factor) * std::min({c, m, y}) * (1 - share);
  const double scale = 1 - factor * share;
  return BVVector(3, kColorCMY, c * scale + offset, m * scale + offset, y * scale + offset);
}
