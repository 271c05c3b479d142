#include "color/separation/PressInks.h"

#include <algorithm>
#include <cmath>

#include "color/cie/ColorDifference.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/ProcessInkNames.h"

namespace {

constexpr i32 kUsualBlack = 3;
constexpr u32 kFirstFour = 0xF;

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

// Finds inks by their names. Profiles of ours name inks by their colours where nobody else did, and
// number those of one name: these names tell nothing.
class InkNames {
 public:
  InkNames(const BVMatrix& lab, const BVInkColorSpace& given) {
    for (i32 i = 0; i < lab.GetCols(); ++i) {
      const BVString name = i < given.GetChannelCount() ? given.GetChannelName(i) : BVString();
      names_.Add(name.IsEmpty() ? BVColors::GetColorName(lab.GetColumn(i)) : name);
    }
  }
  // An ink of CMYK, by its place there.
  i32 FindOnly(i32 ink) const {
    const BVString name = BVInkColorSpace::MakeCMYK().GetChannelName(ink);
    i32 found = -1;
    for (i32 i = 0; i < names_.GetCount(); ++i) {
      const bool isNumbered = names_.GetAt(i).Find(name + "-") == 0;
      if (!isNumbered && !IsProcessInkName(names_.GetAt(i), ink)) continue;
      if (found >= 0 || isNumbered) return -1;
      found = i;
    }
    return found;
  }

 private:
  BVArray<BVString> names_;
};

void FindColors(const BVMatrix& lab, u32 mask, const InkNames& names, BVPressInks& inks) {
  constexpr double kNamed = 1.5;
  const i32 cyanByName = names.FindOnly(0), magentaByName = names.FindOnly(1),
            yellowByName = names.FindOnly(2);
  inks.cyan = inks.magenta = inks.yellow = -1;
  double bestCyan = 20, bestMagenta = 15, bestYellow = 15;
  for (i32 i = 0; i < lab.GetCols(); ++i) {
    if (!IsCounted(mask, i)) continue;
    const double a = lab.Get(1, i), b = lab.Get(2, i);
    const double cyan = (-a - b) * (i == cyanByName ? kNamed : 1);
    const double magenta = (a - 0.5 * std::fabs(b)) * (i == magentaByName ? kNamed : 1);
    const double yellow = (b - 0.5 * std::fabs(a)) * (i == yellowByName ? kNamed : 1);
    const auto isBest = [](double score, double best, double x, double y) {
      return score > best && score > 0.5 * x && score > 0.5 * y;
    };
    if (isBest(cyan, bestCyan, magenta, yellow)) {
      inks.cyan = i;
      bestCyan = cyan;
    } else if (isBest(magenta, bestMagenta, cyan, yellow)) {
      inks.magenta = i;
      bestMagenta = magenta;
    } else if (isBest(yellow, bestYellow, cyan, magenta)) {
      inks.yellow = i;
      bestYellow = yellow;
    }
  }
}

// Navy and brown are dark, too, and a second black may be deeper than the one that everybody means.
// So the usual place, the name and standing before others count as much as being nearer to black.
void FindBlack(const BVMatrix& lab, u32 mask, const InkNames& names, BVPressInks& inks) {
  constexpr double kFarthest = 50, kUsual = 12, kNamed = 6, kFirst = 4;
  const auto getChroma = [&](i32 i) { return std::hypot(lab.Get(1, i), lab.Get(2, i)); };
  double leastChroma = 100;
  for (const i32 i : {inks.cyan, inks.magenta, inks.yellow}) {
    if (i >= 0) leastChroma = std::min(leastChroma, getChroma(i));
  }
  const double chromaLimit = std::max(15.0, 0.5 * leastChroma);
  const i32 named = names.FindOnly(3);
  inks.black = -1;
  double nearest = 0;
  for (i32 i = 0; i < lab.GetCols(); ++i) {
    if (!IsCounted(mask, i) || i == inks.cyan || i == inks.magenta || i == inks.yellow) continue;
    if (getChroma(i) >= chromaLimit && lab.Get(0, i) >= 10) continue;
    if (Distance(lab.GetColumn(i), BVColors::GetLabBlack()) >= kFarthest) continue;
    const double advantage = i == kUsualBlack ? kUsual
                             : i == named     ? kNamed
                             : inks.black < 0 ? kFirst
                                              : 0;
    const double distance = lab.Get(0, i) + getChroma(i) - advantage;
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
                          const BVInkColorSpace& given) {
  constexpr double kClearlyLighter = 103;  // L*
  const BVMatrix lab = PutOnWhite(paper, solids);
  const InkNames names(lab, given);
  BVPressInks inks;
  inks.most = BVVector(lab.GetCols());
  // An ink that adds light to the paper's is none of the four.
  u32 mask = active;
  for (i32 i = 0; i < lab.GetCols(); ++i) {
    inks.most[i] = IsCounted(active, i) ? 100 : 0;
    if (i < 32 && lab.Get(0, i) > kClearlyLighter) mask &= ~(1u << i);
  }
  // Further inks may be more like cyan than the cyan is.
  for (const u32 some : {mask & kFirstFour, mask}) {
    FindColors(lab, some, names, inks);
    FindBlack(lab, some, names, inks);
    if (inks.HasCMYK()) break;
  }
  FindBlack(lab, mask, names, inks);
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
