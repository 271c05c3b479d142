// Charts for more inks than CMYK.
#include <algorithm>
#include <cmath>
#include <vector>

#include "chart/generate/PatchSetGenerator.h"
#include "chart/model/ColorSet.h"
#include "color/curve/CurveLinearization.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/linear/CurveTools.h"
#include "math/linear/PointSet.h"

namespace {

template <class Condition>
void RemovePatchesIf(BVMatrix& patches, Condition isUnwanted) {
  BVArray<i32> kept;
  kept.Reserve(patches.GetCols());
  for (i32 i = 0; i < patches.GetCols(); ++i) {
    if (!isUnwanted(patches.GetColumn(i))) kept.Add(i);
  }
  patches = SelectPatches(patches, kept);
}

// The extra ink takes the place of its partner, which then is only needed for gray: alone with the
// extra ink, or up to the smaller amount of the other two.
BVMatrix LimitPartner(BVMatrix patches) {
  // Row 0 is the partner. With 60 and 30 of the other two, 50 of it goes and 30 stays; with
  // neither of them and no black, any amount stays.
  RemovePatchesIf(patches, [&](const BVVector& p) {
    // Row 3 is black only in a grid of five rows. In one of four it is the extra ink, which must
    // not count here, or the partner could not stand alone with it.
    const double others = std::max({p[1], p[2], p.GetDim() > 4 ? p[3] : 0.0});
    return p[0] > std::min(p[1], p[2]) && others > 0;
  });
  return patches;
}

// Shares the amount of the last ink between it and a new one.
BVMatrix SplitLastInk(const BVMatrix& patches) {
  // One row more for the new ink, and room for five patches from each: the old ink alone, the new
  // one alone, equal parts, and two uneven mixes where rows 1 and 2 are equal.
  const i32 last = patches.GetRows() - 1, channels = last + 2;
  BVMatrix result(channels, 5 * patches.GetCols(), BVColors::GetNColorType(channels));
  i32 count = 0;
  for (i32 i = 0; i < patches.GetCols(); ++i) {
    BVVector x = patches.GetColumn(i);
    x.SetDim(channels);
    const double amount = x[last], others = x.GetSum(0, channels < 6 ? 2 : 3);
    const auto add = [&](double a, double b) {
      x[last] = a;
      x[last + 1] = b;
      result.SetColumn(count++, x);
    };
    add(amount, 0);
    add(0, amount);
    // Both get the full amount if 400 % allows it, otherwise half of the room: with 100 of the ink
    // and 260 of the others, each gets 70.
    const double half = std::min(amount, (400 - others) * 0.5);
    if (others < 400) add(half, half);
    // The uneven mixes follow the hue: more of row 1 gives the new ink the larger part, more of
    // row 2 the old one. With 100 of the ink the mix takes 150, so the others may have up to 250.
    if (amount >= 40 && 1.5 * amount + others <= 400) {
      if (x[1] >= x[2]) add(0.5 * amount, amount);
      if (x[2] >= x[1]) add(amount, 0.5 * amount);
    }
  }
  result.Resize(channels, count);
  return result;
}

// Where the colour lies in the basis of two others: the smaller of its coordinates, which is high
// when it lies between them.
double CalcBetweenness(const BVVector& color, const BVVector& a, const BVVector& b) {
  // Cramer's rule in a* and b*; lightness plays no part. Two colours in line with the origin form
  // no basis, and the huge negative answer lets another pair win.
  const double determinant = a[1] * b[2] - a[2] * b[1];
  if (std::fabs(determinant) < 1e-6) return -1e30;
  return std::min((color[1] * b[2] - color[2] * b[1]) / determinant,
                  (a[1] * color[2] - a[2] * color[1]) / determinant);
}

}  // namespace

// Scores each pair of the three solids and answers the index of the solid that the best pair
// leaves out, the one opposite in hue. Equal scores keep the lower index.
i32 FindHueSector(const BVVector& color, const BVMatrix& solids) {
  BVVector center(3, kColorLab), lab[3];
  for (i32 i = 0; i < 3; ++i) {
    lab[i] = ConvertColor(kColorLab, solids.GetColumn(i));
    center += lab[i] / 3;
  }
  // The solids are moved only when the centre is complete, because all three count in it.
  // Betweenness is measured from this centre, so the colour is moved as well.
  for (BVVector& solid : lab) solid -= center;
  const BVVector x = ConvertColor(kColorLab, color) - center;
  i32 opposite = 0;
  double best = CalcBetweenness(x, lab[1], lab[2]);
  for (i32 i = 1; i < 3; ++i) {
    const double score = CalcBetweenness(x, lab[0], lab[3 - i]);
    if (score > best) {
      best = score;
      opposite = i;
    }
  }
  return opposite;
}

