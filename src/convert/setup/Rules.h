// The steps of a configuration that runs others, one after the other.
#pragma once

#include "base/settings/Lib.h"

class BVType2Rule : public BVObject {  // its name is that of a configuration
 public:
  bool isActive = true;  // kept for whoever wrote it; every step is run

  void ReadFromDataBase(const BVDataBase& record) {
    SetName(record.GetString("Name"));
    isActive = record.GetBool("Active", true);
  }
  void WriteToDataBase(BVDataBase& record) const {
    record.SetStringIfNotDefault("Name", GetName(), "");
    record.SetBoolIfNotDefault("Active", isActive, true);
  }
  friend bool operator==(const BVType2Rule& a, const BVType2Rule& b) {
    return a.GetName() == b.GetName();
  }
};

using BVType2RulesLib = BVLib<BVType2Rule>;
