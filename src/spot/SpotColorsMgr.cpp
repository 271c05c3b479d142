#include "spot/SpotColorsMgr.h"

#include "base/core/Error.h"
#include "base/platform/System.h"

namespace {

using Lock = std::lock_guard<std::recursive_mutex>;

constexpr const char* kFolder = "SpotColors/";
constexpr const char* kIndexName = "SpotColorsMgr.txt";

}  // namespace

BVSpotColorsMgr* BVSpotColorsMgr::Get() {
  static const BVPtr<BVSpotColorsMgr> libraries = BVNew<BVSpotColorsMgr>();
  return libraries.Get();
}

void BVSpotColorsMgr::LoadIndex(const BVFileSpec& index) {
  const Lock lock(mutex_);
  index_ =
      index.HasName() ? index : BVFileSpec(BVString(kFolder) + kIndexName, BVFileSpec::kDataFolder);
  libraries_.RemoveAll();
  if (!BVSystem::FileExists(index_)) return;
  BVDataBase store;
  store.Load(index_);
  for (i32 i = 0; i < store.GetCount(); ++i) {
    const BVDataBase* const record = store.GetSubDataBaseAt(i);
    if (!record) continue;
    BVFileSpec file = index_;
    // A name only: an index cannot lead out of its folder.
    file.SetName(BVFileSpec::MakeFileName(record->GetString("File")));
    if (!BVSystem::FileExists(file)) continue;
    const BVPtr<BVSpotColorsLib> library = BVNew<BVSpotColorsLib>();
    library->SetName(record->GetString("Name"));
    const BVDataBase* const header = record->FindSubDataBase("Header");
    library->SetFile(file, header ? *header : BVDataBase());
    libraries_.Add(library);
  }
}

void BVSpotColorsMgr::SaveIndex() const {
  BVDataBase store;
  for (i32 i = 0; i < libraries_.GetCount(); ++i) {
    BVSpotColorsLib& library = *libraries_.GetAt(i);
    if (!library.GetFileSpec().HasName()) continue;
    BVDataBase& record = *store.GetSubDataBase(BVString().FromInt(i), true);
    record.SetString("Name", library.GetName());
    record.SetString("File", library.GetFileSpec().GetName());
    record.GetSubDataBase("Header", true)->Merge(&library.GetHeader());
  }
  store.Save(index_);
}

i32 BVSpotColorsMgr::GetLibraryCount() const {
  const Lock lock(mutex_);
  return libraries_.GetCount();
}

BVPtr<BVSpotColorsLib> BVSpotColorsMgr::GetLibrary(i32 index) const {
  const Lock lock(mutex_);
  return libraries_.GetAt(index);
}

i32 BVSpotColorsMgr::FindLibraryIndex(const BVString& name) const {
  const Lock lock(mutex_);
  for (i32 i = 0; i < libraries_.GetCount(); ++i) {
    if (libraries_.GetAt(i)->GetName() == name) return i;
  }
  return -1;
}

BVPtr<BVSpotColorsLib> BVSpotColorsMgr::FindLibrary(const BVString& name, bool mustExist) const {
  const Lock lock(mutex_);
  const i32 index = FindLibraryIndex(name);
  if (index >= 0) return libraries_.GetAt(index);
  if (mustExist) BVRaise(BVError::NotFound, "BVSpotColorsMgr", __LINE__, name.CStr());
  return nullptr;
}

i32 BVSpotColorsMgr::IndexOfLibrary(const BVSpotColorsLib* library, bool mustExist) const {
  const Lock lock(mutex_);
  for (i32 i = 0; i < libraries_.GetCount(); ++i) {
    if (libraries_.GetAt(i).GetOrNull() == library) return i;
  }
  if (mustExist) BVRaise(BVError::SpotColorLibNotFound, "BVSpotColorsMgr", __LINE__);
  return -1;
}

void BVSpotColorsMgr::SaveLibrary(BVSpotColorsLib& library) {
  BVFileSpec file = index_;
  BVSystem::CreateDirectories(BVFileSpec(index_.GetFolder()));
  const BVString name = BVFileSpec::MakeFileName(library.GetName());
  // Two names may make one file name, and none may take that of the index.
  for (i32 i = 1;; ++i) {
    file.SetName((i == 1 ? name : name + BVString::Format(" %d", i)) + ".spot.txt");
    if (!BVSystem::FileExists(file) || file == library.GetFileSpec()) break;
  }
  library.SaveFile(file);
}

void BVSpotColorsMgr::AddLibrary(const BVPtr<BVSpotColorsLib>& library) {
  const Lock lock(mutex_);
  if (!index_.HasName()) return libraries_.Add(library);
  const i32 old = FindLibraryIndex(library->GetName());
  SaveLibrary(*library);
  if (old < 0) {
    libraries_.Add(library);
  } else {
    const BVFileSpec replaced = libraries_.GetAt(old)->GetFileSpec();
    libraries_[old] = library;
    if (!(replaced == library->GetFileSpec())) BVSystem::DeleteFile(replaced);
  }
  SaveIndex();
}

i32 BVSpotColorsMgr::NewLibrary(const BVString& name) {
  const Lock lock(mutex_);
  const BVPtr<BVSpotColorsLib> library = BVNew<BVSpotColorsLib>();
  library->SetName(name);
  AddLibrary(library);
  return IndexOfLibrary(library.GetOrNull());
}

void BVSpotColorsMgr::ImportDataBase(const BVDataBase& libraries, u32 mergeFlags) {
  const Lock lock(mutex_);
  for (i32 i = 0; i < libraries.GetCount(); ++i) {
    const BVDataBase* const record = libraries.GetSubDataBaseAt(i);
    if (!record) continue;
    const BVString name = libraries.GetKeyAt(i);
    BVPtr<BVSpotColorsLib> library = FindLibrary(name);
    const bool isNew = !library;
    if (isNew) {
      library = BVNew<BVSpotColorsLib>();
      library->SetName(name);
    }
    library->ReadFromDataBase(*record, mergeFlags);
    if (isNew) {
      AddLibrary(library);
    } else if (index_.HasName()) {
      library->SaveFile(library->GetFileSpec());
      SaveIndex();
    }
  }
}

BVPtr<BVSpotColor> BVSpotColorsMgr::FindSpotColor(const BVString& name, const BVString& library,
                                                  BVString* foundIn) const {
  const Lock lock(mutex_);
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
