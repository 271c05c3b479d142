/*
 * Predicts the colour of inks printed over each other on a substrate, from the colours of their
 * solids and a few parameters. MixInks starts with the substrate and lets PrintOver add one ink
 * after another; GetToneColor gives the tint of an ink on the bare substrate, and CalcMix joins it
 * with what is already there. MixAdditive instead sums the solids by their amounts. The inks and
 * the substrate are shared state that has to be set before mixing, and setters take a negative ink
 * number for the whole set, where getters answer the mean.
 */
#include "device/ink/MixInkTrafo.h"

#include <algorithm>
#include <cmath>

#include "base/core/Error.h"
#include "color/cie/XYZ2Emission.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/fit/Spline.h"

template class BVArray<BVInkRecord>;

namespace {

constexpr char kSource[] = "BVMixInkTrafo";
constexpr double kLeastAmount = 0.001;  // less ink is not seen

double GetLuminance(const BVVector& color) {
  return ConvertColor(kColorXYZ, color)[1];
}

BVVector Blend(const BVVector& from, const BVVector& to, double part) {
  return from + (to - from) * part;
}

BVVector GetMeasuredTone(const BVInkRecord& ink, const BVVector& substrate, double part) {
  // Without at least three tone values the columns of the curve are taken as evenly meant steps of
  // `part`, and with fewer than two columns the tint is a straight blend from the substrate.
  if (ink.toneValues.GetDim() < 3) {
    return ink.toneCurve.GetCols() < 2 ? Blend(substrate, ink.color, part)
                                       : BVLinearSpline(ink.toneCurve).Eval(part);
  }
  // The part is scaled to the last tone value, whatever its unit: with values 0, 50 and 100 a part
  // of 0.25 looks up 25. The position found between the values is where the spline is read.
  const double last = ink.toneValues[ink.toneValues.GetDim() - 1];
  return BVSmoothSpline(ink.toneCurve).Eval(ink.toneValues.FindPosition(part * last));
}

}  // namespace

// Until SetSubstrate is called the substrate reflects everything, so prints are computed as on an
// ideal white.
BVMixInkTrafo::BVMixInkTrafo() : substrate_(36, kColorReflectance) {
  substrate_.Fill(1);
}

template <class Function>
void BVMixInkTrafo::ForInks(i32 ink, Function function) {
  if (ink >= 0) return function(inks_.ElementAt(ink));
  for (i32 i = 0; i < inks_.GetCount(); ++i) function(inks_[i]);
}

template <class Function>
double BVMixInkTrafo::GetMeanOf(i32 ink, Function function) const {
  if (ink >= 0) return function(inks_.GetAt(ink));
  double sum = 0;
  for (const BVInkRecord& record : inks_) sum += function(record);
  // No inks give a mean of 0 instead of a division by zero.
  return inks_.IsEmpty() ? 0 : sum / inks_.GetCount();
}

i32 BVMixInkTrafo::GetDstDim(i32 srcDim) const {
  return BVColors::GetChannelCount(GetDstType(0));
}

// The source type follows the number of inks, so each AddInk changes what input this transform
// expects.
u32 BVMixInkTrafo::GetSrcType() const {
  return BVColors::GetDeviceColorType(inks_.GetCount());
}

u32 BVMixInkTrafo::GetDstType(u32 srcType) const {
  // The first ink decides the type for all of them; the substrate stands in while there is none.
  return (inks_.IsEmpty() ? substrate_ : inks_.GetAt(0).color).GetType();
}

// Answers the index of the new ink, which the setters take. A colour of unknown type is refused,
// as there is no way to convert it.
i32 BVMixInkTrafo::AddInk(const BVVector& color) {
  if (!BVColors::IsKnownType(color.GetType())) BVRaise(BVError::ArgErr, kSource, __LINE__);
  BVInkRecord ink;
  ink.color = ConvertColor(kColorReflectance, color);
  inks_.Add(ink);
  return inks_.GetCount() - 1;
}

void BVMixInkTrafo::SetInkColor(i32 ink, const BVVector& color) {
  const BVVector reflectance = ConvertColor(kColorReflectance, color);
  // Just the solid changes. A measured tone curve in the record stays as it was.
  ForInks(ink, [&](BVInkRecord& record) { record.color = reflectance; });
}

void BVMixInkTrafo::SetSubstrate(const BVVector& color) {
  substrate_ = ConvertColor(kColorReflectance, color);
}

void BVMixInkTrafo::SetInkOpacity(i32 ink, double opacity) {
  ForInks(ink, [=](BVInkRecord& record) { record.opacity = opacity; });
}

