// Corrections of measurements, separations and their options.
#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "chart/generate/PatchSetGenerator.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/separation/InkLimitSeparation.h"
#include "color/space/Colors.h"
#include "device/gamut/MultiColorGeneration.h"
#include "device/model/Press_test.h"
#include "device/profile/ICCProfileLink.h"
#include "math/linear/PointSet.h"
#include "math/trafo/ChannelOrderTrafo.h"
#include "profiler/calc/Profiler.h"

namespace {

// Tests corrections and separations on simulated presses, so that the right answer can be
// calculated instead of measured. Chart prints a grid of patches, sends it through
// ProcessDataOptions() and keeps the matrices for comparison with the press. SeparationProfiler
// prepares its data and exposes the black point and ink total that come with a separation. Small
// presses with unusual or moved inks check that separations find the black ink and return channels
// in the order of the press.
struct Chart {
  // More than four inks get two steps each instead of four, which keeps the grid small: six inks
  // make 64 patches, four make 256.
  explicit Chart(i32 inks = 4)
      : press(BVNew<TestPress>(inks)),
        device(MakeGridPatches(press->GetSrcType(), inks > 4 ? 2 : 4)),
        measured(press->ApplyMatrix(device)) {}

  // What comes of it with these options, pairs of names and values.
  void Process(const BVArray<BVString>& options) {
    BVTNRProfiler profiler;
    // Names and values alternate, and a name at the end without a value is ignored.
    for (i32 i = 0; i + 1 < options.GetCount(); i += 2) {
      profiler.SetOption(options.GetAt(i), options.GetAt(i + 1));
    }
    profiler.ProcessDataOptions(device, measured, adaptation, nullptr);
    events = profiler.GetEvents().GetEvents().GetCount();
  }
  BVVector GetPaper() const {
    BVVector black, white;
    CalcBlackAndWhitePoint(device, measured, black, white, 0);
    return white;
  }

