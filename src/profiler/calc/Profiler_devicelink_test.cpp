// Device links against the colours of the devices that they lead between.
#include <cmath>

#include "base/core/Error_test.h"
#include "base/core/Progress.h"
#include "base/platform/Platform_test.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/model/Press_test.h"
#include "device/profile/FilterICCProfile.h"
#include "device/profile/ICCProfilePrtr.h"
#include "device/profile/Version4Tables_test.h"
#include "icc/tag/ICCLutTag.h"
#include "link/DeviceLink.h"
#include "link/Profiles_test.h"
#include "math/trafo/ChannelOrderTrafo.h"
#include "profiler/calc/PressWithBlackFirst_test.h"
#include "profiler/calc/Profiler.h"

namespace {

// Builds links between devices with one profiler and judges them by colour: patches go through the
// link, and the forward trafos of both profiles turn its two ends into colours that can be
// compared. The fixture holds that profiler and presets the type DeviceLink and the press file as
// destination; tests add options, which stay set until they are overwritten, also from one round
// of a loop to the next. CalcProfile() has to run after the last change of options and before
// GetResult() is read. Further tests cover links out of pairs of colours, corrections by a print,
// progress and errors.
class DeviceLinks : public testing::Test {
 protected:
  // GTEST_SKIP() returns from here before any option is set, and GoogleTest then leaves out the
  // body of the test, so the tests below can read the profile files without asking again.
  void SetUp() override {
    if (!HasProfiles()) GTEST_SKIP() << "the profiles of Debian's packages are missing";
    profiler.SetOption("ProfileType", "DeviceLink");
    profiler.SetOption("DstProfile", kPressFile.GetPath());
  }
  // Sets the options in the order of the list and clears none, so a test that needs an option
  // empty again has to pass an empty string for it.
  void SetOptions(std::initializer_list<std::pair<const char*, const char*>> options) {
    for (const auto& [key, value] : options) profiler.SetOption(key, value);
  }
  // The profile is gone when this returns and callers go on using the trafo, so the trafo must not
  // need the profile any more.
  static BVPtr<BVTrafo> GetColors(const BVFileSpec& file, i32 intent) {
    BVICCProfile profile;
    profile.ReadFile(file);
    return profile.GetForwardTrafo(intent);
  }

