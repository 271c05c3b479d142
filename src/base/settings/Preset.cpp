/*
 * Keeps named presets in one store, presets_, and lets callers read, search and change them by
 * position or through the current one. Calls by position go through VisibleToIndex, while current_
 * is a plain index into presets_ and also works for a hidden preset. FindStore and
 * FindCurrentStore answer the settings below a preset, or null when it has none: readers then use
 * a default or raise, while GetPresetDataBase, SetString and SetCurrentData make the settings. A
 * change of the filter or of the presets shifts positions, so a position from before must be
 * looked up again.
 */
#include "base/settings/Preset.h"

#include "base/core/Error.h"

namespace {

// NextToken moves `position` on with each token. For the list "a;b" and the text "b", the second
// token answers true. An empty list runs no step, so it does not hold an empty text either.
bool IsInList(const BVString& list, const char* separator, const BVString& text) {
  for (i32 position = 0; position < list.GetLength();) {
    if (list.NextToken(position, true, separator).Unquote() == text) return true;
  }
  return false;
}

// The caller hands in its own __LINE__, so that the error names the place of the call and not this
// helper.
BVDataBase* CheckStore(BVDataBase* store, i32 line) {
  if (!store) BVRaise(BVError::IndexError, "BVPreset", line, "this preset has no settings");
  return store;
}

void Replace(BVDataBase& target, const BVDataBase& source) {
  const BVDataBase copy(source);  // `source` may be the target itself
  target.Clear();
  target.Merge(&copy);
}

}  // namespace

bool BVPresetCondition::IsMetBy(const BVDataBase& preset) const {
  switch (kind) {
    case kEqual:
      return preset.GetString(key) == value;
    case kNotEqual:
      return preset.GetString(key) != value;
    case kHasKey:
      return preset.HasKey(key);
    case kHasNotKey:
      return !preset.HasKey(key);
    case kOneOf:
      return IsInList(value, ";", preset.GetString(key));
    // An unknown kind counts as met, so such a condition hides nothing.
    default:
      return true;
  }
}

BVPreset::~BVPreset() = default;

void BVPreset::Save(const BVFileSpec& file) const {
  presets_.Save(file);
}

bool BVPreset::IsVisible(const BVDataBase* preset) const {
  return !preset || MatchesFilter(preset, filter_);
}

void BVPreset::SetFilterCondition(Filter& filter, u32 kind, const BVString& key,
                                  const BVString& value) {
  // With keys A and B in the filter, B is found at 1 and its kind and value are overwritten. C
  // stops at 2, the count, and an empty condition is added first so that element 2 exists.
  i32 index = 0;
  while (index < filter.GetCount() && filter.GetAt(index).key != key) ++index;
  if (index == filter.GetCount()) filter.Add({});
  filter.ElementAt(index) = {kind, key, value};
}

// All conditions must hold, so an empty filter fits every preset. Null is an error here, which is
// why IsVisible and FindMatchingPresets test for it first.
bool BVPreset::MatchesFilter(const BVDataBase* preset, const Filter& filter) {
  if (!preset) BVRaise(BVError::ArgErr, "BVPreset", __LINE__, "no preset to compare");
  for (const BVPresetCondition& condition : filter) {
    if (!condition.IsMetBy(*preset)) return false;
  }
  return true;
}

i32 BVPreset::VisibleToIndex(i32 position) const {
  if (position < 0) return -1;
  for (i32 i = 0; i < presets_.GetCount(); ++i) {
    // Only a visible preset counts down, since && skips the decrement for a hidden one. With
    // visible, hidden, visible, position 1 falls to 0 at index 0, passes index 1 and answers 2.
    if (IsVisible(presets_.GetSubDataBaseAt(i)) && position-- == 0) return i;
  }
  return -1;
}

i32 BVPreset::IndexToVisible(i32 index) const {
  if (index < 0 || index >= presets_.GetCount()) return -1;
  // Counts the visible presets up to and including `index`, starting at -1. With visible, hidden,
  // visible, index 2 gives 1, and the hidden index 1 gives 0, the position of the visible one
  // before it. GetPresetCount needs that when the last preset is hidden.
  i32 position = -1;
  for (i32 i = 0; i <= index; ++i) position += IsVisible(presets_.GetSubDataBaseAt(i));
  return position;
}

BVDataBase* BVPreset::FindStore(i32 position) const {
  return presets_.GetSubDataBaseAt(VisibleToIndex(position));
}

BVDataBase* BVPreset::FindCurrentStore() const {
  // Presets can be removed through GetPresets() while current_ stays, so it may lie past the end
  // and is tested before use.
  const bool exists = current_ >= 0 && current_ < presets_.GetCount();
  return exists ? presets_.GetSubDataBaseAt(current_) : nullptr;
}

