// A list of named items, such as spot colours or rules, that is kept in a file or in a setting.
// Each item is a record of the library's store, and what the library tells about itself (its
// header) is the store's information.
//
// An item is a BVObject that can be copied and compared, is read from a record with
// ReadFromDataBase, and written with WriteToDataBase. Names are compared as those of inks: letter
// case, trailing blanks, and '_' for a blank make no difference.
//
// A library that SetFile leads to its file is read when an item is first asked for; threads may ask
// at the same time. If the file is gone or damaged by then, the library is empty, and says so.
// Changes are for one thread, and a library marked "ReadOnly" in its header
// refuses them with error 77.
#pragma once

#include <mutex>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "base/core/Progress.h"
#include "base/io/FileSpec.h"
#include "base/settings/DataBase.h"

template <class T>
class BVItemFilter {
 public:
  virtual ~BVItemFilter() = default;
  virtual bool Accept(const T& item) const = 0;
};

template <class T>
class BVDefaultItemFilter : public BVItemFilter<T> {
 public:
  bool Accept(const T&) const override { return true; }
};

// Knows at once that a name is new, where FindItem looks at all items.
class BVItemNames {
 public:
  template <class T>
  explicit BVItemNames(const T& library) {
    for (i32 i = 0; i < library.GetItemCount(); ++i) Add(library.GetItemName(i));
  }
  // False when a name that counts as the same may be there.
  bool Add(const BVString& name) { return keys_.insert(GetKey(name)).second; }
  static std::string GetKey(const BVString& name);  // equal for names that count as the same

 private:
  std::unordered_set<std::string> keys_;
};

// Where the items of a library are that a name may mean, so that nobody compares it with all.
class BVItemPlaces {
 public:
  i32 GetCount() const { return static_cast<i32>(keys_.size()); }
  void Add(const BVString& name);  // of the next item
  void Rename(i32 place, const BVString& name);
  void ForgetFrom(i32 place);
  // The first place that `fits`, or -1. With `asPattern` names may hold '*' and '?'.
  template <class Fits>
  i32 FindFirst(const BVString& name, bool asPattern, Fits fits) const;

 private:
  using Places = std::vector<i32>;  // rising

  static bool IsPattern(const BVString& name);
  void Remove(i32 place);

  std::vector<std::string> keys_;
  std::unordered_map<std::string, Places> byKey_;
  Places patterns_;
};

template <class Fits>
i32 BVItemPlaces::FindFirst(const BVString& name, bool asPattern, Fits fits) const {
  const auto find = [&fits](const Places& places) {
    for (const i32 place : places) {
      if (fits(place)) return place;
    }
    return -1;
  };
  if (asPattern && IsPattern(name)) {
    i32 place = 0;
    while (place < GetCount() && !fits(place)) ++place;
    return place < GetCount() ? place : -1;
  }
  const auto same = byKey_.find(BVItemNames::GetKey(name));
  const i32 found = same == byKey_.end() ? -1 : find(same->second);
  const i32 byPattern = asPattern ? find(patterns_) : -1;
  return found < 0 || (byPattern >= 0 && byPattern < found) ? byPattern : found;
}

// What does not depend on the kind of items.
class BVLibBase : public BVObject {
 public:
  enum MatchMode : i32 {
    kExactName = 0,
    kNameIsPattern = 1,  // then the given name as a pattern with '*' and '?'
    kItemIsPattern = 2,  // then the items' names as patterns
  };
  // How items that are read meet those of the same name; without any bit they stay out.
  enum MergeFlags : u32 {
    kAddDifferent = 1,
    kAddAlways = 2,
    kReplace = 4,
    kOnlyCount = 8,  // changes nothing, and counts conflicts
    kKeepHeader = 128,
  };

  bool IsModified() const { return isModified_; }
  void SetModified(bool isModified) { isModified_ = isModified; }
  bool IsReadOnly() const { return header_.GetBool("ReadOnly"); }
  const BVDataBase& GetHeader() const { return header_; }
  BVDataBase& GetHeader() { return header_; }
  i32 GetVersion() const { return version_; }  // of the stored form; -1 when none was read
  const BVFileSpec& GetFileSpec() const { return file_; }
  bool IsDamaged() const { return isDamaged_; }  // known once an item was asked for

 protected:
  // Error 77 for a library that must not change.
  void PrepareChange();
  // Error 19 unless the store has all the items that it tells of.
  static void CheckStore(const BVDataBase& store, bool isWhole);
  void ReportDamage(const BVError& error) const;
  static bool IsSameName(const BVString& item, const BVString& name, i32 mode);

  BVDataBase header_;
  BVFileSpec file_;
  i32 version_ = -1;
  bool isModified_ = false;
  bool isDamaged_ = false;
};

template <class T>
class BVLib : public BVLibBase {
 public:
  using Filter = BVItemFilter<T>;

