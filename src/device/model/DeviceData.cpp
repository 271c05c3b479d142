/*
 * Compares transforms along their ink ramps, completes charts with corner patches, and picks
 * device colours for sampling. CompleteCornerColors chooses a model or fits one to the chart, and
 * AddCornerColors uses it to predict what is missing. New device and measured columns are
 * collected side by side and appended together, which keeps both matrices in step.
 */
#include "device/model/DeviceData.h"

#include <algorithm>
#include <limits>

#include "base/core/Error.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/ink/SubtractiveInkTrafo.h"
#include "math/linear/PointSet.h"

namespace {

BVMatrix GetSolids(BVTrafo* trafo, const BVArray<i32>& channels) {
  const u32 type = trafo->GetSrcType();
  BVMatrix solids(trafo->GetSrcDim(), channels.GetCount(), type);
  // Columns follow the order of `channels`, so a column index leads back to its channel.
  for (i32 i = 0; i < channels.GetCount(); ++i) {
    solids.SetColumn(i, BVColors::GetChannelDisplayColor(type, channels.GetAt(i)));
  }
  return trafo->ApplyMatrix(solids);
}

}  // namespace

double CompareTrafos(BVTrafo* a, BVTrafo* b, i32 steps, i32 deltaMethod) {
  // Two null pointers count as equal too, which is why this comes before the null check.
  if (a == b) return 0;
  if (!a || !b || a->GetSrcDim() != b->GetSrcDim()) return std::numeric_limits<double>::max();
  const u32 type = a->GetSrcType();
  const BVVector white = BVColors::GetWhite(type);
  const BVColorDifference difference(deltaMethod);
  double largest = 0;
  for (i32 channel = 0; channel < a->GetSrcDim(); ++channel) {
    // A single patch, the full channel, stands for the ramp when there are fewer than 2 steps.
    const BVMatrix ramp =
        steps < 2
            ? BVMatrix(BVColors::GetChannelDisplayColor(type, channel))
            : MakeRampPatches(white, BVColors::GetChannelDisplayColor(type, channel), steps, 0);
    for (i32 i = 0; i < std::min(steps, ramp.GetCols()); ++i) {
      const BVVector color = ramp.GetColumn(i);
      largest = std::max(largest, difference.CalcDelta(a->Apply(color), b->Apply(color)));
    }
  }
  return largest;
}

void CompleteCornerColors(BVMatrix& device, BVMatrix& measured) {
  const u32 type = device.GetType();
  // Two device types need no fit: a plain conversion gives the rough colour, and the nearest
  // patches correct it.
  if (BVColors::IsDeviceType(type) && BVColors::IsDeviceType(measured.GetType())) {
    BVDefaultColorTrafo model(type, measured.GetType());
    AddCornerColors(&model, device, measured, true);
    return;
  }
  // The ink model is fitted to amounts of ink, so RGB goes through CMY. The conversion at the end
  // brings back the old patches and the added corners alike.
  if (type == kColorRGB) device = ConvertColors(kColorCMY, device);
  BVSubtractiveInkTrafo model;
  model.Fit(device, measured,
            BVSubtractiveInkTrafo::kFitToneCurves | BVSubtractiveInkTrafo::kFitOpacity |
                BVSubtractiveInkTrafo::kFitScatter | BVSubtractiveInkTrafo::kFitOrder |
                BVSubtractiveInkTrafo::kFitTogether);
  AddCornerColors(&model, device, measured, true);
  device = ConvertColors(type, device);
}

