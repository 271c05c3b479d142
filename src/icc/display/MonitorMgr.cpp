/*
 * Keeps the list of monitors, real or simulated, and the profile that belongs to each. Callers
 * come through GetInstance, which brings the list up to date before it hands out the manager. Real
 * monitors come from the functions in displays, simulated ones from MonitorSimulation, and a
 * setting decides between them. The public methods take mutex_, while Enumerate and GetRecord
 * expect it to be held already. A profile that was set is installed as a file, tied to the device
 * and then remembered in the record.
 */
#include "icc/display/MonitorMgr.h"

#include <cerrno>
#include <cstring>

#include "base/core/Debug.h"
#include "base/core/Error.h"
#include "base/platform/System.h"
#include "base/settings/DataBase.h"
#include "base/settings/GlobalSettings.h"
#include "icc/display/MonitorSimulation.h"
#include "icc/profile/ICCProfileBasic.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/profile/ProfileSettings.h"

namespace {

constexpr char kSource[] = "BVMonitorMgr";
constexpr char kProfileKey[] = "ICCProfile";

bool IsValidEDID(const BVArray<u8>& edid) {
  constexpr u8 kHeader[] = {0, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0};
  // The length is checked first, so that the comparison does not read past a shorter block.
  return edid.GetCount() >= 128 && edid.GetCount() <= 256 &&
         std::memcmp(edid.GetData(), kHeader, sizeof kHeader) == 0;
}

// Profiles remember the display that they were made for. A new one for the same display takes the
// place of its forerunner; any other profile of that name belongs to somebody else.
bool IsMadeFor(const BVFileSpec& file, i32 index) {
  if (!BVSystem::FileExists(file)) return false;
  const BVErrorProbe probe;
  try {
    BVICCProfileBasic profile;
    profile.ReadFile(file);
    // The display is stored as text, so monitor 1 matches "1". A file that cannot be read counts
    // as somebody else's and is not replaced.
    return GetProfileSettings(profile)->GetString("MntrID") == BVString::Format("%d", index);
  } catch (const BVError&) {
    return false;
  }
}

}  // namespace

MonitorMgr& MonitorMgr::GetInstance() {
  // Created once and never destroyed, so that it can still be used while the program ends.
  static MonitorMgr& manager = *new MonitorMgr;
  manager.Update();
  return manager;
}

void MonitorMgr::Update() {
  const BVLock lock(mutex_);
  const bool isSimulated = BVGlobalSettings::GetBool("MonitorSimulation", false, true);
  // Work is done on the first call and whenever the setting has changed; otherwise the list stays,
  // with the profiles remembered in it.
  if (isEnumerated_ && isSimulated == isSimulated_) return;
  isSimulated_ = isSimulated;
  Enumerate();
  // Set last, so that a first attempt that raises is repeated by the next call.
  isEnumerated_ = true;
}

void MonitorMgr::Enumerate() {
  // The remembered profiles go with the records, and GetMonitorProfile then has to ask the display
  // system again.
  monitors_.RemoveAll();
  if (isSimulated_) {
    for (i32 i = 0, count = MonitorSimulation::GetDisplayCount(); i < count; ++i) {
      const MonitorSimulation::Rect rect = MonitorSimulation::GetDisplayRect(i);
      MonitorRecord record;
      record.display.name = BVString::Format("Simulated Monitor %d", i);
      record.display.left = rect.left;
      record.display.top = rect.top;
      record.display.right = rect.right;
      record.display.bottom = rect.bottom;
      record.display.isPrimary = i == 0;
      monitors_.Add(record);
    }
    return;
  }
  for (const displays::Display& display : displays::List()) {
    MonitorRecord record;
    record.display = display;
    if (!IsValidEDID(display.edid)) {
      BVDebug::Printf(BVDebug::kMonitor,
                      "MonitorMgr::SetEDID for monitor index '%d' failed due to invalid EDID",
                      monitors_.GetCount());
      BVDebug::Printf(BVDebug::kMonitorVerbose, "-> %s",
                      BVString::HexDump(display.edid.GetData(), display.edid.GetCount()).CStr());
      // Just the EDID is dropped. The monitor stays in the list, so that indices keep matching
      // those of displays::List.
      record.display.edid.RemoveAll();
    }
    monitors_.Add(record);
  }
}