  BVLib() = default;
  BVLib(const BVLib&) = delete;
  BVLib& operator=(const BVLib&) = delete;

  // The header's number as long as the file has not been read.
  i32 GetItemCount() const { return IsPending() ? header_.GetInt("ItemCount") : items_.GetCount(); }
  // A position outside the items is error 7.
  const T& GetItem(i32 index) const {
    Load();
    return *items_.GetAt(index);
  }
  // Whoever gives it another name does so before asking the library for anything else.
  T& GetItemForWrite(i32 index) {
    PrepareItemChange();
    T& item = *items_.GetAt(index);
    if (index < places_.GetCount()) changed_.push_back(index);
    SetPlacesKnown(false);
    return item;
  }
  BVString GetItemName(i32 index) const { return GetItem(index).GetName(); }

  // The first item of that name which the filter accepts, or -1. An exact name wins over a pattern.
  // With `mustExist` a missing one is error 79 with the name, as for the functions that answer an
  // item.
  i32 FindItem(const BVString& name, i32 mode = kExactName, const Filter* filter = nullptr,
               bool mustExist = false) const;
  bool HasItem(const BVString& name, i32 mode = kExactName, const Filter* filter = nullptr) const {
    return FindItem(name, mode, filter) >= 0;
  }
  const T& GetItemByName(const BVString& name, i32 mode = kExactName,
                         const Filter* filter = nullptr) const {
    return GetItem(FindItem(name, mode, filter, true));
  }
  T& GetItemByNameForWrite(const BVString& name, i32 mode = kExactName,
                           const Filter* filter = nullptr) {
    return GetItemForWrite(FindItem(name, mode, filter, true));
  }

  void AddItemCopy(const T& item) { InsertItem(-1, BVNew<T>(item)); }
  void InsertItemCopy(i32 index, const T& item) { InsertItem(index, BVNew<T>(item)); }
  void RemoveItem(i32 index) {
    PrepareItemChange();
    items_.RemoveAt(index);
    ForgetPlacesFrom(index);
  }
  void RemoveAllItems() {
    PrepareItemChange();
    items_.RemoveAll();
    ForgetPlacesFrom(0);
  }
  // By the MergeFlags, at a position or at the end for -1.
  void MergeItem(const BVPtr<T>& item, u32 flags, i32 index = -1, i32* conflicts = nullptr);

  // Items come from all records of the store, whatever their keys are.
  virtual void ReadFromDataBase(const BVDataBase& store, u32 flags = 0, i32 index = -1,
                                i32* conflicts = nullptr, BVProgress* progress = nullptr);
  virtual void WriteToDataBase(BVDataBase& store, u32 flags = 0);

  // The file is read when it is needed; whoever names it knows the header.
  void SetFile(const BVFileSpec& file, const BVDataBase& header);
  void LoadFile(const BVFileSpec& file);
  void SaveFile(const BVFileSpec& file);

 private:
  bool IsPending() const { return __atomic_load_n(&isPending_, __ATOMIC_ACQUIRE); }
  // The library looks the same before and after.
  void Load() const {
    if (IsPending()) const_cast<BVLib*>(this)->LoadNow();
  }
  void LoadNow();
  void PrepareItemChange() {
    Load();
    PrepareChange();
  }
  void InsertItem(i32 index, const BVPtr<T>& item) {
    PrepareItemChange();
    const i32 place = index < 0 ? items_.GetCount() : index;
    items_.InsertAt(place, item);
    ForgetPlacesFrom(place);
  }

  // Are found out when a name is looked for, and kept up to date from then on.
  const BVItemPlaces& GetPlaces() const;
  void SetPlacesKnown(bool areKnown) const {
    __atomic_store_n(&arePlacesKnown_, areKnown, __ATOMIC_RELEASE);
  }
  void ForgetPlacesFrom(i32 index) {
    places_.ForgetFrom(index);
    std::erase_if(changed_, [index](i32 place) { return place >= index; });
    SetPlacesKnown(false);
  }

  BVArray<BVPtr<T>> items_;
  bool isPending_ = false;
  mutable std::mutex loading_;  // also while places are found out
  mutable BVItemPlaces places_;
  mutable std::vector<i32> changed_;  // items that may have got another name
  mutable bool arePlacesKnown_ = false;
};

template <class T>
const BVItemPlaces& BVLib<T>::GetPlaces() const {
  if (__atomic_load_n(&arePlacesKnown_, __ATOMIC_ACQUIRE)) return places_;
  const std::lock_guard lock(loading_);
  if (arePlacesKnown_) return places_;
  for (const i32 place : changed_) places_.Rename(place, items_.GetAt(place)->GetName());
  changed_.clear();
  for (i32 i = places_.GetCount(); i < items_.GetCount(); ++i) {
    places_.Add(items_.GetAt(i)->GetName());
  }
  SetPlacesKnown(true);
  return places_;
}

