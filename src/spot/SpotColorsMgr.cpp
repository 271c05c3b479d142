/*
 * Keeps an ordered list of spot colour libraries and, once an index file is named, mirrors it in
 * the folder of that index. FindFiles takes the order from the index and adds what else lies in
 * the folder. Adding and importing run it under a lock between processes, then write the library
 * file and after it the index. The state of the index at the last look is remembered, so that
 * Update can tell whether another process wrote it. Without an index the list lives in memory
 * alone. Colours are searched in list order, so the first library that has one wins.
 */
#include "spot/SpotColorsMgr.h"

#include <optional>

#include "base/core/Debug.h"
#include "base/core/Error.h"
#include "base/io/IterateDir.h"
#include "base/platform/Locks.h"
#include "base/platform/Platform.h"
#include "base/platform/System.h"

namespace {

constexpr const char* kFolder = "SpotColors/";
constexpr const char* kIndexName = "SpotColorsMgr.txt";
constexpr const char* kEnding = ".spot.txt";
constexpr u32 kPatience = 60000;  // milliseconds

// The processes of a user take turns at changing the folder.
class FolderLock : public BVSemaphoreLock {
 public:
  FolderLock() : BVSemaphoreLock("SpotColors", 1, kPatience, false) {}
};

bool ReadOrLog(const BVFileSpec& file, BVDataBase& store) {
  if (!BVSystem::FileExists(file)) return false;
  try {
    const BVErrorProbe quiet;
    if (store.Load(file)) return true;
    // Load can also answer false without throwing; raising here sends that case through the same
    // log line and the same return.
    BVRaise(BVError::FormatErr, "BVSpotColorsMgr", __LINE__, "the file is cut off");
  } catch (const BVError& error) {
    // Were this swallowed, sound libraries would drop out of the list, and the next SaveIndex
    // would write an index without them.
    if (error.GetCode() == BVError::MemFullErr) throw;
    BVDebug::Printf(BVDebug::kError, "\"%s\" is skipped: %s", file.GetName().CStr(),
                    error.GetText());
    return false;
  }
}

}  // namespace

BVSpotColorsMgr* BVSpotColorsMgr::Get() {
  static const BVPtr<BVSpotColorsMgr> libraries = BVNew<BVSpotColorsMgr>();
  return libraries.Get();
}

void BVSpotColorsMgr::LoadIndex(const BVFileSpec& index) {
  const BVLock lock(mutex_);
  index_ =
      index.HasName() ? index : BVFileSpec(BVString(kFolder) + kIndexName, BVFileSpec::kDataFolder);
  // AddFile passes over names that the list has already, so libraries of a former index would hide
  // those of the new one.
  libraries_.RemoveAll();
  FindFiles();
}

// Takes no FolderLock, as it writes nothing. StoreLibrary writes the index last, so a new state of
// the index means that the library is there.
void BVSpotColorsMgr::Update() {
  const BVLock lock(mutex_);
  if (index_.HasName() && HasOtherIndex()) FindFiles();
}

// Whoever writes a library writes the index next. One that cannot be looked at now is the same.
bool BVSpotColorsMgr::HasOtherIndex() const {
  const u64 state = platform::GetState(index_.GetSystemPath().CStr());
  // The remembered state starts at 0, so the first index that can be looked at counts as another
  // one.
  return state && state != indexState_;
}

void BVSpotColorsMgr::AddFile(const BVFileSpec& file, const BVString& name,
                              const BVDataBase* header) {
  // The first library of a name stays. FindFiles adds the records of the index before the files of
  // the folder, so the index wins.
  if (FindLibraryIndex(name) >= 0) return;
  const BVPtr<BVSpotColorsLib> library = BVNew<BVSpotColorsLib>();
  library->SetName(name);
  library->SetFile(file, header ? *header : BVDataBase());
  libraries_.Add(library);
}