// The reference points into monitors_, which Enumerate empties, so it is good only while the
// caller holds the lock.
const MonitorRecord& MonitorMgr::GetRecord(i32 index, i32 line) const {
  if (index < 0 || index >= monitors_.GetCount()) BVRaise(BVError::IndexError, kSource, line);
  return monitors_[index];
}

BVString MonitorMgr::GetMonitorName(i32 index) const {
  const BVLock lock(mutex_);
  return GetRecord(index, 1074).display.name;
}

BVFileSpec MonitorMgr::GetMonitorProfile(i32 index, bool throwIfNone) const {
  const BVLock lock(mutex_);
  // Simulated monitors answer from their own settings; throwIfNone plays no part here.
  if (isSimulated_) return BVFileSpec(MonitorSimulation::GetValue(kProfileKey, "", index));
  const MonitorRecord& record = GetRecord(index, 686);
  // A profile set through this manager comes first, as it still has the type and creator that a
  // path from the display system lacks.
  if (!record.profile.GetPath().IsEmpty()) return record.profile;
  const BVFileSpec profile = displays::GetProfile(record.display.name);
  if (throwIfNone && profile.GetPath().IsEmpty()) BVRaise(BVError::NoSystemProfile, kSource, 707);
  return profile;
}

void MonitorMgr::SetMonitorProfile(i32 index, const BVFileSpec& profile) {
  const BVLock lock(mutex_);
  if (isSimulated_) return MonitorSimulation::SetValue(kProfileKey, profile.GetPath(), index);
  const displays::Display display = GetRecord(index, 1074).display;
  if (display.monitor.IsEmpty()) {
    const BVString text = "EnumDisplayDevices failed for \"" + display.name + "\"";
    BVError::ThrowSystemError(ENODEV, text.CStr());
  }
  // Where a profile of this name would already stand. Whether it may be replaced depends on
  // IsMadeFor, that is, on the monitor that the file there was made for.
  const BVFileSpec place(profile.GetName(), BVFileSpec::kProfileFolder);
  BVFileSpec installed;
  if (const i32 error =
          BVSystem::InstallColorProfile(profile, IsMadeFor(place, index), &installed)) {
    BVDebug::Printf(BVDebug::kGeneral, "InstallColorProfile failed with %d", error);
    const BVString text = "InstallColorProfile failed for \"" + profile.GetPath() + "\"";
    BVError::ThrowSystemError(error, text.CStr());
  }
  // A new file may now be in the folder, so the list of profiles has to be read again.
  BVProfileListMgr::GetInstance().SetNeedsUpdate();
  const BVString name = installed.GetName();
  BVDebug::Printf(BVDebug::kGeneral, "DeviceID: %s", display.deviceID.CStr());
  if (const i32 error = displays::DisassociateProfile(name, display.deviceID)) {
    // Not raised: AssociateProfile takes the old entry out of the list itself before it puts the
    // name in front.
    BVDebug::Printf(BVDebug::kGeneral, "DisassociateColorProfileFromDevice failed with %d", error);
  }
  if (const i32 error = displays::AssociateProfile(name, display.deviceID)) {
    BVDebug::Printf(BVDebug::kGeneral, "AssociateColorProfileFromDevice failed with %d", error);
    const BVString text = "AssociateColorProfileWithDevice failed for \"" + name + "\"";
    BVError::ThrowSystemError(error, text.CStr());
  }
  // The path from the installation says nothing of these two, so they are carried over from the
  // profile that was passed in.
  installed.SetType(profile.GetType());
  installed.SetCreator(profile.GetCreator());
  // Comes last, so that after a failure the record still names the profile it had before.
  monitors_[index].profile = installed;
}

BVFileSpec GetMonitorProfile(i32 index, bool throwIfNone) {
  return MonitorMgr::GetInstance().GetMonitorProfile(index, throwIfNone);
}

// Takes the profile first and the index second, the other way round from the method.
void SetMonitorProfile(const BVFileSpec& profile, i32 index) {
  MonitorMgr::GetInstance().SetMonitorProfile(index, profile);
}
