/*
 * Exercises BVTNRProfiler from its option strings through to finished ICC profiles. The tests of
 * options, grid sizes and colorants ask the profiler directly, while the others hand device values
 * and measured colours to SetData, run CalcProfile and then examine the tags, header and
 * transforms of GetResult. Measurements mostly come from a simulated press, so a profile is judged
 * by how far its transforms stray from that press. The tests on renewal pass one profiler's result
 * to another as RefProfile and check which settings come along and which stay behind.
 */
#include "profiler/calc/Profiler.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "chart/generate/PatchSetGenerator.h"
#include "chart/model/ColorChart.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "device/model/Press_test.h"
#include "icc/profile/ProfileInks.h"
#include "icc/profile/ProfileSettings.h"
#include "icc/tag/ICCColorTags.h"

namespace {

// A code of 3 is a complaint and not a refusal: the value is kept all the same, and "inktotal"
// reads back "300" after it. Names and values are matched with case, so "ProfileType" takes
// "Printer" and complains about "printer".
TEST(Profiler, OptionsAreCheckedAndStored) {
  const struct {
    const char *key, *value;
    i32 code;
    // Null means that the option is found again under the name and with the value it was set with.
    // Only the old spellings fill these in: "Adaption" is stored as "Adaptation".
    const char* storedKey = nullptr;
    const char* storedValue = nullptr;
  } kCases[] = {
      {"InkTotal", "300", 0},
      {"LinearizationTVIChannel7", "x", 0},
      {"inktotal", "300", 3},
      {"ProfileType", "Printer", 0},
      {"ProfileType", "printer", 3},
      {"ProfileType", "Adaption", 0, "ProfileType", "Adaptation"},
      {"Adaption", "1", 3, "Adaptation", "1"},
      {"AdaptionType", "CAT02", 0, "AdaptationType", "CAT02"},
      {"DLOptimizationMode", "2", 0, "OOGMethod", "2"},
      {"DLSaveInk", "1", 0, "DLReplaceCMY", "1"},
      {"BlackGeneration", "GCR", 0},
      {"BlackGeneration", "-2,5", 0},
      {"BlackGeneration", "RefProfile", 0},
      {"BlackGeneration", "0", 3},
      {"BlackGeneration", "gcr", 3},
      {"ChannelInfo12", "Orange", 0},
      {"DstChannelInfo0", "Orange", 0},
      {"SmoothAmount", "5", 3},
  };
  for (const auto& c : kCases) {
    // Each case gets its own profiler, as several rows write the same key and an earlier value
    // could answer for a later one.
    BVTNRProfiler profiler;
    EXPECT_EQ(profiler.SetOption(c.key, c.value), c.code) << c.key;
    const char* key = c.storedKey ? c.storedKey : c.key;
    EXPECT_STREQ(profiler.GetOption(key).CStr(), c.storedValue ? c.storedValue : c.value);
  }
}

// The second argument of GetOption answers only while nothing is stored, and with true as the
// third it is stored as well. That is why the later call with "400" still reads "300".
TEST(Profiler, Defaults) {
  BVTNRProfiler profiler;
  EXPECT_STREQ(profiler.GetOption("InkTotal", "400").CStr(), "400");
  EXPECT_STREQ(profiler.GetOption("InkTotal").CStr(), "");
  EXPECT_STREQ(profiler.GetOption("InkTotal", "300", true).CStr(), "300");
  EXPECT_STREQ(profiler.GetOption("InkTotal", "400").CStr(), "300");
  // An empty string clears an option: the default counts again afterwards.
  profiler.SetOption("InkTotal", "");
  EXPECT_STREQ(profiler.GetOption("InkTotal", "400").CStr(), "400");
  // An old name reads what its new one holds.
  profiler.SetOption("OptimizationMode", "2");
  EXPECT_STREQ(profiler.GetOption("OptimizationMode").CStr(), "2");
  EXPECT_STREQ(profiler.GetOption("OOGMethod").CStr(), "2");
  EXPECT_STREQ(profiler.GetOption("DLSaveInk").CStr(), "");
}

// "TargetProfile" is no option that takes a profile and gives 3. Setting the same profile twice is
// allowed, and the option read as text shows a fixed word instead of a path.
TEST(Profiler, HoldsProfiles) {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  BVTNRProfiler profiler;
  EXPECT_EQ(profiler.SetOptionProfile("TargetProfile", profile.Get()), 3);
  EXPECT_EQ(profiler.SetOptionProfile("SrcProfile", profile.Get()), 0);
  EXPECT_EQ(profiler.SetOptionProfile("SrcProfile", profile.Get()), 0);
  EXPECT_STREQ(profiler.GetOption("SrcProfile").CStr(), "BVICCProfileRef");
}

TEST(Profiler, UnknownTypes) {
  BVTNRProfiler profiler;
  // The code returned here is ignored on purpose: an unknown type raises its error in CalcProfile,
  // not when the option is set.
  profiler.SetOption("ProfileType", "Nothing");
  EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile());
}

