// The smaller kinds of profiles, against models of devices.
#include <filesystem>

#include "base/core/Error_test.h"
#include "chart/model/ColorChart.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/Spectra.h"
#include "color/space/RGBXYZCurveTrafo.h"
#include "device/model/Press_test.h"
#include "icc/tag/ICCColorTags.h"
#include "profiler/calc/Profiler.h"

namespace {

using Options = std::initializer_list<std::pair<const char*, const char*>>;

// The tests share one pattern: set options, calculate, examine the result. Options stay in the
// profiler between calculations, so a later Calc names just what changes, and a test must undo by
// itself what shall no longer count. Calc returns a reference to the profiler's own result, not a
// copy.
class ProfileTypes : public testing::Test {
 protected:
  void SetOptions(Options options) {
    for (const auto& [key, value] : options) {
      EXPECT_EQ(profiler.SetOption(key, value), 0) << key;
    }
  }
  const BVICCProfile& Calc(Options options = {}) {
    SetOptions(options);
    profiler.CalcProfile();
    return profiler.GetResult();
  }
  // What the only table of the result does.
  BVVector Apply(const BVVector& color) {
    return profiler.GetResult().NewLutTrafo(FourCC("A2B0"))->Apply(color);
  }
  BVColorChart GetColors() {
    // A result without this tag gives an empty chart, so a test fails on its expectations instead
    // of following a null pointer.
    const auto* tag = BVCast<BVNamedColor2TypeTag>(profiler.GetResult().FindTag(FourCC("ncl2")));
    return tag ? tag->GetColorChart() : BVColorChart();
  }

