// Displays for tests, in a folder of their own, which is also that of the user's profiles.
#pragma once

#include "base/platform/Platform_test.h"
#include "base/settings/GlobalSettings.h"
#include "icc/display/MonitorMgr.h"

// The example of docs/displays.md, with a second display that refuses nearly all.
inline constexpr char kDisplays[] = R"(Display0 =
{
	Name = DISPLAY1
	Monitor = DISPLAY1/Monitor0
	DeviceID = MONITOR/TST0001/0000
	Rect = "0 0 1920 1080"
	Primary = true
	EDID = 00FFFFFFFFFFFF00
	Gamma = ReadWrite
}
Display1 =
{
	Name = DISPLAY2
	Gamma = ReadOnly
}
Display2 =
{
	Name = DISPLAY3
	Gamma = None
}
)";

class Monitors : public TestFolder {
 protected:
  Monitors() {
    for (const u32 id : kFolders) BVFileSpec::SetSpecialFolderPath(id, folder.c_str());
    Update(true);
  }
  ~Monitors() override {
    Update(true);
    Update(false);
    for (const u32 id : kFolders) BVFileSpec::SetSpecialFolderPath(id, "");
    Update(true);
    Update(false);
  }
  // The displays are looked for when this option changes.
  static void Update(bool isSimulated) {
    BVGlobalSettings::SetString("MonitorSimulation", isSimulated ? "true" : "false");
    MonitorMgr::GetInstance();
  }

  static constexpr u32 kFolders[] = {1, 2, 3, BVFileSpec::kMakerFolder};
};
