/*
 * Keeps an index from names to the places of items, and holds the checks that libraries share
 * whatever their items are. A name is brought to a key that ignores case and the like; names with
 * wildcards are listed a second time as patterns. The lists of places stay rising, which lets a
 * search stop at the first that fits.
 */
#include "base/settings/Lib.h"

#include <algorithm>
#include <string_view>

#include "base/core/Debug.h"

std::string BVItemNames::GetKey(const BVString& name) {
  // Trimming comes before '_' turns into a blank, so "red_" gets the key "red " and not "red". The
  // length 5 counts the zero byte.
  const BVTextRef blanks("\0 \t\n\r", 5);
  const BVString key = name.TrimChars(blanks, false).ReplaceChar('_', ' ').ToLower();
  return std::string(key.CStr(), static_cast<size_t>(key.GetLength()));
}

// A zero byte ends a name where it is compared with patterns, and nowhere else.
bool BVItemPlaces::IsPattern(const BVString& name) {
  const std::string_view text(name.CStr(), static_cast<size_t>(name.GetLength()));
  return text.find_first_of(std::string_view("*?\0", 3)) != std::string_view::npos;
}

void BVItemPlaces::Add(const BVString& name) {
  const i32 place = GetCount();
  keys_.push_back(BVItemNames::GetKey(name));
  byKey_[keys_.back()].push_back(place);
  if (IsPattern(name)) patterns_.push_back(place);
}

void BVItemPlaces::Remove(i32 place) {
  // The key itself stays in keys_, so that the other places keep their numbers.
  const auto same = byKey_.find(keys_[static_cast<size_t>(place)]);
  std::erase(same->second, place);
  if (same->second.empty()) byKey_.erase(same);
  std::erase(patterns_, place);
}

void BVItemPlaces::Rename(i32 place, const BVString& name) {
  std::string key = BVItemNames::GetKey(name);
  std::string& old = keys_[static_cast<size_t>(place)];
  if (key == old && !IsPattern(name)) return;
  // Needs the old key to find the list, so the new one is stored afterwards.
  Remove(place);
  old = std::move(key);
  const auto insert = [place](Places& places) {
    // Keeps the list rising: 5 goes between 2 and 7.
    places.insert(std::lower_bound(places.begin(), places.end(), place), place);
  };
  insert(byKey_[old]);
  if (IsPattern(name)) insert(patterns_);
}

void BVItemPlaces::ForgetFrom(i32 place) {
  // Going from the end, the place to drop is the last of its lists, so pop_back is enough. With
  // five places, ForgetFrom(3) drops 4 and then 3.
  for (i32 last = GetCount() - 1; last >= place; --last) {
    const auto same = byKey_.find(keys_.back());
    same->second.pop_back();
    if (same->second.empty()) byKey_.erase(same);
    if (!patterns_.empty() && patterns_.back() == last) patterns_.pop_back();
    keys_.pop_back();
  }
}

void BVLibBase::PrepareChange() {
  // Raised before the mark is set, so a refused change does not make the library modified.
  if (IsReadOnly()) BVRaise(BVError::ErrReadOnly, "BVLib", __LINE__, GetName().CStr());
  isModified_ = true;
}

void BVLibBase::CheckStore(const BVDataBase& store, bool isWhole) {
  i32 items = 0;
  // Counts records and passes over plain values. An "ItemCount" of 500 with 499 records is an
  // error; without that entry the count is taken as right.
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
