// All gradations by their names: those of installed gray device links, those that come in files,
// and those that a colour matcher made for its inks. Users choose a gradation for each ink; here
// the choices become one transform.
//
// Any thread may call. What is handed out stays as it is when the list changes.
#pragma once

#include <vector>

#include "base/core/Mutex.h"
#include "base/io/FileSpec.h"
#include "base/settings/DataBase.h"
#include "match/Gradation.h"

class BVGradationsMgr {
 public:
  static BVGradationsMgr* Get();  // of the process

  // Begins anew with the installed links and the files that the settings list. Null for no files;
  // those that cannot serve are left out.
  void Init(const BVDataBase* settings);
  // A gray device link, read when it is needed.
  void AddGradationFile(const BVFileSpec& file);
  // Makes links count that were installed or replaced since, and changes of the host's files,
  // whichever program did it. Jobs begin with this.
  void Update();
  // A gradation for each channel of a device link, a file of transfer curves or a measurement;
  // other kinds of files are left alone. Their names tell the file's, and a file that did not
  // change is read once. With `assignments`, which gets the gradation of each ink, the file serves
  // a job: jobs with other files of the same name keep theirs. Without it the file is one of the
  // host's, and takes over the plain names. Errors: 36 for a profile that is no link, 10 for one
  // between different inks or for other data, 34 where inks depend on each other, 19 for a chart
  // without tone values, curves that are no tones, and XML that is cut off.
  void LoadGradationFile(const BVFileSpec& file, BVDataBase* assignments = nullptr);

  // By name, also without the extension of a profile; -1 for none. Positions outside are error 7.
  i32 FindGradation(const BVString& name) const;
  i32 GetGradationCount() const;
  BVString GetGradationName(i32 index) const;
  BVPtr<BVGradation> GetGradation(i32 index);
  // Also a registered one, or one that another program has installed; error 9 for an unknown one.
  BVPtr<BVGradation> GetGradation(const BVString& name);

  // Made by a transform of one channel, 0 to 1; replaces one of the same name.
  void RegisterGradation(const BVString& name, const BVPtr<BVTrafo>& trafo);
  BVPtr<BVGradation> FindRegisteredGradation(const BVString& name) const;

  // What a table of inks and gradations holds for an ink. Keys may be patterns, and
  // "$AllSpotColors" stands for all inks without an entry; `exact` takes equal names only.
  static BVString GetMappedGradationName(const BVString& ink, const BVDataBase& table, bool exact);

 private:
  struct Record {
    BVFileSpec file;
    BVPtr<BVGradation> gradation;  // null until it is read
    u64 state = 0;                 // of a link's file

    BVString GetName() const;
  };
  struct LoadedFile {
    explicit LoadedFile(const BVFileSpec& file);
    bool IsSame(const LoadedFile& other) const {
      return file == other.file && state == other.state;
    }

    BVFileSpec file;
    BVString label;  // what the names of its gradations tell: that of the file, maybe with a number
    u64 state = 0;
    BVDataBase assignments;
  };

  BVString FindFreeLabel(const BVString& name) const BV_NEEDS(mutex_);
  void SetGradation(LoadedFile& file, const BVString& channel, const BVPtr<BVGradation>& gradation);

  mutable BVRecursiveMutex mutex_;
  BVArray<Record> records_ BV_GUARDED_BY(mutex_);
  // With different labels, the latest used last.
  std::vector<LoadedFile> files_ BV_GUARDED_BY(mutex_);
  BVArray<BVPtr<BVGradation>> registered_ BV_GUARDED_BY(mutex_);
};
