/*
 * Fits colours from the range between the black and white of a source into that of a destination,
 * in four ways. Each Prepare calls the base first and then derives constants from the whites and
 * blacks; MapColor changes one XYZ colour in place and only reads those constants. Prepare
 * therefore has to run before the first MapColor, and again when a white or black changes. One
 * class bends cone responses, two bend the XYZ channels one by one, and the last shifts only
 * colours near the ends.
 */
#include "color/cie/CompressionTrafo.h"

#include <algorithm>
#include <cmath>

#include "color/cie/CIEFormulas.h"
#include "color/space/Colors.h"

namespace {

constexpr BVMatrix3 kCAT02Inverse = kCAT02.Inverted();

double Sum(const double* color) {
  return color[0] + color[1] + color[2];
}
// std::pow gives NaN for a negative base with a broken exponent. Mirroring the curve at 0 keeps
// colours below black usable: -4 with exponent 0.5 becomes -2.
double SignedPower(double x, double exponent) {
  return x < 0 ? -std::pow(-x, exponent) : std::pow(x, exponent);
}
BVVector Point(double x, double y) {
  return BVVector::Of(x, y);
}

// How far a colour has passed the knees on its way to the end, in the channel that is last. 0 and
// below is not yet.
double CalcPassed(const double* xyz, const double* knee, const double* end) {
  double least = 0;
  for (i32 i = 0; i < 3; ++i) {
    // Works towards black and towards white, as the signs cancel: with knee 20 and end 2, a value
    // of 11 gives -9 / -18 = 0.5.
    const double span = end[i] - knee[i];
    const double passed = (xyz[i] - knee[i]) / (span == 0 ? 1 : span);
    // The minimum means that a strong colour with one channel still before its knee stays put.
    if (i == 0 || passed < least) least = passed;
  }
  return least;
}

void Move(double* xyz, double part, const double* from, const double* to) {
  // Written as a negation so that NaN also leaves the colour alone. A part above 1 is let through
  // and moves the colour by more than the whole step.
  if (!(part > 0)) return;
  for (i32 i = 0; i < 3; ++i) xyz[i] += part * (to[i] - from[i]);
}

}  // namespace

void BVPercCompressionTrafo::Prepare() {
  BVXYZTrafoBase::Prepare();
  kCAT02.Apply(mapSrcBlack_, coneSrcBlack_);
  kCAT02.Apply(mapDstBlack_, coneDstBlack_);
  kCAT02.Apply(srcWhite_, coneSrcSpan_);
  kCAT02.Apply(dstWhite_, coneDstSpan_);
  for (i32 i = 0; i < 3; ++i) {
    coneSrcSpan_[i] -= coneSrcBlack_[i];
    // MapColor divides by the source span, so it must not be 0. The destination span is only a
    // factor and may be.
    if (coneSrcSpan_[i] == 0) coneSrcSpan_[i] = 1;
    coneDstSpan_[i] -= coneDstBlack_[i];
  }

  // The range of tones of a medium, mostly a matter of its black, bends its middle.
  const double full = BVColors::GetD50White().GetSum();
  // A medium with the full white and no black gets exponent 1. With a black of a tenth of the full
  // sum the range is 0.9, and log(0.45) / log(0.5) gives 1.15.
  const auto calcExponent = [full](const double* black, const double* white) {
    const double range = 0.25 * Sum(white) + 0.75 * full - Sum(black);
    return full > range ? std::log(range * 0.5 / full) / std::log(0.5) : 1;
  };
  // Equal media give 1 and leave 0.3 in place. An exponent of 1.15 sends 0.3 to about 0.25, so the
  // middle gets darker.
  const double exponent = calcExponent(srcBlack_, srcWhite_) / calcExponent(dstBlack_, dstWhite_);
  curve_.SetThroughPoint(0.3, std::pow(0.3, exponent));
}

void BVPercCompressionTrafo::MapColor(double* xyz) const {
  double t[3];
  kCAT02.Apply(xyz, t);
  for (i32 i = 0; i < 3; ++i) t[i] = (t[i] - coneSrcBlack_[i]) / coneSrcSpan_[i];
  // Taken before the loop, which overwrites t.
  const double common = curve_.GetFactor(std::max({t[0], t[1], t[2]}));
  for (i32 i = 0; i < 3; ++i) {
    // Half of the factor is the channel's own and half is shared: the shared part keeps the ratios
    // of the channels, the own part shifts them. Negative results are then squeezed, -0.02 to
    // -0.01, and never get below -0.02.
    t[i] *= (curve_.GetFactor(t[i]) + common) / 2;
    // Responses below black have no room there.
    if (t[i] < 0) t[i] /= 1 - 50 * t[i];
    t[i] = coneDstBlack_[i] + t[i] * coneDstSpan_[i];
  }
  kCAT02Inverse.Apply(t, xyz);
}

