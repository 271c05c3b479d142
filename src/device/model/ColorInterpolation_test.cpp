#include "device/model/ColorInterpolation.h"

#include "base/core/Error_test.h"
#include "chart/generate/PatchSetGenerator.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/curve/VectorLinearization.h"
#include "color/separation/PressInks.h"
#include "device/model/DeviceData.h"
#include "device/model/InkModels.h"
#include "device/model/Press_test.h"
#include "math/linear/PointSet.h"

namespace {

struct Errors {
  double mean, largest;
};
Errors Compare(BVTrafo& press, BVTrafo& model) {
  const BVMatrix device = MakeRandomPatches(press.GetSrcType(), 300, kFourInksAtMost, 3);
  const BVVector errors =
      BVColorDifference(kDeltaE76).CalcDeltas(press.ApplyMatrix(device), model.ApplyMatrix(device));
  return {errors.GetMean(), errors.GetMax()};
}

TEST(ColorInterpolation, ModelsComeNearThePress) {
  const struct {
    i32 inks, patches;
    u32 flags;
    double mean, largest;
  } cases[] = {
      {4, 1200, kInterpolateAuto, 1.2, 8},
      {4, 1200, kInterpolatePoints, 2.5, 12},
      {4, 1200, kInterpolatePolynomial, 2, 15},
      {4, 1200, kInterpolateTable | kCorrectByPoints, 1.2, 8},
      {4, 1200, kInterpolateFastInks, 1.6, 9},
      {4, 1200, kInterpolateInkModel | kCorrectByTable | kWithToneCurves, 3, 15},
      {3, 500, kInterpolateAuto, 0.8, 5},
      {6, 2500, kInterpolateAuto, 3, 20},
      {10, 2500, kInterpolateAuto, 5, 46},
  };
  for (const auto& c : cases) {
    TestPress press(c.inks);
    const BVMatrix device =
        BVPatchSetGenerator().MakeProfilingPatches(press.GetSrcType(), c.patches, c.patches);
    const BVPtr<BVTrafo> model =
        NewColorInterpolationTrafo(device, press.ApplyMatrix(device), c.flags);
    EXPECT_EQ(model->GetSrcType(), press.GetSrcType());
    EXPECT_EQ(model->GetDstType(press.GetSrcType()), kColorLab);
    const Errors errors = Compare(press, *model);
    EXPECT_LT(errors.mean, c.mean) << c.inks << " inks, flags " << c.flags;
    EXPECT_LT(errors.largest, c.largest) << c.inks << " inks, flags " << c.flags;
  }
  EXPECT_ERROR(
      BVError::UnexpectedErr,
      NewColorInterpolationTrafo(MakeGridPatches(kColorCMY, 2),
                                 ConvertColors(kColorLab, MakeGridPatches(kColorCMY, 2)), 10));
}

TEST(FastInkTrafo, IsExactForLinearPresses) {
  class LinearPress : public BVTrafo {
   public:
    i32 GetSrcDim() const override { return 6; }
    i32 GetDstDim(i32) const override { return 3; }
    u32 GetSrcType() const override { return BVColors::GetNColorType(6); }
    u32 GetDstType(u32) const override { return kColorLab; }
    BVVector Apply(const BVVector& in) override {
      return BVVector(3, kColorLab, 95 - 0.1 * in.GetSum(), 0.2 * in[4] - 0.3 * in[1],
                      0.4 * in[5] - 0.2 * in[2]);
    }
    BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }
  } press;
  BVFastInkTrafo model;
  model.BuildTables(&press, nullptr, nullptr, {}, 0, nullptr);
  for (const double a : {0.0, 2.0, 4.0, 30.0, 80.0}) {
    for (const double b : {0.0, 2.0, 10.0, 60.0}) {
      const double values[] = {20, 0, 10, 5, a, b};
      const BVVector inks(6, press.GetSrcType(), values);
      EXPECT_LT(Distance(model.Apply(inks), press.Apply(inks)), 0.05) << a << ' ' << b;
    }
  }
}

TEST(ColorInterpolation, CurvesAreEnoughBetweenDevicesOfAKind) {
  const BVMatrix device = MakeChannelRampPatches(kColorCMYK, 21, 0);
  BVMatrix printed = device;
  for (i32 row = 0; row < 4; ++row) {
    for (i32 i = 0; i < printed.GetCols(); ++i) {
      printed.At(row, i) = 100 * std::pow(device.Get(row, i) / 100, 1 + 0.1 * row);
    }
  }
  const BVPtr<BVTrafo> model = NewColorInterpolationTrafo(device, printed);
  ASSERT_TRUE(BVCast<BVColorLinearization>(static_cast<BVCastBase*>(model.Get())));
  EXPECT_NEAR(model->Apply(BVVector(4, kColorCMYK, 0, 0, 0, 50))[3], 100 * std::pow(0.5, 1.3), 0.3);
}