template <class T>
i32 BVLib<T>::FindItem(const BVString& name, i32 mode, const Filter* filter, bool mustExist) const {
  Load();
  const BVItemPlaces& places = GetPlaces();
  for (const i32 pass : {i32{kExactName}, mode}) {
    const i32 found = places.FindFirst(name, pass != kExactName, [&](i32 place) {
      const T& item = *items_.GetAt(place);
      return IsSameName(item.GetName(), name, pass) && (!filter || filter->Accept(item));
    });
    if (found >= 0) return found;
    if (mode == kExactName) break;
  }
  if (mustExist) BVRaise(BVError::SpotColorNotFound, "BVLib", __LINE__, name.CStr());
  return -1;
}

template <class T>
void BVLib<T>::MergeItem(const BVPtr<T>& item, u32 flags, i32 index, i32* conflicts) {
  if (!(flags & kAddAlways)) {
    const i32 same = FindItem(item->GetName());
    if (same >= 0) {
      if (*items_.GetAt(same) == *item) return;
      if (!(flags & kAddDifferent)) {
        if (conflicts) ++*conflicts;
        if ((flags & kReplace) && !(flags & kOnlyCount)) {
          GetItemForWrite(same);
          items_[same] = item;
        }
        return;
      }
    }
  }
  if (!(flags & kOnlyCount)) InsertItem(index, item);
}

template <class T>
void BVLib<T>::ReadFromDataBase(const BVDataBase& store, u32 flags, i32 index, i32* conflicts,
                                BVProgress* progress) {
  PrepareItemChange();
  BVItemNames names(*this);
  const i32 count = store.GetCount();
  for (i32 i = 0; i < count; ++i) {
    const BVDataBase* record = store.GetSubDataBaseAt(i);
    if (!record) continue;
    if (progress) progress->SetProgress(double{1} * i / count);
    const BVPtr<T> item = BVNew<T>();
    item->ReadFromDataBase(*record);
    const i32 before = items_.GetCount();
    const bool isNew = names.Add(item->GetName());
    MergeItem(item, isNew ? flags | kAddAlways : flags, index, conflicts);
    if (index >= 0) index += items_.GetCount() - before;
  }
  if (!(flags & kKeepHeader) && store.GetInfoDataBase()) header_ = *store.GetInfoDataBase();
}

template <class T>
void BVLib<T>::WriteToDataBase(BVDataBase& store, u32) {
  Load();
  const bool hasItems = store.HasKey("0");
  for (i32 i = 0; i < items_.GetCount(); ++i) {
    const BVString key = BVString().FromInt(i);
    if (hasItems) {
      items_.GetAt(i)->WriteToDataBase(*store.GetSubDataBase(key, true));
    } else {
      // Looking for each key first would take minutes with the largest libraries.
      const BVPtr<BVDataBase> record = BVNew<BVDataBase>();
      items_.GetAt(i)->WriteToDataBase(*record);
      store.Append(key, BVString(), record);
    }
  }
  if (header_.GetCount()) store.GetInfoDataBase(true)->Merge(&header_);
  isModified_ = false;
}

template <class T>
void BVLib<T>::SetFile(const BVFileSpec& file, const BVDataBase& header) {
  file_ = file;
  header_ = header;
  items_.RemoveAll();
  ForgetPlacesFrom(0);
  __atomic_store_n(&isPending_, true, __ATOMIC_RELEASE);
}

template <class T>
void BVLib<T>::LoadNow() {
  const std::lock_guard lock(loading_);
  if (!isPending_) return;
  BVArray<BVPtr<T>> items;
  try {
    const BVErrorProbe quiet;
    BVDataBase store;
    CheckStore(store, store.Load(file_));
    for (i32 i = 0; i < store.GetCount(); ++i) {
      const BVDataBase* record = store.GetSubDataBaseAt(i);
      if (!record) continue;
      items.Add(BVNew<T>());
      items.GetAt(items.GetCount() - 1)->ReadFromDataBase(*record);
    }
  } catch (const BVError& error) {
    if (error.GetCode() == BVError::MemFullErr) throw;
    ReportDamage(error);
    items.RemoveAll();
    isDamaged_ = true;
  }
  items_.Swap(items);
  ForgetPlacesFrom(0);
  __atomic_store_n(&isPending_, false, __ATOMIC_RELEASE);
}

template <class T>
void BVLib<T>::LoadFile(const BVFileSpec& file) {
  BVDataBase store;
  store.Load(file);
  __atomic_store_n(&isPending_, false, __ATOMIC_RELEASE);
  header_.Clear();
  items_.RemoveAll();
  ForgetPlacesFrom(0);
  ReadFromDataBase(store, kAddAlways);
  file_ = file;
  isModified_ = false;
}

template <class T>
void BVLib<T>::SaveFile(const BVFileSpec& file) {
  Load();
  header_.SetInt("ItemCount", items_.GetCount());
  BVDataBase store;
  WriteToDataBase(store);
  store.Save(file);
  file_ = file;
}
