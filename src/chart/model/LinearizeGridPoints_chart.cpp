// Grid points for the patches of a chart.
#include <algorithm>
#include <cmath>

#include "chart/model/ColorSet.h"
#include "color/curve/LinearizeGridPoints.h"

namespace {

constexpr i32 kBins = 256;

// Of equal sizes the first wins. Callers negate a distance to find the smallest.
template <class Size>
i32 FindBest(i32 first, i32 count, Size size) {
  i32 best = first;
  for (i32 i = first + 1; i < first + count; ++i) {
    if (size(i) > size(best)) best = i;
  }
  return best;
}

// Removes the lower place of the narrowest gap, or the upper one if the lower is the first, so
// both ends stay. The limit, half an even step, grows with each removal: 0, 0.1, 0.5, 1 loses 0.1,
// which is below 0.5 / 3.
void MergeClosePlaces(BVVector& places) {
  while (places.GetDim() > 2) {
    const i32 gap =
        FindBest(0, places.GetDim() - 1, [&places](i32 i) { return places[i] - places[i + 1]; });
    if (places[gap + 1] - places[gap] >= 0.5 / (places.GetDim() - 1)) return;
    places.RemoveAt(std::max(gap, 1));
  }
}

// Halves gaps until there are enough places, the widest and the middle tones first. A fine grid
// never leaves the ends coarse.
void SplitGaps(BVVector& places, i32 gridSize) {
  while (places.GetDim() < gridSize) {
    const i32 last = places.GetDim() - 1;
    i32 gap = FindBest(0, last, [&places](i32 i) {
      return places[i + 1] - places[i] + 0.01 * std::fabs(0.6 - places[i]);
    });
    // From nine places on, wide end gaps go before the widest: even places turn 0.125 into 0.0625,
    // then 0.875 into 0.9375.
    if (last >= 8 && places[1] >= 0.09) {
      gap = 0;
    } else if (last >= 8 && places[last - 1] <= 0.91) {
      gap = last - 1;
    }
    places.InsertAt(gap + 1, (places[gap] + places[gap + 1]) / 2);
  }
}

// Takes out the inner place whose neighbours are closest, which leaves the smallest new gap.
void ThinOut(BVVector& places, i32 gridSize) {
  while (places.GetDim() > gridSize && places.GetDim() > 2) {
    places.RemoveAt(FindBest(1, places.GetDim() - 2,
                             [&places](i32 i) { return places[i - 1] - places[i + 1]; }));
  }
}

}  // namespace

void BVLinearizeGridPoints::SetFromData(i32 gridSize, const BVMatrix& colors, u32 sharing) {
  if (gridSize == 1) BVRaise(BVError::ArgErr, "BVLinearizeGridPoints", __LINE__);
  places_.RemoveAll();
  type_ = colors.GetType();
  const i32 channels = colors.GetRows();
  i32 shared = 1;
  switch (sharing) {
    case kFirstThree:
      shared = std::min(channels, 3);
      break;
    case kFirstFour:
      shared = std::min(channels, 4);
      break;
    case kAllChannels:
      shared = channels;
      break;
    case 5:
      BVRaise(BVError::ArgErr, "BVColorTrafoTools", 1806);
    default:
      break;
  }
  BVMatrix counts = ChannelHistogram(colors, kBins);
  BVVector mean(kBins);
  for (i32 i = 0; i < shared; ++i) mean += counts.GetRow(i);
  mean /= std::max(shared, 1);
  // With the same histogram, the shared channels get the same places.
  for (i32 i = 0; i < shared; ++i) counts.SetRow(i, mean);

  // For 4 channels and 400 patches a bin needs more than 28 entries. The product is formed in i64
  // so that it cannot overflow.
  const double threshold = std::sqrt(static_cast<double>(i64{channels} * colors.GetCols() / 2));
  for (i32 c = 0; c < channels; ++c) {
    BVVector places(1);
    // Bins 0 and 255 are left out because both ends are places anyway.
    for (i32 bin = 1; bin < kBins - 1; ++bin) {
      if (counts.Get(c, bin) > threshold) places.InsertAt(places.GetDim(), bin / (kBins - 1.0));
    }
    places.InsertAt(places.GetDim(), 1);
    if (gridSize > 0) {
      MergeClosePlaces(places);
      // Merging may have left only the ends; such a channel starts from a resampled straight line.
      if (places.GetDim() < 3) {
        places.Set(2, 0, 1);
        places = places.Resample(gridSize);
      }
      SplitGaps(places, gridSize);
      ThinOut(places, gridSize);
    }
    places_.Add(places);
  }
}