  BVTNRProfiler profiler;
  TestPress press;
};

// Further inks print the dark grays of a press without black, unless somebody chose its black.
TEST_F(ProfileTypes, PrinterWithoutBlack) {
  const BVPtr<BVTrafo> inks = BVNew<TestPressWithoutBlack>();
  profiler.SetTrafo(inks.Get());
  const struct {
    const char *key, *value;
    bool takesGreen;
  } cases[] = {{"InkTotal", "300", true},
               {"ChannelsActive", "0 1 2 3", false},
               {"InkMax", "100 78 77 0 0 Lock", false}};
  for (const auto& [key, value, takesGreen] : cases) {
    // The second case leaves ChannelsActive set, which would keep the green ink off in the third
    // one for the wrong reason. The pair of the case comes last in the list below, so it wins over
    // the same key before it.
    profiler.SetOption("ChannelsActive", "");
    const BVICCProfile& profile = Calc({{"ProfileType", "Printer"},
                                        {"InkTotal", "300"},
                                        {"GridA2B1", "7"},
                                        {"GridB2A1", "9"},
                                        {key, value}});
    const BVVector black = profile.GetInverseTrafo(kIntentRelative)->Apply(BVColors::GetLabBlack());
    EXPECT_EQ(black[4] > 1, takesGreen) << value << ": " << black.ToText().CStr();
  }
}

// Black, cyan, magenta and yellow.
class PressWithBlackFirst : public TestPress {
 public:
  // Four channels of the general kind instead of CMYK: the type does not tell the profiler which
  // of them is black.
  u32 GetSrcType() const override { return BVColors::GetNCLRColorType(4); }
  BVVector Apply(const BVVector& in) override {
    // TestPress expects black last. Inks of 50, 10, 20, 30 here, with black first, reach it as 10,
    // 20, 30, 50.
    return TestPress::Apply(BVVector::Of(in[1], in[2], in[3], in[0]));
  }
};

double CalcMeanDifference(const BVMatrix& a, const BVMatrix& b) {
  return BVColorDifference(kDeltaE2000).CalcDeltas(a, b).GetMean();
}

TEST_F(ProfileTypes, PrinterWithItsInksInAnyOrder) {
  const BVPtr<BVTrafo> press = BVNew<PressWithBlackFirst>();
  profiler.SetTrafo(press.Get());
  const BVICCProfile& profile = Calc({{"ProfileType", "Printer"}, {"GridB2A1", "17"}});
  const BVPtr<BVTrafo> forward = profile.GetForwardTrafo(kIntentRelative),
                       inverse = profile.GetInverseTrafo(kIntentRelative);
  BVMatrix inks = MakeRandomPatches(press->GetSrcType(), 200, 0, 5);
  // No ink goes beyond 0.6 of its random value, which keeps the sums of the four inks moderate.
  inks *= 0.6;
  const BVMatrix colors = forward->ApplyMatrix(inks);
  // Colours are compared after the round trip, not inks: with black in play, different separations
  // can print the same colour, and the inverse need not return the inks that it came from.
  EXPECT_LT(CalcMeanDifference(colors, forward->ApplyMatrix(inverse->ApplyMatrix(colors))), 1);
  // A dark neutral colour has to put more than 50 into channel 0, where this press has its black.
  // Had the profiler taken that channel for cyan, this would fail.
  EXPECT_GT(inverse->Apply(BVVector(3, kColorLab, 30, 0, 0))[0], 50);

  // So have links and gray balance.
  const BVPtr<BVICCProfile> device = BVNew<BVICCProfile>(profile);
  // The press is withdrawn as a transform, so that the calculations below take it from the profile
  // in DstProfile.
  profiler.SetTrafo(nullptr);
  profiler.SetOptionProfile("DstProfile", device.Get());
  const BVPtr<BVTrafo> link = Calc({{"ProfileType", "DeviceLink"},
                                    {"SrcProfile", "tests/data/icc/printer.icc"},
                                    {"Rendering", "1"},
                                    {"DLType", "3"}})
                                  .GetForwardTrafo(0);
  // Yellow is channel 2 of the CMYK source but channel 3 of this press, so 80 percent going in has
  // to come out there.
  EXPECT_GT(link->Apply(BVVector(4, kColorCMYK, 0, 0, 80, 0))[3], 50);
  const BVPtr<BVTrafo> curves =
      Calc({{"ProfileType", "LinearizationDeviceLink"}, {"LinearizationType", "G7"}})
          .GetForwardTrafo(0);
  // The smallest of the four outputs is tested, so a curve that nearly empties one ink is noticed
  // whichever channel it belongs to.
  EXPECT_GT(curves->Apply(BVVector(4, press->GetSrcType(), 50, 50, 50, 50)).GetMin(), 15);
}

// A cyan opposite to yellow, which still makes green with it, and a green ink.
class PressWithBluishCyan : public TestPress {
 public:
  // The model underneath has six inks, but this press shows five: Apply feeds 0 to the fifth and
  // passes its own last channel on as the sixth.
  PressWithBluishCyan() : TestPress(6) {}
  i32 GetSrcDim() const override { return 5; }
  u32 GetSrcType() const override { return BVColors::GetDeviceColorType(5); }
  BVVector Apply(const BVVector& in) override {
    const BVVector lab = TestPress::Apply(BVVector::Of(in[0], in[1], in[2], in[3], 0, in[4]));
    BVVector xyz = ConvertColor(kColorXYZ, lab);
    // Full cyan alone multiplies X by 1 + 0.5 = 1.5, which turns it bluish. With full yellow added
    // the factor is 1 + 0.5 - 0.7 = 0.8, so the overprint is still green. Without cyan it is 1 and
    // nothing changes.
    xyz[0] *= 1 + in[0] / 100 * (0.5 - 0.7 * in[2] / 100);
    return ConvertColor(kColorLab, xyz);
  }
};

TEST_F(ProfileTypes, PrinterWithBluishCyan) {
  const BVPtr<BVTrafo> inks = BVNew<PressWithBluishCyan>();
  profiler.SetTrafo(inks.Get());
  const BVPtr<BVTrafo> inverse =
      Calc({{"ProfileType", "Printer"}, {"GridA2B1", "7"}, {"GridB2A1", "17"}})
          .GetInverseTrafo(kIntentRelative);
  for (const double lightness : {20.0, 30.0, 40.0, 50.0}) {
    const BVVector gray = inverse->Apply(BVVector(3, kColorLab, lightness, 0, 0));
    // Channel 4 is the green ink. Neutral colours have to do without it at each of the four
    // lightnesses, although cyan and yellow behave unusually on this press.
    EXPECT_LT(gray[4], 1) << gray.ToText().CStr();
  }
}

TEST_F(ProfileTypes, Input) {
  const BVPtr<BVTrafo> scanner =
      BVNew<BVStandardRGBTrafo>(kColorRGB, kColorLab, BVStandardRGBTrafo::kAdobeRGB);
  const BVMatrix chart = MakeGridPatches(kColorRGB, 9);
  // The scanner's exact model stands in for measurements, so the same model can judge the finished
  // profile on colours that were not taken from the chart.
  profiler.SetData(chart, scanner->ApplyMatrix(chart));
  const BVICCProfile& profile = Calc({{"ProfileType", "Input"},
                                      {"PerceptualChromaCompression", "25"},
                                      {"SaveProfiles", "1"},
                                      {"RefGamutProfile", "tests/data/icc/printer.icc"}});
  EXPECT_EQ(profile.GetDeviceClass(), FourCC("scnr"));
  EXPECT_EQ(profile.GetColorSpace(), kColorRGB);
  EXPECT_FALSE(profile.FindTag(FourCC("chad")));
  const BVMatrix colors = MakeRandomPatches(kColorRGB, 100, 0, 5);
  EXPECT_LT(CalcMeanDifference(profile.GetForwardTrafo(3)->ApplyMatrix(colors),
                               scanner->ApplyMatrix(colors)),
            0.5);
  // Chroma is the length of a and b. Ratios to intent 1 cancel the chroma of red itself: a
  // compression of 25 leaves about 0.8 in intent 0, in line with 1 / 1.25, and intent 2 stays as
  // it was.
  const auto getChroma = [&](i32 intent) {
    const BVVector lab = profile.GetForwardTrafo(intent)->Apply(BVColors::GetRGBRed());
    return std::hypot(lab[1], lab[2]);
  };
  EXPECT_NEAR(getChroma(0) / getChroma(1), 0.8, 0.05);
  EXPECT_NEAR(getChroma(2) / getChroma(1), 1, 0.01);
  const BVICCTag* embedded = profile.FindTag(FourCC("PSRC"));
  ASSERT_TRUE(embedded);
  // The tag has to hold at least as many bytes as the file of the reference profile; it may hold
  // more than the bare file.
  EXPECT_GE(embedded->GetSize(), std::filesystem::file_size("tests/data/icc/printer.icc"));

  // A transform counts in place of the measurements.
  profiler.SetTrafo(scanner.Get());
  // The chart from above would otherwise still be there, and the test could not tell whether the
  // transform was used.
  profiler.SetData(BVMatrix(), BVMatrix());
  profiler.CalcProfile();
  EXPECT_LT(CalcMeanDifference(profiler.GetResult().GetForwardTrafo(3)->ApplyMatrix(colors),
                               scanner->ApplyMatrix(colors)),
            0.5);
}

TEST_F(ProfileTypes, CorrectionOfXYZ) {
  const BVVector color(3, kColorXYZ, 30, 40, 50);
  // With no correction set the table has to be an identity, here to within 0.01.
  Calc({{"ProfileType", "Correction"}});
  EXPECT_EQ(profiler.GetResult().GetDeviceClass(), FourCC("abst"));
  EXPECT_LT(MaxDistance(Apply(color), color), 0.01);

  const auto getWhite = [](double kelvin) {
    return CalcWhiteFromTemperature(kelvin, GetObserver2Table());
  };
  Calc({{"CorrectionTemperature", "1500"}});
  // The temperature is a difference: 1500 leads the white of 5000 K to that of 6500 K. Option 1
  // below turns the direction round, with the temperature still set from before.
  EXPECT_LT(MaxDistance(Apply(getWhite(5000)), getWhite(6500)), 0.02);
  Calc({{"CorrectionOptions", "1"}});
  EXPECT_LT(MaxDistance(Apply(getWhite(6500)), getWhite(5000)), 0.02);
  // Both settings go back to 0, or the shift of the white would mix with the matrix that is tested
  // next.
  Calc({{"CorrectionTemperature", "0"}, {"CorrectionOptions", "0"}});
  profiler.SetOption("CorrectionXYZMatrix", "0.5 0 0 0 0.5 0 0 0 0.25");
  profiler.CalcProfile();
  // The nine numbers are a matrix with 0.5, 0.5 and 0.25 on its diagonal, so 30, 40, 50 becomes
  // 15, 20, 12.5. Three numbers are no matrix and have to raise a format error.
  EXPECT_LT(MaxDistance(Apply(color), BVVector(3, kColorXYZ, 15, 20, 12.5)), 0.01);
  profiler.SetOption("CorrectionXYZMatrix", "1 2 3");
  EXPECT_ERROR(BVError::FormatErr, profiler.CalcProfile());
}

TEST_F(ProfileTypes, CorrectionOfLab) {
  const BVVector gray(3, kColorLab, 50, 0, 0), red(3, kColorLab, 50, 60, 0);
  Calc({{"ProfileType", "Correction"}, {"GrayCorrection", "0 0 4"}});
  // The three numbers stand for L, a and b, so the 4 has to turn up in b of a middle gray.
  EXPECT_NEAR(Apply(gray)[2], 4, 0.3);
  Calc({{"ChromaCompression", "20"}});
  EXPECT_LT(MaxDistance(Apply(gray), gray), 0.1);
  // Positive values raise chroma, in spite of the option's name: a of 60 has to pass 63 with 20
  // and fall below 57 with -20. A neutral colour has no chroma to scale and stays where it is.
  EXPECT_GT(Apply(red)[1], 63);
  Calc({{"ChromaCompression", "-20"}});
  EXPECT_LT(Apply(red)[1], 57);
  profiler.SetOption("CorrectionSpace", "CMYK");
  EXPECT_ERROR(10, profiler.CalcProfile());
}

TEST_F(ProfileTypes, Adaptation) {
  BVMatrix yellowish(3, 2, kColorXYZ), bluish = yellowish;
  // Just column 0, the white, is given values. The second column is the same in both charts, so
  // the difference between them lies in the white alone.
  yellowish.SetColumn(0, BVVector(3, kColorXYZ, 80, 83, 60));
  bluish.SetColumn(0, BVVector(3, kColorXYZ, 82, 84, 78));
  const BVVector red(3, kColorXYZ, 40, 20, 5);
  profiler.SetData(yellowish, yellowish);
  Calc({{"ProfileType", "Adaptation"}});
  // The same chart on both sides asks for no adaptation, so a saturated red has to come back
  // unchanged.
  EXPECT_LT(MaxDistance(Apply(red), red), 0.01);
  profiler.SetData(yellowish, bluish);
  profiler.CalcProfile();
  // Even with different whites the D50 white is a fixed point of the table, while the red has to
  // move by more than 0.1. The check of red keeps an identity from passing.
  EXPECT_LT(MaxDistance(Apply(BVColors::GetD50White()), BVColors::GetD50White()), 0.01);
  const BVVector adapted = Apply(red);
  EXPECT_GT(MaxDistance(adapted, red), 0.1);
  profiler.SetData(BVMatrix(), bluish);
  EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile());
  // Two whole charts.
  const BVMatrix inks(4, 2, kColorCMYK);
  // Here the charts arrive as texts in the options, while the device side handed over just before
  // is empty. The result has to agree with the one from the matrices.
  Calc({{"DCSData", BVColorChart(inks, yellowish).WriteIT8().CStr()},
        {"PCSData", BVColorChart(inks, bluish).WriteIT8().CStr()}});
  EXPECT_LT(MaxDistance(Apply(red), adapted), 0.01);
}

