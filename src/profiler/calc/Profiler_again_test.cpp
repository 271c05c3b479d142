// One profiler for years: whatever it calculated before, it makes what a new one would make.
#include <iterator>
#include <map>
#include <string>
#include <utility>

#include "base/core/Error_test.h"
#include "base/core/Progress.h"
#include "chart/model/ColorSet.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/model/Press_test.h"
#include "icc/tag/ICCTag.h"
#include "profiler/calc/Profiler.h"

namespace {

// Runs one long-lived profiler through several kinds of profile, twice for each kind with
// different options, and compares both results with those of profilers made for that single
// calculation. A cancelled calculation comes before the first full one, so leftovers of broken-off
// work would show as well. The fixture builds the charts from a simulated press and makes the
// helper profiles on demand, through the same function that makes the expected results. Both sides
// must get the same table sizes, chart, type and options, or the comparison means nothing.
enum Chart {
  kPress,
  kTurnedPress,
  kFiveInks,
  kTurnedFiveInks,
  kTints,
  kScreen,
  kPapers,
  kInks,
  kNone
};

// A value "@name" is a profile that is handed over. What the second calculation does not set is
// cleared.
struct Kind {
  // The text for the option ProfileType.
  const char* type;
  Chart chart;
  // Option lists of the form "key=value;key=value" for the first and the second calculation. An
  // empty list sets nothing.
  const char *first, *second;
};

// The order of rows matters: a test takes every sixth row, so rows 0, 6, 12 and 18 follow each
// other on one profiler, while neighbours in this list do not meet.
constexpr Kind kKinds[] = {
    {"OptimizeColors", kTints, "SrcProfile=@names;DstProfile=@press",
     "SrcProfile=@names;DstProfile=@other"},
    {"MergeDeviceLink", kTints, "SrcProfile=@press;DstProfile=@other",
     "SrcProfile=@press;DstProfile=@press;MixInkOpacity=40"},
    {"Printer", kPress, "", "BlackGeneration=MaxK;InkTotal=300;PerceptualCompression=1"},
    {"Printer", kTurnedPress, "ChannelOrder=3 2 1 0;WorkingSpace=RGB", "ChannelOrder=Auto"},
    {"Printer", kTurnedFiveInks, "ChannelOrder=3 2 1 0 4;WorkingSpace=CMYK", ""},
    {"Printer", kPress, "RefProfile=@limited;MeasurementCorrection=2", "RefProfile=@other"},
    {"Printer", kPress, "BlackGeneration=Profile;DstProfile=@limited",
     "BlackGeneration=Profile;DstProfile=@press"},
    {"LinearizePrinter", kPress, "RefProfile=@press", "RefProfile=@other"},
    {"MergePrinter", kPress, "RefProfile=@press", "RefProfile=@other;MixInkOpacity=40"},
    {"Input", kScreen, "", "PerceptualChromaCompression=25"},
    {"Monitor", kScreen, "MntrMode=Profile", "MntrWhite=6500;MntrCurve=2.2"},
    {"Adaptation", kPapers, "", "AdaptationType=CAT02"},
    {"Correction", kPress, "CorrectionTemperature=500", "ChromaCompression=20"},
    {"DeviceLink", kPress, "SrcProfile=@press;DstProfile=@other;DLSrcWhite=DstProfile;Rendering=3",
     "SrcProfile=@other;DstProfile=@press;DLType=6;DLExceptions=1"},
    {"DirectLink", kPress, "", "DLExceptions=1"},
    {"OptimizeDeviceLink", kPress, "SrcProfile=@press;DstProfile=@other;Src2DstProfile=@link",
     "SrcProfile=@other;DstProfile=@press;Src2DstProfile=@link;Rendering=3"},
    {"InkLimitDeviceLink", kPress, "InkTotal=260", "InkTotal=200;InkLimitMode=clip"},
    {"InkSplitDeviceLink", kPress, "InkSplitChannels=4 6 4 0 5 1", "InkSplitChannels=4 5 4 0"},
    {"LinearizationDeviceLink", kPress, "", "LinearizationType=G7-CMYK"},
    {"PreviewProfile", kPress, "SrcProfile=@press", "SrcProfile=@other"},
    {"ColorSeparation", kPress, "", "ColorSeparationLinearization=1;InkLimitChannel=50 50 50 50"},
    {"EditProfile", kNone, "SrcProfile=@press;B2A0EditMode=2;RefProfile=@link",
     "SrcProfile=@other;B2A0EditMode=4;RefProfile=@link"},
    {"NamedColors", kInks, "RefProfile=@press", "RefProfile=@other"},
    {"TestchartColors", kPress, "MaxPatchCount=50", "TestchartType=Linearization"},
};

// A user who changes his mind.
struct Cancelling : BVProgress {
  void SetProgress(double fraction) override {
    // Breaking off at this point leaves a calculation half done, with part of its state already
    // filled.
    if (fraction > 0.3) BVRaise(BVError::Cancel, "test", __LINE__);
  }
};

// The profile as it stands, but for what tells of time.
std::map<u32, BVPtr<BVICCTag>> GetTables(const BVICCProfile& profile) {
  std::map<u32, BVPtr<BVICCTag>> tables;
  for (i32 i = 0; i < profile.GetTagCount(); ++i) {
    BVICCTag* const tag = profile.GetTagAt(i);
    const u32 signature = tag->GetSignature();
    // The settings hold ProfilingTime and the events are a log of the run, so both may differ
    // between two equal calculations.
    if (signature == FourCC("Info") || signature == FourCC("evts")) continue;
    tables[signature] = BVPtr<BVICCTag>(tag, false);
  }
  return tables;
}

// Profiles take their time: each core has some of the kinds.
constexpr size_t kParts = 6;

// The parameter is the first row of the test. Googletest makes a new fixture for each test, so
// helper profiles are shared between the rows of one test but not between tests.
class OneProfiler : public testing::TestWithParam<size_t> {
 protected:
  // Made when a kind wants it.
  BVICCProfile* GetProfile(const std::string& name) {
    constexpr double kOtherGain = 0.65;
    // Only the first option list is used here. Some profiles need others: "names" asks for "press"
    // while it is being made, which leads back into GetProfile.
    static const std::map<std::string, Kind> made = {
        {"press", {"Printer", kPress, "", ""}},
        {"limited", {"Printer", kPress, "InkTotal=240;BlackGeneration=MinK", ""}},
        {"other", {"Printer", kPress, "", ""}},
        {"names", {"NamedColors", kInks, "RefProfile=@press", ""}},
        {"link", {"DeviceLink", kPress, "SrcProfile=@press;DstProfile=@other", ""}}};
    // The reference survives the nested calls that add other profiles, since inserting into a
    // std::map does not move its elements.
    BVPtr<BVICCProfile>& profile = profiles[name];
    if (!profile) {
      // "other" is the press with another gain. The gain is put back afterwards, because the
      // charts of the tests are printed with it too.
      const double usual = std::exchange(gain, name == "other" ? kOtherGain : gain);
      profile = BVNew<BVICCProfile>(*CalcAnew(made.at(name), made.at(name).first));
      gain = usual;
    }
    return profile.Get();
  }