// Column i of both matrices must be the same patch. The nearest patch stands for a solid however
// far away it is, so each ink gets a colour even if its solid was not printed.
BVPressInks FindPressInks(const BVMatrix& devicePoints, const BVMatrix& pointValues) {
  const u32 type = devicePoints.GetType();
  const auto getNearest = [&](const BVVector& device) {
    return pointValues.GetColumn(FindNearestColumn(devicePoints, device));
  };
  BVMatrix solids(pointValues.GetRows(), BVColors::GetChannelCount(type), pointValues.GetType());
  for (i32 i = 0; i < solids.GetCols(); ++i) {
    solids.SetColumn(i, getNearest(BVColors::GetChannelDisplayColor(type, i)));
  }
  BVPressInks inks = FindPressInks(getNearest(BVColors::GetWhite(type)), solids);
  inks.type = type;
  return inks;
}

BVVector BVPatchSetGenerator::GetMeasuredSolid(u32 type, i32 channel, double* distance) const {
  const BVVector solid = BVColors::GetChannelDisplayColor(type, channel);
  return pointValues_.GetColumn(FindNearestColumn(devicePoints_, solid, distance));
}

// Answers a channel from 0 to 2, or -1 if nothing is measured, the chart has no such channel, or
// no patch comes within 20 of the solid of the extra ink. The process solids have no such limit.
i32 BVPatchSetGenerator::FindPartnerChannel(i32 extraInk) const {
  if (devicePoints_.IsEmpty() || devicePoints_.GetRows() <= extraInk) return -1;
  const u32 type = devicePoints_.GetType();
  double distance = 0;
  const BVVector extra = GetMeasuredSolid(type, extraInk, &distance);
  if (distance >= 20) return -1;
  BVMatrix solids(pointValues_.GetRows(), 3, pointValues_.GetType());
  for (i32 i = 0; i < 3; ++i) solids.SetColumn(i, GetMeasuredSolid(type, i));
  return FindHueSector(extra, solids);
}

// Empty `values`, as on the first pass, give an axis of its own; later the steps are picked from
// the given values, so extra inks and process inks meet on the same amounts.
BVVector BVPatchSetGenerator::GetAxis(i32 steps, const BVVector& values) const {
  return steps > values.GetDim() ? MakeStepValues(steps, firstStep_)
                                 : SelectSpreadValues(values, steps);
}

// Three process inks with every amount of an extra one.
BVMatrix BVPatchSetGenerator::MakeExtraInkGrid(i32 steps, const BVVector& cmySteps) const {
  BVMatrix patches =
      MakeAxisGridPatches(kColor4CLR, GetAxis(steps, cmySteps), -1, BVVector(), jitter_);
  RemovePatchesIf(patches, [](const BVVector& p) { return p[3] <= 0; });
  return patches;
}

// The same at several levels of black, coarser as it grows darker; the extra ink comes last.
BVMatrix BVPatchSetGenerator::MakeExtraInkBlackGrid(i32 steps, const BVVector& cmySteps,
                                                    const BVVector& blackSteps) const {
  const BVVector levels = steps <= blackSteps.GetDim() ? SelectSpreadValues(blackSteps, steps)
                                                       : MakeStepValues(steps, 0);
  BVMatrix result;
  for (i32 k = 0; k < steps; ++k) {
    // The count falls from `steps` to 2 as black rises: for five steps the levels have 5, 4, 3, 3
    // and 2 steps along each axis.
    BVMatrix level = MakeExtraInkGrid((steps * steps - k * steps + 2 * k) / steps, cmySteps);
    level.Resize(5, level.GetCols());
    level.SetType(BVColors::GetNColorType(5));
    for (i32 i = 0; i < level.GetCols(); ++i) {
      // The extra ink must move to row 4 before black overwrites it in row 3.
      level.At(4, i) = level.At(3, i);
      level.At(3, i) = levels[k];
    }
    result = ConcatColumns(result, level);
  }
  RemovePatchesIf(result, [](const BVVector& p) { return p.GetSum() > 400; });
  return result;
}