TEST_F(ProfileTypes, BestMatchReport) {
  const BVMatrix chart = MakeGridPatches(kColorCMYK, 3);
  profiler.SetData(chart, press.ApplyMatrix(chart));
  // Reading this option starts a calculation, so a missing reference shows as an error of
  // GetOption itself.
  EXPECT_ERROR(BVError::PtrInvalid, profiler.GetOption("CalcBestMatch"));
  // The reference prints cyan with a bit less ink.
  BVMatrix weaker = chart;
  // Row 0 is cyan: a patch listed with 100 is printed with 90. The list of inks in the reference
  // remains the full one, so the reference looks like a press with weaker cyan.
  for (i32 i = 0; i < weaker.GetCols(); ++i) weaker.At(0, i) *= 0.9;
  SetOptions({{"RefProfile", "ProfileData"}});
  profiler.SetOption("RefProfileData", BVColorChart(chart, press.ApplyMatrix(weaker)).WriteIT8());
  const BVArray<BVString> rows = profiler.GetOption("CalcBestMatch").SplitAt('\n');
  // One row of headings and one for each of the four inks.
  ASSERT_EQ(rows.GetCount(), 5);
  const i32 fields = rows.GetAt(0).SplitAt('\t').GetCount();
  enum Fields : i32 { kDensity = 7, kFactor = 9, kBestDensity = 13 };
  const auto getField = [&](i32 ink, i32 field) {
    // Row 0 has the headings, hence ink + 1. A row that is too short fails the expectation and
    // gives 0, so nothing is read beyond its end.
    const BVArray<BVString> row = rows.GetAt(ink + 1).SplitAt('\t');
    EXPECT_EQ(row.GetCount(), fields);
    return row.GetCount() > field ? row.GetAt(field).ToDouble() : 0;
  };
  // Cyan has to be reduced to match the weaker reference. Magenta was left alone, so its factor
  // has to stay near 100.
  EXPECT_LT(getField(0, kFactor), 97);
  EXPECT_LT(getField(0, kBestDensity), getField(0, kDensity));  // less ink
  EXPECT_NEAR(getField(1, kFactor), 100, 1.5);
}