void AddCornerColors(BVTrafo* model, BVMatrix& device, BVMatrix& measured, bool relative) {
  constexpr double kSamePatch = 0.1, kFarAway = 100, kMuchInk = 400;
  constexpr i32 kMaxChannels = 16;
  if (!model) return;
  const i32 channels = device.GetRows();
  if (channels > kMaxChannels) BVRaise(BVError::BufferTooSmall, "BVColorTrafoTools", __LINE__);
  const u32 type = measured.GetType();
  const auto predict = [&](const BVVector& color) {
    return ConvertColor(type, model->Apply(color));
  };
  // Two points per channel make 2^channels corners, which the channel limit above keeps at 65536
  // or less.
  const BVMatrix corners = MakeGridPatches(device.GetType(), 2);
  BVArray<BVVector> colors(corners.GetCols());  // of those that are added
  BVArray<i32> added;
  for (i32 i = 0; i < corners.GetCols(); ++i) {
    const BVVector corner = corners.GetColumn(i);
    double distance = 0;
    const i32 patch = FindNearestColumn(device, corner, &distance);
    // The chart has this corner already. Its entry in `colors` stays empty, which tells the search
    // below that it was not added.
    if (patch >= 0 && distance < kSamePatch) continue;
    BVVector nearest, nearestColor;
    if (patch >= 0) {
      nearest = device.GetColumn(patch);
      nearestColor = measured.GetColumn(patch);
    }
    // Corners that were added tell about the next ones. The nearest of them differs in one channel.
    for (i32 bit = channels - 1; bit >= 0; --bit) {
      // Clearing a bit gives a smaller index, so that corner has had its turn. Corner 6 tries 2
      // first, and 4 if 2 was not added.
      const i32 neighbour = i & ~(1 << bit);
      if (neighbour == i || colors.GetAt(neighbour).GetDim() == 0) continue;
      const double step = Distance(corners.GetColumn(neighbour), corner);
      // An added corner replaces the patch from the chart only when it is nearer. The search ends
      // at the first one found in either case.
      if (patch < 0 || step < distance) {
        distance = step;
        nearest = corners.GetColumn(neighbour);
        nearestColor = colors.GetAt(neighbour);
      }
      break;
    }
    BVVector color = predict(corner);
    // A distance of 100 is one ink from empty to full. From five channels on, corners with 400 or
    // more in total are corrected from any distance.
    const bool isInReach = distance <= kFarAway || (channels >= 5 && corner.GetSum() >= kMuchInk);
    // If the model says 30 here and 40 at the nearest patch, which measured 42, the corner gets
    // 32. Without a near patch the prediction is used as it is.
    if (relative && nearest.GetDim() > 0 && isInReach) color += nearestColor - predict(nearest);
    colors[i] = color;
    added.Add(i);
  }
  // The first added corner gives the number of rows below, so there has to be one.
  if (added.IsEmpty()) return;
  BVMatrix newDevice(channels, added.GetCount(), device.GetType()),
      newMeasured(colors.GetAt(added.GetAt(0)).GetDim(), added.GetCount(), type);
  for (i32 i = 0; i < added.GetCount(); ++i) {
    newDevice.SetColumn(i, corners.GetColumn(added.GetAt(i)));
    newMeasured.SetColumn(i, colors.GetAt(added.GetAt(i)));
  }
  device = ConcatColumns(device, newDevice);
  measured = ConcatColumns(measured, newMeasured);
}

double GetMaxRelativeLuminance(BVTrafo* trafo) {
  if (!trafo) return 0;
  const BVMatrix corners = MakeGridPatches(trafo->GetSrcType(), 2);
  return GetRelativeMaxLuminance(corners, trafo->ApplyMatrix(corners));
}

BVMatrix MakeSamplingColors(BVTrafo* trafo, i32 countPerChannel) {
  if (!trafo) return BVMatrix();
  const i32 channels = trafo->GetSrcDim();
  const u32 type = trafo->GetSrcType();
  BVPatchSetGenerator generator;
  // For these types the generator is first given the colours of the corners.
  if (BVColors::IsNColorType(type)) {
    const BVMatrix corners = MakeGridPatches(type, 2);
    generator.SetData(corners, trafo->ApplyMatrix(corners));
  }
  // The parameter counts only from three channels on: CMYK gets 2000 colours by default, six
  // channels with 500 get 2000 as well.
  const i32 count = channels < 2 ? 11
                    : channels == 2
                        ? 100
                        : (channels - 2) * (countPerChannel < 1 ? 1000 : countPerChannel);
  return generator.MakeProfilingPatches(type, count, 0);
}

i32 FindOppositeSolid(BVTrafo* trafo, const BVVector& color, i32 a, i32 b, i32 c) {
  if (!trafo) BVRaise(BVError::ArgErr, "BVColorTrafoTools", __LINE__);
  const BVArray<i32> channels = {a, b, c};
  // The search returns a place among the three solids, which is turned back into the caller's
  // channel number.
  return channels.GetAt(FindHueSector(color, GetSolids(trafo, channels)));
}