BVMatrix BVPatchSetGenerator::MakeExtraInkPatches(u32 type, i32 steps, i32 partner,
                                                  i32 blackChannel, i32 extraInk, i32 secondInk,
                                                  const BVVector& cmySteps,
                                                  const BVVector& blackSteps) const {
  if (steps < 2) return BVMatrix();
  const bool hasBlack = blackChannel >= 0, hasPartner = partner >= 0;
  const bool isSplit = hasPartner && secondInk >= 0;
  // Which channel each row of the grid goes to.
  std::vector<i32> rows;
  if (!hasPartner) {
    // These are the three of the first four channels that are not black: 0, 1, 2 for black in 3,
    // and 1, 2, 3 for black in 0.
    rows = hasBlack ? std::vector<i32>{(blackChannel + 1) % 4, (blackChannel + 2) % 4,
                                       (blackChannel + 3) % 4}
                    : std::vector<i32>{0, 1, 2};
  } else {
    // The partner must come first, since LimitPartner reads it from row 0 of the grid.
    rows = {partner, (partner + 1) % 3, (partner + 2) % 3};
  }
  if (isSplit) {
    // The second ink gets the full amount near the process ink in the second row.
    const u32 deviceType = devicePoints_.GetType();
    const BVVector a = GetMeasuredSolid(deviceType, rows[1]);
    const BVVector b = GetMeasuredSolid(deviceType, rows[2]);
    const double first = GetRelativePosition(a, b, GetMeasuredSolid(deviceType, extraInk));
    const double second = GetRelativePosition(a, b, GetMeasuredSolid(deviceType, secondInk));
    if (!(first > second)) std::swap(rows[1], rows[2]);
  }
  if (hasBlack) rows.push_back(blackChannel);
  rows.push_back(extraInk);
  if (isSplit) rows.push_back(secondInk);

  BVMatrix grid = hasBlack ? MakeExtraInkBlackGrid(steps, cmySteps, blackSteps)
                           : MakeExtraInkGrid(steps, cmySteps);
  // This must come before the split. A grid without black has four rows now and five afterwards,
  // and LimitPartner would then take the extra ink in row 3 for black.
  if (hasPartner) grid = LimitPartner(grid);
  if (isSplit) grid = SplitLastInk(grid);
  BVMatrix result(BVColors::GetChannelCount(type), grid.GetCols(), type);
  for (i32 i = 0; i < grid.GetRows(); ++i) {
    result.SetRow(rows[static_cast<u32>(i)], grid.GetRow(i));
  }
  return result;
}

BVMatrix BVPatchSetGenerator::MakeExtraInkPairPatches(u32 type, i32 steps, i32 blackChannel,
                                                      const BVVector& cmySteps) const {
  const i32 channels = BVColors::GetChannelCount(type);
  if (steps < 2 || channels < 5 || (channels < 6 && blackChannel >= 0)) return BVMatrix();
  const BVVector axis = GetAxis(steps, cmySteps);
  // Pairs with black are counted too, six in all for seven inks. The loops skip them, and the
  // Resize below cuts off the columns left over.
  const i32 pairs = (channels - 3) * (channels - 4) / 2;
  BVMatrix result(channels, pairs * (steps - 1) * (steps - 1), type);
  i32 patch = 0;
  for (i32 x = 3; x < channels - 1; ++x) {
    for (i32 y = x + 1; y < channels; ++y) {
      if (x == blackChannel || y == blackChannel) continue;
      for (i32 i = 1; i < steps; ++i) {
        for (i32 k = 1; k < steps; ++k, ++patch) {
          result.At(x, patch) = axis[i];
          result.At(y, patch) = axis[k];
        }
      }
    }
  }
  result.Resize(channels, patch);
  // Two steps for each ink make 256 corners for eight inks, and the number doubles with each
  // further one.
  if (channels < 9) {
    BVMatrix corners = MakeGridPatches(type, 2);
    KeepPatchesByColorFlags(
        {corners, corners},
        BVColorFlags::TwoInks | BVColorFlags::ThreeInks | BVColorFlags::FourInks,
        BVColorFlags::CMYOnly | BVColorFlags::CMYKOnly, 0.01);
    result = ConcatColumns(result, corners);
  }
  // A pair of solids can come both from the grid above and from the corners.
  return WithoutDuplicates(result);
}