class NamedColorTypes : public ProfileTypes {
 protected:
  // A profile of the press as measurements.
  void SetReference(const char* key, BVTrafo& trafo) {
    // A profiler of its own makes the reference, so that the options and data of the one under
    // test stay untouched. The key decides which role the profile gets.
    BVTNRProfiler maker;
    const BVMatrix chart = MakeGridPatches(kColorCMYK, 5);
    maker.SetData(chart, trafo.ApplyMatrix(chart));
    maker.SetOption("ProfileSize", "0");
    maker.CalcProfile();
    profiler.SetOptionProfile(key, BVNew<BVICCProfile>(maker.GetResult()).Get());
  }

  // The initializer of inks runs before the body of the constructor, so the random patches are
  // already there to be halved.
  NamedColorTypes() { inks *= 0.5; }  // what every separation can print

  BVMatrix inks = MakeRandomPatches(kColorCMYK, 12, 0, 7);
};

TEST_F(NamedColorTypes, NamedColors) {
  SetReference("RefProfile", press);
  const BVMatrix colors = press.ApplyMatrix(inks);
  // A profiler that serves for years has had other colours before, as texts.
  const BVString old = BVColorChart(inks * 0.5, press.ApplyMatrix(inks * 0.5)).WriteIT8();
  SetOptions({{"ProfileType", "NamedColors"}, {"DCSData", old.CStr()}, {"PCSData", old.CStr()}});
  profiler.SetData(inks, colors);
  EXPECT_EQ(Calc().GetDeviceClass(), FourCC("nmcl"));
  // The old texts were made from half the inks. If they won over the matrices set after them, the
  // colours would miss this narrow limit.
  EXPECT_LT(CalcMeanDifference(GetColors().GetData(kColorLab), colors), 0.1);

  profiler.SetData(inks, BVMatrix());
  profiler.CalcProfile();
  // With device values alone the colours have to come from RefProfile, hence the wider limit: it
  // includes the errors of that profile's tables.
  EXPECT_LT(CalcMeanDifference(GetColors().GetData(kColorLab), colors), 1);

  // The inks that were found are printed on the model and their colours compared, since other inks
  // may print the same colour. An empty result counts as 100, so it fails the limits instead of
  // passing them.
  const auto getError = [&] {
    const BVMatrix found = GetColors().GetData(kColorCMYK);
    return found.IsEmpty() ? 100 : CalcMeanDifference(press.ApplyMatrix(found), colors);
  };
  profiler.SetData(BVMatrix(), colors);
  Calc({{"CalculateDCSMode", "1"}});
  EXPECT_LT(getError(), 2);
  Calc({{"CalculateDCSMode", "2"}, {"ClipAbsTolerance", "0.5"}, {"MaxChannels", "5"}});
  EXPECT_LT(getError(), 1.5);
  profiler.SetData(BVMatrix(), colors);
  profiler.SetOption("CalculateDCSMode", "3");
  // Modes 1 and 2 are accepted above; 3 has to be refused instead of being treated like one of
  // them.
  EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile());
}

