/*
 * Gives BVCheckProfile profiles that are sound or have one known fault, and looks for the expected
 * words in the report. The profiles are read from the ICC files that Ghostscript installs,
 * calculated from simulated presses, or put together by hand. ChangeTables then bends the grid
 * points of their tables, which is how most faults get in. The checks of a test write the same
 * report.txt, so its text has to be read before the next check replaces it. The last test needs no
 * profile: it compares the names of the tests with the documentation.
 */
#include <cmath>
#include <fstream>
#include <functional>
#include <regex>

#include "base/core/Atomic.h"
#include "base/platform/Platform_test.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/ColorTypes.h"
#include "device/model/Press_test.h"
#include "device/profile/ICCProfilePrtr.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileSettings.h"
#include "icc/tag/ICCColorTags.h"
#include "icc/trafo/LutWriter.h"
#include "math/trafo/TrafoList.h"
#include "profiler/quality/ICCProfileTest.h"
#include "TintoraProfiler.h"

namespace {

using ProfileChecks = TestFolder;

TEST_F(ProfileChecks, ReportProblemsOrNone) {
  const BVFileSpecRef file = BVName2FileSpec(BVNewFileSpecRef(),
                                             "/usr/share/color/icc/ghostscript/srgb.icc"),
                      report = BVName2FileSpec(BVNewFileSpecRef(), (folder + "report.txt").c_str());
  const BVICCProfileRef profile = BVNewICCProfileRef();
  ASSERT_EQ(BVReadProfile(profile, file), 0);
  // BVCheckProfile writes 0 or 1 here, so a 7 that is still there shows that it was not touched.
  uint32_t repaired = 7;
  // No test has this name. The call still answers 0, but it returns before it writes a report or
  // sets the flag.
  EXPECT_EQ(BVCheckProfile(profile, "Test = Standart", &repaired, report), 0);
  EXPECT_EQ(repaired, 7u);  // nothing ran
  EXPECT_FALSE(Exists("report.txt"));
  // Without options the test is the one called "Standard".
  EXPECT_EQ(BVCheckProfile(profile, nullptr, &repaired, report), 0);
  EXPECT_EQ(repaired, 0u);
  EXPECT_EQ(Text("report.txt"), "No problems found.\n");
  // The same settings without blanks around the equals signs, which BVCheckProfile adds before it
  // parses them. A null for the flag is allowed.
  EXPECT_EQ(BVCheckProfile(profile, "Test=Standard\nFix=true\nRendering=0", nullptr, report), 0);
  // This test compares with measurements, and an sRGB profile brings none. That ends up as a line
  // of the report, not as an error of the call.
  EXPECT_EQ(BVCheckProfile(profile, "Test = \"Precision (PCS-to-DCS)\"", nullptr, report), 0);
  EXPECT_EQ(Text("report.txt"),
            "Precision (PCS-to-DCS) absolute colorimetric: No measurement data found.\n");
  EXPECT_EQ(BVCheckProfile(nullptr, nullptr, nullptr, nullptr), 3);
  BVFreeICCProfileRef(profile);
  BVFreeFileSpecRef(report);
  BVFreeFileSpecRef(file);
}

TEST_F(ProfileChecks, AMissingCurveIsToldOnceAndInWords) {
  BVICCProfile screen;
  screen.ReadFile(BVFileSpec("/usr/share/color/icc/ghostscript/srgb.icc"));
  // Without the green curve several tests end with the same error. The expression below has to
  // match the whole text and allows a single line break, so a second line with that error would
  // fail.
  screen.RemoveTag(FourCC("gTRC"));
  const BVFileSpecRef report = BVName2FileSpec(BVNewFileSpecRef(), (folder + "report.txt").c_str());
  EXPECT_EQ(BVCheckProfile(reinterpret_cast<BVICCProfileRef>(&screen), nullptr, nullptr, report),
            0);
  EXPECT_TRUE(std::regex_match(Text("report.txt"),
                               std::regex("[^\n]*: a table or a curve is missing, [^\n]*\n")))
      << Text("report.txt");
  BVFreeFileSpecRef(report);
}

TEST_F(ProfileChecks, DamagedTablesOfAPressAreTold) {
  std::ifstream file("/usr/share/color/icc/ghostscript/default_cmyk.icc", std::ios::binary);
  std::string bytes{std::istreambuf_iterator<char>(file), {}};
  const BVFileSpecRef report = BVName2FileSpec(BVNewFileSpecRef(), (folder + "report.txt").c_str());
  const BVICCProfileRef profile = BVNewICCProfileRef();
  // Reads the profile anew from the bytes for each check. Repairs are on unless the options say
  // otherwise, so a profile used twice could carry the changes of the run before.
  const auto check = [&](const char* options) {
    EXPECT_EQ(BVReadProfileFromMemory(profile, bytes.data(), static_cast<u32>(bytes.size())), 0);
    EXPECT_EQ(BVCheckProfile(profile, options, nullptr, report), 0);
    return Text("report.txt");
  };
  EXPECT_EQ(check(nullptr), "No problems found.\n");
  // An ICC file starts with a header of 128 bytes, and the tag table follows. Searching from there
  // avoids a chance match in the header.
  const size_t entry = bytes.find("B2A1", 128);
  const auto read = [&](size_t at) { return ReadU32(reinterpret_cast<u8*>(bytes.data()) + at); };
  // An entry of the tag table has three big-endian numbers of four bytes: the signature, the
  // offset from the start of the file, and the size.
  const size_t begin = read(entry + 4), size = read(entry + 8);
  // Hits every 50th byte in the middle third of the tag. Its head stays whole, so the table can
  // still be read and has wrong values instead of a wrong form.
  for (size_t i = begin + size / 3; i < begin + size * 2 / 3; i += 50) bytes[i] ^= 0x7F;
  for (const char* options : {"", "Test = Standard", "Fix = false"}) {
    EXPECT_NE(check(options).find("Integrity (DCS)"), std::string::npos) << options;
  }
  BVFreeICCProfileRef(profile);
  BVFreeFileSpecRef(report);
}

// Changes each point of the tables from the device ("A2B") or to it. Both sides run from 0 to 1.
using Change = std::function<void(const BVVector& place, BVVector& value)>;
// Works on the tables of the three intents, so the profile must have all of them as lookup tables.
// The change sees the place of a node and edits its value, which is then written back.
void ChangeTables(BVICCProfile& profile, const char* direction, const Change& change) {
  for (const char* intent : {"0", "1", "2"}) {
    auto& tag = *BVCast<BVICCLutTag>(profile.FindTag((BVString(direction) + intent).ToSignature()));
    const BVICCLutTag::Shape shape = tag.GetShape();
    for (i32 i = 0; i < shape.GetGridPointCount(); ++i) {
      BVVector place(shape.inputs, 0), value = ReadLutNode(tag, i);
      // Takes the node number apart, with the last channel running fastest. With 17 points and
      // three channels, node 20 gives 20 % 17 = 3 for the last channel, then 1, then 0: the place
      // is (0, 1/16, 3/16).
      for (i32 channel = shape.inputs - 1, rest = i; channel >= 0; --channel) {
        place[channel] = (rest % shape.gridSize) / (shape.gridSize - 1.0);
        rest /= shape.gridSize;
      }
      change(place, value);
      // Changes may simply add or subtract, so the result is brought back into the range that a
      // table can hold.
      value.Clip(0, 1);
      WriteLutNode(tag, i, value);
    }
  }
}

// Puts one fault at a time into a sound press profile and checks it with four sets of options. The
// expected words must turn up in each report, whether repairs are on or off.
TEST_F(ProfileChecks, OneFaultOfAPressIsToldWhateverIsAsked) {
  // On the scale from 0 to 1 the neutral a and b lie at .5. A node counts as gray up to .05 away
  // from that, if its lightness is inside the given range.
  const auto isGray = [](const BVVector& lab, double from, double to) {
    return lab[0] > from && lab[0] < to && std::hypot(lab[1] - .5, lab[2] - .5) < .05;
  };
  const struct {
    const char *fault, *direction, *told;
    Change change;
  } kFaults[] = {
      {"none", "A2B", "No problems found.", [](const BVVector&, BVVector&) {}},
      {"dots in white", "B2A", "WhitePoint (PCS-to-DCS)",
       [](const BVVector&, BVVector& inks) { inks.Clip(.05, 1); }},
      {"a wrong solid", "A2B", "solid Cyan is ",
       [](const BVVector& inks, BVVector& lab) {
         // True for one node, that of full cyan without other inks. Comparing with == works, as
         // the last grid point is divided to exactly 1.
         if (inks[0] == 1 && inks.GetSum() == 1) lab[1] += .06;
       }},
      // Gravure has such tints, and its solids are what the last of them lead to.
      {"an uneven curve of black", "A2B", "No problems found.",
       [](const BVVector& inks, BVVector& lab) {
         // Half the range is a grid point if the number of points is odd, such as 8/16 with 17
         // points.
         if (inks[3] == .5 && inks.GetSum() == .5) lab[0] -= .03;
       }},
      {"no full cyan", "B2A", "Cyan comes back ",
       [](const BVVector&, BVVector& inks) { inks[0] = std::min(inks[0], .7); }},
      {"too much ink", "B2A", "400.0% of ink, and 300% are allowed",
       [](const BVVector& lab, BVVector& inks) {
         // Four full inks make the 400 percent of the message. The 300 come from the InkTotal that
         // is set below.
         if (lab[0] < .1) inks.Clip(1, 1);
       }},
      {"a reversal", "B2A", "lighter than a gray before it",
       [&](const BVVector& lab, BVVector& inks) {
         // Grays in this range lose 30 percent of their ink. They print lighter than the grays
         // just above .5, which should be the lighter ones.
         if (isGray(lab, .35, .5)) inks *= .7;
       }},
      {"a cast", "B2A", "has a cast of ",
       [&](const BVVector& lab, BVVector& inks) {
         if (isGray(lab, .2, .8)) inks[1] += .06;
       }},
      {"a bent curve of cyan", "B2A", "half of the colors come back ",
       [](const BVVector&, BVVector& inks) { inks[0] = std::pow(inks[0], 1.5); }},
      {"a bent curve of black", "A2B", "Integrity (PCS)",
       [](const BVVector& inks, BVVector& lab) { lab[0] -= .2 * inks[3] * (1 - inks[3]); }},
      {"exchanged inks", "B2A", "Integrity (DCS)",
       [](const BVVector&, BVVector& inks) { std::swap(inks[0], inks[1]); }},
      {"damaged bytes", "A2B", "Integrity (DCS)",
       [count = 0](const BVVector&, BVVector& lab) mutable {
         if (++count % 25 == 0) lab[0] = 1 - lab[0];
       }},
  };
  const BVFileSpecRef report = BVName2FileSpec(BVNewFileSpecRef(), (folder + "report.txt").c_str());
  for (const auto& [fault, direction, told, change] : kFaults) {
    // A new profile for each fault, so that they do not add up. The four checks share it, however,
    // so a fault must still be told after a run that was allowed to repair.
    const BVPtr<BVICCProfile> press = BVNew<BVICCProfile>();
    press->ReadFile(BVFileSpec("/usr/share/color/icc/ghostscript/default_cmyk.icc"));
    ChangeTables(*press, direction, change);
    BVDataBase settings;
    settings.SetInt("InkTotal", 300);
    SetProfileSettings(*press, settings, false);
    for (const char* options :
         {"", "Test = Standard", "Fix = false", "Fix = true\nRendering = 1"}) {
      EXPECT_EQ(
          BVCheckProfile(reinterpret_cast<BVICCProfileRef>(press.Get()), options, nullptr, report),
          0);
      EXPECT_NE(Text("report.txt").find(told), std::string::npos)
          << fault << ", " << options << ": " << Text("report.txt");
    }
  }
  BVFreeFileSpecRef(report);
}

// A part of the ink prints nearly as all of it: its even tints lead elsewhere than to the solid.
TEST_F(ProfileChecks, SolidsOfPrintersThatAreNotLinearizedAreSound) {
  class Printer : public TestPress {
   public:
    Printer() : TestPress(3) {}
    u32 GetSrcType() const override { return kColorCMY; }
  };
  constexpr i32 kSteps = 21;
  BVVector inks(kSteps), tones(kSteps);
  for (i32 i = 0; i < kSteps; ++i) {
    inks[i] = i / (kSteps - 1.0);
    // Half the ink gives 1 - .5^5, about .97 of the tone, so the upper half of the scale hardly
    // gets darker.
    tones[i] = 1 - std::pow(1 - inks[i], 5);
  }
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(kColorCMY);
  for (i32 ink = 0; ink < 3; ++ink) {
    curves->GetCurve(ink).SetFromPoints(inks, tones, BVCurveLinearization::kMonotoneSpline, 256);
  }
  // The curves come before the press, so the inks are bent before they print.
  BVTrafoList printer{curves, BVNew<Printer>()};
  BVICCProfilePrtr calculated;
  calculated.CalcPrtrTables(&printer, {17, 17, 17, 17, 17, 17, 0});
  // BVCheckProfile casts the handle back to BVICCProfile. This reference makes the compiler find
  // that base first, which reinterpret_cast from the derived class would not do.
  BVICCProfile& profile = calculated;
  const BVFileSpecRef report = BVName2FileSpec(BVNewFileSpecRef(), (folder + "report.txt").c_str());
  const auto check = [&] {
    EXPECT_EQ(BVCheckProfile(reinterpret_cast<BVICCProfileRef>(&profile), nullptr, nullptr, report),
              0);
    return Text("report.txt");
  };
  EXPECT_EQ(check(), "No problems found.\n");
  // The steep tints must not hide a real fault: the same profile with a shifted cyan has to be
  // told.
  ChangeTables(profile, "A2B", [](const BVVector& inks, BVVector& lab) {
    if (inks[0] == 1 && inks.GetSum() == 1) lab[1] += .06;
  });
  EXPECT_NE(check().find("solid Cyan is "), std::string::npos) << Text("report.txt");
  BVFreeFileSpecRef(report);
}

TEST_F(ProfileChecks, FaultsOfDevicesDrivenByRGBAreTold) {
  class Printer : public TestPress {
   public:
    Printer() : TestPress(3) {}
    u32 GetSrcType() const override { return kColorRGB; }
    BVVector Apply(const BVVector& in) override {
      // The model prints with inks, so RGB is turned into CMY first.
      return TestPress::Apply(ConvertColor(kColorCMY, in));
    }
  } printer;
  BVICCProfilePrtr calculated;
  calculated.CalcPrtrTables(&printer, {17, 17, 17, 17, 17, 17, 0});
  BVICCProfile& profile = calculated;
  const struct {
    const char *direction, *told;
    Change change;
  } kFaults[] = {
      {"A2B", "No problems found.", [](const BVVector&, BVVector&) {}},
      {"A2B", "Red comes back ",
       [](const BVVector& rgb, BVVector& lab) {
         if (rgb[0] == 1 && rgb.GetSum() == 1) lab[0] -= .3;
       }},
      {"B2A", "half of the colors come back ",
       [](const BVVector&, BVVector& rgb) { std::swap(rgb[0], rgb[1]); }},
  };
  const BVFileSpecRef report = BVName2FileSpec(BVNewFileSpecRef(), (folder + "report.txt").c_str());
  for (const auto& [direction, told, change] : kFaults) {
    // The profile is not renewed, so the exchanged channels of the last entry come on top of the
    // wrong red.
    ChangeTables(profile, direction, change);  // one after the other
    EXPECT_EQ(BVCheckProfile(reinterpret_cast<BVICCProfileRef>(&profile), nullptr, nullptr, report),
              0);
    EXPECT_NE(Text("report.txt").find(told), std::string::npos) << told << Text("report.txt");
  }
  // The same faulty tables under the class of a monitor: the fault has to be told there, too.
  profile.GetHeader().deviceClass = FourCC("mntr");
  EXPECT_EQ(BVCheckProfile(reinterpret_cast<BVICCProfileRef>(&profile), nullptr, nullptr, report),
            0);
  EXPECT_NE(Text("report.txt").find("half of the colors come back "), std::string::npos);
  BVFreeFileSpecRef(report);
}

// No setting tells how much ink this press takes, but its black is as dark with 300 %.
TEST_F(ProfileChecks, InkThatMakesNothingDarkerIsTold) {
  const BVFileSpecRef report = BVName2FileSpec(BVNewFileSpecRef(), (folder + "report.txt").c_str());
  BVICCProfile press;
  press.ReadFile(BVFileSpec("/usr/share/color/icc/ghostscript/default_cmyk.icc"));
  const auto check = [&] {
    EXPECT_EQ(BVCheckProfile(reinterpret_cast<BVICCProfileRef>(&press), nullptr, nullptr, report),
              0);
    return Text("report.txt");
  };
  // No color gets darker than .17 now, so ink beyond that point is wasted. That alone is no
  // problem, as the separation does not use it yet.
  ChangeTables(press, "A2B",
               [](const BVVector&, BVVector& lab) { lab[0] = std::max(lab[0], .17); });
  EXPECT_EQ(check(), "No problems found.\n");
  // Asks for all inks in full wherever the color is darker than .1. Just the start of the message
  // is compared below, since the limit in it is not one that the test sets.
  ChangeTables(press, "B2A", [](const BVVector& lab, BVVector& inks) {
    if (lab[0] < .1) inks.Clip(1, 1);
  });
  EXPECT_NE(check().find("400.0% of ink, and "), std::string::npos) << Text("report.txt");
  BVFreeFileSpecRef(report);
}

// Tables of many inks have few points, so a solid has no tints that lead to it.
TEST_F(ProfileChecks, AWrongSolidOfManyInksIsTold) {
  constexpr i32 kInks = 5;
  class Press : public BVTrafo {  // each ink takes its part of the light
   public:
    i32 GetDstDim(i32) const override { return 3; }
    BVVector Apply(const BVVector& inks) override {
      BVVector xyz = BVVector::Of(1, 1, 1);
      for (i32 i = 0; i < kInks; ++i) {
        for (i32 light = 0; light < 3; ++light) {
          // An ink takes .9 of its own light and .2 of the others: ink 0 alone leaves .1, .8 and
          // .8. Ink 3 takes .9 of all three like a black, and ink 4 acts on the same light as ink
          // 1.
          xyz[light] *= 1 - inks[i] * (i == 3 || i % 3 == light ? .9 : .2);
        }
      }
      for (i32 light = 0; light < 3; ++light) xyz[light] = std::cbrt(xyz[light]);
      // Bare paper gives 1, .5 and .5, which is white in Lab on the scale from 0 to 1.
      return BVVector::Of(xyz[1], .5 + xyz[0] - xyz[1], .5 + xyz[1] - xyz[2]);
    }
  } press;
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  profile->GetHeader().deviceClass = FourCC("prtr");
  profile->GetHeader().colorSpace = FourCC("5CLR");
  profile->GetHeader().pcs = kColorLab;
  const auto addTable = [&](u32 signature, u32 from, u32 to, const BVICCLutTag::Shape& shape) {
    const BVPtr<BVICCLutTag> tag = BVNew<BVICCLutTag>(signature);
    SetLutShape(*tag, shape);
    InitLut(*tag, from, to);
    profile->AddTag(tag);
    return tag;
  };
  const BVPtr<BVICCLutTag> table =
      addTable(FourCC("A2B0"), FourCC("5CLR"), kColorLab, {kInks, 3, 5, 2, 2});
  // This table is not filled from the press. It may stay as InitLut leaves it, because check looks
  // for one message about a solid and ignores the rest of the report.
  addTable(FourCC("B2A0"), kColorLab, FourCC("5CLR"), {3, kInks, 3, 2, 2});
  WriteLutGrid(*table, press);
  const auto list = BVNew<BVColorantTableTag>(FourCC("clrt"));
  list->SetCount(kInks);
  for (i32 i = 0; i < kInks; ++i) {
    BVVector solid(kInks, FourCC("5CLR"));
    solid[i] = 100;
    list->SetName(i, BVString::Format("Ink %d", i));
    // The colors are taken from the profile itself, so the table has to be written before. List
    // and table agree until a node is changed below.
    list->SetColor(i, profile->GetForwardTrafo(kIntentRelative)->Apply(solid));
  }
  profile->AddTag(list);

  const BVFileSpecRef report = BVName2FileSpec(BVNewFileSpecRef(), (folder + "report.txt").c_str());
  // Stores the settings in the profile before each check, and tells whether the report names the
  // solid of the last ink.
  const auto check = [&](const char* options, const char* settings) {
    BVDataBase store;
    store.Parse(settings);
    SetProfileSettings(*profile, store, false);
    EXPECT_EQ(
        BVCheckProfile(reinterpret_cast<BVICCProfileRef>(profile.Get()), options, nullptr, report),
        0);
    return Text("report.txt").find("solid Ink 4 is ") != std::string::npos;
  };
  constexpr const char* kOurs = "ProfileType = Printer\n";
  EXPECT_FALSE(check("", kOurs));
  // With five points for each ink and the last one running fastest, node 4 is 4/4 of ink 4 and
  // nothing of the others.
  BVVector wrong = ReadLutNode(*table, 4);  // the last ink alone
  wrong[0] += .1;
  WriteLutNode(*table, 4, wrong);
  for (const char* options : {"", "Test = Standard", "Fix = false", "Fix = true\nRendering = 1"}) {
    EXPECT_TRUE(check(options, kOurs)) << options << ": " << Text("report.txt");
  }
  // Whoever chose a colour for the list may mean another one than that of the print.
  EXPECT_FALSE(check("", "ProfileType = Printer\nChannelInfo4 = \"Ink 4,Lab,70 60 80\"\n"));
  BVFreeFileSpecRef(report);
}

// What a press of yellow and black does is no fault.
TEST_F(ProfileChecks, PressesOfTwoInksAreSound) {
  // Tints of its black are cold, and yellow makes them green: no gray is neutral.
  TestPressOfTwoInks tinted(
      [](const BVVector& in) { return BVVector::Of(0, 0.1 * in[1], in[0], 0.9 * in[1]); });
  // Without dot gain the light of inked and bare areas adds up, and the last tints are steep.
  TestPressOfTwoInks even([](const BVVector& in) { return BVVector::Of(0, 0, in[0], in[1]); }, 1);
  const BVFileSpecRef report = BVName2FileSpec(BVNewFileSpecRef(), (folder + "report.txt").c_str());
  for (TestPressOfTwoInks* press : {&tinted, &even}) {
    BVICCProfilePrtr profile;
    // Two inks of up to 100 percent and 200 in all: the limits leave out no combination.
    profile.SetInkLimits(BVVector(2, press->GetSrcType(), 100, 100), 200, false);
    profile.CalcPrtrTables(press, {17, 17, 17, 17, 17, 17, 0});
    BVICCProfile& handle = profile;
    EXPECT_EQ(BVCheckProfile(reinterpret_cast<BVICCProfileRef>(&handle), nullptr, nullptr, report),
              0);
    EXPECT_EQ(Text("report.txt"), "No problems found.\n");
  }
  BVFreeFileSpecRef(report);
}

// Nobody can guess them.
TEST(ProfileTests, StandInTheDocumentation) {
  std::ifstream file(TINTORA_SOURCE_DIR "/docs/profiler.md");
  const std::string text{std::istreambuf_iterator<char>(file), {}};
  // A name that no test has makes BVCheckProfile return 0 without a report, so a wrong name in the
  // documentation would not be noticed by its reader.
  for (i32 test = 0; test < BVICCProfileTest::GetTestCount(); ++test) {
    const std::string name = BVICCProfileTest::GetTestDisplayName(test).CStr();
    // Looks for the name in a cell of a table, alone or in a list with commas. Its parentheses are
    // escaped, or "(PCS-to-DCS)" would be a group and match without them.
    EXPECT_TRUE(std::regex_search(
        text, std::regex("\\| (.*, )?" + std::regex_replace(name, std::regex("[()]"), "\\$&") +
                         "(,.*)? \\|")))
        << name;
  }
}

}  // namespace
