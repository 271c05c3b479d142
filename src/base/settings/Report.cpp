#include "base/settings/Report.h"

namespace {

constexpr char kValues[] = "_Values";

BVString EscapeKey(const BVString& key) {
  return key.Replace("/", "\\/");
}

// The first number from the count on that is no key yet: entries may have been removed.
BVString FindFreeKey(const BVDataBase& list) {
  BVString key;
  for (i32 number = list.GetCount(); list.FindKey(key.FromInt(number)) >= 0;) ++number;
  return key;
}

}  // namespace

void BVReport::SetValue(const BVString& key, const BVString& value) {
  dataBase_.GetSubDataBase(kValues, true)->SetString(EscapeKey(key), value);
}

BVString BVReport::GetValue(const BVString& key, const BVString& defaultValue) const {
  const BVDataBase* values = dataBase_.FindSubDataBase(kValues);
  return values ? values->GetString(EscapeKey(key), defaultValue) : defaultValue;
}

bool BVReport::HasValue(const BVString& key) const {
  const BVDataBase* values = dataBase_.FindSubDataBase(kValues);
  return values && values->HasKey(EscapeKey(key));
}

void BVReport::IncrementValue(const BVString& key) {
  BVDataBase* values = dataBase_.GetSubDataBase(kValues, true);
  const BVString escaped = EscapeKey(key);
  values->SetInt(escaped, values->GetInt(escaped) + 1);
}

const BVDataBase& BVReport::NeedValues(i32 line) const {
  const BVDataBase* values = dataBase_.FindSubDataBase(kValues);
  if (!values) BVRaise(BVError::IndexError, "BVReport", line);
  return *values;
}

BVString BVReport::GetValueAt(i32 index) const {
  return NeedValues(106).GetValueAt(index);
}

BVString BVReport::GetValueKeyAt(i32 index) const {
  return NeedValues(98).GetKeyAt(index).Replace("\\/", "/");
}

BVDataBase& BVReport::NeedList(const BVString& key) {
  return *dataBase_.GetSubDataBase(key, true);
}

void BVReport::AddToList(const BVString& key, const BVString& value, bool allowDuplicates) {
  BVDataBase& list = NeedList(key);
  if (!allowDuplicates) {
    for (i32 i = 0, count = list.GetCount(); i < count; ++i) {
      if (list.GetValueAt(i) == value) return;
    }
  }
  list.SetString(FindFreeKey(list), value);
}

void BVReport::AddRecordToList(const BVString& key, const BVDataBase& record) {
  BVDataBase& list = NeedList(key);
  list.SetSubDataBase(FindFreeKey(list), new BVDataBase(record), true);
}

BVDataBase* BVReport::GetList(const BVString& key) const {
  return dataBase_.FindSubDataBase(key);
}

i32 BVReport::GetListCount(const BVString& key) const {
  const BVDataBase* list = GetList(key);
  return list ? list->GetCount() : 0;
}

BVString BVReport::GetListValue(const BVString& key, i32 index) const {
  const BVDataBase* list = GetList(key);
  return list ? list->GetValueAt(index) : BVString();
}

BVDataBase* BVReport::GetListRecord(const BVString& key, i32 index) const {
  const BVDataBase* list = GetList(key);
  return list ? list->GetSubDataBaseAt(index) : nullptr;
}

void BVReport::RemoveList(const BVString& key) {
  dataBase_.Remove(key);
}

void BVReport::RemoveListEntry(const BVString& key, i32 index) {
  if (BVDataBase* list = GetList(key)) list->RemoveAt(index);
}

void BVReport::Clear() {
  dataBase_.Clear();
}

void BVReport::Merge(const BVReport* other, const BVString& prefix) {
  if (!other) return;
  const BVDataBase& source = other->dataBase_;
  if (const BVDataBase* values = source.FindSubDataBase(kValues)) {
    for (i32 i = 0, count = values->GetCount(); i < count; ++i) {
      SetValue(prefix + other->GetValueKeyAt(i), values->GetValueAt(i));
    }
  }
  for (i32 i = 0, count = source.GetCount(); i < count; ++i) {
    const BVString key = source.GetKeyAt(i);
    const BVDataBase* list = source.GetSubDataBaseAt(i);
    if (!list || key == kValues) continue;
    for (i32 j = 0, entryCount = list->GetCount(); j < entryCount; ++j) {
      if (const BVDataBase* record = list->GetSubDataBaseAt(j)) {
        AddRecordToList(prefix + key, *record);
      } else {
        AddToList(prefix + key, list->GetValueAt(j));
      }
    }
  }
}

void BVReport::CopyTo(BVDataBase* target) const {
  if (target) *target = dataBase_;
}
