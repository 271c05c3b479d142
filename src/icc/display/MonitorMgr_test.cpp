#include "icc/display/MonitorMgr.h"

#include "base/core/Error_test.h"
#include "base/settings/DataBase.h"
#include "icc/display/Gamma.h"
#include "icc/display/MonitorMgr_test.h"
#include "icc/display/MonitorSimulation.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ICCProfile_test.h"
#include "icc/profile/ProfileSettings.h"

namespace {

constexpr char kSimulation[] = R"(Display0 = Left
Display1 = Right
Rect0 = Left/Place
Left =
{
	Place = "10 20 300 400"
}
Right =
{
	ICCProfile = /right.icc
}
)";

TEST_F(Monitors, AMachineWithoutDisplays) {
  Update(false);
  const BVFileSpec profile((GetTestProfile("display") + ".icc").c_str());
  EXPECT_ERROR(BVError::IndexError, GetMonitorProfile(0, false));
  EXPECT_ERROR(BVError::IndexError, SetMonitorProfile(profile, 0));
  EXPECT_ERROR(BVError::IndexError, BVGamma().ReadFromDisplay());
}

TEST_F(Monitors, ProfilesOfDescribedDisplays) {
  Put("Displays.txt", kDisplays);
  Update(false);
  EXPECT_EQ(MonitorMgr::GetInstance().GetMonitorName(0), "DISPLAY1");
  EXPECT_EQ(GetMonitorProfile(0, false).GetPath(), "");
  EXPECT_ERROR(BVError::NoSystemProfile, GetMonitorProfile(0, true));

  const BVFileSpec notInstalled((GetTestProfile("display") + ".txt").c_str());
  EXPECT_ERROR(BVError::SystemError, SetMonitorProfile(notInstalled, 0));
  EXPECT_EQ(GetMonitorProfile(0, false).GetPath(), "");

  const std::string path = GetTestProfile("display") + ".icc";
  SetMonitorProfile(BVFileSpec(path.c_str()), 0);
  const BVFileSpec installed((folder + "display.icc").c_str());
  EXPECT_EQ(GetMonitorProfile(0, true), installed);
  SetMonitorProfile(installed, 0);  // onto itself
  EXPECT_EQ(std::filesystem::file_size(folder + "display.icc"), std::filesystem::file_size(path));
  EXPECT_ERROR(BVError::SystemError, SetMonitorProfile(installed, 1));  // no monitor there

  // Another process, and then the profile before the last one.
  SetMonitorProfile(BVFileSpec((GetTestProfile("version4") + ".icc").c_str()), 0);
  Update(true);
  Update(false);
  EXPECT_EQ(GetMonitorProfile(0, true).GetName(), "version4.icc");
  std::filesystem::remove(folder + "version4.icc");
  EXPECT_EQ(GetMonitorProfile(0, true).GetName(), "display.icc");
}

TEST_F(Monitors, InstalledProfilesStay) {
  Put("Displays.txt", kDisplays);
  Update(false);
  std::filesystem::create_directory(folder + "new");
  const BVFileSpec file((folder + "new/mine.icc").c_str());
  // Answers the name that the profile gets among the user's.
  const auto set = [&](const char* monitor, const char* description) {
    BVICCProfile profile;
    profile.SetDescription(description);
    BVDataBase settings;
    settings.SetString("MntrID", monitor);
    SetProfileSettings(profile, settings, true);
    profile.WriteFile(file);
    SetMonitorProfile(file, 0);
    const BVFileSpec installed = GetMonitorProfile(0, true);
    EXPECT_EQ(Text(installed.GetName().CStr()), Text("new/mine.icc"));
    return std::string(installed.GetName().CStr());
  };
  std::filesystem::copy(GetTestProfile("printer") + ".icc", folder + "mine.icc");
  const std::string foreign = Text("mine.icc");
  EXPECT_EQ(set("0", "a"), "mine 2.icc");
  EXPECT_EQ(Text("mine.icc"), foreign);
  std::filesystem::remove(folder + "mine.icc");
  EXPECT_EQ(set("1", "b"), "mine.icc");
  EXPECT_EQ(set("0", "c"), "mine 3.icc") << "made for another display";
  std::filesystem::remove(folder + "mine.icc");
  EXPECT_EQ(set("0", "d"), "mine.icc");
  EXPECT_EQ(set("0", "e"), "mine.icc") << "the display is calibrated anew";
}

