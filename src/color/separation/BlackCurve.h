// What the black curves of several strategies share.
#pragma once

#include <algorithm>
#include <cmath>

#include "math/linear/Vector.h"

// The inks of a CMY colour from 0 to 1, in the order of their amounts.
struct BlackCurveInks {
  explicit BlackCurveInks(const BVVector& cmy) {
    double inks[] = {cmy[0] / 100, cmy[1] / 100, cmy[2] / 100};
    cyanOrMagenta = std::min(inks[0], inks[1]);
    std::sort(inks, inks + 3);
    low = inks[0];
    mid = inks[1];
    high = inks[2];
  }

  // How far the gray has come from where black begins (0) to full (1). A higher exponent holds it
  // back in light colours; the smooth form does so by all inks.
  double CalcGrowth(double exponent, double start, bool isSmooth) const {
    const double e = exponent + (4 - exponent) * start;
    double threshold = start, gray = low;
    if (mid > start) threshold *= (1 - mid) / (1 - start);
    if (e > 1) {
      threshold *= std::pow(std::fabs(start * high), (e - 1) / 2);
      gray *=
          isSmooth ? std::pow(std::fabs(high * mid), (e - 1) / 2) : std::pow(std::fabs(mid), e - 1);
    }
    return gray <= threshold || threshold >= 1 ? 0 : (gray - threshold) / (1 - threshold);
  }

  // Below a width of 100 colourful mixtures get less black.
  double GetWidthFactor(double width) const {
    const double color = high - cyanOrMagenta;
    return width < 100 ? std::max(0.0, 1 - 2 * (1 - width / 100) * color * color) : 1;
  }

  double low, mid, high, cyanOrMagenta;
};