// The options are taken without a check of their result, and CalcProfile has to raise the error. A
// ChannelOrder must name each of the four channels once from 0 to 3, so a repeated 0, a huge index
// and a negative one all fail. A grid of 100 for four inks would need 100^4, or 100 million,
// nodes.
TEST(Profiler, ImpossibleSettingsEndAtOnce) {
  const struct {
    std::initializer_list<std::pair<const char*, const char*>> options;
    i32 code;
  } kCases[] = {
      {{{"GridB2A1", "256"}}, BVError::OutOfRange},
      {{{"GridA2B0", "100"}}, BVError::OutOfRange},
      {{{"ChannelOrder", "0 0 1 2"}}, BVError::ArgErr},
      {{{"ChannelOrder", "0 1 2 2000000000"}}, BVError::ArgErr},
      {{{"ChannelOrder", "0 1 -2 3"}}, BVError::ArgErr},
      {{{"ProfileType", "Correction"}, {"CorrectionTemperature", "-5000"}}, BVError::ArgErr},
  };
  // Two steps for each of four inks make 2^4 = 16 patches.
  const BVMatrix device = MakeGridPatches(kColorCMYK, 2);
  const BVMatrix measured = ConvertColors(kColorLab, device);
  for (const auto& [options, code] : kCases) {
    BVTNRProfiler profiler;
    profiler.SetData(device, measured);
    for (const auto& [key, value] : options) profiler.SetOption(key, value);
    // The message shows the value of the first option only, so the row with two options reports
    // itself as "Correction".
    EXPECT_ERROR(code, profiler.CalcProfile()) << options.begin()->second;
  }
  // Colours without device values, the other way round, and only some of the colours.
  for (const char* type : {"Printer", "Input", "Monitor"}) {
    BVTNRProfiler profiler;
    profiler.SetOption("ProfileType", type);
    profiler.SetData(measured, measured);
    EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile()) << type;
    profiler.SetData(device, device);
    EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile()) << type;
    // 15 colours stand against 16 patches here. One profiler serves all three charts, so a failed
    // calculation must not hinder the next SetData.
    profiler.SetData(device, BVMatrix(3, device.GetCols() - 1, kColorLab));
    EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile()) << type;
  }
}

// The base supplies the folder, and Put writes a text file into it and gives back its path.
class ProfilerFiles : public TestFolder {};

TEST_F(ProfilerFiles, Options) {
  const BVFileSpec file((folder + "options.txt").c_str());
  BVTNRProfiler first, second;
  first.SetOption("InkTotal", "310");
  first.ExportOptions(file);
  second.SetOption("InkTotal", "400");
  second.SetOption("BlackStart", "10");
  // An import merges: what the file names replaces the old value, here 310 for 400, and
  // BlackStart, which it does not name, keeps its 10.
  second.ImportOptions(file);
  EXPECT_STREQ(second.GetOption("InkTotal").CStr(), "310");
  EXPECT_STREQ(second.GetOption("BlackStart").CStr(), "10");
  // Settings of old hosts.
  Put("options.txt", "AdaptionType = CAT02\nDLOptimizationMode = 2\nDLSaveInk = 50\n");
  second.ImportOptions(file);
  EXPECT_STREQ(second.GetOption("AdaptationType").CStr(), "CAT02");
  EXPECT_STREQ(second.GetOption("OOGMethod").CStr(), "2");
  EXPECT_STREQ(second.GetOption("DLReplaceCMY").CStr(), "50");
  // An empty file specification is passed over without an error, unlike a path that cannot be
  // opened.
  second.ImportOptions(BVFileSpec());
  EXPECT_ERROR(BVError::FileNotOpen, second.ImportOptions(BVFileSpec("/nowhere/options.txt")));
}

TEST(Profiler, GridSizes) {
  const struct {
    const char* size;
    // In the order of the array "found" below: the three A2B tables, the three B2A tables, then
    // the gamut table. Both lists must change together.
    i32 sizes[7];
  } kCases[] = {
      {"1", {11, 11, 11, 17, 17, 17, 17}},  {"2", {13, 13, 11, 33, 33, 17, 33}},
      {"3", {17, 25, 17, 33, 65, 33, 65}},  {"-3", {17, 3, 3, 33, 5, 5, 5}},
      {"-9", {11, 11, 11, 17, 17, 17, 17}}, {"99", {25, 25, 25, 65, 65, 65, 65}},
  };
  // A size of "-3" keeps the 17 and 33 of "3" for the first table of each direction and shrinks
  // the others to 3 and 5. Values out of range still give usable sizes: "-9" equals "1", and "99"
  // gives 25 and 65 throughout.
  for (const auto& [size, expected] : kCases) {
    BVTNRProfiler profiler;
    profiler.SetOption("ProfileSize", size);
    const auto s = profiler.GetGridSizes(kColorCMYK);
    const i32 found[] = {s.a2b0, s.a2b1, s.a2b2, s.b2a0, s.b2a1, s.b2a2, s.gamut};
    for (i32 i = 0; i < 7; ++i) EXPECT_EQ(found[i], expected[i]) << size << " " << i;
  }
  BVTNRProfiler profiler;
  // A grid of one point is ignored and the usual 11 stays, while 21 is taken as it is. Setting one
  // table does not touch the others, so the gamut table keeps 17.
  profiler.SetOption("GridA2B0", "1");
  profiler.SetOption("GridB2A1", "21");
  EXPECT_EQ(profiler.GetGridSizes(kColorCMYK).a2b0, 11);
  EXPECT_EQ(profiler.GetGridSizes(kColorCMYK).b2a1, 21);
  EXPECT_EQ(profiler.GetGridSizes(kColorCMYK).gamut, 17);
  // Nodes grow with the power of the inks, so many inks get few steps: 4^8 is 65536 nodes already.
  // Leaving out ProfileSize is not the same as "1" here, which gives 3 steps, or 6561 nodes.
  const u32 eightInks = BVColors::GetNColorType(8);
  EXPECT_EQ(profiler.GetGridSizes(eightInks).a2b1, 4);
  EXPECT_EQ(profiler.GetGridSizes(BVColors::GetNColorType(9)).a2b1, 4);
  profiler.SetOption("ProfileSize", "1");
  EXPECT_EQ(profiler.GetGridSizes(eightInks).a2b1, 3);
}

