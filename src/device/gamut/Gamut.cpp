/*
 * Finds the surface of the colours a device can show and answers questions about it. NewRGBChain
 * puts the making of inks before a device transform, so that the faces of an RGB cube can drive
 * it; colorimetric sources are driven by a box in Lab. Calc derives from these faces a mesh of
 * triangles, a cloud of points and a ring of cusps by hue, in an order that matters, as the later
 * steps read points_. Boundary searches try the triangles first and fall back on the points.
 * CalcGamutVolume samples the faces on its own and needs no BVGamut.
 */
#include "device/gamut/Gamut.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <vector>

#include "base/core/Error.h"
#include "chart/model/ColorSet.h"
#include "color/separation/InkLimitSeparation.h"
#include "color/space/Colors.h"
#include "device/gamut/MultiColorGeneration.h"
#include "math/fit/FindInterpolationPoints.h"
#include "math/fit/PointInterpolation.h"
#include "math/grid/GridPoints.h"
#include "math/linear/Algebra.h"
#include "math/linear/PointSet.h"
#include "math/linear/Statistics.h"

// The header declares this instance extern, so it has to be made here.
template class BVArray<BVTriangle>;

namespace {

constexpr i32 kHueSteps = 100;
constexpr double kTwoPi = 2 * std::numbers::pi;

u32 GetBaseType(u32 type) {
  return BVColors::GetRectangularType(type, kColorLab);
}

u32 GetPolarType(u32 type) {
  return BVColors::GetPolarType(GetBaseType(type), kColorLCh);
}

// Points around the gray axis, to ask what lies between them at a hue.
class HueRing {
 public:
  // Moves each point away from the mean in a and b and leaves its lightness. With a shift of 20, a
  // point at (30, 40) from the mean goes to (42, 56). One right at the mean has no direction and
  // stays.
  HueRing(const BVMatrix& points, double shift)
      : points_(points), polarType_(GetPolarType(points.GetType())) {
    if (shift != 0) {
      const BVVector center = RowMeans(points);
      for (i32 i = 0; i < points_.GetCols(); ++i) {
        const double a = points_.Get(1, i) - center[1], b = points_.Get(2, i) - center[2];
        const double length = std::hypot(a, b);
        if (length <= 0) continue;
        points_.At(1, i) += shift / length * a;
        points_.At(2, i) += shift / length * b;
      }
    }
    // Read after the shift, which may turn the hues, because the mean need not lie on the gray
    // axis.
    hues_ = ConvertColors(polarType_, points_).GetRow(2);
  }

  // Only the hue of the colour matters; lightness and chroma of the answer come from the points.
  BVVector Interpolate(const BVVector& color) const {
    const double hue = ConvertColor(polarType_, color)[2];
    // The neighbours on both sides.
    i32 above = 0, below = 0;
    double distanceAbove = -1000, distanceBelow = 1000;
    for (i32 i = 0; i < hues_.GetDim(); ++i) {
      double distance = hue - hues_.UncheckedGet(i);
      // Brings the difference into the range above -180 up to 180. Hue 10 against a point at 350
      // gives -340, then 20, so that point counts as a neighbour below.
      if (distance > 180) distance -= 360;
      if (distance <= -180) distance += 360;
      if (distance == 0) return Answer(points_.GetColumn(i), color);
      if (distance < 0 && distance > distanceAbove) {
        distanceAbove = distance;
        above = i;
      } else if (distance > 0 && distance < distanceBelow) {
        distanceBelow = distance;
        below = i;
      }
    }
    // Where the ray of the hue crosses the line between them.
    const BVVector ray = ConvertColor(points_.GetType(), color);
    const BVVector p = points_.GetColumn(above), q = points_.GetColumn(below);
    // Solves ray = w1 * p + w2 * q in the a-b plane; the crossing then lies at w2 / (w1 + w2) of
    // the way from p to q. For p = (10, 0), q = (0, 10) and a ray (3, 1) the weights are 0.3 and
    // 0.1, so the part is 0.25 and the point (7.5, 2.5).
    const double determinant = p[1] * q[2] - p[2] * q[1];
    double part;
    if (determinant != 0) {
      const double w1 = (ray[1] * q[2] - ray[2] * q[1]) / determinant;
      const double w2 = (p[1] * ray[2] - p[2] * ray[1]) / determinant;
      part = w1 + w2 != 0 ? w2 / (w1 + w2) : 0;
    } else {
      // If p and q lie on one line with the axis there is no single crossing. The neighbour nearer
      // in hue is taken, or the middle if both are equally near.
      const double a = std::fabs(distanceAbove), b = std::fabs(distanceBelow);
      part = a < b ? 0 : a > b ? 1 : 0.5;
    }
    return Answer(p + (q - p) * std::clamp(part, 0.0, 1.0), color);
  }