TEST_F(NamedColorTypes, OptimizeColors) {
  SetOptions({{"ProfileType", "OptimizeColors"}});
  // Neither a source profile nor colours have been set yet.
  EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile());
  const BVMatrix wanted = press.ApplyMatrix(inks);
  BVTNRProfiler maker;
  maker.SetOption("ProfileType", "NamedColors");
  maker.SetData(inks, wanted);
  maker.CalcProfile();
  // The source profile carries the colours that are wanted together with the old inks, and
  // DstProfile tells how the press is believed to print.
  profiler.SetOptionProfile("SrcProfile", BVNew<BVICCProfile>(maker.GetResult()).Get());
  SetReference("DstProfile", press);

  // The press prints darker than its profile tells, and the colours were measured.
  TestPress now(4, 0.7);
  profiler.SetData(inks, now.ApplyMatrix(inks));
  for (const char* intent : {"3", "1"}) {  // on the same paper there is no difference
    Calc({{"Rendering", intent}});
    const BVMatrix better = GetColors().GetData(kColorCMYK);
    ASSERT_EQ(better.GetCols(), inks.GetCols());
    // The new inks have to at least halve the mean error on the changed press: if the old ones
    // miss by 4, these may miss by less than 2.
    EXPECT_LT(CalcMeanDifference(now.ApplyMatrix(better), wanted),
              0.5 * CalcMeanDifference(now.ApplyMatrix(inks), wanted))
        << intent;
  }
}

