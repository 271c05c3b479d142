/*
 * Picks uneven grid places for a colour table from fixed lists and moves colours and curves
 * between them and an even grid. The constructor chooses lists by grid size and colour types and
 * keeps one resampled list per channel in places_, which the other methods read. Apply and
 * GetGridCell scale a colour to 0..1, work channel by channel and scale back by the colour's own
 * type. CurvesToGridIndex goes the other way and builds the placement into curves that stand
 * before a table.
 */
#include "color/curve/LinearizeGridPoints.h"

#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

// In steps of 255, for CMY and further inks, for black, and for devices with more inks.
struct Places {
  i32 gridSize;
  BVArray<u8> inks, black, many;
};

const Places* FindPlaces(i32 gridSize) {
  static const BVArray<Places>& all = *new BVArray<Places>{
      {3, {}, {}, {0, 26, 255}},
      {4, {}, {}, {0, 26, 128, 255}},
      {5, {0, 51, 102, 179, 255}, {0, 51, 102, 179, 255}, {0, 26, 128, 217, 255}},
      {6, {0, 26, 51, 102, 179, 255}, {0, 51, 102, 153, 204, 255}, {0, 26, 77, 128, 217, 255}},
      {7,
       {0, 26, 51, 102, 179, 217, 255},
       {0, 26, 51, 102, 153, 204, 255},
       {0, 26, 77, 128, 179, 217, 255}},
      {8,
       {0, 26, 51, 77, 102, 179, 217, 255},
       {0, 26, 51, 77, 102, 153, 204, 255},
       {0, 26, 51, 77, 128, 179, 217, 255}},
      {9,
       {0, 26, 51, 77, 102, 140, 179, 217, 255},
       {0, 26, 51, 77, 102, 153, 204, 230, 255},
       {0, 26, 51, 77, 102, 128, 179, 217, 255}},
      {10,
       {0, 13, 26, 51, 77, 102, 140, 179, 217, 255},
       {0, 26, 51, 77, 102, 153, 179, 204, 230, 255},
       {0, 13, 26, 51, 77, 102, 128, 179, 217, 255}},
      {11,
       {0, 13, 26, 51, 77, 102, 140, 179, 217, 236, 255},
       {0, 26, 51, 77, 102, 128, 153, 179, 204, 230, 255},
       {0, 26, 77, 128, 217, 255}},
  };
  const i32 wanted = gridSize == 17 ? 9 : gridSize;  // between these places lies one more each
  for (const Places& places : all) {
    if (places.gridSize == wanted) return &places;
  }
  // Null is no error: the constructor then finds its lists empty and falls back to an even spread.
  return nullptr;
}

BVVector ToVector(const BVArray<u8>& steps) {
  BVVector places(steps.GetCount());
  for (i32 i = 0; i < steps.GetCount(); ++i) places[i] = steps.GetAt(i) / 255.0;
  return places;
}

}  // namespace

BVLinearizeGridPoints::BVLinearizeGridPoints(i32 gridSize, u32 srcType, u32 dstType)
    : type_(srcType) {
  if (gridSize < 2) BVRaise(BVError::ArgErr, "BVLinearizeGridPoints", __LINE__);
  const i32 channels = GetSrcDim();
  BVVector first, black, further;
  if (const Places* places = FindPlaces(gridSize)) {
    if (srcType == kColorCMYK) {
      first = ToVector(places->inks);
      black = ToVector(places->black);
    } else if (channels > 4) {
      first = ToVector(places->many);
    }
  }
  // From inks to inks all channels share one list, so the separate list for black is dropped. This
  // has to come before the fallbacks below, which fill whatever is still empty.
  if (BVColors::IsInkType(srcType) && BVColors::IsInkType(dstType)) black = further = first;
  if (first.GetDim() == 0) first.Set(2, 0, 1);
  if (further.GetDim() == 0) further.Set(2, 0, 1);
  if (black.GetDim() == 0) black = first;
  for (i32 i = 0; i < channels; ++i) {
    places_.Add((i < 3 ? first : i == 3 ? black : further).Resample(gridSize));
  }
}

i32 BVLinearizeGridPoints::GetSrcDim() const {
  return BVColors::GetChannelCount(type_);
}

BVVector BVLinearizeGridPoints::Apply(const BVVector& in) {
  BVVector values = NormalizeColor(in);
  for (i32 i = 0; i < values.GetDim() && i < places_.GetCount(); ++i) {
    // The normalized value counts as a position in the list: with the CMYK inks for 5 points, 0.25
    // leads to the second place, 51 / 255 = 0.2.
    values[i] = places_.GetAt(i).GetAtPosition(values[i]);
  }
  return DenormalizeColor(values, in.GetType());
}

void BVLinearizeGridPoints::GetGridCell(const BVVector& color, BVVector& lower,
                                        BVVector& upper) const {
  const BVVector values = NormalizeColor(color);
  lower = upper = values;
  for (i32 i = 0; i < values.GetDim(); ++i) {
    const BVVector& places = places_.GetAt(i);
    // One walk goes up to the last place not above the value, the other down to the first not
    // below it. Among 0, 0.2 and 0.4 a value of 0.3 gets 0.2 and 0.4. A value on an inner place
    // gets that place twice, while 0 gets the whole first cell, as the second walk ends at index
    // 1.
    for (i32 k = 0; k < places.GetDim() && places[k] <= values[i]; ++k) lower[i] = places[k];
    for (i32 k = places.GetDim() - 1; k > 0 && places[k] >= values[i]; --k) upper[i] = places[k];
  }
  lower = DenormalizeColor(lower, color.GetType());
  upper = DenormalizeColor(upper, color.GetType());
}

void BVLinearizeGridPoints::CurvesToGridIndex(BVVectorLinearization& curves) const {
  for (i32 c = 0; c < curves.GetChannelCount() && c < places_.GetCount(); ++c) {
    const BVVector& places = places_.GetAt(c);
    const i32 cells = places.GetDim() - 1;
    if (cells < 1) continue;
    BVCurveLinearization& curve = curves.GetCurve(c);
    if (curve.GetValues().GetDim() < places.GetDim()) curve.Resample(256);
    BVVector samples = curve.GetValues();
    for (i32 i = 0, cell = 0; i < samples.GetDim(); ++i) {
      // There are at least two samples here, so the divisor is not 0. As x only rises, the search
      // goes on from the last cell, and x = 1 stays in the final one.
      const double x = i / (samples.GetDim() - 1.0);
      while (cell < cells - 1 && places[cell + 1] <= x) ++cell;
      const double start = places[cell], end = places[cell + 1];
      const double low = curve.Apply(start), span = curve.Apply(end) - low;
      // A curve that stands still within a cell leaves it to a straight line.
      const double part = span != 0      ? (curve.Apply(x) - low) / span
                          : end != start ? (x - start) / (end - start)
                                         : 0;
      // Place number k now leads to k / cells, with the curve's own shape in between. For a square
      // curve and the places 0, 0.2, 0.4, 0.7, 1, x = 0.3 lies in cell 1: part is (0.09 - 0.04) /
      // 0.12 = 0.417 and the sample 1.417 / 4 = 0.354.
      samples[i] = (cell + part) / cells;
    }
    // Only now, because the loop still reads the old curve through Apply.
    curve.SetValues(samples);
  }
}
