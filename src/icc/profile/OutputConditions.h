// The standard printing conditions, such as FOGRA39, each with the file name of an ICC profile that
// describes it. The list is empty until LoadStandardConditions, which the host's start of file
// conversions calls. Conditions stay for the life of the process, and any thread may ask.
#pragma once

#include "base/core/Mutex.h"
#include "base/core/Templates.h"

class BVDataBase;

class BVOutputCondition : public BVObject {
 public:
  const BVString& GetProfile() const { return profile_; }  // a file name without folder
  const BVString& GetProfileDescription() const { return profileDescription_; }
  const BVString& GetOutputConditionIdentifier() const { return outputConditionIdentifier_; }
  const BVString& GetOutputCondition() const { return outputCondition_; }  // for people
  const BVString& GetInfo() const { return info_; }                        // the same, shorter
  const BVString& GetPDFXRegistryName() const { return pdfxRegistryName_; }

  // Takes the fields from entries of their names; null is error 3.
  void ReadFromDataBase(const BVDataBase* record);

 private:
  BVString profile_, profileDescription_, outputConditionIdentifier_;
  BVString outputCondition_, info_, pdfxRegistryName_;
};

class BVOutputConditionList {
 public:
  void LoadStandardConditions();  // once; later calls change nothing

  // The first condition with exactly this text, or null. Several profiles may belong to one
  // condition: compare their identifiers.
  const BVOutputCondition* FindByProfile(const BVString& fileName) const;
  const BVOutputCondition* FindByProfileDescription(const BVString& description) const;

 private:
  const BVOutputCondition* Find(const BVString& (BVOutputCondition::*getField)() const,
                                const BVString& text) const;

  mutable BVMutex mutex_;
  BVArray<BVPtr<BVOutputCondition>> conditions_ BV_GUARDED_BY(mutex_);
};

BVOutputConditionList& GetOutputConditions();

// A record for each standard condition, under the file name of its profile.
void MakeStandardOutputConditions(BVDataBase& store);