// The index only keeps the order, and spares a look into the files: what it does not name, because
// it is damaged or another process wrote it, is found in the folder.
void BVSpotColorsMgr::FindFiles() {
  BVDataBase store;
  const bool isOther = HasOtherIndex();
  // Taken before the reading: if the index is written in between, the older state is kept and the
  // next Update reads again. Taken afterwards, that change would be missed.
  if (isOther) indexState_ = platform::GetState(index_.GetSystemPath().CStr());
  if (!ReadOrLog(index_, store)) {
    store.Clear();
  } else if (isOther && store.GetCount()) {
    libraries_.RemoveAll();  // each may be another one now
  }
  for (i32 i = 0; i < store.GetCount(); ++i) {
    const BVDataBase* const record = store.GetSubDataBaseAt(i);
    if (!record) continue;
    BVFileSpec file = index_;
    // A name only: an index cannot lead out of its folder.
    file.SetName(BVFileSpec::MakeFileName(record->GetString("File")));
    if (!BVSystem::FileExists(file)) continue;
    AddFile(file, record->GetString("Name"), record->FindSubDataBase("Header"));
  }
  BVIterateDirGetFiles folder;
  folder.Iterate(BVFileSpec(index_.GetFolder()), 1);
  for (const BVFileInfo& entry : folder.GetFiles()) {
    const BVString fileName = entry.GetName(), baseName = fileName.RemoveSuffix(kEnding);
    // "Inks.spot.txt" becomes "Inks" and goes on, while "SpotColorsMgr.txt" keeps its name and is
    // passed over. Files that the list already has are not opened.
    if (fileName == baseName || HasFile(fileName)) continue;
    BVDataBase library;
    if (!ReadOrLog(entry, library)) continue;
    const BVDataBase* const header = library.GetInfoDataBase();
    const BVString name = header ? header->GetString("Name") : BVString();
    // The name in the header comes first, as SaveLibrary may have altered it or put a number
    // behind it to make the file name.
    AddFile(entry, name.IsEmpty() ? baseName : name, header);
  }
}

bool BVSpotColorsMgr::HasFile(const BVString& name) const {
  for (const BVPtr<BVSpotColorsLib>& library : libraries_) {
    if (library->GetFileSpec().GetName() == name) return true;
  }
  return false;
}

void BVSpotColorsMgr::SaveIndex() {
  BVDataBase store;
  for (i32 i = 0; i < libraries_.GetCount(); ++i) {
    BVSpotColorsLib& library = *libraries_.GetAt(i);
    if (!library.GetFileSpec().HasName()) continue;
    // The position is the key. A library without a file leaves a gap, such as "0" and "2", which
    // does no harm because FindFiles goes by place and ignores the keys.
    BVDataBase& record = *store.GetSubDataBase(BVString().FromInt(i), true);
    record.SetString("Name", library.GetName());
    record.SetString("File", library.GetFileSpec().GetName());
    record.GetSubDataBase("Header", true)->Merge(&library.GetHeader());
  }
  store.Save(index_);
  // Otherwise the next Update would take this process's own index for that of another and rebuild
  // the list.
  indexState_ = platform::GetState(index_.GetSystemPath().CStr());
}

BVArray<BVPtr<BVSpotColorsLib>> BVSpotColorsMgr::GetLibraries() const {
  const BVLock lock(mutex_);
  return libraries_;
}

i32 BVSpotColorsMgr::GetLibraryCount() const {
  const BVLock lock(mutex_);
  return libraries_.GetCount();
}

BVPtr<BVSpotColorsLib> BVSpotColorsMgr::GetLibrary(i32 index) const {
  const BVLock lock(mutex_);
  return libraries_.GetAt(index);
}

i32 BVSpotColorsMgr::FindLibraryIndex(const BVString& name) const {
  // The mutex is recursive, so methods that hold it already can call this one.
  const BVLock lock(mutex_);
  for (i32 i = 0; i < libraries_.GetCount(); ++i) {
    if (libraries_.GetAt(i)->GetName() == name) return i;
  }
  return -1;
}

BVPtr<BVSpotColorsLib> BVSpotColorsMgr::FindLibrary(const BVString& name, bool mustExist) const {
  const BVLock lock(mutex_);
  const i32 index = FindLibraryIndex(name);
  if (index >= 0) return libraries_.GetAt(index);
  if (mustExist) BVRaise(BVError::NotFound, "BVSpotColorsMgr", __LINE__, name.CStr());
  return nullptr;
}

// Compares objects and not names: a library that was replaced by another of its name is no longer
// found.
i32 BVSpotColorsMgr::IndexOfLibrary(const BVSpotColorsLib* library, bool mustExist) const {
  const BVLock lock(mutex_);
  for (i32 i = 0; i < libraries_.GetCount(); ++i) {
    if (libraries_.GetAt(i).GetOrNull() == library) return i;
  }
  if (mustExist) BVRaise(BVError::SpotColorLibNotFound, "BVSpotColorsMgr", __LINE__);
  return -1;
}