TEST(Profiler, ConnectionSpaceAndLab) {
  BVTNRProfiler profiler;
  BVMatrix device(1, 2, kColorGray), lab(3, 2, kColorLab);
  device.At(0, 1) = 100;
  lab.SetColumn(0, BVVector(3, kColorLab, 90, 0, 0));
  // The second colour is still L 0 and so darker than the first with its 90, which recommends Lab.
  EXPECT_EQ(profiler.GetRecommendedPCS(device, lab), kColorLab);
  // Now the device value 100 is lighter than 0, with 95 against 90, and XYZ is recommended
  // instead.
  lab.SetColumn(1, BVVector(3, kColorLab, 95, 0, 0));
  EXPECT_EQ(profiler.GetRecommendedPCS(device, lab), kColorXYZ);
  // A name in PCSType goes before the data. Even an unknown one gives Lab, although these data
  // alone gave XYZ.
  for (const auto& [name, type] : {std::pair("Lab", kColorLab), std::pair("XYZ", kColorXYZ),
                                   std::pair("nothing", kColorLab)}) {
    profiler.SetOption("PCSType", name);
    EXPECT_EQ(profiler.GetRecommendedPCS(device, lab), type) << name;
  }
  // A single number is the b part with L and a at zero; three numbers are taken in order. An
  // option that is not set gives a vector of dimension 0, which can be told from a correction of
  // zero.
  profiler.SetOption("GrayCorrection", "2");
  EXPECT_EQ(profiler.GetOptionLab("GrayCorrection"), BVVector::Of(0, 0, 2));
  profiler.SetOption("GrayCorrection", "1 2 3");
  EXPECT_EQ(profiler.GetOptionLab("GrayCorrection"), BVVector::Of(1, 2, 3));
  EXPECT_EQ(profiler.GetOptionLab("PerceptualGrayCorrection").GetDim(), 0);
}

TEST(Profiler, ProfilesBehindOptions) {
  BVTNRProfiler profiler;
  // The path is relative, so the tests have to run in the folder that holds "tests".
  profiler.SetOption("SrcProfile", "tests/data/icc/printer.icc");
  EXPECT_EQ(profiler.GetProfileRef("SrcProfile")->GetDeviceClass(), FourCC("prtr"));
  EXPECT_TRUE(profiler.NewProfileDataTrafo("SrcProfile", 3));
  profiler.SetOption("SrcProfile", "/nowhere/printer.icc");
  // A path that cannot be opened raises an error, while an option that is not set gives null from
  // both calls. Callers must expect either.
  EXPECT_ERROR(BVError::FileNotOpen, profiler.GetProfileRef("SrcProfile"));
  EXPECT_FALSE(profiler.GetProfileRef("DstProfile"));
  EXPECT_FALSE(profiler.NewProfileDataTrafo("DstProfile", 3));
  // Measurements as text, on paper that becomes the white of the connection space.
  TestPress press;
  const BVMatrix device = MakeGridPatches(kColorCMYK, 3);
  // This word sends the profiler to the text in DstProfileData, from which it makes the profile
  // itself. The 3^4 = 81 patches are written as IT8 and read again on the way.
  profiler.SetOption("DstProfile", "ProfileData");
  profiler.SetOption("DstProfileData", BVColorChart(device, press.ApplyMatrix(device)).WriteIT8());
  const BVVector paper(4, kColorCMYK);
  // No ink is given at all. Intent 1 is relative to the paper and must give the white of the
  // connection space; intent 3 below is absolute and must give the colour that the press itself
  // has for bare paper.
  EXPECT_LT(MaxDistance(profiler.NewProfileDataTrafo("DstProfile", 1)->Apply(paper),
                        BVColors::GetLabWhite()),
            0.1);
  const BVPtr<BVTrafo> absolute = profiler.NewProfileDataTrafo("DstProfile", 3, 5);
  EXPECT_LT(MaxDistance(absolute->Apply(paper), press.Apply(paper)), 0.1);
}

