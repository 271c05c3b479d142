// Profiles of a display that is a model.
#include <cmath>

#include "base/core/Error_test.h"
#include "base/settings/DataBase.h"
#include "chart/model/ColorChart.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/Spectra.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"
#include "color/space/RGBXYZCurveTrafo.h"
#include "icc/display/Gamma.h"
#include "icc/tag/ICCTag.h"
#include "profiler/calc/Profiler.h"

namespace {

class MonitorProfiles : public testing::Test {
 protected:
  // With too blue a white of 140 cd/m2, and curves that differ.
  MonitorProfiles() : display(kColorRGB, kColorXYZ) {
    BVColorLinearization curves(kColorRGB);
    for (i32 i = 0; i < 3; ++i) curves.GetCurve(i).SetGamma(2.1 + 0.1 * i);
    display.SetCurves(curves);
    display.SetWhitePoint(BVVector(3, kColorXYZ, 130, 140, 170));
    display.SetBlackPoint(BVVector(3, kColorXYZ, 0.2, 0.2, 0.3));
    for (i32 i = 0; i < 3; ++i) patches.InsertColumn(-1, BVColors::GetRGBWhite());
    profiler.SetData(patches, display.ApplyMatrix(patches));
    profiler.SetOption("ProfileType", "Monitor");
  }
  const BVICCProfile& Calc(std::initializer_list<std::pair<const char*, const char*>> options) {
    for (const auto& [key, value] : options) profiler.SetOption(key, value);
    profiler.CalcProfile();
    return profiler.GetResult();
  }
  // What the calibrated display shows of a gray.
  BVVector Show(double gray) {
    BVGamma ramp;
    ramp.SetFromVcgt(profiler.GetResult().FindTag(FourCC("vcgt"))->GetData());
    return display.Apply(
        NewLinearizationFromGamma(&ramp)->Apply(BVVector(3, kColorRGB, gray, gray, gray)));
  }
  // Of the profile from what the calibrated display shows.
  double CalcDifference() {
    BVGamma ramp;
    ramp.SetFromVcgt(profiler.GetResult().FindTag(FourCC("vcgt"))->GetData());
    const BVMatrix colors = MakeRandomPatches(kColorRGB, 50, 0, 3);
    const BVMatrix shown =
        display.ApplyMatrix(NewLinearizationFromGamma(&ramp)->ApplyMatrix(colors));
    const auto adapted =
        BVNew<BVWhiteXYZTrafo>(Show(255), BVColors::GetD50White(), BVWhiteXYZTrafo::kBradford)
            ->ApplyMatrix(shown);
    return BVColorDifference(kDeltaE2000)
        .CalcDeltas(profiler.GetResult().GetForwardTrafo(1)->ApplyMatrix(colors), adapted)
        .GetMean();
  }

