#include "color/separation/PressInks.h"

#include <algorithm>
#include <cmath>

#include "color/cie/ColorDifference.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/ProcessInkNames.h"

namespace {

constexpr i32 kUsualInks = 4;  // those of CMYK, mostly in front

bool IsCounted(u32 mask, i32 channel) {
  return channel > 31 || mask >> channel & 1;
}

// Colours as they look on white paper: cyan is green on brown board.
BVMatrix PutOnWhite(const BVVector& paper, const BVMatrix& colors) {
  BVWhiteXYZTrafo toWhite(ConvertColor(kColorLab, paper), BVColors::GetD50White(),
                          BVWhiteXYZTrafo::kScaleXYZ);
  return ConvertColors(kColorLab, toWhite.ApplyMatrix(ConvertColors(kColorLab, colors)));
}

// Each of these inks alone, at a part of its full tone.
BVMatrix PrintInks(BVTrafo& press, const BVArray<i32>& inks, double part) {
  const u32 type = press.GetSrcType();
  const BVVector white = BVColors::GetWhite(type);
  BVMatrix device(press.GetSrcDim(), inks.GetCount(), type);
  for (i32 i = 0; i < inks.GetCount(); ++i) {
    const BVVector solid = BVColors::GetChannelDisplayColor(type, inks.GetAt(i));
    device.SetColumn(i, part < 1 ? white + (solid - white) * part : solid);
  }
  return press.ApplyMatrix(device);
}

// The inks that are called cyan, magenta, yellow and black; -1 where none or more than one is.
// Profiles of ours name inks by their colours where nobody else did, and number those of one name:
// where all names are such, they tell nothing.
BVArray<i32> FindNamedInks(const BVMatrix& lab, const BVInkColorSpace& names) {
  BVArray<i32> found(kUsualInks, -1);
  const i32 count = std::min(lab.GetCols(), names.GetChannelCount());
  const auto isChosen = [&](i32 i) {
    const BVString name = names.GetChannelName(i);
    return !name.IsEmpty() && name.Find(BVColors::GetColorName(lab.GetColumn(i))) != 0;
  };
  i32 chosen = 0;
  while (chosen < count && !isChosen(chosen)) ++chosen;
  if (chosen == count) return found;
  for (i32 ink = 0; ink < kUsualInks; ++ink) found[ink] = FindProcessInk(names, ink);
  return found;
}

// How well an ink does for cyan, magenta or yellow. Strong ones of the right hue do best, and of
// two alike the one among the first four.
double RateColor(const BVMatrix& lab, i32 ink, i32 color) {
  constexpr struct { double hue, farthest; } kColors[] = {{228, 90}, {355, 65}, {93, 65}};
  constexpr double kStrong = 65, kFirst = 1.05;
  const double a = lab.Get(1, ink), b = lab.Get(2, ink);
  const double hue = std::atan2(b, a) * 180 / M_PI;
  const double away = std::remainder(hue - kColors[color].hue, 360) / kColors[color].farthest;
  return std::max(0.0, 1 - away * away) * std::min(std::hypot(a, b), kStrong) *
         (ink < kUsualInks ? kFirst : 1);
}

// Whoever fits best is settled first, so that it does not count which ink is looked at first. Dark
// or pale inks may stand for a colour that the press lacks.
void FindColors(const BVMatrix& lab, u32 mask, const BVArray<i32>& named, BVPressInks& inks) {
  constexpr double kLeast = 20, kNamed = 1000;
  i32* const found[] = {&inks.cyan, &inks.magenta, &inks.yellow};
  for (i32 round = 0; round < 3; ++round) {
    double best = kLeast;
    i32 bestColor = -1, bestInk = -1;
    for (i32 i = 0; i < lab.GetCols(); ++i) {
      if (!IsCounted(mask, i) || inks.GetFour().Find(i) >= 0) continue;
      for (i32 color = 0; color < 3; ++color) {
        if (*found[color] >= 0) continue;
        double fit = RateColor(lab, i, color);
        if (fit > kLeast && named.GetAt(color) == i) fit += kNamed;
        if (fit <= best) continue;
        best = fit;
        bestColor = color;
        bestInk = i;
      }
    }
    if (bestInk < 0) return;
    *found[bestColor] = bestInk;
  }
}

// Navy and brown are dark, too, and a second black may be deeper than the one that everybody means.
// So without names the usual place and standing before others count as much as being nearer to
// black.
void FindBlack(const BVMatrix& lab, u32 mask, i32 named, BVPressInks& inks) {
  constexpr double kFarthest = 50, kNamed = 100, kUsual = 12, kFirst = 4, kChromaWeight = 1.5;
  const auto getChroma = [&](i32 i) { return std::hypot(lab.Get(1, i), lab.Get(2, i)); };
  double leastChroma = 100;
  for (const i32 i : {inks.cyan, inks.magenta, inks.yellow}) {
    if (i >= 0) leastChroma = std::min(leastChroma, getChroma(i));
  }
  const double chromaLimit = std::max(15.0, 0.5 * leastChroma);
  double nearest = 0;
  for (i32 i = 0; i < lab.GetCols(); ++i) {
    if (!IsCounted(mask, i) || i == inks.cyan || i == inks.magenta || i == inks.yellow) continue;
    if (getChroma(i) >= chromaLimit && lab.Get(0, i) >= 10) continue;
    if (Distance(lab.GetColumn(i), BVColors::GetLabBlack()) >= kFarthest) continue;
    const double advantage = i == named            ? kNamed
                             : i == kUsualInks - 1 ? kUsual
                             : inks.black < 0      ? kFirst
                                                   : 0;
    const double distance = lab.Get(0, i) + kChromaWeight * getChroma(i) - advantage;
    if (inks.black >= 0 && distance >= nearest) continue;
    inks.black = i;
    nearest = distance;
  }
}

// Light cyan looks like a tint of cyan. But so does silver like one of black: a light black is
// known by its name alone.
BVArray<i32> FindVersions(BVTrafo& press, const BVVector& paper, const BVMatrix& colors,
                          const BVInkColorSpace& names, const BVPressInks& inks) {
  constexpr double kTints[] = {0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7};
  constexpr double kClearlyLighter = 10, kSameInk = 8;
  const BVMatrix solids = PutOnWhite(paper, colors);
  BVArray<i32> versionOf(solids.GetCols(), -1), dark, light;
  for (i32 i = 0; i < solids.GetCols(); ++i) {
    (inks.GetFour().Find(i) >= 0 ? dark : light).Add(i);
  }
  if (dark.IsEmpty() || light.IsEmpty()) return versionOf;
  const BVColorDifference difference;
  BVVector nearest(solids.GetCols());
  nearest.Fill(kSameInk);
  for (const double part : kTints) {
    const BVMatrix tints = PutOnWhite(paper, PrintInks(press, dark, part));
    for (i32 k = 0; k < dark.GetCount(); ++k) {
      const i32 solid = dark.GetAt(k);
      for (const i32 i : light) {
        if (solids.Get(0, i) < solids.Get(0, solid) + kClearlyLighter) continue;
        const bool isNamed =
            i < names.GetChannelCount() && names.GetChannelName(i).Find("Black") >= 0;
        const double distance = difference.CalcDelta(tints.GetColumn(k), solids.GetColumn(i));
        if ((solid == inks.black && !isNamed) || distance >= nearest[i]) continue;
        nearest[i] = distance;
        versionOf[i] = solid;
      }
    }
  }
  return versionOf;
}

}  // namespace

