/*
 * Checks that writing a profile whose settings name a display also puts a copy into the folder of
 * the display profiles and assigns it to that display. One profile is written again and again with
 * other settings, so each step builds on the one before.
 */
#include "base/settings/DataBase.h"
#include "icc/display/MonitorMgr_test.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileSettings.h"
#include "TintoraProfiler.h"

namespace {

TEST_F(Monitors, GetTheProfilesThatAreMadeForThem) {
  Put("Displays.txt", kDisplays);
  Update(false);
  BVICCProfile profile;
  const auto handle = reinterpret_cast<BVICCProfileRef>(&profile);
  std::filesystem::create_directory(folder + "new");
  BVFileSpecRef file = BVName2FileSpec(BVNewFileSpecRef(), (folder + "new/mine.icc").c_str());
  EXPECT_EQ(BVWriteProfile(handle, file, 0), 0);
  // A text that holds no settings of the library must not keep the profile from being written.
  profile.SetTextTag(FourCC("Info"), "what others write here");
  EXPECT_EQ(BVWriteProfile(handle, file, 0), 0);

  // Stores the monitor in the settings inside the profile and writes it to the same file, so the
  // result depends on the monitor alone.
  const auto write = [&](const char* monitor) {
    BVDataBase settings;
    settings.SetString("MntrID", monitor);
    SetProfileSettings(profile, settings, false);
    return BVWriteProfile(handle, file, 0);
  };
  EXPECT_EQ(write(""), 0);
  EXPECT_EQ(write("7"), 7) << "no such display";
  // Neither the empty name nor the unknown display 7 may have given display 0 a profile.
  EXPECT_FALSE(GetMonitorProfile(0, false).HasName());
  EXPECT_EQ(write("0"), 0);
  EXPECT_EQ(GetMonitorProfile(0, false).GetPath(), (folder + "mine.icc").c_str());
  EXPECT_EQ(Text("mine.icc"), Text("new/mine.icc"));
  BVFreeFileSpecRef(file);
}

}  // namespace