 private:
  static BVVector Answer(const BVVector& point, const BVVector& color) {
    return ConvertColor(color.GetType(), point);
  }

  BVMatrix points_;
  u32 polarType_;
  BVVector hues_;
};

// For each of the hues what `find` answers, without what comes twice in a row.
template <class Find>
BVMatrix CollectByHue(const BVMatrix& points, Find find) {
  BVArray<i32> chosen;
  for (i32 k = 0; k < kHueSteps; ++k) {
    // A colour of chroma 100 whose hue is cut to whole degrees by the integer division: 0, 3, 7
    // and so on up to 360.
    const BVVector direction(3, GetPolarType(points.GetType()), 0, 100, 360 * k / (kHueSteps - 1));
    const i32 point = find(direction);
    // The comparison with the first point is for the end of the round, where hue 360 finds the
    // point of hue 0 again.
    if (chosen.IsEmpty() ||
        (chosen.GetAt(chosen.GetCount() - 1) != point && chosen.GetAt(0) != point)) {
      chosen.Add(point);
    }
  }
  return SelectPatches(points, chosen);
}

i32 FindNearest(const BVMatrix& points, const BVVector& color) {
  return FindNearestColumn(points, color);
}

// The places on the six faces of a cube, with (u, v) on each.
BVVector GetFacePlace(i32 face, double u, double v) {
  // The third value is fixed, 0 for faces 0 to 2 and 1 for their opposites. The remainder by 3
  // rotates the axes: face 4 gives (v, 1, u).
  const double w[] = {u, v, face < 3 ? 0.0 : 1.0};
  return BVVector::Of(w[face % 3], w[(face + 1) % 3], w[(face + 2) % 3]);
}

// Places run from 0 to 1 on each axis and are stretched to the full range of Lab or RGB before
// they are converted to the transform's type. The answer is in resultType, which need not be Lab.
BVMatrix ApplyToLab(BVTrafo& trafo, const BVMatrix& places, u32 resultType) {
  const u32 type = trafo.GetSrcType();
  const u32 cubeType = BVColors::IsCIEType(type) ? kColorLab : kColorRGB;
  const BVVector lowest = BVColors::GetMinimumColor(cubeType);
  const BVVector range = BVColors::GetMaximumColor(cubeType) - lowest;
  BVMatrix colors(3, places.GetCols(), cubeType);
  for (i32 i = 0; i < places.GetCols(); ++i) {
    colors.SetColumn(i, lowest + MultiplyElements(places.GetColumn(i), range));
  }
  return ConvertColors(resultType, trafo.ApplyMatrix(ConvertColors(type, colors)));
}

// Chroma by hue, as a ring that can be read at any angle.
class ChromaByHue {
 public:
  ChromaByHue(const BVMatrix& cusps, u32 type) {
    const BVMatrix colors = ConvertColors(type, cusps);
    for (i32 i = 0; i < colors.GetCols(); ++i) {
      const double a = colors.Get(1, i), b = colors.Get(2, i), hue = std::atan2(b, a);
      ring_.push_back({hue < 0 ? hue + kTwoPi : hue, std::hypot(a, b)});
    }
    std::sort(ring_.begin(), ring_.end());
    if (ring_.empty()) return;
    // Copies, not references, since adding to the vector may move its elements. The last entry is
    // repeated one turn earlier and the first one turn later, so each hue from 0 to a full turn
    // has an entry on both sides.
    const auto first = ring_.front(), last = ring_.back();
    ring_.push_back({first.first + kTwoPi, first.second});
    ring_.insert(ring_.begin(), {last.first - kTwoPi, last.second});
  }