double BVMixInkTrafo::GetInkOpacity(i32 ink) const {
  return GetMeanOf(ink, [](const BVInkRecord& record) { return record.opacity; });
}

void BVMixInkTrafo::SetYuleNielsenGamma(i32 ink, double gamma) {
  ForInks(ink, [=](BVInkRecord& record) { record.yuleNielsenGamma = gamma; });
}

double BVMixInkTrafo::GetYuleNielsenGamma(i32 ink) const {
  return GetMeanOf(ink, [](const BVInkRecord& record) { return record.yuleNielsenGamma; });
}

void BVMixInkTrafo::SetCurveCorrection(i32 ink, double correction) {
  ForInks(ink, [=](BVInkRecord& record) { record.curveCorrection = correction; });
}

double BVMixInkTrafo::GetCurveCorrection(i32 ink) const {
  return GetMeanOf(ink, [](const BVInkRecord& record) { return record.curveCorrection; });
}

void BVMixInkTrafo::SetInkMode(i32 ink, u32 curveType) {
  ForInks(ink, [=](BVInkRecord& record) { record.curveType = curveType; });
}

void BVMixInkTrafo::SetSubstrateMode(i32 ink, u32 mode) {
  ForInks(ink, [=](BVInkRecord& record) { record.replacesBelow = mode; });
}

void BVMixInkTrafo::SetSubstrateParam(i32 ink, const BVVector& param) {
  // An empty vector brings back the default of a new record, so CalcMix finds a first value to
  // read.
  const BVVector value = param.GetDim() ? param : BVInkRecord().substrateParam;
  ForInks(ink, [&](BVInkRecord& record) { record.substrateParam = value; });
}

BVVector BVMixInkTrafo::GetSubstrateParam(i32 ink) const {
  if (ink >= 0) return inks_.GetAt(ink).substrateParam;
  if (inks_.IsEmpty()) return BVInkRecord().substrateParam;
  // The mean is taken element by element, so the parameters of the inks need the same length.
  BVVector sum = inks_.GetAt(0).substrateParam;
  for (i32 i = 1; i < inks_.GetCount(); ++i) sum += inks_.GetAt(i).substrateParam;
  return sum / inks_.GetCount();
}

void BVMixInkTrafo::CopyInk(i32 ink, const BVMixInkTrafo* other, i32 otherInk) {
  if (!other) return;
  if (ink < 0 || ink >= inks_.GetCount()) BVRaise(BVError::ArgErr, kSource, __LINE__);
  // Copied out first, because `other` may be this object and the record could then be the one that
  // is overwritten.
  const BVInkRecord record = other->inks_.GetAt(otherInk);
  inks_[ink] = record;
}

void BVMixInkTrafo::Dump(BVString& text) const {
  const auto getLab = [](const BVVector& color) {
    return BVColors::ColorToString(ConvertColor(kColorLab, color));
  };
  text += "White: " + getLab(substrate_) + "\n";
  text +=
      "Lab / YuleNielsenGamma / CurveCorrection / CurveType / SubstrMode / Opacity / SubstrParam\n";
  for (i32 i = 0; i < inks_.GetCount(); ++i) {
    const BVInkRecord& ink = inks_.GetAt(i);
    text += BVString::Format("%3d: ", i) + getLab(ink.color) +
            BVString::Format(" / %.2f / %.2f / %d / %d / %.2f / ", ink.yuleNielsenGamma,
                             ink.curveCorrection, static_cast<i32>(ink.curveType),
                             static_cast<i32>(ink.replacesBelow), ink.opacity) +
            ink.substrateParam.ToText("%.2f", ", ") + "\n";
  }
  text += BVString::Format("Avg: - / %.2f / - / - / - / %.2f / ", GetYuleNielsenGamma(-1),
                           GetInkOpacity(-1)) +
          GetSubstrateParam(-1).ToText("%.2f", ", ") + "\n";
}

// Typed device colours are brought to the range 0 to 1. Values without a known type pass
// unchanged, so the caller has to give them in that range.
BVVector BVMixInkTrafo::GetAmounts(const BVVector& device) {
  const u32 type = device.GetType();
  return BVColors::IsKnownType(type) && !BVColors::IsNormType(type) ? NormalizeColor(device)
                                                                    : device;
}

BVVector BVMixInkTrafo::AddColors(const BVVector& a, const BVVector& b) {
  // A spectrum and a colour of three values cannot be added, so both go to XYZ unless each is a
  // measurement.
  const bool isSpectral =
      BVColors::IsMeasurementType(a.GetType()) && BVColors::IsMeasurementType(b.GetType());
  const u32 type = isSpectral ? kColorReflectance : kColorXYZ;
  return ConvertColor(type, a) + ConvertColor(type, b);
}