  // The order of declaration matters: `device` asks `press` for its type, and `measured` needs
  // both.
  BVPtr<TestPress> press;
  BVMatrix device, measured, adaptation;
  i32 events = 0;
};

TEST(ProfilerData, NothingToCorrect) {
  Chart chart;
  chart.Process({});
  EXPECT_EQ(chart.events, 0);
  EXPECT_TRUE(chart.adaptation.IsEmpty());
  // The expected colours are calculated from the device values after processing. A small
  // difference is allowed because MakeConsistent() works on the measurements even without options.
  const BVMatrix expected = chart.press->ApplyMatrix(chart.device);
  EXPECT_LT(BVColorDifference(kDeltaE76).CalcDeltas(chart.measured, expected).GetMax(), 0.3);
}

// The cases lie close to the limits on purpose. With the border of 1.5, a minimum of 0.2 reaches
// to 30 % and spares the step at 33.3 %, while 0.25 reaches to 37.5 %. Highlights have no border,
// so 34 removes that step and 33 does not.
TEST(ProfilerData, ClippedTones) {
  // The chart has steps of 33 %.
  const struct {
    BVArray<BVString> options;
    bool hasFirst, hasLast;
  } kCases[] = {
      {{"ClipMinInValues", "0.2"}, true, true},
      {{"ClipMinInValues", "0.25"}, false, true},  // half as much again
      {{"ClipMaxInValues", "0.75"}, true, false},
      {{"ClipMaxInValues", "1 1 0.75 1"}, true, true},
      {{"MeasurementClipHighlights", "34"}, false, true},
      {{"MeasurementClipHighlights", "33"}, true, true},
  };
  for (const auto& [options, hasFirst, hasLast] : kCases) {
    Chart chart;
    chart.Process(options);
    const auto has = [&chart](double value) {
      double distance = 0;
      FindNearestColumn(chart.device, BVVector(4, kColorCMYK, value), &distance);
      return distance < 0.1;
    };
    // Paper and full tone have to survive, since they are needed as the ends of each scale.
    EXPECT_TRUE(has(0) && has(100));
    EXPECT_EQ(has(100 / 3.0), hasFirst) << options.GetAt(1).CStr();
    EXPECT_EQ(has(200 / 3.0), hasLast) << options.GetAt(1).CStr();
    // Patches must leave both matrices together, or colours would belong to other device values.
    EXPECT_EQ(chart.device.GetCols(), chart.measured.GetCols());
  }
}

// The paper is looked up again after processing and must have the colour that was asked for, given
// as Lab or as XYZ, with and without scaling by the standard.
TEST(ProfilerData, OtherWhites) {
  Chart white;
  white.Process({"WhiteXYZCorrection", "Lab 95 1 -3"});
  EXPECT_LT(MaxDistance(ConvertColor(kColorLab, white.GetPaper()), BVVector::Of(95, 1, -3)), 0.1);
  Chart scaled;
  scaled.Process({"WhiteXYZCorrection", "80 83 66", "MeasurementScaling", "ISO 13655"});
  EXPECT_LT(MaxDistance(ConvertColor(kColorXYZ, scaled.GetPaper()), BVVector::Of(80, 83, 66)), 0.1);
  EXPECT_ERROR(BVError::ArgErr,
               Chart().Process({"WhiteXYZCorrection", "80 83 66", "MeasurementScaling", "x"}));

  for (const char* type : {"Auto", "Bradford"}) {
    Chart other;
    other.Process({"SrcIllumination", "D50", "DstIllumination", "A", "AdaptationType", type});
    // A matrix of three rows shows that "Auto" did not take the spectral way here, which would
    // leave it empty.
    EXPECT_EQ(other.adaptation.GetRows(), 3);
    EXPECT_EQ(other.events, 1);
    const double distance = BVColorDifference(kDeltaE76)
                                .CalcDeltas(other.measured, other.press->ApplyMatrix(other.device))
                                .GetMax();
    // The lower bound shows that colours moved at all, the upper one that they were not thrown far
    // off.
    EXPECT_GT(distance, 1) << type;
    EXPECT_LT(distance, 30) << type;
  }
}

TEST(ProfilerData, LessColorfulDevice) {
  Chart chart;
  chart.Process({"MeasurementCompression", "20"});
  // The compression returns colours of its model, which is made in Lcs, so the type changes even
  // if the measurements came in another one.
  EXPECT_EQ(chart.measured.GetType(), kColorLcs);
  const BVMatrix before = ConvertColors(kColorLCh, chart.press->ApplyMatrix(chart.device));
  EXPECT_LT(ConvertColors(kColorLCh, chart.measured).GetRow(1).GetMean(),
            0.95 * before.GetRow(1).GetMean());
}

TEST(ProfilerData, AdaptationMethods) {
  // The numbers are the values of the enumeration in BVWhiteXYZTrafo. The empty name gets 2
  // because the call below passes 2 as the default.
  const std::pair<const char*, u32> kCases[] = {
      {"", 2}, {"Von Kries", 1}, {"Wrong von Kries", 0}, {"CAT02", 4}, {"lms", 3}, {"BRADFORD", 2},
  };
  for (const auto& [name, method] : kCases) {
    BVTNRProfiler profiler;
    profiler.SetOption("AdaptationType", name);
    EXPECT_EQ(profiler.GetAdaptationMethod("AdaptationType", 2), method) << name;
  }
}

// A profiler for a press of so many inks.
class SeparationProfiler : public BVTNRProfiler {
 public:
  explicit SeparationProfiler(i32 inks = 4) : press_(BVNew<TestPress>(inks)) {
    SetTrafo(press_.Get());
  }
  // PrepareData() has to come first. NewCMYKSeparation() may return null, but it fills `black` and
  // `total` all the same.
  BVPtr<BVColorSeparationBase> Separate() {
    PrepareData();
    return NewCMYKSeparation(black, total, press_->GetSrcType());
  }

  BVVector black;
  double total = 0;