  double Get(double hue) const {
    if (ring_.empty()) return 0;
    // One turn is enough, as the callers leave the circle by no more than the smoothing step.
    if (hue < 0) hue += kTwoPi;
    if (hue > kTwoPi) hue -= kTwoPi;
    // The search leaves out both ends, so that next[-1] and *next exist whatever it finds.
    const auto next = std::lower_bound(ring_.begin() + 1, ring_.end() - 1, std::pair(hue, 0.0));
    const auto [x0, y0] = next[-1];
    const auto [x1, y1] = *next;
    // Two entries of the same hue would divide by zero; the first one's chroma is taken.
    return x1 > x0 ? y0 + (y1 - y0) * (hue - x0) / (x1 - x0) : y0;
  }

  double GetSmoothed(double hue) const {
    const double step = kTwoPi / 32;
    return 0.5 * Get(hue) + 0.25 * Get(hue - step) + 0.25 * Get(hue + step);
  }

 private:
  std::vector<std::pair<double, double>> ring_;
};

}  // namespace

BVPtr<BVTrafoList> NewRGBChain(BVTrafo* trafo) {
  BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  const u32 type = trafo->GetSrcType();
  const i32 channels = BVColors::GetChannelCount(type);
  if (BVColors::IsDeviceType(type)) {
    // Up to three channels a plain conversion from RGB will do, and RGB itself needs none.
    if (channels < 4) {
      if (type != kColorRGB) list->Append(BVNew<BVDefaultColorTrafo>(kColorRGB, type));
    } else {
      // From four channels on, RGB becomes CMY and the separation adds black. Further inks are
      // generated from that CMYK, and their type may still have to be converted to the one the
      // transform takes.
      list->Append(BVNew<BVDefaultColorTrafo>(kColorRGB, kColorCMY));
      list->Append(BVNew<BVGCRSeparation>(BVVector(), 2.0, 0.0, 100.0, 400.0));
      u32 last = kColorCMYK;
      if (channels > 4) {
        BVPtr<BVMultiColorGeneration> inks =
            BVNew<BVMultiColorGeneration>(BVMultiColorGeneration::kPowerCurves);
        inks->Calc(trafo);
        last = inks->GetDstType(0);
        list->Append(inks);
      }
      if (last != type) list->Append(BVNew<BVDefaultColorTrafo>(last, type));
    }
  }
  list->Append(trafo, false);
  return list;
}

void BVGamut::Calc(BVTrafo* trafo, i32 gridPoints, u32 type) {
  points_.Clear();
  triangles_.RemoveAll();
  if (!trafo) return;
  const BVPtr<BVTrafoList> chain = NewRGBChain(trafo);
  CalcMesh(*chain, gridPoints);
  const u32 srcType = chain->GetSrcType();
  const BVMatrix patches = MakeSurfacePatches(BVColors::IsCIEType(srcType) ? kColorLab : kColorRGB,
                                              CalcGridPoints(3, gridPoints));
  points_ = ConvertColors(GetBaseType(type ? type : chain->GetDstType(srcType)),
                          chain->ApplyMatrix(ConvertColors(srcType, patches), nullptr));
  minimum_ = RowMinima(points_);
  maximum_ = RowMaxima(points_);
  median_ = BVVector(points_.GetRows(), points_.GetType());
  // The median of each channel serves GetBoundaryDistance as centre when the caller gives none.
  for (i32 row = 0; row < points_.GetRows(); ++row) median_[row] = Median(points_.GetRow(row));
  for (BVVector* color : {&minimum_, &maximum_}) color->SetType(points_.GetType());
  CalcBlackAndWhite(*chain);
  CalcCusps();
}

