#include "base/core/Cache.h"

#include <algorithm>

void BVCacheKeys::AddKeyName(const BVString& name) {
  if (names_.Find(name) < 0) names_.Add(name);
}

void BVCacheKeys::SetKeyValue(BVTextRef name, const BVString& value) {
  for (i32 i = 0; i < names_.GetCount(); ++i) {
    if (!(name == names_.GetAt(i))) continue;
    key_.SetAtGrow(i, value);
    found_ = kUnsearched;
    return;
  }
}

BVString BVCacheKeys::GetKeyValue(BVTextRef name) const {
  for (i32 i = 0; i < names_.GetCount(); ++i) {
    if (name == names_.GetAt(i)) return key_.GetAt(i);
  }
  return BVString();
}

void BVCacheKeys::ResetKey() {
  key_.RemoveAll();
  key_.Reserve(names_.GetCount());
  found_ = kUnsearched;
}

i32 BVCacheKeys::CompareKeys(const BVArray<BVString>& a, const BVArray<BVString>& b) {
  const i32 common = std::min(a.GetCount(), b.GetCount());
  for (i32 i = 0; i < common; ++i) {
    if (const i32 order = a.GetAt(i).Compare(b.GetAt(i))) return order;
  }
  return (a.GetCount() > b.GetCount()) - (a.GetCount() < b.GetCount());
}

bool BVCacheKeys::Search() {
  if (found_ != kUnsearched) return found_ != kNotFound;
  i32 low = 0, high = records_.GetCount();
  while (low < high) {
    const i32 middle = low + (high - low) / 2;
    const i32 order = CompareKeys(records_.GetAt(middle).key, key_);
    if (order == 0) {
      found_ = insertAt_ = middle;
      return true;
    }
    order < 0 ? low = middle + 1 : high = middle;
  }
  found_ = kNotFound;
  insertAt_ = low;
  return false;
}

i32 BVCacheKeys::FindCurrent() {
  if (!Search()) BVRaise(BVError::NotFound, "BVCache", __LINE__);
  return found_;
}

// Neighbours differ in few of their texts: thousands of keys hold the others once.
void BVCacheKeys::ShareTexts(const BVArray<BVString>& neighbour) {
  const i32 common = std::min(key_.GetCount(), neighbour.GetCount());
  for (i32 i = 0; i < common; ++i) {
    if (key_.GetAt(i) == neighbour.GetAt(i)) key_[i] = neighbour.GetAt(i);
  }
}

i32 BVCacheKeys::MakeCurrent(bool& added) {
  added = !Search();
  if (added) {
    if (insertAt_ > 0) ShareTexts(records_.GetAt(insertAt_ - 1).key);
    records_.InsertAt(insertAt_, Record{key_, ++uses_, 0});
    found_ = insertAt_;
  }
  return found_;
}

void BVCacheKeys::Touch(i32 index, bool isHit) {
  Record& record = records_.ElementAt(index);
  record.lastUse = ++uses_;
  record.hits = isHit ? record.hits + 1 : 0;
}

void BVCacheKeys::RemoveKeyAt(i32 index) {
  records_.RemoveAt(index);
  found_ = kUnsearched;
}

void BVCacheKeys::RemoveAllKeys() {
  records_.RemoveAll();
  names_.RemoveAll();
  ResetKey();
}