  BVTNRProfiler profiler;
};

// The press file is source and destination here, so a link should leave each printable colour as
// it was, whatever way of linking DLType chooses.
TEST_F(DeviceLinks, KeepColoursThatCanBePrinted) {
  SetOptions({{"SrcProfile", kPressFile.GetPath().CStr()}, {"Rendering", "1"}});
  for (const char* type : {"0", "1", "6", "9"}) {
    profiler.SetOption("DLType", type);
    profiler.CalcProfile();
    const BVICCProfile& link = profiler.GetResult();
    EXPECT_EQ(link.GetDeviceClass(), FourCC("link"));
    EXPECT_EQ(link.GetPCS(), kColorCMYK);
    EXPECT_TRUE(link.FindTag(FourCC("pseq")));
    const BVPtr<BVTrafo> colors = GetColors(kPressFile, 1);
    // Scaled so that an ink of 100 becomes 60 and four full inks total 240 instead of 400. Heavier
    // patches might not be printable and would fail for their ink rather than for the link.
    const BVMatrix patches = MakeRandomPatches(kColorCMYK, 200, 0, 5) * 0.6;
    const BVMatrix result = link.GetForwardTrafo(0)->ApplyMatrix(patches);
    // Both sides pass through the same trafo, so the link may change the inks as long as the
    // colour stays. The limit is for the mean, and a single patch may be further off.
    EXPECT_LT(BVColorDifference(kDeltaE2000)
                  .CalcDeltas(colors->ApplyMatrix(patches), colors->ApplyMatrix(result))
                  .GetMean(),
              1)
        << type;
  }
}

// That of CMYK with orange, whose tables never print orange.
BVPtr<BVICCProfile> NewProfileWithoutOrange() {
  TestPressOfInks press("CMYKO");
  const BVPtr<BVICCProfilePrtr> profile = BVNew<BVICCProfilePrtr>();
  profile->GetHeader().pcs = kColorLab;
  // Small grids keep the test quick. Tables that are not named here keep the default sizes of the
  // struct.
  profile->CalcPrtrTables(&press, {.a2b0 = 7, .a2b1 = 7, .b2a0 = 9, .b2a1 = 9});
  // Both tables that were given a size above are emptied, so that neither rendering leads to
  // orange.
  for (const u32 signature : {FourCC("B2A0"), FourCC("B2A1")}) {
    auto* const table = BVCast<BVICCLutTag>(profile->FindTag(signature));
    u16* const grid = static_cast<u16*>(table->EditTable(BVICCLutTag::kGrid));
    // The five inks of a grid point lie side by side, so ink 4 of point i is at 5 * i + 4: entries
    // 4, 9, 14 and so on. The count is of points, not of entries.
    for (i64 i = 0; i < table->GetShape().GetGridPointCount(); ++i) grid[5 * i + 4] = 0;
  }
  return profile;
}

// Row 4 is orange and row 0 is cyan in the order CMYKO. Orange has to be exactly 0 over a grid of
// the whole RGB cube, as even a trace would show that the link had searched for inks by itself.
void ExpectNoOrange(BVTrafo& link) {
  const BVMatrix printed = link.ApplyMatrix(MakeGridPatches(kColorRGB, 9));
  EXPECT_EQ(printed.GetRow(4).GetMax(), 0);
  // A link that prints nothing at all would pass the line above, so cyan must come near its full
  // tone.
  EXPECT_GT(printed.GetRow(0).GetMax(), 90);
}

TEST_F(DeviceLinks, PrintNoInkThatTheProfileNeverPrints) {
  const BVPtr<BVICCProfile> press = NewProfileWithoutOrange();
  // Takes the place of the press file that SetUp() has set as destination.
  profiler.SetOptionProfile("DstProfile", press.Get());
  SetOptions({{"SrcProfile", kScreenFile.GetPath().CStr()}, {"GridA2B0", "9"}});
  for (const char* type : {"0", "2"}) {
    for (const char* generation : {"0", "4"}) {
      // Names the round in a failure: type 2 with generation 4 appears as 24.
      SCOPED_TRACE(std::string(type) + generation);
      SetOptions({{"DLType", type}, {"MultiColorGeneration", generation}});
      profiler.CalcProfile();
      ExpectNoOrange(*profiler.GetResult().GetForwardTrafo(0));
    }
  }
}

// Without a black unit all else is printed as it looked, and text in the darkest colour that is
// left.
TEST_F(DeviceLinks, WithoutBlackOtherInksPrintAll) {
  SetOptions({{"SrcProfile", kPressFile.GetPath().CStr()}, {"Rendering", "1"}});
  const BVPtr<BVTrafo> colors = GetColors(kPressFile, 1);
  // No ink is above 40, so the three inks that remain can still reach what black had darkened.
  const BVMatrix patches = MakeRandomPatches(kColorCMYK, 100, 0, 5) * 0.4;
  // Black is taken away in two ways: by a limit of 0 for the fourth ink, or by a list of active
  // channels that leaves out channel 3.
  constexpr struct {
    const char *inkMax, *active, *type;
  } kCases[] = {{"100 100 100 0 Lock", "", "0"},
                {"100 100 100 0 Lock", "", "1"},
                {"100 100 100 0", "", "9"},
                {"", "0 1 2", "0"}};
  for (const auto& [inkMax, active, type] : kCases) {
    SCOPED_TRACE(std::string(inkMax) + "/" + active + "/" + type);
    // Empty values are set too. Otherwise the last case would still run under the InkMax of the
    // case before it, and would not show that ChannelsActive is enough.
    SetOptions({{"InkMax", inkMax}, {"ChannelsActive", active}, {"DLType", type}});
    SetOptions({{"DLExceptions", "1"}});  // black text in black ink alone
    profiler.CalcProfile();
    const BVPtr<BVTrafo> link = profiler.GetResult().GetForwardTrafo(0);
    const BVVector text = link->Apply(BVVector(4, kColorCMYK, 0, 0, 0, 100));
    // The exception asks for text in black alone, which is not to be had here. The other inks must
    // carry it, and each of them strongly, or the text would come out pale or coloured.
    EXPECT_GT(text.GetMin(0, 2), 60);
    const BVMatrix result = link->ApplyMatrix(patches);
    // Amounts of ink are not negative, so a sum of 0 means that neither the patches nor the text
    // hold any black.
    EXPECT_EQ(result.GetRow(3).GetMax() + text[3], 0);
    EXPECT_LT(BVColorDifference(kDeltaE2000)
                  .CalcDeltas(colors->ApplyMatrix(patches), colors->ApplyMatrix(result))
                  .GetMean(),
              1);
  }
}

// A search for each color would print islands of them.
TEST_F(DeviceLinks, HaveNoLightInksThatShareNoTones) {
  // The light inks are the last two of the six, in channels 4 and 5.
  TestPressOfInks press("CMYKcm");
  const BVPtr<BVICCProfilePrtr> profile = BVNew<BVICCProfilePrtr>();
  profile->GetHeader().pcs = kColorLab;
  profile->CalcPrtrTables(&press, {.a2b0 = 4, .a2b1 = 4, .b2a0 = 5, .b2a1 = 5});
  profiler.SetOptionProfile("DstProfile", profile.Get());
  SetOptions({{"SrcProfile", kScreenFile.GetPath().CStr()}, {"GridA2B0", "5"}});
  // Calculates the link anew with the options of the moment and returns the most that either light
  // ink reaches over the RGB grid.
  const auto getMost = [&] {
    profiler.CalcProfile();
    const BVMatrix printed =
        profiler.GetResult().GetForwardTrafo(0)->ApplyMatrix(MakeGridPatches(kColorRGB, 9));
    return std::max(printed.GetRow(4).GetMax(), printed.GetRow(5).GetMax());
  };
  SetOptions({{"DLType", "6"}, {"MultiColorGeneration", "0"}});
  // Zero for every patch, not merely little: a light ink in a few patches only would be an island.
  EXPECT_EQ(getMost(), 0);
  // DLType remains 6 from above, so the difference comes from these two options alone. With them
  // the light inks must be used, which also shows that the zero before was not due to the profile.
  SetOptions({{"MultiColorGeneration", "3"}, {"MultiColorInkSplitting", "1"}});
  EXPECT_GT(getMost(), 50);

  // The same rule for parameters that are filled without the profiler: setting the destination
  // profile is enough to switch the light inks off.
  BVDeviceLinkParams params;
  params.linkType = kLinkMaxBlack;
  params.SetDstProfile(profile.Get());
  // Bits 4 and 5 are 0x30, and 0xFFFF without them is 0xFFCF. All other channels stay active.
  EXPECT_EQ(params.dstInks.GetActive(), 0xFFCFu);
}

using LinksOfFiles = TestFolder;

// The same check as for the profiler above, but for a link that is made straight from profile
// files.
TEST_F(LinksOfFiles, PrintNoInkThatTheProfileNeverPrints) {
  // This fixture is not DeviceLinks and has no part in its SetUp(), so the test asks for the
  // profiles itself.
  if (!HasProfiles()) GTEST_SKIP() << "the profiles of Debian's packages are missing";
  const BVFileSpec press((folder + "press.icc").c_str());
  // The link reads the press by its path, so the file must be written before the loop.
  NewProfileWithoutOrange()->WriteFile(press);
  for (const u32 type : {kLinkByProfile, kLinkMaxBlack}) {
    SCOPED_TRACE(type);
    ExpectNoOrange(
        *NewDeviceLinkFromFiles(kScreenFile, press, kIntentBlackCompensation, type, nullptr));
  }
}

// What a display clips beside its border has no part in the colours within.
TEST_F(DeviceLinks, FromMuchWiderDisplays) {
  const BVFileSpec wide("/usr/share/color/icc/colord/WideGamutRGB.icc"),
      screen("/usr/share/color/icc/ghostscript/srgb.icc");
  SetOptions({{"SrcProfile", wide.GetPath().CStr()},
              {"DstProfile", screen.GetPath().CStr()},
              {"Rendering", "10"},
              {"DLType", "0"}});
  profiler.CalcProfile();
  const BVPtr<BVTrafo> colors = GetColors(screen, 1);
  BVICCProfile source;
  source.ReadFile(wide);
  // The wanted colours start from the RGB of the destination, so each of them can be shown there
  // and no clipping of the gamut enters the difference.
  const BVMatrix wanted = colors->ApplyMatrix(MakeGridPatches(kColorRGB, 11));
  // The inverse trafo of the source finds the wide RGB for each colour, and the link should lead
  // it back to the colour of the screen that it came from. An error of that inverse would count
  // here too.
  const BVMatrix result = profiler.GetResult().GetForwardTrafo(0)->ApplyMatrix(
      source.GetInverseTrafo(1)->ApplyMatrix(wanted));
  EXPECT_LT(
      BVColorDifference(kDeltaE2000).CalcDeltas(wanted, colors->ApplyMatrix(result)).GetMean(),
      0.25);
}

// More than half of the values of this one are all black or white, and need no grid points.
TEST_F(DeviceLinks, FromDisplaysThatUseFewOfTheirValues) {
  const BVFileSpec wide("/usr/share/color/icc/ghostscript/esrgb.icc");
  SetOptions({{"SrcProfile", wide.GetPath().CStr()},
              {"DstProfile", kAdobeFile.GetPath().CStr()},
              {"Rendering", "1"},
              {"DLType", "0"}});
  profiler.CalcProfile();
  // These patches span the whole cube of the source, so they also fall where many values give one
  // colour. A grid laid out only for the other values must still be right there.
  const BVMatrix patches = MakeGridPatches(kColorRGB, 20);
  const BVMatrix result = profiler.GetResult().GetForwardTrafo(0)->ApplyMatrix(patches);
  EXPECT_LT(BVColorDifference(kDeltaE2000)
                .CalcDeltas(GetColors(wide, 1)->ApplyMatrix(patches),
                            GetColors(kAdobeFile, 1)->ApplyMatrix(result))
                .GetMean(),
            0.2);
}

// Its curves take the tones of the devices, and the grid the rest.
TEST_F(DeviceLinks, GridsSeeEvenTones) {
  // The destination set here serves the first case, and the six inks below replace it with the
  // press.
  SetOptions({{"DstProfile", kScreenFile.GetPath().CStr()}, {"Rendering", "1"}, {"DLType", "0"}});
  // Makes a link from the given source and returns the mean difference between the colours of the
  // source and those of the destination after the link.
  const auto calcError = [this](BVICCProfile& source) {
    profiler.SetOptionProfile("SrcProfile", &source);
    profiler.CalcProfile();
    // The destination is read back from the option, so the lambda follows when the test changes
    // DstProfile between its two calls.
    const BVPtr<BVTrafo> from = source.GetForwardTrafo(1),
                         to = GetColors(BVFileSpec(profiler.GetOption("DstProfile")), 1);
    // The channels come from the source, so one lambda serves four and six inks. Halving takes an
    // ink of 100 down to 50, into the middle tones that the curves have to even out.
    const BVMatrix patches = MakeRandomPatches(from->GetSrcType(), 500, kFourInksAtMost, 3) * 0.5;
    const BVMatrix result = profiler.GetResult().GetForwardTrafo(0)->ApplyMatrix(patches);
    // This uses another difference formula than the other tests, so its limits cannot be compared
    // with theirs.
    return BVColorDifference(kDeltaE76)
        .CalcDeltas(from->ApplyMatrix(patches), to->ApplyMatrix(result))
        .GetMean();
  };
  const BVPtr<BVICCProfile> press = BVNew<BVICCProfile>();
  press->ReadFile(kPressFile);
  EXPECT_LT(calcError(*press), 0.15);

  const BVPtr<BVICCProfilePrtr> sixInks = BVNew<BVICCProfilePrtr>();
  TestPress inks(6);
  sixInks->CalcPrtrTables(&inks, {5, 5, 5, 5, 5, 5, 0});
  // DLType changes along with the destination, and the limit below is wider than for the four inks
  // above.
  SetOptions({{"DstProfile", kPressFile.GetPath().CStr()}, {"DLType", "1"}});
  EXPECT_LT(calcError(*sixInks), 1.2);
}

// With the absolute rendering the white of the source is itself printed on the paper. DLSrcWhite
// says which white that is, and the ink in the white patch tells whether it was heeded.
TEST_F(DeviceLinks, WhiteOfAnotherPaper) {
  SetOptions({{"SrcProfile", kScreenFile.GetPath().CStr()}, {"Rendering", "3"}, {"DLType", "0"}});
  // Returns the inks for the white of the screen. All are near 0 if the paper is left bare.
  const auto getPaper = [this] {
    profiler.CalcProfile();
    return profiler.GetResult().GetForwardTrafo(0)->Apply(BVColors::GetWhite(kColorRGB));
  };
  const BVPtr<BVICCProfile> press = BVNew<BVICCProfile>();
  press->ReadFile(kPressFile);
  // Only the tag is changed, not the tables, so the profile states a white of its own for the
  // test.
  press->SetXYZTag(FourCC("wtpt"), BVVector(3, kColorXYZ, 80, 84, 66));
  profiler.SetOptionProfile("DstProfile", press.Get());
  // A Y of 73 is darker than the 84 of the paper, so some ink has to be printed to reach it.
  profiler.SetOption("DLSrcWhite", "XYZ 70 73 60");
  EXPECT_GT(getPaper().GetMax(), 3);
  // If the source takes its white from the destination there is nothing left to tint, with or
  // without a method after the name.
  for (const char* white : {"DstProfile", "DstProfile Method=ISO13655"}) {
    profiler.SetOption("DLSrcWhite", white);
    EXPECT_LT(getPaper().GetMax(), 0.5) << white;
    // The profiler writes back how it scaled the white, and that text must name the white of the
    // destination.
    EXPECT_GE(profiler.GetOption("DLSrcWhiteScaling(Values)").Find("DstWhite"), 0);
  }
  profiler.SetOption("DLSrcWhite", "RefProfile");
  // No RefProfile was ever set in this test, so the white refers to a profile that is not there.
  EXPECT_ERROR(20, profiler.CalcProfile());
  // A word that names no white and a white without any light are both refused as bad arguments,
  // with another error than the missing profile.
  for (const char* white : {"nothing", "XYZ 0 0 0"}) {
    profiler.SetOption("DLSrcWhite", white);
    EXPECT_ERROR(3, profiler.CalcProfile()) << white;
  }
}

TEST_F(DeviceLinks, LessInkInASecondStage) {
  SetOptions({{"SrcProfile", kScreenFile.GetPath().CStr()},
              {"Rendering", "1"},
              {"DLType", "0"},
              {"DLReplaceCMY", "100"},
              {"DLAddBlack", "100"},
              {"SaveProfiles", "3"}});
  const BVVector brown(3, kColorRGB, 100, 80, 70);
  double inks[2];
  // The run without saving comes first, and its total is what the second run is measured against.
  for (const i32 saves : {0, 1}) {
    profiler.SetOption("DLApplyInkSave", BVString().FromInt(saves));
    profiler.CalcProfile();
    const BVVector result = profiler.GetResult().GetForwardTrafo(0)->Apply(brown);
    inks[saves] = result.GetSum();
    // Less ink is no gain if the colour moves, so each run must also stay near the brown of the
    // screen.
    EXPECT_LT(BVColorDifference(kDeltaE2000)
                  .CalcDelta(GetColors(kPressFile, 1)->Apply(result),
                             GetColors(kScreenFile, 1)->Apply(brown)),
              2);
  }
  // The totals must differ by more than 10 points: if the first run prints 180, the second must
  // print less than 170.
  EXPECT_LT(inks[1], inks[0] - 10);
  EXPECT_TRUE(profiler.GetResult().FindTag(FourCC("PSRC")));
  EXPECT_TRUE(profiler.GetResult().FindTag(FourCC("PDST")));
}

// A press whose first ink is black: told the order, the link separates as for any other.
TEST_F(DeviceLinks, PrintNoMoreInkThanThePressTakes) {
  SetOptions({{"SrcProfile", kScreenFile.GetPath().CStr()},
              {"DstProfile", kPressFile.GetPath().CStr()},
              {"Rendering", "1"}});
  BVICCProfile press;
  press.ReadFile(kPressFile);
  double limit = 0;
  // Besides the black itself this yields, through the pointer, the total of ink that the profile
  // takes.
  press.CalcDeviceBlack(0, &limit);
  // Returns the sum of all inks for RGB black, where a link is likely to print the most.
  const auto getTotal = [this] {
    profiler.CalcProfile();
    return profiler.GetResult().GetForwardTrafo(0)->Apply(BVColors::GetRGBBlack()).GetSum();
  };
  for (const char* type : {"1", "6", "7"}) {
    profiler.SetOption("DLType", type);
    // The second half of the round sets InkTotal to 400, so it must be emptied before the next
    // type is tried.
    profiler.SetOption("InkMax", "");
    profiler.SetOption("InkTotal", "");
    EXPECT_LT(getTotal(), limit + 2) << type;
    profiler.SetOption("InkTotal", "400");
    // Four full inks are 400, so this total sets no bound. The sum must then rise clearly, which
    // shows that the limit of the profile had held it down before.
    EXPECT_GT(getTotal(), limit + 20) << type;
  }
}

TEST_F(DeviceLinks, InksInAnotherOrder) {
  SetOptions({{"SrcProfile", kScreenFile.GetPath().CStr()}, {"Rendering", "1"}, {"DLType", "6"}});
  // Each call calculates a new link, so changes to options and profiles between the calls take
  // effect.
  const auto calc = [this](const BVVector& color) {
    profiler.CalcProfile();
    return profiler.GetResult().GetForwardTrafo(0)->Apply(color);
  };
  const BVVector blue(3, kColorRGB, 60, 80, 120);
  const BVVector usual = calc(blue);
  const BVPtr<BVICCProfile> press = BVNew<BVICCProfile>();
  press->ReadFile(kPressFile);
  BVChannelOrderTrafo order;
  // Turned round, this order makes a profile of CMYK into one with black first, followed by cyan,
  // magenta and yellow.
  order.SetOrder("1 2 3 0");
  order.Invert();
  ApplyChannelOrder(*press, order);
  profiler.SetOptionProfile("DstProfile", press.Get());
  // Tells for cyan, magenta, yellow and black in turn the channel where each stands, so black is
  // in channel 0.
  profiler.SetOption("ChannelOrder", "1 2 3 0");
  const BVVector other = calc(blue);
  // Without enough black in this colour, a black in the wrong place would hardly be noticed.
  EXPECT_GT(usual[3], 20);
  // The same inks are expected in new places: the fourth of the usual result comes first, and the
  // other three follow.
  EXPECT_LT(MaxDistance(other, BVVector::Of(usual[3], usual[0], usual[1], usual[2])), 0.3);
  // The tables are rebuilt in the form of version 4 and the profile is handed over again. The
  // result must not depend on the form of the tables.
  UseVersion4Tables(*press);
  profiler.SetOptionProfile("DstProfile", press.Get());
  EXPECT_LT(MaxDistance(calc(blue), other), 0.3);
}

// ChannelOrder is not set here, so the profiler has to find out by itself where black stands, once
// in the source and once in the destination.
TEST_F(DeviceLinks, FindBlackInFrontOnEitherSide) {
  const BVPtr<BVICCProfile> press = NewPressWithBlackFirst();
  SetOptions({{"Rendering", "1"}, {"DLType", "10"}, {"ProfileSize", "1"}});
  // One set of inks in both orders: the black of 20 is last in CMYK and first in the moved one.
  const BVVector inks = BVVector::Of(40, 0, 60, 20), moved = BVVector::Of(20, 40, 0, 60);
  const auto calc = [this](const BVVector& color) {
    profiler.CalcProfile();
    return profiler.GetResult().GetForwardTrafo(0)->Apply(color);
  };
  profiler.SetOptionProfile("SrcProfile", press.Get());
  EXPECT_LT(MaxDistance(calc(moved), inks), 2);
  // The sides change places: CMYK is now the source, and the press with black first the
  // destination.
  profiler.SetOption("SrcProfile", kPressFile.GetPath());
  profiler.SetOptionProfile("DstProfile", press.Get());
  EXPECT_LT(MaxDistance(calc(inks), moved), 2);
  // Only channel 0 is left, which is black in this destination. Were channels counted as in CMYK,
  // cyan would be the only ink and black would be lost.
  profiler.SetOption("ChannelsActive", "0");
  const BVVector black = calc(BVVector::Of(0, 0, 0, 90));
  EXPECT_GT(black[0], 80) << black.ToText().CStr();
}

// Cyan in the place of black does not stand for it.
TEST_F(DeviceLinks, LeastDotsAreOfInksThatArePrinted) {
  const BVPtr<BVICCProfile> press = NewPressWithBlackFirst();
  SetOptions({{"SrcProfile", kPressFile.GetPath().CStr()},
              {"Rendering", "1"},
              {"ProfileSize", "1"},
              {"DLExceptions", "32"},  // pure inks stay pure
              {"ClipOutValuesMode", "17"},
              {"ClipMinOutValues", "0.05"}});
  profiler.SetOptionProfile("DstProfile", press.Get());
  profiler.CalcProfile();
  const BVVector cyan = profiler.GetResult().GetForwardTrafo(0)->Apply(BVVector::Of(50, 0, 0, 0));
  // Mode 17 is 16 + 1 in ClipOutput(): only printed inks are raised, and to half the minimum, 0.05
  // * 50 = 2.5. If channels were matched by position, the 50 of cyan in channel 0 of the source
  // would count as black in channel 0 here and raise it to 2.5.
  EXPECT_LT(cyan[0], 0.1) << cyan.ToText().CStr();
}

TEST(ProfilerSeparation, IsThatOfAForeignPressInAnyOrder) {
  if (!HasProfiles()) GTEST_SKIP() << "the profiles of Debian's packages are missing";
  BVICCProfile press;
  press.ReadFile(kPressFile);
  BVTNRProfiler usual, moved;
  usual.ImportProfileSeparation(press);
  // The options that describe the black must come out the same although black stands in another
  // channel.
  moved.ImportProfileSeparation(*NewPressWithBlackFirst());
  for (const char* key : {"BlackGeneration", "BlackStart"}) {
    // Two empty options would also be equal, so the first must hold something.
    EXPECT_FALSE(usual.GetOption(key).IsEmpty());
    EXPECT_STREQ(moved.GetOption(key).CStr(), usual.GetOption(key).CStr()) << key;
  }
}

// Checks that progress never runs backwards and can break off a calculation, as a user who cancels
// would.
struct Reports : BVProgress {
  void SetProgress(double fraction) override {
    // Negative values are not fractions of the work, so they neither fail the check nor change the
    // last one.
    if (fraction < 0) return;
    EXPECT_GE(fraction, last - 1e-9);
    // Stored before the exception is raised, so the test can read how far the work had come.
    last = fraction;
    if (fraction > limit) BVRaise(BVError::Cancel, "test", __LINE__);
  }
  // Fractions end at 1, so a limit of 2 never cancels.
  double last = 0, limit = 2;
};

TEST_F(DeviceLinks, TellTheirProgress) {
  SetOptions({{"SrcProfile", kScreenFile.GetPath().CStr()}, {"Rendering", "14"}});
  Reports reports;
  profiler.CalcProfile(&reports);
  EXPECT_NEAR(reports.last, 1, 1e-9);
  // The first run ended at 1. Without this reset the first report of the second run would look
  // like a step back.
  reports.last = 0;
  reports.limit = 0.3;
  EXPECT_THROW(profiler.CalcProfile(&reports), BVError);
  // The calculation must stop at the exception and not report its end after it.
  EXPECT_LT(reports.last, 1);
}

double CalcMeanDifference(const BVMatrix& a, const BVMatrix& b) {
  return BVColorDifference(kDeltaE2000).CalcDeltas(a, b).GetMean();
}

// Here the profiler gets pairs of colours by SetData() instead of profiles. Pairs of inks give a
// device link, and pairs of colours an abstract profile.
TEST_F(DeviceLinks, OutOfPairsOfColours) {
  const BVMatrix source = MakeGridPatches(kColorCMYK, 5);
  BVMatrix mixed = source * 0.9;
  // Magenta gains a tenth of the unscaled cyan, on top of its own 90 percent.
  for (i32 i = 0; i < mixed.GetCols(); ++i) mixed.At(1, i) += 0.1 * source.Get(0, i);  // bluer cyan
  profiler.SetOption("ProfileType", "DirectLink");
  const auto calc = [this](const BVMatrix& from, const BVMatrix& to, const BVVector& color) {
    profiler.SetData(from, to);
    profiler.CalcProfile();
    return profiler.GetResult().GetForwardTrafo(0)->Apply(color);
  };
  const BVVector ink(4, kColorCMYK, 60, 10, 0, 30);
  // First a plain scaling, which a table with linear curves can hold almost exactly.
  EXPECT_LT(MaxDistance(calc(source, source * 0.9, ink), ink * 0.9), 0.2);
  // Cyan is 60 * 0.9 = 54, magenta 10 * 0.9 + 60 * 0.1 = 15, yellow 0 and black 30 * 0.9 = 27.
  EXPECT_LT(MaxDistance(calc(source, mixed, ink), BVVector::Of(54, 15, 0, 27)), 0.5);
  EXPECT_EQ(profiler.GetResult().GetDeviceClass(), FourCC("link"));

  const BVVector black(4, kColorCMYK, 0, 0, 0, 100);
  // The pairs alone take solid black down to 90. With the exception below it stays 100, against
  // what the data say.
  EXPECT_NEAR(calc(source, mixed, black)[3], 90, 0.5);
  profiler.SetOption("DLExceptions", "1");
  EXPECT_NEAR(calc(source, mixed, black)[3], 100, 0.5);

  // Colours to colours are a correction for the connection space.
  const BVPtr<BVTrafo> press = GetColors(kPressFile, 3);
  const BVMatrix lab = ConvertColors(kColorLab, press->ApplyMatrix(source));
  const BVVector gray(3, kColorLab, 60, 0, 0);
  // The pairs map each colour to itself, so a gray that is not among them must come back
  // unchanged.
  EXPECT_LT(MaxDistance(calc(lab, lab, gray), gray), 0.5);
  EXPECT_EQ(profiler.GetResult().GetDeviceClass(), FourCC("abst"));
  EXPECT_TRUE(profiler.GetResult().FindTag(FourCC("wtpt")));  // which such profiles must have
}

// The press prints more than its profile says. After a print the link knows.
TEST_F(DeviceLinks, CorrectedByAPrint) {
  const BVPtr<BVTrafo> colors = GetColors(kPressFile, 3);
  // Stands for the real press: each ink gains tone by a power of 0.85, so 50 prints as about 55.5,
  // while 0 and 100 stay as they are.
  const auto print = [&colors](const BVMatrix& device) {
    BVMatrix printed = device;
    for (i32 i = 0; i < device.GetCols(); ++i) {
      for (i32 c = 0; c < 4; ++c) printed.At(c, i) = 100 * std::pow(device.Get(c, i) / 100, 0.85);
    }
    return colors->ApplyMatrix(printed);
  };
  profiler.SetOption("SrcProfile", kPressFile.GetPath());
  profiler.SetOption("Rendering", "3");
  profiler.CalcProfile();
  // A copy, as the later calculation replaces the result in the profiler while the link is still
  // needed as its input.
  const BVPtr<BVICCProfile> link = BVNew<BVICCProfile>(profiler.GetResult());
  const BVMatrix chart = MakeGridPatches(kColorCMYK, 5),
                 test = MakeRandomPatches(kColorCMYK, 100, 0, 5) * 0.6;
  // Prints the test patches through the link of the moment and compares them with the colours that
  // the profile promises for them. The patches are random, not those of the chart, so learning the
  // chart by heart does not help.
  const auto calcDifference = [&] {
    const BVPtr<BVTrafo> trafo = profiler.GetResult().GetForwardTrafo(0);
    return CalcMeanDifference(print(trafo->ApplyMatrix(test)), colors->ApplyMatrix(test));
  };
  const double before = calcDifference();
  // The device values are those that go into the link, and the measured ones are what the press
  // made of its output.
  profiler.SetData(chart, print(link->GetForwardTrafo(0)->ApplyMatrix(chart)));
  profiler.SetOption("ProfileType", "OptimizeDeviceLink");
  profiler.SetOptionProfile("Src2DstProfile", link.Get());
  profiler.CalcProfile();
  // The print must be clearly wrong at first, or the improvement asked for below would mean
  // little. A difference of 4 has to fall below 1.6.
  EXPECT_GT(before, 3);
  EXPECT_LT(calcDifference(), 0.4 * before);

  // The aims are the colours of the source, so a correction without SrcProfile cannot start.
  profiler.SetOption("SrcProfile", "");
  EXPECT_ERROR(20, profiler.CalcProfile());
}

TEST_F(DeviceLinks, TellWhichProfileIsMissing) {
  // Hides the profiler of the fixture on purpose, as that one already has a DstProfile from
  // SetUp().
  BVTNRProfiler profiler;
  profiler.SetOption("ProfileType", "DeviceLink");
  profiler.SetOption("SrcProfile", kPressFile.GetPath());
  try {
    profiler.CalcProfile();
    FAIL() << "A link leads nowhere";
  } catch (const BVError& error) {
    // The message must name the option that is empty, so that a user knows which of the profiles
    // to supply.
    EXPECT_STREQ(error.GetMessage(), "there is no DstProfile");
  }
}

// Black is in the place of cyan there.
TEST_F(DeviceLinks, CorrectedLinksKeepBlackWhereItStands) {
  const BVPtr<BVICCProfile> press = NewPressWithBlackFirst();
  SetOptions({{"Rendering", "3"}, {"ProfileSize", "1"}, {"DLType", "10"}});
  profiler.SetOptionProfile("SrcProfile", press.Get());
  profiler.CalcProfile();
  const BVPtr<BVICCProfile> link = BVNew<BVICCProfile>(profiler.GetResult());
  // The chart has the type of the source, whose four channels are not in the order of CMYK.
  const BVMatrix chart = MakeGridPatches(kColor4CLR, 3);
  // The measurements are the colours that the source profile itself gives, as if the print had
  // been perfect, so the correction has little to move and the places of the inks are what is
  // tested.
  profiler.SetData(chart, press->GetForwardTrafo(3)->ApplyMatrix(chart));
  profiler.SetOption("ProfileType", "OptimizeDeviceLink");
  // 524289 is 524288 + 1, so two exceptions are on at once.
  profiler.SetOption("DLExceptions", "524289");  // solid black stays pure
  profiler.SetOptionProfile("Src2DstProfile", link.Get());
  profiler.CalcProfile();
  const BVPtr<BVTrafo> corrected = profiler.GetResult().GetForwardTrafo(0);
  // Full black is channel 0 in the source and must arrive in channel 3 of CMYK. Full yellow is
  // channel 3 in the source.
  const BVVector black = corrected->Apply(BVVector::Of(100, 0, 0, 0)),
                 yellow = corrected->Apply(BVVector::Of(0, 0, 0, 100));
  EXPECT_LT(MaxDistance(black, BVVector::Of(0, 0, 0, 100)), 1) << black.ToText().CStr();
  // An exception that went by position would take the yellow in channel 3 for black and print it
  // as such.
  EXPECT_LT(yellow[3], 1) << yellow.ToText().CStr();
}

}  // namespace