  void SetChart(BVTNRProfiler& profiler, Chart chart) const {
    const i32 inks = chart == kTurnedFiveInks || chart == kTints ? 5 : 4;
    TestPress press(inks, gain);
    // The five-ink chart for tints is made of ramps of single channels, the others start as a grid
    // over all inks.
    BVMatrix device = chart == kTints ? MakeChannelRampPatches(press.GetSrcType(), 5, 0)
                                      : MakeGridPatches(press.GetSrcType(), 3);
    if (chart == kScreen) {
      // A screen needs no press: its measurements are the plain conversion of the RGB patches to
      // Lab.
      device = MakeGridPatches(kColorRGB, 5);
      return profiler.SetData(device, ConvertColors(kColorLab, device));
    }
    if (chart == kPapers) {
      // Two papers are one white each, both in XYZ, so the first matrix holds no device values
      // here.
      const BVMatrix white(BVVector(3, kColorXYZ, 80, 83, 60));
      return profiler.SetData(white, BVMatrix(BVVector(3, kColorXYZ, 82, 84, 78)));
    }
    if (chart == kNone) return profiler.SetData(BVMatrix(), BVMatrix());
    if (chart == kInks) return profiler.SetData(device * 0.5, BVMatrix());
    // The press prints the patches in its own ink order, so they must be measured before the rows
    // are turned.
    const BVMatrix measured = press.ApplyMatrix(device);
    if (chart == kTurnedPress || chart == kTurnedFiveInks) {
      // The copy is needed because the rows are swapped in place: by the time row 2 is written,
      // row 1 already holds the former row 2. A fifth ink keeps its row, which fits
      // "ChannelOrder=3 2 1 0 4".
      const BVMatrix usual = device;
      for (i32 i = 0; i < 4; ++i) device.SetRow(i, usual.GetRow(3 - i));
    }
    profiler.SetData(device, measured);
  }