void BVGamut::CalcMesh(BVTrafo& trafo, i32 gridPoints) {
  // Small requests, the default of 0 among them, get 5 steps.
  const i32 steps = gridPoints < 3 ? 5 : gridPoints;
  // Four corners and the middle of each cell.
  const i32 cells = 6 * (steps - 1) * (steps - 1);
  // Each cell fills five columns in a row, its corners in order around it and then the middle. The
  // loop over the triangles counts on this layout. With 5 steps there are 96 cells, 480 colours
  // and at most 384 triangles.
  BVMatrix places(3, 5 * cells);
  i32 place = 0;
  for (i32 i = 0; i + 1 < steps; ++i) {
    for (i32 j = 0; j + 1 < steps; ++j) {
      const double u0 = i / (steps - 1.0), u1 = (i + 1) / (steps - 1.0);
      const double v0 = j / (steps - 1.0), v1 = (j + 1) / (steps - 1.0);
      for (i32 face = 0; face < 6; ++face) {
        for (const auto& [u, v] :
             {std::pair{u0, v0}, {u0, v1}, {u1, v1}, {u1, v0}, {(u0 + u1) / 2, (v0 + v1) / 2}}) {
          places.SetColumn(place++, GetFacePlace(face, u, v));
        }
      }
    }
  }
  const BVMatrix colors =
      ApplyToLab(trafo, places, GetBaseType(trafo.GetDstType(trafo.GetSrcType())));
  triangles_.Reserve(4 * cells);
  for (i32 cell = 0; cell < cells; ++cell) {
    const BVVector middle = colors.GetColumn(5 * cell + 4);
    for (i32 corner = 0; corner < 4; ++corner) {
      const BVVector a = colors.GetColumn(5 * cell + corner);
      const BVVector b = colors.GetColumn(5 * cell + (corner + 1) % 4);
      constexpr double kTiny = 0.01;
      // Distances are squared, so corners within 0.1 of each other count as one. Such triangles
      // have next to no area and no reliable plane; they arise where many inputs give nearly the
      // same colour.
      if (SquaredDistance(a, b) <= kTiny || SquaredDistance(a, middle) <= kTiny ||
          SquaredDistance(b, middle) <= kTiny) {
        continue;
      }
      triangles_.Add(BVTriangle());
      SetTriangle(triangles_.ElementAt(triangles_.GetCount() - 1), a, b, middle);
    }
  }
}

void BVGamut::CalcBlackAndWhite(BVTrafo& trafo) {
  const u32 type = trafo.GetSrcType();
  if (BVColors::IsDeviceType(type)) {
    black_ = trafo.Apply(ConvertColor(type, BVColors::GetRGBBlack()));
    white_ = trafo.Apply(ConvertColor(type, BVColors::GetRGBWhite()));
    return;
  }
  const BVMatrix lch = ConvertColors(kColorLCh, points_), xyz = ConvertColors(kColorXYZ, points_);
  i32 darkest = 0;
  // Half the chroma is added so that a neutral dark wins over a slightly darker but colourful one:
  // lightness 10 without chroma counts 10, lightness 6 with chroma 20 counts 16.
  const auto getDarkness = [&](i32 i) { return lch.Get(0, i) + lch.Get(1, i) / 2; };
  for (i32 i = 1; i < lch.GetCols(); ++i) {
    if (getDarkness(i) < getDarkness(darkest)) darkest = i;
  }
  black_ = points_.GetColumn(darkest);
  // The largest X, Y and Z may come from different points, so the point nearest to the three
  // together is taken.
  white_ = points_.GetColumn(FindNearest(xyz, RowMaxima(xyz)));
}

void BVGamut::CalcCusps() {
  // What reaches farthest in each hue; then the same once more, at the lightness that these have.
  hueExtremes_ = CollectByHue(points_, [&](const BVVector& direction) {
    const BVVector d = ConvertColor(points_.GetType(), direction);
    i32 best = 0;
    // Starts below any reach, as a negative one can be the best when all points lie on the other
    // side of the axis.
    double farthest = -std::numeric_limits<double>::max();
    for (i32 i = 0; i < points_.GetCols(); ++i) {
      // The projection on the direction of the hue in the a-b plane. Lightness has no part in it,
      // and the length of d is the same for all points.
      const double reach = points_.UncheckedGet(1, i) * d[1] + points_.UncheckedGet(2, i) * d[2];
      if (reach > farthest) {
        farthest = reach;
        best = i;
      }
    }
    return best;
  });
  // The second ring lies 20 farther out, so that the targets of the second search are beyond the
  // cloud and the nearest point is one on its rim.
  const HueRing extremes(hueExtremes_, 0), outside(hueExtremes_, 20);
  BVMatrix flat = points_;
  for (i32 i = 0; i < flat.GetCols(); ++i) {
    // Each point keeps a and b but takes the lightness that the extremes have at its hue. The
    // cusps are chosen from this copy, so their lightness is interpolated and need not be that of
    // a real point.
    flat.At(0, i) = extremes.Interpolate(points_.GetColumn(i))[0];
  }
  cusps_ = CollectByHue(flat, [&](const BVVector& direction) {
    return FindNearest(flat, ConvertColor(flat.GetType(), outside.Interpolate(direction)));
  });
}

