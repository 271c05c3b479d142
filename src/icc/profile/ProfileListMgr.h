// The profiles on this machine: those of the host's folders, of the user and of the system. Other
// parts find profiles here by name, by path or by what they are for.
//
// The list looks at the folders when it is asked for the first time, and again after
// SetNeedsUpdate; whoever adds or writes profiles calls that. It reads headers at first,
// descriptions and the like when somebody wants them, and remembers both until a file changes. A
// file that is damaged counts for nothing, or has no description.
//
// All calls are safe from any thread. A position is valid until the next update, which another
// thread may cause at any time: keep a guard from Hold while you use positions.
#pragma once

#include <atomic>
#include <memory>

#include "base/platform/Locks.h"
#include "icc/profile/ICCProfileBasic.h"
#include "icc/profile/ProfileList.h"

class BVDataBase;
class BVICCSequenceIdentifierTag;
struct BVProfileListEntry;

class BVProfileListMgr;

class BVProfileAcceptor {
 public:
  virtual ~BVProfileAcceptor() = default;
  virtual bool Accept(BVProfileListMgr& manager, i32 index) = 0;  // may ask the manager
};

class BVProfileListMgr {
 public:
  static BVProfileListMgr& GetInstance();

  BVProfileListMgr();  // a list of one's own, for tests
  ~BVProfileListMgr();
  BVProfileListMgr(const BVProfileListMgr&) = delete;
  BVProfileListMgr& operator=(const BVProfileListMgr&) = delete;

  // const BVMutexLock hold = list.Hold();
  BVMutexLock Hold() { return BVMutexLock(mutex_); }

  void SetFolders(const BVArray<BVFileSpec>& folders);  // counts from the next update on
  void SetNeedsUpdate(bool needsUpdate = true) { needsUpdate_ = needsUpdate; }
  // Adds a file that stands elsewhere, at the end; it stays listed as long as it exists.
  void AddFile(const BVFileSpec& file);

  // These look at the folders first where that is needed, with error 68 when the user's profiles
  // cannot be read. Letter case does not count in names; -1 stands for none.
  i32 Update();                          // answers the number of profiles
  i32 FindByName(const BVString& name);  // a whole path or a file name
  i32 FindByFileSpec(const BVFileSpec& file);
  // As people write names: by the file's name without blanks and punctuation, or else by the
  // description. An ID decides alone. The only candidate is taken even if it does not match, unless
  // it `mustMatch`: then it has that name at least.
  i32 FindProfile(const BVString& name, const u8* profileID = nullptr, u32 colorSpace = 0,
                  u32 version = 0, bool mustMatch = false);
  // The listed file of that path or else of that name; without one the spec itself.
  BVFileSpec ResolveFileSpec(const BVFileSpec& file);

  enum Flags : u32 {
    kOnlyLinksToSelf = 2,  // of device links, those from a profile to itself
    kNoLinksToSelf = 4,
    kWithDuplicates = 8,
    kOnlyFromReference = 32,  // made from the reference profile, and another
    kNotFromReference = 64,
  };
  void GetProfiles(BVProfileList& list, const BVProfileFilter& filter, u32 flags = 0,
                   i32 referenceIndex = -1, BVProfileAcceptor* acceptor = nullptr);

  // By position, as it is now; outside the list error 7.
  BVFileSpec GetFileSpec(i32 index);
  BVICCHeader GetHeader(i32 index);
  BVString GetDescription(i32 index);
  BVString GetCharacterizationName(i32 index);
  BVPtr<BVICCSequenceIdentifierTag> GetSequenceIdentifiers(i32 index);
  BVPtr<BVDataBase> GetSettings(i32 index);  // only to read; null without settings

  // Whether a printer profile was made to match another one, and whether it is this one.
  bool IsPrinterWithReference(const BVFileSpec& file);
  bool IsReferenceProfileOf(const BVFileSpec& reference, const BVFileSpec& profile);

 private:
  struct State;

  void UpdateIfNeeded();
  void Rebuild(const BVArray<BVFileInfo>& files);
  BVArray<BVFileInfo> CollectFiles();
  BVProfileListEntry& GetEntry(i32 index);
  BVProfileListEntry& GetLoadedEntry(i32 index);

  std::atomic<bool> needsUpdate_ = true;
  BVWaitObject* mutex_;
  std::unique_ptr<State> state_;
};
