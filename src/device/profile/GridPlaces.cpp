/*
 * Bends the axes of a grid over Lab or XYZ and keeps the way back in step. The constructor chooses
 * grid points for black, white and a lightest ink, and the curve setters end in SetCurve, which
 * fills a curve and its inverse from the same pairs. AppendScaling puts the curves in front of the
 * grid and their undoing at its start, PinInputEntries adjusts the written tag, and CalcPlaces
 * follows the same input steps to find where a colour lands.
 */
#include "device/profile/GridPlaces.h"

#include <algorithm>
#include <cmath>

#include "color/cie/ICCIntent.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/NormTrafo.h"
#include "icc/trafo/LutWriter.h"
#include "icc/trafo/PCSTrafos.h"

namespace {

constexpr i32 kPoints = 257;  // of a bent curve

void PinInputEntry(BVICCLutTag& tag, i32 entry, double value) {
  BVVector values = ReadLutInputEntry(tag, entry);
  values[0] = value;
  WriteLutInputEntry(tag, entry, values);
}

}  // namespace

GridPlaces::GridPlaces(u32 pcs, i32 gridSize, double blackL, i32 step, const BVVector& lightest)
    : last_(gridSize - 1),
      curves_(BVNew<BVColorLinearization>(pcs)),
      inverse_(BVNew<BVColorLinearization>(pcs)) {
  constexpr double kLeastBlack = 1;  // near enough to the first point
  if (blackL >= kLeastBlack) {
    // Below the black few points will do: all colours are much the same there.
    blackPoint_ = std::max(1, static_cast<i32>(blackL * 0.01 * last_ / 2));
    // Rounds up to a multiple of the step. With L 20, 33 points and step 2, half of 6.4 gives 3,
    // which becomes 4.
    blackPoint_ = (blackPoint_ + step - 1) / step * step;
    // A black this close to the light end is not moved, so a moved one has at least two cells
    // above it.
    if (blackPoint_ >= gridSize - 2) blackPoint_ = 0;
  }
  if (pcs == kColorLab) {
    SetLightnessCurve(blackPoint_ > 0 ? blackL * 0.01 : 0, blackPoint_ / last_);
    // Whole-number division gives gray a point of its own even for an even count: 32 points give
    // 16 / 31.
    for (const i32 channel : {1, 2}) SetChromaCurve(channel, gridSize / 2 / last_);
  } else if (pcs == kColorXYZ) {
    // Grays have the same place in all channels.
    constexpr double kWhite = 0.75;
    const auto getValues = [](const BVVector& color) {
      BVVector norm = BVXYZToNormXYZTrafo().Apply(color);
      norm.Clip(0, BVColors::GetMaximumColor(kColorXYZ, BVColors::kICC16)[1]);
      return NormalizeColor(BVNormXYZToLinXYZTrafo().Apply(norm));
    };
    // The nearest point is 24 / 32 with 33 points, which leaves white where it was, but 23 / 31
    // with 32 points.
    const Point white{kWhite, std::round(kWhite * last_) / last_};
    const Point black{getValues(BVVector(3, kColorLab, blackL, 0, 0))[0], blackPoint_ / last_};
    for (i32 i = 0; i < 3; ++i) {
      std::vector<Point> points;
      if (blackPoint_ > 0) points.push_back(black);
      if (blackPoint_ > 0 || white.place != kWhite) points.push_back(white);
      const double light = lightest.GetDim() > 0 ? getValues(lightest)[i] : 0;
      // Four reaches keep the straight stretches around white and the ink apart; an ink nearer to
      // white gets no point of its own.
      if (light > kWhite + 4 * GetReach() && light < 1) {
        const double point = std::max(std::round(light * last_), white.place * last_ + 1);
        if (points.empty()) points.push_back(white);
        points.push_back({light, point / last_});
      }
      if (!points.empty()) SetPoints(i, points);
      const double place = curves_->GetCurve(i).Apply(light);
      // Collects the three channels as digits in base gridSize. Without a lightest colour each
      // place is 0, and so is the number.
      lightestPoint_ = lightestPoint_ * gridSize + static_cast<i32>(std::lround(place * last_));
    }
  }
}

void GridPlaces::SetPoints(i32 channel, const std::vector<Point>& points) {
  const double reach = GetReach();
  BVVector values(1), places(1);
  const auto add = [&](double value, double place) {
    values.InsertAt(values.GetDim(), value);
    places.InsertAt(places.GetDim(), place);
  };
  for (const Point& point : points) {
    if (point.place >= 1) break;
    // Two knots give the curve a slope of 1 around the point. The reach is at most a quarter of a
    // cell, so the places of neighbouring points cannot cross.
    add(point.value - reach, point.place - reach);
    add(point.value + reach, point.place + reach);
  }
  // A last point at the end of the axis gets no knots; its own value leads to 1. The list must not
  // be empty here.
  add(points.back().place >= 1 ? points.back().value : 1, 1);
  SetCurve(channel, values, places);
}