void BVAbsCompressionTrafo::Prepare() {
  BVXYZTrafoBase::Prepare();
  srcExponent_ = 3.5 * Sum(srcBlack_) / Sum(srcWhite_) + 1;
  dstExponent_ = 3.5 * Sum(dstBlack_) / Sum(dstWhite_) + 1;
  // Makes the midpoints meet: source 0 to 100 and destination 4 to 80 give 0.84, so the source
  // becomes 0 to 84 and both have their middle at 42.
  scale_ = (Sum(dstWhite_) + Sum(mapDstBlack_)) / (Sum(srcWhite_) + Sum(mapSrcBlack_));
  for (i32 i = 0; i < 3; ++i) {
    Channel& channel = channels_[i];
    channel.black = scale_ * mapSrcBlack_[i];
    channel.white = scale_ * srcWhite_[i];
    const double low = std::max(channel.black, mapDstBlack_[i]);
    const double high = std::min(channel.white, dstWhite_[i]), span = high - low;
    channel.middle = (low + high) / 2;
    const BVVector middle = Point(channel.middle, channel.middle);
    const auto onDiagonal = [](double x) { return Point(x, x); };

    // With those numbers the gap at black is 4 / 76 = 0.053, which is raised to 1/12. The inner
    // points then lie at 10.3 and 16.7, and the upper limit of 1/6 keeps them below the middle.
    const double dark =
        std::clamp(std::abs(channel.black - mapDstBlack_[i]) / span, 1.0 / 12, 1.0 / 6);
    channel.dark.SetFromPoints(Point(channel.black, mapDstBlack_[i]), middle,
                               onDiagonal(low + dark * span), onDiagonal(low + 2 * dark * span));
    const double light = std::clamp(std::abs(channel.white - dstWhite_[i]) / span, 0.2, 0.4);
    channel.light.SetFromPoints(middle, Point(channel.white, dstWhite_[i]),
                                onDiagonal(high - 2 * light * span),
                                onDiagonal(high - light * span));
  }
}

void BVAbsCompressionTrafo::MapColor(double* xyz) const {
  for (i32 i = 0; i < 3; ++i) {
    const Channel& channel = channels_[i];
    const double srcSpan = channel.white - channel.black, dstSpan = dstWhite_[i] - mapDstBlack_[i];
    const double t = SignedPower((scale_ * xyz[i] - channel.black) / srcSpan, srcExponent_);
    double x = channel.black + srcSpan * t;
    // Both branches agree at the ends, where t is 0 or 1 and the linear one gives exactly the
    // destination's black or white.
    if (x > channel.black && x < channel.white) {
      x = (x < channel.middle ? channel.dark : channel.light).Evaluate(x);
    } else {
      x = mapDstBlack_[i] + dstSpan * t;
    }
    xyz[i] =
        mapDstBlack_[i] + dstSpan * SignedPower((x - mapDstBlack_[i]) / dstSpan, 1 / dstExponent_);
  }
}

void BVRelCompressionTrafo::Prepare() {
  BVXYZTrafoBase::Prepare();
  for (i32 i = 0; i < 3; ++i) {
    // A slope on the unit scale of the curve counts this many times in XYZ: 0.76 for 0 to 100 into
    // 4 to 80.
    const double contrast = (dstWhite_[i] - mapDstBlack_[i]) / (srcWhite_[i] - mapSrcBlack_[i]);
    curves_[i].SetFromSlopes(contrast, 1, 0.2);
  }
}

void BVRelCompressionTrafo::MapColor(double* xyz) const {
  for (i32 i = 0; i < 3; ++i) {
    // Keeps the argument of the curve strictly between 0 and 1.
    if (xyz[i] > mapSrcBlack_[i] && xyz[i] < srcWhite_[i]) {
      const double t = (xyz[i] - mapSrcBlack_[i]) / (srcWhite_[i] - mapSrcBlack_[i]);
      xyz[i] = mapDstBlack_[i] + (dstWhite_[i] - mapDstBlack_[i]) * curves_[i].EvaluateUnit(t);
    } else {
      xyz[i] = MapLinear(i, xyz[i]);
    }
  }
}

// The mode reaches the base only if black is compressed; otherwise the base gets 0.
BVMinCompressionTrafo::BVMinCompressionTrafo(u32 mode, bool compressesBlack, bool compressesWhite)
    : BVXYZTrafoBase(compressesBlack ? mode : 0),
      compressesBlack_(compressesBlack),
      compressesWhite_(compressesWhite) {}

void BVMinCompressionTrafo::Prepare() {
  BVXYZTrafoBase::Prepare();
  for (i32 i = 0; i < 3; ++i) {
    // The knees take the stricter medium: 0 to 100 and 4 to 80 give max(10, 11.6) = 11.6 for black
    // and min(60, 49.6) = 49.6 for white. Grays between them stay as they are.
    blackKnee_[i] = std::max(0.9 * mapSrcBlack_[i] + 0.1 * srcWhite_[i],
                             0.9 * mapDstBlack_[i] + 0.1 * dstWhite_[i]);
    whiteKnee_[i] = std::min(0.4 * mapSrcBlack_[i] + 0.6 * srcWhite_[i],
                             0.4 * mapDstBlack_[i] + 0.6 * dstWhite_[i]);
  }
}

void BVMinCompressionTrafo::MapColor(double* xyz) const {
  if (compressesBlack_) {
    // The part is 1 at the source black, which so lands on the destination black. With the knee at
    // 11.6, a gray of 5.8 is halfway and gains half of the 4, giving 7.8.
    Move(xyz, CalcPassed(xyz, blackKnee_, mapSrcBlack_), mapSrcBlack_, mapDstBlack_);
  }
  if (compressesWhite_) Move(xyz, CalcPassed(xyz, whiteKnee_, srcWhite_), srcWhite_, dstWhite_);
}
