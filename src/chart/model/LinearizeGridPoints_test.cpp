/*
 * Checks the places where a lookup grid has its points, channel by channel, first those chosen
 * from colour types and grid size and then those found in the patches of a chart. Between these,
 * one test uses the places: it looks up the cell around a colour, maps even steps to places, and
 * turns that mapping round into curves.
 */
#include "color/curve/LinearizeGridPoints.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "chart/model/ColorSet.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"

namespace {

// Lets places be written as levels of 0 to 255, though the grid holds them as 0 to 1.
BVVector Steps(std::initializer_list<double> steps) {
  return BVVector(static_cast<i32>(steps.size()), 0, steps.begin()) / 255;
}

TEST(LinearizeGridPoints, PlacesByColorType) {
  const struct {
    i32 gridSize;
    u32 srcType, dstType;
    i32 channel;
    BVVector places;
  } kCases[] = {
      {5, kColorRGB, kColorXYZ, 0, BVVector(5, 0, Steps({0, 63.75, 127.5, 191.25, 255}).GetData())},
      {6, kColorCMYK, kColorLab, 0, Steps({0, 26, 51, 102, 179, 255})},
      {6, kColorCMYK, kColorLab, 3, Steps({0, 51, 102, 153, 204, 255})},
      {6, kColorCMYK, kColorCMYK, 3, Steps({0, 26, 51, 102, 179, 255})},
      {3, FourCC("6CLR"), kColorLab, 3, Steps({0, 26, 255})},
      {3, FourCC("6CLR"), kColorLab, 4, Steps({0, 127.5, 255})},
      {4, kColorCMYK, kColorLab, 0, Steps({0, 85, 170, 255})},
  };
  for (const auto& [gridSize, srcType, dstType, channel, places] : kCases) {
    const BVLinearizeGridPoints points(gridSize, srcType, dstType);
    ASSERT_EQ(points.GetPlaces(channel).GetDim(), gridSize);
    EXPECT_LT(MaxDistance(points.GetPlaces(channel), places), 1e-9) << gridSize << " " << channel;
  }
  EXPECT_NEAR(BVLinearizeGridPoints(17, kColorCMYK, kColorLab).GetPlaces(0)[1], 13 / 255.0, 1e-9);
}

TEST(LinearizeGridPoints, CellsAndCurves) {
  BVLinearizeGridPoints points(6, kColorCMYK, kColorLab);
  BVVector lower, upper;
  points.GetGridCell(BVVector(4, kColorCMYK, 15, 20, 5, 100), lower, upper);
  // 15 lies between the places 26 / 255, about 10.2 %, and 20 %. Magenta and black lie exactly on
  // a place, so their lower and upper bounds are equal.
  EXPECT_LT(MaxDistance(lower, BVVector(4, kColorCMYK, 2600 / 255.0, 20, 0, 100)), 1e-9);
  EXPECT_LT(MaxDistance(upper, BVVector(4, kColorCMYK, 20, 20, 2600 / 255.0, 100)), 1e-9);
  // From the fifth parts to the places.
  EXPECT_NEAR(points.Apply(BVVector(4, kColorCMYK, 40, 0, 0, 0))[0], 20, 1e-9);

  // The other way round as a curve. One that stands still is a straight line there.
  BVColorLinearization curves(kColorCMYK);
  curves.GetCurve(1).SetValues(BVVector::Of(0, 0, 1));
  points.CurvesToGridIndex(curves);
  for (i32 channel = 0; channel < 2; ++channel) {
    const BVCurveLinearization& curve = curves.GetCurve(channel);
    // 0.2 is place number 2 of 0 to 5, so its index is 2 / 5 = 0.4; likewise 0.4 is number 3 and
    // gives 0.6. Channel 1, flat in its lower half, must give the same as the untouched channel 0.
    EXPECT_NEAR(curve.Apply(0.2), 0.4, 0.01) << channel;
    EXPECT_NEAR(curve.Apply(0.4), 0.6, 0.01) << channel;
    EXPECT_EQ(curve.Apply(1), 1);
  }
}

TEST(LinearizeGridPoints, PlacesOfTheMostPatches) {
  // 400 patches with 0, 30 and 100 % of the first inks and other steps of black.
  BVMatrix colors(4, 400, kColorCMYK);
  for (i32 i = 0; i < 400; ++i) {
    for (i32 c = 0; c < 3; ++c) colors.At(c, i) = i % 3 == 0 ? 0 : i % 3 == 1 ? 30 : 100;
    colors.At(3, i) = i % 2 ? 60 : i / 4.0;
  }
  BVLinearizeGridPoints points;
  points.SetFromData(4, colors, BVLinearizeGridPoints::kFirstThree);
  EXPECT_EQ(points.GetSrcType(), kColorCMYK);
  // 30 % falls into bin 76, and the wider gap up to 255 is halved at 165.5.
  EXPECT_LT(MaxDistance(points.GetPlaces(0), Steps({0, 76, 165.5, 255})), 1e-9);
  // Only 60 % black, level 153, is frequent enough to be a place; the other steps have too few
  // patches each. Halving the gap below it gives 76.5.
  EXPECT_LT(MaxDistance(points.GetPlaces(3), Steps({0, 76.5, 153, 255})), 1e-9);
  points.SetFromData(0, colors, BVLinearizeGridPoints::kEachChannel);
  // Grid size 0 keeps the places as they were found: both ends and bin 76.
  EXPECT_EQ(points.GetPlaces(0).GetDim(), 3);
  // Too little in common: even steps.
  points.SetFromData(5, MakeGridPatches(kColorRGB, 17), BVLinearizeGridPoints::kAllChannels);
  EXPECT_EQ(points.GetPlaces(2).GetDim(), 5);
  EXPECT_ERROR(BVError::ArgErr, points.SetFromData(5, colors, 5));
  EXPECT_ERROR(BVError::ArgErr, points.SetFromData(1, colors, 0));
  EXPECT_ERROR(BVError::ArgErr, BVLinearizeGridPoints(1, kColorRGB, kColorXYZ));
}

}  // namespace
