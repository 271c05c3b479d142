// White, black, and the black that black-point compensation counts on.
#include <algorithm>
#include <cmath>

#include "base/settings/GlobalSettings.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "icc/profile/ICCProfile.h"
#include "icc/tag/ICCNumberTags.h"
#include "math/linear/Algebra.h"
#include "math/trafo/TrafoList.h"

namespace {

constexpr double kMaxBlack = 50;  // no medium has a lighter one

BVVector ReadXYZ(const BVICCProfile& profile, u32 signature) {
  const auto* tag = BVCast<BVICCXYZTag>(profile.FindTag(signature));
  return tag ? tag->GetXYZ() : BVVector();
}

bool UsesOldBPC() {
  return BVGlobalSettings::GetBool("UseOldBPC", false, true);
}

BVVector Lab(double l, double a = 0, double b = 0) {
  return BVVector(3, kColorLab, l, a, b);
}

BVVector Neutral(const BVVector& lab) {
  return Lab(lab[0]);
}

bool IsPrinterWithBlack(const BVICCProfile& profile) {
  return profile.GetDeviceClass() == FourCC("prtr") &&
         BVColors::GetChannelCount(profile.GetColorSpace()) >= 4;
}

// The ends of the part of a curve where it leaves the black, and the L* where the parabola through
// that part reaches 0.
struct BlackCurve {
  BVVector l, y;  // y from 0 to 1

  bool FindSpan(i32 intent, i32& first, i32& last) const {
    const bool isRelative = intent == kIntentRelative;
    const double low = isRelative ? 0.1 : 0.03, high = isRelative ? 0.5 : 0.25;
    const auto isInside = [&](i32 i) { return y[i] >= low && y[i] < high; };
    first = 0;
    last = y.GetDim() - 1;
    while (first <= last && !isInside(first)) ++first;
    while (last >= first && !isInside(last)) --last;
    return last - first + 1 >= 3;
  }
  BVVector Fit(i32 first, i32 last) const {
    BVMatrix powers(last - first + 1, 3);
    for (i32 i = first; i <= last; ++i) {
      powers.At(i - first, 0) = 1;
      powers.At(i - first, 1) = l[i];
      powers.At(i - first, 2) = l[i] * l[i];
    }
    return SolveLeastSquares(powers, y.SubVector(first, last - first + 1));
  }
};

double FindRoot(const BVVector& c) {
  if (std::fabs(c[2]) < 1e-10) {
    if (c[1] == 0) return c[0] <= 0 ? 0 : kMaxBlack;
    return std::clamp(-c[0] / c[1], 0.0, kMaxBlack);
  }
  const double d = c[1] * c[1] - 4 * c[2] * c[0];
  return d > 0 ? std::clamp((std::sqrt(d) - c[1]) / (2 * c[2]), 0.0, kMaxBlack) : 0;
}

// From Lab through the device and back.
BVPtr<BVTrafoList> NewRoundTrip(const BVPtr<BVTrafo>& inverse, const BVPtr<BVTrafo>& forward) {
  return BVNew<BVTrafoList>(std::initializer_list<BVPtr<BVTrafo>>{
      BVNew<BVDefaultColorTrafo>(kColorLab, inverse->GetSrcType()), inverse, forward,
      BVNew<BVDefaultColorTrafo>(forward->GetDstType(0), kColorLab)});
}

// Whether a white lies on the line of daylight (CIE 15), and is no brighter than a white can be.
bool IsBlueDaylight(const BVVector& white) {
  constexpr double kMostOff = 0.01, kBrightest = 1.01;
  if (white[2] <= 0.95 * white[1] || white[1] > kBrightest) return false;
  const double x = white[0] / white.GetSum(), y = white[1] / white.GetSum();
  return std::fabs(-3 * x * x + 2.87 * x - 0.275 - y) < kMostOff;
}

}  // namespace

BVVector BVICCProfile::GetWhitePoint(bool displayAsD50) const {
  const BVVector d50 = BVColors::GetD50White(), white = ReadXYZ(*this, FourCC("wtpt"));
  const u32 deviceClass = GetDeviceClass();
  if (white.GetDim() == 0 || (displayAsD50 && deviceClass == FourCC("mntr"))) return d50;
  // Some cameras and working spaces are described as displays are, with the colour of a light. That
  // of scanners is the paper they saw, which is never that blue, or what full values would be.
  const bool isLight = deviceClass != FourCC("prtr") && IsBlueDaylight(white);
  return displayAsD50 && isLight ? d50 * white[1] : white * 100;
}

