/*
 * Builds profiles from a simulated display and checks what is read back from them and how well
 * they still fit. One helper makes the display for a given exponent, the other a profile of it
 * with settings given as text. Validation is then run with the same exponent and with a changed
 * one.
 */
#include "device/monitor/MonitorValidation.h"

#include "base/core/Error_test.h"
#include "base/settings/DataBase.h"
#include "chart/model/ColorSet.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"
#include "color/space/RGBXYZCurveTrafo.h"
#include "device/profile/ICCProfileMntr.h"
#include "icc/profile/ProfileSettings.h"

namespace {

const BVVector kWhite(3, kColorXYZ, 114, 120, 130);

BVRGBXYZCurveTrafo MakeDisplay(double gamma) {
  BVRGBXYZCurveTrafo display(kColorRGB, kColorXYZ);
  BVCurveLinearization curve;
  curve.SetGamma(gamma);
  display.SetCurve(curve);
  display.SetWhitePoint(kWhite);
  return display;
}

BVPtr<BVICCProfileMntr> NewProfile(double gamma, const char* settings) {
  BVRGBXYZCurveTrafo display = MakeDisplay(gamma);
  BVPtr<BVICCProfileMntr> profile = BVNew<BVICCProfileMntr>();
  SetMonitorMatrixTags(*profile, display, BVWhiteXYZTrafo::kBradford, true);
  SetTRCTagsFromGamma(*profile, BVVector::Of(gamma, gamma, gamma));
  BVDataBase store;
  store.Parse(settings);
  SetProfileSettings(*profile, store, false);
  return profile;
}

TEST(MonitorValidation, AimsOfProfiles) {
  // A kelvin of 0 means that the white must remain the display's own; other whites are compared by
  // temperature. The profile's exponent is 1.8, so 1.8 marks rows without a setting for it.
  const struct {
    const char* settings;
    double luminance, kelvin, gamma;
  } kCases[] = {
      {"", 120, 0, 1.8},
      {"Whitepoint = Native\nMntrWhite = 5000\nGamma = 2.2\n", 120, 0, 2.2},
      {"MntrWhite = 6500\nLuminance = 100\nMntrCurve = 2.4\n", 100, 6500, 2.4},
      {"MntrWhite = 6500\nLuminance = 100\nMntrLuminance = 90\n", 90, 6500, 1.8},
      {"MntrWhite = 6500\nMntrLuminance = 90\n", 120, 6500, 1.8},
      {"Whitepoint = \"48.21 50 41.245\"\n", 120, 5001, 1.8},
  };
  for (const auto& [settings, luminance, kelvin, gamma] : kCases) {
    const MonitorAim aim = ReadCalibrationTarget(*NewProfile(1.8, settings));
    EXPECT_NEAR(aim.white.Get(1), luminance, 0.01) << settings;
    EXPECT_NEAR(aim.gamma, gamma, 0.01) << settings;
    // No row sets ChromaticAdaptation, so this is the default, kBradford.
    EXPECT_EQ(aim.adaptation, 2);
    if (kelvin > 0) {
      EXPECT_NEAR(ConvertColor(kColorKelvin, aim.white)[0], kelvin, 30) << settings;
    } else {
      EXPECT_LT(Distance(aim.white, kWhite), 0.01) << settings;
    }
  }
}

TEST(MonitorValidation, TellsADisplayThatHasChanged) {
  const BVPtr<BVICCProfileMntr> profile = NewProfile(2.2, "");
  const BVMatrix rgb = MakeGridPatches(kColorRGB, 4);
  // The profile stays at 2.2 while the readings come from a display of the given exponent, so a
  // difference shows as an error of the profile.
  const auto validate = [&](double gamma, const BVMatrix& points) {
    BVDataBase results;
    BVRGBXYZCurveTrafo display = MakeDisplay(gamma);
    ValidateMonitorProfile(*profile, points, display.ApplyMatrix(points), results);
    return results;
  };
  const BVDataBase same = validate(2.2, rgb), changed = validate(1.9, rgb);
  EXPECT_LT(same.GetDouble("MaximumDeltaE"), 0.5);
  EXPECT_NEAR(same.GetDouble("Luminance"), 120, 0.01);
  EXPECT_NEAR(same.GetDouble("ReferenceLuminance"), 120, 0.01);
  EXPECT_NEAR(same.GetDouble("Temperature"), same.GetDouble("ReferenceTemperature"), 5);
  // 4 steps for each channel make 64 colours, with one distance for each.
  EXPECT_EQ(same.GetString("DeltaE").SplitAt(' ').GetCount(), 64);
  EXPECT_GE(same.GetString("Data").Find("NUMBER_OF_SETS 64"), 0);
  EXPECT_GT(changed.GetDouble("AverageGrayDeltaE"), 2);
  EXPECT_GT(changed.GetDouble("MaximumDeltaE"), changed.GetDouble("AverageDeltaE"));

  // Only the second and third colour of the grid remain, and neither is a gray.
  EXPECT_ERROR(BVError::DimMismatch, validate(2.2, rgb.SubMatrix(0, 1, 3, 2)));
}

}  // namespace
