/*
 * Corrects measured colours for the paper they lie on. Two of the transformations blend a colour
 * with its corrected form by a weight worked out for that colour, so a weight of 0 leaves it
 * unchanged; the third scales every colour between black and white points. For brighteners, Setup
 * derives factors_ from a spectral paper, and their presence decides whether reflectances stay
 * spectral in Apply or take the XYZ path of the base class. The scaling picks its space for each
 * colour, from the types of the colour and of the points that are set.
 */
#include "color/cie/PaperTrafo.h"

#include <algorithm>

#include "color/cie/CIETrafo.h"
#include "color/cie/Spectra.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

constexpr char kSource[] = "BVCIETools";
constexpr i32 kViolet = 3;  // the sample at 410 nm

// Brighteners turn ultraviolet light into blue: reflectance climbs to a peak and sinks to a valley
// behind it. The factors pull the peak down to the level of the valley.
BVVector CalcBrightenerFactors(const BVVector& paper, double strength) {
  if (paper.GetDim() != kSpectrumSize) BVRaise(BVError::DimMismatch, kSource, __LINE__);
  const double* const v = paper.GetData();
  constexpr i32 kEnd = 16;  // 540 nm, where no brightener glows
  // Both searches compare a sample with the next two, so one step in the other direction does not
  // end them. They stop at kEnd, which keeps all reads within index 17.
  i32 peak = kViolet;
  while (peak < kEnd && !(v[peak] > v[peak + 1] && v[peak] > v[peak + 2])) ++peak;
  i32 valley = peak;
  while (valley < kEnd && !(v[valley + 1] > v[valley] && v[valley + 2] > v[valley])) ++valley;

  BVVector factors = MakeConstantSpectrum(kColorReflectance, 1);
  // A paper without such a hump, for example a flat one, keeps factors of 1 and is not changed.
  if (v[peak] <= v[kViolet] || v[valley] <= v[kViolet] || v[peak] <= v[valley]) return factors;
  for (i32 i = kViolet; i <= valley; ++i) {
    const double s = static_cast<double>(i) / valley;
    // The curve in s is exactly 1 at the valley: 0.8 + 0.6 / 3. With 1.1 at sample 6 and a valley
    // of 0.85 at sample 16, s is 0.375 and the factor 0.773 * 0.976 = 0.754, which brings the peak
    // down to 0.83.
    const double factor = v[i] > 0 ? v[valley] / v[i] * (0.8 + 0.6 * s / (1 + 2 * s * s)) : 1;
    factors[i] = strength * std::clamp(factor, 0.5, 1.0) + 1 - strength;  // never adds light
  }
  return factors;
}

}  // namespace

BVBrightenerCorrectionTrafo::BVBrightenerCorrectionTrafo()
    : BVWhiteXYZTrafo(BVColors::GetD50White(), BVColors::GetD50White(), kScaleXYZ) {}

void BVBrightenerCorrectionTrafo::Setup(const BVVector& paper, double strength) {
  BVVector corrected;
  if (BVColors::IsMeasurementType(paper.GetType())) {
    factors_ = CalcBrightenerFactors(paper, strength);
    corrected = MultiplyElements(paper, factors_);
  } else {
    // Drops the factors of an earlier spectral paper; with them, reflectances would still take the
    // spectral path.
    factors_ = BVVector();
    corrected = ConvertCIEColor(kColorLab, paper);
    corrected[2] -= strength * 0.5 * std::clamp(corrected.Get(2), -10.0, 0.0);
  }
  Init(paper, corrected, kScaleXYZ);
  Update();
}

i32 BVBrightenerCorrectionTrafo::GetDstDim(i32 srcDim) const {
  return srcDim == kSpectrumSize && factors_.GetType() ? srcDim : 3;
}

// Apply and ApplyColumns choose their path by this answer, so the announced type and the result
// agree.
u32 BVBrightenerCorrectionTrafo::GetDstType(u32 srcType) const {
  return srcType == kColorReflectance && factors_.GetType() ? srcType : kColorXYZ;
}

BVVector BVBrightenerCorrectionTrafo::Apply(const BVVector& in) {
  if (GetDstType(in.GetType()) != kColorReflectance) return BVWhiteXYZTrafo::Apply(in);
  Update();
  // The temporary XYZ colour lives until this statement ends, so the pointer is valid while
  // CalcWeight reads it.
  const double weight = CalcWeight(ConvertCIEColor(kColorXYZ, in).GetData());
  return (1 - weight) * in + weight * MultiplyElements(in, factors_);
}

BVMatrix BVBrightenerCorrectionTrafo::ApplyColumns(const BVMatrix& in) {
  return GetDstType(in.GetType()) == kColorReflectance ? BVTrafo::ApplyColumns(in)
                                                       : BVWhiteXYZTrafo::ApplyColumns(in);
}

