/*
 * Tests the intents that options define: the part of the way that white moves, the scaling by a
 * factor, the pipeline of five stages, and options that must raise an error. Each test sets
 * options and then calls Convert, which makes a new transform between two fixed media, so the
 * options are read afresh.
 */
#include "color/cie/CustomXYZTrafo.h"

#include "base/core/Error_test.h"
#include "base/settings/GlobalSettings.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"

namespace {

BVVector XYZ(double x, double y, double z) {
  return BVVector(3, kColorXYZ, x, y, z);
}

const BVVector kSrcBlack = XYZ(1.1, 1, 0.6), kDstBlack = XYZ(2.2, 2.4, 2.6);
const BVVector kSrcWhite = XYZ(94, 98, 80), kDstWhite = XYZ(80, 84, 62);

BVVector Convert(i32 intent, const BVVector& color) {
  const BVPtr<BVXYZTrafoBase> trafo = BVXYZTrafoBase::Create(intent, 0);
  trafo->SetBlackAndWhite(kSrcBlack, kSrcWhite, kDstBlack, kDstWhite);
  return trafo->Apply(color);
}

class CustomIntent : public testing::Test {
 protected:
  // The settings belong to the whole process, so they are reset before and after each test;
  // otherwise options would leak from one test into another.
  CustomIntent() { BVGlobalSettings::Reset(); }
  ~CustomIntent() override { BVGlobalSettings::Reset(); }
};

TEST_F(CustomIntent, MovesWhiteByAPart) {
  EXPECT_LT(MaxDistance(Convert(kIntentCustom3, kSrcWhite), 0.5 * (kSrcWhite + kDstWhite)), 1e-12);
  // Reading an option with its default has stored that default. Were the key still missing, the 7
  // given here would come back.
  EXPECT_EQ(BVGlobalSettings::GetDouble("CustomIntent2/factor", 7), 0.5);
  EXPECT_EQ(BVGlobalSettings::GetInt("CustomIntent2/mode", 7), 0);
  for (const double factor : {0.0, 1.0}) {
    BVGlobalSettings::SetDouble("CustomIntent0/factor", factor);
    const BVVector expected = factor == 0 ? kSrcWhite : kDstWhite;
    EXPECT_LT(MaxDistance(Convert(kIntentCustom1, kSrcWhite), expected), 1e-12);
  }
  BVGlobalSettings::SetInt("CustomIntent1/mode", 1);
  // Mode 1 without a factor scales by 1, and so leaves the colour as it is.
  EXPECT_LT(MaxDistance(Convert(kIntentCustom2, kDstBlack), kDstBlack), 1e-15);
  BVGlobalSettings::SetDouble("CustomIntent1/factor", 0.8);
  EXPECT_LT(MaxDistance(Convert(kIntentCustom2, kDstBlack), 0.8 * kDstBlack), 1e-15);
}

TEST_F(CustomIntent, PipelineOfIntents) {
  BVGlobalSettings::SetInt("CustomIntent4/mode", 2);
  for (const char* key : {"whiteMethod", "blackMethod", "gamutMethod"}) {
    BVGlobalSettings::SetInt(BVString("CustomIntent4/") + key, kIntentAbsolute);
  }
  // With stages that leave colours alone, the pipeline as a whole must do so too.
  EXPECT_EQ(Convert(kIntentCustom5, kDstBlack), kDstBlack);
  for (const char* key : {"whiteMethod", "blackMethod", "gamutMethod"}) {
    BVGlobalSettings::SetInt(BVString("CustomIntent4/") + key, kIntentXYZScaling);
  }
  // The reference is only a place to pass through: black and white must meet those of the
  // destination whichever one is chosen.
  for (const char* reference : {"", "95 100 108"}) {
    BVGlobalSettings::SetString("CustomIntent4/refWhite", reference);
    EXPECT_LT(MaxDistance(Convert(kIntentCustom5, kSrcWhite), kDstWhite), 1e-12);
    EXPECT_LT(MaxDistance(Convert(kIntentCustom5, kSrcBlack), kDstBlack), 1e-12);
  }
}

TEST_F(CustomIntent, OptionsWithoutSense) {
  BVGlobalSettings::SetInt("CustomIntent0/mode", 3);
  EXPECT_ERROR(BVError::ArgErr, Convert(kIntentCustom1, kSrcWhite));
  BVGlobalSettings::SetInt("CustomIntent0/mode", 2);
  // The first intent adapts white by the second, and the second by the first.
  BVGlobalSettings::SetInt("CustomIntent0/whiteMethod", kIntentCustom2);
  BVGlobalSettings::SetInt("CustomIntent1/mode", 2);
  BVGlobalSettings::SetInt("CustomIntent1/whiteMethod", kIntentCustom1);
  // The other stages get an intent that leads nowhere, so the circle runs through whiteMethod
  // alone.
  for (const char* key : {"0/blackMethod", "0/gamutMethod", "1/blackMethod", "1/gamutMethod"}) {
    BVGlobalSettings::SetInt(BVString("CustomIntent") + key, kIntentAbsolute);
  }
  EXPECT_ERROR(BVError::ArgErr, Convert(kIntentCustom1, kSrcWhite));
}

}  // namespace