 private:
  BVPtr<TestPress> press_;
};

TEST(ProfilerSeparation, ActiveChannels) {
  // Bit i stands for channel i: "4" gives 1 << 4 = 0x10, and an empty text switches on sixteen
  // channels.
  const std::pair<const char*, u32> kCases[] = {{"", 0xFFFF}, {"0 1 2 3", 0xF}, {"4", 0x10}};
  for (const auto& [text, mask] : kCases) {
    BVTNRProfiler profiler;
    profiler.SetOption("ChannelsActive", text);
    EXPECT_EQ(profiler.GetChannelsActive(), mask);
  }
}

// The first limits add up to 335 and fit into 400, so they stay. With a total of 300, black takes
// 100 and the other 200 are shared by three inks, 66.67 for each. Without yellow the total falls
// from 400 to 300 as well, and cyan and magenta keep the same shares.
TEST(ProfilerSeparation, BlackPoints) {
  const struct {
    BVArray<BVString> options;
    BVVector black;
    double total;
  } kCases[] = {
      {{"InkMax", "90 80 70 95 Lock"}, {4, 0, 90, 80, 70, 95}, 400},
      {{"InkMax", "100 100 100 100 Lock", "InkTotal", "300"},
       {4, 0, 200 / 3.0, 200 / 3.0, 200 / 3.0, 100},
       300},
      {{"InkMax", "100 100 100 100 Lock", "InkTotal", "400", "ChannelsActive", "0 1 3"},
       {4, 0, 200 / 3.0, 200 / 3.0, 0, 100},
       300},
      {{"InkMax", "95 95 95 0 Lock", "ClipMinOutValues", "0.05"},
       {4, 0, 280 / 3.0, 280 / 3.0, 280 / 3.0, 0},
       400},
  };
  for (const auto& [options, black, total] : kCases) {
    SeparationProfiler profiler;
    for (i32 i = 0; i + 1 < options.GetCount(); i += 2) {
      profiler.SetOption(options.GetAt(i), options.GetAt(i + 1));
    }
    profiler.Separate();
    EXPECT_LT(MaxDistance(profiler.black, black), 0.01) << profiler.black.ToText().CStr();
    EXPECT_NEAR(profiler.total, total, 0.01);
    EXPECT_FALSE(profiler.GetOption(".LastBlackPoint").IsEmpty());
  }
}

TEST(ProfilerSeparation, BlackHasTheBlackInkWhereverItStands) {
  // Takes orange as its first channel and hands it on as the last, where TestPress has its fifth
  // ink. Black therefore stands at index 4 of this press.
  class OrangeFirst : public TestPress {
   public:
    OrangeFirst() : TestPress(5) {}
    BVVector Apply(const BVVector& in) override {
      return TestPress::Apply(BVVector::Of(in[1], in[2], in[3], in[4], in[0]));
    }
  };
  SeparationProfiler profiler(5);
  profiler.SetTrafo(BVNew<OrangeFirst>().Get());
  profiler.SetOption("ChannelOrder", "Auto");
  profiler.Separate();
  // The black point is in the order of separations, with black at index 3, although the press has
  // it at index 4. Mixing up both orders would put the large amount into orange.
  EXPECT_GT(profiler.black[3], 90) << profiler.black.ToText().CStr();
  EXPECT_LT(profiler.black[4], 0.1) << profiler.black.ToText().CStr();
}

// Its tables reach beyond the paper.
TEST(ProfilerSeparation, WhiteInkMakesGraysAndItself) {
  BVTNRProfiler profiler;
  profiler.SetTrafo(BVNew<TestPressOnBoard>(.62, .5, .36).Get());
  for (const char* table : {"GridA2B0", "GridA2B2", "GridB2A0", "GridB2A2", "GridGamut"})
    profiler.SetOption(table, "2");
  profiler.CalcProfile();
  const BVICCProfile& profile = profiler.GetResult();
  double most = 0;
  // Runs over the grays from 84 to 99, through the table to inks and back to a colour, and keeps
  // the largest error.
  for (double lightness = 84; lightness < 100; ++lightness) {
    const BVVector gray(3, kColorLab, lightness, 0, 0);
    const BVVector inks = profile.GetInverseTrafo(1)->Apply(ConvertColor(kColorXYZ, gray));
    const BVVector printed = ConvertColor(kColorLab, profile.GetForwardTrafo(1)->Apply(inks));
    most = std::max(most, BVColorDifference(kDeltaE2000).CalcDelta(gray, printed));
  }
  EXPECT_LT(most, 2);
  // Ink values go to a colour and back again, and must return within 1 of where they started.
  const BVVector white(5, profile.GetColorSpace(), 100);
  const BVVector inks = profile.GetInverseTrafo(1)->Apply(profile.GetForwardTrafo(1)->Apply(white));
  EXPECT_LT(MaxDistance(inks, white), 1) << inks.ToText().CStr();
}

// Orange and blue make gray, too, and a table that changes between both ways has leaps.
TEST(ProfilerSeparation, BlackAloneMakesGraysOfThreeInks) {
  // The inks multiply the light that black leaves. Full orange and blue together leave about 0.09,
  // 0.10 and 0.10 of X, Y and Z, which is nearly neutral, so a gray can be made in two ways.
  class OrangeBlueBlack : public TestPress {
   public:
    i32 GetSrcDim() const override { return 3; }
    u32 GetSrcType() const override { return BVColors::GetNColorType(3); }
    BVVector Apply(const BVVector& in) override {
      constexpr double kOrange[] = {.55, .45, .15}, kBlue[] = {.17, .23, .67};
      BVVector xyz = ConvertColor(kColorXYZ, TestPress::Apply(BVVector::Of(0, 0, 0, in[2])));
      // The exponent makes tones print darker than their value, as with dot gain: 50 % covers
      // about 0.62.
      const double orange = std::pow(in[0] / 100, .7), blue = std::pow(in[1] / 100, .7);
      for (i32 i = 0; i < 3; ++i) {
        xyz[i] *= (1 - orange * (1 - kOrange[i])) * (1 - blue * (1 - kBlue[i]));
      }
      return ConvertColor(kColorLab, xyz);
    }
  };
  BVTNRProfiler profiler;
  const BVPtr<OrangeBlueBlack> press = BVNew<OrangeBlueBlack>();
  profiler.SetTrafo(press.Get());
  for (const char* table : {"GridA2B0", "GridA2B2", "GridB2A0", "GridB2A2", "GridGamut"})
    profiler.SetOption(table, "2");
  profiler.CalcProfile();
  const BVPtr<BVTrafo> table = profiler.GetResult().GetInverseTrafo(1);
  for (double lightness = 90; lightness > 30; lightness -= 5) {
    const BVVector inks = table->Apply(BVVector(3, kColorLab, lightness, 0, 0));
    EXPECT_LT(inks.GetMax(0, 1), 3) << lightness << ": " << inks.ToText().CStr();
    const BVVector paper = press->Apply(BVVector(3));
    // The table is relative to the paper, so the printed colour is scaled from the paper to D50
    // before its lightness is compared.
    const BVVector printed =
        BVWhiteXYZTrafo(paper, BVColors::GetD50White(), BVWhiteXYZTrafo::kScaleXYZ)
            .Apply(press->Apply(inks));
    EXPECT_NEAR(ConvertColor(kColorLab, printed)[0], lightness, 1);
  }
}

// The darkest colour that is printed is a neutral one, found among the patches near it.
TEST(ProfilerSeparation, OneMisreadPatchMovesNoBlackPoint) {
  const BVPtr<TestPress> press = BVNew<TestPress>();
  const BVMatrix device = BVPatchSetGenerator().MakeProfilingPatches(kColorCMYK, 900, 900);
  const auto findBlack = [&](const BVMatrix& measured) {
    SeparationProfiler profiler;
    // The constructor has set a press. It is taken away so that the black point must come from the
    // patches.
    profiler.SetTrafo(nullptr);
    profiler.SetData(device, measured);
    profiler.SetOption("InkMax", "90 80 80 95 Auto");
    profiler.SetOption("InkTotal", "320");
    profiler.Separate();
    return profiler.black;
  };
  BVMatrix measured = press->ApplyMatrix(device);
  const BVVector right = findBlack(measured);
  // The patch that lies nearest to the right black point is falsified, which is where a single bad
  // reading would do the most harm.
  const i32 patch = FindNearestColumn(device, right);
  measured.At(0, patch) += 15;
  measured.At(1, patch) += 10;
  EXPECT_LT(MaxDistance(findBlack(measured), right), 3) << right.ToText().CStr();
}

// The gray must get the same black from the profiler as from a separation built directly. An empty
// name means GCR with 2, and a minus sign picks the smooth kind: "-2.5" is smooth with 2.5, "2.5"
// is GCR with 2.5.
TEST(ProfilerSeparation, BlackGenerations) {
  const BVVector gray(3, kColorCMY, 60, 60, 60);
  const struct {
    const char* name;
    double black;  // of the gray, by the class that it stands for
  } kCases[] = {
      {"", BVGCRSeparation(BVVector(), 2, 0, 100, 400).CalcBlack(gray)},
      {"gcr2smooth", BVSmoothSeparation(BVVector(), 1.5, 0, 100, 400).CalcBlack(gray)},
      {"-2.5", BVSmoothSeparation(BVVector(), 2.5, 0, 100, 400).CalcBlack(gray)},
      {"2.5", BVGCRSeparation(BVVector(), 2.5, 0, 100, 400).CalcBlack(gray)},
      {"MaxK", BVMaxKSeparation(BVVector(), 400, 0).CalcBlack(gray)},
  };
  for (const auto& [name, black] : kCases) {
    SeparationProfiler profiler;
    profiler.SetOption("BlackGeneration", name);
    profiler.SetOption("InkMax", "100 100 100 100 Lock");
    EXPECT_NEAR(profiler.Separate()->CalcBlack(gray), black, 1e-9) << name;
  }
  SeparationProfiler profiler;
  profiler.SetOption("BlackGeneration", "NONE");
  // Without black generation there is no separation, yet the black point is still worked out.
  EXPECT_FALSE(profiler.Separate());
  EXPECT_EQ(profiler.black.GetDim(), 4);
  // Three inks of a press with four.
  profiler.SetOption("BlackGeneration", "GCR");
  profiler.SetOption("ChannelsActive", "0 1 2");
  // With black switched off the three inks pass unchanged, and black stays in the result as a
  // channel with 0.
  EXPECT_EQ(profiler.Separate()->Apply(gray), BVVector::Of(60, 60, 60, 0));
  EXPECT_FALSE(SeparationProfiler(3).Separate());
}

TEST(ProfilerSeparation, ExtraInks) {
  const struct {
    const char *generation, *active, *splitting;
    u32 flags;  // 0 for none
  } kCases[] = {{"0", "", "0", 0},
                {"1", "", "0", 1},
                {"3", "", "1", 0x103},
                {"0", "0 1 2 4 5", "0", 4},
                {"1", "0 1 2 4", "0", 4}};
  // The number of the generation goes into the low bits, and splitting adds 0x100, so 3 with
  // splitting gives 0x103. When black is missing from the active channels but an extra ink is
  // there, the flags are 4 whatever the generation says.
  for (const auto& c : kCases) {
    BVTNRProfiler profiler;
    profiler.SetOption("MultiColorGeneration", c.generation);
    profiler.SetOption("ChannelsActive", c.active);
    profiler.SetOption("MultiColorInkSplitting", c.splitting);
    const auto inks = profiler.NewMCSeparation("4", BVVector());
    EXPECT_EQ(inks ? inks->GetFlags() : 0, c.flags) << c.generation;
  }
}

TEST(ProfilerSeparation, ForHosts) {
  SeparationProfiler profiler;
  const BVVector cmy(3, kColorCMY, 50, 50, 50);
  EXPECT_FALSE(profiler.GetSeparation(0));
  const BVVector cmyk = profiler.GetSeparation(BVTNRProfiler::kBlackGeneration)->Apply(cmy);
  EXPECT_EQ(cmyk.GetType(), kColorCMYK);
  EXPECT_GT(cmyk[3], 10);
  const BVVector color =
      profiler.GetSeparation(BVTNRProfiler::kBlackGeneration | BVTNRProfiler::kToColors)
          ->Apply(cmy);
  // With kToColors the inks go on through the press, so the result must equal the inks of the
  // first call printed by it.
  EXPECT_LT(MaxDistance(color, TestPress().Apply(cmyk)), 1e-9);

  SeparationProfiler six(6);
  six.SetOption("ChannelOrder", "auto");
  const BVPtr<BVTrafo> all = six.GetSeparation(3);
  EXPECT_EQ(all->Apply(cmy).GetDim(), 6);
  // The order that was found is written back under a name of its own, and the request in
  // ChannelOrder stays apart from it.
  EXPECT_STREQ(six.GetOption("ChannelOrder(Auto)").CStr(), "0 1 2 3 4 5");
}

TEST(ProfilerSeparation, InksMayStandAnywhere) {
  const BVPtr<BVTrafo> press = BVNew<TestPressOfInks>("KCMYO");
  BVTNRProfiler profiler;
  profiler.SetTrafo(press.Get());
  const BVVector cyan = profiler.GetSeparation(3)->Apply(BVVector(3, kColorCMY, 100, 0, 0));
  // Cyan is the second ink of this press. The sum shows that next to nothing was put into the
  // others.
  EXPECT_GT(cyan[1], 95);
  EXPECT_LT(cyan.GetSum(), 105);

  const BVPtr<BVTrafo> twoBlacks = BVNew<TestPressOfInks>("CMYTK");
  BVTNRProfiler named;
  named.SetTrafo(twoBlacks.Get());
  named.SetOption("ChannelInfo3", "Text");
  named.SetOption("ChannelInfo4", "Black");
  named.GetSeparation(3);
  // Two dark inks could both be taken for black. The channel names decide, so index 4 moves to the
  // fourth place, where separations expect black.
  EXPECT_STREQ(named.GetOption("ChannelOrder(Auto)").CStr(), "0 1 2 4 3");
}

// From CMYK to black, cyan, magenta, yellow and orange.
class BlackFirstTrafo : public BVTrafo {
 public:
  i32 GetSrcDim() const override { return 4; }
  i32 GetDstDim(i32 srcDim) const override { return 5; }
  u32 GetSrcType() const override { return kColorCMYK; }
  u32 GetDstType(u32 srcType) const override { return BVColors::GetNCLRColorType(5); }
  BVVector Apply(const BVVector& in) override {
    // Four values are given for five channels; the last one, orange, is left at 0.
    return BVVector(5, GetDstType(0), in[3], in[0], in[1], in[2]);
  }
};

class SeparationFiles : public TestFolder {};

TEST_F(SeparationFiles, OwnLinksLeadToTheInksOfThePress) {
  const BVFileSpec file((folder + "inks.icc").c_str());
  BVICCProfileLink link;
  BlackFirstTrafo toPress;
  // Two grid points along an axis are enough, because this transform just moves values and
  // interpolation between the corners reproduces it.
  SetDeviceLinkLut(link, &toPress, 2, 2, 2, false);
  link.WriteFile(file);

  const BVPtr<BVTrafo> press = BVNew<TestPressOfInks>("KCMYO");
  BVTNRProfiler profiler;
  profiler.SetTrafo(press.Get());
  profiler.SetOption("MultiColorGeneration", file.GetPath());
  // The order has to be chosen before the separation is made, as the link file speaks in the order
  // of the press and must be sorted.
  profiler.PrepareData();
  profiler.ChooseChannelOrder();
  // Separations have cyan, magenta, yellow and black in front.
  const BVPtr<BVTrafo> inks = profiler.NewMCSeparation("0", BVVector());
  // The link turns 10 20 30 40 into 40 10 20 30 0 for the press, and sorting brings black back to
  // the fourth place.
  EXPECT_LT(MaxDistance(inks->Apply(BVVector(4, kColorCMYK, 10, 20, 30, 40)),
                        BVVector::Of(10, 20, 30, 40, 0)),
            0.01);
}

}  // namespace