BVVector BVICCProfile::GetBlackPointTag(bool compute) const {
  const BVVector black = ReadXYZ(*this, FourCC("bkpt"));
  if (black.GetDim() > 0) return black * 100;
  return compute ? CalcPCSBlack(kIntentPerceptual, kIntentAbsolute) : BVColors::GetXYZBlack();
}

BVVector BVICCProfile::GetLuminance() const {
  const BVVector luminance = ReadXYZ(*this, FourCC("lumi"));
  const BVVector white = GetWhitePoint(false);
  if (luminance.GetDim() == 0) return white;
  if (luminance[0] > 0 && luminance[2] > 0) return luminance;
  return white[1] > 0 ? white * (luminance[1] / white[1]) : white;
}

BVVector BVICCProfile::CalcPCSBlack(i32 inverseIntent, i32 forwardIntent) const {
  const BVVector black = BVColors::GetXYZBlack();
  if (!BVColors::IsCIEType(GetPCS()) || GetDeviceClass() == FourCC("scnr")) return black;
  const BVErrorProbe quiet;
  try {
    return GetForwardTrafo(forwardIntent)->Apply(GetInverseTrafo(inverseIntent)->Apply(black));
  } catch (const BVError&) {
    return black;
  }
}

BVVector BVICCProfile::CalcDeviceBlack(i32 intent, double* maxTotal) const {
  const u32 type = GetColorSpace();
  const BVVector darkest = BVColors::GetBlack(type, BVColors::kFourInks);
  if (!BVColors::IsCIEType(GetPCS())) return darkest;
  if (maxTotal) *maxTotal = 0;
  const BVErrorProbe quiet;
  try {
    BVVector black = darkest;
    double most = 0;
    if (GetDeviceClass() != FourCC("scnr")) {
      const BVPtr<BVTrafo> inverse = GetInverseTrafo(intent);
      black = inverse->Apply(BVColors::GetXYZBlack());
      if (maxTotal && BVColors::IsInkType(type)) {
        // The most ink goes to the most colourful and the darkest colours.
        constexpr i32 kSteps = 7;
        const BVMatrix inks = inverse->ApplyMatrix(
            ConvertColors(inverse->GetSrcType(), MakeSurfacePatches(kColorLab, kSteps)));
        for (i32 i = 0; i < inks.GetCols(); ++i) {
          most = std::max(most, inks.GetColumn(i).GetSum());
        }
      }
    }
    if (maxTotal) {
      *maxTotal =
          type == kColorRGB ? 300 - black.GetSum() / 255 * 100 : std::max(most, black.GetSum());
    }
    return black;
  } catch (const BVError&) {
    return darkest;
  }
}

BVVector BVICCProfile::CalcBPC(i32 intent, bool neutral, BVVector* deviceBlack) const {
  if (UsesOldBPC()) return CalcBPCOld(intent, deviceBlack);
  if (!BVColors::IsCIEType(GetPCS())) return BVColors::GetXYZBlack();
  const BVPtr<BVTrafo> forward = GetForwardTrafo(intent);
  const auto toLab = [&forward](const BVVector& color) {
    return ConvertColor(kColorLab, forward->Apply(color));
  };
  BVVector black;
  if (IsPrinterWithBlack(*this)) {
    black = GetInverseTrafo(kIntentPerceptual)->Apply(BVColors::GetXYZBlack());
  } else if (BVColors::IsCIEType(GetColorSpace())) {
    black = BVColors::GetLabBlack();
  } else {
    // Some devices run backwards.
    black = BVColors::GetBlack(GetColorSpace());
    const BVVector white = BVColors::GetWhite(GetColorSpace());
    if (toLab(white)[0] < toLab(black)[0]) black = white;
  }
  if (deviceBlack) *deviceBlack = black;
  BVVector lab = toLab(black);
  if (neutral) lab = Neutral(lab);
  lab[0] = std::min(lab[0], kMaxBlack);
  return lab;
}

BVVector BVICCProfile::CalcBPCOld(i32 intent, BVVector* deviceBlack) const {
  BVVector result = BVColors::GetXYZBlack();
  if (!BVColors::IsCIEType(GetPCS())) return result;
  const BVErrorProbe quiet;
  try {
    const BVVector black = IsPrinterWithBlack(*this)
                               ? GetInverseTrafo(kIntentPerceptual)->Apply(BVColors::GetXYZBlack())
                               : BVColors::GetBlack(GetColorSpace(), BVColors::kFourInks);
    if (deviceBlack) *deviceBlack = black;
    result = GetForwardTrafo(intent)->Apply(black);
  } catch (const BVError&) {
    // A profile without one of the two has no black.
  }
  result = Neutral(ConvertColor(kColorLab, result));
  result[0] = std::min(result[0], kMaxBlack);
  return result;
}

