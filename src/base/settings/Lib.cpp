#include "base/settings/Lib.h"

#include "base/core/Debug.h"

std::string BVItemNames::GetKey(const BVString& name) {
  const BVTextRef blanks("\0 \t\n\r", 5);
  const BVString key = name.TrimChars(blanks, false).ReplaceChar('_', ' ').ToLower();
  return std::string(key.CStr(), static_cast<size_t>(key.GetLength()));
}

void BVLibBase::PrepareChange() {
  if (IsReadOnly()) BVRaise(BVError::ErrReadOnly, "BVLib", __LINE__, GetName().CStr());
  isModified_ = true;
}

void BVLibBase::CheckStore(const BVDataBase& store, bool isWhole) {
  i32 items = 0;
  for (i32 i = 0; i < store.GetCount(); ++i) items += store.GetSubDataBaseAt(i) != nullptr;
  const BVDataBase* const info = store.GetInfoDataBase();
  // Even a library without items tells about itself.
  if (!isWhole || (info ? info->GetInt("ItemCount", items) != items : items == 0)) {
    BVRaise(BVError::FormatErr, "BVLib", __LINE__, "the file is cut off");
  }
}

void BVLibBase::ReportDamage(const BVError& error) const {
  BVDebug::Printf(BVDebug::kError, "The library \"%s\" cannot be read: %s", GetName().CStr(),
                  error.GetText());
}

bool BVLibBase::IsSameName(const BVString& item, const BVString& name, i32 mode) {
  const bool isItemPattern = mode == kItemIsPattern;
  return BVString::IsSimilar(isItemPattern ? name : item, isItemPattern ? item : name, true, true,
                             true, mode != kExactName);
}