void GridPlaces::SetLightnessCurve(double black, double blackPlace) {
  constexpr double kBend = 0.6;
  // What is darker has few points: colours would jump there if the steep part began much earlier.
  const double reach = black > 0 ? 1.0 / (kLabEntries - 1) : 0;
  // The slope of the curve just above the black, carried on for one reach below it. A black of 0.2
  // at 0.125 gives 1.6 * 0.875 / 0.8 = 1.75.
  const double slope = (1 + kBend) * (1 - blackPlace) / (1 - black);
  BVVector values(kPoints + 2), places(kPoints + 2);  // the first are 0
  values[1] = black - reach;
  places[1] = blackPlace - reach * slope;
  for (i32 i = 0; i < kPoints; ++i) {
    const double light = i / (kPoints - 1.0), dark = 1 - light;
    values[i + 2] = black + (1 - black) * light;
    places[i + 2] = blackPlace + (1 - blackPlace) * light * (1 + kBend * dark * dark);
  }
  SetCurve(0, values, places);
}

void GridPlaces::SetChromaCurve(i32 channel, double gray) {
  constexpr double kBend = 5;
  BVVector values(kPoints), places(kPoints);
  for (i32 i = 0; i < kPoints; ++i) {
    values[i] = i / (kPoints - 1.0);
    const double place = std::asinh(kBend * (2 * values[i] - 1)) / std::asinh(kBend);
    // Here place runs from -1 to 1. The square term makes up for a gray off the middle, so that
    // the ends stay at 0 and 1.
    places[i] = gray + place / 2 + (0.5 - gray) * place * place;  // without a bend at the gray
  }
  SetCurve(channel, values, places);
}

void GridPlaces::SetCurve(i32 channel, const BVVector& values, const BVVector& places) {
  constexpr i32 kSamples = 4096;
  curves_->GetCurve(channel).SetComposed(values, places, kSamples);
  // The same pairs swapped give the inverse, so both values and places have to rise.
  inverse_->GetCurve(channel).SetComposed(places, values, kSamples);
}

void AppendScaling(LutStages& stages, u32 pcs, bool hasLiftedBlack, const GridPlaces& places) {
  BVTrafoList &input = stages.input, &grid = stages.grid;
  // The grid undoes the input steps in reverse order: a step added on one side needs its partner
  // at the mirrored spot on the other.
  grid.Append(BVNew<BVDefaultColorTrafo>(pcs, 0));
  if (!places.GetCurves()->IsIdentity()) grid.Append(places.GetInverse());
  if (pcs == kColorXYZ) {
    if (hasLiftedBlack) input.Append(BVNew<BVICC4ToBlackXYZScalingTrafo>());
    input.Append(BVNew<BVNormXYZToLinXYZTrafo>());
    grid.Append(BVNew<BVLinXYZToNormXYZTrafo>());
    if (hasLiftedBlack) grid.Append(BVNew<BVBlackToICC4XYZScalingTrafo>());
    grid.Append(BVNew<BVNormXYZToXYZTrafo>());
  } else if (hasLiftedBlack) {
    input.Append(BVNew<BVICC4ToBlackLabScalingTrafo>());
    grid.Append(BVNew<BVBlackToICC4LabScalingTrafo>());
  }
  if (!places.GetCurves()->IsIdentity()) input.Append(places.GetCurves());
  if (hasLiftedBlack) grid.Append(BVNew<BVICC4ToZeroPerceptualBlackPointTrafo>());
}

i32 GetGrayPoint(u32 pcs, i32 gridSize, i32 step) {
  const i32 middle = pcs == kColorLab ? gridSize / 2 : step;
  // The first channel counts most. Lab with 33 points and step 4 gives (4 * 33 + 16) * 33 + 16 =
  // 4900.
  return (step * gridSize + middle) * gridSize + middle;
}

void PinInputEntries(BVICCLutTag& tag, i32 entries, u32 pcs, bool hasLiftedBlack) {
  if (pcs == kColorLab) {
    if (hasLiftedBlack) PinInputEntry(tag, 8, 0);
    // Rounded down to the entry below white: 256 entries give 255 * 256 / 257 = 254.
    PinInputEntry(tag, (entries - 1) * 256 / 257, 1);
  } else if (pcs == kColorXYZ) {
    // The curves count on the white of (100, 100, 100).
    tag.SetMatrix(BVXYZToNormXYZTrafo().GetMatrix());
    if (hasLiftedBlack) WriteLutInputEntry(tag, 1, BVVector(3));
  }
}

BVMatrix CalcPlaces(const BVTrafoList& input, u32 pcs, bool hasLiftedBlack,
                    const BVMatrix& colors) {
  BVTrafoList way;
  if (hasLiftedBlack) way.Append(BVNew<BVZeroToICC4PerceptualBlackPointTrafo>());
  way.Append(BVNew<BVDefaultColorTrafo>(0, pcs));
  // Takes the part of the matrix that PinInputEntries sets in the tag, since the input steps for
  // XYZ start from normed values.
  if (pcs == kColorXYZ) way.Append(BVNew<BVXYZToNormXYZTrafo>());
  way.AppendList(&input, false);
  way.Append(BVNew<BVColor2NormTrafo>(pcs));
  return way.ApplyMatrix(colors, nullptr);
}