i32 BVPreset::GetPresetCount() const {
  // Without presets this asks for index -1 and gets -1, which makes a count of 0.
  return IndexToVisible(presets_.GetCount() - 1) + 1;
}

BVString BVPreset::GetPresetName(i32 position) const {
  // current_ is used as it is, so the current preset's name is found even while the filter hides
  // it.
  return presets_.GetKeyAt(position == -1 ? current_ : VisibleToIndex(position));
}

i32 BVPreset::FindPreset(const BVString& name) const {
  // Index and position advance side by side, which saves another walk through IndexToVisible for
  // the answer. Of equal names the first visible one wins.
  for (i32 i = 0, position = 0; i < presets_.GetCount(); ++i) {
    if (!IsVisible(presets_.GetSubDataBaseAt(i))) continue;
    if (presets_.GetKeyAt(i) == name) return position;
    ++position;
  }
  return -1;
}

i32 BVPreset::FindPresetByValue(const BVString& key, const BVString& value,
                                bool orIgnoringCase) const {
  // An exact match ends the search at once, while the first that differs only in case is kept for
  // the end. With "abc" before "ABC", a search for "ABC" answers 1, not 0.
  i32 ignoringCase = -1;
  for (i32 i = 0, position = -1; i < presets_.GetCount(); ++i) {
    const BVDataBase* const preset = presets_.GetSubDataBaseAt(i);
    if (!IsVisible(preset)) continue;
    ++position;
    // A preset without settings counts as having an empty value, so a search for an empty text can
    // find it.
    const BVString own = preset ? preset->GetString(key) : BVString();
    if (own == value) return position;
    if (ignoringCase < 0 && own.CompareNoCase(value) == 0) ignoringCase = position;
  }
  return orIgnoringCase ? ignoringCase : -1;
}

i32 BVPreset::FindPresetByValues(const BVArray<BVString>& keys, const BVArray<BVString>& values,
                                 bool exactOnly) const {
  // Answers the first position where `fits` holds for every key. `values` needs an entry for each
  // of `keys`; without keys the first visible preset fits at once.
  auto find = [&](auto&& fits) {
    for (i32 i = 0, count = GetPresetCount(); i < count; ++i) {
      i32 key = 0;
      while (key < keys.GetCount() && fits(GetPresetString(i, keys[key]), values[key])) ++key;
      if (key == keys.GetCount()) return i;
    }
    return -1;
  };
  // The exact pass covers all presets before the loose one starts, so a later exact match beats an
  // earlier "*".
  const i32 exact = find([](const BVString& own, const BVString& value) { return own == value; });
  if (exact >= 0 || exactOnly) return exact;
  return find([](const BVString& own, const BVString& value) {
    // Only the preset's side is split: its "a,b" fits the value "b".
    return value == "*" || own == "*" || IsInList(own, ",", value);
  });
}

BVArray<i32> BVPreset::FindMatchingPresets(const Filter& filter, bool firstOnly) const {
  BVArray<i32> found;
  for (i32 i = 0, position = -1; i < presets_.GetCount(); ++i) {
    const BVDataBase* preset = presets_.GetSubDataBaseAt(i);
    if (!IsVisible(preset)) continue;
    ++position;
    // MatchesFilter raises on null, so a preset without settings is left out here, even for an
    // empty filter. It has still taken up a position.
    if (!preset || !MatchesFilter(preset, filter)) continue;
    found.Add(position);
    if (firstOnly) break;
  }
  return found;
}

i32 BVPreset::FindMatchingPreset(const Filter& filter) const {
  const BVArray<i32> found = FindMatchingPresets(filter, true);
  return found.IsEmpty() ? -1 : found[0];
}

BVDataBase* BVPreset::GetPresetDataBase(i32 position) {
  const i32 index = VisibleToIndex(position);
  if (!presets_.GetSubDataBaseAt(index)) {
    presets_.SetSubDataBaseAt(index, BVNew<BVDataBase>().Get());
  }
  // Asked for again from presets_, since the temporary pointer made above ends with its statement.
  return presets_.GetSubDataBaseAt(index);
}

i32 BVPreset::GetPresetEntryCount(i32 position) const {
  const BVDataBase* store = FindStore(position);
  return store ? store->GetCount() : 0;
}

BVString BVPreset::GetPresetKeyAt(i32 position, i32 entry) const {
  return CheckStore(FindStore(position), __LINE__)->GetKeyAt(entry);
}

BVString BVPreset::GetPresetValueAt(i32 position, i32 entry) const {
  return CheckStore(FindStore(position), __LINE__)->GetValueAt(entry);
}

BVString BVPreset::GetPresetString(i32 position, const BVString& key,
                                   const BVString& defaultValue) const {
  const BVDataBase* store = FindStore(position);
  return store ? store->GetString(key, defaultValue) : defaultValue;
}