// A chart of a press, and what the profile made of it does to colours.
class PressProfiler : public BVTNRProfiler {
 public:
  // Five steps of four inks make 625 patches. The press is declared last in the class but is built
  // before this body runs, so it can be applied here.
  PressProfiler() {
    const BVMatrix device = MakeGridPatches(kColorCMYK, 5);
    SetData(device, press.ApplyMatrix(device));
    for (const char* table :
         {"GridA2B0", "GridA2B1", "GridA2B2", "GridB2A0", "GridB2A1", "GridB2A2", "GridGamut"}) {
      // A table size set by name goes before ProfileSize. Tests that want another source for the
      // size must first empty the option again.
      SetOption(table, "9");
    }
  }
  // Mean CIEDE2000 between the forward tables and the press on random patches, so it needs a
  // finished CalcProfile. Intent 3 is absolute and keeps the paper colour in, as the press does.
  // It compares with this object's own press only.
  double CalcDifference(i32 intent = 3) {
    const BVMatrix device = MakeRandomPatches(kColorCMYK, 100, 0, 5);
    const BVMatrix found = GetResult().GetForwardTrafo(intent)->ApplyMatrix(device);
    return BVColorDifference(kDeltaE2000).CalcDeltas(found, press.ApplyMatrix(device)).GetMean();
  }

  TestPress press;
};

TEST(Profiler, PrinterProfile) {
  PressProfiler profiler;
  for (const auto& [key, value] :
       {std::pair("InkTotal", "300"), std::pair("Copyright", "Us"),
        std::pair("Manufacturer", "abc"), std::pair("Flags", "3"),
        std::pair("Attributes1", "4294967295"), std::pair("ProfileInfo", "Hello"),
        std::pair("Rendering", "2"), std::pair("SaveProfilerData", "15")}) {
    EXPECT_EQ(profiler.SetOption(key, value), 0) << key;
  }
  profiler.CalcProfile();
  EXPECT_LT(profiler.CalcDifference(), 1.5);
  const BVICCProfile& profile = profiler.GetResult();
  const BVICCHeader& header = profile.GetHeader();
  EXPECT_EQ(header.deviceClass, FourCC("prtr"));
  EXPECT_EQ(header.colorSpace, kColorCMYK);
  // Version 2.4, which is what comes out when no ProfileFormat is set.
  EXPECT_EQ(header.version, 0x02400000u);
  // Signatures have four characters, so "abc" is filled up with a space.
  EXPECT_EQ(header.manufacturer, FourCC("abc "));
  EXPECT_EQ(header.flags, 3u);
  // 4294967295 is 2^32 - 1, which does not fit a signed 32-bit number; all bits must survive the
  // way from text to header.
  EXPECT_EQ(header.attributes[1], 0xFFFFFFFFu);
  EXPECT_EQ(header.renderingIntent, 2u);
  EXPECT_STREQ(profile.GetText(FourCC("cprt")).CStr(), "Us");
  EXPECT_STREQ(profile.GetName().CStr(), "Untitled.icc");
  EXPECT_STREQ(profile.GetText(FourCC("info")).CStr(), "Hello");
  // The measured chart goes into the profile as text and can be read back whole, with its 5^4 =
  // 625 patches.
  EXPECT_EQ(BVColorChart(profile.GetText(FourCC("targ"))).GetData(kColorCMYK).GetCols(), 625);
  EXPECT_TRUE(profile.FindTag(FourCC("trg2")));
  for (const u32 tag : {FourCC("A2B0"), FourCC("A2B1"), FourCC("A2B2"), FourCC("B2A0"),
                        FourCC("B2A1"), FourCC("B2A2"), FourCC("gamt"), FourCC("wtpt")}) {
    EXPECT_TRUE(profile.FindTag(tag)) << tag;
  }
  const BVMatrix inks = profile.GetInverseTrafo(0)->ApplyMatrix(MakeGridPatches(kColorLab, 5));
  // The limit is 300, and 3 more are allowed to the interpolated tables. The 125 colours span Lab,
  // so many of them lie outside of what the press can print.
  for (i32 i = 0; i < inks.GetCols(); ++i) EXPECT_LT(inks.GetColumn(i).GetSum(), 303);

  // What the profile tells of its making.
  const BVPtr<BVDataBase> settings = GetProfileSettings(profile);
  EXPECT_STREQ(settings->GetString("ProfileType").CStr(), "Printer");
  EXPECT_STREQ(settings->GetString("InkTotal").CStr(), "300");
  EXPECT_FALSE(settings->GetString("ProfilerVersion").IsEmpty());
  // The settings leave out these keys: ProfileInfo was set above and has its own tag, yet it must
  // not appear among them.
  for (const char* key : {"ProfileInfo", ".LastBlackPoint", "DCSData"}) {
    EXPECT_FALSE(settings->HasKey(key)) << key;
  }
  EXPECT_FALSE(profile.FindTag(FourCC("evts")));

  // A second profiler does as the first one did.
  BVTNRProfiler other;
  other.ImportProfileSeparation(profile);
  // No line of this test sets BlackGeneration, and still the second profiler ends up with a
  // definite "GCR".
  EXPECT_STREQ(other.GetOption("BlackGeneration").CStr(), "GCR");
  EXPECT_STREQ(other.GetOption("InkTotal").CStr(), "300");
}