// Half the Z of the white already gives 1 - 0.5 * 0.5 = 0.75. Where Z exceeds X, the ratio lowers
// this: X = 30 and Z = 40 make it 0.5625. A colour without Z gets 0.
double BVBrightenerCorrectionTrafo::CalcWeight(const double* xyz) const {
  const double dark = 1 - std::clamp(xyz[2] / srcWhite_[2], 0.0, 1.0);
  const double weight = 1 - dark * dark;
  return xyz[2] > 0 && xyz[2] > xyz[0] ? weight * xyz[0] / xyz[2] : weight;
}

void BVBrightenerCorrectionTrafo::MapColor(double* xyz) const {
  // The weight depends on the colour before adaptation, so the base class works on a copy.
  double adapted[3] = {xyz[0], xyz[1], xyz[2]};
  BVWhiteXYZTrafo::MapColor(adapted);
  const double weight = CalcWeight(xyz);
  for (i32 i = 0; i < 3; ++i) xyz[i] = (1 - weight) * xyz[i] + weight * adapted[i];
}

void BVPaperXYZTrafo::Prepare() {
  if (method_ > kNeutral) BVRaise(BVError::ArgErr, kSource, 1145);
  BVXYZTrafoBase::Prepare();
}

void BVPaperXYZTrafo::MapColor(double* xyz) const {
  double t[3];
  for (i32 i = 0; i < 3; ++i) {
    const double span = srcWhite_[i] - srcBlack_[i];
    // Black comes to 0 and white to 1. Where both are equal, a span of 1 avoids dividing by zero.
    t[i] = (xyz[i] - srcBlack_[i]) / (span == 0 ? 1 : span);
  }
  const double most = std::max({t[0], t[1], t[2]}), least = std::min({t[0], t[1], t[2]});
  double weight = 0;
  if (method_ == kNeutralOrLight) {
    const double gray = 1 - std::clamp(most - least, 0.0, 1.0), light = std::clamp(most, 0.0, 1.0);
    // One property is enough: gray = 1 or light = 1 alone gives the full weight.
    weight = 1 - (1 - gray * gray) * (1 - light * light);
  } else if (most > 0) {
    // Equal channels give 3 - 2 = 1, while 1, 1 and 0.5 give 0.5.
    weight = std::clamp((t[0] + t[1] + t[2]) / most - 2, 0.0, 1.0);
  }
  for (i32 i = 0; i < 3; ++i) {
    const double scaled = dstBlack_[i] + t[i] * (dstWhite_[i] - dstBlack_[i]);
    xyz[i] = weight * scaled + (1 - weight) * xyz[i];
  }
}

void BVScaleCIETrafo::Point::Set(const BVVector& newColor) {
  xyz = newColor.GetType() ? ConvertColor(kColorXYZ, newColor) : BVVector();
  color = newColor;
}

bool BVScaleCIETrafo::Point::IsSpectral() const {
  // A point that is not set must not force the others into XYZ, as Apply skips it.
  return !IsSet() || color.GetType() == kColorReflectance;
}

void BVScaleCIETrafo::SetBlackAndWhite(const BVVector& srcBlack, const BVVector& srcWhite,
                                       const BVVector& dstBlack, const BVVector& dstWhite) {
  SetSrcBlack(srcBlack);
  SetDstBlack(dstBlack);
  SetSrcWhite(srcWhite);
  SetDstWhite(dstWhite);
}

u32 BVScaleCIETrafo::GetSrcType() const {
  return srcWhite_.IsSpectral() && srcBlack_.IsSpectral() ? kColorReflectance : kColorXYZ;
}

u32 BVScaleCIETrafo::GetDstType(u32 srcType) const {
  if (srcType && srcType != kColorReflectance) return kColorXYZ;
  return dstWhite_.IsSpectral() && dstBlack_.IsSpectral() ? kColorReflectance : kColorXYZ;
}

BVVector BVScaleCIETrafo::Apply(const BVVector& in) {
  const bool isSpectral = in.GetType() == kColorReflectance && srcBlack_.IsSpectral() &&
                          srcWhite_.IsSpectral() && dstBlack_.IsSpectral() &&
                          dstWhite_.IsSpectral();
  const auto get = [isSpectral](const Point& point) -> const BVVector& {
    return isSpectral ? point.color : point.xyz;
  };
  BVVector color = isSpectral ? in : ConvertColor(kColorXYZ, in);
  if (srcBlack_.IsSet()) color -= get(srcBlack_);
  if (srcWhite_.IsSet()) {
    const BVVector& white = get(srcWhite_);
    // The black has already left the colour, so it must leave the white too. From 2..90 to 1..96,
    // an X of 46 becomes 44 / 88 = 0.5 and then 0.5 * 95 + 1 = 48.5.
    color = Divide(color, srcBlack_.IsSet() ? white - get(srcBlack_) : white, false);
  }
  if (dstWhite_.IsSet()) {
    const BVVector& white = get(dstWhite_);
    color = MultiplyElements(color, dstBlack_.IsSet() ? white - get(dstBlack_) : white);
  }
  if (dstBlack_.IsSet()) color += get(dstBlack_);
  return color;
}

BVPtr<BVTrafo> BVScaleCIETrafo::CloneForThread() {
  // Apply changes no member, so the same object can serve another thread.
  return BVPtr<BVTrafo>(this, false);
}