TEST(ColorInterpolation, ModelsOfDisplaysGoBothWays) {
  const BVMatrix rgb = MakeGridPatches(kColorRGB, 6), lab = ConvertColors(kColorLab, rgb);
  constexpr u32 kFlags = kInterpolateMonitor | kWithToneCurves;
  const BVPtr<BVTrafo> forward = NewColorInterpolationTrafo(rgb, lab, kFlags),
                       back = NewColorInterpolationTrafo(lab, rgb, kFlags);
  EXPECT_EQ(forward->GetDstType(kColorRGB), kColorLab);
  EXPECT_EQ(back->GetDstType(kColorLab), kColorRGB);
  const BVVector color(3, kColorRGB, 200, 120, 60);
  EXPECT_LT(Distance(forward->Apply(color), ConvertColor(kColorLab, color)), 1);
  EXPECT_LT(Distance(back->Apply(ConvertColor(kColorLab, color)), color), 2);
  EXPECT_ERROR(BVError::ArgErr, NewColorInterpolationTrafo(MakeGridPatches(kColorCMYK, 3),
                                                           MakeGridPatches(kColorRGB, 3), kFlags));
}

TEST(ColorInterpolation, CorrectedModelFollowsTheMeasurements) {
  TestPress usual(4, 0.8), today(4, 0.65);
  BVMatrix device = MakeChannelRampPatches(kColorCMYK, 6, 0);
  const BVPtr<BVTrafo> corrected = NewCorrectedTrafo(&usual, device, today.ApplyMatrix(device));
  const Errors before = Compare(today, usual), after = Compare(today, *corrected);
  EXPECT_LT(after.mean, 0.4 * before.mean);
  EXPECT_EQ(NewCorrectedTrafo(&usual, BVMatrix(), BVMatrix()).Get(), &usual);
  EXPECT_ERROR(BVError::WrongDataType,
               NewCorrectedTrafo(&usual, MakeGridPatches(kColorCMY, 2), BVMatrix(3, 8, kColorLab)));
}

TEST(DeviceData, CornersAndChannels) {
  TestPress press;
  BVMatrix device = MakeRampPatches(BVColors::GetWhite(kColorCMYK),
                                    BVVector(4, kColorCMYK, 100, 100, 100, 95), 5, 0);
  device = ConcatColumns(device, MakeChannelRampPatches(kColorCMYK, 4, 0));
  BVMatrix measured = press.ApplyMatrix(device);
  const i32 before = device.GetCols();
  CompleteCornerColors(device, measured);
  EXPECT_EQ(device.GetCols(), measured.GetCols());
  EXPECT_TRUE(HasAllGridCorners(device));
  EXPECT_EQ(device.GetCols(), before + 16 - 5);
  const BVColorDifference difference(kDeltaE76);
  for (i32 i = before; i < device.GetCols(); ++i) {
    EXPECT_LT(difference.CalcDelta(measured.GetColumn(i), press.Apply(device.GetColumn(i))), 35);
  }

  const BVPressInks channels = FindPressInks(&press);
  EXPECT_EQ(channels.cyan, 0);
  EXPECT_EQ(channels.black, 3);
  TestPressOnBoard kraft(.4, .3, .18);
  const BVPressInks behindWhite = FindPressInks(&kraft);
  EXPECT_EQ(behindWhite.cyan, 1);
  EXPECT_EQ(behindWhite.magenta, 2);
  EXPECT_EQ(behindWhite.yellow, 3);
  EXPECT_EQ(behindWhite.black, 4);
  BVChannelOrderTrafo order;
  SetInkOrder(order, {2, 0, 1, 4});
  constexpr i32 kTargets[] = {2, 0, 1, 4, 3};
  for (i32 i = 0; i < 5; ++i) EXPECT_EQ(order.MapChannel(i), kTargets[i]);

  TestPress seven(7);
  EXPECT_EQ(
      FindOppositeSolid(
          &seven, seven.Apply(BVColors::GetChannelDisplayColor(seven.GetSrcType(), 4)), 0, 1, 2),
      0);
  EXPECT_EQ(CompareTrafos(&press, &press, 5, kDeltaE76), 0);
  EXPECT_GT(CompareTrafos(&press, &seven, 5, kDeltaE76), 1e300);
  TestPress other(4, 0.6);
  EXPECT_LT(CompareTrafos(&press, &other, 1, kDeltaE76), 1e-9);
  EXPECT_GT(CompareTrafos(&press, &other, 5, kDeltaE76), 5);
  EXPECT_NEAR(GetMaxRelativeLuminance(&press), 100, 1e-6);
  EXPECT_GT(MakeSamplingColors(&press, 100).GetCols(), 150);
}

TEST(SimpleInkTrafo, PaperAndSolidsComeBack) {
  TestPress press;
  BVSimpleInkTrafo model;
  model.SetFromTrafo(&press);
  const BVMatrix device = MakeChannelRampPatches(kColorCMYK, 2, 0);
  for (i32 i = 0; i < device.GetCols(); ++i) {
    EXPECT_LT(Distance(model.Apply(device.GetColumn(i)), press.Apply(device.GetColumn(i))), 2) << i;
  }
  EXPECT_EQ(model.GetSrcType(), kColorCMYK);
  model.RemoveInk(3);
  EXPECT_EQ(model.GetSrcType(), kColorCMY);
}

}  // namespace