TEST(Profiler, WaysToAPrinterProfile) {
  const struct {
    const char *key, *value;
    u32 space = kColorCMYK;
    double difference = 1.5;  // from the press
  } kCases[] = {
      {"ProfileFormat", "4"},
      {"ChannelOrder", "1 0 2 3"},
      {"BlackGeneration", "None", FourCC("4CLR")},
      {"PCSType", "XYZ"},
      {"WorkingSpace", "RGB", kColorRGB, 100},
  };
  for (const auto& c : kCases) {
    PressProfiler profiler;
    profiler.SetOption(c.key, c.value);
    profiler.CalcProfile();
    EXPECT_EQ(profiler.GetResult().GetColorSpace(), c.space) << c.key;
    // CalcDifference feeds in CMYK patches, so the rows that end in 4CLR or RGB are left out of
    // it. They are checked by the round trip below alone.
    if (c.space == kColorCMYK) {
      EXPECT_LT(profiler.CalcDifference(), c.difference) << c.key;
    }
    // Gray goes from Lab to device values and back through the same intent. The result is
    // converted to Lab before the distance is taken, because one row makes XYZ the connection
    // space.
    const BVPtr<BVTrafo> there = profiler.GetResult().GetInverseTrafo(1);
    const BVPtr<BVTrafo> back = profiler.GetResult().GetForwardTrafo(1);
    const BVVector gray(3, kColorLab, 50, 0, 0);
    EXPECT_LT(MaxDistance(ConvertColor(kColorLab, back->Apply(there->Apply(gray))), gray), 2)
        << c.key;
  }
  PressProfiler profiler;
  profiler.SetOption("WorkingSpace", "Lab");
  // Lab is no device space to work in, and that too only shows in the calculation.
  EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile());
}

TEST(Profiler, NewProfileOfAnOldOne) {
  PressProfiler first;
  first.SetOption("InkTotal", "290");
  first.CalcProfile();
  // The press prints darker now, and few patches tell.
  const BVPtr<BVTrafo> now = BVNew<TestPress>(4, 0.72);
  // 81 patches against the 625 of the first profile: alone they would tell much less of the press.
  const BVMatrix device = MakeGridPatches(kColorCMYK, 3);
  // CalcDifference would compare with the press inside each profiler, which is the old one, so
  // this measures both against the press as it is now.
  const auto calcDifference = [&](BVTNRProfiler& profiler) {
    const BVMatrix colors = MakeRandomPatches(kColorCMYK, 100, 0, 5);
    return BVColorDifference(kDeltaE2000)
        .CalcDeltas(profiler.GetResult().GetForwardTrafo(3)->ApplyMatrix(colors),
                    now->ApplyMatrix(colors))
        .GetMean();
  };
  PressProfiler second;
  second.SetData(device, now->ApplyMatrix(device));
  // The pointer made here ends with the statement, so the profiler itself has to keep the profile
  // until CalcProfile.
  second.SetOptionProfile("RefProfile", BVNew<BVICCProfile>(first.GetResult()).Get());
  second.CalcProfile();
  EXPECT_LT(calcDifference(second), 0.7 * calcDifference(first));
  // Nobody set this on the second profiler; it came from the settings inside the old profile.
  EXPECT_STREQ(second.GetOption("InkTotal").CStr(), "290");
  // The old press is no model for other measurements.
  second.SetOptionProfile("RefProfile", nullptr);
  second.SetOption("RefProfile", "");
  const BVMatrix chart = MakeGridPatches(kColorCMYK, 5);
  second.SetData(chart, second.press.ApplyMatrix(chart));
  second.CalcProfile();
  EXPECT_LT(second.CalcDifference(), 1.5);
}

// Tones and mixtures that nobody measured anew are those of the old profile.
TEST(Profiler, FewPatchesRenewProfilesOfManyInks) {
  TestPress before(6), now(6, 0.72);
  const u32 type = before.GetSrcType();
  const auto calc = [](BVTNRProfiler& profiler, const BVMatrix& device, BVTrafo& press) {
    profiler.SetData(device, press.ApplyMatrix(device));
    for (const char* table : {"GridB2A0", "GridB2A1", "GridB2A2"}) profiler.SetOption(table, "5");
    profiler.CalcProfile();
  };
  const auto calcDifference = [&](const BVTNRProfiler& profiler) {
    const BVMatrix colors = MakeRandomPatches(type, 200, kFourInksAtMost, 5);
    return BVColorDifference(kDeltaE2000)
        .CalcDeltas(profiler.GetResult().GetForwardTrafo(3)->ApplyMatrix(colors),
                    now.ApplyMatrix(colors))
        .GetMean();
  };
  BVTNRProfiler first, second;
  calc(first, BVPatchSetGenerator().MakeProfilingPatches(type, 900, 900), before);
  second.SetOptionProfile("RefProfile", BVNew<BVICCProfile>(first.GetResult()).Get());
  // Ramps hold one ink at a time, so the colours of mixtures can only come from the old profile,
  // corrected by what the ramps show.
  calc(second, MakeChannelRampPatches(type, 3, 0), now);
  // A second profile that ignored the ramps would be about as far off as the first and miss the
  // factor of 0.8.
  EXPECT_LT(calcDifference(second), 0.8 * calcDifference(first));
}