BVVector BVGamut::GetCuspAtHue(const BVVector& color, double shift) const {
  // The ring depends on the shift and is built anew for each call, which converts all cusps.
  return HueRing(cusps_, shift).Interpolate(color);
}

BVVector BVGamut::FindBoundaryPoint(const BVVector& color, const BVVector& direction) const {
  if (!direction.GetDim()) return FindNearestBoundaryPoint(color);
  if (direction.GetType() != color.GetType()) {
    BVRaise(BVError::WrongDataType, "BVGamut", __LINE__);
  }
  const u32 type = points_.GetType();
  const BVVector c = ConvertColor(type, color);
  // Conversion between types is not linear, so both ends are converted and the direction is their
  // difference.
  BVVector d = ConvertColor(type, color + direction) - c;
  // Without a length the division below would fail; the diagonal of the space stands in.
  if (d.Length() == 0) d.Fill(1);
  d = d / d.Length();
  BVVector farthest, hit;
  double reach = 0;
  for (const BVTriangle& triangle : triangles_) {
    if (!IntersectRayTriangle(triangle, c, d, &hit)) continue;
    const double distance = Dot(hit - c, d);
    // The first hit is taken whatever its distance, after that only farther ones. Where the
    // surface folds and is hit at 30 and 55, the answer is the one at 55.
    if (!farthest.GetDim() || distance > reach) {
      farthest = hit;
      reach = distance;
    }
  }
  // The line may miss all triangles, for instance through gaps left by those that CalcMesh drops.
  if (!farthest.GetDim()) farthest = FindByPoints(c, d);
  farthest.SetType(type);
  return ConvertColor(color.GetType(), farthest);
}

// Halves the way from the colour to the box around all points until it ends at the last one that
// points surround.
BVVector BVGamut::FindByPoints(const BVVector& color, const BVVector& direction) const {
  BVAutoFindPoints finder(0.1, 0, 0);
  finder.SetSrcPoints(points_);
  finder.SetDstPoints(points_);
  BVGeneralInterpolation interpolation(0.1, 100);
  BVVector corner = color;
  for (i32 i = 0; i < corner.GetDim(); ++i) {
    // For each channel the end of the box that the direction points to, so the search starts with
    // a range that reaches past the points.
    corner[i] = direction[i] > 0 ? maximum_[i] : minimum_[i];
  }
  double inside = 0, outside = Dot(corner - color, direction) / direction.SquaredLength(),
         middle = 0;
  // Ten halvings leave 1/1024 of the range, about 0.1 for a way of 100.
  for (i32 i = 0; i < 10; ++i) {
    middle = (inside + outside) / 2;
    const BVVector place = color + direction * middle;
    finder.FindPoints(place);
    // The points are both source and target, so the interpolation only has to rebuild the place
    // itself, and its error tells how well the neighbours can do that.
    interpolation.SetPoints(finder.GetPointMatrix(), finder.GetPointMatrix());
    i32 base = 0;
    interpolation.CalcWeights(place, base);
    (interpolation.GetLastError() < 0.2 ? inside : outside) = middle;
  }
  return color + direction * middle;
}

BVVector BVGamut::FindNearestBoundaryPoint(const BVVector& color) const {
  const u32 type = points_.GetType();
  const BVVector c = ConvertColor(type, color);
  BVVector nearest, point;
  double least = std::numeric_limits<double>::max();
  for (const BVTriangle& triangle : triangles_) {
    const double distance = DistanceToTriangle(triangle, c, &point);
    if (distance < least) {
      least = distance;
      nearest = point;
    }
  }
  // Without any triangle, as when all colours nearly coincide, the nearest point of the cloud
  // answers.
  if (!nearest.GetDim()) nearest = points_.GetColumn(FindNearest(points_, c));
  nearest.SetType(type);
  return ConvertColor(color.GetType(), nearest);
}