BVVector BVICCProfile::CalcBPCRoundTrip(i32 intent, bool neutral, BVVector* deviceBlack) const {
  if (UsesOldBPC()) return CalcBPCRoundTripOld(intent, deviceBlack);
  if (!FindTag(GetA2BSignature(intent))) return CalcBPC(intent, true, deviceBlack);
  const BVPtr<BVTrafo> inverse = GetInverseTrafo(intent);
  const BVPtr<BVTrafoList> roundTrip = NewRoundTrip(inverse, GetForwardTrafo(kIntentRelative));
  const bool isRelative = intent == kIntentRelative;
  const BVVector initial =
      isRelative ? CalcBPC(intent, GetColorSpace() == kColorCMYK, deviceBlack) : Lab(0);

  // A ramp from that black to white, and what the device makes of it.
  constexpr i32 kCount = 256;
  BVMatrix ramp(3, kCount, kColorLab);
  for (i32 i = 0; i < kCount; ++i) {
    const double part = i / (kCount - 1.0);
    ramp.SetColumn(i, Lab(100 * part, (1 - part) * std::clamp(initial[1], -50.0, 50.0),
                          (1 - part) * std::clamp(initial[2], -50.0, 50.0)));
  }
  BlackCurve curve = {ramp.GetRow(0), roundTrip->ApplyMatrix(ramp, nullptr).GetRow(0)};
  for (i32 i = kCount - 2; i >= 0; --i) curve.y[i] = std::min(curve.y[i], curve.y[i + 1]);
  const double lowest = curve.y[0], highest = curve.y[kCount - 1];

  const auto find = [&]() -> BVVector {
    if (!(lowest < highest)) return Lab(0);
    if (isRelative) {
      bool isStraight = true;
      for (i32 i = 0; i < kCount; ++i) {
        const double l = curve.l[i];
        if (l > lowest + 0.2 * (highest - lowest) && !(std::fabs(l - curve.y[i]) < 4)) {
          isStraight = false;
        }
      }
      if (isStraight) return initial;
    }
    curve.y -= lowest;
    curve.y /= highest - lowest;
    i32 first, last;
    if (!curve.FindSpan(intent, first, last)) return Lab(0);
    return Lab(FindRoot(curve.Fit(first, last)));
  };
  const BVVector black = find();
  if (deviceBlack) {
    *deviceBlack = inverse->Apply(ConvertColor(inverse->GetSrcType(), black));
  }
  return neutral ? Neutral(black) : black;
}

BVVector BVICCProfile::CalcBPCRoundTripOld(i32 intent, BVVector* deviceBlack) const {
  if (!FindTag(GetA2BSignature(intent))) return CalcBPC(intent, true, deviceBlack);
  const BVPtr<BVTrafo> inverse = GetInverseTrafo(intent);
  const BVPtr<BVTrafoList> roundTrip = NewRoundTrip(inverse, GetForwardTrafo(kIntentRelative));
  const bool isRelative = intent == kIntentRelative;
  const BVVector initial = isRelative ? CalcBPC(intent, true, deviceBlack) : Lab(0);
  const auto answer = [&](const BVVector& black) {
    if (deviceBlack) *deviceBlack = inverse->Apply(ConvertColor(inverse->GetSrcType(), black));
    return black;
  };

  constexpr i32 kCount = 101;
  BlackCurve curve = {BVVector(kCount), BVVector(kCount)};
  for (i32 i = 0; i < kCount; ++i) {
    curve.l[i] = i;
    curve.y[i] = roundTrip->Apply(Lab(i))[0];
  }
  const double lowest = curve.y[0], highest = curve.y[kCount - 1];
  if (!(lowest < highest)) return answer(initial);
  if (isRelative) {
    bool isStraight = true;
    for (i32 i = 0; i < kCount; ++i) {
      const double y = curve.y[i];
      if (y > lowest + 0.2 * (highest - lowest) && std::fabs(y - i) > 4) isStraight = false;
    }
    if (isStraight) return answer(initial);
  }
  curve.y -= lowest;
  curve.y /= highest - lowest;
  i32 first, last;
  if (!curve.FindSpan(intent, first, last)) return answer(initial);
  const BVVector c = curve.Fit(first, last);
  if (c[2] == 0 && c[1] == 0) return answer(initial);
  const double d = c[1] * c[1] - 4 * c[2] * c[0];
  const double root = c[2] == 0 ? -c[0] / c[1] : ((d > 0 ? std::sqrt(d) : 0) - c[1]) / (2 * c[2]);
  const bool isSound = root >= 0 && root <= std::max(2.0, 2 * initial[0]);
  return answer(isSound ? Lab(root) : initial);
}