// What nobody chose anew is as in the old profile, but for what once was the only way.
TEST(Profiler, NewProfileSeparatesAsTheOldOne) {
  PressProfiler first;
  first.CalcProfile();
  const BVPtr<BVICCProfile> old = BVNew<BVICCProfile>(first.GetResult());
  // This rewrites the settings in the shared old profile, so each renewal sees what the settings
  // hold at that moment, not what an earlier one saw.
  const auto renew = [&](const BVDataBase& settings, BVTNRProfiler& profiler) {
    SetProfileSettings(*old, settings, false);
    profiler.SetOptionProfile("RefProfile", old.Get());
    profiler.CalcProfile();
  };
  BVDataBase settings;
  settings.SetString("Exceptions", "5");
  settings.SetString("ClipMinOutValues", ".04");
  settings.SetString("MeasurementScaling", "13655");
  settings.SetString("MultiColorGeneration", "0");
  settings.SetString("GridB2A0", "5");
  PressProfiler second;
  // The constructor has set "9", which would count as chosen. Only when it is empty can the old
  // profile's "5" come in.
  second.SetOption("GridB2A0", "");
  renew(settings, second);
  for (const char* key : {"Exceptions", "ClipMinOutValues", "GridB2A0"}) {
    EXPECT_STREQ(second.GetOption(key).CStr(), settings.GetString(key).CStr()) << key;
  }
  // A "0" without its "-Auto" key is not taken over. With the key present, further down, the same
  // "0" is.
  EXPECT_STREQ(second.GetOption("MultiColorGeneration").CStr(), "");
  settings.SetString("MultiColorGeneration-Auto", "0");  // somebody chose it
  PressProfiler third;
  renew(settings, third);
  EXPECT_STREQ(third.GetOption("MultiColorGeneration").CStr(), "0");
  // It would make the new one ignore its chart.
  EXPECT_STREQ(second.GetOption("MeasurementScaling").CStr(), "");
  PressProfiler sized;
  sized.SetOption("GridB2A0", "");
  // A ProfileSize chosen anew also keeps the old size of single tables out; otherwise the "5"
  // would win over it.
  sized.SetOption("ProfileSize", "1");
  renew(settings, sized);
  EXPECT_STREQ(sized.GetOption("GridB2A0").CStr(), "");
}

// Charts of four unnamed inks are CMYK where the old profile says so.
TEST(Profiler, NewChartIsReadAsTheOldOne) {
  PressProfiler first;
  first.SetOption("DCSDataType", "CMYK");
  first.CalcProfile();
  const BVPtr<BVICCProfile> old = BVNew<BVICCProfile>(first.GetResult());
  PressProfiler second;
  BVMatrix device = MakeGridPatches(kColorCMYK, 5);
  const BVMatrix measured = second.press.ApplyMatrix(device);
  // Only the label changes, after the press has been applied to the CMYK values; the numbers stay
  // as they are.
  device.SetType(FourCC("4CLR"));
  second.SetData(device, measured);
  second.SetOptionProfile("RefProfile", old.Get());
  second.CalcProfile();
  // The chart says 4CLR and nothing was set on this profiler, so CMYK can only come from the old
  // profile.
  EXPECT_EQ(second.GetResult().GetHeader().colorSpace, kColorCMYK);
  EXPECT_LT(second.CalcDifference(), 1.5);
}

// From full colours to black, black ink comes in steadily, and nothing gets lighter again.
TEST(Profiler, DeepGradientsOfSevenInksAreSmooth) {
  TestPress press(7);
  const BVMatrix device = BVPatchSetGenerator().MakeProfilingPatches(press.GetSrcType(), 900, 900);
  BVTNRProfiler profiler;
  profiler.SetData(device, press.ApplyMatrix(device));
  profiler.SetOption("InkTotal", "300");
  profiler.SetOption("ProfileSize", "1");
  profiler.CalcProfile();
  const BVPtr<BVTrafo> toInks = profiler.GetResult().GetInverseTrafo(kIntentRelative);
  for (i32 hue = 0; hue < 36; ++hue) {
    // Steps of 10 degrees, so 36 of them go once round the hue circle.
    const double angle = hue * M_PI / 18;
    double black = 0, darkest = 100;
    // Runs from L 40 with chroma 100 down to black; halfway, at i = 16, it is L 20 with chroma 50.
    for (i32 i = 32; i >= 0; --i) {
      const double part = i / 32.0, chroma = 100 * part;
      const BVVector inks = toInks->Apply(
          BVVector(3, kColorLab, 40 * part, chroma * std::cos(angle), chroma * std::sin(angle)));
      // Black is compared with the most seen so far on this gradient, not with the step before, so
      // small losses cannot add up unseen. Less than 3 may be lost.
      EXPECT_GT(inks[3], black - 3) << hue << " " << i;
      black = std::max(black, inks[3]);
      // The lightness is that of the press for these inks, not what the profile claims for them.
      const double lightness = press.Apply(inks)[0];
      EXPECT_LT(lightness, darkest + 0.5) << hue << " " << i;
      darkest = std::min(darkest, lightness);
    }
  }
}

