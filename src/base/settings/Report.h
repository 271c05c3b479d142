// What a job has to tell: single values such as dates, counts and file names, and lists of texts or
// records, such as warnings and converted images. Each step of a job adds to the one report it is
// given; hosts read it as a BVDataBase, and the writers of documents by the same keys. One thread
// at a time, that of the job.
//
// A "/" in the key of a value is a character like any other; in the key of a list it leads to a
// list inside a list. The key "_Values" is taken.
#pragma once

#include <map>
#include <string>

#include "base/settings/DataBase.h"

class BVReport : public BVObject {
 public:
  BV_CLASS_NAME(BVReport, BVObject)

  BVReport();
  BVReport(const BVReport& other);  // shares the lists
  BVReport& operator=(const BVReport& other);
  ~BVReport() override;

  // Values. By position, one outside the values is error 7.
  void SetValue(const BVString& key, const BVString& value);
  BVString GetValue(const BVString& key, const BVString& defaultValue = BVString()) const;
  bool HasValue(const BVString& key) const;
  void IncrementValue(const BVString& key);  // what is missing or no number counts as 0
  BVString GetValueAt(i32 index) const;
  BVString GetValueKeyAt(i32 index) const;

  // Lists. A missing list is empty and answers nothing; a position outside one that exists is
  // error 7, except for removing from a missing one.
  void AddToList(const BVString& key, const BVString& value, bool allowDuplicates = false);
  void AddRecordToList(const BVString& key, const BVDataBase& record);  // a copy
  BVDataBase* GetList(const BVString& key) const;                       // lent, or null
  i32 GetListCount(const BVString& key) const;
  BVString GetListValue(const BVString& key, i32 index) const;
  BVDataBase* GetListRecord(const BVString& key, i32 index) const;  // null where a text stands
  void RemoveList(const BVString& key);
  void RemoveListEntry(const BVString& key, i32 index);

  void Clear();
  // Takes over what another report holds, its keys behind the prefix; texts that a list has already
  // are not repeated. Null changes nothing.
  void Merge(const BVReport* other, const BVString& prefix = BVString());
  void CopyTo(BVDataBase* target) const;  // replaces what the target holds

  // How much it tells at one moment, and what has come since: by how much numbers have grown, and
  // the new entries of lists. Repeat tells that once more.
  struct Extent {
    BVDataBase values;
    std::map<std::string, i32> lists;  // their lengths
  };
  Extent GetExtent() const;
  BVReport GetNews(const Extent& since) const;
  void Repeat(const BVReport& news);

 private:
  const BVDataBase& NeedValues(i32 line) const;
  BVDataBase& NeedList(const BVString& key);
  class LongList;
  LongList* FindLongList(BVDataBase& list);
  void Append(BVDataBase& list, const BVString& text, BVPtr<BVDataBase> record);

  BVDataBase dataBase_;
  BVArray<BVPtr<LongList>> longLists_;
};
