#include "device/inverse/RampConversion.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "chart/model/ColorSet.h"
#include "color/space/InkLimitTrafo.h"
#include "device/inverse/InvColorTrafo.h"
#include "device/model/Press_test.h"
#include "math/trafo/TrafoList.h"

namespace {

// The largest change of direction between neighbouring steps.
double GetRoughness(const BVMatrix& ramp) {
  double result = 0;
  for (i32 i = 1; i + 1 < ramp.GetCols(); ++i) {
    const BVVector bend = ramp.GetColumn(i) * 2 - ramp.GetColumn(i - 1) - ramp.GetColumn(i + 1);
    result = std::max(result, std::fabs(bend.GetMaxAbs()));
  }
  return result;
}

TEST(RampConversion, IsSmoothWhereManyInksGiveOneColor) {
  TestPress press;
  const BVPtr<BVInvColorTrafo> inverse = BVNew<BVInvColorTrafo>();
  inverse->SetRefTrafo(&press, false);
  BVTrafoList chain{BVNew<BVDefaultColorTrafo>(kColorXYZ, kColorLab), inverse};
  const BVMatrix ramp =
      MakeRampPatches(BVVector(3, kColorLab, 93, 0, 0), BVVector(3, kColorLab, 20, 0, 0), 33, 0);
  const BVMatrix plain = chain.ApplyMatrix(ramp, nullptr);
  const BVMatrix smooth = ApplyRamp(&chain, ramp, 0.1);
  ASSERT_EQ(smooth.GetCols(), ramp.GetCols());
  EXPECT_LT(GetRoughness(smooth), 0.5);
  EXPECT_LT(GetRoughness(smooth), 0.6 * GetRoughness(plain));
  EXPECT_LT(BVColorDifference(kDeltaE76).CalcDeltas(press.ApplyMatrix(smooth), ramp).GetMax(), 1);
  // The inverse is as it was.
  EXPECT_EQ(inverse->GetRefWeight(), 0);
  EXPECT_EQ(chain.ApplyMatrix(ramp, nullptr), plain);
}

TEST(RampConversion, GivesBackTheLimitOfTheInverse) {
  TestPress press;
  const BVPtr<BVInvColorTrafo> inverse = BVNew<BVInvColorTrafo>();
  inverse->SetRefTrafo(&press, false);
  const BVPtr<BVInkLimitTrafo> limit = BVNew<BVInkLimitTrafo>(100.0);
  inverse->SetLimitTrafo(limit.Get(), false);
  const BVVector dark(3, kColorLab, 15, 0, 0);
  const BVVector before = inverse->Apply(dark);
  EXPECT_LT(before.GetSum(), 100.1);
  ApplyRamp(inverse.Get(), MakeRampPatches(BVVector(3, kColorLab, 93, 0, 0), dark, 5, 0), 0.1);
  EXPECT_EQ(inverse->Apply(dark), before);
}

TEST(RampConversion, AnyNumberOfColors) {
  BVDefaultColorTrafo trafo(kColorCMY, kColorRGB);
  const BVVector white(3, kColorCMY, 0, 0, 0), black(3, kColorCMY, 100, 100, 100);
  for (const i32 count : {1, 2, 3, 10, 17}) {
    const BVMatrix ramp = MakeRampPatches(white, black, count, 0);
    const BVMatrix result = ApplyRamp(&trafo, ramp, 0.1);
    ASSERT_EQ(result.GetCols(), count);
    EXPECT_EQ(result.GetType(), kColorRGB);
    EXPECT_LT((result - trafo.ApplyMatrix(ramp)).GetMaxAbs(), 1e-9) << count;
  }
  EXPECT_TRUE(ApplyRampByHalving(&trafo, BVMatrix(), 0).IsEmpty());
  EXPECT_ERROR(BVError::ArgErr, ApplyRamp(nullptr, BVMatrix(), 0));
  EXPECT_ERROR(BVError::ArgErr, ApplyRampByHalving(nullptr, BVMatrix(), 0));
}

TEST(RampConversion, CurvesOfChannels) {
  class Powers : public BVTrafo {
   public:
    BVVector Apply(const BVVector& in) override {
      return BVVector::Of(in[0] * in[0], 1 - in[1] + in[0]);
    }
  } trafo;
  BVVectorLinearization curves(2);
  SampleChannelCurves(trafo, curves);
  EXPECT_NEAR(curves.GetCurve(0).Apply(0.4), 0.16, 1e-4);
  EXPECT_NEAR(curves.GetCurve(1).Apply(0.25), 0.75, 1e-12);
}

}  // namespace
