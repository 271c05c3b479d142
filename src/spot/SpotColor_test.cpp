#include <cmath>

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "chart/model/ColorChart.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "spot/SpotColorOptimizer.h"
#include "spot/SpotColorsMgr.h"
#include "spot/SpotColorWorkflowTrafo.h"

namespace {

using SpotColors = TestFolder;

BVVector Lab(double l, double a, double b) {
  return BVVector(3, kColorLab, l, a, b);
}

const char* const kPress = "/usr/share/color/icc/ghostscript/default_cmyk.icc";

BVPtr<BVICCProfile> LoadPress() {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  profile->ReadFile(BVFileSpec(kPress));
  return profile;
}

BVPtr<BVSpotColorsLib> NewLibrary(const char* name, const char* color, const BVVector& lab) {
  const BVPtr<BVSpotColorsLib> library = BVNew<BVSpotColorsLib>();
  library->SetName(name);
  BVSpotColor item(color);
  item.SetColor(lab);
  library->AddItemCopy(item);
  return library;
}

BVSpotColorRule Rule(const char* name, u32 conversion, const char* dstValue = "") {
  BVSpotColorRule rule;
  rule.SetName(name);
  rule.conversion = conversion;
  rule.dstValue = dstValue;
  return rule;
}

TEST(SpotColor, TintsOfOneNameMakeOneColor) {
  BVMatrix tints(1, 4, kColor1CLR), colors(3, 4, kColorLab);
  BVColorChart chart;
  for (i32 i = 0; i < 4; ++i) {
    tints.At(0, i) = i == 3 ? 100 : 100 - 30 * i - 10;
    colors.SetColumn(i, Lab(50 + i, 0, 0));
    chart.SetSampleInfo(BVChartInfo::kSampleName, i, i == 3 ? "Warm_Red" : "Warm Red");
  }
  chart.SetData(tints, BVColorChart::kReplaceClass);
  chart.SetData(colors, BVColorChart::kReplaceClass);
  BVSpotColorsLib library;
  EXPECT_EQ(library.ReadFromChart("", chart), 1);
  EXPECT_EQ(library.GetItem(0).GetColor(), Lab(53, 0, 0));
  BVMatrix read;
  EXPECT_EQ(library.GetItem(0).GetTints(read).GetRow(0).ToText("%g", " "), "30 60 90 100");

  BVDataBase store;
  library.WriteToDataBase(store);
  BVSpotColorsLib again;
  again.ReadFromDataBase(store);
  EXPECT_TRUE(again.GetItem(0) == library.GetItem(0));
}

// The patches have names of their own, and the first one is the bare paper.
TEST(SpotColor, PatchesThatCharacteriseAnInkAreItsTints) {
  using Info = BVChartInfo;
  constexpr struct {
    const char *ink, *tint, *background;
  } kPatches[] = {{"Gold", "0", "Substrate"},    {"Gold", "50", "Substrate"},
                  {"Gold", "100", "Substrate"},  {"Gold", "100", "Process_Black"},
                  {"Gold", "100", "Red"},        {"Red", "100", "Substrate"},
                  {"Gold", "0", "Process_Black"}};
  BVMatrix colors(3, 7, kColorLab);
  BVColorChart chart;
  for (i32 i = 0; i < 7; ++i) {
    colors.SetColumn(i, Lab(i == 6 ? 0 : 90 - 10 * i, 0, 0));
    chart.SetSampleInfo(Info::kSampleName, i, BVString().FromInt(i));
    chart.SetSampleInfo(Info::kSpotInkNameRef, i, kPatches[i].ink);
    chart.SetSampleInfo(Info::kSpotInkTintLevel, i, kPatches[i].tint);
    chart.SetSampleInfo(Info::kSpotInkBackgroundOfSample, i, kPatches[i].background);
  }
  chart.SetData(colors, BVColorChart::kReplaceClass);
  BVSpotColorsLib library;
  EXPECT_EQ(library.ReadFromChart("", chart), 2);
  EXPECT_EQ(library.GetItemByName("Gold").GetColor(), Lab(70, 0, 0));
  EXPECT_EQ(library.GetItemByName("Gold").GetColor(-1, BVSpotColor::kOverBlack), Lab(60, 0, 0));
  EXPECT_NEAR(library.GetItemByName("Gold").GetOpacity(), 28.12 / 40.75, 0.001);
  EXPECT_EQ(library.GetItemByName("Red").GetColor(), Lab(40, 0, 0));
  EXPECT_EQ(library.GetItemByName("Red").GetOpacity(), 0);
}

TEST(SpotColorRule, ComesBackWholeFromARecord) {
  BVSpotColorRule rule = Rule("Logo Red", BVSpotColorRule::kFixed, "0.0 90.5 80.0 0.0 ");
  rule.type = BVSpotColorRule::kForVectors;
  rule.clipLimit = 1.5;
  rule.targetCIEColor = Lab(48.25, 68, 48);
  rule.isOutputColorant = true;
  BVDataBase record;
  rule.WriteToDataBase(record);
  BVSpotColorRule again;
  again.ReadFromDataBase(record);
  EXPECT_TRUE(again == rule);
  EXPECT_EQ(again.GetHash(), rule.GetHash());
  EXPECT_EQ(again.targetCIEColor, rule.targetCIEColor);
  EXPECT_TRUE(again.isOutputColorant);
  EXPECT_EQ(again.GetDstDCSVector().GetDim(), 4);
  again.clipLimit = 2;
  EXPECT_NE(again.GetHash(), rule.GetHash());
  // Pictures bring colours of their own, often under the same name.
  rule.conversion = BVSpotColorRule::kFromLab;
  again = rule;
  again.targetCIEColor = Lab(70, 0, 60);
  EXPECT_NE(again.GetHash(), rule.GetHash());
}

TEST(SpotColorRules, AreMadeForUnknownColors) {
  BVSpotColorsMgr libraries;
  libraries.AddLibrary(NewLibrary("House", "Logo Red", Lab(48, 68, 48)));
  BVSpotColorRulesLib rules;
  rules.FindRules("logo red", 0, &libraries, 0, 1, 2.5, nullptr);
  rules.FindRules("logo red", 1, &libraries, 0, 1, 2.5, nullptr);
  ASSERT_EQ(rules.GetItemCount(), 1);
  EXPECT_EQ(rules.GetItem(0).type, u32{BVSpotColorRule::kForBoth});
  EXPECT_EQ(rules.GetItem(0).library, "House");
  EXPECT_EQ(rules.GetItem(0).targetCIEColor, Lab(48, 68, 48));

  for (const auto& [undefined, conversion] : {std::pair{0, 2u}, {1, 0u}, {3, 3u}}) {
    BVSpotColorRulesLib others;
    others.FindRules("Varnish", 0, &libraries, undefined, 0, -1, nullptr);
    EXPECT_EQ(others.GetItem(0).conversion, conversion);
  }
  EXPECT_ERROR(79, rules.FindRules("Varnish", 0, &libraries, 2, 0, -1, nullptr));

  // A rule for one use alone is joined by one for the other.
  BVSpotColorRule forImages = Rule("Gold", BVSpotColorRule::kRemoved);
  forImages.type = BVSpotColorRule::kForImages;
  rules.AddItemCopy(forImages);
  rules.FindRules("Gold", 0, nullptr, 1, 7, 3, nullptr);
  rules.FindRules("Gold", 1, nullptr, 1, 7, 3, nullptr);
  ASSERT_EQ(rules.GetItemCount(), 3);
  EXPECT_EQ(rules.GetItem(1).option, 7);
  EXPECT_EQ(rules.GetItem(2).type, u32{BVSpotColorRule::kForVectors});
  RenumberRules(rules);
  EXPECT_EQ(rules.GetItem(2).group, 2);
}

TEST_F(SpotColors, LibrariesAreKeptInAFolder) {
  const BVFileSpec index((folder + "SpotColors/Index.txt").c_str());
  BVSpotColorsMgr libraries;
  libraries.LoadIndex(index);
  libraries.AddLibrary(NewLibrary("../House", "Logo Red", Lab(48, 68, 48)));
  libraries.AddLibrary(NewLibrary("Guild", "Logo Red", Lab(50, 60, 40)));
  libraries.AddLibrary(NewLibrary("../House", "Logo Blue", Lab(30, 10, -60)));  // in its place

  BVSpotColorsMgr again;
  again.LoadIndex(index);
  ASSERT_EQ(again.GetLibraryCount(), 2);
  EXPECT_EQ(again.GetLibraryName(0), "../House");
  EXPECT_EQ(again.GetLibrary(0)->GetItemCount(), 1);
  EXPECT_EQ(again.GetSpotColor("LOGO_RED", "")->GetColor(), Lab(50, 60, 40));
  EXPECT_FALSE(again.HasSpotColor("Logo Red", "../House"));
  EXPECT_ERROR(79, again.GetSpotColor("Logo Green", ""));
  EXPECT_ERROR(9, again.FindLibrary("Nobody", true));
  EXPECT_FALSE(Exists("House.spot.txt"));
}

TEST(SpotColorOptimizer, SavesInksWithinTheTolerance) {
  const BVPtr<BVICCProfile> press = LoadPress();
  SpotColorOptimizer optimizer;
  optimizer.SetProfile(press.Get(), kIntentAbsolute);
  const BVPtr<BVTrafo> forward = press->GetForwardTrafo(kIntentAbsolute);
  const BVColorDifference difference(kDeltaE2000);
  const auto countInks = [](const BVVector& device) {
    i32 count = 0;
    for (const double ink : device) count += ink > 0.05;
    return count;
  };
  for (const BVVector& printed :
       {BVVector(4, kColorCMYK, 0, 70, 60, 0), BVVector(4, kColorCMYK, 80, 20, 10, 5),
        BVVector(4, kColorCMYK, 10, 10, 80, 20)}) {
    const BVVector target = ConvertColor(kColorLab, forward->Apply(printed));
    optimizer.SetOptions(0xFFFFFFFF, kDeltaE2000, 0, 0, 0);
    const BVVector exact = optimizer.OptimizeColor(target);
    EXPECT_LT(difference.CalcDelta(target, forward->Apply(exact)), 0.1);
    optimizer.SetOptions(0xFFFFFFFF, kDeltaE2000, 3, 0, 0);
    const BVVector lean = optimizer.OptimizeColor(target);
    EXPECT_LT(difference.CalcDelta(target, forward->Apply(lean)), 3);
    EXPECT_LE(countInks(lean), countInks(exact));
    optimizer.SetOptions(0x7, kDeltaE2000, 0, 0, 2);
    const BVVector two = optimizer.OptimizeColor(target);
    EXPECT_LE(countInks(two), 2);
    EXPECT_EQ(two[3], 0);
  }
}

TEST(SpotColorWorkflow, JoinsProcessAndSpotColorsWithoutJumps) {
  const BVPtr<BVICCProfile> press = LoadPress();
  const BVPtr<BVTrafo> forward = press->GetForwardTrafo(kIntentAbsolute);
  const BVArray<BVSpotColorRule> rules{Rule("Red", BVSpotColorRule::kFromLibrary),
                                       Rule("Fixed", BVSpotColorRule::kFixed, "100 0 0 0"),
                                       Rule("Die", BVSpotColorRule::kRemoved)};
  BVSpotColor red("Red");
  red.SetColor(Lab(50, 55, 35));
  const BVArray<BVSpotColor> colors{red, BVSpotColor("Fixed"), BVSpotColor("Die")};
  BVArray<BVSpotColorReportItem> items(3);
  BVSpotColorWorkflowTrafo trafo(true);
  trafo.Setup(press.Get(), press.Get(), rules, colors, &items, nullptr);
  EXPECT_LT(items[0].GetDeltaE(), 0.5);
  ASSERT_EQ(trafo.GetSrcDim(), 7);
  ASSERT_EQ(trafo.GetDstType(0), kColorCMYK);

  const auto convert = [&trafo](std::initializer_list<double> values) {
    return trafo.Apply(BVVector(7, trafo.GetSrcType(), values.begin()));
  };
  EXPECT_EQ(convert({10, 20, 30, 40, 0, 0, 0}), BVVector(4, kColorCMYK, 10, 20, 30, 40));
  EXPECT_EQ(convert({0, 0, 0, 0, 0, 50, 100}), BVVector(4, kColorCMYK, 50, 0, 0, 0));
  const BVVector solid = convert({0, 0, 0, 0, 100, 0, 0});
  EXPECT_LT(BVColorDifference(kDeltaE2000).CalcDelta(forward->Apply(solid), Lab(50, 55, 35)), 0.5);

  // Small steps of the source are small steps of the result, also where an ink begins.
  for (const double black : {0.0, 1.0, 60.0}) {
    BVVector last = convert({0, 0, 0, black, 0, 0, 0});
    for (double tint = 0.5; tint <= 100; tint += 0.5) {
      const BVVector next = convert({tint / 4, 0, 0, black, tint, 0, 0});
      EXPECT_LT(MaxDistance(last, next), 3) << black << " " << tint;
      last = next;
    }
  }
  // Red over black is darker than black, and no grayer than it.
  EXPECT_LT(ConvertColor(kColorLab, forward->Apply(convert({0, 0, 0, 60, 100, 0, 0})))[0],
            ConvertColor(kColorLab, forward->Apply(convert({0, 0, 0, 60, 0, 0, 0})))[0]);

  BVArray<BVSpotColor> unknown = colors;
  unknown[0] = BVSpotColor("Red");
  EXPECT_ERROR(79, trafo.Init(press.Get(), press.Get(), rules, unknown));
}

}  // namespace