double BVGamut::GetBoundaryDistance(const BVVector& color, const BVVector& center,
                                    BVVector* boundary) const {
  const u32 type = points_.GetType();
  const BVVector c = ConvertColor(type, color);
  // The caller's centre comes first, then the median, and a middle gray if there is no median yet.
  const BVVector& middle = center.GetDim() ? center : median_;
  const BVVector from = ConvertColor(type, middle.GetDim() ? middle : BVVector(3, kColorLab, 50));
  BVVector direction = c - from;
  // A colour almost at the centre gives no usable direction, so each channel is moved by 1.
  if (direction.SquaredLength() < 1) direction += 1;
  const BVVector surface = FindBoundaryPoint(from, direction);
  if (boundary) *boundary = surface;
  const double distance = Distance(c, surface);
  // The sign tells whether the colour lies beyond the surface as seen from the centre. With the
  // centre at lightness 50 and the surface at 80, a colour at 90 gives 10 and one at 70 gives -10.
  return Dot(c - surface, direction) < 0 ? -distance : distance;
}

void BVGamut::CalcChromaRatios(const BVGamut& source, u32 type, BVVector& chroma,
                               BVVector& ratios) const {
  constexpr i32 kHues = 17;
  const ChromaByHue from(source.cusps_, type), to(cusps_, type);
  chroma = ratios = BVVector(kHues);
  for (i32 i = 0; i < kHues; ++i) {
    // Steps of 22.5 degrees; the last hue is the first one again and closes the circle.
    const double hue = i * kTwoPi / (kHues - 1);
    chroma[i] = from.Get(hue);
    // The 1 added to both keeps the quotient finite for a source without chroma.
    const double s = from.GetSmoothed(hue), d = to.GetSmoothed(hue), ratio = (d + 1) / (s + 1);
    // Growth is capped: 59 against 49 gives 1.2, 79 against 49 would give 1.6 and is held at 1.25.
    // Shrinking is softened: 49 against 99 gives 0.5 and then 0.9, so no factor falls below 0.8.
    ratios[i] = d > s ? std::min(ratio, 1.25) : s > d ? 0.2 * ratio + 0.8 : 1;
  }
}

double CalcGamutVolume(BVTrafo* trafo, i32 gridPoints) {
  if (!trafo) return 0;
  // At least two steps are needed, or the division by steps - 1 below fails.
  const i32 steps = gridPoints < 2 ? 9 : gridPoints;
  const BVPtr<BVTrafoList> chain = NewRGBChain(trafo);
  BVMatrix places(3, 6 * steps * steps + 1);
  for (i32 face = 0, place = 0; face < 6; ++face) {
    for (i32 i = 0; i < steps; ++i) {
      for (i32 k = 0; k < steps; ++k, ++place) {
        // Faces come in opposite pairs, with w at 0 for the even one and 1 for the odd one. The
        // order of face, i and k must match the index in getPoint.
        const double u = i / (steps - 1.0), v = k / (steps - 1.0), w = face & 1;
        const BVVector point = face < 2   ? BVVector::Of(w, u, v)
                               : face < 4 ? BVVector::Of(u, w, v)
                                          : BVVector::Of(u, v, w);
        places.SetColumn(place, point);
      }
    }
  }
  const i32 last = places.GetCols() - 1;
  // A middle gray in the last column, the common tip of all the pyramids summed below.
  places.SetColumn(last, BVVector::Of(128 / 255.0, 128 / 255.0, 128 / 255.0));
  const BVMatrix lab = ApplyToLab(*chain, places, kColorLab);
  const BVVector center = lab.GetColumn(last);
  double volume = 0;
  for (i32 face = 0; face < 6; ++face) {
    const auto getPoint = [&](i32 row, i32 col) {
      return lab.GetColumn((face * steps + row) * steps + col) - center;
    };
    for (i32 row = 1; row < steps; ++row) {
      for (i32 col = 0; col + 1 < steps; ++col) {
        // Each cell is split along the diagonal that both products share, and each half forms a
        // tetrahedron with the centre. The triple product is six times its volume, hence the
        // division at the end. Absolute values make the winding of the faces irrelevant. With 9
        // steps 768 tetrahedra are added up.
        const BVVector normal = Cross(getPoint(row - 1, col + 1), getPoint(row, col));
        volume += std::fabs(Dot(getPoint(row - 1, col), normal)) +
                  std::fabs(Dot(getPoint(row, col + 1), normal));
      }
    }
  }
  return volume / 6;
}
