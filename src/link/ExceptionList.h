// Colours that a configuration replaces by others, read from its settings. A BVReplaceColorTrafo is
// made of them.
#pragma once

#include "base/core/Templates.h"
#include "math/linear/Vector.h"

class BVDataBase;

class BVExceptionRule : public BVObject {
 public:
  enum Type : i32 { kOff = 0, kColor = 1, kRange = 2 };

  // Error 3 for null. A colour that is missing or cannot be read is empty.
  void ReadFromDataBase(const BVDataBase* settings);
  BVString GetName() const override;  // without a name of its own what it does

  i32 type = kOff;
  i32 mode = 0;  // of BVReplaceColorTrafo
  BVVector lowSource, lowDestination;
  BVVector highSource, highDestination;  // of a range
  double tolerance = 0;
};

class BVExceptionList : public BVObject {
 public:
  void ReadFromDataBase(const BVDataBase* settings);  // replaces all rules; error 3 for null
  void RemoveAll();
  void Add(const BVPtr<BVExceptionRule>& rule);
  const BVArray<BVPtr<BVExceptionRule>>& GetRules() const { return rules_; }
  bool IsModified() const { return isModified_; }

 private:
  BVArray<BVPtr<BVExceptionRule>> rules_;
  bool isModified_ = false;
};
