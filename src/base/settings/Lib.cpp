#include "base/settings/Lib.h"

bool BVItemNames::Add(const BVString& name) {
  const BVTextRef blanks("\0 \t\n\r", 5);
  const BVString key = name.TrimChars(blanks, false).ReplaceChar('_', ' ').ToLower();
  return keys_.emplace(key.CStr(), key.GetLength()).second;
}

void BVLibBase::PrepareChange() {
  if (IsReadOnly()) BVRaise(BVError::ErrReadOnly, "BVLib", __LINE__, GetName().CStr());
  isModified_ = true;
}

bool BVLibBase::IsSameName(const BVString& item, const BVString& name, i32 mode) {
  const bool isItemPattern = mode == kItemIsPattern;
  return BVString::IsSimilar(isItemPattern ? name : item, isItemPattern ? item : name, true, true,
                             true, mode != kExactName);
}
