// Named sets of settings ("presets") of one kind: the links of a selector, the configurations of a
// server. One preset may be current, and a filter can hide others. A category also knows its name,
// its built-in presets and the preset file, which many categories share.
//
// Positions count the visible presets; the current preset is remembered by its place among all, and
// removing or adding presets does not adjust it. Error 7 for a position that there is not, and
// where the current preset is needed and there is none. There is no lock inside; only the file is
// guarded when categories of several threads save to it.
#pragma once

#include "base/io/FileSpec.h"
#include "base/settings/DataBase.h"

struct BVPresetCondition {
  enum Kind : u32 {
    kEqual = 0,
    kNotEqual = 1,
    kHasKey = 2,
    kHasNotKey = 3,
    kOneOf = 4,  // the value lists the texts that fit, with ";" between them
  };

  bool IsMetBy(const BVDataBase& preset) const;

  u32 kind = kEqual;
  BVString key;
  BVString value;
};

class BVPreset {
 public:
  using Filter = BVArray<BVPresetCondition>;

  BVPreset() = default;
  BVPreset(const BVPreset&) = delete;
  BVPreset& operator=(const BVPreset&) = delete;
  virtual ~BVPreset();

  virtual void Save(const BVFileSpec& file) const;
  virtual bool IsVisible(const BVDataBase* preset) const;  // one without settings always is

  // The filter. A condition takes the place of the one with the same key.
  Filter& GetFilter() { return filter_; }
  static void SetFilterCondition(Filter& filter, u32 kind, const BVString& key,
                                 const BVString& value);
  static bool MatchesFilter(const BVDataBase* preset, const Filter& filter);

  // All presets, also the hidden ones: an entry for each, with its settings below.
  BVDataBase& GetPresets() { return presets_; }
  const BVDataBase& GetPresets() const { return presets_; }
  i32 VisibleToIndex(i32 position) const;  // both answer -1 when there is none
  i32 IndexToVisible(i32 index) const;

  i32 GetPresetCount() const;
  BVString GetPresetName(i32 position = -1) const;  // -1 for the current one
  i32 FindPreset(const BVString& name) const;
  i32 FindPresetByValue(const BVString& key, const BVString& value, bool orIgnoringCase) const;
  // The first preset with all these values; else, unless `exactOnly`, the first that fits when "*"
  // on either side stands for anything, and a preset's value may list several with "," between.
  i32 FindPresetByValues(const BVArray<BVString>& keys, const BVArray<BVString>& values,
                         bool exactOnly) const;
  BVArray<i32> FindMatchingPresets(const Filter& filter, bool firstOnly = false) const;
  i32 FindMatchingPreset(const Filter& filter) const;

  BVDataBase* GetPresetDataBase(i32 position);  // made when missing
  i32 GetPresetEntryCount(i32 position) const;
  BVString GetPresetKeyAt(i32 position, i32 entry) const;
  BVString GetPresetValueAt(i32 position, i32 entry) const;
  BVString GetPresetString(i32 position, const BVString& key,
                           const BVString& defaultValue = BVString()) const;
  void GetPresetData(i32 position, BVDataBase& data) const;
  // Error 77 for a preset whose "ReadOnly" is true; only that key itself may change then.
  void SetPresetString(i32 position, const BVString& key, const BVString& value);
  void SetPresetData(i32 position, const BVDataBase& data);
  void RemovePresetKey(i32 position, const BVString& key);

  void SelectPreset(const BVString& name);  // made when missing; an empty name selects none
  void SetCurrentPosition(i32 position) { current_ = VisibleToIndex(position); }
  i32 GetCurrentPosition() const { return IndexToVisible(current_); }

  // The current preset.
  BVDataBase* GetCurrentDataBase() const;  // error 7 also when it has no settings yet
  i32 GetCurrentEntryCount() const;
  void GetCurrentEntryAt(i32 entry, BVString& key, BVString& value) const;
  BVString GetCurrentValueAt(i32 entry) const;
  void SetCurrentValueAt(i32 entry, const BVString& value);
  bool HasKey(const BVString& key) const;
  BVString GetString(const BVString& key, const BVString& defaultValue = BVString()) const;
  // Error 77 as above, unless forced or when nothing changes.
  void SetString(const BVString& key, const BVString& value, bool force = false);
  void GetCurrentData(BVDataBase& data) const;
  void SetCurrentData(const BVDataBase& data);  // error 77 when "ReadOnly" is a number but 0
  void RemoveKey(const BVString& key);
  void RemoveCurrentEntry(i32 entry);  // -1 removes all

 protected:
  BVDataBase* FindStore(i32 position) const;  // null when it has no settings yet
  BVDataBase* FindCurrentStore() const;       // null also when there is no current preset

  BVDataBase presets_;
  Filter filter_;
  i32 current_ = -1;
};