// The profile of a press may come from anybody.
TEST_F(ProfilerFiles, StrangersOnlyTellOfTheirPress) {
  const BVFileSpec secret(Put("secret.icc", "a line of text").c_str());
  PressProfiler first;
  first.CalcProfile();
  const BVPtr<BVICCProfile> stranger = BVNew<BVICCProfile>(first.GetResult());
  BVDataBase settings;
  settings.SetString("SaveProfiles", "1");
  settings.SetString("RefGamutProfile", secret.GetPath());
  settings.SetString("MultiColorGeneration", secret.GetPath());
  settings.SetString("Copyright", "Somebody else");
  settings.SetString("InkTotal", "250");
  SetProfileSettings(*stranger, settings, false);

  PressProfiler profiler;
  profiler.SetOptionProfile("RefProfile", stranger.Get());
  profiler.CalcProfile();
  EXPECT_STREQ(profiler.GetOption("InkTotal").CStr(), "250");
  EXPECT_FALSE(profiler.GetResult().FindTag(FourCC("PSRC")));
  EXPECT_LT(profiler.GetResult().GetText(FourCC("cprt")).Find("Somebody"), 0);
  // Not even the host embeds what is no profile.
  profiler.SetOption("SaveProfiles", "1");
  // The host may name any path itself, but the file holds plain text. The calculation goes through
  // and the tag is left out.
  profiler.SetOption("RefGamutProfile", secret.GetPath());
  profiler.CalcProfile();
  EXPECT_FALSE(profiler.GetResult().FindTag(FourCC("PSRC")));
  // With a real profile the tag does appear, which shows that the checks above did not pass merely
  // because SaveProfiles has no effect.
  profiler.SetOptionProfile("RefGamutProfile", stranger.Get());
  profiler.CalcProfile();
  EXPECT_TRUE(profiler.GetResult().FindTag(FourCC("PSRC")));
}

TEST(Profiler, ProfilesTellOfTheirOwnMakingAlone) {
  PressProfiler profiler;
  // Both runs use the same profiler, first switched on and then off, so anything left over from
  // the first would show in the second.
  const auto calc = [&profiler](const char* switched) {
    profiler.SetOption("CalcProfileStatistic", switched);
    profiler.SetOption("MeasurementCorrection", switched);
    profiler.CalcProfile();
    return GetProfileSettings(profiler.GetResult())->ToText();
  };
  const BVMatrix device = MakeGridPatches(kColorCMYK, 3);
  profiler.SetOption("RefGamutProfile", "ProfileData");
  profiler.SetOption("RefGamutProfileData",
                     BVColorChart(device, profiler.press.ApplyMatrix(device)).WriteIT8());
  const BVString first = calc("1");
  EXPECT_GE(first.Find("(Avg/Max"), 0);
  // BEGIN_DATA marks the table in an IT8 text. The measurements set as RefGamutProfileData must
  // not be copied into the settings.
  EXPECT_LT(first.Find("BEGIN_DATA"), 0);
  EXPECT_TRUE(profiler.GetResult().FindTag(FourCC("evts")));
  EXPECT_LT(calc("0").Find("(Avg/Max"), 0);
  EXPECT_FALSE(profiler.GetResult().FindTag(FourCC("evts")));
}

// Without the profile that black was to come from it is as usual.
TEST(Profiler, BlackOfNoProfile) {
  PressProfiler usual, profiler;
  usual.CalcProfile();
  profiler.SetOption("InkMax", "100 100 100 100 Profile");
  // The first name is no file, the second a printer profile and not a link from inks to inks.
  // Either way the B2A0 table must equal the usual one exactly, not just nearly.
  for (const char* name : {"Profile", "tests/data/icc/printer.icc"}) {  // no link to inks either
    profiler.SetOption("BlackGeneration", name);
    profiler.CalcProfile();
    EXPECT_TRUE(profiler.GetResult()
                    .FindTag(FourCC("B2A0"))
                    ->IsSameData(*usual.GetResult().FindTag(FourCC("B2A0"))))
        << name;
  }
}

TEST(Profiler, Filters) {
  const BVVector white = BVColors::GetLabWhite(), light(3, kColorLab, 92, 0, 0);
  const auto calc = [](const BVArray<BVString>& options) {
    PressProfiler profiler;
    // Names and values alternate in the list, and a name without a value at the end would be
    // passed over.
    for (i32 i = 0; i + 1 < options.GetCount(); i += 2) {
      profiler.SetOption(options.GetAt(i), options.GetAt(i + 1));
    }
    profiler.CalcProfile();
    return BVNew<BVICCProfile>(profiler.GetResult());
  };
  // The press holds no tone below 5 %; paper stays paper.
  const auto least = calc({"ClipMinOutValues", "0.05", "ClipOutValuesMode", "256"});
  EXPECT_GT(least->GetInverseTrafo(1)->Apply(light).GetMin(), 4.5);
  EXPECT_LT(least->GetInverseTrafo(1)->Apply(white).GetMax(), 0.1);
  const auto most = calc({"ClipMaxOutValues", "0.8", "SmoothB2A0", "1", "BPCCorrection", "1"});
  EXPECT_LT(most->GetInverseTrafo(1)->ApplyMatrix(MakeGridPatches(kColorLab, 5)).GetMax(), 80.1);
  const auto input = calc({"ClipMinInValues", "0.1"});
  const BVPtr<BVTrafo> forward = input->GetForwardTrafo(1);
  // Below 10 % the input is held at one tone, so 3 % and 10 % of all inks must give the same
  // colour.
  EXPECT_LT(MaxDistance(forward->Apply(BVVector(4, kColorCMYK, 3)),
                        forward->Apply(BVVector(4, kColorCMYK, 10))),
            0.2);
}