// Everything but the process inks within `share`, and those in what is then left of the target.
// Answers no patches when the extra inks take too many.
BVMatrix BVPatchSetGenerator::MakeMultiColorAttempt(u32 type, i32 target, i32 share, i32 steps,
                                                    i32 firstExtra, i32 blackChannel,
                                                    BVVector& cmySteps,
                                                    BVVector& blackSteps) const {
  const i32 channels = BVColors::GetChannelCount(type);
  BVMatrix patches = MakeExtraInkPairPatches(type, steps, blackChannel, cmySteps);
  std::vector<bool> isUsed(static_cast<u32>(channels));
  for (i32 ink = firstExtra; ink < channels && patches.GetCols() < share; ++ink) {
    if (isUsed[static_cast<u32>(ink)]) continue;
    const i32 partner = FindPartnerChannel(ink);
    i32 second = -1;
    for (i32 i = ink + 1; partner >= 0 && second < 0 && i < channels; ++i) {
      if (!isUsed[static_cast<u32>(i)] && FindPartnerChannel(i) == partner) second = i;
    }
    if (second >= 0) isUsed[static_cast<u32>(second)] = true;
    patches = ConcatColumns(patches, MakeExtraInkPatches(type, steps, partner, blackChannel, ink,
                                                         second, cmySteps, blackSteps));
  }
  if (patches.GetCols() > share) return BVMatrix();
  patches = ConcatColumns(MakeCMYKProfilingPatches(type, target - patches.GetCols(), blackChannel,
                                                   cmySteps, blackSteps),
                          patches);
  // The patches above 400 % come on top of the target, so the caller must check the count again
  // and may turn the attempt down.
  if (inkTotal_ > 400) {
    const BVMatrix highInk =
        MakeHighInkPatches(type, std::max(2, (steps + 1) / 2), 400.1, inkTotal_);
    patches = ConcatColumns(patches, highInk);
  }
  return WithoutDuplicates(patches);
}

BVMatrix BVPatchSetGenerator::MakeMultiColorProfilingPatches(u32 type, i32 target) const {
  const i32 channels = BVColors::GetChannelCount(type);
  if (channels < 4) {
    const i32 grid = target < 2 ? 0 : static_cast<i32>(std::pow(target, 1.0 / channels));
    return FitPatchSetToCount(type, target, {grid, target, target, target, target, target});
  }
  BVPressInks process{0, 1, 2, 3};
  if (!devicePoints_.IsEmpty()) process = FindPressInks(devicePoints_, pointValues_);
  BVVector cmySteps, blackSteps;
  if (channels == 4 && process.cyan == 0 && process.magenta == 1 && process.yellow == 2 &&
      process.black == 3) {
    return MakeCMYKProfilingPatches(type, target, 3, cmySteps, blackSteps);
  }
  const i32 firstExtra = process.black < 0 || channels < 5 ? 3 : 4;
  const i32 extras = channels - firstExtra;
  // With seven inks, three of them extra, the share is 4 / 5: 2000 of 2500 patches. The product is
  // taken in 64 bits since it can outgrow 32.
  const i32 share = static_cast<i32>(i64{extras + 1} * target / (extras + 2));
  BVMatrix patches;
  const auto fits = [&] { return patches.GetCols() >= 1 && patches.GetCols() <= target; };
  // The grid of an extra ink has four axes, hence the fourth root: 2500 patches for three inks are
  // 833 each, which gives 5 steps. The count goes down until an attempt fits; with one step no
  // extra patches are made, and the process inks have the whole target.
  for (i32 steps = target / extras > 1 ? static_cast<i32>(std::pow(target / extras, 0.25)) : 0;
       steps >= 1 && !fits(); --steps) {
    // Steps from a larger attempt must not reach the first pass of this one.
    cmySteps = blackSteps = BVVector();
    patches.Clear();
    // The second pass knows the steps of the process inks, and puts the extra ones on them.
    for (i32 pass = 0; pass < 2; ++pass) {
      patches = MakeMultiColorAttempt(type, target, share, steps, firstExtra, process.black,
                                      cmySteps, blackSteps);
      if (patches.IsEmpty()) break;
    }
  }
  if (fits()) return patches;
  return MakeCMYKProfilingPatches(type, target, process.black, cmySteps, blackSteps);
}
