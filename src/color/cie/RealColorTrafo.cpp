/*
 * Decides whether a surface can have a colour, and pulls a colour that fails towards a gray. The
 * test asks one Locus twice: for the colour, and for what it lacks to the white. That polygon is
 * built at the first question and only read afterwards, so threads can share it. The pull repeats
 * the test while it halves an interval in Lab, and the adjustment of primaries uses the pull to
 * find its scale.
 */
#include "color/cie/RealColorTrafo.h"

#include <algorithm>

#include "color/cie/CIETrafo.h"
#include "color/cie/Spectra.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

struct Chromaticity {
  double x, y;
};

// Twice the area of the triangle, positive when it turns to the left.
double CalcTurn(Chromaticity center, Chromaticity a, Chromaticity b) {
  return (a.x - center.x) * (b.y - center.y) - (a.y - center.y) * (b.x - center.x);
}

Chromaticity CalcChromaticity(const double* xyz) {
  const double sum = xyz[0] + xyz[1] + xyz[2];
  // Black has no chromaticity and would divide by zero. The centre stands in for it, so black
  // counts as light, and so does the nothing that the white itself lacks.
  if (sum < 0.001) return {1.0 / 3, 1.0 / 3};
  return {xyz[0] / sum, xyz[1] / sum};
}

// The chromaticities of single wavelengths, clockwise and closed. At both ends of the spectrum they
// come to lie so close that some would turn back; these are left out.
struct Locus {
  Chromaticity corners[kSpectrumSize + 1];
  i32 count = 0;

  Locus() {
    const BVMatrix& observer = GetObserver2Table();
    const BVVector& light = GetD50Spectrum();
    constexpr Chromaticity kCenter = {0.33, 0.33};
    for (i32 i = 0; i < kSpectrumSize; ++i) {
      double xyz[3];
      for (i32 row = 0; row < 3; ++row) xyz[row] = observer.Get(row, i) * light.Get(i);
      const Chromaticity point = CalcChromaticity(xyz);
      // A corner must turn clockwise from the last one kept, as Contains relies on this direction.
      if (count == 0 || CalcTurn(kCenter, corners[count - 1], point) < 0) corners[count++] = point;
    }
    corners[count] = corners[0];
  }

  bool Contains(const double* xyz) const {
    if (xyz[0] < 0 || xyz[1] < 0 || xyz[2] < 0) return false;
    const Chromaticity point = CalcChromaticity(xyz);
    for (i32 i = 0; i < count; ++i) {
      // Left of any edge is outside; a point on an edge still counts as inside. The last edge
      // joins both ends of the spectrum.
      if (CalcTurn(point, corners[i], corners[i + 1]) > 0) return false;
    }
    return true;
  }
};

}  // namespace

BVPtr<BVTrafo> BVRealColorTrafo::CloneForThread() {
  return BVPtr<BVTrafo>(this, false);
}

bool BVRealColorTrafo::IsRealColor(const BVVector& color) {
  static const BVVector white = BVColors::GetD50White();
  const BVVector xyz = ConvertCIEColor(kColorXYZ, color);
  return IsLight(xyz) && IsLight(white - xyz);
}

bool BVRealColorTrafo::IsLight(const BVVector& color) {
  static const Locus locus;
  return locus.Contains(ConvertCIEColor(kColorXYZ, color).GetData());
}

BVVector BVRealColorTrafo::MakeRealColor(const BVVector& color) {
  if (IsRealColor(color)) return color;
  const BVVector lab = ConvertCIEColor(kColorLab, color);
  // Leads from the gray to the colour: part 0 is the colour and part 1 the gray. A lightness of 90
  // aims at a gray of 70, one of 5 at 15.
  const BVVector way(3, kColorLab, lab.Get(0) - std::clamp(lab.Get(0), 15.0, 70.0), lab.Get(1),
                     lab.Get(2));
  double low = 0, high = 1;
  // Ten halvings narrow the edge down to 1/1024 of the way.
  for (i32 i = 0; i < 10; ++i) {
    const double part = (low + high) / 2;
    (IsRealColor(lab - part * way) ? high : low) = part;
  }
  return ConvertCIEColor(color.GetType(), lab - low * way);
}

void AdjustPrimariesToWhite(BVVector& red, BVVector& green, BVVector& blue, const BVVector& white) {
  BVVector* const primaries[] = {&red, &green, &blue};
  const BVVector whiteXYZ = ConvertColor(kColorXYZ, white);
  BVVector scaled[3], sum(3, kColorXYZ);
  for (i32 i = 0; i < 3; ++i) {
    scaled[i] = ConvertColor(kColorXYZ, *primaries[i]);
    const double most =
        Divide(BVRealColorTrafo::MakeRealColor(scaled[i]), whiteXYZ, false).GetMax();
    // A black primary has no largest channel to divide by and stays black here.
    if (most != 0) scaled[i] /= most;
    sum += scaled[i];
  }
  for (i32 i = 0; i < 3; ++i) {
    // Needs the complete sum of the first loop. If the other two bring 30 and 10 of 96 in X, this
    // one is raised to at least 56.
    const BVVector missing = whiteXYZ - (sum - scaled[i]);
    *primaries[i] = ConvertColor(primaries[i]->GetType(), ElementMax(scaled[i], missing));
  }
}