void BVPreset::GetPresetData(i32 position, BVDataBase& data) const {
  const BVDataBase* store = FindStore(position);
  if (store) {
    data = *store;
  } else {
    // Cleared so that the caller does not go on with what `data` held before.
    data.Clear();
  }
}

void BVPreset::SetPresetString(i32 position, const BVString& key, const BVString& value) {
  BVDataBase* store = GetPresetDataBase(position);
  // Writing the value that is there already passes even for a read-only preset.
  if (store->GetString(key) != value && key != "ReadOnly" && store->GetBool("ReadOnly")) {
    BVRaise(BVError::ErrReadOnly, "BVPreset", __LINE__);
  }
  store->SetString(key, value);
}

void BVPreset::SetPresetData(i32 position, const BVDataBase& data) {
  BVDataBase* store = GetPresetDataBase(position);
  // Tested before anything is replaced. The new data takes the place of "ReadOnly" along with all
  // other keys.
  if (store->GetBool("ReadOnly")) BVRaise(BVError::ErrReadOnly, "BVPreset", __LINE__);
  Replace(*store, data);
}

void BVPreset::RemovePresetKey(i32 position, const BVString& key) {
  GetPresetDataBase(position)->Remove(key);
}

void BVPreset::SelectPreset(const BVString& name) {
  // FindKey looks through the hidden presets too, so one of those is selected and not made twice.
  // A new preset has no settings until a call such as SetString makes them.
  if (!name.IsEmpty() && presets_.FindKey(name) < 0) presets_.Append(name, {});
  current_ = name.IsEmpty() ? -1 : presets_.FindKey(name);
}

BVDataBase* BVPreset::GetCurrentDataBase() const {
  return CheckStore(FindCurrentStore(), __LINE__);
}

i32 BVPreset::GetCurrentEntryCount() const {
  const BVDataBase* store = FindCurrentStore();
  return store ? store->GetCount() : 0;
}

void BVPreset::GetCurrentEntryAt(i32 entry, BVString& key, BVString& value) const {
  const BVDataBase* store = GetCurrentDataBase();
  key = store->GetKeyAt(entry);
  value = store->GetValueAt(entry);
}

BVString BVPreset::GetCurrentValueAt(i32 entry) const {
  return GetCurrentDataBase()->GetValueAt(entry);
}

void BVPreset::SetCurrentValueAt(i32 entry, const BVString& value) {
  GetCurrentDataBase()->SetValueAt(entry, value);
}

bool BVPreset::HasKey(const BVString& key) const {
  const BVDataBase* store = FindCurrentStore();
  return store && store->HasKey(key);
}

BVString BVPreset::GetString(const BVString& key, const BVString& defaultValue) const {
  const BVDataBase* store = FindCurrentStore();
  return store ? store->GetString(key, defaultValue) : defaultValue;
}

void BVPreset::SetString(const BVString& key, const BVString& value, bool force) {
  if (BVDataBase* store = FindCurrentStore()) {
    // HasKey keeps a missing key apart from an empty value: writing an empty text under a missing
    // key is a change and goes on. This comes before the read-only test, so that repeating a value
    // raises nothing.
    if (store->HasKey(key) && store->GetString(key) == value) return;
    if (!force && key != "ReadOnly" && store->GetBool("ReadOnly")) {
      BVRaise(BVError::ErrReadOnly, "BVPreset", __LINE__);
    }
    store->SetString(key, value);
  } else {
    BVPtr<BVDataBase> created = BVNew<BVDataBase>();
    created->SetString(key, value);
    presets_.SetSubDataBaseAt(current_, created.Get());
  }
}

void BVPreset::GetCurrentData(BVDataBase& data) const {
  // This raises before `data` is cleared, so without current settings the caller's data stays as
  // it was.
  const BVDataBase* store = GetCurrentDataBase();
  data.Clear();
  data.Merge(store);
}

void BVPreset::SetCurrentData(const BVDataBase& data) {
  if (BVDataBase* store = FindCurrentStore()) {
    if (store->GetInt("ReadOnly") != 0) BVRaise(BVError::ErrReadOnly, "BVPreset", __LINE__);
    Replace(*store, data);
  } else {
    presets_.SetSubDataBaseAt(current_, BVNew<BVDataBase>(data).Get());
  }
}

void BVPreset::RemoveKey(const BVString& key) {
  GetCurrentDataBase()->Remove(key);
}

void BVPreset::RemoveCurrentEntry(i32 entry) {
  BVDataBase* store = GetCurrentDataBase();
  if (entry == -1) {
    store->Clear();
  } else {
    store->RemoveAt(entry);
  }
}
