/*
 * Checks the curves and black levels that a link is built from, with test presses of known tone
 * behaviour in place of measured ones. Two presses that differ in one exponent give tone curves
 * whose values can be worked out by hand, and black curves are held against them. Other tests look
 * at the level above which black may pass by a link, at the exception that keeps tone values, and
 * at the search for a compensation level. Null arguments are tried along the way, since some mean
 * "nothing to do" and others are errors.
 */
#include "link/LinkCurves.h"

#include "base/core/Error_test.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "device/inverse/InversionStrategies.h"
#include "device/model/Press_test.h"
#include "link/DeviceLink.h"
#include "link/LinkStages.h"

namespace {

TEST(LinkCurves, TonesOfTwoPresses) {
  TestPress source(4, 0.8), destination(4, 0.6);  // prints darker
  EXPECT_FALSE(CalcDeviceLinearization(nullptr));
  EXPECT_FALSE(CalcLinkLinearization(&source, nullptr, nullptr, kIntentRelative));
  EXPECT_ERROR(BVError::ArgErr,
               CalcLinkLinearization(nullptr, &destination, nullptr, kIntentRelative));

  // A tone of the source, and how much the other press needs for it.
  const auto curves = CalcLinkLinearization(&source, &destination, nullptr, kIntentRelative);
  for (i32 ink = 0; ink < 4; ++ink) {
    // Expects the x for which x^0.6 equals 0.5^0.8. That is 0.5^(0.8/0.6), about 0.397, so the
    // darker press needs some 40% ink for a 50% tone of the source.
    EXPECT_NEAR(curves->GetCurve(ink).Apply(0.5), std::pow(0.5, 0.8 / 0.6), 0.04) << ink;
    EXPECT_NEAR(curves->GetCurve(ink).Apply(1), 1, 0.01) << ink;
  }
  const BVCurveLinearization black =
      CalcBlackTransferCurve(&source, &destination, nullptr, curves.Get(), kIntentRelative);
  // With black on both sides, the result must agree with the black channel of the curves handed
  // in.
  EXPECT_NEAR(black.Apply(0.5), curves->GetCurve(3).Apply(0.5), 0.01);
  // Without black ink on one side it goes by how dark things look.
  TestPress screen(3);
  const BVCurveLinearization gray =
      CalcBlackTransferCurve(&screen, &destination, nullptr, nullptr, kIntentRelative);
  EXPECT_NEAR(gray.Apply(0), 0, 0.01);
  EXPECT_NEAR(gray.Apply(1), 1, 0.01);
  EXPECT_GT(gray.Apply(0.5), 0.1);
  // Two missing presses give an identity curve, but one alone is an error.
  EXPECT_TRUE(CalcBlackTransferCurve(nullptr, nullptr, nullptr, nullptr, 0).IsIdentity());
  EXPECT_ERROR(BVError::ArgErr, CalcBlackTransferCurve(&source, nullptr, nullptr, nullptr, 0));
}

TEST(LinkCurves, ThreeChannelsShareOneCurve) {
  TestPress device(3);
  const auto curves = CalcDeviceLinearization(&device);
  ASSERT_EQ(curves->GetChannelCount(), 3);
  EXPECT_EQ(curves->GetCurve(0).GetValues(), curves->GetCurve(2).GetValues());
}

TEST(LinkCurves, WhereBlackMayPassBy) {
  TestPress press;
  const BVPtr<BVTrafo> same = BVNew<BVDefaultColorTrafo>(kColorCMYK, kColorCMYK);
  // A level of 100 means that no black passes by, because BVPreProcessColorTrafo then cuts nothing
  // off.
  EXPECT_EQ(CalcBypassBlackLevel(same, &press, kLinkMaxBlack, kIntentRelative), 100);
  EXPECT_EQ(CalcBypassBlackLevel(nullptr, &press, kLinkKeepSeparation, kIntentRelative), 100);
  // A link that changes nothing doesn't care; one that prints black with other inks does.
  struct NoBlack : BVTrafo {
    u32 GetSrcType() const override { return kColorCMYK; }
    i32 GetSrcDim() const override { return 4; }
    BVVector Apply(const BVVector& in) override {
      // Each ink rises to at least the black, which is then dropped: 10, 20, 30, 50 becomes 50,
      // 50, 50, 0.
      const auto mix = [&in](i32 i) { return std::max(in[i], in[3]); };
      return BVVector(4, kColorCMYK, mix(0), mix(1), mix(2), 0);
    }
    // The struct adds no state of its own, so the object can stand in for its copy.
    BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }
  };
  EXPECT_LT(CalcBypassBlackLevel(same, &press, kLinkKeepSeparation, kIntentRelative), 50);
  EXPECT_GT(CalcBypassBlackLevel(BVNew<NoBlack>(), &press, kLinkKeepSeparation, kIntentRelative),
            80);
}

TEST(LinkCurves, ToneValuesOfTheSource) {
  TestPress source(4, 0.8), destination(4, 0.6);
  const BVPtr<BVTrafo> same = BVNew<BVDefaultColorTrafo>(kColorCMYK, kColorCMYK);
  const auto exception = NewToneValueException(same.Get(), &source, &destination);
  const BVVector cyan(4, kColorCMYK, 50, 0, 0, 0);
  const BVVector result = exception->Apply(cyan);
  EXPECT_LT(result[0], 45);
  // The inks differ but the prints must match: less than 45 on the destination has to look like 50
  // on the source.
  EXPECT_NEAR(destination.Apply(result)[0], source.Apply(cyan)[0], 1.5);
  EXPECT_FALSE(NewToneValueException(nullptr, &source, &destination));
}

TEST(LinkCurves, CompensationOnlyWhereItHelps) {
  TestPress press;
  const auto inverse = BVNew<BVInvColorTrafoKeepSeparation>(1u);
  // Starts at 50, so the zero expected at the end can only come from the optimization.
  const auto stage = BVNew<BVCompensateTACSetRefColorTrafo>(50.0, inverse);
  OptimizeTACCompensation(nullptr, nullptr, nullptr);
  EXPECT_ERROR(BVError::ArgErr, OptimizeTACCompensation(nullptr, inverse.Get(), stage.Get()));
  // The press can print what it is asked for: nothing to gain.
  inverse->SetRefTrafo(&press, false);
  // The link holds the same stage and inverse objects that are passed beside it, so a new level
  // takes effect inside the chain.
  BVTrafoList link{BVNew<BVDefaultColorTrafo>(kColorCMYK, kColorNone), stage, BVNew<TestPress>(),
                   inverse};
  OptimizeTACCompensation(&link, inverse.Get(), stage.Get());
  EXPECT_EQ(stage->GetLevel(), 0);
}

}  // namespace
