#include "base/settings/Lib.h"

void BVLibBase::PrepareChange() {
  if (IsReadOnly()) BVRaise(BVError::ErrReadOnly, "BVLib", __LINE__, GetName().CStr());
  isModified_ = true;
}

bool BVLibBase::IsSameName(const BVString& item, const BVString& name, i32 mode) {
  const bool isItemPattern = mode == kItemIsPattern;
  return BVString::IsSimilar(isItemPattern ? name : item, isItemPattern ? item : name, true, true,
                             true, mode != kExactName);
}
