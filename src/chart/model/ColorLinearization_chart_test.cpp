#include <gtest/gtest.h>

#include "base/io/FileSpec.h"
#include "base/platform/Platform_test.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"

namespace {

using CurveChart = TestFolder;

TEST_F(CurveChart, CurvesComeBack) {
  const BVFileSpec file((folder + "curves.txt").c_str());
  BVColorLinearization curves(kColorRGB), read;
  curves.GetCurve(2).SetGamma(2);
  curves.SaveChart(file);
  read.LoadChart(file);
  EXPECT_EQ(read.GetColorType(), kColorRGB);
  EXPECT_NEAR(read.GetCurve(0).Apply(0.3), 0.3, 1e-3);
  EXPECT_NEAR(read.GetCurve(2).Apply(0.3), 0.09, 1e-3);
}

}  // namespace
