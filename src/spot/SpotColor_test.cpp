#include <cmath>
#include <filesystem>
#include <random>
#include <tuple>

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

// A press prints the device values of swatches as they are, also where others of the file are Lab.
TEST(SpotColor, SwatchesOfOneFileKeepTheirTypes) {
  const struct {
    const char *file, *colors;
  } kFiles[] = {
      {"mixed.ase", "White: 0 0 0 0 CMYK, Lab: 50 20 -30 Lab, Black: 100 GRAY, Red: 255 0 0 RGB, "},
      {"mixed.aco", "Lab: 50 20 -30 Lab, Red: 255 0 0 RGB, "}};
  for (const auto& [file, colors] : kFiles) {
    BVSpotColorsLib library;
    library.ReadFromFile(
        BVFileSpec((std::string(TINTORA_SOURCE_DIR "/tests/data/swatches/") + file).c_str()));
    BVString found;
    for (i32 i = 0; i < library.GetItemCount(); ++i) {
      found +=
          library.GetItemName(i) + ": " + ColorToRecordText(library.GetItem(i).GetColor()) + ", ";
    }
    EXPECT_STREQ(found.CStr(), colors);
  }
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

// Names that differ in letter case alone count as the same.
TEST(SpotColor, ColorsOfSimilarNamesStayApart) {
  const std::tuple<const char*, BVVector, const char*> kPatches[] = {
      {"Brick Red", Lab(50, 0, 0), "Brick Red"},     {"brick_red", Lab(64, 14, -14), "brick_red-2"},
      {"BRICK RED", Lab(64, 14, -14), nullptr},      {"Brick Red", Lab(50, 0, 0), nullptr},
      {"Brick Red-3", Lab(10, 0, 0), "Brick Red-3"}, {"Brick Red", Lab(20, 0, 0), "Brick Red-4"},
      {"Brick Red ", Lab(30, 0, 0), "Brick Red-5"},  {"Brick Red", Lab(35, 0, 0), "Brick Red-6"}};
  constexpr i32 kCount = std::size(kPatches);
  BVMatrix colors(3, kCount, kColorLab);
  BVColorChart chart;
  BVArray<BVString> expected;
  for (i32 i = 0; i < kCount; ++i) {
    const auto& [name, color, kept] = kPatches[i];
    colors.SetColumn(i, color);
    chart.SetSampleInfo(BVChartInfo::kSampleName, i, name);
    if (kept) expected.Add(kept);
  }
  chart.SetData(colors, BVColorChart::kReplaceClass);
  BVSpotColorsLib library;
  EXPECT_EQ(library.ReadFromChart("", chart), expected.GetCount());
  for (i32 i = 0; i < expected.GetCount(); ++i) EXPECT_EQ(library.GetItemName(i), expected[i]);
  EXPECT_EQ(library.GetItemByName("Brick Red").GetColor(), Lab(50, 0, 0));
}

TEST(SpotColor, InksThatDoNotLightenBlackHideNothing) {
  BVSpotColor violet("Violet");
  violet.AddMeasurement(0, Lab(95, 0, -2));
  violet.AddMeasurement(100, Lab(26, 45, -55));
  violet.AddMeasurement(0, Lab(16, 0, 0), BVSpotColor::kOverBlack);
  violet.AddMeasurement(100, Lab(14, 2, -3), BVSpotColor::kOverBlack);
  EXPECT_EQ(violet.GetOpacity(), 0);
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

// How far off a colour is depends on the press: a stored rule learns it anew.
TEST(SpotColorRules, KnownRulesAreSolvedForTheirPress) {
  BVSpotColorsMgr libraries;
  libraries.AddLibrary(NewLibrary("House", "Logo Red", Lab(50, 55, 35)));
  BVSpotColorRulesLib rules;
  rules.SetReferenceProfile(LoadPress());
  rules.AddItemCopy(Rule("Logo Red", BVSpotColorRule::kFromLibrary));
  rules.FindRules("Logo Red", 0, &libraries, 0, 1, 0, nullptr);
  EXPECT_GE(rules.GetItem(0).GetDeltaE(), 0);
  EXPECT_LT(rules.GetItem(0).GetDeltaE(), 0.6);
  rules.AddItemCopy(Rule("*", BVSpotColorRule::kFromLibrary));
  rules.FindRules("Other", 0, &libraries, 0, 1, 0, nullptr);
  EXPECT_EQ(rules.GetItem(1).GetDeltaE(), -1);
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

// Two processes that began with the same folder.
TEST_F(SpotColors, LibrariesOfSeveralProcessesStay) {
  const BVFileSpec index((folder + "SpotColors/Index.txt").c_str());
  BVSpotColorsMgr first, second, later;
  first.LoadIndex(index);
  second.LoadIndex(index);
  second.AddLibrary(NewLibrary("Two", "Red", Lab(48, 68, 48)));
  first.AddLibrary(NewLibrary("One", "Red", Lab(48, 68, 48)));
  second.AddLibrary(NewLibrary("One", "Blue", Lab(30, 10, -60)));
  // What another process put in its place is found without a new start.
  EXPECT_TRUE(first.HasSpotColor("Red", "Two"));
  BVDataBase more;
  NewLibrary("One", "Green", Lab(50, -60, 20))->WriteToDataBase(*more.GetSubDataBase("One", true));
  first.ImportDataBase(more, BVSpotColorsLib::kReplace);
  later.LoadIndex(index);
  EXPECT_EQ(later.GetLibraryCount(), 2);
  EXPECT_TRUE(later.HasSpotColor("Blue", "One"));
  EXPECT_TRUE(later.HasSpotColor("Green", "One"));
  EXPECT_FALSE(later.HasSpotColor("Red", "One"));
}

TEST_F(SpotColors, AServerSeesWhatOthersImport) {
  const BVFileSpec index((folder + "SpotColors/Index.txt").c_str());
  BVSpotColorsMgr server, other;
  server.LoadIndex(index);
  server.AddLibrary(NewLibrary("House", "Red", Lab(48, 68, 48)));
  other.LoadIndex(index);
  for (const double lightness : {50., 52.}) {
    other.AddLibrary(NewLibrary("House", "Red", Lab(lightness, 60, 40)));
    server.Update();
    EXPECT_EQ(server.GetSpotColor("Red", "House")->GetColor(), Lab(lightness, 60, 40));
  }
  const BVArray<BVPtr<BVSpotColorsLib>> before = server.GetLibraries();
  other.AddLibrary(NewLibrary("Guild", "Blue", Lab(30, 10, -60)));
  server.Update();
  EXPECT_TRUE(server.HasSpotColor("Blue", "Guild"));
  EXPECT_EQ(before.GetCount(), 1);  // a job has begun with these
  // A share that does not answer for a while takes nothing away.
  std::filesystem::rename(folder + "SpotColors", folder + "away");
  server.Update();
  EXPECT_TRUE(server.HasSpotColor("Blue", "Guild"));
}

TEST_F(SpotColors, ADamagedFileCostsNoOther) {
  const std::string path = folder + "SpotColors/", house = path + "House.spot.txt";
  const BVFileSpec index((path + "Index.txt").c_str());
  BVSpotColorsMgr libraries;
  libraries.LoadIndex(index);
  libraries.AddLibrary(NewLibrary("House", "Logo Red", Lab(48, 68, 48)));
  libraries.AddLibrary(NewLibrary("A/B", "Logo Red", Lab(50, 60, 40)));
  const auto cut = [](const std::string& file, double part) {
    std::filesystem::resize_file(
        file,
        static_cast<std::uintmax_t>(part * static_cast<double>(std::filesystem::file_size(file))));
  };
  for (const double part : {0.7, 0.5, 0.0}) {
    cut(path + "Index.txt", part);
    BVSpotColorsMgr again;
    again.LoadIndex(index);
    EXPECT_EQ(again.GetLibraryCount(), 2) << part;
    EXPECT_TRUE(again.HasSpotColor("Logo Red", "A/B")) << part;
  }
  libraries.NewLibrary("Empty");  // writes the index
  for (const double part : {0.95, 0.5, 0.0}) {
    cut(house, part);
    BVSpotColorsMgr again;
    again.LoadIndex(index);
    EXPECT_EQ(again.GetSpotColor("Logo Red", "")->GetColor(), Lab(50, 60, 40)) << part;
    EXPECT_TRUE(again.FindLibrary("House")->IsDamaged()) << part;
  }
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
  // Colours that the press can nearly print, too.
  optimizer.SetOptions(0xFFFFFFFF, kDeltaE2000, 0, 0, 2);
  for (double hue = 0; hue < 6.2; hue += 0.1) {
    const BVVector target = Lab(45, 70 * std::cos(hue), 70 * std::sin(hue));
    EXPECT_LE(countInks(optimizer.OptimizeColor(target)), 2) << hue;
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
  BVSpotColorWorkflowTrafo trafo;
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

// The one spot colour of a job, alone.
BVPtr<BVSpotColorWorkflowTrafo> NewSpotTrafo(const BVICCProfile& press, const BVSpotColor& color) {
  const BVPtr<BVSpotColorWorkflowTrafo> trafo = BVNew<BVSpotColorWorkflowTrafo>();
  trafo->Init(nullptr, &press, {Rule(color.GetName().CStr(), BVSpotColorRule::kFromLibrary)},
              {color});
  return trafo;
}

BVVector Print(const BVPtr<BVSpotColorWorkflowTrafo>& trafo, double tint) {
  return trafo->Apply(BVVector(1, trafo->GetSrcType(), tint));
}

// What the press makes of an ink over others is known where the ink is its own. Screens show what
// the press prints.
TEST(SpotColorWorkflow, PrintsInksOverOthersAsThePressDoes) {
  const BVPtr<BVICCProfile> press = LoadPress(), lab = BVNew<BVICCProfile>();
  lab->ReadFile(BVFileSpec("/usr/share/color/icc/ghostscript/lab.icc"));
  const BVPtr<BVTrafo> forward = press->GetForwardTrafo(kIntentAbsolute);
  const BVColorDifference difference(kDeltaE2000);
  std::mt19937 random;
  for (i32 ink = 0; ink < 4; ++ink) {
    BVVector solid(4, kColorCMYK);
    solid[ink] = 100;
    BVSpotColor color("Spot");
    color.SetColor(ConvertColor(kColorLab, forward->Apply(solid)));
    for (const BVICCProfile* const destination : {press.Get(), lab.Get()}) {
      BVSpotColorWorkflowTrafo trafo;
      trafo.Init(press.Get(), destination, {Rule("Spot", BVSpotColorRule::kFromLibrary)}, {color});
      double sum = 0;
      for (i32 i = 0; i < 400; ++i) {
        BVVector document(5, trafo.GetSrcType()), printed = solid;
        for (i32 k = 0; k < 4; ++k) {
          if (k != ink) document[k] = printed[k] = static_cast<i32>(random() % 101);
        }
        document[4] = 100;
        const BVVector made = trafo.Apply(document);
        sum += difference.CalcDelta(forward->Apply(printed),
                                    destination == press.Get() ? forward->Apply(made) : made);
      }
      EXPECT_LT(sum / 400, 0.3) << ink << " " << destination->GetName().CStr();
    }
  }
}

// A library of the press's own inks, alone and in pairs, comes back in these inks: solids to the
// percent, and tints without any other ink.
TEST(SpotColorWorkflow, PrintsColorsOfThePressInItsOwnInks) {
  const BVPtr<BVICCProfile> press = LoadPress();
  const BVPtr<BVTrafo> forward = press->GetForwardTrafo(kIntentAbsolute);
  for (i32 a = 0; a < 4; ++a) {
    for (i32 b = 0; b <= a; ++b) {
      BVVector inks(4, kColorCMYK);
      inks[a] = 100;
      inks[b] = a == b ? 50 : 80;
      BVSpotColor color("Spot");
      color.SetColor(ConvertColor(kColorLab, forward->Apply(inks)));
      const auto trafo = NewSpotTrafo(*press, color);
      EXPECT_LT(MaxDistance(Print(trafo, 100), inks), 0.5) << a << " " << b;
      BVVector darker = inks;
      for (const double tint : {95, 75, 50, 25, 10, 3}) {
        const BVVector tone = Print(trafo, tint);
        for (i32 k = 0; k < 4; ++k) {
          EXPECT_LE(tone[k], k == a || k == b ? darker[k] : 0) << a << " " << b << " " << tint;
        }
        darker = tone;
      }
    }
  }
}

// The formula of 2000 finds gray nearest to colours like these, which no press reaches.
TEST(SpotColorWorkflow, PrintsVioletsAsVioletAndNotAsGray) {
  const BVPtr<BVICCProfile> press = LoadPress();
  for (const BVVector& violet : {Lab(68, 45, -45), Lab(68, 38, -42), Lab(75, 35, -38)}) {
    BVSpotColor color("Violet");
    color.SetColor(violet);
    const auto trafo = NewSpotTrafo(*press, color);
    for (const double tint : {100, 60, 30}) {
      const BVVector inks = Print(trafo, tint);
      EXPECT_GT(inks[1], 1.2 * inks[0]) << violet[0] << " " << tint;
      EXPECT_LT(inks[3], 1) << violet[0] << " " << tint;
    }
  }
}

TEST(SpotColorWorkflow, KeepsDarkColorsWithinTheInkTotal) {
  const BVPtr<BVICCProfile> press = LoadPress();
  double total = 0;
  press->CalcDeviceBlack(kIntentAbsolute, &total);
  for (const BVVector& dark : {Lab(5, 0, 0), Lab(0, 0, 0), Lab(10, 20, -20), Lab(8, -10, 5)}) {
    BVSpotColor color("Dark");
    color.SetColor(dark);
    const auto trafo = NewSpotTrafo(*press, color);
    BVVector last = Print(trafo, 0);
    for (i32 tint = 1; tint <= 100; ++tint) {
      const BVVector tone = Print(trafo, tint);
      EXPECT_LE(tone.GetSum(), total + 0.01) << tint;
      EXPECT_LT(MaxDistance(tone, last), 6) << tint << tone.ToText("%.1f", " ").CStr();
      last = tone;
    }
  }
}

TEST(SpotColorWorkflow, KeepsColorsOfLibrariesWithinTheInkLimitOfAJob) {
  BVSpotColor color("Dark");
  color.SetColor(Lab(5, 0, 0));
  BVSpotColorWorkflowTrafo trafo;
  trafo.SetInkLimit(200);
  trafo.Init(nullptr, LoadPress().Get(), {Rule("Dark", BVSpotColorRule::kFromLibrary)}, {color});
  for (const double tint : {100, 95}) {
    const double total = trafo.Apply(BVVector(1, trafo.GetSrcType(), tint)).GetSum();
    EXPECT_LE(total, 200.01);
    EXPECT_GT(total, 150);
  }
}

TEST(SpotColorWorkflow, PrintsDeviceValuesOfLibrariesAsTheyAre) {
  const BVPtr<BVICCProfile> press = LoadPress(), screen = BVNew<BVICCProfile>();
  screen->ReadFile(BVFileSpec("/usr/share/color/icc/ghostscript/srgb.icc"));
  const BVVector red(4, kColorCMYK, 0, 100, 100, 0);
  BVSpotColor color("Red");
  color.SetColor(red);
  const auto trafo = NewSpotTrafo(*press, color);
  EXPECT_EQ(Print(trafo, 100), red);
  EXPECT_EQ(Print(trafo, 50), BVVector(4, kColorCMYK, 0, 50, 50, 0));
  // Elsewhere they are the colour that the document's press makes of them.
  BVSpotColorRule rule = Rule("Red", BVSpotColorRule::kFromLibrary);
  BVSpotColorSolver(screen.Get(), kIntentAbsolute, nullptr, nullptr, press.Get())
      .Solve(rule, color);
  const BVVector printed = press->GetForwardTrafo(kIntentAbsolute)->Apply(red);
  EXPECT_LT(MaxDistance(rule.targetCIEColor, ConvertColor(kColorLab, printed)), 0.01);
}

// Prints the paper of another press below all inks.
class Proof : public BVTrafo {
 public:
  BVVector Apply(const BVVector& in) override {
    BVVector out = in;
    for (i32 i = 0; i < 4; ++i) out[i] = 100 - (100 - in[i]) * (100 - kPaper[i]) / 100;
    return out;
  }
  u32 GetSrcType() const override { return kColorCMYK; }
  u32 GetDstType(u32) const override { return kColorCMYK; }
  i32 GetSrcDim() const override { return 4; }
  i32 GetDstDim(i32) const override { return 4; }

 private:
  static constexpr double kPaper[] = {0, 2, 10, 8};
};

TEST(SpotColorWorkflow, ProofsPrintThePaperOnce) {
  const BVPtr<BVICCProfile> press = LoadPress();
  const BVPtr<BVTrafo> proof = BVNew<Proof>();
  const BVVector red(4, kColorCMYK, 0, 90, 70, 0), bare(4, kColorCMYK, 0, 0, 0, 0);
  BVArray<BVSpotColorRule> rules;
  for (const BVVector& shown : {red, bare, bare}) {
    BVSpotColorRule rule = Rule("Ink", BVSpotColorRule::kFixed);
    rule.SetDstValue(proof->Apply(shown));
    BVMatrix tints;
    for (i32 percent = 0; percent <= 100; ++percent) {
      tints.InsertColumn(-1, proof->Apply(shown * (percent / 100.0)));
    }
    rule.dstTints = BVInkTints(tints);
    rules.Add(rule);
  }
  BVSpotColor opaque("White");
  opaque.SetOpacity(1);
  BVSpotColorWorkflowTrafo trafo;
  trafo.Setup(press.Get(), press.Get(), rules, {BVSpotColor("Red"), BVSpotColor("Varnish"), opaque},
              nullptr, proof);
  for (const double cyan : {0, 40}) {
    for (const double tint : {0, 5, 20, 50, 100}) {
      const double inks[] = {cyan, 0, 0, 0, tint, 60, 0};
      const BVVector shown(4, kColorCMYK, cyan, 0.9 * tint, 0.7 * tint, 0);
      EXPECT_LT(
          MaxDistance(trafo.Apply(BVVector(7, trafo.GetSrcType(), inks)), proof->Apply(shown)), 0.1)
          << cyan << " " << tint;
    }
  }
  // White ink hides what is below it, and leaves the paper.
  const double white[] = {40, 50, 0, 90, 0, 0, 100};
  EXPECT_LT(MaxDistance(trafo.Apply(BVVector(7, trafo.GetSrcType(), white)), proof->Apply(bare)),
            0.1);
}

TEST(SpotColorWorkflow, MeasuredTintsBeginAtThePaper) {
  const BVPtr<BVICCProfile> press = LoadPress();
  const BVPtr<BVTrafo> forward = press->GetForwardTrafo(kIntentAbsolute);
  BVSpotColor color("Blue");
  for (const double tint : {40, 70, 100}) {
    color.AddMeasurement(
        tint,
        ConvertColor(kColorLab, forward->Apply(BVVector(4, kColorCMYK, tint, 0.8 * tint, 0, 0))));
  }
  const auto trafo = NewSpotTrafo(*press, color);
  for (const double tint : {3, 10, 20, 30, 40, 55, 70, 85, 100}) {
    EXPECT_LT(MaxDistance(Print(trafo, tint), BVVector(4, kColorCMYK, tint, 0.8 * tint, 0, 0)), 3)
        << tint;
  }
}

}  // namespace
