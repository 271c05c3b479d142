// The libraries of spot colours, in the order in which a colour is looked for. The libraries of the
// process live as files in a folder with an index, and are read when they are needed; other
// processes may change them. Others are lists for a single job.
//
// Every call takes the list's mutex. What it answers holds a reference of its own, and stays valid
// when another thread changes the list.
#pragma once

#include "base/core/Mutex.h"
#include "spot/SpotColor.h"

class BVSpotColorsMgr : public BVObject {
 public:
  BV_CLASS_NAME(BVSpotColorsMgr, BVObject)

  static BVSpotColorsMgr* Get();  // the libraries of the process

  // Finds which libraries there are; an unnamed file is the index in the user's data folder. One
  // that is missing or damaged costs the order alone.
  void LoadIndex(const BVFileSpec& index = BVFileSpec());
  // Finds what other processes have imported since. Without that it is a look at one file.
  void Update();

  // All at one moment: others may import meanwhile.
  BVArray<BVPtr<BVSpotColorsLib>> GetLibraries() const;
  i32 GetLibraryCount() const;
  BVPtr<BVSpotColorsLib> GetLibrary(i32 index) const;
  BVString GetLibraryName(i32 index) const { return GetLibrary(index)->GetName(); }
  i32 FindLibraryIndex(const BVString& name) const;  // -1 when there is none
  // Null for an unknown name; with `mustExist` that is error 9 with the name.
  BVPtr<BVSpotColorsLib> FindLibrary(const BVString& name, bool mustExist = false) const;
  // -1 for a library that is not in the list, or error 80.
  i32 IndexOfLibrary(const BVSpotColorsLib* library, bool mustExist = false) const;

  // Adds a library to the list. Where the list has an index, the library becomes a file beside it,
  // in place of one of the same name.
  void AddLibrary(const BVPtr<BVSpotColorsLib>& library);
  i32 NewLibrary(const BVString& name);  // an empty one, and its position
  // Libraries as records, each a store of items under its name.
  void ImportDataBase(const BVDataBase& libraries, u32 mergeFlags);

  // A copy of the colour from the first library that has it, or from the named one; else null.
  BVPtr<BVSpotColor> FindSpotColor(const BVString& name, const BVString& library,
                                   BVString* foundIn = nullptr) const;
  bool HasSpotColor(const BVString& name, const BVString& library) const {
    return static_cast<bool>(FindSpotColor(name, library));
  }
  BVPtr<BVSpotColor> GetSpotColor(const BVString& name, const BVString& library) const;  // error 79

 private:
  void FindFiles() BV_NEEDS(mutex_);
  void AddFile(const BVFileSpec& file, const BVString& name, const BVDataBase* header)
      BV_NEEDS(mutex_);
  bool HasFile(const BVString& name) const BV_NEEDS(mutex_);
  void SaveLibrary(BVSpotColorsLib& library, const BVFileSpec& replaced) BV_NEEDS(mutex_);
  void StoreLibrary(const BVPtr<BVSpotColorsLib>& library) BV_NEEDS(mutex_);
  void SaveIndex() BV_NEEDS(mutex_);
  bool HasOtherIndex() const BV_NEEDS(mutex_);

  mutable BVRecursiveMutex mutex_;
  BVArray<BVPtr<BVSpotColorsLib>> libraries_ BV_GUARDED_BY(mutex_);
  BVFileSpec index_ BV_GUARDED_BY(mutex_);  // unnamed for a list that has no files
  u64 indexState_ BV_GUARDED_BY(mutex_) = 0;
};
