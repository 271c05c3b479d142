// Walks folders and hands every entry to a virtual function; collects and sorts what it found. The
// order is alphabetical and the same on every machine. One walk serves one thread.
#pragma once

#include "base/core/Sort.h"
#include "base/io/FileSpec.h"

class BVIterateDir {
 public:
  explicit BVIterateDir(u32 flags = 0) : flags_(flags) {}
  virtual ~BVIterateDir();

  // A depth of 1 walks the folder alone, each further one another level of folders in it. A folder
  // comes before its contents; one that several links lead to is entered once. With `throwOnError`
  // a folder that cannot be read is error 9; one inside it never is.
  virtual void Iterate(const BVFileSpec& folder, i32 depth, bool throwOnError = false);
  virtual void Stop() { stopRequested_ = true; }  // ends the walk before the next entry
  virtual bool IsStopped() const { return stopRequested_; }
  virtual u32 GetError() const { return error_; }  // an errno; 0 for none
  virtual void HandleEntry(const BVFileInfo& entry) { OnEntry(entry); }
  virtual void OnEntry(const BVFileInfo& entry) = 0;

  u32 GetFlags() const { return flags_; }

 private:
  struct Walk;

  bool stopRequested_ = false;
  u32 flags_;
  u32 error_ = 0;
};

class BVIterateDirGetFiles : public BVIterateDir {
 public:
  using BVIterateDir::BVIterateDir;
  void OnEntry(const BVFileInfo& entry) override;

  i32 GetFileCount() const { return files_.GetCount(); }
  const BVFileInfo& GetFile(i32 index) const { return files_.GetAt(index); }
  i32 GetFolderCount() const { return folders_.GetCount(); }
  const BVFileSpec& GetFolder(i32 index) const { return folders_.GetAt(index); }
  BVArray<BVFileInfo>& GetFiles() { return files_; }

 private:
  BVArray<BVFileInfo> files_;
  BVArray<BVFileSpec> folders_;
};

// Sorts a list of files by date, or by name or path; in natural order img2 comes before img10. The
// list must outlive the sort.
class BVSortFileInfoClass : public BVSortClass {
 public:
  BVSortFileInfoClass(BVArray<BVFileInfo>* files, bool ignoreCase, bool nameOnly, bool naturalOrder,
                      bool byDate)
      : files_(files),
        ignoreCase_(ignoreCase),
        nameOnly_(nameOnly),
        naturalOrder_(naturalOrder),
        byDate_(byDate) {}

  i32 GetCount() const override { return files_->GetCount(); }
  i32 Compare(i32 a, i32 b) const override;
  void Swap(i32 a, i32 b) override;

 private:
  BVArray<BVFileInfo>* files_;
  bool ignoreCase_, nameOnly_, naturalOrder_, byDate_;
};
