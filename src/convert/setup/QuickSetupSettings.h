// The few choices that an automatic set-up makes a whole configuration of: a type, and for each
// type some profiles, switches and names, by keys such as "QS1DstProfile". The record is stored in
// the configuration, so that it remembers how it was made.
#pragma once

#include "base/io/FileSpec.h"
#include "base/settings/DataBase.h"

class BVQuickSetupSettings {
 public:
  enum Types : i32 {
    kNormalize = 0,
    kNormalizeOutput = 1,
    kOutput = 2,
    kSaveInk = 3,
    kGradations = 4,
    kTACReduction = 5,
    kConfigurationType = 6,
    kWorkingSpace = 7,
    kProof = 9,
  };

  BVQuickSetupSettings();  // with the default of every choice

  i32 GetType() const { return GetInt("QuickSetupType"); }
  // The choice of that name for the record's type: "Mode" is "QS1Mode" for type 1.
  i32 GetChoiceInt(const char* name) const { return GetInt(GetKey(name)); }
  bool GetChoiceBool(const char* name) const { return values_.GetBool(GetKey(name)); }
  BVString GetChoice(const char* name) const { return values_.GetString(GetKey(name)); }

  // What the store lacks stays as it is, and unknown keys count for nothing.
  void ReadFromDataBase(const BVDataBase& store);
  void WriteToDataBase(BVDataBase& store) const { store.Merge(&values_); }

 private:
  i32 GetInt(const BVString& key) const { return values_.GetInt(key); }
  BVString GetKey(const char* name) const { return BVString::Format("QS%d%s", GetType(), name); }

  BVDataBase values_;
};