u32 BVPressInks::GetActive() const {
  u32 active = kAll;
  for (i32 i = 0; i < std::min(most.GetDim(), 32); ++i) {
    if (IsOff(i)) active &= ~(1u << i);
  }
  return active;
}

BVPressInks FindPressInks(const BVVector& paper, const BVMatrix& solids, u32 active,
                          const BVInkColorSpace& names) {
  constexpr double kClearlyLighter = 103;  // L*
  const BVMatrix lab = PutOnWhite(paper, solids);
  const BVArray<i32> named = FindNamedInks(lab, names);
  BVPressInks inks;
  inks.most = BVVector(lab.GetCols());
  // An ink that adds light to the paper's is none of the four.
  u32 mask = active;
  for (i32 i = 0; i < lab.GetCols(); ++i) {
    inks.most[i] = IsCounted(active, i) ? 100 : 0;
    if (i < 32 && lab.Get(0, i) > kClearlyLighter) mask &= ~(1u << i);
  }
  FindColors(lab, mask, named, inks);
  FindBlack(lab, mask, named[kUsualInks - 1], inks);
  return inks;
}

BVPressInks FindPressInks(BVTrafo* press, u32 active, const BVInkColorSpace& names) {
  if (!press) return {};
  BVArray<i32> all(press->GetSrcDim());
  for (i32 i = 0; i < all.GetCount(); ++i) all[i] = i;
  const BVVector paper = press->Apply(BVColors::GetWhite(press->GetSrcType()));
  const BVMatrix solids = PrintInks(*press, all, 1);
  BVPressInks inks = FindPressInks(paper, solids, active, names);
  inks.type = press->GetSrcType();
  inks.versionOf = FindVersions(*press, paper, solids, names, inks);
  return inks;
}