  void SetOptions(BVTNRProfiler& profiler, const char* options) {
    for (const BVString& option : BVString(options).SplitAt(';')) {
      const BVArray<BVString> words = option.SplitAt('=');
      // Anything but one key and one value is passed over, which also covers the empty lists.
      if (words.GetCount() != 2) continue;
      const BVString &key = words.GetAt(0), &value = words.GetAt(1);
      // "SrcProfile=@press" hands over the profile "press", made now if no row has wanted it yet.
      if (value.GetAt(0) == '@') {
        profiler.SetOptionProfile(key, GetProfile(value.RemovePrefix("@").CStr()));
      } else {
        profiler.SetOption(key, value);
      }
    }
  }
  // Sets the named keys to an empty text, whether they were given as texts or as profiles.
  static void ClearOptions(BVTNRProfiler& profiler, const char* options) {
    for (const BVString& option : BVString(options).SplitAt(';')) {
      profiler.SetOption(option.SplitAt('=').GetAt(0), "");
    }
  }
  // No row of the table names these options, so clearing a row leaves them in place for the next
  // one.
  static void SetTableSizes(BVTNRProfiler& profiler) {
    for (const char* table :
         {"GridA2B0", "GridA2B1", "GridA2B2", "GridB2A0", "GridB2A1", "GridB2A2", "GridGamut"}) {
      profiler.SetOption(table, "3");
    }
  }

  // What a profiler without a past makes of the kind. The result is copied, because the profiler
  // ends with this function.
  BVPtr<BVICCProfile> CalcAnew(const Kind& kind, const char* options) {
    BVTNRProfiler profiler;
    SetTableSizes(profiler);
    SetChart(profiler, kind.chart);
    profiler.SetOption("ProfileType", kind.type);
    SetOptions(profiler, options);
    EXPECT_ERROR(0, profiler.CalcProfile());
    return BVNew<BVICCProfile>(profiler.GetResult());
  }
  static void ExpectSame(const BVICCProfile& profile, const BVICCProfile& expected) {
    EXPECT_EQ(profile.GetColorSpace(), expected.GetColorSpace());
    const auto tables = GetTables(profile), wanted = GetTables(expected);
    // With equal counts, finding each wanted tag also proves that there is no extra one.
    EXPECT_EQ(tables.size(), wanted.size());
    for (const auto& [signature, tag] : wanted) {
      const auto found = tables.find(signature);
      EXPECT_TRUE(found != tables.end() && found->second->IsSameData(*tag))
          << BVString().FromSignature(signature).CStr();
    }
  }

  std::map<std::string, BVPtr<BVICCProfile>> profiles;
  // Used for the expected profiles and for the chart of the kept profiler alike.
  double gain = 0.8;
};

TEST_P(OneProfiler, CalculatesAsANewOneWould) {
  BVTNRProfiler profiler;
  SetTableSizes(profiler);
  for (size_t i = GetParam(); i < std::size(kKinds); i += kParts) {
    const Kind& kind = kKinds[i];
    SCOPED_TRACE((BVString(kind.type) + " " + kind.first).CStr());
    // Both expectations are calculated before the kept profiler is touched for this kind.
    const BVPtr<BVICCProfile> first = CalcAnew(kind, kind.first),
                              second = CalcAnew(kind, kind.second);
    SetChart(profiler, kind.chart);
    profiler.SetOption("ProfileType", kind.type);
    SetOptions(profiler, kind.first);
    // A calculation that ends without reporting more than 0.3 is accepted as well; an error must
    // be the cancellation.
    try {
      Cancelling user;
      profiler.CalcProfile(&user);
    } catch (const BVError& error) {
      EXPECT_EQ(error.GetCode(), BVError::Cancel);
    }
    // Nothing is set again after the cancellation, so the settings must have survived it.
    EXPECT_ERROR(0, profiler.CalcProfile());
    ExpectSame(profiler.GetResult(), *first);

    // Chart and type stay as they are; only the options change for the second calculation.
    ClearOptions(profiler, kind.first);
    SetOptions(profiler, kind.second);
    EXPECT_ERROR(0, profiler.CalcProfile());
    ExpectSame(profiler.GetResult(), *second);
    // Otherwise the options would reach the next kind: "BlackGeneration=Profile" of row 6 would
    // still hold for the correction in row 12.
    ClearOptions(profiler, kind.second);
  }
}
// The range excludes its end, so the parameters are 0 to 5, with four of the 24 rows each.
INSTANTIATE_TEST_SUITE_P(Kinds, OneProfiler, testing::Range(size_t{0}, kParts));

}  // namespace