TEST_F(ProfileTypes, TestCharts) {
  const auto calc = [&](Options options) {
    Calc(options);
    return GetColors().GetData(kClassDevice);
  };
  // Neither DCSDataType nor measurements are set, so this also tests the CMYK default. No order is
  // set either, which makes this chart the unsorted one to compare with.
  const BVMatrix chart = calc({{"ProfileType", "TestchartColors"}, {"MaxPatchCount", "300"}});
  EXPECT_EQ(profiler.GetResult().GetDeviceClass(), FourCC("nmcl"));
  EXPECT_EQ(chart.GetType(), kColorCMYK);
  EXPECT_GT(chart.GetCols(), 200);
  EXPECT_LE(chart.GetCols(), 300);
  // The small letter in random is deliberate: the names of orders are compared without regard to
  // case. The repeated calculation with unchanged options has to give the same sequence.
  for (const char* order : {"random", "Strips"}) {
    const BVMatrix mixed = calc({{"Order", order}});
    EXPECT_EQ(mixed.GetCols(), chart.GetCols()) << order;
    EXPECT_FALSE(mixed == chart) << order;
    EXPECT_TRUE(mixed == calc({})) << order;
  }
  // RGB has to replace the CMYK that the first calculation stored as an option.
  const BVMatrix ramps = calc({{"TestchartType", "Linearization"}, {"DCSDataType", "RGB"}});
  EXPECT_EQ(ramps.GetType(), kColorRGB);
  // Without a number of patches it is a usual one.
  EXPECT_GT(calc({{"MaxPatchCount", ""}}).GetCols(), 50);
  profiler.SetOption("DCSDataType", "Lab");
  EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile());
  // The device type is made valid again, so that the next error can come from the name of the
  // chart alone: that one is compared with regard to case.
  SetOptions({{"DCSDataType", "RGB"}});
  profiler.SetOption("TestchartType", "profiling");
  EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile());
}

