#include "icc/display/MonitorSimulation.h"

#include "base/core/Error.h"
#include "base/io/FileSpec.h"
#include "base/platform/System.h"
#include "base/settings/DataBase.h"

namespace {

constexpr i32 kMaxDisplays = 3;

BVFileSpec GetControlsFile() {
  return BVFileSpec("MonitorSimulationControls.txt", BVFileSpec::kMakerFolder);
}

struct Settings {
  BVDataBase description, controls;

  void Load() {
    const BVFileSpec file("MonitorSimulation.txt", BVFileSpec::kMakerFolder);
    if (!BVSystem::FileExists(file)) return;
    description.Load(file);
    const BVFileSpec controlsFile = GetControlsFile();
    if (BVSystem::FileExists(controlsFile)) controls.Load(controlsFile);
  }
  // What could be read before an error counts.
  void TryLoad() {
    const BVErrorProbe quiet;
    try {
      Load();
    } catch (const BVError&) {
    }
  }
  BVString GetName(i32 display) const {
    return description.GetString(BVString::Format("Display%d", display));
  }
  // The name of the block that describes the display.
  BVString FindBlock(i32 display, i32 line) const {
    for (i32 i = 0; i < kMaxDisplays; ++i) {
      if (display != -1 && display != i) continue;
      const BVString name = GetName(i);
      if (!name.IsEmpty() && description.FindSubDataBase(name)) return name;
    }
    BVRaise(BVError::IOErr, "BVMonitorSimulation", line);
  }
};

}  // namespace

i32 MonitorSimulation::GetDisplayCount() {
  Settings settings;
  settings.TryLoad();
  i32 count = 0;
  while (count < kMaxDisplays) {
    const BVString name = settings.GetName(count);
    if (name.IsEmpty() || !settings.description.HasKey(name)) break;
    ++count;
  }
  return count;
}

MonitorSimulation::Rect MonitorSimulation::GetDisplayRect(i32 display) {
  Settings settings;
  settings.TryLoad();
  const BVString path = settings.description.GetString(BVString::Format("Rect%d", display));
  const BVString beside = BVString::Format("%d 0 960 1024", display * 1280);
  BVArray<i32> sides(path.IsEmpty() ? beside : settings.description.GetString(path, beside));
  sides.SetSize(4);
  return {sides[0], sides[1], sides[0] + sides[2], sides[1] + sides[3]};
}

BVString MonitorSimulation::GetValue(const BVString& key, const BVString& defaultValue,
                                     i32 display) {
  Settings settings;
  settings.TryLoad();
  const BVString name = settings.FindBlock(display, 79);
  const BVDataBase* block = settings.description.FindSubDataBase(name);
  if (!block->HasKey(key)) block = settings.controls.FindSubDataBase(name);
  return block ? block->GetString(key, defaultValue) : defaultValue;
}

void MonitorSimulation::SetValue(const BVString& key, const BVString& value, i32 display) {
  Settings settings;
  settings.Load();
  const BVString name = settings.FindBlock(display, 106);
  settings.controls.GetSubDataBase(name, true)->SetString(key, value);
  settings.controls.Save(GetControlsFile());
}