BVVector BVMixInkTrafo::MixAdditive(const BVVector& device) {
  const BVVector amounts = GetAmounts(device);
  BVVector sum;
  for (i32 i = 0; i < amounts.GetDim(); ++i) {
    const BVVector& solid = inks_.GetAt(i).color;
    const bool isSpectral = BVColors::IsMeasurementType(device.GetType()) &&
                            BVColors::IsMeasurementType(solid.GetType());
    const BVVector color =
        ConvertColor(isSpectral ? kColorReflectance : kColorXYZ, solid) * amounts[i];
    // The first colour starts the sum, since an empty vector has neither type nor length to add
    // to.
    sum = i == 0 ? color : AddColors(sum, color);
  }
  return sum;
}

BVVector BVMixInkTrafo::PrintOver(const BVVector& below, i32 index, double amount,
                                  const BVVector& tone) {
  // Written as a negated comparison, so that NaN also leaves the colour below as it is.
  if (!(amount > kLeastAmount)) return below;
  const BVVector color = tone.GetDim() ? tone : GetToneColor(index, amount);
  const BVInkRecord& ink = inks_.GetAt(index);
  // In this mode the tint hides what lies below even at a small amount. Otherwise the covering
  // share is opacity times amount: 0.5 and 0.4 give 0.2.
  if (ink.replacesBelow == 1) return color;
  return CalcMix(below, color, substrate_, ink.opacity * amount, ink.color, ink.substrateParam);
}

BVVector BVMixInkTrafo::MixInks(const BVVector& device, const BVArray<i32>& order) {
  const BVVector amounts = GetAmounts(device);
  BVVector color = substrate_;
  u32 type = color.GetType();
  for (i32 step = 0; step < amounts.GetDim(); ++step) {
    // Steps beyond a short order print the ink of their own number: 1, 0 for three inks prints 1,
    // 0, 2. A short order must therefore rearrange the first inks, or one would print twice.
    const i32 ink = step < order.GetCount() ? order.GetAt(step) : step;
    // The running colour takes the type of each ink while it is spectral. Once an ink has brought
    // it to another type it stays there, as a spectrum cannot be won back from three values.
    if (BVColors::IsSpectralOrDensityType(type)) {
      type = GetInkColor(ink).GetType();
      color = ConvertColor(type, color);
    }
    color = PrintOver(color, ink, amounts[ink], BVVector());
  }
  // CalcMix answers in reflectance or XYZ, so the last result may not have the type kept here.
  return ConvertColor(type, color);
}

BVVector BVMixInkTrafo::GetToneColor(i32 index, double toneValue) {
  const BVInkRecord& ink = inks_.GetAt(index);
  // The ends are answered exactly, without rounding from the conversions below.
  if (toneValue == 0) return substrate_;
  if (toneValue == 1) return ink.color;
  // The correction bends the middle and leaves 0 and 1 in place: a tone of 0.5 with a correction
  // of 0.4 becomes 0.6.
  const double part = toneValue + (toneValue - toneValue * toneValue) * ink.curveCorrection;
  u32 curveType = ink.curveType;
  if (curveType == BVInkRecord::kAutomatic) {
    curveType = ink.toneCurve.GetCols() >= 2               ? BVInkRecord::kMeasured
                : ink.color.GetType() == kColorReflectance ? BVInkRecord::kYuleNielsen
                                                           : BVInkRecord::kLcs;
  }
  const auto blendIn = [&](u32 type) {
    return Blend(ConvertColor(type, substrate_), ConvertColor(type, ink.color), part);
  };
  const auto mixReflectances = [&] {
    return MixReflectances(ink.color, substrate_, part, ink.yuleNielsenGamma);
  };
  BVVector result;
  switch (curveType) {
    case BVInkRecord::kLab:
      result = blendIn(kColorLab);
      break;
    case BVInkRecord::kXYZ: {
      // Blending the square roots makes the middle darker than a straight blend: halfway from 0.81
      // to 0.01 gives 0.25 instead of 0.41.
      const BVVector from = SignedPow(ConvertColor(kColorXYZ, substrate_), 0.5);
      const BVVector to = SignedPow(ConvertColor(kColorXYZ, ink.color), 0.5);
      result = SignedPow(Blend(from, to, part), 2);
      break;
    }
    case BVInkRecord::kYuleNielsen:
      result = mixReflectances();
      break;
    case BVInkRecord::kLcs:
      result = blendIn(kColorLcs);
      break;
    case BVInkRecord::kMeasured:
      // The correction can push the part out of the measured range. The result then stays empty,
      // and the mixed reflectances below take its place.
      if (part > 0 && part < 1) result = GetMeasuredTone(ink, substrate_, part);
      break;
    default:
      BVRaise(BVError::ArgErr, kSource, __LINE__);
  }
  // A blend of three values has fewer elements than a spectral ink. The mixed spectrum then
  // supplies the missing detail and is adapted to the blended colour.
  if (result.GetDim() != ink.color.GetDim()) {
    const BVVector spectrum = mixReflectances();
    result = result.GetDim() ? AdaptColorValue(spectrum, result) : spectrum;
  }
  return ConvertColor(ink.color.GetType(), result);
}