// The inks that are left are treated in the order of CMYK, too.
TEST(ProfilerTypes, ChosenInksMayStandAnywhere) {
  constexpr i32 kYellow = 3;
  // The letters give the channels: K is 0, C is 1, M is 2, Y is 3 and O is 4. The active channels
  // 0 to 3 therefore leave out the orange.
  const BVPtr<BVTrafo> press = BVNew<TestPressOfInks>("KCMYO");
  BVTNRProfiler profiler;
  profiler.SetTrafo(press.Get());
  for (const char* grid : {"GridA2B0", "GridA2B1", "GridB2A0", "GridB2A1"}) {
    profiler.SetOption(grid, "9");
  }
  // The tables of intent 2 are not examined here, so two grid points are enough for them.
  profiler.SetOption("GridA2B2", "2");
  profiler.SetOption("GridB2A2", "2");
  profiler.SetOption("ChannelsActive", "0 1 2 3");
  profiler.CalcProfile();
  const BVMatrix printed = profiler.GetResult()
                               .GetInverseTrafo(kIntentPerceptual)
                               ->ApplyMatrix(MakeGridPatches(kColorLab, 9));
  // Somewhere in the Lab grid yellow has to be used almost fully, and orange nowhere. Mistaking
  // the channels for CMYK would treat yellow as black.
  EXPECT_GT(printed.GetRow(kYellow).GetMax(), 95);
  EXPECT_LT(printed.GetRow(4).GetMax(), 1e-6);
  // Cyan, magenta, yellow and black stand in channels 1, 2, 3 and 0, followed by orange in 4.
  EXPECT_STREQ(profiler.GetOption("ChannelOrder(Auto)").CStr(), "1 2 3 0 4");
}

TEST(ProfilerTypes, FewInksStayOff) {
  constexpr double kTolerance = 2;
  const struct {
    const char *letters, *active;
    // In both cases black is the last letter. With MK just channel 1 is active, so magenta,
    // channel 0, is off; with CMK channels 0 and 2 leave magenta, channel 1, off.
    i32 off;
  } kCases[] = {{"MK", "1", 0}, {"CMK", "0 2", 1}};
  for (const auto& [letters, active, off] : kCases) {
    const BVPtr<BVTrafo> press = BVNew<TestPressOfInks>(letters);
    const i32 inks = press->GetSrcDim(), black = inks - 1;
    BVTNRProfiler profiler;
    profiler.SetTrafo(press.Get());
    profiler.SetOption("ProfileSize", "-1");
    profiler.SetOption("ChannelsActive", active);
    profiler.CalcProfile();
    const BVICCProfile& profile = profiler.GetResult();
    for (const i32 intent : {kIntentPerceptual, kIntentRelative, kIntentSaturation}) {
      const BVMatrix printed =
          profile.GetInverseTrafo(intent)->ApplyMatrix(MakeGridPatches(kColorLab, 9));
      // The maximum over the whole grid is taken, so a single colour that uses the ink switched
      // off is enough to fail. The check of black keeps a table without any ink from passing.
      EXPECT_LT(printed.GetRow(off).GetMax(), 1e-6) << letters << " " << intent;
      EXPECT_GT(printed.GetRow(black).GetMax(), 95) << letters << " " << intent;
    }
    BVVector gray = BVColors::GetWhite(press->GetSrcType());
    gray[black] = 50;
    const BVVector color = profile.GetForwardTrafo(kIntentRelative)->Apply(gray);
    // A black of 50 goes to its colour and back. As the other inks are off, there is no other
    // separation to excuse a different black.
    EXPECT_NEAR(profile.GetInverseTrafo(kIntentRelative)->Apply(color)[black], 50, kTolerance);
  }
}

}  // namespace
