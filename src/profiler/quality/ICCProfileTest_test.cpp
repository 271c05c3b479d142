/*
 * Runs the tests of profiles from end to end, on installed profiles and on small tables built in
 * memory with known behaviour. Device links are made from a function on ink or screen values, so
 * the expected numbers follow from that function. Most checks start a fresh run on a profile and
 * read one value of one entry, which keeps results of earlier runs out. Keys and texts are
 * compared literally, so a change of wording in the tested code shows up here. Repairs alter the
 * profile in memory, and a second run without repairing confirms them.
 */
#include "profiler/quality/ICCProfileTest.h"

#include "base/core/Error_test.h"
#include "base/settings/TestResult.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/NormTrafo.h"
#include "icc/profile/ProfileSettings.h"
#include "icc/trafo/LutWriter.h"
#include "math/trafo/TrafoList.h"

namespace {

// Has to be installed on the machine; the tests that load it do not run without it.
const char* const kPress = "/usr/share/color/icc/ghostscript/default_cmyk.icc";

BVPtr<BVICCProfile> Load(const char* path) {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  profile->ReadFile(BVFileSpec(path));
  return profile;
}

// A link that does with colours what the function does. More channels than the source has begin
// at 0.
template <class Function>
BVPtr<BVICCProfile> MakeLink(Function function, u32 exceptions, u32 source = kColorCMYK,
                             u32 destination = kColorCMYK) {
  // The channel counts follow from the colour spaces, so the shape of the table and the results of
  // the function always agree.
  const i32 from = BVColors::GetChannelCount(source), to = BVColors::GetChannelCount(destination);
  class Work : public BVTrafo {
   public:
    Work(Function function, i32 channels) : function_(function), channels_(channels) {}
    i32 GetDstDim(i32) const override { return channels_; }
    BVVector Apply(const BVVector& in) override {
      BVVector out(channels_);
      // Copies the source channels to the first places, so the source may not have more channels
      // than the destination. From gray to CMYK the value lands in c[0] and the function fills the
      // rest.
      for (i32 i = 0; i < in.GetDim(); ++i) out[i] = in[i];
      function_(out);
      // Functions work with values from 0 to 1. A cyan of 0.9 with 0.2 added would be 1.1, which
      // is cut to 1.
      out.Clip(0, 1);
      return out;
    }

   private:
    Function function_;
    i32 channels_;
  } work(function, to);
  const BVPtr<BVICCProfile> link = BVNew<BVICCProfile>();
  BVICCHeader& header = link->GetHeader();
  // A link has no connection space: the field for it names the destination instead, and its one
  // table is found under A2B0.
  header.deviceClass = FourCC("link");
  header.colorSpace = source;
  header.pcs = destination;
  const BVPtr<BVICCLutTag> tag = BVNew<BVICCLutTag>(FourCC("A2B0"));
  SetLutShape(*tag, {from, to, 11, 2, 2});
  InitLut(*tag, source, destination);
  // Follows InitLut, which by itself leaves full ink at every point.
  WriteLutGrid(*tag, work);
  link->AddTag(tag);
  BVDataBase settings;
  // The link carries its promises as a setting. The purity test reads them from the profile to
  // decide whether a deviation is a failure.
  settings.SetInt("DLExceptions", static_cast<i32>(exceptions));
  SetProfileSettings(*link, settings, false);
  return link;
}

std::string GetResult(BVICCProfile& profile, i32 test, i32 intent, const char* entry,
                      const char* key = "ResultText") {
  // A new object for each question, so no entry of an earlier one can answer it. The profile is
  // shared, however, and keeps its settings and tables.
  BVICCProfileTest tests(&profile, false);
  tests.SetRendering(intent);
  tests.RunTest(test);
  BVDataBase results;
  tests.GetResults(results);
  // "none" tells a missing entry or value from an empty one, and some tests expect exactly that.
  return results.GetString(BVString("Tests/") + entry + "/" + key, "none").CStr();
}

TEST(ICCProfileTest, StandardChoosesByTheClass) {
  const BVPtr<BVICCProfile> press = Load(kPress);
  BVICCProfileTest tests(press.Get(), false);
  EXPECT_TRUE(tests.RunTest(kTestStandard));
  BVDataBase results;
  tests.GetResults(results);
  // All keys go into one string, so that a test too many, one missing or a changed order is
  // noticed. Only the white from device values is looked at with the absolute intent.
  std::string keys;
  const BVDataBase* const entries = results.FindSubDataBase("Tests");
  for (i32 i = 0; i < entries->GetCount(); ++i) {
    keys += std::string(entries->GetKeyAt(i).CStr()) + " ";
  }
  EXPECT_EQ(keys,
            "IntegrityDCSPerceptual IntegrityDCSRelativeColorimetric IntegrityDCSSaturation "
            "IntegrityPCSPerceptual IntegrityPCSRelativeColorimetric IntegrityPCSSaturation "
            "BlackPointPCS2DCSPerceptual BlackPointPCS2DCSRelativeColorimetric "
            "BlackPointPCS2PCSPerceptual BlackPointPCS2PCSRelativeColorimetric "
            "WhitePointPCS2DCSPerceptual WhitePointPCS2DCSRelativeColorimetric "
            "WhitePointDCS2PCSPerceptual WhitePointDCS2PCSRelativeColorimetric "
            "WhitePointDCS2PCSAbsoluteColorimetric ");
  EXPECT_EQ(results.GetString("Name"), "Some automatically selected tests.");
  // A profile of a press goes there and back within a few percent, and shows its paper as white.
  const BVDataBase& round = *BVTestResult::GetTest(results, "IntegrityDCSRelativeColorimetric");
  // Wide enough for a table with interpolation, yet small enough to notice a wrong channel order.
  EXPECT_LT(round.GetDouble("Values/Average"), 3);
  EXPECT_EQ(round.GetString("Values/ColorSpace"), "CMYK");
  EXPECT_TRUE(BVTestResult::IsSuccess(results, "WhitePointDCS2PCSRelativeColorimetric"));
  // A number without a test raises an error, whereas a test that cannot succeed on this profile
  // answers false.
  EXPECT_ERROR(7, tests.RunTest(23));
  EXPECT_ERROR(7, tests.RunTest(-1));
  EXPECT_FALSE(tests.RunTest(kTestGrayBalance));
  EXPECT_FALSE(tests.LastTestPassed());
}

// What was measured is bluer than the profile says, as eyes adapt to the display.
TEST(ICCProfileTest, DisplaysAreSeenWithTheirOwnWhite) {
  const BVPtr<BVICCProfile> screen = Load("/usr/share/color/icc/ghostscript/srgb.icc");
  // Puts measurements into the profile: the three primaries and the white of the screen. Patch 4
  // has the greatest Y, so it is taken as the white to adapt from.
  screen->SetTextTag(FourCC("targ"),
                     "CTI3\nNUMBER_OF_FIELDS 7\nBEGIN_DATA_FORMAT\n"
                     "SAMPLE_ID RGB_R RGB_G RGB_B XYZ_X XYZ_Y XYZ_Z\nEND_DATA_FORMAT\n"
                     "NUMBER_OF_SETS 4\nBEGIN_DATA\n"
                     "1 100 0 0 41.24 21.26 1.93\n2 0 100 0 35.76 71.52 11.92\n"
                     "3 0 0 100 18.05 7.22 95.05\n4 100 100 100 95.05 100 108.90\nEND_DATA\n");
  // Intent 0 is handed over, but the entry is named after the relative one, as the test chooses
  // the intent by the device class. Without the adaptation the bluish white alone would exceed the
  // limit of 1.
  EXPECT_LT(std::stod(GetResult(*screen, kTestPrecisionDCS2PCS, 0,
                                "PrecisionDCS2PCSRelativeColorimetric", "Values/Maximum")),
            1);
}

TEST(ICCProfileTest, ComparesAProfileWithItself) {
  const BVPtr<BVICCProfile> press = Load(kPress);
  BVICCProfileTest tests(press.Get(), false);
  EXPECT_FALSE(tests.RunTest(kTestCompareDCS2PCS));  // with nothing
  EXPECT_FALSE(tests.SetReferenceProfile(BVFileSpec("/none.icc")));
  EXPECT_TRUE(tests.SetReferenceProfile(BVFileSpec(kPress)));
  // Limits of 0 can be met because the comparison includes the limit and both sides are converted
  // in the same way.
  tests.SetLimit("CompareProfilesAverageLimit", 0);
  tests.SetLimit("CompareProfilesMaxLimit", 0);
  EXPECT_TRUE(tests.CompareAllTables());
  EXPECT_TRUE(
      tests.SetReferenceProfile(BVFileSpec("/usr/share/color/icc/ghostscript/ps_cmyk.icc")));
  EXPECT_FALSE(tests.RunTest(kTestCompareDCS2PCS));
  // The general limits are still 0, so passing now proves that the ones for this direction and
  // intent take precedence.
  tests.SetLimit("CompareProfilesDCS2PCS1AverageLimit", 100);
  tests.SetLimit("CompareProfilesDCS2PCS1MaxLimit", 300);
  EXPECT_TRUE(tests.RunTest(kTestCompareDCS2PCS));
}

TEST(ICCProfileTest, LinksKeepWhatTheyPromise) {
  const auto keep = [](BVVector&) {};
  // Full black gets 0.2 of cyan, which is the "20.0 0.0 0.0 100.0" expected below. White has no
  // black and so stays clean.
  const auto enrichBlack = [](BVVector& c) { c[0] += 0.2 * c[3]; };
  const BVPtr<BVICCProfile> pure = MakeLink(keep, 0x1 | 0x80), rich = MakeLink(enrichBlack, 0),
                            broken = MakeLink(enrichBlack, 0x1 | 0x80);
  EXPECT_EQ(GetResult(*pure, kTestDeviceLinkPurity, 0, "Preserves100PctBlack"), "YES");
  EXPECT_EQ(GetResult(*pure, kTestDeviceLinkPurity, 0, "TotalInk"), "400.0%");
  // The text tells what the link does, Success whether that breaks a promise. This link made none,
  // so "NO" is still a success.
  EXPECT_EQ(GetResult(*rich, kTestDeviceLinkPurity, 0, "Preserves100PctBlack"),
            "NO (100% black becomes 20.0 0.0 0.0 100.0)");
  EXPECT_EQ(GetResult(*rich, kTestDeviceLinkPurity, 0, "Preserves100PctBlack", "Success"), "true");
  EXPECT_EQ(GetResult(*broken, kTestDeviceLinkPurity, 0, "Preserves100PctBlack", "Success"),
            "false");
  // Presets ask for most exceptions in another way, and devices may decide against one.
  for (const auto& [options, success] :
       {std::pair("DLExceptions = 4\nDLOptimizeExceptions = 529313\n", "false"),
        std::pair("DLExceptions = 1\nDLExceptions-Auto = 0\n", "true")}) {
    // These settings take the place of those from MakeLink, so the same table is judged by other
    // promises.
    BVDataBase settings;
    settings.Parse(options);
    SetProfileSettings(*broken, settings, false);
    EXPECT_EQ(GetResult(*broken, kTestDeviceLinkPurity, 0, "Preserves100PctBlack", "Success"),
              success);
  }
  // The gray ramp of pure black is the worst: at 100 the cyan is 20 off, while white at 0 is
  // unharmed.
  EXPECT_EQ(GetResult(*broken, kTestDeviceLinkPurity, 0, "PreservesGray"),
            "NO (maximum deviation: 20.0 at 0 0 0 100)");
  EXPECT_EQ(GetResult(*broken, kTestDeviceLinkPurity, 0, "PreservesWhite", "Success"), "true");
}

// Each channel of a screen has its gray, and a link its ink when nobody set a limit.
TEST(ICCProfileTest, LinksFromScreensAndGrayAreSound) {
  constexpr u32 kPureWhite = 0x80;
  // Equal channels stay equal: 0.5 in all three becomes 0.25 in all three, so gray gets darker but
  // keeps its neutrality.
  const auto darken = [](BVVector& c) { c *= c[0]; };
  // The second link lifts red alone: a gray of 0.5 becomes 0.55 0.5 0.5. At 1 nothing is added, so
  // white holds and only the gray is at fault.
  const BVPtr<BVICCProfile> dark = MakeLink(darken, kPureWhite, kColorRGB, kColorRGB),
                            red = MakeLink([](BVVector&c) { c[0] += .1 * (1 - c[0]); }, kPureWhite,
                                           kColorRGB, kColorRGB);
  EXPECT_EQ(GetResult(*dark, kTestDeviceLinkPurity, 0, "PreservesGray"), "YES");
  EXPECT_EQ(GetResult(*dark, kTestDeviceLinkPurity, 0, "PreservesGray", "Success"), "true");
  EXPECT_EQ(GetResult(*red, kTestDeviceLinkPurity, 0, "PreservesGray", "Success"), "false");

  // One channel of gray is spread over four inks, so a full value of 1 gives 4 * 100 = 400 %.
  const BVPtr<BVICCProfile> rich =
      MakeLink([](BVVector& c) { c[1] = c[2] = c[3] = c[0]; }, 0, kColorGray, kColorCMYK);
  EXPECT_EQ(GetResult(*rich, kTestDeviceLinkPurity, 0, "TotalInk"), "400.0%");
  BVDataBase settings;
  // With a limit stored in the profile the same 400 % is reported together with what is allowed.
  settings.SetInt("InkTotal", 300);
  SetProfileSettings(*rich, settings, false);
  EXPECT_EQ(GetResult(*rich, kTestDeviceLinkPurity, 0, "TotalInk"),
            "400.0% of ink, and 300% are allowed");
}

TEST(ICCProfileTest, SavedInkIsCounted) {
  const BVPtr<BVICCProfile> link = MakeLink(
      [](BVVector& c) {
        // A tenth of cyan, magenta and yellow is saved and black is kept, so the saving over all
        // inks must stay below 10.
        for (i32 i = 0; i < 3; ++i) c[i] *= 0.9;
      },
      0);
  const double saved = std::stod(GetResult(*link, kTestSaveInk, 0, "SaveInkAmount"));
  EXPECT_GT(saved, 5);
  EXPECT_LT(saved, 10);
  EXPECT_EQ(GetResult(*link, kTestSaveInk, 0, "SaveInkFailureTACMax"), "0.0");
  // Adds black and takes nothing away. Full cyan alone goes from 100 to 110, which is the increase
  // of 10.0% expected below, while the sum of the three colours never grows.
  const BVPtr<BVICCProfile> more = MakeLink([](BVVector& c) { c[3] += 0.1 * c[0]; }, 0);
  EXPECT_EQ(GetResult(*more, kTestSaveInk, 0, "SaveInkAmount", "Success"), "false");
  EXPECT_EQ(GetResult(*more, kTestSaveInk, 0, "SaveInkFailureCMYMax"), "0.0");
  EXPECT_NE(
      GetResult(*more, kTestSaveInk, 0, "SaveInkFailureTACMax").find("TAC increase (10.0%) at "),
      std::string::npos);
}

// The white of the connection space misses the end of the table, where the paper is.
TEST(ICCProfileTest, AWhiteThatMissesTheTableIsRepaired) {
  const BVPtr<BVICCProfile> press = BVNew<BVICCProfile>();
  BVICCHeader& header = press->GetHeader();
  header.deviceClass = FourCC("prtr");
  header.colorSpace = kColorCMYK;
  header.pcs = kColorLab;
  const BVPtr<BVICCLutTag> tag = BVNew<BVICCLutTag>(FourCC("B2A0"));
  // The fourth number is the count of entries in each input curve, which the loop below fills one
  // by one.
  SetLutShape(*tag, {3, 4, 17, 4096, 2});
  BVTrafoList toInk({BVNew<BVDefaultColorTrafo>(kColorLab, kColorCMYK)});
  // The conversion works in the units of its colours, the grid in values from 0 to 1, so it has to
  // be wrapped before it is written.
  WrapInNormTrafos(&toInk);
  InitLut(*tag, kColorLab, kColorCMYK);
  WriteLutGrid(*tag, toInk);
  for (i32 i = 0; i < 4096; ++i) {  // bent, but with the ends of an encoding of 16 bits
    // The added term is 0 at x = 0 and at x = 0.9961, so white keeps the mark that the repair
    // looks for. In between the curve is bent: 0.5 becomes about 0.512.
    const double x = i / 4095.0;
    WriteLutInputEntry(*tag, i, BVVector::Of(x + 0.05 * x * (65280 / 65535.0 - x), x, x));
  }
  press->AddTag(tag);

  // A run without repairing comes first, to show that the profile really fails.
  EXPECT_EQ(GetResult(*press, kTestWhitePointPCS2DCS, 0, "WhitePointPCS2DCSPerceptual", "Success"),
            "false");
  BVICCProfileTest repair(press.Get(), false);
  repair.SetFix(true);
  repair.SetRendering(0);
  repair.RunTest(kTestWhitePointPCS2DCS);
  BVDataBase results;
  repair.GetResults(results);
  // Above 0 because the colour stands before the mark in the text.
  EXPECT_GT(BVTestResult::GetResultText(results, "WhitePointPCS2DCSPerceptual").Find(" REPAIRED"),
            0);
  EXPECT_TRUE(BVTestResult::IsSuccess(results, "WhitePointPCS2DCSPerceptual"));
  // A new run that repairs nothing succeeds, so the table itself was changed and not just the
  // entry.
  EXPECT_EQ(GetResult(*press, kTestWhitePointPCS2DCS, 0, "WhitePointPCS2DCSPerceptual", "Success"),
            "true");
}

// A white that cannot be repaired is a fault of a printer's profile; screens may want theirs so.
TEST(ICCProfileTest, DotsInTheWhiteAreFoundWhileRepairing) {
  // While repairing, a printer gets a verdict and a screen none, which GetResults shows as a
  // missing value.
  for (const auto& [deviceClass, success] :
       {std::pair(FourCC("prtr"), "false"), std::pair(FourCC("mntr"), "none")}) {
    const BVPtr<BVICCProfile> press = BVNew<BVICCProfile>();
    press->GetHeader().deviceClass = deviceClass;
    press->GetHeader().colorSpace = kColorCMYK;
    press->GetHeader().pcs = kColorLab;
    const BVPtr<BVICCLutTag> tag = BVNew<BVICCLutTag>(FourCC("B2A0"));
    SetLutShape(*tag, {3, 4, 9, 2, 2});
    InitLut(*tag, kColorLab, kColorCMYK);  // 100 % everywhere, and so in white
    press->AddTag(tag);
    BVICCProfileTest test(press.Get(), false);
    // Repairing is switched on, but moving the white along the curve cannot help where every point
    // of the grid has full ink.
    test.SetFix(true);
    test.SetRendering(0);
    test.RunTest(kTestWhitePointPCS2DCS);
    BVDataBase results;
    test.GetResults(results);
    EXPECT_EQ(results.GetString("Tests/WhitePointPCS2DCSPerceptual/Success", "none"), success);
  }
}

// The link returns what it gets, so two neighbours are as far apart afterwards as before. The
// small tolerance allows for the rounding of the table.
TEST(ICCProfileTest, SlopeOfAnIdentityIsOne) {
  const BVPtr<BVICCProfile> link = MakeLink([](BVVector&) {}, 0);
  BVICCProfileTest tests(link.Get(), false);
  tests.SetRendering(0);
  EXPECT_TRUE(tests.RunTest(kTestSlopeDCS2PCS));
  BVDataBase results;
  tests.GetResults(results);
  EXPECT_NEAR(BVTestResult::GetResultText(results, "SlopeDCS2PCS)Perceptual (Max)").ToDouble(), 1,
              0.001);
}

// A step along any one channel is seen.
TEST(ICCProfileTest, TheSteepestPlaceIsFound) {
  // Channels differ in the step of the index between neighbours, so each one needs its own turn.
  for (i32 channel = 0; channel < 4; ++channel) {
    // Doubling rises with a slope of 2 up to one half; beyond that the result is cut at full ink
    // and the slope is 0. The steepest place is therefore in the lower half and the maximum is 2,
    // whichever channel it is.
    const BVPtr<BVICCProfile> link =
        MakeLink([channel](BVVector& c) { c[channel] = std::min(2 * c[channel], 100.0); }, 0);
    BVICCProfileTest tests(link.Get(), false);
    tests.SetRendering(0);
    tests.RunTest(kTestSlopeDCS2PCS);
    BVDataBase results;
    tests.GetResults(results);
    EXPECT_NEAR(BVTestResult::GetResultText(results, "SlopeDCS2PCS)Perceptual (Max)").ToDouble(), 2,
                0.01)
        << channel;
  }
}

}  // namespace
