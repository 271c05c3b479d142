// Up to three displays for trying out the work with monitors, while the option "MonitorSimulation"
// is on. "MonitorSimulation.txt" describes them and is only read; what the program sets goes into
// "MonitorSimulationControls.txt" beside it. Both are read anew for each question. MonitorMgr keeps
// other threads out.
#pragma once

#include "base/core/String.h"

class BVDataBase;

class MonitorSimulation {
 public:
  MonitorSimulation() = delete;

  struct Rect {
    i32 left, top, right, bottom;
  };
  static i32 GetDisplayCount();
  static Rect GetDisplayRect(i32 display);

  // Values that the description has win over those that were set. Display -1 is the first one;
  // another that there is not is error 43.
  static BVString GetValue(const BVString& key, const BVString& defaultValue, i32 display);
  // A file that cannot be read is an error here: what stands in it would be lost.
  static void SetValue(const BVString& key, const BVString& value, i32 display);
};
