/*
 * Tries the chart tools on a simulated press whose true colours are known. Print gives what such a
 * press yields, with or without noise; DataOf puts charts into one MeasCoData, Use runs a tool on
 * it, and MeanDifference tells how far the outcome is from the expected chart. Print(0, 0) stands
 * for the truth, so most limits are a share of the error that was there before the tool ran.
 * Patches are compared column by column, so both charts must list them in the same order.
 */
#include "measure/MeasCoTools.h"

#include <random>

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "chart/model/ColorSet.h"
#include "chart/model/PredefinedCharts.h"
#include "color/cie/ColorDifference.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/model/Press_test.h"
#include "math/linear/PointSet.h"
#include "math/linear/Statistics.h"

namespace {

using MeasCoFiles = TestFolder;

// Built once and shared by reference, so the columns of separate prints belong together. Several
// tests count on column 0 being the bare paper.
const BVMatrix& GetPatches() {
  static const BVMatrix patches = MakeGridPatches(kColorCMYK, 5);
  return patches;
}

// The press as an instrument reads it.
BVColorChart Print(double noise, u32 seed, double gain = 0.8) {
  // The gain tells one day of the press from another: the rescaling test prints with 0.7 what was
  // 0.8 before.
  TestPress press(4, gain);
  BVMatrix colors = press.ApplyMatrix(GetPatches());
  // The same seed gives the same noise again, so Print(1, 1) is one repeatable reading, and other
  // seeds give independent ones.
  std::mt19937 random(seed);
  // Without arguments this has mean 0 and deviation 1, so "noise" is the standard deviation in
  // units of the press's colours. With noise 0 the seed has no effect.
  std::normal_distribution<double> error;
  for (i32 i = 0; i < colors.GetCols(); ++i) {
    for (i32 row = 0; row < 3; ++row) colors.At(row, i) += noise * error(random);
  }
  return BVColorChart(GetPatches(), colors);
}

// Both sides are converted to Lab first, so a chart that a tool returned in another colour type
// can still be compared.
double MeanDifference(const BVColorChart& a, const BVColorChart& b) {
  const BVMatrix x = ConvertColors(kColorLab, a.GetData(kClassCIE)),
                 y = ConvertColors(kColorLab, b.GetData(kClassCIE));
  return BVColorDifference(kDeltaE2000).CalcDeltas(x, y).GetMean();
}

// The sets keep the order of the list; for the combining tests it matters which comes first.
MeasCoData DataOf(std::initializer_list<BVColorChart> charts) {
  MeasCoData data;
  for (const BVColorChart& chart : charts) data.AddChart(chart);
  return data;
}

// Takes a new tool for each call, so no option is left over from an earlier one, and sets the
// options in the order given. An error from SetOption or Process goes on to the caller, which
// EXPECT_ERROR relies on.
template <class Tool>
BVColorChart Use(const MeasCoData& data,
                 std::initializer_list<std::pair<const char*, const char*>> options) {
  Tool tool;
  for (const auto& [key, value] : options) tool.SetOption(key, value);
  EXPECT_TRUE(tool.CanProcess(data));
  return tool.Process(data, nullptr).GetChart();
}

TEST(MeasCoTools, AveragingTakesOutNoise) {
  // Four independent readings average to 1 / sqrt(4) = 0.5 of the noise of one. The limit of 0.65
  // leaves room for modes that use the readings less fully than a plain mean.
  const MeasCoData data = DataOf({Print(1, 1), Print(1, 2), Print(1, 3), Print(1, 4)});
  const double single = MeanDifference(data.GetChart(0), Print(0, 0));
  for (const char* mode : {"0", "1", "2", "3"}) {
    EXPECT_LT(MeanDifference(Use<MeasCoAverage>(data, {{"AveragingMode", mode}}), Print(0, 0)),
              0.65 * single)
        << mode;
  }
  EXPECT_ERROR(3, Use<MeasCoAverage>(data, {{"AveragingMode", "7"}}));
  // Another print has its patches in another order.
  BVArray<i32> turned;
  // Device values and colours are turned round alike, so "other" is the same print in reverse
  // order. The difference must be exactly 0, which fails if patches are paired by their position.
  for (i32 i = GetPatches().GetCols() - 1; i >= 0; --i) turned.Add(i);
  const BVColorChart second = Print(1, 2), other(SelectPatches(GetPatches(), turned),
                                                 SelectPatches(second.GetData(kClassCIE), turned));
  EXPECT_EQ(MeanDifference(Use<MeasCoAverage>(DataOf({Print(1, 1), other}), {}),
                           Use<MeasCoAverage>(DataOf({Print(1, 1), second}), {})),
            0);
  // Scaling the device values leaves the number of patches as it was, so the error must come from
  // comparing the patches and not from counting them.
  const BVColorChart smaller(GetPatches() * 0.9, second.GetData(kClassCIE));
  EXPECT_ERROR(23, Use<MeasCoAverage>(DataOf({second, smaller}), {}));
  // Run without options, so the default mode is covered too: four sets go in and one comes out.
  MeasCoAverage tool;
  EXPECT_EQ(tool.Process(data, nullptr).GetSetCount(), 1);
}

// The hues of three readings of magenta are 359, 1 and 1 degrees.
TEST(MeasCoTools, HuesHaveTheMeanOfTheirColors) {
  // Two patches, the paper and solid magenta, of which only the magenta's hue differs between
  // readings.
  const auto makeChart = [](double hue) {
    BVMatrix lch(3, 2, kColorLCh);
    lch.SetColumn(0, BVVector(3, kColorLCh, 95));
    lch.SetColumn(1, BVVector(3, kColorLCh, 48, 70, hue));
    BVMatrix device(4, 2, kColorCMYK);
    device.At(1, 1) = 100;
    return BVColorChart(device, lch);
  };
  const MeasCoData data = DataOf({makeChart(359), makeChart(1), makeChart(1)});
  // MeasCoRemove looks for repeats within one chart, so the three readings are first joined to one
  // chart of 3 * 2 = 6 patches. Its column 1 is the magenta of the first reading.
  const MeasCoData merged = DataOf({Use<MeasCoCombine>(data, {})});
  for (const char* mode : {"1", "2"}) {
    for (const BVColorChart& chart : {Use<MeasCoAverage>(data, {{"AveragingMode", mode}}),
                                      Use<MeasCoRemove>(merged, {{"RedundancyMode", mode}})}) {
      const BVVector magenta = chart.GetData(kColorLCh).GetColumn(1);
      EXPECT_NEAR(magenta[1], 70, 0.1) << mode;
      // As plain numbers the hues would average to (359 + 1 + 1) / 3 = 120.3, which is green.
      // Averaged as colours they give about 0.3, and their median is 1; both stay under the limit.
      EXPECT_LT(magenta[2], 1.01) << mode;
    }
  }
}

TEST(MeasCoTools, SmoothingTakesOutNoiseAndKeepsThePaper) {
  const BVColorChart measured = Print(1, 1);
  const double before = MeanDifference(measured, Print(0, 0));
  // "half" runs with the default amount of 50. The full amount has to meet the stricter limit
  // below.
  const BVColorChart half = Use<MeasCoSmooth>(DataOf({measured}), {}),
                     full = Use<MeasCoSmooth>(DataOf({measured}), {{"SmoothAmount", "100"}});
  EXPECT_LT(MeanDifference(half, Print(0, 0)), 0.7 * before);
  EXPECT_LT(MeanDifference(full, Print(0, 0)), 0.55 * before);
  const BVColorChart kept = Use<MeasCoSmooth>(DataOf({measured}), {{"SmoothProtectLights", "10"}});
  // Compared for equality, not nearness: the protected paper must come through unchanged.
  EXPECT_EQ(kept.GetData(kClassCIE).GetColumn(0), measured.GetData(kClassCIE).GetColumn(0));
}

// The joined chart holds the whole first print and then the whole second, so patch i has its
// repeat at i + patches.
TEST(MeasCoTools, RepeatedPatchesBecomeOne) {
  BVColorChart twice = Use<MeasCoCombine>(DataOf({Print(1, 1), Print(1, 2)}), {});
  const i32 patches = GetPatches().GetCols();
  ASSERT_EQ(twice.GetData(kClassCIE).GetCols(), 2 * patches);
  // Named in the first print only. The name must still be there after the removal, on the same
  // patch, although its unnamed repeat has been merged into it.
  twice.SetSampleInfo(BVChartInfo::kSampleName, patches - 1, "last");
  const BVColorChart once = Use<MeasCoRemove>(DataOf({twice}), {{"RedundancyRemove", "1"}});
  EXPECT_EQ(once.GetData(kClassCIE).GetCols(), patches);
  EXPECT_EQ(once.GetData(kClassDevice), GetPatches());
  EXPECT_EQ(once.GetSampleInfo(BVChartInfo::kSampleName, patches - 1), "last");
  // Two readings average to 1 / sqrt(2) = 0.71 of the noise of one, so 0.85 leaves some room.
  EXPECT_LT(MeanDifference(once, Print(0, 0)), 0.85 * MeanDifference(Print(1, 1), Print(0, 0)));

  // The same without a sample name, so that finding repeats cannot depend on there being one.
  const MeasCoData nameless = DataOf({Use<MeasCoCombine>(DataOf({Print(1, 1), Print(1, 2)}), {})});
  EXPECT_EQ(Use<MeasCoRemove>(nameless, {{"RedundancyRemove", "1"}}).GetData(kClassCIE).GetCols(),
            patches);
}

// A few patches of the next day carry the whole chart over.
TEST(MeasCoTools, RescalingFollowsAnotherDay) {
  const BVColorChart today = Print(0, 0), tomorrow = Print(0, 0, 0.7);
  // The wedge holds ramps of the single inks only, so the overprints of the chart have to be
  // derived from them.
  BVMatrix device = MakeChannelRampPatches(kColorCMYK, 5, 0);
  TestPress press(4, 0.7);
  const BVString wedge = BVColorChart(device, press.ApplyMatrix(device)).WriteIT8();
  const BVColorChart rescaled =
      Use<MeasCoRescale>(DataOf({today}), {{"RescaleData", wedge.CStr()}});
  // At least four fifths of the change from one day to the next must be made up for.
  EXPECT_LT(MeanDifference(rescaled, tomorrow), 0.2 * MeanDifference(today, tomorrow));
  // An overprint of tints, which grow as the ramps tell, says nothing about that of the solids.
  device = ConcatColumns(device, BVMatrix(BVVector(4, kColorCMYK, 70, 70, 70)));
  const BVString further = BVColorChart(device, press.ApplyMatrix(device)).WriteIT8();
  // The added patch may not spoil what the ramps gave: the remaining error may at most double.
  EXPECT_LT(MeanDifference(Use<MeasCoRescale>(DataOf({today}), {{"RescaleData", further.CStr()}}),
                           tomorrow),
            2 * MeanDifference(rescaled, tomorrow));
  // With no wedge from text, file or profile there is nothing to scale to.
  EXPECT_ERROR(3, Use<MeasCoRescale>(DataOf({today}), {}));
}

// Equal tones of cyan, magenta and yellow print with less of a tint than before.
TEST(MeasCoTools, ToneValuesBalanceGrays) {
  const BVColorChart today = Print(0, 0);
  // Takes the patch nearest to 50 % of cyan, magenta and yellow without black. Its distance from
  // the neutral axis, hypot(a, b), is the tint.
  const auto getTint = [](const BVColorChart& chart) {
    const BVVector lab = chart.GetData(kClassCIE).GetColumn(
        FindNearestColumn(chart.GetData(kClassDevice), BVVector(4, kColorCMYK, 50, 50, 50)));
    return std::hypot(lab[1], lab[2]);
  };
  for (const char* mode : {"1", "2"}) {
    const BVColorChart balanced = Use<MeasCoToneValue>(DataOf({today}), {{"ToneValueMode", mode}});
    EXPECT_LT(getTint(balanced), 0.7 * getTint(today)) << mode;
  }
  // The modes end at 2, so 3 must be refused and not fall back on another.
  EXPECT_ERROR(3, Use<MeasCoToneValue>(DataOf({today}), {{"ToneValueMode", "3"}}));
}

// Column 0 of the chart is the paper, so that is where the new white must turn up.
TEST(MeasCoTools, PaperTakesAnotherColor) {
  const BVColorChart chart =
      Use<MeasCoWhite>(DataOf({Print(0, 0)}), {{"WhiteColor", "95 1 -4 Lab"}});
  const BVVector paper = chart.GetData(kClassCIE).GetColumn(0);
  EXPECT_LT(MaxDistance(paper, BVVector(3, kColorLab, 95, 1, -4)), 0.01);
  // "0" asks for a paper that reflects all light, which has a lightness of 100.
  const BVColorChart ideal = Use<MeasCoWhite>(DataOf({Print(0, 0)}), {{"WhiteColor", "0"}});
  EXPECT_NEAR(ideal.GetData(kClassCIE).Get(0, 0), 100, 0.01);
  // Papers may glow, and be of any colour.
  for (const char* color : {"96 2 -16 Lab", "88 -5 95 Lab", "50 68 48 Lab", "25 1 1 Lab"}) {
    EXPECT_NO_THROW(Use<MeasCoWhite>(DataOf({Print(0, 0)}), {{"WhiteColor", color}})) << color;
  }
  // Refused for different reasons: "0 0 0 Lab" is not lighter than the chart's black, "120 0 0
  // Lab" is lighter than full reflection, and "abc" is no colour. The last two look like Lab but
  // name no type, so they are read as XYZ, where a Y of 1 or 0 beside an X above 90 is no real
  // colour.
  for (const char* color : {"", "0 0 0 Lab", "120 0 0 Lab", "abc", "92 1 5", "95 0 -2"}) {
    EXPECT_THROW(Use<MeasCoWhite>(DataOf({Print(0, 0)}), {{"WhiteColor", color}}), BVError)
        << color;
  }
  // Without a type the numbers are XYZ, so 83 must come back as Y, which is row 1.
  const BVColorChart plain = Use<MeasCoWhite>(DataOf({Print(0, 0)}), {{"WhiteColor", "80 83 70"}});
  EXPECT_NEAR(ConvertColors(kColorXYZ, plain.GetData(kClassCIE)).Get(1, 0), 83, 0.01);
}

// One set has only device values and the other only colours. They must make the same whole chart
// whichever comes first.
TEST(MeasCoTools, ChartsAreCombinedWithAllTheyHave) {
  const BVColorChart chart = Print(0, 0);
  BVColorChart definition, colors;
  definition.SetData(chart.GetData(kClassDevice), BVColorChart::kReplaceClass);
  colors.SetData(chart.GetData(kClassCIE), BVColorChart::kReplaceClass);
  for (const MeasCoData& halves : {DataOf({definition, colors}), DataOf({colors, definition})}) {
    const BVColorChart whole = Use<MeasCoCombine>(halves, {});
    EXPECT_TRUE(whole.GetData(kClassDevice) == chart.GetData(kClassDevice));
    EXPECT_TRUE(whole.GetData(kClassCIE) == chart.GetData(kClassCIE));
  }
  // Two complete charts are put one after the other: repeats stay until MeasCoRemove is used.
  EXPECT_EQ(Use<MeasCoCombine>(DataOf({chart, chart}), {}).GetData(kClassCIE).GetCols(),
            2 * GetPatches().GetCols());
  // A complete chart together with a half would leave patches without colours, so this fails in
  // both orders.
  EXPECT_ERROR(3, Use<MeasCoCombine>(DataOf({chart, definition}), {}));
  EXPECT_ERROR(3, Use<MeasCoCombine>(DataOf({definition, chart}), {}));
}

// The colours come on two pages, while the device values are in one set that may stand before or
// between them. The pages themselves keep their order, since nothing but their position tells
// where they belong.
TEST(MeasCoTools, PagesOfHalvesComeInAnyOrder) {
  const BVColorChart chart = Print(0, 0);
  const i32 count = GetPatches().GetCols();
  const BVColorChart definition(GetPatches(), BVMatrix());
  BVColorChart pages[2];
  for (i32 page = 0; page < 2; ++page) {
    BVArray<i32> patches;
    // Each page starts where the last one ended, also with an odd count: of 625 patches the first
    // page takes 0 to 311 and the second 312 to 624.
    for (i32 i = page * count / 2; i < (page + 1) * count / 2; ++i) patches.Add(i);
    pages[page] = BVColorChart(BVMatrix(), SelectPatches(chart.GetData(kClassCIE), patches));
  }
  for (const MeasCoData& parts :
       {DataOf({definition, pages[0], pages[1]}), DataOf({pages[0], definition, pages[1]})}) {
    const BVColorChart whole = Use<MeasCoCombine>(parts, {});
    EXPECT_EQ(whole.GetData(kClassDevice), GetPatches());
    EXPECT_EQ(whole.GetData(kClassCIE), chart.GetData(kClassCIE));
  }
}

TEST(MeasCoTools, InksOfOtherNamesAreOtherInks) {
  // Builds the text of a chart with a single patch, so that the names of its fields decide what
  // the inks are.
  const auto makeChart = [](const char* fields, const char* solid) {
    return BVColorChart(BVString("CGATS.17\nBEGIN_DATA_FORMAT\n") + fields +
                        " LAB_L LAB_A LAB_B\nEND_DATA_FORMAT\nBEGIN_DATA\n" + solid +
                        " 60 9 9\nEND_DATA\n");
  };
  const BVColorChart cmyk = makeChart("CMYK_C CMYK_M CMYK_Y CMYK_K", "100 0 0 0"),
                     orange = makeChart("CMYK_C CMYK_M CMYK_Y CMYK_K CMYK_O", "0 0 0 0 100"),
                     green = makeChart("CMYK_C CMYK_M CMYK_Y CMYK_K CMYK_G", "0 0 0 0 100"),
                     screen = makeChart("RGB_R RGB_G RGB_B", "255 0 0"),
                     inks = makeChart("CMY_C CMY_M CMY_Y", "100 0 0");
  // Four shared inks and two that differ by name make six channels. Matching by position would put
  // orange and green into the same fifth channel.
  const BVMatrix all = Use<MeasCoCombine>(DataOf({cmyk, orange, green}), {}).GetData(kClassDevice);
  ASSERT_EQ(all.GetRows(), 6);
  for (const auto& [patch, channel] : {std::pair{0, 0}, {1, 4}, {2, 5}}) {
    EXPECT_EQ(all.Get(channel, patch), 100);
    // The sum shows that the channels which a chart did not have were filled with 0.
    EXPECT_EQ(all.GetColumn(patch).GetSum(), 100);
  }
  // Both have three channels, so only their kind can tell that they do not go together.
  EXPECT_ERROR(3, Use<MeasCoCombine>(DataOf({screen, inks}), {}));
  EXPECT_ERROR(3, Use<MeasCoCombine>(DataOf({cmyk, screen}), {}));
}

// Only colours that prove to be of a chart that is built in get its device values.
TEST(MeasCoTools, ColorsAloneTellTheirChart) {
  TestPress press(4, 0.8);
  const BVMatrix device = CreatePredefinedChart(kChartIT8_7_4), colors = press.ApplyMatrix(device);
  BVArray<i32> turned;
  for (i32 i = colors.GetCols() - 1; i >= 0; --i) turned.Add(i);
  const auto complete = [](const BVMatrix& measured) {
    return MeasCoLoad().AddChart({}, BVColorChart(BVMatrix(), measured)).GetChart();
  };
  EXPECT_EQ(complete(colors).GetData(kClassDevice), device);
  // The number of patches still fits, but in reverse order the colours do not suit the device
  // values, so none may be given.
  EXPECT_TRUE(complete(SelectPatches(colors, turned)).GetData(kClassDevice).IsEmpty());
  // As many named colours as a cube has corners.
  turned.SetSize(8);
  EXPECT_TRUE(complete(SelectPatches(colors, turned)).GetData(kClassDevice).IsEmpty());
}

// A scan and its reference list their patches in different orders.
TEST(MeasCoTools, HalvesOfAChartGoByTheirNames) {
  const BVColorChart chart = Print(0, 0);
  const i32 count = GetPatches().GetCols();
  BVArray<i32> order;
  // Steps of 7 visit each patch once, as long as the count is not a multiple of 7. With 625
  // patches, i = 90 gives 630 % 625 = 5.
  for (i32 i = 0; i < count; ++i) order.Add(i * 7 % count);
  for (const i32 kind : {BVChartInfo::kSampleID, BVChartInfo::kSampleName}) {
    BVColorChart definition(GetPatches(), BVMatrix());
    BVColorChart colors(BVMatrix(), SelectPatches(chart.GetData(kClassCIE), order));
    for (i32 i = 0; i < count; ++i) {
      definition.SetSampleInfo(kind, i, BVString::Format("A%d", i));
      // A colour carries the name of the place it had in the definition, so the names lead back to
      // the right device values.
      colors.SetSampleInfo(kind, i, BVString::Format("A%d", order.GetAt(i)));
    }
    // The first set decides the order of the result: here the colours return to that of the
    // definition, and below the device values follow the scan.
    EXPECT_EQ(Use<MeasCoCombine>(DataOf({definition, colors}), {}).GetData(kClassCIE),
              chart.GetData(kClassCIE));
    EXPECT_EQ(Use<MeasCoCombine>(DataOf({colors, definition}), {}).GetData(kClassDevice),
              SelectPatches(GetPatches(), order));
  }
  // Other programs write A01, and a few patches could not be read.
  for (i32 i = 0; i < 3; ++i) order.RemoveLast();
  BVColorChart reference(GetPatches(), BVMatrix());
  BVColorChart scan(BVMatrix(), SelectPatches(chart.GetData(kClassCIE), order));
  for (i32 i = 0; i < count; ++i) {
    reference.SetSampleInfo(BVChartInfo::kSampleID, i, BVString::Format("A%03d", i));
    if (i >= order.GetCount()) continue;
    // "a7" has to find "A007": neither case nor leading zeros may count.
    scan.SetSampleInfo(BVChartInfo::kSampleID, i, BVString::Format("a%d", order.GetAt(i)));
  }
  for (const MeasCoData& halves : {DataOf({reference, scan}), DataOf({scan, reference})}) {
    const BVColorChart both = Use<MeasCoCombine>(halves, {});
    // Patches that only one of the halves has are left out, so the three unread ones are gone.
    EXPECT_EQ(both.GetData(kClassCIE).GetCols(), count - 3);
    // The order is not fixed here, so the press is run again on the device values of the result. A
    // difference of 0 means that each colour stands beside its own.
    EXPECT_EQ(MeanDifference(
                  both, BVColorChart(both.GetData(kClassDevice),
                                     TestPress(4, 0.8).ApplyMatrix(both.GetData(kClassDevice)))),
              0);
    // The sample information must shrink along with the patches, or names would belong to the
    // wrong ones.
    EXPECT_EQ(both.GetInfo().GetSamples().GetCount(), count - 3);
  }
  // Numbers that each program has counted for itself say nothing.
  BVColorChart definition(GetPatches(), BVMatrix()), colors(BVMatrix(), chart.GetData(kClassCIE));
  for (i32 i = 0; i < count; ++i) {
    definition.SetSampleInfo(BVChartInfo::kSampleID, i, BVString().FromInt(i));
    colors.SetSampleInfo(BVChartInfo::kSampleID, i, BVString().FromInt(i * 7 % count));
  }
  // The colours are still in the order of the definition, so pairing them by these numbers would
  // shuffle them. They must be joined by position.
  EXPECT_EQ(Use<MeasCoCombine>(DataOf({definition, colors}), {}).GetData(kClassCIE),
            chart.GetData(kClassCIE));
}

// "nan" can be read as a number and "50x" begins with one, so both a finite value and a complete
// text are asked for.
TEST(MeasCoTools, AmountsAreNumbers) {
  for (const char* amount : {"abc", "nan", "50x"}) {
    EXPECT_ERROR(3, Use<MeasCoSmooth>(DataOf({Print(0, 0)}), {{"SmoothAmount", amount}}));
  }
}

TEST(MeasCoTools, ConvertSpectraToAnotherLight) {
  MeasCoCIEConversion tool;
  tool.SetOption("Value", "D65");  // comes before its mode: not taken
  tool.SetOption("Mode", "1");
  tool.SetOption("Value", "A");
  const BVVector white = BVVector(36, kColorReflectance);
  BVVector flat = white;
  flat.Fill(1);
  // A surface that reflects everything shows the light itself, so the result is the white of
  // illuminant A, about 109.85, 100, 35.58. With D65 it would be near 95, 100, 109.
  const BVVector xyz = tool.CreateTrafo()->Apply(flat);
  EXPECT_NEAR(xyz[0], 109.85, 0.2);
  EXPECT_NEAR(xyz[2], 35.58, 0.2);
  EXPECT_ERROR(3, tool.SetOption("Mode", "9"));
  // An unknown mode is refused as soon as it is set, but a wrong value is noticed only when the
  // conversion is built.
  tool.SetOption("Value", "0");
  EXPECT_ERROR(3, tool.CreateTrafo());
}

TEST_F(MeasCoFiles, LoadAndSave) {
  const std::string path = folder + "chart.txt";
  MeasCoSave save;
  save.SetOption("Name", path.c_str());
  save.Process(DataOf({Print(0, 0)}), nullptr);
  const BVColorChart again = Use<MeasCoLoad>(MeasCoData(), {{"AddFile", path.c_str()}});
  // The text file holds rounded numbers, so the colours come back nearly but not exactly equal.
  EXPECT_LT(MeanDifference(again, Print(0, 0)), 0.01);
  // Without a set that has patches there is nothing to write, and the tool must say so beforehand.
  EXPECT_FALSE(save.CanProcess(MeasCoData()));
}

}  // namespace
