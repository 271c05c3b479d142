// The general-purpose record: an ordered list of entries, each with a key, a text and maybe a store
// of its own, so that a store is a tree. Settings, presets, metadata and attributes are kept in it,
// and it has a text form. Stores hold tens of entries: looking up is a linear search.
//
// Keys named `path` lead through the tree, with '/' between the levels ("Device/Port"); "\/" and
// "\\" stay in a key as they are written. Of equal keys the first counts. The stores that the
// getters answer are lent. A copy has entries of its own but shares the stores below them: a change
// inside one is seen through both. There is no lock; whoever shares a store between threads guards
// it.
#pragma once

#include "base/core/Templates.h"

struct BVDataBaseEntry;

class BVDataBase : public BVObject {
 public:
  BV_CLASS_NAME(BVDataBase, BVObject)

  BVDataBase();
  BVDataBase(const BVDataBase& other);
  BVDataBase& operator=(const BVDataBase& other);
  ~BVDataBase() override;

  // Getters answer the default when the path names no entry, and convert texts without failing.
  bool HasKey(BVTextRef path) const;
  BVString GetString(BVTextRef path, const BVString& defaultValue = BVString()) const;
  bool GetBool(BVTextRef path, bool defaultValue = false) const;  // "true" in any case, or "1"
  i32 GetInt(BVTextRef path, i32 defaultValue = 0) const;
  double GetDouble(BVTextRef path, double defaultValue = 0) const;
  // These also store the default of a missing entry, when asked to.
  BVString GetOrAddString(BVTextRef path, const BVString& defaultValue, bool store);
  bool GetOrAddBool(BVTextRef path, bool defaultValue, bool store);
  i32 GetOrAddInt(BVTextRef path, i32 defaultValue, bool store);
  double GetOrAddDouble(BVTextRef path, double defaultValue, bool store);

  // Setters make what is missing on the way; a path of more than 256 levels is error 19.
  void SetString(BVTextRef path, const BVString& value);
  void SetBool(BVTextRef path, bool value);  // "true" or "false"
  void SetInt(BVTextRef path, i32 value);
  void SetLong(BVTextRef path, i32 value) { SetInt(path, value); }
  // Without a format six decimals at most, and no zeros at the end. A text that already reads as
  // the same number stays.
  void SetDouble(BVTextRef path, double value, const char* format = nullptr);
  // These remove the entry when the value is the default. Only top-level entries are removed.
  void SetStringIfNotDefault(BVTextRef path, const BVString& value, const BVString& defaultValue);
  void SetBoolIfNotDefault(BVTextRef path, bool value, bool defaultValue);
  void SetIntIfNotDefault(BVTextRef path, i32 value, i32 defaultValue);
  void SetDoubleIfNotDefault(BVTextRef path, double value, double defaultValue,
                             const char* format = nullptr);

  // The store of an entry, or null. With `create` the entry and its store are made when missing.
  BVDataBase* FindSubDataBase(BVTextRef path) const;
  BVDataBase* GetSubDataBase(BVTextRef path, bool create = false);
  // With `adopt` the caller's own reference passes over.
  void SetSubDataBase(BVTextRef path, BVDataBase* dataBase, bool adopt = false);

  // By position; one outside the entries is error 7. Keys are plain here, no paths.
  i32 GetCount() const;
  i32 FindKey(BVTextRef key) const;  // -1 when there is none
  BVString GetKeyAt(i32 index) const;
  BVString GetValueAt(i32 index) const;
  BVDataBase* GetSubDataBaseAt(i32 index) const;
  void SetValueAt(i32 index, const BVString& value);
  void SetSubDataBaseAt(i32 index, BVDataBase* dataBase, bool adopt = false);
  // At the end, without a look whether the key is there: for long lists.
  void Append(const BVString& key, const BVString& value, BVPtr<BVDataBase> dataBase = nullptr);
  // Whether nobody has changed the entries since the copy was made of this store.
  bool SharesEntries(const BVDataBase& copy) const;
  void Remove(BVTextRef key);  // the first entry with that key, if there is one
  void RemoveAt(i32 index);
  void Clear();  // the information about the store stays
  void SwapEntries(i32 a, i32 b);

  // What the store tells about itself, such as "Type" and "Version".
  BVDataBase* GetInfoDataBase() const;  // null when there is nothing
  BVDataBase* GetInfoDataBase(bool create);
  BVString GetInfoString(BVTextRef key, const BVString& defaultValue = BVString()) const;
  void SetInfoString(BVTextRef key, const BVString& value);

  // Takes over the entries of another store, which may be null: in place of equal ones, or all at
  // the end.
  void Merge(const BVDataBase* other, bool append = false, bool copyInfo = false);
  // Keys in `ignored` do not count. By position only the values are compared, else by key, and a
  // missing entry equals an empty one.
  bool IsEqual(const BVDataBase& other, bool byPosition = false,
               const BVArray<BVString>& ignored = BVArray<BVString>()) const;
  void SortByKey(bool descending = false);           // by number, then by text
  void SortBySubDataBaseValue(const BVString& key);  // by a value inside the entries' stores

  // The text form: lines of `key = value`, with a block in braces for the store of an entry.
  BVString ToText() const;
  // Replaces the entries. Text that does not fit is error 19 or 7, and what was read before it
  // stays. False for text that ends inside a block, as that of a file which was cut off.
  bool Parse(const BVString& text);
  bool Load(const BVFileSpec& file);
  void Save(const BVFileSpec& file) const;  // the old file stays until the new one is complete

 private:
  friend class DataBaseReader;
  friend class DataBaseWriter;

  const BVDataBaseEntry* FindEntry(BVTextRef path) const;
  BVDataBaseEntry& MakeEntry(BVTextRef path);

  class MergeTarget;

  BVArray<BVDataBaseEntry> entries_;
  BVString lineEnd_;  // of the text form; empty for CR LF
  BVPtr<BVDataBase> info_;
};