// Splits the tint into a share that covers and a rest that lets the colour below through. The
// covering share is taken off the tint, the rest is mixed by MixChannels, and the share is added
// back on top. At a coverage of 1 with a tint equal to the solid, nothing from below remains.
BVVector BVMixInkTrafo::CalcMix(const BVVector& below, const BVVector& tone,
                                const BVVector& substrate, double coverage, const BVVector& solid,
                                const BVVector& param) {
  const bool isSpectral = BVColors::IsSpectralOrDensityType(below.GetType()) ||
                          BVColors::IsSpectralOrDensityType(tone.GetType());
  const u32 type = isSpectral ? kColorReflectance : kColorXYZ;
  const BVVector b = ConvertColor(type, below), s = ConvertColor(type, substrate);
  BVVector t = ConvertColor(type, tone);
  // The smaller of solid and tint in each element, so that taking off a coverage of up to 1 leaves
  // no negative rest from a tint that is not negative.
  const BVVector full = solid.GetDim() ? ElementMin(ConvertColor(type, solid), t) : t;
  double scatter = param.GetDim() ? param[0] : BVInkRecord().substrateParam[0];
  // An ink that is lighter than the paper covers it at least that far.
  const double fullSum = full.GetSum(), paperSum = s.GetSum();
  if (coverage < 1 && fullSum > paperSum && fullSum > 0) {
    // With sums of 30 for the ink and 24 for the paper the coverage is at least 0.2.
    coverage = std::max(coverage, 1 - paperSum / fullSum);
  }
  if (coverage > 0) {
    t -= full * coverage;
    // The covering share does not scatter: a parameter of 1 with a coverage of 0.5 is left at 0.5,
    // and 0.2 after the next factor.
    scatter *= 1 - coverage;
  }
  scatter *= 0.4;
  BVVector result = MixChannels(b, t, s, scatter, scatter);
  if (coverage > 0) result += full * coverage;
  result.SetType(type);
  return result;
}

BVVector BVMixInkTrafo::MixChannels(const BVVector& below, const BVVector& tone,
                                    const BVVector& substrate, double scatterBelow,
                                    double scatterTone) {
  BVVector result = below;
  for (i32 i = 0; i < result.GetDim(); ++i) {
    const double s = substrate[i];
    double b = below[i], t = tone[i];
    // Where both colours are darker than the substrate, scatter lifts each towards it, and more so
    // the darker the other one is. With 0.4 below, a tint of 0.6, a substrate of 0.8 and scatter
    // 0.2 they become 0.42 and 0.62. The old value of b is kept so that both steps start from the
    // same colours.
    if (s > 0 && s > b && s > t) {
      const double oldB = b;
      b += (1 - t / s) * scatterBelow * (s - b);
      t += (1 - oldB / s) * scatterTone * (s - t);
    }
    // The usual case multiplies the two relative to the substrate: 0.4 and 0.6 on 0.8 give 0.3.
    // Two negative values would multiply to a positive one, so the lower is taken instead. Where
    // both are at least as light as the substrate, the lighter counts, which also keeps a
    // substrate of 0 out of the division.
    result[i] = b < 0 || t < 0     ? std::min(b, t)
                : b >= s && t >= s ? std::max(b, t)
                : s > 0            ? b * t / s
                                   : b * t;
  }
  return result;
}

double CalcInkOpacity(const BVVector& inkOnPaper, const BVVector& paper, const BVVector& black,
                      const BVVector& inkOverBlack) {
  const double w = GetLuminance(inkOnPaper), p = GetLuminance(paper), k = GetLuminance(black);
  const double hidden = GetLuminance(inkOverBlack) * p - k * w, all = p * w - k * w;
  // A division is reached just when `all` is above a positive `hidden`, so the divisor cannot be 0
  // and the result stays between 0 and 1.
  return hidden <= 0 ? 0 : all > hidden ? hidden / all : 1;
}
