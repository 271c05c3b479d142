/*
 * Checks MakeSimulationProfile with its two kinds of source, a device profile and a device link.
 * Each test sends colours through the new profile and compares them, as Lab by way of Show, with
 * what the device itself shows. The link test needs profiles on disk, so its fixture points the
 * data folders of the user and of the machine into a test folder and marks the profile list as out
 * of date.
 */
#include "base/core/Error_test.h"
#include "base/io/FileSpec.h"
#include "base/platform/Platform_test.h"
#include "base/settings/DataBase.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/RGBXYZCurveTrafo.h"
#include "device/profile/DefaultProfiles.h"
#include "device/profile/ICCProfileLink.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/profile/ProfileSettings.h"

namespace {

BVVector Color(u32 type, double a, double b, double c) {
  return BVVector(3, type, a, b, c);
}

BVVector Show(const BVICCProfile& profile, const BVVector& color, i32 intent = kIntentRelative) {
  return ConvertColor(kColorLab, profile.GetForwardTrafo(intent)->Apply(color));
}

TEST(SimulationProfile, LimitsColorsToThoseOfTheDevice) {
  const BVPtr<BVICCProfile> device = GetDefaultProfile("sRGB");
  const BVPtr<BVICCProfile> profile = MakeSimulationProfile(*device);
  EXPECT_EQ(profile->GetDeviceClass(), FourCC("prtr"));
  EXPECT_EQ(profile->GetColorSpace(), kColorRGB);
  EXPECT_TRUE(profile->FindTag(FourCC("gamt")));
  // sRGB cannot show 80, -100, 60, so this case tests the limiting; white and the muted colours
  // must come through.
  const BVVector cases[] = {Color(kColorLab, 60, 20, 30), Color(kColorLab, 30, -10, -20),
                            Color(kColorLab, 80, -100, 60), Color(kColorLab, 100, 0, 0)};
  for (const BVVector& lab : cases) {
    const BVVector onDevice =
        device->GetInverseTrafo(kIntentRelative)->Apply(ConvertColor(kColorXYZ, lab));
    for (const i32 intent : {kIntentPerceptual, kIntentRelative, kIntentSaturation}) {
      const BVVector rgb = profile->GetInverseTrafo(intent)->Apply(lab);
      // The device side keeps to the relative intent, so that all three intents of the profile
      // have to agree with one and the same result.
      EXPECT_LT(MaxDistance(Show(*profile, rgb, intent), Show(*device, onDevice)), 2)
          << lab.ToText().CStr() << intent;
    }
  }
}

class SimulatedLinks : public TestFolder {
 protected:
  SimulatedLinks()
      : data_("XDG_DATA_HOME", folder + "user"), shared_("XDG_DATA_DIRS", folder + "all") {
    std::filesystem::create_directories(folder + "user/icc");
    BVProfileListMgr::GetInstance().SetNeedsUpdate();
  }
  // Marked once more, so that later tests do not go on with the profiles found in this folder.
  ~SimulatedLinks() override { BVProfileListMgr::GetInstance().SetNeedsUpdate(); }

 private:
  TestVariable data_, shared_;
};

TEST_F(SimulatedLinks, ShowWhatTheLinkPrints) {
  // Halves the red on the way from one space to the other.
  class Half : public BVDefaultColorTrafo {
   public:
    Half() : BVDefaultColorTrafo(kColorRGB, kColorRGB) {}
    BVVector Apply(const BVVector& in) override {
      return Color(kColorRGB, in[0] / 2, in[1], in[2]);
    }
    BVMatrix ApplyColumns(const BVMatrix& in) override { return BVTrafo::ApplyColumns(in); }
  };
  BVICCProfileLink link;
  SetDeviceLinkLut(link, BVNew<Half>().Get(), 256, 256, 17, false);
  BVDataBase settings;
  settings.SetString("SrcProfile", "source.icc");
  settings.SetString("DstProfile", "destination.icc");
  SetProfileSettings(link, settings, false);

  const BVPtr<BVICCProfile> source = GetDefaultProfile("Adobe RGB"),
                            destination = GetDefaultProfile("sRGB");
  source->WriteFile(BVFileSpec((folder + "user/icc/source.icc").c_str()));
  // The link names two profiles, and the second has no file yet. The list is not marked again
  // after that file is written, so the next call has to find it without help.
  EXPECT_ERROR(BVError::ArgErr, MakeSimulationProfile(link));
  destination->WriteFile(BVFileSpec((folder + "user/icc/destination.icc").c_str()));

  const BVPtr<BVICCProfile> profile = MakeSimulationProfile(link);
  const BVVector rgb = Color(kColorRGB, 200, 100, 50);
  // The link turns 200, 100, 50 into 100, 100, 50, and the destination decides how that looks.
  EXPECT_LT(MaxDistance(Show(*profile, rgb), Show(*destination, Color(kColorRGB, 100, 100, 50))),
            1);
  // Colours go in as they did into the link.
  const BVVector lab = Show(*source, rgb);
  EXPECT_LT(MaxDistance(profile->GetInverseTrafo(kIntentRelative)->Apply(lab), rgb), 3);
}

}  // namespace