void BVSpotColorsMgr::SaveLibrary(BVSpotColorsLib& library, const BVFileSpec& replaced) {
  library.GetHeader().SetString("Name", library.GetName());
  BVFileSpec file = replaced;
  const BVString name = BVFileSpec::MakeFileName(library.GetName());
  // Two names may make one file name, and none may take that of the index.
  for (i32 i = 1; !file.HasName(); ++i) {
    BVFileSpec free = index_;
    // For "Gold" this tries "Gold.spot.txt", then "Gold 2.spot.txt", "Gold 3.spot.txt" and so on.
    // The callers' FolderLock keeps other processes from taking the free name before the file is
    // saved.
    free.SetName((i == 1 ? name : name + BVString::Format(" %d", i)) + kEnding);
    if (!BVSystem::FileExists(free)) file = free;
  }
  library.SaveFile(file);
}

void BVSpotColorsMgr::AddLibrary(const BVPtr<BVSpotColorsLib>& library) {
  const BVLock lock(mutex_);
  if (!index_.HasName()) return libraries_.Add(library);
  BVSystem::CreateDirectories(BVFileSpec(index_.GetFolder()));
  // The mutex comes first and the folder second, as in ImportDataBase; the opposite order in one
  // of them could make two threads wait for each other.
  const FolderLock others;
  // SaveIndex writes the whole list, so what others have added must be in it first, or their
  // libraries would lose their place in the order.
  FindFiles();
  StoreLibrary(library);
}

void BVSpotColorsMgr::StoreLibrary(const BVPtr<BVSpotColorsLib>& library) {
  const i32 old = FindLibraryIndex(library->GetName());
  // In one step, so that a process which is about to read the library finds the one or the other.
  SaveLibrary(*library, old < 0 ? BVFileSpec() : libraries_.GetAt(old)->GetFileSpec());
  if (old < 0) {
    libraries_.Add(library);
  } else {
    // The new library inherits the position and with it the rank in searches. Whoever still holds
    // the old one keeps it unchanged.
    libraries_[old] = library;
  }
  SaveIndex();
}

i32 BVSpotColorsMgr::NewLibrary(const BVString& name) {
  const BVLock lock(mutex_);
  const BVPtr<BVSpotColorsLib> library = BVNew<BVSpotColorsLib>();
  library->SetName(name);
  AddLibrary(library);
  // The position is looked up, since the library may have replaced one in the middle. The mutex is
  // held throughout, so it is still right here.
  return IndexOfLibrary(library.GetOrNull());
}

void BVSpotColorsMgr::ImportDataBase(const BVDataBase& libraries, u32 mergeFlags) {
  const BVLock lock(mutex_);
  std::optional<FolderLock> others;
  if (index_.HasName()) {
    BVSystem::CreateDirectories(BVFileSpec(index_.GetFolder()));
    others.emplace();
    FindFiles();
  }
  for (i32 i = 0; i < libraries.GetCount(); ++i) {
    const BVDataBase* const record = libraries.GetSubDataBaseAt(i);
    if (!record) continue;
    const BVString name = libraries.GetKeyAt(i);
    BVPtr<BVSpotColorsLib> library = FindLibrary(name);
    const bool isNew = !library;
    // With an index, the records are merged into a new object that replaces the old one, so
    // threads that hold the old library do not see it change. Without an index, an existing
    // library is changed in place.
    if (isNew || index_.HasName()) {
      const BVPtr<BVSpotColorsLib> old = library;
      library = BVNew<BVSpotColorsLib>();
      library->SetName(name);
      // As the file is now: another process may have changed it.
      if (old) library->SetFile(old->GetFileSpec(), old->GetHeader());
    }
    library->ReadFromDataBase(*record, mergeFlags);
    // Libraries are stored one by one: if a later record raises an error, the earlier ones are
    // already in the folder and the index.
    if (index_.HasName()) {
      StoreLibrary(library);
    } else if (isNew) {
      libraries_.Add(library);
    }
  }
}

BVPtr<BVSpotColor> BVSpotColorsMgr::FindSpotColor(const BVString& name, const BVString& library,
                                                  BVString* foundIn) const {
  const BVLock lock(mutex_);
  for (const BVPtr<BVSpotColorsLib>& candidate : libraries_) {
    if (!library.IsEmpty() && !(candidate->GetName() == library)) continue;
    const i32 index = candidate->FindItem(name);
    if (index < 0) continue;
    if (foundIn) *foundIn = candidate->GetName();
    return BVNew<BVSpotColor>(candidate->GetItem(index));
  }
  return nullptr;
}

BVPtr<BVSpotColor> BVSpotColorsMgr::GetSpotColor(const BVString& name,
                                                 const BVString& library) const {
  const BVPtr<BVSpotColor> color = FindSpotColor(name, library);
  if (!color) BVRaise(BVError::SpotColorNotFound, "BVSpotColorsMgr", __LINE__, name.CStr());
  return color;
}
