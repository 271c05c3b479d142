// A list of profile files, filled by hand or by looking through folders. What is in them stays
// unread, except for the headers that a filter asks for. A list serves one thread at a time;
// ProfileListMgr.h has the list of what is installed, for all threads.
#pragma once

#include "base/io/FileSpec.h"

class BVDataBase;
struct BVICCHeader;

// What a profile must be, as its header says. 0 lets everything through, and so does a class of
// colour types, such as 'CIE ', for the types in it.
struct BVProfileFilter {
  u32 deviceClass = 0;
  u32 colorSpace = 0;
  u32 pcs = 0;
  u32 creator = 0;
  u32 manufacturer = 0;
  u32 model = 0;

  bool IsEmpty() const;
  bool Accepts(const BVICCHeader& header) const;
};

class BVProfileList {
 public:
  virtual ~BVProfileList();

  // Positions outside the list are error 7. Searches answer the first position, or -1.
  virtual i32 GetCount() const { return files_.GetCount(); }
  virtual BVFileInfo GetFileInfo(i32 index) const { return files_.GetAt(index); }
  virtual BVFileSpec GetFileSpec(i32 index) const { return files_.GetAt(index); }
  virtual i32 FindByName(const BVString& name) const;  // to the letter, without folder
  virtual i32 FindByPath(const BVString& path, bool caseSensitive) const;
  virtual i32 FindById(const BVString& id) const;      // what GetDescription of the file answers
  bool IsSameFiles(const BVProfileList& other) const;  // the same paths in the same order

  // Every file gets an ID of its own. Of files with the same name in several folders the one with
  // the smallest path stays, unless duplicates are allowed.
  void Add(const BVFileInfo& file, bool allowDuplicate);
  void Add(const BVArray<BVFileInfo>& files);
  // The profiles of a folder and of so many levels of folders in it. What cannot be read is left
  // out.
  void ScanFolder(const BVFileSpec& folder, const BVProfileFilter& filter = {}, i32 depth = 0);
  // The folders of this user and of all users; error 68 when the user's cannot be read.
  void ScanSystemFolder(const BVProfileFilter& filter = {});
  void SetFromPaths(const BVDataBase& settings);  // the value of each entry; files without ID
  void SetAt(i32 index, const BVFileSpec& file);
  void RemoveAll() { files_.RemoveAll(); }

 private:
  BVArray<BVFileInfo> files_;
};
