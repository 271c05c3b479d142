/*
 * Checks that the setters keep the fields of the parameters in line with each other: how two
 * intents become one or a mix, what is dropped along with a device, what profiles and charts fill
 * in, and which link type Setup settles on. The tests that read profiles are skipped where there
 * are none; the others work on simulated presses or on numbers alone.
 */
#include "link/DeviceLinkParams.h"

#include "base/core/Error_test.h"
#include "color/cie/ICCIntent.h"
#include "color/separation/InkLimitSeparation.h"
#include "color/space/Colors.h"
#include "device/inverse/AutoSeparation.h"
#include "device/model/Press_test.h"
#include "icc/profile/ICCProfile.h"
#include "link/Profiles_test.h"

namespace {

TEST(DeviceLinkParams, IntentsThatCanBeMixed) {
  // Factors outside 0 to 1 are clamped before they are compared, so 1.3 gives the second intent
  // alone and -0.2 the first.
  const struct {
    i32 first, second;
    double factor;
    i32 intent, intent2;
    double merge;
  } cases[] = {
      {5, 5, 0.3, 5, 5, 0},       {14, 15, 0, 14, 14, 0},     {14, 15, 1, 15, 15, 0},
      {14, 15, 0.3, 14, 15, 0.3}, {14, 15, 0.7, 15, 14, 0.3}, {0, 14, 0.7, 14, 14, 0},
      {14, 3, 0.5, 14, 14, 0},    {14, 15, 1.3, 15, 15, 0},   {14, 15, -0.2, 14, 14, 0},
  };
  for (const auto& c : cases) {
    BVDeviceLinkParams params;
    params.SetRendering(c.first, c.second, c.factor);
    EXPECT_EQ(params.intent, c.intent) << c.first << " " << c.factor;
    EXPECT_EQ(params.intent2, c.intent2) << c.first << " " << c.factor;
    // Compared with a tolerance because 1 - 0.7 is not exactly 0.3 in floating point.
    EXPECT_NEAR(params.mergeFactor, c.merge, 1e-12) << c.first << " " << c.factor;
  }
}

TEST(DeviceLinkParams, WhatFollowsFromADeviceGoesWithIt) {
  BVDeviceLinkParams params;
  const BVPtr<BVTrafo> press = BVNew<TestPress>(), other = BVNew<TestPress>(4, 0.6);
  params.SetDstTrafo(press);
  params.SetDstBlack(BVVector(4, kColorCMYK, 50, 40, 40, 100), 300, kBlackPointLock);
  EXPECT_EQ(params.dstBlackPCS.GetType(), kColorLab);
  // Another black has another colour.
  const BVVector first = params.dstBlackPCS;
  // The colour of the first black has to be dropped for this one to be calculated. If it stayed,
  // the lightness would not fall.
  params.SetDstBlack(BVVector(4, kColorCMYK, 80, 75, 75, 100), 330, kBlackPointLock);
  EXPECT_LT(params.dstBlackPCS[0], first[0] - 1);
  // Holding the old parts keeps them alive, so the new ones cannot get the same address and look
  // equal.
  const BVPtr<BVLinkParts> parts = params.parts;
  params.SetDstTrafo(other);
  EXPECT_EQ(params.dstBlackPCS.GetDim(), 0);
  EXPECT_NE(params.parts, parts);

  // The sum of the black counts when it is above the limit; RGB is counted as inks.
  params.SetDstBlack(BVVector(3, kColorRGB, 0, 0, 0), 100);
  // RGB 0 0 0 is 100 100 100 in CMY, a sum of 300, which lifts the limit of 100.
  EXPECT_EQ(params.totalInk, 300);
  EXPECT_ERROR(BVError::PtrInvalid,
               BVDeviceLinkParams().SetDstBlack(BVVector(), 300, kBlackPointLock));

  params.SetOOGMethod(0, 2);
  EXPECT_EQ(params.oogMethod, kDeltaPerceptual);
  EXPECT_EQ(params.invErrLimit, 2);
}

TEST(DeviceLinkParams, FromFiles) {
  if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
  BVDeviceLinkParams params;
  // Has to be set before the destination is read. With kLinkByProfile the ink limit of the profile
  // would be passed over for 400, and the check below 400 would fail.
  params.linkType = kLinkKeepSeparation;
  params.SetRendering(kIntentRelative);
  params.SetSrcProfileFile(kScreenFile);
  params.SetDstProfileFile(kPressFile);
  EXPECT_EQ(params.GetSrcType(), kColorRGB);
  EXPECT_EQ(params.GetDstType(), kColorCMYK);
  EXPECT_EQ(params.dstDeviceBlack.GetType(), kColorCMYK);
  EXPECT_GE(params.totalInk, 250);
  EXPECT_LT(params.totalInk, 400);
  // A chart makes a device as well.
  params.SetDstProfileFile(kPressChart);
  EXPECT_EQ(params.GetDstType(), kColorCMYK);
  const BVVector solid =
      ConvertColor(kColorLab, params.dstTrafo->Apply(BVVector(4, kColorCMYK, 0, 0, 0, 100)));
  EXPECT_NEAR(solid[0], 16, 1.5);
  // A nameless file takes the source away, and a type of 0 stands for no device.
  params.SetSrcProfileFile(BVFileSpec());
  EXPECT_EQ(params.GetSrcType(), 0u);

  BVICCProfile screen;
  screen.ReadFile(kScreenFile);
  // The device side of this profile is RGB and not a space of colours, so it cannot stand between
  // the two devices.
  EXPECT_ERROR(BVError::ArgErr, params.SetAbstractProfile(&screen));
}

TEST(DeviceLinkParams, SetupChoosesTheLinkType) {
  if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
  BVICCProfile screen, press, gray;
  screen.ReadFile(kScreenFile);
  press.ReadFile(kPressFile);
  gray.ReadFile(kGrayFile);
  // A destination with three channels leaves just the profile's table, as in the fourth row. In
  // the last one the gray source overrules a type that is otherwise taken as asked.
  const struct {
    const BVICCProfile *src, *dst;
    u32 asked, type;
  } cases[] = {
      {&screen, &press, kLinkKeepSeparation, kLinkNewSeparation},
      {&press, &press, kLinkInkControl, kLinkKeepSeparation},
      {&press, &press, kLinkMinBlack, kLinkMinBlack},
      {&press, &screen, kLinkKeepSeparation, kLinkByProfile},
      {&gray, &press, kLinkByProfile, kLinkNewSeparation},
  };
  for (const auto& c : cases) {
    BVDeviceLinkParamsEx params;
    params.Setup(c.src, c.dst, kIntentRelative, c.asked, 0, BVVector());
    EXPECT_EQ(params.linkType, c.type) << c.asked;
    EXPECT_TRUE(params.dstAbsTrafo);
  }
  BVDeviceLinkParamsEx params;
  // Raised before a field is changed, since both profiles are checked first.
  EXPECT_ERROR(BVError::ArgErr, params.Setup(&screen, nullptr, 0, 0, 0, BVVector()));
}

}  // namespace
