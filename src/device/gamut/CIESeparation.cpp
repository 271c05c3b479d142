/*
 * Judges a colour by its distance from paper, black and the solid inks, and turns that into ink
 * amounts. Calc asks the device transform for these reference colours once and Apply then works
 * from them alone, so Calc has to come first. Comparisons are made in Lcsh, with lightness, chroma
 * and hue as elements 0 to 2. Columns 0 to 2 of the stored inks serve only as neighbours in hue;
 * amounts are worked out from column 3 on.
 */
#include "device/gamut/CIESeparation.h"

#include <algorithm>
#include <cmath>

#include "color/curve/CalcColorLinearization.h"
#include "color/curve/LinearizationTools.h"
#include "color/separation/PressInks.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/gamut/Gamut.h"

namespace {

// Hues form a circle: 350 and 10 differ by 340, which gives 20 here.
double GetHueDistance(const BVVector& a, const BVVector& b) {
  const double distance = std::fabs(a[2] - b[2]);
  return std::min(distance, 360 - distance);
}

}  // namespace

void BVCIESeparation::Reset() {
  colors_.Clear();
  device_.Clear();
  channels_.RemoveAll();
  blackChannel_ = 3;
}

void BVCIESeparation::AddColor(const BVVector& device, const BVVector& color) {
  // The two matrices and the channel list share one index, so they must grow together. The channel
  // is where the largest device value stands, which needs a solid of a single ink.
  device_.InsertColumn(-1, device);
  colors_.InsertColumn(-1, ConvertColor(kColorLcsh, color));
  channels_.Add(device.GetMaxIndex());
}

void BVCIESeparation::Calc(BVTrafo* device) {
  Reset();
  if (!device) return;
  const u32 type = device->GetSrcType();
  const i32 channels = device->GetSrcDim();
  // Black gets its own formula only as the fourth channel; -1 switches that off.
  if (FindPressInks(device).black != 3) blackChannel_ = -1;
  paper_ = ConvertColor(kColorLcsh, device->Apply(BVColors::GetWhite(type)));
  black_ = ConvertColor(kColorLcsh, device->Apply(BVColors::GetBlack(type, BVColors::kFourInks)));

  BVTrafoList chain;
  chain.Append(BVNew<BVDefaultColorTrafo>(kColorCMY, type));
  chain.Append(device, false);
  BVGamut gamut;
  gamut.Calc(&chain, 11);
  chromaLimits_ = BVVector(channels);
  for (i32 i = 0; i < channels; ++i) {
    const BVVector solid = BVColors::GetChannelDisplayColor(type, i), color = device->Apply(solid);
    chromaLimits_[i] = ConvertColor(kColorLcsh, gamut.GetCuspAtHue(color))[1];
    // The first four channels are stored in any case, which keeps column and channel equal for
    // them. A further ink is kept only if its solid lies outside what CMY values reach.
    if (i <= 3 || i == blackChannel_ || gamut.GetBoundaryDistance(color) > 0) {
      AddColor(solid, color);
    }
  }
  CalcLinearization(device, kDeltaLcs);
}

void BVCIESeparation::CalcLinearization(BVTrafo* device, i32 deltaMethod) {
  curves_.SetIdentity();
  if (!device) return;
  const BVMatrix ramps = NewLinearizationRamps(device->GetSrcType());
  BVCalcColorLinearization calculator(ramps, device->ApplyMatrix(ramps), 0);
  calculator.SetDeltaMethod(deltaMethod);
  calculator.Calc(&curves_);
  SmoothLinearization(&curves_, 0.5);
}

BVVector BVCIESeparation::Apply(const BVVector& in) {
  BVVector out(device_.GetRows(), device_.GetType());
  const BVVector color = ConvertColor(kColorLcsh, in);
  if (blackChannel_ >= 0 && blackChannel_ < out.GetDim()) {
    double black = 0;
    if (color[0] < black_[0]) {
      black = 100;
    } else if (color[0] < paper_[0]) {
      // With paper at 95 and black at 15, a lightness of 55 gives 50.
      black = 100 * (color[0] - paper_[0]) / (black_[0] - paper_[0]);
    }
    // Chroma takes black back: at 0 all of it stays, at 20 it is 2000 / 2400, or 83%.
    out[blackChannel_] = black * 2000 / (color[1] * color[1] + 2000);
  }
  for (i32 ink = 3; ink < colors_.GetCols(); ++ink) {
    if (channels_.GetAt(ink) != blackChannel_) out[channels_.GetAt(ink)] = CalcInk(color, ink);
  }
  return curves_.GetColorType() == out.GetType() ? curves_.ApplyCurves(out) : out;
}

// An ink counts by how near its lightness, hue and chroma are, in percent.
double BVCIESeparation::CalcInk(const BVVector& x, i32 ink) const {
  const BVVector solid = colors_.GetColumn(ink);
  // The share is 1 at the solid's lightness and falls to 0 towards both paper and black.
  double light = 0;
  if (solid[0] <= x[0] && x[0] < paper_[0]) {
    light = (paper_[0] - x[0]) / (paper_[0] - solid[0]);
  } else if (black_[0] < x[0] && x[0] <= solid[0]) {
    light = (x[0] - black_[0]) / (solid[0] - black_[0]);
  }
  if (light <= 0 || x[1] <= 0 || solid[1] <= 0) return 0;
  light = std::min(light, 1.0);
  double chroma = x[1] / solid[1], hue = 1;

  for (i32 i = 0; i < colors_.GetCols() && hue > 0; ++i) {
    if (i == ink || channels_.GetAt(i) == blackChannel_) continue;
    const BVVector other = colors_.GetColumn(i);
    const double between = GetHueDistance(solid, other);
    const double toInk = GetHueDistance(x, solid), toOther = GetHueDistance(x, other);
    if (between > toInk && between > toOther) {
      // With the solid at hue 40 and a neighbour at 100, a colour at 55 gets 45 / 60 = 0.75. Once
      // another ink is nearer than this one, the share is 0.
      hue = std::min(hue, toOther / between);
    } else if (toOther < toInk) {
      hue = 0;
    }
  }
  if (hue <= 0) return 0;

  const double limit = chromaLimits_[channels_.GetAt(ink)];
  if (solid[1] < limit) {
    light *= solid[1] / limit;
    chroma = std::min(chroma * solid[1] / limit, 1.0);
  }
  const double darkness = std::fabs(paper_[0] - solid[0]);
  const double strength = std::fabs(paper_[1] - solid[1]);
  // Bends the share of lightness: with 1 it stays straight, with 3 a half becomes 1.5 / 2 = 0.75.
  const double e = darkness == 0 ? 3 : std::clamp(4 * strength / darkness - 1, 1.0, 3.0);
  double amount =
      2 * chroma / (chroma + 1) * (e * light / ((e - 1) * light + 1)) * (2 * hue - hue * hue);
  amount = std::min(amount, 1.0);
  // Suppresses traces of ink: 0.2 becomes 0.2 - 0.33 and is clamped to 0, 0.5 becomes 0.47, and 1
  // stays 1.
  amount -= std::pow(1 - amount, 5);
  return 100 * std::clamp(amount, 0.0, 1.0);
}
