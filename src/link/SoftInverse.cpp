/*
 * Turns colours into inks and softens the result where the inks miss the colour. Apply sends the
 * inks of the inverse back through the device and measures the miss in Lab; if it is large enough,
 * it mixes in the inks of two neighbouring hues. The device must therefore accept what the inverse
 * gives.
 */
#include "link/SoftInverse.h"

#include <algorithm>
#include <cmath>

#include "color/cie/CIEFormulas.h"
#include "color/cie/LcsConversion.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/trafo/CloneScope.h"

BVPtr<BVTrafo> BVSoftInverse::CloneForThread() {
  BVCloneScope scope;
  const BVPtr<BVTrafo> inverse = scope.Clone(inverse_.Get()), device = scope.Clone(device_.Get());
  return inverse && device ? BVNew<BVSoftInverse>(inverse, device) : nullptr;
}

BVVector BVSoftInverse::Apply(const BVVector& in) {
  constexpr double kPrinted = 1, kFar = 4;                // Lab units
  constexpr double kYellow = 0.15, kBesideYellow = 0.25;  // as GetTurnFromYellow has them
  constexpr double kTurn = 5 * kDegree;
  const BVVector inks = inverse_->Apply(in), white = BVColors::GetD50White();
  const double miss =
      Distance(ConvertColor(kColorLab, in), ConvertColor(kColorLab, device_->Apply(inks)));
  if (miss <= kPrinted) return inks;
  // Without the bends of Lcs a turn keeps the chroma. Yellow has rules of its own.
  const BVVector lcs = XYZ2LcsBase(ConvertColor(kColorXYZ, in), white);
  const double fromYellow = std::fabs(GetTurnFromYellow(lcs[1], lcs[2]));
  // Grows with the miss and fades out towards yellow. Away from yellow, a miss of 2.5 gives 0.5 /
  // 3, about 0.17; from 4 on it stays at a third.
  const double share = std::min(1.0, (miss - kPrinted) / (kFar - kPrinted)) *
                       std::clamp((fromYellow - kYellow) / (kBesideYellow - kYellow), 0.0, 1.0) / 3;
  if (share <= 0) return inks;
  // The weights add up to one; at a share of a third all three inks count equally.
  BVVector soft = inks * (1 - 2 * share);
  for (const double turn : {-kTurn, kTurn}) {
    const double c = std::cos(turn), s = std::sin(turn);
    BVVector beside = lcs;
    beside[1] = c * lcs[1] - s * lcs[2];
    beside[2] = s * lcs[1] + c * lcs[2];
    // The inverse expects the type of the input, so the turned colour is converted back first.
    const BVVector color = ConvertColor(in.GetType(), LcsBase2XYZ(beside, white));
    soft += inverse_->Apply(color) * share;
  }
  return soft;
}