TEST_F(Monitors, SimulatedDisplays) {
  EXPECT_EQ(MonitorSimulation::GetDisplayCount(), 0);
  EXPECT_ERROR(BVError::IOErr, MonitorSimulation::SetValue("ICCProfile", "/left.icc", 0));
  Put("MonitorSimulation.txt", kSimulation);
  Update(false);
  Update(true);
  EXPECT_EQ(MonitorMgr::GetInstance().GetMonitorName(1), "Simulated Monitor 1");
  EXPECT_ERROR(BVError::IndexError, MonitorMgr::GetInstance().GetMonitorName(2));
  EXPECT_EQ(MonitorSimulation::GetDisplayRect(0).right, 310);
  EXPECT_EQ(MonitorSimulation::GetDisplayRect(1).left, 1280);
  EXPECT_EQ(MonitorSimulation::GetDisplayRect(1).bottom, 1024);

  SetMonitorProfile(BVFileSpec("/left.icc"), 0);
  SetMonitorProfile(BVFileSpec("/other.icc"), 1);
  EXPECT_EQ(GetMonitorProfile(0, true).GetPath(), "/left.icc");
  EXPECT_EQ(GetMonitorProfile(1, true).GetPath(), "/right.icc");
  EXPECT_EQ(MonitorSimulation::GetValue("ICCProfile", "", -1), "/left.icc");
  EXPECT_EQ(Text("MonitorSimulation.txt"), kSimulation);

  // What cannot be read is not written over.
  const std::string damaged = "Left =\n{\n\tICCProfile: /left.icc\n}\n";
  Put("MonitorSimulationControls.txt", damaged);
  EXPECT_ERROR(BVError::FormatErr, SetMonitorProfile(BVFileSpec("/new.icc"), 0));
  EXPECT_EQ(Text("MonitorSimulationControls.txt"), damaged);
}

TEST_F(Monitors, RampsOfDisplays) {
  Put("Displays.txt", kDisplays);
  Update(false);
  BVGamma gamma;
  gamma.SetFromFormula(BVVector::Of(0, 0, 0), BVVector::Of(255, 250, 245),
                       BVVector::Of(2.2, 2.2, 1));
  gamma.WriteToDisplay();
  const BVArray<u8> data = gamma.GetVcgtData();
  EXPECT_EQ(Text("DISPLAY1.ramp"), std::string(data.begin() + 10, data.begin() + 1546));
  BVGamma read;
  read.ReadFromDisplay();
  EXPECT_EQ(read.GetValue(0, 128), gamma.GetValue(0, 128));
  EXPECT_TRUE(read.IsAvailable());

  read.SetDisplayIndex(1);
  read.ReadFromDisplay();
  EXPECT_EQ(read.GetValue(2, 255), 65535);
  EXPECT_ERROR(BVError::InvalidGammaTable, read.WriteToDisplay());
  EXPECT_FALSE(read.IsAvailable());
  read.SetDisplayIndex(2);
  EXPECT_ERROR(BVError::VideocardHasNoGammaTable, read.ReadFromDisplay());
  EXPECT_ERROR(BVError::VideocardHasNoGammaTable, read.WriteToDisplay());
  Put("DISPLAY1.ramp", "short");
  read.SetDisplayIndex(0);
  EXPECT_ERROR(BVError::VideocardHasNoGammaTable, read.ReadFromDisplay());
}

}  // namespace
