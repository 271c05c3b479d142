#include "link/ColorListLink.h"

#include "base/core/Error_test.h"
#include "chart/model/ColorSet.h"
#include "color/space/Colors.h"
#include "device/inverse/InvColorTrafoBuilder.h"
#include "device/model/Press_test.h"

namespace {

// The model expects another tone value increase than the press has.
struct Print {
  TestPress model{4, 0.8}, press{4, 0.72};
  BVMatrix chart = MakeRandomPatches(kColorCMYK, 150, 0, 5) * 0.7;
  BVMatrix targets = model.ApplyMatrix(chart), measured = press.ApplyMatrix(chart);

  double GetMeanError(BVTrafo& link) {
    return BVColorDifference(kDeltaE76)
        .CalcDeltas(press.ApplyMatrix(link.ApplyMatrix(chart)), targets)
        .GetMean();
  }
};

TEST(ColorListLink, PatchesComeOutAsWanted) {
  Print print;
  const BVPtr<BVTrafo> identity = BVNew<BVDefaultColorTrafo>(kColorCMYK, kColorCMYK);
  const double before = print.GetMeanError(*identity);
  ASSERT_GT(before, 3);
  BVColorOptimizer optimizer;
  const auto corrected = OptimizeDeviceLinkTrafo(optimizer, identity, &print.model, print.chart,
                                                 print.measured, print.targets);
  EXPECT_LT(print.GetMeanError(*corrected), before / 3);
  const auto link = NewColorListDeviceLinkTrafo(optimizer, &print.model, print.chart, print.chart,
                                                print.measured, print.targets);
  EXPECT_LT(print.GetMeanError(*link), before / 3);
}

TEST(ColorListLink, PerfectPrintStaysAsItIs) {
  Print print;
  const BVPtr<BVTrafo> identity = BVNew<BVDefaultColorTrafo>(kColorCMYK, kColorCMYK);
  BVColorOptimizer optimizer(kDeltaPerceptual, 0.01);
  const auto link = OptimizeDeviceLinkTrafo(optimizer, identity, &print.model, print.chart,
                                            print.targets, print.targets);
  const BVMatrix result = link->ApplyMatrix(print.chart);
  EXPECT_LT((result - print.chart).GetMaxAbs(), 0.01);
}

TEST(ColorListLink, FurtherInksAreCorrectedOnTheirOwn) {
  TestPress model(6, 0.8), press(6, 0.7);
  const BVMatrix chart = MakeChannelRampPatches(model.GetSrcType(), 8, 0);
  const BVMatrix targets = model.ApplyMatrix(chart), measured = press.ApplyMatrix(chart);
  BVColorOptimizer optimizer;
  const auto link = NewColorListDeviceLinkTrafo(optimizer, &model, chart, chart, measured, targets);
  BVVector orange(6, model.GetSrcType());
  orange[4] = 50;
  EXPECT_LT(link->Apply(orange)[4], 48);  // the press prints too much
}

TEST(ColorListLink, WhatIsMissing) {
  Print print;
  BVColorOptimizer optimizer;
  EXPECT_ERROR(BVError::ArgErr,
               OptimizeDeviceLinkTrafo(optimizer, nullptr, &print.model, print.chart,
                                       print.measured, print.targets));
  EXPECT_ERROR(BVError::ArgErr,
               NewColorListDeviceLinkTrafo(optimizer, nullptr, print.chart, print.chart,
                                           print.measured, print.targets));
}

}  // namespace
