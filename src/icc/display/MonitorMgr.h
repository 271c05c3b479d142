// The displays of this machine in their order, and the profile of each. While the option
// "MonitorSimulation" is on, MonitorSimulation has the displays instead.
//
// The list is made on first use, and anew when that option changes; displays that are connected
// later are not seen. Any thread may ask. A display that there is not is error 7.
#pragma once

#include "base/core/Mutex.h"
#include "icc/display/DisplaySystem.h"

struct MonitorRecord {
  displays::Display display;
  BVFileSpec profile;  // the one that was set in this process
};

class MonitorMgr {
 public:
  static MonitorMgr& GetInstance();

  BVString GetMonitorName(i32 index) const;
  // An empty path when the display has no profile, or error 49.
  BVFileSpec GetMonitorProfile(i32 index, bool throwIfNone) const;
  // Copies the profile to those of the user, and makes it that of the display. Another profile of
  // that name stays, unless it was made for this display.
  void SetMonitorProfile(i32 index, const BVFileSpec& profile);

 private:
  MonitorMgr() = default;
  void Update();
  void Enumerate() BV_NEEDS(mutex_);
  const MonitorRecord& GetRecord(i32 index, i32 line) const BV_NEEDS(mutex_);

  mutable BVRecursiveMutex mutex_;
  BVArray<MonitorRecord> monitors_ BV_GUARDED_BY(mutex_);
  bool isSimulated_ BV_GUARDED_BY(mutex_) = false;
  bool isEnumerated_ BV_GUARDED_BY(mutex_) = false;
};

BVFileSpec GetMonitorProfile(i32 index, bool throwIfNone);
void SetMonitorProfile(const BVFileSpec& profile, i32 index);