TEST(Profiler, BlackGraysAndStatistic) {
  PressProfiler profiler;
  profiler.SetOption("Exceptions", "5");
  profiler.SetOption("CalcProfileStatistic", "1");
  profiler.CalcProfile();
  const BVVector gray =
      profiler.GetResult().GetInverseTrafo(1)->Apply(BVVector(3, kColorLab, 50, 0, 0));
  // A neutral gray is made of black here: the colour inks looked at stay under 1 while black is
  // above 20.
  EXPECT_LT(gray.GetMax(0, 2), 1);
  EXPECT_GT(gray[3], 20);
  const BVString info = GetProfileSettings(profiler.GetResult())->ToText();
  EXPECT_GE(info.Find("(Avg/Max"), 0) << info.CStr();
}

TEST_F(ProfilerFiles, SavedProfile) {
  PressProfiler profiler;
  profiler.CalcProfile();
  const BVFileSpec file((folder + "press.icc").c_str());
  profiler.SaveProfile(file);
  BVICCProfile profile;
  profile.ReadFile(file);
  // The name follows the file once saved; before that it is "Untitled.icc".
  EXPECT_STREQ(profile.GetName().CStr(), "press.icc");
  BVTNRProfiler other;
  // ImportOptions also accepts a profile and reads the settings stored in it, down to the table
  // size set by PressProfiler.
  other.ImportOptions(file);
  EXPECT_STREQ(other.GetOption("SrcType").CStr(), "CMYK");
  EXPECT_STREQ(other.GetOption("DstType").CStr(), "Lab");
  EXPECT_STREQ(other.GetOption("GridA2B0").CStr(), "9");
}

TEST(Profiler, Colorants) {
  const BVPtr<BVTrafo> press = BVNew<TestPress>(6);
  BVTNRProfiler profiler;
  // Channels count from 0, so this is the third ink. The text gives name, colour space and values;
  // the next option gives only a name, and the colour is then taken from the press.
  profiler.SetOption("ChannelInfo2", "Gold;Lab;70 5 60");
  profiler.SetOption("ChannelInfo4", "Warm red");
  BVICCProfile profile;
  profile.GetHeader().deviceClass = FourCC("prtr");
  profile.GetHeader().pcs = kColorLab;
  profile.GetHeader().colorSpace = kColorCMYK;
  profiler.CalcColorants(profile, BVTNRProfiler::kSrcColorants, press);
  // A CMYK profile gets no colorant table. The same call writes one as soon as the header names
  // the six-ink space.
  EXPECT_FALSE(profile.FindTag(FourCC("clrt")));
  profile.GetHeader().colorSpace = press->GetSrcType();
  profiler.CalcColorants(profile, BVTNRProfiler::kSrcColorants, press);
  const auto* tag = BVCast<BVColorantTableTag>(profile.FindTag(FourCC("clrt")));
  // Ends the test at once when the tag is missing, since the lines below dereference it.
  ASSERT_TRUE(tag);
  EXPECT_STREQ(tag->GetName(0).CStr(), "Cyan");
  EXPECT_STREQ(tag->GetName(2).CStr(), "Gold");
  EXPECT_LT(MaxDistance(tag->GetColor(2, kColorLab), BVVector::Of(70, 5, 60)), 0.01);
  EXPECT_STREQ(tag->GetName(4).CStr(), "Warm red");
  BVVector orange(6, press->GetSrcType());
  // Full tone of the fifth ink alone, which is the colour expected for a channel that has only a
  // name.
  orange[4] = 100;
  EXPECT_LT(MaxDistance(tag->GetColor(4, kColorLab), press->Apply(orange)), 0.01);
}

// Black text of documents goes to the ink of that name.
TEST(Profiler, TheInksOfCMYKHaveTheNamesThatDocumentsCallThem) {
  const struct {
    const char *letters, *names;
  } kPresses[] = {{"ACMYK", "Black-2 Cyan Magenta Yellow Black"},
                  {"CMYKT", "Cyan Magenta Yellow Black Black-2"},
                  {"NK", "Blue Black"}};
  for (const auto& [letters, names] : kPresses) {
    const BVPtr<BVTrafo> press = BVNew<TestPressOfInks>(letters);
    BVICCProfile profile;
    profile.GetHeader().deviceClass = FourCC("prtr");
    profile.GetHeader().pcs = kColorLab;
    profile.GetHeader().colorSpace = press->GetSrcType();
    // No ChannelInfo is set on this profiler, so the names are its own choice. In "ACMYK" the
    // extra black comes first but is still called "Black-2", and the plain name is kept for K.
    BVTNRProfiler().CalcColorants(profile, BVTNRProfiler::kSrcColorants, press);
    const BVInkColorSpace inks = GetProfileInkNames(profile, false);
    EXPECT_STREQ(BVString::Join(inks.GetChannelNames(), " ").CStr(), names);
  }
}

}  // namespace
