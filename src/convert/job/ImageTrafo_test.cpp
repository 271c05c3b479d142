#include "convert/job/ImageTrafo.h"

#include "base/core/Error_test.h"
#include "color/space/Colors.h"
#include "convert/setup/ConversionSettings.h"
#include "link/Profiles_test.h"

namespace {

BVProfileSpec Read(const BVFileSpec& file) {
  BVProfileSpec spec(file);
  spec.LoadProfile();
  return spec;
}

TEST(ImageTrafo, SpotChannelsFollowTheirRules) {
  if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
  const BVPtr<BVICCTrafoMgr> cache = BVNew<BVICCTrafoMgr>();
  BVICCColorMatcher matcher(cache.Get());
  matcher.settings.docColorSpaceProfile = Read(kPressFile);
  matcher.settings.dstProfile = Read(kScreenFile);
  BVColorSpaceEntry& entry = matcher.GetColorSpaceEntry(kUseImage, kColorCMYK);
  entry.converts = entry.appliesEmbedded = true;
  entry.intent = 1;

  const BVPtr<BVSpotColorRulesLib> rules = BVNew<BVSpotColorRulesLib>();
  matcher.settings.spotColorRules = rules;
  const auto addRule = [&rules](const char* name, u32 conversion, const char* value = "") {
    BVSpotColorRule rule;
    rule.SetName(name);
    rule.conversion = conversion;
    rule.dstValue = value;
    rules->AddItemCopy(rule);
  };
  addRule("Mask", BVSpotColorRule::kRemoved);
  addRule("Gold", BVSpotColorRule::kFixed, "200 150 50");

  BVInkColorSpace inks = BVInkColorSpace::MakeCMYK();
  inks.AddChannel("Gold");
  inks.AddChannel("Mask");
  BVReport report;
  // The profile of the image takes the place of the missing one in the settings.
  const ImageTrafo result =
      NewConversionTrafo(kUseImage, inks.GetColorType(), inks, Read(kPressFile).GetProfile(),
                         ConversionSettings(), matcher, &report, nullptr);
  ASSERT_TRUE(result.trafo);
  EXPECT_FALSE(matcher.FindColorSpaceEntry(kUseImage, kColorCMYK)->profile.IsDefined());
  EXPECT_TRUE(result.inks.IsEqual(BVInkColorSpace::MakeRGB()));
  EXPECT_TRUE(result.trafo->HasFast8());
  const u8 pixels[] = {0, 0, 0, 0, 0, 255, 0, 0, 0, 0, 255, 0};
  u8 rgb[6] = {};
  result.trafo->Convert8(2, 1, pixels, rgb, 0, 0);
  const u8 expected[] = {255, 255, 255, 200, 150, 50};
  for (i32 i = 0; i < 6; ++i) EXPECT_NEAR(rgb[i], expected[i], 2) << i;
  EXPECT_EQ(report.GetListCount("SpotColors"), 2);
}

}  // namespace