  BVRGBXYZCurveTrafo display;
  BVMatrix patches = MakeGridPatches(kColorRGB, 11);
  BVTNRProfiler profiler;
};

TEST_F(MonitorProfiles, AsItIs) {
  const BVICCProfile& profile = Calc({{"MntrMode", "Profile"}, {"Description", "My display"}});
  EXPECT_EQ(profile.GetDeviceClass(), FourCC("mntr"));
  EXPECT_STREQ(profile.GetName().CStr(), "My display");
  EXPECT_NEAR(profile.GetLuminance()[1], 140, 1);
  EXPECT_LT(MaxDistance(Show(128), display.Apply(BVVector(3, kColorRGB, 128, 128, 128))), 0.1);
  EXPECT_LT(CalcDifference(), 0.5);
  EXPECT_FALSE(profile.FindTag(FourCC("A2B0")));
  EXPECT_EQ(Calc({{"MntrFormat", "2"}}).GetLutInfo(FourCC("A2B0")), 9);
}

// Systems load the ramp of a profile: it must be the one that the display was measured with.
TEST_F(MonitorProfiles, CalibrationOfTheMeasurementsStays) {
  BVColorLinearization ramp(kColorRGB);
  BVString lines;
  for (i32 i = 0; i < 3; ++i) ramp.GetCurve(i).SetGamma(1.1 + 0.1 * i);
  for (i32 i = 0; i <= 50; ++i) {
    const BVVector level = BVVector::Of(i / 50.0, i / 50.0, i / 50.0);
    lines += BVVector::Of(i / 50.0).ToText() + " " +
             ramp.BVVectorLinearization::ApplyCurves(level).ToText() + "\n";
  }
  BVColorChart chart(patches, display.ApplyMatrix(ramp.ApplyMatrix(patches)));
  chart.GetInfo().SetInfo(BVChartInfo::kCalibration, lines);
  const BVString text = chart.WriteIT8();
  for (const char* mode : {"Profile", "0"}) {
    Calc({{"DCSData", text.CStr()},
          {"PCSData", text.CStr()},
          {"MntrMode", mode},
          {"MntrCurve", "2.2"}});
    EXPECT_LT(CalcDifference(), 0.7) << mode;
  }
}

// Some programs write white as 100, whatever light it had.
TEST_F(MonitorProfiles, LuminanceStandsBesideRelativeColors) {
  BVColorChart chart(patches, display.ApplyMatrix(patches) * (100.0 / 140));
  chart.SetInfoValue("NORMALIZED_TO_Y_100", "YES");
  chart.SetInfoValue("LUMINANCE_XYZ_CDM2", "130 140 170");
  const BVString text = chart.WriteIT8();
  EXPECT_NEAR(Calc({{"DCSData", text.CStr()}, {"PCSData", text.CStr()}, {"MntrMode", "Profile"}})
                  .GetLuminance()[1],
              140, 1);
  Calc({{"MntrMode", "0"}, {"MntrLuminance", "80"}});
  EXPECT_NEAR(Show(255)[1], 80, 1);
}

// Dark colours are as light as the display shows them, for every program that reads the profile.
TEST_F(MonitorProfiles, BlackIsInTheCurves) {
  const BVICCProfile& profile = Calc({{"MntrMode", "Profile"}});
  const BVVector shown = display.Apply(BVColors::GetRGBBlack());
  const double lightness = ConvertColor(kColorLab, shown * (100 / Show(255)[1]))[0];
  EXPECT_GT(lightness, 1);
  for (const i32 intent : {kIntentPerceptual, kIntentRelative, kIntentBVRelative}) {
    const BVVector black = profile.GetForwardTrafo(intent)->Apply(BVColors::GetRGBBlack());
    EXPECT_NEAR(ConvertColor(kColorLab, black)[0], lightness, 0.1) << intent;
    EXPECT_LT(profile.GetInverseTrafo(intent)->Apply(black).GetMax(), 0.5) << intent;
  }
}

TEST_F(MonitorProfiles, Calibrated) {
  Calc({{"MntrWhite", "6500"}, {"MntrCurve", "2.2"}, {"MntrLuminance", "80"}});
  const BVVector white = Show(255), wanted = CalcWhiteFromTemperature(6500, GetObserver2Table());
  EXPECT_NEAR(white[1], 80, 1);
  EXPECT_NEAR(white[0] / white[1], wanted[0] / wanted[1], 0.01);
  EXPECT_NEAR(white[2] / white[1], wanted[2] / wanted[1], 0.02);
  EXPECT_NEAR(std::log(Show(128)[1] / white[1]) / std::log(128 / 255.0), 2.2, 0.05);
  EXPECT_LT(CalcDifference(), 0.7);

  Calc({{"MntrWhite", "native"}, {"MntrLuminance", ""}, {"MntrBrightness", "50"}});
  EXPECT_NEAR(Show(255)[1], 70, 1);
  EXPECT_NEAR(Show(255)[0] / Show(255)[1], 130.0 / 140, 0.01);

  // Another display gets the look of this one.
  const BVPtr<BVICCProfile> aim = BVNew<BVICCProfile>(profiler.GetResult());
  aim->RemoveTag(FourCC("vcgt"));
  profiler.SetOption("MntrMode", "Auto");
  EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile());
  profiler.SetOptionProfile("SrcProfile", aim.Get());
  profiler.CalcProfile();
  EXPECT_NEAR(Show(255)[1], 70, 2);
}

TEST_F(MonitorProfiles, HistoryOfTests) {
  const BVPtr<BVICCProfile> profile =
      BVNew<BVICCProfile>(Calc({{"MntrMode", "Profile"}, {"Description", "My display"}}));
  profiler.SetOption("Description", "");
  profiler.SetOptionProfile("SrcProfile", profile.Get());
  for (i32 count = 1; count <= 2; ++count) {
    BVDataBase history;
    history.Parse(Calc({{"MntrMode", "Test"}}).GetText(FourCC("test")));
    EXPECT_EQ(history.GetInt("Count"), count);
    const BVDataBase* last = history.FindSubDataBase(BVString().FromInt(count - 1));
    ASSERT_TRUE(last);
    EXPECT_LT(last->GetDouble("AverageDeltaE", 100), 1);
    EXPECT_NEAR(last->GetDouble("Luminance"), 140, 1);
  }
  EXPECT_STREQ(profiler.GetResult().GetName().CStr(), "My display");
}

}  // namespace
