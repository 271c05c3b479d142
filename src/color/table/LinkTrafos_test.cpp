#include "color/table/LinkTrafos.h"

#include "base/core/Error_test.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/table/TrafoProperties.h"
#include "math/trafo/TrafoList.h"

namespace {

BVPtr<BVTrafo> NewCurves(u32 type, double gamma) {
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(type);
  curves->SetGamma(gamma);
  return curves;
}

TEST(LinkTrafos, SplitsChainsIntoCurvesAndTable) {
  BVTrafoList chain({NewCurves(kColorRGB, 2), NewCurves(kColorRGB, 0.7),
                     BVNew<BVDefaultColorTrafo>(kColorRGB, kColorCMYK),
                     NewCurves(kColorCMYK, 1.2)});
  BVTrafoList input, table, output;
  LinkTrafos(&chain, &input, &table, &output, 17);
  EXPECT_EQ(input.GetCount(), 2);
  EXPECT_EQ(table.GetCount(), 2);
  EXPECT_EQ(output.GetCount(), 2);
  const BVVector rgb(3, kColorRGB, 30, 130, 220);
  EXPECT_LT(MaxDistance(output.Apply(table.Apply(input.Apply(rgb))), chain.Apply(rgb)), 1e-9);

  // Nothing but curves: the table is the identity.
  BVTrafoList curves({NewCurves(kColorRGB, 2), NewCurves(kColorRGB, 0.7)});
  LinkTrafos(&curves, &input, &table, &output, 17);
  EXPECT_EQ(input.GetCount(), 2);
  EXPECT_EQ(output.GetCount(), 0);
  EXPECT_EQ(table.Apply(rgb), rgb);
  EXPECT_ERROR(BVError::ArgErr, LinkTrafos(&chain, &input, nullptr, &output, 17));
}

TEST(LinkTrafos, SamplesXYZWithAGamma) {
  BVDefaultColorTrafo trafo(kColorXYZ, kColorCMYK);
  BVTrafoList input, table, output;
  LinkTrafos(&trafo, &input, &table, &output, 33);
  const BVVector white = BVColors::GetD50White();
  EXPECT_NEAR(input.Apply(white)[1], 0.875 * 200, 1e-9);
  EXPECT_LT(MaxDistance(table.Apply(input.Apply(white)), trafo.Apply(white)), 1e-6);
}

TEST(LinkTrafos, ChoosesGridsThatFitTheTablesWithin) {
  const i32 cases[][3] = {// own, request, points
                          {17, 25, 17}, {17, 33, 33}, {33, 17, 33}, {0, 0, 17},
                          {200, 0, 65}, {6, 65, 61},  {70, 33, 65}, {9, 9, 9}};
  for (const auto& [own, request, points] : cases) {
    BVDefaultColorTrafo trafo(kColorRGB, kColorCMYK);
    if (own) trafo.SetParam(BVTrafo::kGridSize, static_cast<u32>(own));
    EXPECT_EQ(DefaultLinkGridSize(&trafo, request), points) << own << ", " << request;
  }
  EXPECT_EQ(GridPointsFromExponent(4), 17);
  EXPECT_EQ(GridPointsFromExponent(-2), -2);
  for (const i32 exponent : {7, 32, -3, -8}) {
    EXPECT_ERROR(BVError::ArgErr, GridPointsFromExponent(exponent));
  }
}

TEST(TrafoProperties, TellCurvesFromMixedChannels) {
  // One that says nothing about itself.
  class Mix : public BVTrafo {
   public:
    explicit Mix(double amount) : amount_(amount) {}
    i32 GetSrcDim() const override { return 4; }
    u32 GetSrcType() const override { return kColorCMYK; }
    u32 GetDstType(u32) const override { return kColorCMYK; }
    i32 GetDstDim(i32) const override { return 4; }
    BVVector Apply(const BVVector& in) override {
      BVVector out = in;
      out[0] += amount_ * in[3] * (100 - in[3]) / 2500;
      return out;
    }

   private:
    double amount_;
  };
  Mix none(0), slight(0.09), strong(2);
  EXPECT_TRUE(IsChannelwise(&none, 0));
  EXPECT_TRUE(IsChannelwise(&slight));
  EXPECT_FALSE(IsChannelwise(&slight, 0));
  EXPECT_FALSE(IsChannelwise(&strong));
  EXPECT_TRUE(IsNeutralRampPreserved(&none, 1e-9));
  EXPECT_FALSE(IsNeutralRampPreserved(&strong, 0.01));
  strong.SetParam(BVTrafo::kChannelwise, 1);  // its own word counts
  EXPECT_TRUE(IsChannelwise(&strong));
  BVDefaultColorTrafo other(kColorCMYK, kColorRGB);
  EXPECT_FALSE(TestChannelwise(&other));
}

}  // namespace