BVVector FindBlackSolid(BVTrafo& press) {
  const u32 type = press.GetSrcType();
  const i32 black = BVColors::IsNColorType(type) ? FindPressInks(&press).black : -1;
  return black < 0 ? BVColors::GetBlack(type, BVColors::kBlackInk)
                   : BVColors::GetChannelDisplayColor(type, black);
}

void SetInkOrder(BVChannelOrderTrafo& order, const BVPressInks& inks) {
  const BVArray<i32> four = inks.GetFour();
  BVArray<i32> targets(*std::max_element(four.begin(), four.end()) + 1, -1);
  const i32 count = targets.GetCount();
  for (i32 i = 0; i < std::min(count, 4); ++i) {
    const i32 place = four.GetAt(i);
    if (place >= 0 && targets.Find(place) < 0) targets[i] = place;
  }
  for (i32 i = 0; i < count; ++i) {
    if (targets[i] < 0 && targets.Find(i) < 0) targets[i] = i;
  }
  for (i32 i = 0; i < count; ++i) {
    if (targets.Find(i) < 0) targets[targets.Find(-1)] = i;
  }
  order.ClearOrder();
  for (i32 i = 0; i < count; ++i) order.SetChannel(i, targets[i]);
}

BVPtr<BVChannelOrderTrafo> NewInkOrder(const BVPressInks& inks) {
  constexpr i32 kInks = 4;
  if (!BVColors::IsNColorType(inks.type) || BVColors::GetChannelCount(inks.type) < kInks) {
    return nullptr;
  }
  BVArray<i32> places = inks.GetFour();
  const i32 missing = places.Find(-1);
  if (missing >= 0) {
    i32 other = 0;
    while (places.Find(other) >= 0) ++other;
    places[missing] = other;
    if (places.Find(-1) >= 0) return nullptr;
  }
  const BVPtr<BVChannelOrderTrafo> order = BVNew<BVChannelOrderTrafo>();
  SetInkOrder(*order, {places[0], places[1], places[2], places[3]});
  order->TrimOrder();
  return order->GetChannelCount() > 0 ? order : nullptr;
}

u32 OrderActive(u32 active, const BVChannelOrderTrafo* order) {
  constexpr i32 kBits = 16;
  if (!order || active == BVPressInks::kAll) return active;
  u32 ordered = 0;
  for (i32 i = 0; i < kBits; ++i) ordered |= (active >> order->MapChannel(i) & 1) << i;
  return ordered;
}
