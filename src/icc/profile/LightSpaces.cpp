/*
 * Judges RGB profiles by where their forward transform puts a few device colours in Lab, with the
 * relative colorimetric intent. MixLightAlike compares three grays of two profiles, while
 * CalcLightRange measures one profile by the polygon of its six full colours.
 */
#include "icc/profile/LightSpaces.h"

#include <cmath>

#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "icc/profile/ICCProfile.h"

namespace {

BVVector FindLab(const BVICCProfile& profile, double red, double green, double blue) {
  const BVPtr<BVTrafo> toLab = profile.GetForwardTrafo(kIntentRelative);
  return ConvertColor(kColorLab, toLab->Apply(BVVector(3, kColorRGB, red, green, blue)));
}

}  // namespace

bool MixLightAlike(const BVICCProfile& a, const BVICCProfile& b) {
  constexpr double kNear = 2;
  if (a.GetColorSpace() != kColorRGB || b.GetColorSpace() != kColorRGB) return false;
  for (const double gray : {64., 128., 192.}) {
    const BVVector x = FindLab(a, gray, gray, gray), y = FindLab(b, gray, gray, gray);
    // A difference of 1, 1 and 1 is a distance of 1.73 and passes; 0, 2 and 1 make 2.24 and fail.
    if (std::hypot(x[0] - y[0], x[1] - y[1], x[2] - y[2]) > kNear) return false;
  }
  return true;
}

// The area that the full colours enclose, seen from above.
double CalcLightRange(const BVICCProfile& profile) {
  constexpr double kFull[][3] = {{255, 0, 0},   {255, 255, 0}, {0, 255, 0},
                                 {0, 255, 255}, {0, 0, 255},   {255, 0, 255}};
  const auto find = [&profile](const double(&color)[3]) {
    return FindLab(profile, color[0], color[1], color[2]);
  };
  double area = 0;
  // Starting from the last corner closes the polygon.
  BVVector last = find(kFull[5]);
  for (const auto& color : kFull) {
    const BVVector next = find(color);
    // Shoelace formula over a and b, without L. Corners at (60, 0) and (0, 60) add 1800; the
    // opposite order would subtract it.
    area += (last[1] * next[2] - next[1] * last[2]) / 2;
    last = next;
  }
  return area;
}
